#include "p2p_link/link/packet_sender.h"

#include <algorithm>
#include <array>
#include <vector>

namespace p2p_link {

bool PacketSender::Send(Connection& connection, const Packet& packet) {
  std::vector<uint8_t> message(Packet::kHeadSize);
  message.insert(message.end(), packet.payload.begin(), packet.payload.end());
  return SendInPlace(connection, packet, std::span(message).subspan(Packet::kHeadSize));
}

bool PacketSender::SendInPlace(Connection& connection, const Packet& packet,
                               std::span<uint8_t> payload) {
  LogPacket(packet, connection.key(), payload.size());
  const size_t most = connection.largestMessage() - Packet::kHeadSize;
  const std::lock_guard lock(mutex_);
  do {
    const auto piece = payload.first(std::min(payload.size(), most));
    payload = payload.subspan(piece.size());
    // The header is written in front of each part. There, it overwrites the end of the previous
    // part, which is restored after sending.
    uint8_t* const start = piece.data() - Packet::kHeadSize;
    std::array<uint8_t, Packet::kHeadSize> covered;
    std::copy_n(start, covered.size(), covered.begin());
    WriteHead(packet, piece.size(), start);
    const bool isSent = connection.Send({start, Packet::kHeadSize + piece.size()});
    std::ranges::copy(covered, start);
    if (!isSent) return false;
  } while (!payload.empty());
  return true;
}

}  // namespace p2p_link
