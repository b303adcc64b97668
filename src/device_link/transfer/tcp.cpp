#include "device_link/transfer/tcp.h"

#include <algorithm>
#include <string_view>
#include <vector>

#include "base/bytes.h"

namespace device_link {
namespace {

using std::chrono::seconds;

constexpr seconds kConnectLimit{3};
constexpr seconds kSendLimit{3};
constexpr std::string_view kMagic = "LTCP";
constexpr size_t kHeadSize = 8;
constexpr size_t kLongestMessage = 0x100000;

}  // namespace

TransferTcp::TransferTcp(TransferSink& sink) : StreamTransfer(sink, kSendLimit) {}

base::Socket TransferTcp::Open(const std::string& ip, uint16_t port, const std::string&,
                               const std::atomic<bool>& stop) {
  return base::ConnectTcp(ip, port, kConnectLimit, &stop);
}

std::string TransferTcp::Frame(std::span<const uint8_t> message) const {
  std::string bytes(kMagic);
  base::AppendBig32(bytes, message.size());
  bytes.append(message.begin(), message.end());
  return bytes;
}

const char* TransferTcp::ReadMessages(int fd) {
  std::vector<uint8_t> buffer(kHeadSize);
  for (;;) {
    if (!base::ReceiveAll(fd, std::span(buffer).first(kHeadSize))) return "connection ended";
    if (!std::equal(kMagic.begin(), kMagic.end(), buffer.begin())) return "not a message";
    const size_t length = base::ReadBig32(&buffer[kMagic.size()]);
    if (length > kLongestMessage) return "message too long";
    if (buffer.size() < length) buffer.resize(length);
    const auto message = std::span(buffer).first(length);
    if (!base::ReceiveAll(fd, message)) return "connection ended";
    Deliver(message);
  }
}

}  // namespace device_link
