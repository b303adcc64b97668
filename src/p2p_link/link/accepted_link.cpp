#include "p2p_link/link/accepted_link.h"

#include <utility>

#include "base/bytes.h"

namespace p2p_link {

std::shared_ptr<Connection> AcceptedLink::connection() const {
  const std::lock_guard lock(mutex_);
  return connection_ && connection_->isOpen() ? connection_ : nullptr;
}

ConnectReport AcceptedLink::report() const {
  const std::lock_guard lock(mutex_);
  return report_;
}

bool AcceptedLink::UsesConnection(const Connection* connection) const {
  const std::lock_guard lock(mutex_);
  return connection_.get() == connection;
}

// --- Sending

bool AcceptedLink::SendPacket(Packet packet) {
  const std::shared_ptr<Connection> on = connection();
  packet.session = session_;
  const bool isSent = on && sender_.Send(*on, packet);
  wakeThread_();
  return isSent;
}

bool AcceptedLink::Send(std::span<const uint8_t> message, bool hasPriority) {
  if (isClosed_) return false;
  return SendPacket({.command = hasPriority ? Command::kUrgentData : Command::kData,
                     .value = base::clock_ms() / 1000,
                     .payload = message});
}

SendResult AcceptedLink::TrySend(std::span<uint8_t> message, bool hasPriority) {
  const std::shared_ptr<Connection> on = connection();
  if (!on || isClosed_) return SendResult::kNotConnected;
  if (!hasPriority && !on->HasSendQueueSpace()) return SendResult::kBufferFull;
  const Packet packet{.command = hasPriority ? Command::kUrgentData : Command::kData,
                      .value = base::clock_ms() / 1000,
                      .session = session_};
  const bool isSent = sender_.SendWithoutCopy(*on, packet, message);
  wakeThread_();
  return isSent ? SendResult::kSent : SendResult::kNotConnected;
}

void AcceptedLink::Close() {
  if (isClosed_.exchange(true)) return;
  SendPacket({.command = Command::kClose});
  isCloseSent_ = true;
  wakeThread_();
}

// --- Functions for the acceptor's thread

void AcceptedLink::OpenLinkForClient(std::shared_ptr<Connection> connection,
                                     const sockaddr_in& clientAddress, LinkType type,
                                     const std::string& deviceId) {
  {
    const std::lock_guard lock(mutex_);
    connection_ = std::move(connection);
    report_ = {.result = kOk,
               .type = type,
               .session = session_,
               .device = clientAddress,
               .isTcp = connection_->isTcp()};
  }
  std::string answer;
  base::AppendLittleEndian32(answer, session_);
  base::AppendLittleEndian32(answer, 0);
  const uint32_t current = keepAlive_ ? keepAlive_->ticket() : 0;
  SendPacket({.command = Command::kOpened, .value = current, .payload = base::AsBytes(answer)});
  keepAlive_.emplace(deviceId, base::clock_ms() / 1000, base::Clock::now(),
                     [this](const Packet& packet) { return SendPacket(packet); });
}

void AcceptedLink::OnPacket(const Packet& packet) {
  if (!keepAlive_ || isClosed_) return;
  keepAlive_->OnPacket(packet);
  answersPings_ |= packet.command == Command::kPong;
  const bool isData = packet.command == Command::kData || packet.command == Command::kUrgentData;
  if (isData && sink) sink->OnData(packet.payload);
}

base::Clock::time_point AcceptedLink::RunDueTasks(base::Clock::time_point now) {
  if (!keepAlive_) return base::Clock::time_point::max();
  const auto next = keepAlive_->SendDueMessages(now);
  if (isClientLost()) keepAlive_->LogPeerLoss();
  return next;
}

}  // namespace p2p_link
