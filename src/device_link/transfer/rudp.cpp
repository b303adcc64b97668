#include "device_link/transfer/rudp.h"

#include <algorithm>
#include <span>

#include "base/bytes.h"
#include "base/log.h"
#include "base/thread.h"

namespace device_link {
namespace {

using base::Clock;
using base::deviceLog;
using base::kLogDetail;
using base::milliseconds;
using std::chrono::seconds;

constexpr seconds kConnectTimeout{5};  // after this time, Connect sends no more requests
constexpr seconds kReplyTimeout{3};
// If a fragment isn't acknowledged within this time, it is sent again.
constexpr milliseconds kRetransmitInterval{500};
// How often a thread checks whether a fragment must be sent again.
constexpr milliseconds kCheckInterval{100};
constexpr seconds kCloseTimeout{5};

}  // namespace

TransferRudp::TransferRudp(TransferSink& sink, std::unique_ptr<RudpPath> path, uint32_t key,
                           const RudpTimeouts& timeouts)
    : sink_(sink),
      path_(std::move(path)),
      key_(key),
      timeouts_(timeouts),
      nextTicket_(base::RandomNumber()),
      nextPackId_(base::RandomNumber()) {}

int TransferRudp::Connect(const std::string& ip, uint16_t port, const std::string&) {
  void* const id = this;
  deviceLog(kLogDetail, "%p session start Connect", id);
  const auto peer = base::ParseIpv4(ip, port);
  if (!peer) {
    deviceLog(kLogDetail, "%p session return EINVALIDPARAM", id);
    return -1;
  }
  path_->SetPeer(*peer);
  if (!CreateNewSession()) {
    deviceLog(kLogDetail, "%p session call createnewsession failed", id);
    return -1;
  }
  deviceLog(kLogDetail, "%p session Connect success", id);
  const std::lock_guard lock(mutex_);
  if (closing_) return -1;
  isOpen_ = base::StartThread(thread_, "rudp", [this] { RunReceiveLoop(); });
  return isOpen_ ? 0 : -1;
}

bool TransferRudp::CreateNewSession() {
  const auto lastRequestTime = Clock::now() + kConnectTimeout;
  while (!closing_ && Clock::now() < lastRequestTime) {
    if (!path_->PrepareTransferSession(closing_)) return false;
    SendPacket(rudp::kNewSession, {key_});
    for (const auto deadline = Clock::now() + kReplyTimeout;
         !closing_ && Clock::now() < deadline;) {
      const auto packet = ReceivePacket(deadline);
      if (!packet) continue;
      if (packet->command == rudp::kError) return false;
      if (packet->command != rudp::kSessionReply || packet->CountBodyWords() < 1) continue;
      if (packet->ReadBodyWord(0) != key_) return false;
      sessionId_ = packet->session;
      return true;
    }
  }
  return false;
}

// Waits for the next packet of this session. Returns nullopt at the deadline, and also when a
// datagram arrives that doesn't belong to the session.
std::optional<rudp::Packet> TransferRudp::ReceivePacket(Time deadline) {
  const auto datagram = path_->Receive(deadline, closing_);
  auto packet = datagram ? rudp::ReadPacket(datagram->data) : std::nullopt;
  if (packet && sessionId_ != rudp::kNoSession && packet->session != sessionId_)
    return std::nullopt;
  return packet;
}

void TransferRudp::SendPacket(rudp::_enCommand command, std::initializer_list<uint32_t> numbers,
                              std::string_view data) {
  std::unique_lock lock(mutex_);
  const uint32_t ticket = nextTicket_++;
  lock.unlock();
  path_->Send(rudp::MakePacket(sessionId_, ticket, command, numbers, data));
}

int TransferRudp::SendData(std::span<const uint8_t> data) {
  std::unique_lock lock(mutex_);
  if (!isOpen_) return -1;
  if (data.empty()) return 0;
  const auto message = QueueMessage(base::AsText(data));
  // The sink can delay the receive thread, which normally sends the fragments. Therefore, also send
  // them here.
  while (!messageFinished_.wait_for(lock, kCheckInterval,
                                    [&] { return message->state != OutgoingMessage::kPending; })) {
    SendDueFragments(Clock::now());
  }
  return message->state == OutgoingMessage::kDelivered ? 0 : -1;
}

void TransferRudp::TrySend(std::span<const uint8_t> data) {
  const std::lock_guard lock(mutex_);
  if (isOpen_ && outgoing_.empty() && !data.empty()) QueueMessage(base::AsText(data));
}

std::shared_ptr<const TransferRudp::OutgoingMessage> TransferRudp::QueueMessage(
    std::string_view data) {
  const auto message = std::make_shared<OutgoingMessage>();
  message->packId = nextPackId_++;
  const uint32_t count = (data.size() + rudp::kMaxFragmentSize - 1) / rudp::kMaxFragmentSize;
  for (uint32_t index = 0; index < count; ++index) {
    const std::string_view fragmentData =
        data.substr(index * rudp::kMaxFragmentSize, rudp::kMaxFragmentSize);
    const auto length = static_cast<uint32_t>(fragmentData.size());
    message->fragments.push_back(
        {rudp::MakePacket(sessionId_, nextTicket_++, rudp::kFragment,
                          {message->packId, index, count, length}, fragmentData)});
  }
  outgoing_.push_back(message);
  SendDueFragments(Clock::now());
  return message;
}

// Sends or retransmits the fragments of the first queued message. If the device doesn't acknowledge
// the message in time, marks it as failed and continues with the next message.
void TransferRudp::SendDueFragments(Time now) {
  while (!outgoing_.empty()) {
    OutgoingMessage& message = *outgoing_.front();
    if (!message.startTime) message.startTime = now;
    if (now - *message.startTime <= timeouts_.sendTimeout) {
      for (OutgoingMessage::Fragment& fragment : message.fragments) {
        if (fragment.acknowledged ||
            (fragment.sentAt && now - *fragment.sentAt < kRetransmitInterval))
          continue;
        path_->Send(fragment.packet);
        fragment.sentAt = now;
      }
      return;
    }
    FinishFirstMessage(OutgoingMessage::kFailed);
  }
}

void TransferRudp::FinishFirstMessage(decltype(OutgoingMessage::state) state) {
  outgoing_.front()->state = state;
  outgoing_.pop_front();
  messageFinished_.notify_all();
}

void TransferRudp::Close() {
  {
    const std::lock_guard lock(mutex_);
    closing_ = true;
  }
  if (thread_.joinable()) thread_.join();
}

void TransferRudp::RunReceiveLoop() {
  const EndReason end = HandlePackets();
  {
    const std::lock_guard lock(mutex_);
    isOpen_ = false;
    while (!outgoing_.empty()) FinishFirstMessage(OutgoingMessage::kFailed);
  }
  deviceLog(kLogDetail, "%p session proc closed (%d)", static_cast<void*>(this),
            static_cast<int>(end));
  if (end == EndReason::kClosedLocally) SendPacket(rudp::kClose);
  if (end == EndReason::kClosedByPeer) ConfirmClose();
  if (!closing_) sink_.OnDisconnect();
}

TransferRudp::EndReason TransferRudp::HandlePackets() {
  auto nextHeartbeat = Clock::now() + timeouts_.heartbeatInterval;
  auto receiveDeadline = Clock::now() + timeouts_.receiveTimeout;
  while (!closing_) {
    const auto now = Clock::now();
    if (now >= receiveDeadline) return EndReason::kTimedOut;
    if (now >= nextHeartbeat) {
      SendPacket(rudp::kHeartbeat);
      nextHeartbeat = now + timeouts_.heartbeatInterval;
    }
    {
      const std::lock_guard lock(mutex_);
      SendDueFragments(now);
    }
    const auto packet = ReceivePacket(now + kCheckInterval);
    if (!packet) continue;
    if (packet->command == rudp::kFragment) OnFragment(*packet);
    if (packet->command == rudp::kAcknowledgement) OnAcknowledgement(*packet);
    if (packet->command == rudp::kClose) return EndReason::kClosedByPeer;
    if (packet->command == rudp::kError && packet->CountBodyWords() > 0 &&
        packet->ReadBodyWord(0) == rudp::kSessionIsOver) {
      return EndReason::kSessionOver;
    }
    // Don't use "now" here: the sink may have needed a long time to handle the message.
    receiveDeadline = Clock::now() + timeouts_.receiveTimeout;
  }
  return EndReason::kClosedLocally;
}

void TransferRudp::OnFragment(const rudp::Packet& packet) {
  constexpr int kFragmentsPerAck = 20;
  const auto fragment = rudp::ReadFragment(packet);
  if (!fragment) return;
  if (!incoming_ || incoming_->packId() != fragment->packId) {
    // Ignore delayed copies of older messages. The signed difference gives the right order even
    // after the tickets have restarted at 0.
    if (incoming_ && static_cast<int32_t>(packet.ticket - lastTicket_) <= 0) return;
    incoming_.emplace(fragment->packId, fragment->count);
  }
  lastTicket_ = packet.ticket;
  incoming_->InsertSubPack(*fragment);
  ++unacknowledgedCount_;
  const auto message = incoming_->TakeCompleteMessage();
  if (message || unacknowledgedCount_ >= kFragmentsPerAck ||
      Clock::now() - lastAckTime_ > kRetransmitInterval) {
    SessionPackAck();
  }
  if (message) sink_.OnPack(base::AsBytes(*message));
}

void TransferRudp::SessionPackAck() {
  constexpr size_t kMaxIdsPerPacket = 503;  // more ids don't fit into the device's receive buffer
  unacknowledgedCount_ = 0;
  lastAckTime_ = Clock::now();
  const std::vector<uint32_t> ids = incoming_->GetSubIds();
  for (size_t at = 0; at < ids.size(); at += kMaxIdsPerPacket) {
    std::string list;
    for (const uint32_t id :
         std::span(ids).subspan(at, std::min(kMaxIdsPerPacket, ids.size() - at))) {
      base::AppendLittleEndian32(list, id);
    }
    SendPacket(rudp::kAcknowledgement, {incoming_->packId()}, list);
  }
}

void TransferRudp::OnAcknowledgement(const rudp::Packet& packet) {
  const std::lock_guard lock(mutex_);
  if (outgoing_.empty() || packet.CountBodyWords() < 1) return;
  OutgoingMessage& message = *outgoing_.front();
  if (packet.ReadBodyWord(0) != message.packId) return;
  for (size_t i = 1; i < packet.CountBodyWords(); ++i) {
    const uint32_t index = packet.ReadBodyWord(i);
    if (index < message.fragments.size()) message.fragments[index].acknowledged = true;
  }
  if (std::ranges::all_of(message.fragments, &OutgoingMessage::Fragment::acknowledged)) {
    FinishFirstMessage(OutgoingMessage::kDelivered);
    SendDueFragments(Clock::now());
  }
}

// Confirms that the device has closed the session. The device repeats kClose until it has received
// the confirmation, and then sends kError.
void TransferRudp::ConfirmClose() {
  const auto deadline = Clock::now() + kCloseTimeout;
  SendPacket(rudp::kCloseAck);
  while (!closing_ && Clock::now() < deadline) {
    const auto packet = ReceivePacket(Clock::now() + kRetransmitInterval);
    if (!packet || packet->command == rudp::kClose) {
      SendPacket(rudp::kCloseAck);
    } else if (packet->command == rudp::kError) {
      return;
    } else {
      SendPacket(rudp::kError, {rudp::kSessionIsOver});
    }
  }
}

}  // namespace device_link
