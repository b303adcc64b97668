#include "device_link/transfer/rudp_path.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/digest.h"
#include "base/settings.h"

namespace device_link {
namespace {

constexpr uint32_t kMagic = 0x5455524E;
enum Kind : uint32_t { kRequest = 0x3001, kData = 0x3002, kReply = 0x4001 };

// Encrypts the id so that only the relay can read it. The session's key makes the result different
// for each session.
std::string EncryptDeviceId(const std::string& id, uint32_t key) {
  base::AesBlock block{};
  std::copy_n(id.begin(), std::min(id.size(), block.size()), block.begin());
  for (const int byte : {0, 1, 2, 3}) block[byte] ^= static_cast<uint8_t>(key >> 8 * byte);
  block = base::AesEncrypt(base::settings().relayKey, block);
  return {block.begin(), block.end()};
}

}  // namespace

std::optional<base::Datagram> RudpPath::Receive(base::Clock::time_point deadline,
                                                const std::atomic<bool>& stop) {
  auto datagram = socket_.Receive(deadline, &stop);
  if (datagram && (datagram->from.sin_addr.s_addr != peer_.sin_addr.s_addr ||
                   datagram->from.sin_port != peer_.sin_port)) {
    return std::nullopt;
  }
  return datagram;
}

std::string RudpRelayPath::MakeRelayHeader(uint32_t kind, std::string_view token) const {
  std::string header;
  for (const uint32_t number : {kMagic, kind, key_}) base::AppendLittleEndian32(header, number);
  header += token;
  header.resize(32);
  return header;
}

bool RudpRelayPath::PrepareTransferSession(const std::atomic<bool>& stop) {
  constexpr int kMaxWaits = 3;
  constexpr std::chrono::seconds kAnswerTimeout{3};
  const std::string request = MakeRelayHeader(kRequest, EncryptDeviceId(id_, key_));
  hasRelayAnswered_ = false;
  for (int waits = 0;; ++waits) {
    socket_.Send(request, peer_);
    if (waits == kMaxWaits) return false;
    const auto deadline = base::Clock::now() + kAnswerTimeout;
    while (!hasRelayAnswered_ && !stop && base::Clock::now() < deadline) Receive(deadline, stop);
    if (hasRelayAnswered_ || stop) return hasRelayAnswered_;
  }
}

void RudpRelayPath::Send(const std::string& packet) {
  const RelayToken token = token_;
  socket_.Send(MakeRelayHeader(kData, {token.data(), token.size()}) + packet, peer_);
}

std::optional<base::Datagram> RudpRelayPath::Receive(base::Clock::time_point deadline,
                                                     const std::atomic<bool>& stop) {
  constexpr size_t kTokenOffset = 12;
  auto datagram = RudpPath::Receive(deadline, stop);
  const auto bytes = base::AsBytes(datagram ? datagram->data : std::string_view());
  if (bytes.size() < 8 || base::ReadLittleEndian32(&bytes[0]) != kMagic) return datagram;
  RelayToken token;
  if (base::ReadLittleEndian32(&bytes[4]) == kReply &&
      bytes.size() >= kTokenOffset + token.size()) {
    std::copy_n(&bytes[kTokenOffset], token.size(), token.begin());
    token_ = token;
    hasRelayAnswered_ = true;
  }
  return std::nullopt;
}

}  // namespace device_link
