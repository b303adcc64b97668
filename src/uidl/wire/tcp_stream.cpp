#include "uidl/wire/tcp_stream.h"

#include <poll.h>
#include <sys/socket.h>

namespace uidl {

std::shared_ptr<TcpStream> TcpStream::Connect(const sockaddr_in& address, milliseconds limit,
                                              const std::atomic<bool>& stop) {
  base::Socket socket = base::ConnectTcp(address, limit, &stop);
  if (!socket) return nullptr;
  constexpr timeval kLongestPause{30, 0};  // between two parts of a message
  setsockopt(socket.fd(), SOL_SOCKET, SO_RCVTIMEO, &kLongestPause, sizeof kLongestPause);
  return std::shared_ptr<TcpStream>(new TcpStream(std::move(socket), address));
}

bool TcpStream::Send(const Message& message, const sockaddr_in&) {
  const std::string bytes = message.Scrambled();
  const std::lock_guard lock(mutex_);
  pollfd room{socket_.fd(), POLLOUT, 0};
  if (hasEnded_ || poll(&room, 1, 0) != 1) return false;
  if (base::SendAll(socket_.fd(), bytes.data(), bytes.size(), milliseconds(0))) return true;
  End();  // the peer may have received an incomplete message, and can't find the next one
  return false;
}

void TcpStream::End() {
  hasEnded_ = true;
  socket_.Shutdown();
}

std::optional<Message> TcpStream::Read() {
  const auto receive = [&](std::string& bytes, size_t size) {
    const size_t begin = bytes.size();
    bytes.resize(size);
    const std::span all(reinterpret_cast<uint8_t*>(bytes.data()), size);
    return base::ReceiveAll(socket_.fd(), all.subspan(begin));
  };
  while (!hasEnded_ && !base::WaitReadable(socket_.fd(), std::chrono::hours(1))) {
  }
  std::string bytes;
  if (receive(bytes, kHeadSize)) {
    const auto size = Message::ReadSize(bytes);
    if (size && receive(bytes, *size)) return Message::Read(std::move(bytes));
  }
  hasEnded_ = true;
  return std::nullopt;
}

std::optional<Message> TcpStream::Read(Clock::time_point deadline) {
  const auto left = std::chrono::ceil<milliseconds>(deadline - Clock::now());
  if (!base::WaitReadable(socket_.fd(), std::max(left, milliseconds(0)))) return std::nullopt;
  return Read();
}

}  // namespace uidl
