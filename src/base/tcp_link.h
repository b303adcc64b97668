// A TCP connection with a thread that receives.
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

// Any thread may send, end and close; connecting is for one thread, the receiving one once it runs.
class TcpLink {
 public:
  TcpLink() = default;
  TcpLink(const TcpLink&) = delete;
  ~TcpLink() { Close(); }

  // Takes the place of an earlier connection. False when the peer can't be reached in time or the
  // link is closed.
  bool Connect(const sockaddr_in& address, milliseconds limit);
  bool Take(Socket connected);
  // Starts the receiving thread, once. False when there is no thread left or the link is closed.
  bool Start(const char* name, std::function<void()> receive);

  // Sends everything, or ends the connection, as the peer may have got a part.
  bool Send(std::string_view bytes, milliseconds limit);
  // Sends a few bytes, unless that would have to wait.
  void TrySend(std::string_view bytes);
  // Waits for what comes next; 0 when the connection has ended.
  size_t Receive(std::span<uint8_t> room);
  // Right after that, for the log: "closed by the peer", or what has failed.
  static std::string WhyEnded();
  int fd() const { return socket_.fd(); }

  // Ends the present connection.
  void End();
  // For good: also ends a Connect, and waits for the thread. Inside that there is nothing to wait
  // for: it has to end by itself, and somebody else to close the link once more.
  void Close();
  // Whether the receiving thread calls.
  bool IsInside();
  const std::atomic<bool>& closing() const { return closing_; }
  // False when the link is closed before.
  bool WaitUntil(Clock::time_point time);

 private:
  std::mutex mutex_;  // held while the socket is replaced or ended
  std::condition_variable closed_;
  Socket socket_;
  std::thread thread_;
  std::atomic<bool> closing_ = false;

  std::mutex sendMutex_;  // keeps messages whole
};

}  // namespace base
