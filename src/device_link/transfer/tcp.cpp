#include "device_link/transfer/tcp.h"

#include "device_link/transfer/ltcp.h"

namespace device_link {
namespace {

using std::chrono::seconds;

constexpr seconds kConnectLimit{3};
constexpr seconds kSendLimit{3};

}  // namespace

TransferTcp::TransferTcp(TransferSink& sink) : StreamTransfer(sink, kSendLimit) {}

base::Socket TransferTcp::Open(const std::string& ip, uint16_t port, const std::string&,
                               const std::atomic<bool>& stop) {
  return base::ConnectTcp(ip, port, kConnectLimit, &stop);
}

std::string TransferTcp::Frame(std::span<const uint8_t> message) const {
  return LtcpFrame(message);
}

std::string TransferTcp::ReadMessages(int) {
  return "Tcp " + ReadLtcpMessages([&](std::span<uint8_t> room) { return ReceiveAll(room); },
                                   [&](std::span<const uint8_t> message) { Deliver(message); });
}

}  // namespace device_link
