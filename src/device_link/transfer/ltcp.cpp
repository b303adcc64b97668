#include "device_link/transfer/ltcp.h"

#include <vector>

#include "base/bytes.h"
#include "base/text_format.h"

namespace device_link {
namespace {

constexpr uint32_t kMagic = 0x4C544350;  // "LTCP"
constexpr size_t kHeaderSize = 8;

}  // namespace

std::string AddLtcpHeader(std::span<const uint8_t> message) {
  std::string bytes;
  base::AppendBigEndian32(bytes, kMagic);
  base::AppendBigEndian32(bytes, message.size());
  bytes.append(message.begin(), message.end());
  return bytes;
}

DisconnectReason ReadLtcpMessages(const ReceiveAll& receiveAll, const DeliverMessage& deliver) {
  std::vector<uint8_t> buffer(kHeaderSize);
  for (;;) {
    if (!receiveAll(std::span(buffer).first(kHeaderSize))) return "rcv Hdr error:size";
    const uint32_t magic = base::ReadBigEndian32(&buffer[0]);
    const uint32_t length = base::ReadBigEndian32(&buffer[4]);
    if (magic != kMagic) {
      return base::Format("rcv Hdr Magic not equal: %08x[%08x] != %08x", magic, length, kMagic);
    }
    if (length > kMaxIncomingMessageSize) {
      return base::Format("rcv err: data size biger than %zu: %u", kMaxIncomingMessageSize, length);
    }
    if (buffer.size() < length) buffer.resize(length);
    const auto message = std::span(buffer).first(length);
    if (!receiveAll(message)) return base::Format("rcv err: wrong data size, need:%u", length);
    deliver(message);
  }
}

}  // namespace device_link
