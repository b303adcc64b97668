#include "device_link/transfer/rudp_path.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/digest.h"
#include "base/settings.h"

namespace device_link {
namespace {

constexpr uint32_t kMagic = 0x5455524E;
enum Kind : uint32_t { kRequest = 0x3001, kData = 0x3002, kReply = 0x4001 };
constexpr size_t kDetailsAt = 12;

// Only the relay can read which device is meant; the key makes each session's block another one.
std::string EncipheredId(const std::string& id, uint32_t key) {
  base::AesBlock block{};
  std::copy_n(id.begin(), std::min(id.size(), block.size()), block.begin());
  for (const int byte : {0, 1, 2, 3}) block[byte] ^= static_cast<uint8_t>(key >> 8 * byte);
  block = base::AesEncrypt(base::settings().relayKey, block);
  return {block.begin(), block.end()};
}

}  // namespace

std::string RudpRelayPath::Head(uint32_t kind, std::string_view details) const {
  std::string head;
  for (const uint32_t number : {kMagic, kind, key_}) base::AppendLittle32(head, number);
  head += details;
  head.resize(32);
  return head;
}

bool RudpRelayPath::Open(const std::atomic<bool>& stop) {
  constexpr std::chrono::seconds kRepeat{3};
  constexpr size_t kDetails = 8;
  const std::string request = Head(kRequest, EncipheredId(id_, key_));
  for (int attempt = 0; attempt < 3 && !stop; ++attempt) {
    socket_.Send(request, peer_);
    const auto deadline = base::Clock::now() + kRepeat;
    while (const auto reply = socket_.Receive(deadline, &stop)) {
      const auto bytes = base::AsBytes(reply->data);
      if (bytes.size() >= kDetailsAt + kDetails && base::ReadLittle32(&bytes[0]) == kMagic &&
          base::ReadLittle32(&bytes[4]) == kReply) {
        details_ = reply->data.substr(kDetailsAt, kDetails);
        return true;
      }
    }
  }
  return false;
}

void RudpRelayPath::Send(const std::string& packet) {
  socket_.Send(Head(kData, details_) + packet, peer_);
}

}  // namespace device_link
