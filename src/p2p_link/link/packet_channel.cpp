#include "p2p_link/link/packet_channel.h"

#include <algorithm>
#include <utility>

#include "base/bytes.h"

namespace p2p_link {

using base::Clock;

void PacketChannel::SetSessionId(uint32_t session) {
  const std::lock_guard lock(mutex_);
  session_ = session;
}

uint32_t PacketChannel::sessionId() {
  const std::lock_guard lock(mutex_);
  return session_;
}

std::shared_ptr<Connection> PacketChannel::CurrentConnection() {
  const std::lock_guard lock(mutex_);
  return connection_ && connection_->isOpen() ? connection_ : nullptr;
}

bool PacketChannel::Connect(uint32_t connectionKey, const PeerAddress& peer, bool tcpOnly) {
  auto connection = transport_.Connect(connectionKey, peer, tcpOnly);
  if (!connection) return false;
  const std::lock_guard lock(mutex_);
  connection_ = std::move(connection);
  return true;
}

void PacketChannel::Disconnect(const char* reason) {
  std::unique_lock lock(mutex_);
  const std::shared_ptr<Connection> connection = std::move(connection_);
  lock.unlock();
  if (connection) {
    connection->SetCloseReason(reason);
    connection->CloseGracefully(true);
  }
  CloseOtherConnections();
}

void PacketChannel::CloseOtherConnections() {
  transport_.CloseConnectionsExcept(CurrentConnection());
}

bool PacketChannel::Send(Packet packet, bool mayWait) {
  const std::shared_ptr<Connection> connection = CurrentConnection();
  if (!connection || (mayWait && !connection->WaitForSendQueueSpace())) return false;
  packet.session = sessionId();
  const bool isSent = sender_.Send(*connection, packet);
  // Wake the thread even if sending has failed, because it must then notice that the connection
  // is closed.
  transport_.WakeThread();
  return isSent;
}

SendResult PacketChannel::TrySend(Packet packet, std::span<uint8_t> payload) {
  const std::shared_ptr<Connection> connection = CurrentConnection();
  if (!connection) return SendResult::kNotConnected;
  const bool hasPriority = packet.command == Command::kUrgentData;
  if (!hasPriority && !connection->HasSendQueueSpace()) return SendResult::kBufferFull;
  packet.session = sessionId();
  const bool isSent = sender_.SendWithoutCopy(*connection, packet, payload);
  transport_.WakeThread();
  return isSent ? SendResult::kSent : SendResult::kNotConnected;
}

void PacketChannel::SendRequestToServer(Command command, std::string_view payload) {
  constexpr int kNoLinkYet = -1;
  Send({.command = command,
        .value = base::clock_ms() / 1000,
        .code = kNoLinkYet,
        .payload = base::AsBytes(payload)});
}

void PacketChannel::SendConnectionlessPacket(Packet packet, const sockaddr_in& to) {
  packet.session = sessionId();
  packet.isConnectionless = true;
  transport_.SendDatagram(EncodePacket(packet), to);
}

bool PacketChannel::HasSentEverything() {
  const std::shared_ptr<Connection> connection = CurrentConnection();
  return !connection || connection->HasSentEverything();
}

void PacketChannel::ReceivePackets(Clock::time_point deadline, const PacketHandler& handler) {
  transport_.ProcessEvents(
      deadline, [&](auto message, const sockaddr_in& from, const Connection* on) {
        const Packet packet = DecodePacket(message, !on);
        if (packet.command != Command::kUnreadable) {
          LogPacket(packet, on ? on->connectionKey() : 0, packet.payload.size(), &from);
          if (packet.session != sessionId())
            return LogPacketOfUnknownLink(packet, from, on && on->isTcp());
        } else if (on) {
          LogUnreadableMessage(message);
        } else {
          return;
        }
        handler(packet, from);
      });
}

bool PacketChannel::WaitForAnswer(base::milliseconds timeout, const AnswerCheck& isAnswer) {
  const auto deadline = Clock::now() + timeout;
  bool isAnswered = false;
  while (!isAnswered && !stop_ && isConnected() && Clock::now() < deadline) {
    ReceivePackets(deadline, [&](const Packet& packet, const sockaddr_in& from) {
      isAnswered |= isAnswer(packet, from);
    });
  }
  return isAnswered;
}

}  // namespace p2p_link
