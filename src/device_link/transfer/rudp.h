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

struct RudpTimeouts {
  base::milliseconds heartbeatInterval{10'000};
  // The connection is lost if nothing arrives for this long.
  base::milliseconds receiveTimeout{30'000};
  base::milliseconds sendTimeout{10'000};  // for one message, not counting its time in the queue
};

class TransferRudp final : public Transfer {
 public:
  // "key" identifies the session until the device has assigned a session id.
  TransferRudp(TransferSink& sink, std::unique_ptr<RudpPath> path, uint32_t key,
               const RudpTimeouts& timeouts = {});
  ~TransferRudp() override { Close(); }

  int Connect(const std::string& ip, uint16_t port, const std::string& id) override;
  // Waits until the device has acknowledged the whole message.
  int SendData(std::span<const uint8_t> message) override;
  void TrySend(std::span<const uint8_t> message) override;
  void Close() override;

 private:
  using Time = base::Clock::time_point;
  enum class EndReason { kClosedLocally, kClosedByPeer, kSessionOver, kTimedOut };
  struct OutgoingMessage {
    struct Fragment {
      std::string packet;
      std::optional<Time> sentAt = {};
      bool acknowledged = false;
    };
    uint32_t packId;
    std::vector<Fragment> fragments;
    std::optional<Time> startTime = {};
    enum { kPending, kDelivered, kFailed } state = kPending;
  };

  bool CreateNewSession();
  std::optional<rudp::Packet> ReceivePacket(Time deadline);
  void SendPacket(rudp::_enCommand command, std::initializer_list<uint32_t> numbers = {},
                  std::string_view data = {});

  // Called on the receive thread:
  void RunReceiveLoop();
  EndReason HandlePackets();
  void OnFragment(const rudp::Packet& packet);
  void OnAcknowledgement(const rudp::Packet& packet);
  void SessionPackAck();
  void ConfirmClose();

  // Called while mutex_ is locked:
  std::shared_ptr<const OutgoingMessage> QueueMessage(std::string_view message);
  void SendDueFragments(Time now);
  void FinishFirstMessage(decltype(OutgoingMessage::state) state);

  TransferSink& sink_;
  const std::unique_ptr<RudpPath> path_;
  const uint32_t key_;
  const RudpTimeouts timeouts_;
  std::atomic<bool> closing_ = false;
  uint32_t sessionId_ = rudp::kNoSession;  // set before the receive thread starts

  // Used only by the receive thread:
  std::optional<rudp::CFrameContainer> incoming_;
  uint32_t lastTicket_ = 0;
  int unacknowledgedCount_ = 0;
  Time lastAckTime_;

  std::mutex mutex_;
  std::condition_variable messageFinished_;
  // Guarded by mutex_:
  bool isOpen_ = false;
  uint32_t nextTicket_;
  uint32_t nextPackId_;
  std::deque<std::shared_ptr<OutgoingMessage>> outgoing_;  // the first message is being sent
  std::thread thread_;
};

}  // namespace device_link
