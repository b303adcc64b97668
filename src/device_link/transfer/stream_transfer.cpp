#include "device_link/transfer/stream_transfer.h"

#include "base/log.h"
#include "device_link/silence.h"

namespace device_link {

int StreamTransfer::Connect(const std::string& ip, uint16_t port, const std::string& id) {
  if (connected_ || !link_.Take(Open(ip, port, id, link_.closing()))) return -1;
  flow_.ResetFlowData();
  connected_ = true;
  if (link_.Start("soup", [this] { RecvThread(); })) return 0;
  connected_ = false;
  return -1;
}

int StreamTransfer::SendData(std::span<const uint8_t> message) {
  if (!connected_) return -1;
  flow_.AddSent(message.size());
  return link_.Send(Frame(message), sendLimit_) ? 0 : -1;
}

void StreamTransfer::TrySend(std::span<const uint8_t> message) {
  if (!connected_) return;
  flow_.AddSent(message.size());
  link_.TrySend(Frame(message));
}

void StreamTransfer::RecvThread() {
  const std::string end = ReadMessages(link_.fd());
  base::deviceLog(base::kLogDetail, "transfer[%p] recv thread: exit! %s %s",
                  static_cast<void*>(this), end.c_str(),
                  link_.closing() ? "closed here" : why_.c_str());
  link_.End();
  connected_ = false;
  if (!link_.closing()) sink_.OnDisconnect();
}

bool StreamTransfer::ReceiveAll(std::span<uint8_t> room) {
  while (!room.empty()) {
    if (!base::WaitReadable(link_.fd(), Silence::kLook)) {
      if (!MayWait()) return false;
      continue;
    }
    const size_t count = link_.Receive(room);
    if (count == 0) {
      why_ = link_.WhyEnded();
      return false;
    }
    room = room.subspan(count);
    if (!room.empty()) sink_.OnPart();
  }
  return true;
}

bool StreamTransfer::MayWait() {
  if (sink_.OnSilence()) return true;
  why_ = "the device hangs";
  return false;
}

void StreamTransfer::Deliver(std::span<const uint8_t> message) {
  flow_.AddReceived(message.size());
  sink_.OnPack(message);
}

}  // namespace device_link
