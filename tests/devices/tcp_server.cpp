/*
 * Runs a poll loop on one thread that moves bytes between TCP clients and their sessions. Each
 * round sends what is due, removes ended links, waits for a socket or the next due time, and then
 * runs the tasks queued by other threads. Received bytes go through Session::Receive to the
 * protocol code, and what it sends collects in the link's buffer until the loop writes it. Other
 * threads reach the links only through a task, and a write to wake_ ends the poll early for it.
 */
#include "test_devices/tcp_server.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <system_error>

namespace test_devices {

using base::Clock;

void Session::Receive(std::string_view bytes) {
  constexpr size_t kMaxReceivedSize = 2 * 1024 * 1024;
  received_ += bytes;
  while (!received_.empty()) {
    const size_t size = ConsumeMessage(received_);
    if (size == 0) break;
    received_.erase(0, size);
  }
  // Complete messages are gone by now, so the limit applies to what ConsumeMessage couldn't use
  // yet.
  if (received_.size() > kMaxReceivedSize) link_.Close();
}

class TcpServer::TcpLink : public Link {
 public:
  TcpLink(base::Socket socket, const MakeSession& makeSession, const Chunks& chunks)
      : socket_(std::move(socket)), chunks_(chunks), session_(makeSession(*this)) {}

  void Send(std::string_view head, std::string_view payload) override {
    sendBuffer_ += head;
    sendBuffer_ += payload;
  }
  size_t GetUnsentSize() const override { return sendBuffer_.size() - sentSize_; }
  void Close() override { closing_ = true; }

  Session& session() { return *session_; }
  // A broken link ends at once and loses its unsent bytes, while a closing one stays until its
  // buffer is empty.
  bool hasEnded() const { return broken_ || (closing_ && GetUnsentSize() == 0); }

  pollfd GetPollEvents(Clock::time_point now) const {
    // An idle socket is nearly always writable, so asking for POLLOUT without data or during a
    // pause would make the loop spin.
    const bool canSend = GetUnsentSize() > 0 && nextChunkTime_ <= now;
    return {socket_.fd(), static_cast<short>(canSend ? POLLIN | POLLOUT : POLLIN), 0};
  }

  void ReceiveData() {
    char buffer[64 * 1024];
    const ssize_t size = recv(socket_.fd(), buffer, sizeof buffer, MSG_DONTWAIT);
    if (size > 0) {
      // A closing link still reads and drops the bytes, because poll would otherwise report them
      // again and again.
      if (!closing_) session_->Receive({buffer, static_cast<size_t>(size)});
    } else if (size == 0 || errno != EAGAIN) {
      broken_ = true;
    }
  }

  // Sends the data that is due. Returns when this function must be called again, unless the socket
  // becomes ready before that.
  Clock::time_point SendDueData(Clock::time_point now) {
    const Clock::time_point next = closing_ ? Clock::time_point::max() : session_->SendDueData(now);
    SendNextChunk(now);
    if (GetUnsentSize() == 0) return next;
    // The session's own time isn't used while bytes are waiting. It is "now" when SendDueFrames
    // holds back frames for a slow client, which would make the loop spin. The next chunk or a
    // writable socket wakes the loop instead.
    return nextChunkTime_ > now ? nextChunkTime_ : Clock::time_point::max();
  }

 private:
  void SendNextChunk(Clock::time_point now) {
    if (GetUnsentSize() == 0 || now < nextChunkTime_) return;
    const size_t size =
        chunks_.size > 0 ? std::min(chunks_.size, GetUnsentSize()) : GetUnsentSize();
    const ssize_t sent =
        send(socket_.fd(), &sendBuffer_[sentSize_], size, MSG_DONTWAIT | MSG_NOSIGNAL);
    if (sent < 0) {
      broken_ = errno != EAGAIN;
      return;
    }
    sentSize_ += sent;
    if (chunks_.size > 0) nextChunkTime_ = now + chunks_.pause;
    // Erasing moves the remaining bytes, so it waits until the sent part is at least as large as
    // the rest. With 40 of 100 bytes sent, 60 remain and nothing is erased; after 20 more, 60 >=
    // 40 and the buffer shrinks to 40.
    if (sentSize_ >= GetUnsentSize()) {
      sendBuffer_.erase(0, sentSize_);
      sentSize_ = 0;
    }
  }

