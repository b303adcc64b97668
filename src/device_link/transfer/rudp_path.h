// Sends and receives the datagrams of a reliable UDP session, either directly or through a relay.
#pragma once

#include <array>
#include <atomic>
#include <optional>
#include <string>

#include "base/udp.h"

namespace device_link {

// Exchanges datagrams directly with the device.
class RudpPath {
 public:
  explicit RudpPath(base::UdpSocket socket) : socket_(std::move(socket)) {}
  virtual ~RudpPath() = default;

  void SetPeer(const sockaddr_in& peer) { peer_ = peer; }

  // Prepares a new session. If the path leads through a relay, requests a token from the relay.
  // Returns false if that fails or if "stop" becomes true.
  virtual bool PrepareTransferSession(const std::atomic<bool>& stop) { return true; }
  virtual void Send(const std::string& packet) { socket_.Send(packet, peer_); }
  // Waits for a datagram from the peer. Returns nullopt at the deadline, soon after "stop" has
  // become true, and when a datagram from another host arrives.
  virtual std::optional<base::Datagram> Receive(base::Clock::time_point deadline,
                                                const std::atomic<bool>& stop);

 protected:
  base::UdpSocket socket_;
  sockaddr_in peer_{};
};

// Exchanges datagrams with the device through a relay, which finds the device by its id. Datagrams
// to the relay begin with this header:
//
//   0  u32  magic
//   4  u32  kind of the datagram
//   8  u32  key of the session
//  12       16 bytes: the encrypted device id in a request, otherwise the relay's token
//  28  u32  zero
//
// Datagrams from the device arrive without this header.
class RudpRelayPath final : public RudpPath {
 public:
  RudpRelayPath(base::UdpSocket socket, uint32_t key, std::string id)
      : RudpPath(std::move(socket)), key_(key), id_(std::move(id)) {}

  bool PrepareTransferSession(const std::atomic<bool>& stop) override;
  void Send(const std::string& packet) override;
  std::optional<base::Datagram> Receive(base::Clock::time_point deadline,
                                        const std::atomic<bool>& stop) override;

 private:
  // The relay assigns a token to the session, and can replace it at any time. Every datagram to the
  // device must contain the latest token.
  using RelayToken = std::array<char, 8>;

  std::string MakeRelayHeader(uint32_t kind, std::string_view token) const;

  const uint32_t key_;
  const std::string id_;
  std::atomic<RelayToken> token_{};
  bool hasRelayAnswered_ = false;
};

}  // namespace device_link
