#include "base/tcp_link.h"

#include <sys/socket.h>

#include <cerrno>
#include <system_error>
#include <utility>

#include "base/thread.h"

namespace base {

bool TcpLink::Connect(const sockaddr_in& address, milliseconds timeout) {
  return UseSocket(ConnectTcp(address, timeout, &closing_));
}

bool TcpLink::UseSocket(Socket connected) {
  const std::lock_guard lock(mutex_);
  if (!connected || closing_) return false;
  socket_ = std::move(connected);
  return true;
}

bool TcpLink::StartReceiving(const char* threadName, std::function<void()> receive) {
  const std::lock_guard lock(mutex_);
  return !closing_ && !thread_.joinable() && StartThread(thread_, threadName, std::move(receive));
}

bool TcpLink::Send(std::string_view bytes, milliseconds timeout) {
  const std::lock_guard lock(sendMutex_);
  if (SendAll(socket_.fd(), bytes.data(), bytes.size(), timeout)) return true;
  socket_.Shutdown();
  return false;
}

void TcpLink::TrySend(std::string_view bytes) {
  const std::unique_lock lock(sendMutex_, std::try_to_lock);
  if (!lock) return;
  const ssize_t sent = send(socket_.fd(), bytes.data(), bytes.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
  if (sent > 0 && sent < static_cast<ssize_t>(bytes.size())) socket_.Shutdown();
}

size_t TcpLink::Receive(std::span<uint8_t> buffer) {
  for (;;) {
    const ssize_t count = recv(socket_.fd(), buffer.data(), buffer.size(), 0);
    if (count == 0) errno = 0;
    if (count >= 0) return count;
    if (errno != EINTR) return 0;
  }
}

std::string TcpLink::GetDisconnectReason() {
  return errno == 0 ? "closed by the peer" : std::generic_category().message(errno);
}

void TcpLink::Disconnect() {
  const std::lock_guard lock(mutex_);
  socket_.Shutdown();
}

void TcpLink::Close() {
  {
    const std::lock_guard lock(mutex_);
    closing_ = true;
    socket_.Shutdown();
  }
  closed_.notify_all();
  if (!IsOnReceiveThread() && thread_.joinable()) thread_.join();
}

bool TcpLink::IsOnReceiveThread() {
  const std::lock_guard lock(mutex_);
  return thread_.get_id() == std::this_thread::get_id();
}

bool TcpLink::WaitUnlessClosed(Clock::time_point endTime) {
  std::unique_lock lock(mutex_);
  return !closed_.wait_until(lock, endTime, [this] { return closing_.load(); });
}

}  // namespace base
