#include "device_link/transfer/stream.h"

#include <utility>

#include "base/clock.h"
#include "base/log.h"

namespace device_link {

int StreamTransfer::Connect(const std::string& ip, uint16_t port, const std::string& id) {
  base::Socket socket = Open(ip, port, id, closing_);
  if (!socket) return -1;
  const std::lock_guard lock(linkMutex_);
  if (closing_ || thread_.joinable()) return -1;
  socket_ = std::move(socket);
  flow_.ResetFlowData();
  connected_ = true;
  thread_ = std::thread(&StreamTransfer::RecvThread, this);
  return 0;
}

int StreamTransfer::SendData(std::span<const uint8_t> message) {
  if (!connected_) return -1;
  flow_.AddSent(message.size());
  return Send(Frame(message)) ? 0 : -1;
}

bool StreamTransfer::Send(std::string_view bytes) {
  const std::lock_guard lock(sendMutex_);
  if (base::SendAll(socket_.fd(), bytes.data(), bytes.size(), sendLimit_)) return true;
  socket_.Shutdown();  // the device may have got a part
  return false;
}

void StreamTransfer::Close() {
  {
    const std::lock_guard lock(linkMutex_);
    closing_ = true;
    socket_.Shutdown();
  }
  if (thread_.joinable()) thread_.join();
}

void StreamTransfer::RecvThread() {
  base::NameThread("soup");
  const char* end = ReadMessages(socket_.fd());
  base::deviceLog(base::kLogDetail, "transfer[%p] recv thread: exit! %s", static_cast<void*>(this),
                  end);
  socket_.Shutdown();
  connected_ = false;
  if (!closing_) sink_.OnDisconnect();
}

void StreamTransfer::Deliver(std::span<const uint8_t> message) {
  flow_.AddReceived(message.size());
  sink_.OnPack(message);
}

}  // namespace device_link
