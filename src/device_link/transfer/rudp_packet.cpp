#include "device_link/transfer/rudp_packet.h"

#include <utility>

#include "base/bytes.h"

namespace device_link::rudp {
namespace {

constexpr uint32_t kMagic = 0xFF9A1234;
constexpr uint32_t kVersion = 0x01000000;
constexpr size_t kHeadSize = 32;
constexpr uint32_t kMostPieces = 4096;

}  // namespace

uint32_t Packet::Number(size_t index) const {
  return base::ReadLittle32(&base::AsBytes(body)[index * 4]);
}

std::optional<Packet> ReadPacket(std::string_view datagram) {
  if (datagram.size() < kHeadSize) return std::nullopt;
  const auto number = [&](size_t at) { return base::ReadLittle32(&base::AsBytes(datagram)[at]); };
  if (number(0) != kMagic) return std::nullopt;
  return Packet{number(8), number(24), static_cast<_enCommand>(number(28)),
                std::string(datagram.substr(kHeadSize))};
}

std::string MakePacket(uint32_t session, uint32_t ticket, _enCommand command,
                       std::initializer_list<uint32_t> numbers, std::string_view data) {
  std::string packet;
  for (const uint32_t number : {kMagic, kVersion, session, 0u, 0u, 0u, ticket, uint32_t{command}}) {
    base::AppendLittle32(packet, number);
  }
  for (const uint32_t number : numbers) base::AppendLittle32(packet, number);
  return packet.append(data);
}

std::optional<Piece> ReadPiece(const Packet& packet) {
  constexpr size_t kNumbers = 4;
  if (packet.CountNumbers() < kNumbers) return std::nullopt;
  const std::string_view data = std::string_view(packet.body).substr(kNumbers * 4);
  const uint32_t length = packet.Number(3);
  const Piece piece{packet.Number(0), packet.Number(1), packet.Number(2), data.substr(0, length)};
  if (length > data.size() || piece.count > kMostPieces || piece.index >= piece.count) {
    return std::nullopt;
  }
  return piece;
}

void CFrameContainer::InsertSubPack(const Piece& piece) {
  if (piece.index >= pieces_.size() || pieces_[piece.index]) return;
  pieces_[piece.index] = piece.data;
  ++present_;
}

std::vector<uint32_t> CFrameContainer::GetSubIds() const {
  std::vector<uint32_t> ids;
  for (uint32_t index = 0; index < pieces_.size(); ++index) {
    if (pieces_[index]) ids.push_back(index);
  }
  return ids;
}

std::optional<std::string> CFrameContainer::TakeFrame() {
  if (present_ < pieces_.size() || std::exchange(taken_, true)) return std::nullopt;
  std::string frame;
  for (const auto& piece : pieces_) frame += *piece;
  return frame;
}

}  // namespace device_link::rudp
