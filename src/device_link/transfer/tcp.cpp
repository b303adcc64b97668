#include "device_link/transfer/tcp.h"

#include "device_link/transfer/ltcp.h"

namespace device_link {
namespace {

using std::chrono::seconds;

constexpr seconds kConnectTimeout{3};
constexpr seconds kSendTimeout{3};

}  // namespace

TransferTcp::TransferTcp(TransferSink& sink) : StreamTransfer(sink, kSendTimeout) {}

base::Socket TransferTcp::OpenSocket(const std::string& ip, uint16_t port, const std::string&,
                                     const std::atomic<bool>& stop) {
  return base::ConnectTcp(ip, port, kConnectTimeout, &stop);
}

std::string TransferTcp::MakeFrame(std::span<const uint8_t> message) const {
  return AddLtcpHeader(message);
}

DisconnectReason TransferTcp::ReadMessages(int) {
  return "Tcp " +
         ReadLtcpMessages([&](std::span<uint8_t> buffer) { return ReceiveAll(buffer); },
                          [&](std::span<const uint8_t> message) { PassMessageToSink(message); });
}

}  // namespace device_link
