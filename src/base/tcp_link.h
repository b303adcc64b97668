// A TCP connection with its own receive thread.
#pragma once

#include <netinet/in.h>

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <thread>

#include "base/clock.h"
#include "base/socket.h"

namespace base {

// Manages one TCP connection at a time, which can be replaced by a new connection. Any thread may
// call Send, TrySend, Disconnect and Close. Only one thread may connect: the receive thread once it
// runs.
class TcpLink {
 public:
  TcpLink() = default;
  TcpLink(const TcpLink&) = delete;
  ~TcpLink() { Close(); }

  // Replace the current connection. Connect opens a new connection, and UseSocket uses a socket
  // that is already connected. Both return false if that fails or the link is closed.
  bool Connect(const sockaddr_in& address, milliseconds timeout);
  bool UseSocket(Socket connected);
  // Starts the receive thread, which runs the function "receive". Returns false if it was started
  // before, if the system can't create a thread, or if the link is closed.
  bool StartReceiving(const char* threadName, std::function<void()> receive);

  // Sends all bytes. If that fails, closes the connection, because the peer may have received only
  // a part of the message.
  bool Send(std::string_view bytes, milliseconds timeout);
  // Sends a short message if that is possible without waiting. Otherwise drops it.
  void TrySend(std::string_view bytes);
  // Waits for data, reads it into the buffer and returns its size. Returns 0 if the connection has
  // been closed or has failed.
  size_t Receive(std::span<uint8_t> buffer);
  // Returns a text for the log that says why Receive has returned 0: "closed by the peer" or the
  // error. Must be called right after Receive, on the same thread.
  static std::string GetDisconnectReason();
  int fd() const { return socket_.fd(); }

  // Closes the current connection. The link can connect again.
  void Disconnect();
  // Closes the link permanently: stops a running Connect and waits until the receive thread has
  // ended. The receive thread itself may call this too, but can't wait for itself. It must then
  // return soon, and another thread must call Close again.
  void Close();
  // Returns whether the calling thread is the receive thread.
  bool IsReceiveThread();
  const std::atomic<bool>& closing() const { return closing_; }
  // Waits until the given time. Returns false as soon as the link is closed.
  bool WaitUntilTimeOrClose(Clock::time_point time);

 private:
  std::mutex mutex_;  // locked while the socket is replaced or shut down
  std::condition_variable closed_;
  Socket socket_;
  std::thread thread_;
  std::atomic<bool> closing_ = false;

  std::mutex sendMutex_;  // prevents messages of different threads from being mixed
};

}  // namespace base
