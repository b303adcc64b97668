#include "device_link/transfer/ltcp.h"

#include <algorithm>
#include <string_view>
#include <vector>

#include "base/bytes.h"

namespace device_link {
namespace {

constexpr std::string_view kMagic = "LTCP";
constexpr size_t kHeadSize = 8;
constexpr size_t kLongestMessage = 0x100000;

}  // namespace

std::string LtcpFrame(std::span<const uint8_t> message) {
  std::string bytes(kMagic);
  base::AppendBig32(bytes, message.size());
  bytes.append(message.begin(), message.end());
  return bytes;
}

const char* ReadLtcpMessages(const ReceiveAll& receiveAll, const DeliverMessage& deliver) {
  std::vector<uint8_t> buffer(kHeadSize);
  for (;;) {
    if (!receiveAll(std::span(buffer).first(kHeadSize))) return "connection ended";
    if (!std::equal(kMagic.begin(), kMagic.end(), buffer.begin())) return "not a message";
    const size_t length = base::ReadBig32(&buffer[kMagic.size()]);
    if (length > kLongestMessage) return "message too long";
    if (buffer.size() < length) buffer.resize(length);
    const auto message = std::span(buffer).first(length);
    if (!receiveAll(message)) return "connection ended";
    deliver(message);
  }
}

}  // namespace device_link
