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

constexpr seconds kConnectLimit{5};  // no new request is sent after this time
constexpr seconds kReplyLimit{3};
constexpr milliseconds kRepeat{500};  // for fragments that haven't been acknowledged
// How often the threads check whether a fragment must be retransmitted.
constexpr milliseconds kLook{100};
constexpr seconds kCloseLimit{5};

}  // namespace

TransferRudp::TransferRudp(TransferSink& sink, std::unique_ptr<RudpPath> path, uint32_t key,
                           const RudpLimits& limits)
    : sink_(sink),
      path_(std::move(path)),
      key_(key),
      limits_(limits),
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
  open_ = base::StartThread(thread_, "rudp", [this] { Run(); });
  return open_ ? 0 : -1;
}

bool TransferRudp::CreateNewSession() {
  const auto limit = Clock::now() + kConnectLimit;
  while (!closing_ && Clock::now() < limit) {
    if (!path_->Open(closing_)) return false;
    SendPacket(rudp::kNewSession, {key_});
    for (const auto deadline = Clock::now() + kReplyLimit; !closing_ && Clock::now() < deadline;) {
      const auto packet = Receive(deadline);
      if (!packet) continue;
      if (packet->command == rudp::kError) return false;
      if (packet->command != rudp::kSessionReply || packet->CountNumbers() < 1) continue;
      if (packet->Number(0) != key_) return false;
      session_ = packet->session;
      return true;
    }
  }
  return false;
}

// Waits for the next packet of this session. Returns nullopt at the deadline, and also when a
// datagram arrives that doesn't belong to the session.
std::optional<rudp::Packet> TransferRudp::Receive(Time deadline) {
  const auto datagram = path_->Receive(deadline, closing_);
  auto packet = datagram ? rudp::ReadPacket(datagram->data) : std::nullopt;
  if (packet && session_ != rudp::kNoSession && packet->session != session_) return std::nullopt;
  return packet;
}

void TransferRudp::SendPacket(rudp::_enCommand command, std::initializer_list<uint32_t> numbers,
                              std::string_view data) {
  std::unique_lock lock(mutex_);
  const uint32_t ticket = nextTicket_++;
  lock.unlock();
  path_->Send(rudp::MakePacket(session_, ticket, command, numbers, data));
}

int TransferRudp::SendData(std::span<const uint8_t> data) {
  std::unique_lock lock(mutex_);
  if (!open_) return -1;
  if (data.empty()) return 0;
  const auto message = Queue(base::AsText(data));
  // The receive thread also sends the fragments that are due, but the sink can delay that thread.
  while (!changed_.wait_for(lock, kLook, [&] { return message->state != Outgoing::kWaiting; })) {
    SendParts(Clock::now());
  }
  return message->state == Outgoing::kDelivered ? 0 : -1;
}

void TransferRudp::TrySend(std::span<const uint8_t> data) {
  const std::lock_guard lock(mutex_);
  if (open_ && outgoing_.empty() && !data.empty()) Queue(base::AsText(data));
}

std::shared_ptr<const TransferRudp::Outgoing> TransferRudp::Queue(std::string_view data) {
  const auto message = std::make_shared<Outgoing>();
  message->packId = nextPackId_++;
  const uint32_t count = (data.size() + rudp::kPieceSize - 1) / rudp::kPieceSize;
  for (uint32_t index = 0; index < count; ++index) {
    const std::string_view piece = data.substr(index * rudp::kPieceSize, rudp::kPieceSize);
    const auto length = static_cast<uint32_t>(piece.size());
    message->parts.push_back({rudp::MakePacket(session_, nextTicket_++, rudp::kSubPack,
                                               {message->packId, index, count, length}, piece)});
  }
  outgoing_.push_back(message);
  SendParts(Clock::now());
  return message;
}

// Sends the fragments of the first message that are due. If the device hasn't acknowledged the
// message in time, the message has failed and the next one is sent.
void TransferRudp::SendParts(Time now) {
  while (!outgoing_.empty()) {
    Outgoing& message = *outgoing_.front();
    if (!message.start) message.start = now;
    if (now - *message.start <= limits_.send) {
      for (Outgoing::Part& part : message.parts) {
        if (part.acknowledged || (part.sent && now - *part.sent < kRepeat)) continue;
        path_->Send(part.packet);
        part.sent = now;
      }
      return;
    }
    Finish(Outgoing::kFailed);
  }
}

void TransferRudp::Finish(decltype(Outgoing::state) state) {
  outgoing_.front()->state = state;
  outgoing_.pop_front();
  changed_.notify_all();
}

