#include "link_camera.h"

#include <atomic>
#include <cstdlib>
#include <future>
#include <map>
#include <thread>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "link_session.h"
#include "p2p_link/link.h"

using base::Clock;
using test_devices::CameraOptions;
using test_devices::LinkSession;

// One thread serves all links to a camera. Its links keep it alive.
class LinkCamera::Server {
 public:
  // A peer's end: what the session sends goes straight to the peer.
  class Peer : public test_devices::Link {
   public:
    Peer(Server& server, p2p_link::LinkSink& sink)
        : sink(sink), session(server.state, *this, server.numbersFrames) {}

    void Send(std::string_view head, std::string_view payload) override {
      sink.OnData(base::AsBytes(std::string(head) + std::string(payload)));
    }
    size_t Waiting() const override { return 0; }
    void Close() override {}

    p2p_link::LinkSink& sink;
    LinkSession session;
    std::atomic<bool> isGone{false};
  };

  Server(CameraOptions options, bool numbersFrames)
      : state{std::move(options), {}, {}}, numbersFrames(numbersFrames) {}

  ~Server() {
    Post([this] { stop_ = true; });
    thread_.join();
  }

  void Post(std::function<void()> task) {
    {
      const std::lock_guard lock(mutex_);
      tasks_.push_back(std::move(task));
    }
    added_.notify_all();
  }

  // Returns when it is done.
  void Run(const std::function<void()>& task) {
    std::promise<void> done;
    Post([&] {
      task();
      done.set_value();
    });
    done.get_future().wait();
  }

  test_devices::CameraState state;
  const bool numbersFrames;
  std::vector<std::shared_ptr<Peer>> peers;  // used by the server's thread alone

 private:
  void Serve() {
    Clock::time_point next = Clock::now();
    while (!stop_) {
      std::vector<std::function<void()>> tasks;
      {
        std::unique_lock lock(mutex_);
        added_.wait_until(lock, next, [&] { return !tasks_.empty(); });
        tasks.swap(tasks_);
      }
      for (const auto& task : tasks) task();
      const Clock::time_point now = Clock::now();
      next = now + std::chrono::hours(1);
      for (const auto& peer : peers) next = std::min(next, peer->session.OnTime(now));
    }
  }

  std::mutex mutex_;
  std::condition_variable added_;
  std::vector<std::function<void()>> tasks_;  // guarded by mutex_
  bool stop_ = false;                         // used by the server's thread alone
  std::thread thread_{[this] { Serve(); }};
};

namespace {

using Server = LinkCamera::Server;

struct Directory {
  std::mutex mutex;
  std::map<std::string, std::shared_ptr<Server>> cameras;  // guarded by mutex
};

Directory& directory() {
  static auto& all = *new Directory;
  return all;
}

class DirectLink : public p2p_link::Link {
 public:
  explicit DirectLink(p2p_link::LinkSink& sink) : sink_(sink) {}
  ~DirectLink() override { DirectLink::Close(); }

  int Connect(const std::string& uid, const std::string&, uint16_t,
              base::milliseconds limit) override {
    constexpr int kTimeout = -350;
    std::shared_ptr<Server> server;
    {
      const std::lock_guard lock(directory().mutex);
      const auto found = directory().cameras.find(uid);
      if (found != directory().cameras.end()) server = found->second;
    }
    if (!server) {
      if (uid.starts_with('-')) return std::atoi(uid.c_str());
      std::unique_lock lock(mutex_);
      changed_.wait_for(lock, limit, [&] { return closed_; });
      return kTimeout;
    }
    const auto peer = std::make_shared<Server::Peer>(*server, sink_);
    server->Run([&] { server->peers.push_back(peer); });
    const std::lock_guard lock(mutex_);
    server_ = server;
    peer_ = peer;
    return 0;
  }

  std::string kind() const override { return "IpUdp"; }

  bool Send(std::span<const uint8_t> message, bool) override {
    const std::lock_guard lock(mutex_);
    if (!peer_ || peer_->isGone) return false;
    server_->Post([peer = peer_, text = std::string(message.begin(), message.end())] {
      if (!peer->isGone) peer->session.Receive(text);
    });
    return true;
  }

  void Close() override {
    std::shared_ptr<Server> server;
    std::shared_ptr<Server::Peer> peer;
    {
      const std::lock_guard lock(mutex_);
      closed_ = true;
      server = std::move(server_);
      peer = std::move(peer_);
    }
    changed_.notify_all();
    if (!server) return;
    server->Run([&] {
      peer->isGone = true;
      std::erase(server->peers, peer);
    });
  }

 private:
  p2p_link::LinkSink& sink_;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::shared_ptr<Server> server_;
  std::shared_ptr<Server::Peer> peer_;
  bool closed_ = false;
};

}  // namespace

std::unique_ptr<p2p_link::Link> p2p_link::CreateLink(LinkSink& sink) {
  return std::make_unique<DirectLink>(sink);
}

LinkCamera::LinkCamera(std::string id, CameraOptions options, bool numbersFrames)
    : id_(std::move(id)), server_(std::make_shared<Server>(std::move(options), numbersFrames)) {
  const std::lock_guard lock(directory().mutex);
  directory().cameras[id_] = server_;
}

LinkCamera::~LinkCamera() {
  {
    const std::lock_guard lock(directory().mutex);
    directory().cameras.erase(id_);
  }
  DropLinks();
}

bool LinkCamera::WaitForRequest(std::string_view text, int count) const {
  return server_->state.requests.WaitFor(text, count, std::chrono::seconds(20));
}

std::vector<std::string> LinkCamera::Requests() const {
  return server_->state.requests.All();
}

void LinkCamera::SetFaults(const test_devices::Faults& faults) {
  server_->Run([&] { server_->state.faults = faults; });
}

void LinkCamera::Send(std::string_view message) {
  server_->Run([&] {
    for (const auto& peer : server_->peers) peer->Send(message, {});
  });
}

void LinkCamera::ReportBandwidth(uint32_t bytesPerSecond) {
  server_->Run([&] {
    for (const auto& peer : server_->peers) peer->sink.OnBandwidth(bytesPerSecond);
  });
}

void LinkCamera::DropLinks() {
  server_->Run([&] {
    for (const auto& peer : std::exchange(server_->peers, {})) {
      peer->isGone = true;
      peer->sink.OnClose(-1);
    }
  });
}
