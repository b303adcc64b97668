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

// Manages one TCP connection at a time. When it is lost, the link can connect again.
//
// Send, TrySend, Disconnect and Close are thread-safe. Connect and UseSocket must not run while
// another thread sends. Once the receive thread is running, only the receive thread may call them.
class TcpLink {
 public:
  TcpLink() = default;
  TcpLink(const TcpLink&) = delete;
  ~TcpLink() { Close(); }

  // These functions replace the current connection. Connect opens a new connection, and UseSocket
  // takes over a socket that is already connected. They return false if the connection fails or if
  // the link is closed.
  bool Connect(const sockaddr_in& address, milliseconds timeout);
  bool UseSocket(Socket connected);
  // Starts the receive thread, which runs the function "receive". Returns false if the link already
  // has a receive thread, if the system can't create one, or if the link is closed.
  bool StartReceiving(const char* threadName, std::function<void()> receive);

  // Sends a message. If this fails, closes the connection and returns false, because the peer may
  // have received only a part of the message.
  bool Send(std::string_view bytes, milliseconds timeout);
  // Sends a short message if this is possible without waiting. Otherwise drops the message.
  void TrySend(std::string_view bytes);
  // Waits for data, reads it into the buffer and returns its size. Returns 0 if the connection has
  // been closed or has failed.
  size_t Receive(std::span<uint8_t> buffer);
  // Returns why Receive has returned 0, for the log: "closed by the peer" or an error message. Must
  // be called immediately after Receive, on the same thread.
  static std::string GetDisconnectReason();
  int fd() const { return socket_.fd(); }

  // Closes the current connection. Afterwards, the link can connect again.
  void Disconnect();
  // Closes the link permanently. Makes a running Connect return, and waits until the receive thread
  // has ended.
  //
  // If the receive thread itself calls this function, it returns without waiting. Another thread
  // must then call Close again.
  void Close();
  // Returns whether the calling thread is the receive thread. That thread must not destroy the
  // link, because it can't wait for its own end.
  bool IsOnReceiveThread();
  // Returns a flag that becomes true when Close is called. Blocking functions can use it as their
  // stop flag.
  const std::atomic<bool>& closing() const { return closing_; }
  // Waits until the given time, and returns true. Returns false as soon as the link is closed.
  bool WaitUnlessClosed(Clock::time_point endTime);

 private:
  std::mutex mutex_;  // locked while the socket is replaced or shut down
  std::condition_variable closed_;
  Socket socket_;
  std::thread thread_;
  std::atomic<bool> closing_ = false;

  std::mutex sendMutex_;  // prevents messages of different threads from being mixed
};

}  // namespace base
