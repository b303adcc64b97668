#include "device_link/transfer/stream_transfer.h"

#include "base/log.h"
#include "device_link/hang_detector.h"

namespace device_link {

int StreamTransfer::Connect(const std::string& ip, uint16_t port, const std::string& id) {
  if (connected_ || !link_.UseSocket(OpenSocket(ip, port, id, link_.closing()))) return -1;
  flow_.ResetFlowData();
  connected_ = true;
  if (link_.StartReceiving("soup", [this] { RecvThread(); })) return 0;
  connected_ = false;
  return -1;
}

int StreamTransfer::SendData(std::span<const uint8_t> message) {
  if (!connected_) return -1;
  flow_.CountSentBytes(message.size());
  return link_.Send(MakeFrame(message), sendTimeout_) ? 0 : -1;
}

void StreamTransfer::TrySend(std::span<const uint8_t> message) {
  if (!connected_) return;
  flow_.CountSentBytes(message.size());
  link_.TrySend(MakeFrame(message));
}

void StreamTransfer::RecvThread() {
  const DisconnectReason reason = ReadMessages(link_.fd());
  base::deviceLog(base::kLogDetail, "transfer[%p] recv thread: exit! %s %s",
                  static_cast<void*>(this), reason.c_str(),
                  link_.closing() ? "closed here" : disconnectReason_.c_str());
  link_.Disconnect();
  connected_ = false;
  if (!link_.closing()) sink_.OnDisconnect();
}

bool StreamTransfer::ReceiveAll(std::span<uint8_t> buffer) {
  while (!buffer.empty()) {
    if (!base::WaitUntilReadable(link_.fd(), HangDetector::kCheckInterval)) {
      if (!IsDeviceResponding()) return false;
      continue;
    }
    const size_t count = link_.Receive(buffer);
    if (count == 0) {
      disconnectReason_ = link_.GetDisconnectReason();
      return false;
    }
    buffer = buffer.subspan(count);
    if (!buffer.empty()) sink_.OnPartialMessage();
  }
  return true;
}

bool StreamTransfer::IsDeviceResponding() {
  if (sink_.ShouldKeepWaitingForData()) return true;
  disconnectReason_ = "the device hangs";
  return false;
}

void StreamTransfer::PassMessageToSink(std::span<const uint8_t> message) {
  flow_.CountReceivedBytes(message.size());
  sink_.OnPack(message);
}

}  // namespace device_link
