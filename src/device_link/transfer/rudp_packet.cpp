#include "device_link/transfer/rudp_packet.h"

#include <utility>

#include "base/bytes.h"

namespace device_link::rudp {
namespace {

constexpr uint32_t kMagic = 0xFF9A1234;
constexpr uint32_t kVersion = 0x01000000;
constexpr size_t kHeaderSize = 32;
constexpr uint32_t kMaxFragments = 4096;

}  // namespace

uint32_t Packet::ReadBodyWord(size_t index) const {
  return base::ReadLittleEndian32(&base::AsBytes(body)[index * 4]);
}

std::optional<Packet> ReadPacket(std::string_view datagram) {
  if (datagram.size() < kHeaderSize) return std::nullopt;
  const auto readNumber = [&](size_t at) {
    return base::ReadLittleEndian32(&base::AsBytes(datagram)[at]);
  };
  if (readNumber(0) != kMagic) return std::nullopt;
  return Packet{readNumber(8), readNumber(24), static_cast<_enCommand>(readNumber(28)),
                std::string(datagram.substr(kHeaderSize))};
}

std::string MakePacket(uint32_t session, uint32_t ticket, _enCommand command,
                       std::initializer_list<uint32_t> numbers, std::string_view data) {
  std::string packet;
  for (const uint32_t number : {kMagic, kVersion, session, 0u, 0u, 0u, ticket, uint32_t{command}}) {
    base::AppendLittleEndian32(packet, number);
  }
  for (const uint32_t number : numbers) base::AppendLittleEndian32(packet, number);
  return packet.append(data);
}

std::optional<Fragment> ReadFragment(const Packet& packet) {
  constexpr size_t kNumbers = 4;
  if (packet.CountBodyWords() < kNumbers) return std::nullopt;
  const std::string_view data = std::string_view(packet.body).substr(kNumbers * 4);
  const uint32_t length = packet.ReadBodyWord(3);
  const Fragment fragment{packet.ReadBodyWord(0), packet.ReadBodyWord(1), packet.ReadBodyWord(2),
                          data.substr(0, length)};
  if (length > data.size() || fragment.count > kMaxFragments || fragment.index >= fragment.count) {
    return std::nullopt;
  }
  return fragment;
}

void CFrameContainer::InsertSubPack(const Fragment& fragment) {
  if (fragment.index >= fragments_.size() || fragments_[fragment.index]) return;
  fragments_[fragment.index] = fragment.data;
  ++receivedCount_;
}

std::vector<uint32_t> CFrameContainer::GetSubIds() const {
  std::vector<uint32_t> ids;
  for (uint32_t index = 0; index < fragments_.size(); ++index) {
    if (fragments_[index]) ids.push_back(index);
  }
  return ids;
}

std::optional<std::string> CFrameContainer::TakeCompleteMessage() {
  if (receivedCount_ < fragments_.size() || std::exchange(isTaken_, true)) return std::nullopt;
  std::string frame;
  for (const auto& fragment : fragments_) frame += *fragment;
  return frame;
}

}  // namespace device_link::rudp
