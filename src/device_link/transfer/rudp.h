// Exchanges messages with a device over reliable UDP. The next message is sent only after the
// device has acknowledged the whole previous message.
#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "device_link/transfer/rudp_packet.h"
#include "device_link/transfer/rudp_path.h"
#include "device_link/transfer/transfer.h"

namespace device_link {

struct RudpLimits {
  base::milliseconds heartbeat{10'000};  // time between heartbeat packets
  base::milliseconds silence{30'000};    // the connection is lost if nothing arrives for this long
  base::milliseconds send{10'000};       // for one message, not counting its time in the queue
};

class TransferRudp final : public Transfer {
 public:
  // "key" identifies the session until the device has assigned a session id.
  TransferRudp(TransferSink& sink, std::unique_ptr<RudpPath> path, uint32_t key,
               const RudpLimits& limits = {});
  ~TransferRudp() override { Close(); }

  int Connect(const std::string& ip, uint16_t port, const std::string& id) override;
  // Waits until the device has acknowledged the whole message.
  int SendData(std::span<const uint8_t> message) override;
  void TrySend(std::span<const uint8_t> message) override;
  void Close() override;

 private:
  using Time = base::Clock::time_point;
  enum class End { kClosedHere, kClosedByPeer, kOver, kLost };
  struct Outgoing {
    struct Part {
      std::string packet;
      std::optional<Time> sent = {};
      bool acknowledged = false;
    };
    uint32_t packId;
    std::vector<Part> parts;
    std::optional<Time> start = {};
    enum { kWaiting, kDelivered, kFailed } state = kWaiting;
  };

  bool CreateNewSession();
  std::optional<rudp::Packet> Receive(Time deadline);
  void SendPacket(rudp::_enCommand command, std::initializer_list<uint32_t> numbers = {},
                  std::string_view data = {});

  // Called on the receive thread:
  void Run();
  End Serve();
  void OnSubPack(const rudp::Packet& packet);
  void OnPackAck(const rudp::Packet& packet);
  void SessionPackAck();
  void AnswerClose();

  // Called while mutex_ is locked:
  std::shared_ptr<const Outgoing> Queue(std::string_view message);
  void SendParts(Time now);
  void Finish(decltype(Outgoing::state) state);

  TransferSink& sink_;
  const std::unique_ptr<RudpPath> path_;
  const uint32_t key_;
  const RudpLimits limits_;
  std::atomic<bool> closing_ = false;
  uint32_t session_ = rudp::kNoSession;  // set before the receive thread starts

  // Used only by the receive thread:
  std::optional<rudp::CFrameContainer> incoming_;
  uint32_t lastTicket_ = 0;
  int unacknowledged_ = 0;
  Time lastAck_;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  bool open_ = false;
  uint32_t nextTicket_;
  uint32_t nextPackId_;
  std::deque<std::shared_ptr<Outgoing>> outgoing_;  // the first message is being sent
  std::thread thread_;
};

}  // namespace device_link