void TransferRudp::Close() {
  {
    const std::lock_guard lock(mutex_);
    closing_ = true;
  }
  if (thread_.joinable()) thread_.join();
}

void TransferRudp::Run() {
  const End end = Serve();
  {
    const std::lock_guard lock(mutex_);
    open_ = false;
    while (!outgoing_.empty()) Finish(Outgoing::kFailed);
  }
  deviceLog(kLogDetail, "%p session proc closed (%d)", static_cast<void*>(this),
            static_cast<int>(end));
  if (end == End::kClosedHere) SendPacket(rudp::kClose);
  if (end == End::kClosedByPeer) AnswerClose();
  if (!closing_) sink_.OnDisconnect();
}

TransferRudp::End TransferRudp::Serve() {
  auto heartbeat = Clock::now() + limits_.heartbeat;
  auto silence = Clock::now() + limits_.silence;
  while (!closing_) {
    const auto now = Clock::now();
    if (now >= silence) return End::kLost;
    if (now >= heartbeat) {
      SendPacket(rudp::kHeartbeat);
      heartbeat = now + limits_.heartbeat;
    }
    {
      const std::lock_guard lock(mutex_);
      SendParts(now);
    }
    const auto packet = Receive(now + kLook);
    if (!packet) continue;
    if (packet->command == rudp::kSubPack) OnSubPack(*packet);
    if (packet->command == rudp::kPackAck) OnPackAck(*packet);
    if (packet->command == rudp::kClose) return End::kClosedByPeer;
    if (packet->command == rudp::kError && packet->CountNumbers() > 0 &&
        packet->Number(0) == rudp::kSessionIsOver) {
      return End::kOver;
    }
    // Don't use "now" here: the sink may have needed a long time to handle the message.
    silence = Clock::now() + limits_.silence;
  }
  return End::kClosedHere;
}

void TransferRudp::OnSubPack(const rudp::Packet& packet) {
  constexpr int kAckEvery = 20;
  const auto piece = rudp::ReadPiece(packet);
  if (!piece) return;
  if (!incoming_ || incoming_->packId() != piece->packId) {
    // Ignore delayed copies of older messages. The signed difference also gives the right order
    // after the tickets have wrapped around to 0.
    if (incoming_ && static_cast<int32_t>(packet.ticket - lastTicket_) <= 0) return;
    incoming_.emplace(piece->packId, piece->count);
  }
  lastTicket_ = packet.ticket;
  incoming_->InsertSubPack(*piece);
  ++unacknowledged_;
  const auto message = incoming_->TakeFrame();
  if (message || unacknowledged_ >= kAckEvery || Clock::now() - lastAck_ > kRepeat) {
    SessionPackAck();
  }
  if (message) sink_.OnPack(base::AsBytes(*message));
}

void TransferRudp::SessionPackAck() {
  constexpr size_t kMostIds = 503;  // more don't fit into the device's receive buffer
  unacknowledged_ = 0;
  lastAck_ = Clock::now();
  const std::vector<uint32_t> ids = incoming_->GetSubIds();
  for (size_t at = 0; at < ids.size(); at += kMostIds) {
    std::string list;
    for (const uint32_t id : std::span(ids).subspan(at, std::min(kMostIds, ids.size() - at))) {
      base::AppendLittle32(list, id);
    }
    SendPacket(rudp::kPackAck, {incoming_->packId()}, list);
  }
}

void TransferRudp::OnPackAck(const rudp::Packet& packet) {
  const std::lock_guard lock(mutex_);
  if (outgoing_.empty() || packet.CountNumbers() < 1) return;
  Outgoing& message = *outgoing_.front();
  if (packet.Number(0) != message.packId) return;
  for (size_t i = 1; i < packet.CountNumbers(); ++i) {
    const uint32_t index = packet.Number(i);
    if (index < message.parts.size()) message.parts[index].acknowledged = true;
  }
  if (std::ranges::all_of(message.parts, &Outgoing::Part::acknowledged)) {
    Finish(Outgoing::kDelivered);
    SendParts(Clock::now());
  }
}

// Confirms that the device has closed the session. The device repeats kClose until the confirmation
// has arrived. Then it sends kError.
void TransferRudp::AnswerClose() {
  const auto limit = Clock::now() + kCloseLimit;
  SendPacket(rudp::kCloseAck);
  while (!closing_ && Clock::now() < limit) {
    const auto packet = Receive(Clock::now() + kRepeat);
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
