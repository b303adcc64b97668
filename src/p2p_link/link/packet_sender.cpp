#include "p2p_link/link/packet_sender.h"

#include <algorithm>
#include <array>
#include <vector>

namespace p2p_link {

bool PacketSender::Send(Connection& connection, const Packet& packet) {
  std::vector<uint8_t> message(Packet::kHeaderSize);
  message.insert(message.end(), packet.payload.begin(), packet.payload.end());
  return SendWithoutCopy(connection, packet, std::span(message).subspan(Packet::kHeaderSize));
}

bool PacketSender::SendWithoutCopy(Connection& connection, const Packet& packet,
                                   std::span<uint8_t> payload) {
  LogPacket(packet, connection.connectionKey(), payload.size());
  const size_t maxPayloadSize = connection.maxMessageSize() - Packet::kHeaderSize;
  const std::lock_guard lock(mutex_);
  do {
    const auto part = payload.first(std::min(payload.size(), maxPayloadSize));
    payload = payload.subspan(part.size());
    // The header of each part is written directly before the part. It overwrites the end of the
    // previous part, which is restored after sending.
    uint8_t* const start = part.data() - Packet::kHeaderSize;
    std::array<uint8_t, Packet::kHeaderSize> overwritten;
    std::copy_n(start, overwritten.size(), overwritten.begin());
    WritePacketHeader(packet, part.size(), start);
    const bool isSent = connection.Send({start, Packet::kHeaderSize + part.size()});
    std::ranges::copy(overwritten, start);
    if (!isSent) return false;
  } while (!payload.empty());
  return true;
}

}  // namespace p2p_link