  const base::Socket socket_;
  const Chunks& chunks_;
  std::string sendBuffer_;
  size_t sentSize_ = 0;  // bytes of sendBuffer_ that have been sent
  Clock::time_point nextChunkTime_{};
  bool closing_ = false;
  bool broken_ = false;
  // Declared last, because makeSession receives this link and may already use the members above.
  const std::unique_ptr<Session> session_;
};

TcpServer::TcpServer(uint16_t port, MakeSession makeSession, const char* host)
    : makeSession_(std::move(makeSession)),
      listener_(socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)),
      wake_(eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC)) {
  const int on = 1;
  setsockopt(listener_.fd(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  sockaddr_in address{AF_INET, htons(port), {}, {}};
  inet_pton(AF_INET, host, &address.sin_addr);
  socklen_t size = sizeof address;
  if (bind(listener_.fd(), reinterpret_cast<const sockaddr*>(&address), size) != 0 ||
      listen(listener_.fd(), SOMAXCONN) != 0) {
    throw std::system_error(errno, std::generic_category(), "can't listen on the device's port");
  }
  getsockname(listener_.fd(), reinterpret_cast<sockaddr*>(&address), &size);
  port_ = ntohs(address.sin_port);
  thread_ = std::thread([this] { RunThread(); });
}

TcpServer::~TcpServer() {
  // As a task, this needs no lock for stop_ and also wakes the thread.
  RunOnServerThread([this] { stop_ = true; });
  thread_.join();
}

void TcpServer::RunOnServerThread(const std::function<void()>& task) {
  std::future<void> done;
  {
    const std::lock_guard lock(mutex_);
    // The future is taken under the lock, because the server's thread may take the task away as
    // soon as the lock is released.
    done = tasks_.emplace_back(task).get_future();
  }
  eventfd_write(wake_.fd(), 1);
  done.get();
}

void TcpServer::ForEachLink(const std::function<void(Link&, Session&)>& task) {
  RunOnServerThread([&] {
    for (TcpLink& link : links_) task(link, link.session());
  });
}

void TcpServer::SetChunks(const Chunks& chunks) {
  // Links hold a reference to chunks_, so this also affects connections that are already open.
  RunOnServerThread([&] { chunks_ = chunks; });
}

void TcpServer::DropLinks() {
  RunOnServerThread([this] { links_.clear(); });
}

size_t TcpServer::CountOpenLinks() const {
  // Ended links stay in the list until the next round removes them.
  return std::ranges::count(links_, false, &TcpLink::hasEnded);
}

size_t TcpServer::CountLinks() {
  const std::lock_guard lock(mutex_);
  return linkCount_;
}

bool TcpServer::WaitForLinks(size_t count, base::milliseconds timeout) {
  std::unique_lock lock(mutex_);
  return linkCountChanged_.wait_for(lock, timeout, [&] { return linkCount_ == count; });
}

void TcpServer::RunThread() {
  base::NameCurrentThread("device");
  while (!stop_) {
    const Clock::time_point now = Clock::now();
    Clock::time_point next = Clock::time_point::max();
    for (TcpLink& link : links_) next = std::min(next, link.SendDueData(now));
    links_.remove_if([](const TcpLink& link) { return link.hasEnded(); });
    UpdateLinkCount();
    WaitForEvents(next);
    RunTasks();
  }
}

void TcpServer::UpdateLinkCount() {
  {
    const std::lock_guard lock(mutex_);
    if (linkCount_ == links_.size()) return;
    linkCount_ = links_.size();
  }
  linkCountChanged_.notify_all();
}

void TcpServer::RunTasks() {
  eventfd_t count;
  // The counter is reset before the tasks are taken. In the opposite order, a task added in
  // between would lose its wake-up, and its caller could wait for a long time.
  eventfd_read(wake_.fd(), &count);
  std::vector<std::packaged_task<void()>> tasks;
  {
    const std::lock_guard lock(mutex_);
    tasks.swap(tasks_);
  }
  // The lock is released here, so a task can call CountLinks, and other threads can queue more
  // tasks.
  for (auto& task : tasks) task();
}

void TcpServer::WaitForEvents(Clock::time_point until) {
  const Clock::time_point now = Clock::now();
  std::vector<pollfd> events = {{wake_.fd(), POLLIN, 0}, {listener_.fd(), POLLIN, 0}};
  for (const TcpLink& link : links_) events.push_back(link.GetPollEvents(now));
  int timeout = -1;
  if (until != Clock::time_point::max()) {
    // Rounding down would turn the last 0.4 ms into a timeout of 0 and make the loop spin until
    // the time is reached. A time in the past gives 0, and a distant one is cut to a minute, after
    // which the loop just goes round again.
    const auto remaining = std::chrono::ceil<base::milliseconds>(until - now).count();
    timeout = static_cast<int>(std::clamp<int64_t>(remaining, 0, 60'000));
  }
  if (poll(events.data(), events.size(), timeout) <= 0) return;

  auto event = events.begin() + 2;
  for (TcpLink& link : links_) {
    if ((event++)->revents & (POLLIN | POLLHUP | POLLERR)) link.ReceiveData();
  }
  // New links are accepted after the loop above, because they have no entry in events.
  if (events[1].revents) AcceptLink();
}

void TcpServer::AcceptLink() {
  base::Socket socket(accept4(listener_.fd(), nullptr, nullptr, SOCK_CLOEXEC));
  if (!socket) return;
  const int on = 1;
  setsockopt(socket.fd(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  links_.emplace_back(std::move(socket), makeSession_, chunks_);
}

}  // namespace test_devices
