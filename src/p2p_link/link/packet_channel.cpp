#include "p2p_link/link/packet_channel.h"

#include <algorithm>
#include <utility>

#include "base/bytes.h"

namespace p2p_link {

using base::Clock;

void PacketChannel::SetSession(uint32_t session) {
  const std::lock_guard lock(mutex_);
  session_ = session;
}

uint32_t PacketChannel::session() {
  const std::lock_guard lock(mutex_);
  return session_;
}

std::shared_ptr<Connection> PacketChannel::Current() {
  const std::lock_guard lock(mutex_);
  return connection_ && connection_->isOpen() ? connection_ : nullptr;
}

bool PacketChannel::Connect(uint32_t key, const PeerAddress& peer, bool tcpOnly) {
  auto connection = transport_.Connect(key, peer, tcpOnly);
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
    connection->SetReason(reason);
    connection->Leave(true);
  }
  KeepCurrent();
}

void PacketChannel::KeepCurrent() {
  transport_.KeepOnly(Current());
}

bool PacketChannel::Send(Packet packet, bool mayWait) {
  const std::shared_ptr<Connection> connection = Current();
  if (!connection || (mayWait && !connection->WaitForRoom())) return false;
  packet.session = session();
  const bool isSent = sender_.Send(*connection, packet);
  transport_.Wake();  // the thread must also notice if the connection is closed now
  return isSent;
}

SendResult PacketChannel::SendInPlace(Packet packet, std::span<uint8_t> payload) {
  const std::shared_ptr<Connection> connection = Current();
  if (!connection) return SendResult::kGone;
  const bool hasPriority = packet.command == Command::kUrgentData;
  if (!hasPriority && !connection->HasRoom()) return SendResult::kNoRoom;
  packet.session = session();
  const bool isSent = sender_.SendInPlace(*connection, packet, payload);
  transport_.Wake();
  return isSent ? SendResult::kSent : SendResult::kGone;
}

void PacketChannel::Request(Command command, std::string_view payload) {
  constexpr int kNoLinkYet = -1;
  Send({.command = command,
        .value = base::clock_ms() / 1000,
        .code = kNoLinkYet,
        .payload = base::AsBytes(payload)});
}

void PacketChannel::SendBare(Packet packet, const sockaddr_in& to) {
  packet.session = session();
  packet.isBare = true;
  transport_.SendDatagram(MakePacket(packet), to);
}

bool PacketChannel::IsAllSent() {
  const std::shared_ptr<Connection> connection = Current();
  return !connection || connection->IsAllSent();
}

void PacketChannel::Serve(Clock::time_point deadline, const Handler& handler) {
  transport_.Serve(deadline, [&](auto message, const sockaddr_in& from, const Connection* on) {
    const Packet packet = ReadPacket(message, !on);
    if (packet.command != Command::kUnreadable) {
      LogPacket(packet, on ? on->key() : 0, packet.payload.size(), &from);
      if (packet.session != session()) return LogObsolete(packet, from, on && on->isTcp());
    } else if (on) {
      LogUnreadable(message);
    } else {
      return;
    }
    handler(packet, from);
  });
}

bool PacketChannel::Await(base::milliseconds limit, const AnswerTest& isAnswer) {
  const auto deadline = Clock::now() + limit;
  bool isThere = false;
  while (!isThere && !stop_ && isConnected() && Clock::now() < deadline) {
    Serve(deadline, [&](const Packet& packet, const sockaddr_in& from) {
      isThere |= isAnswer(packet, from);
    });
  }
  return isThere;
}

}  // namespace p2p_link
