#include "uidl/wire/tcp_stream.h"

#include <poll.h>
#include <sys/socket.h>

namespace uidl {

std::shared_ptr<TcpStream> TcpStream::Connect(const sockaddr_in& address, milliseconds timeout,
                                              const std::atomic<bool>& stop) {
  base::Socket socket = base::ConnectTcp(address, timeout, &stop);
  if (!socket) return nullptr;
  constexpr timeval kMaxPause{30, 0};  // how long to wait for the rest of a message
  setsockopt(socket.fd(), SOL_SOCKET, SO_RCVTIMEO, &kMaxPause, sizeof kMaxPause);
  return std::shared_ptr<TcpStream>(new TcpStream(std::move(socket), address));
}

bool TcpStream::Send(const Message& message, const sockaddr_in&) {
  const std::string bytes = message.Scrambled();
  const std::lock_guard lock(sendMutex_);
  pollfd writable{socket_.fd(), POLLOUT, 0};
  if (hasEnded_ || poll(&writable, 1, 0) != 1) return false;
  if (base::SendAll(socket_.fd(), bytes.data(), bytes.size(), milliseconds(0))) return true;
  // Only a part of the message may have been sent. The peer couldn't tell where the next message
  // starts, so close the connection.
  Close();
  return false;
}

void TcpStream::Close() {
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
  while (!hasEnded_ && !base::WaitUntilReadable(socket_.fd(), std::chrono::hours(1))) {
  }
  std::string bytes;
  if (receive(bytes, kHeaderSize)) {
    const auto size = Message::ReadMessageSize(bytes);
    if (size && receive(bytes, *size)) return Message::Read(std::move(bytes));
  }
  hasEnded_ = true;
  return std::nullopt;
}

std::optional<Message> TcpStream::Read(Clock::time_point deadline) {
  const auto remaining = std::chrono::ceil<milliseconds>(deadline - Clock::now());
  if (!base::WaitUntilReadable(socket_.fd(), std::max(remaining, milliseconds(0))))
    return std::nullopt;
  return Read();
}

}  // namespace uidl
