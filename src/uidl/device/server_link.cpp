#include "uidl/device/server_link.h"

#include <algorithm>

#include "base/thread.h"
#include "uidl.h"

namespace uidl {
namespace {

using std::chrono::seconds;

constexpr seconds kConnectTimeout{5};
constexpr seconds kAnswerTimeout{5};
constexpr seconds kRetryPause{300};  // how long to wait if no server can be reached
constexpr seconds kMinLinkDuration{1};
constexpr std::chrono::hours kRefreshPeriod{24};

}  // namespace

ServerLink::ServerLink(std::shared_ptr<Endpoint> endpoint, const MessageHandler& login,
                       std::shared_ptr<const MasterAddresses> masters, std::string uid,
                       bool requiresAdvanceMode)
    : endpoint_(std::move(endpoint)),
      login_(login),
      masters_(std::move(masters)),
      uid_(std::move(uid)),
      requiresAdvanceMode_(requiresAdvanceMode) {
  if (!base::StartThread(thread_, "uidl_tcp", [this] { KeepConnectedToServer(); }))
    failureCode_ = UIDL_ER_NO_TASK;
}

ServerLink::~ServerLink() {
  {
    const std::lock_guard lock(mutex_);
    stop_ = true;
    for (const auto& one : streams_) {
      if (const auto stream = one.lock()) stream->Close();
    }
  }
  stopped_.notify_all();
  if (thread_.joinable()) thread_.join();
}

bool ServerLink::Send(const Message& message) {
  std::shared_ptr<TcpStream> link;
  {
    const std::lock_guard lock(mutex_);
    link = link_;
  }
  return link && link->Send(message);
}

bool ServerLink::IsCurrentLink(const MessageTransport& transport) const {
  const std::lock_guard lock(mutex_);
  return link_.get() == &transport;
}

void ServerLink::KeepConnectedToServer() {
  if (!FindServers()) {
    if (!stop_ && failureCode_ == 0) failureCode_ = UIDL_ER_TCP_MASTERS_SILENT;
    return WakeLogin();
  }
  while (!stop_) {
    if (Clock::now() - lastQuery_ >= kRefreshPeriod) FindServers();
    const std::shared_ptr<TcpStream> link = ConnectToFastestServer();
    if (!link && !hasHadLink_ && !stop_) failureCode_ = UIDL_ER_SERVERS_SILENT;
    if (failureCode_ != 0) return WakeLogin();
    if (!link) {
      WaitUnlessStopped(kRetryPause);
      FindServers();  // the device may be registered with other servers now
      continue;
    }
    hasHadLink_ = true;
    hasNewLink_ = true;
    WakeLogin();
    const auto start = Clock::now();
    while (auto message = link->Read())
      endpoint_->QueueReceivedMessage(std::move(*message), {link, link->address()});
    // If the server has closed the connection immediately, wait a little before connecting again.
    if (Clock::now() - start < kMinLinkDuration) WaitUnlessStopped(kMinLinkDuration);
  }
}

// Asks the master servers for the device's servers. Returns false if no master server knows them.
// The device's servers are then contacted on the port on which the master server has answered,
// because the network doesn't block this port.
bool ServerLink::FindServers() {
  lastQuery_ = Clock::now();
  const std::vector<uint16_t>& ports = endpoint_->options().masterTcpPorts;
  std::vector<sockaddr_in> addresses = masters_->addresses();
  addresses.resize(std::min(addresses.size(), ports.size()));
  for (size_t i = 0; i < addresses.size(); ++i) addresses[i].sin_port = htons(ports[i]);
  const auto masters = ConnectToEach(addresses);
  for (const auto& master : masters) master->Send(MakeDeviceQuery(uid_, true));
  constexpr milliseconds kTurn{50};
  const auto end = Clock::now() + kAnswerTimeout;
  while (!masters.empty() && !stop_ && Clock::now() < end) {
    for (const auto& master : masters) {
      const auto answer = master->hasEnded() ? std::nullopt : master->Read(Clock::now() + kTurn);
      if (!answer) continue;
      if (answer->command() != MSG_DEVICE_DENIED && !IsMasterAnswer(*answer)) continue;
      const ServerListResult named =
          StoreListedServers(*endpoint_, uid_, *answer, requiresAdvanceMode_);
      if (!hasHadLink_ && named.error == UIDL_ER_DEVICE_DENIED) {
        failureCode_ = named.error;
        return false;
      }
      if (named.addresses.empty()) continue;
      servers_ = named.addresses;
      for (sockaddr_in& server : servers_) server.sin_port = master->address().sin_port;
      return true;
    }
    if (std::ranges::all_of(masters, [](const auto& master) { return master->hasEnded(); })) break;
  }
  return false;
}

std::shared_ptr<TcpStream> ServerLink::ConnectToFastestServer() {
  const auto links = ConnectToEach(servers_);
  const std::lock_guard lock(mutex_);
  link_ = links.empty() ? nullptr : links.front();
  return link_;
}

std::vector<std::shared_ptr<TcpStream>> ServerLink::ConnectToEach(
    const std::vector<sockaddr_in>& addresses) {
  std::mutex mutex;
  std::vector<std::shared_ptr<TcpStream>> connected;  // the fastest first
  std::vector<std::thread> attempts(addresses.size());
  for (size_t i = 0; i < addresses.size(); ++i) {
    base::StartThread(attempts[i], "uidl_tcp", [&, i] {
      auto stream = TcpStream::Connect(addresses[i], kConnectTimeout, stop_);
      if (!stream) return;
      const std::lock_guard lock(mutex);
      connected.push_back(std::move(stream));
    });
  }
  for (std::thread& attempt : attempts) {
    if (attempt.joinable()) attempt.join();
  }
  const std::lock_guard lock(mutex_);
  streams_.assign(connected.begin(), connected.end());
  if (stop_) connected.clear();
  return connected;
}

void ServerLink::WaitUnlessStopped(seconds time) {
  std::unique_lock lock(mutex_);
  stopped_.wait_for(lock, time, [&] { return stop_.load(); });
}

}  // namespace uidl
