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
  constexpr size_t kMostReceived = 2 * 1024 * 1024;
  received_ += bytes;
  while (!received_.empty()) {
    const size_t size = OnMessage(received_);
    if (size == 0) break;
    received_.erase(0, size);
  }
  if (received_.size() > kMostReceived) link_.Close();
}

class TcpServer::TcpLink : public Link {
 public:
  TcpLink(base::Socket socket, const MakeSession& makeSession, const Pieces& pieces)
      : socket_(std::move(socket)), pieces_(pieces), session_(makeSession(*this)) {}

  void Send(std::string_view head, std::string_view payload) override {
    out_ += head;
    out_ += payload;
  }
  size_t Waiting() const override { return out_.size() - sent_; }
  void Close() override { closing_ = true; }

  Session& session() { return *session_; }
  bool ended() const { return broken_ || (closing_ && Waiting() == 0); }

  pollfd Events(Clock::time_point now) const {
    const bool writes = Waiting() > 0 && nextPiece_ <= now;
    return {socket_.fd(), static_cast<short>(writes ? POLLIN | POLLOUT : POLLIN), 0};
  }

  void Read() {
    char buffer[64 * 1024];
    const ssize_t size = recv(socket_.fd(), buffer, sizeof buffer, MSG_DONTWAIT);
    if (size > 0) {
      if (!closing_) session_->Receive({buffer, static_cast<size_t>(size)});
    } else if (size == 0 || errno != EAGAIN) {
      broken_ = true;
    }
  }

  // Sends the data that is due. Returns when this function must be called again, unless the socket
  // becomes ready before that.
  Clock::time_point Work(Clock::time_point now) {
    const Clock::time_point next = closing_ ? Clock::time_point::max() : session_->OnTime(now);
    Write(now);
    if (Waiting() == 0) return next;
    return nextPiece_ > now ? nextPiece_ : Clock::time_point::max();
  }

 private:
  void Write(Clock::time_point now) {
    if (Waiting() == 0 || now < nextPiece_) return;
    const size_t size = pieces_.size > 0 ? std::min(pieces_.size, Waiting()) : Waiting();
    const ssize_t sent = send(socket_.fd(), &out_[sent_], size, MSG_DONTWAIT | MSG_NOSIGNAL);
    if (sent < 0) {
      broken_ = errno != EAGAIN;
      return;
    }
    sent_ += sent;
    if (pieces_.size > 0) nextPiece_ = now + pieces_.pause;
    if (sent_ >= Waiting()) {
      out_.erase(0, sent_);
      sent_ = 0;
    }
  }

  const base::Socket socket_;
  const Pieces& pieces_;
  std::string out_;
  size_t sent_ = 0;  // bytes of sendBuffer_ that have been sent
  Clock::time_point nextPiece_{};
  bool closing_ = false;
  bool broken_ = false;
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
  thread_ = std::thread([this] { Serve(); });
}

TcpServer::~TcpServer() {
  Run([this] { stop_ = true; });
  thread_.join();
}

void TcpServer::Run(const std::function<void()>& task) {
  std::future<void> done;
  {
    const std::lock_guard lock(mutex_);
    done = tasks_.emplace_back(task).get_future();
  }
  eventfd_write(wake_.fd(), 1);
  done.get();
}

void TcpServer::ForEach(const std::function<void(Link&, Session&)>& task) {
  Run([&] {
    for (TcpLink& link : links_) task(link, link.session());
  });
}

void TcpServer::SetPieces(const Pieces& pieces) {
  Run([&] { pieces_ = pieces; });
}

void TcpServer::DropLinks() {
  Run([this] { links_.clear(); });
}

size_t TcpServer::OpenLinks() const {
  return std::ranges::count(links_, false, &TcpLink::ended);
}

size_t TcpServer::CountLinks() {
  const std::lock_guard lock(mutex_);
  return linkCount_;
}

bool TcpServer::WaitForLinks(size_t count, base::milliseconds limit) {
  std::unique_lock lock(mutex_);
  return linkCountChanged_.wait_for(lock, limit, [&] { return linkCount_ == count; });
}

void TcpServer::Serve() {
  base::NameThread("device");
  while (!stop_) {
    const Clock::time_point now = Clock::now();
    Clock::time_point next = Clock::time_point::max();
    for (TcpLink& link : links_) next = std::min(next, link.Work(now));
    links_.remove_if([](const TcpLink& link) { return link.ended(); });
    ShowLinkCount();
    Wait(next);
    RunTasks();
  }
}

void TcpServer::ShowLinkCount() {
  {
    const std::lock_guard lock(mutex_);
    if (linkCount_ == links_.size()) return;
    linkCount_ = links_.size();
  }
  linkCountChanged_.notify_all();
}

void TcpServer::RunTasks() {
  eventfd_t count;
  eventfd_read(wake_.fd(), &count);
  std::vector<std::packaged_task<void()>> tasks;
  {
    const std::lock_guard lock(mutex_);
    tasks.swap(tasks_);
  }
  for (auto& task : tasks) task();
}

void TcpServer::Wait(Clock::time_point until) {
  const Clock::time_point now = Clock::now();
  std::vector<pollfd> events = {{wake_.fd(), POLLIN, 0}, {listener_.fd(), POLLIN, 0}};
  for (const TcpLink& link : links_) events.push_back(link.Events(now));
  int limit = -1;
  if (until != Clock::time_point::max()) {
    const auto left = std::chrono::ceil<base::milliseconds>(until - now).count();
    limit = static_cast<int>(std::clamp<int64_t>(left, 0, 60'000));
  }
  if (poll(events.data(), events.size(), limit) <= 0) return;

  auto event = events.begin() + 2;
  for (TcpLink& link : links_) {
    if ((event++)->revents & (POLLIN | POLLHUP | POLLERR)) link.Read();
  }
  if (events[1].revents) Accept();
}

void TcpServer::Accept() {
  base::Socket socket(accept4(listener_.fd(), nullptr, nullptr, SOCK_CLOEXEC));
  if (!socket) return;
  const int on = 1;
  setsockopt(socket.fd(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  links_.emplace_back(std::move(socket), makeSession_, pieces_);
}

}  // namespace test_devices
