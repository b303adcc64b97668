// The way that the datagrams of one reliable-UDP session take.
#pragma once

#include <array>
#include <atomic>
#include <optional>
#include <string>

#include "base/udp.h"

namespace device_link {

// Straight to the device.
class RudpPath {
 public:
  explicit RudpPath(base::UdpSocket socket) : socket_(std::move(socket)) {}
  virtual ~RudpPath() = default;

  void SetPeer(const sockaddr_in& peer) { peer_ = peer; }

  // Makes the way ready for a new session; false when that fails or *stop becomes true.
  virtual bool Open(const std::atomic<bool>& /*stop*/) { return true; }
  virtual void Send(const std::string& packet) { socket_.Send(packet, peer_); }
  // Nothing by the deadline, soon after *stop has become true, and when somebody else sends.
  virtual std::optional<base::Datagram> Receive(base::Clock::time_point deadline,
                                                const std::atomic<bool>& stop);

 protected:
  base::UdpSocket socket_;
  sockaddr_in peer_{};
};

// Through a relay, which knows the device by its id. What goes to the relay has a head in front:
//
//    0  u32  magic
//    4  u32  kind
//    8  u32  the session's key
//   12       16 bytes: the device's id, enciphered, or what the relay has told for the session
//   28  u32  zero
//
// What it passes on from the device has none.
class RudpRelayPath final : public RudpPath {
 public:
  RudpRelayPath(base::UdpSocket socket, uint32_t key, std::string id)
      : RudpPath(std::move(socket)), key_(key), id_(std::move(id)) {}

  bool Open(const std::atomic<bool>& stop) override;
  void Send(const std::string& packet) override;
  std::optional<base::Datagram> Receive(base::Clock::time_point deadline,
                                        const std::atomic<bool>& stop) override;

 private:
  // What the relay has told for the session. It may tell something new at any time.
  using Details = std::array<char, 8>;

  std::string Head(uint32_t kind, std::string_view details) const;

  const uint32_t key_;
  const std::string id_;
  std::atomic<Details> details_{};
  bool isOpen_ = false;
};

}  // namespace device_link
