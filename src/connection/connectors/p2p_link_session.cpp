#include "connection/connectors/p2p_link_session.h"

#include <algorithm>
#include <utility>

#include "base/log.h"
#include "base/thread.h"
#include "p2p_link/device_requests.h"

namespace connection {
namespace {

template <class Condition>
std::vector<std::shared_ptr<DeviceEvents>> Select(const std::vector<LinkViewer*>& viewers,
                                                  Condition condition) {
  std::vector<std::shared_ptr<DeviceEvents>> selected;
  for (const LinkViewer* viewer : viewers) {
    if (condition(*viewer)) selected.push_back(viewer->events);
  }
  return selected;
}

}  // namespace

// The result of the connect. The connecting thread shares it, because the thread can outlive the
// session.
struct LinkSession::Outcome {
  std::mutex mutex;
  std::condition_variable_any isThere;
  std::optional<int> result;  // guarded by mutex

  void Set(int code) {
    {
      const std::lock_guard lock(mutex);
      result = code;
    }
    isThere.notify_all();
  }
};

LinkSession::LinkSession(std::shared_ptr<p2p_link::LinkLibrary> library)
    : outcome_(std::make_shared<Outcome>()),
      session_(std::make_shared<p2p_link::ClientSession>(
          static_cast<p2p_link::ClientEvents&>(*this), this, std::move(library))) {}

std::shared_ptr<LinkSession> LinkSession::Open(const LinkTarget& target,
                                               std::shared_ptr<p2p_link::LinkLibrary> library) {
  const auto closeAndDelete = [](LinkSession* session) {
    base::RunInBackground([session] {
      session->session_->Close();
      delete session;
    });
  };
  const std::shared_ptr<LinkSession> opened(new LinkSession(std::move(library)), closeAndDelete);
  const bool isStarted = base::StartDetachedThread(
      "link_connect", [target, session = opened->session_, outcome = opened->outcome_] {
        outcome->Set(session->Connect(target.id, target.address, target.port));
      });
  if (!isStarted) opened->outcome_->Set(p2p_link::kLinkFailure);
  return opened;
}

int LinkSession::AwaitConnected(std::stop_token stop) {
  std::unique_lock lock(outcome_->mutex);
  outcome_->isThere.wait(lock, stop, [this] { return outcome_->result.has_value(); });
  return outcome_->result.value_or(p2p_link::kLinkFailure);
}

bool LinkSession::isConnected() {
  const std::lock_guard lock(outcome_->mutex);
  return outcome_->result == 0;
}

bool LinkSession::isUsable() {
  {
    const std::lock_guard lock(outcome_->mutex);
    if (outcome_->result.value_or(0) != 0) return false;
  }
  const std::lock_guard lock(mutex_);
  return !isLost_;
}

// --- Subscribers

bool LinkSession::Add(LinkViewer& viewer) {
  const std::lock_guard lock(mutex_);
  std::erase(viewers_, &viewer);
  if (!isLost_) viewers_.push_back(&viewer);
  return !isLost_;
}

void LinkSession::Remove(LinkViewer& viewer) {
  CloseChannel(viewer);
  const std::lock_guard lock(mutex_);
  std::erase(viewers_, &viewer);
}

void LinkSession::PlayTo(std::shared_ptr<DeviceEvents> player) {
  const std::lock_guard lock(mutex_);
  player_ = std::move(player);
}

void LinkSession::Lose(int reason) {
  Receivers receivers;
  {
    const std::lock_guard lock(mutex_);
    isLost_ = true;
    receivers = Select(viewers_, [](const LinkViewer&) { return true; });
    viewers_.clear();
  }
  for (const auto& events : receivers) events->OnDisconnect(reason);
}

LinkSession::Receivers LinkSession::ViewersOf(int channel) {
  const std::lock_guard lock(mutex_);
  return Select(viewers_, [&](const LinkViewer& viewer) { return viewer.channel == channel; });
}

int LinkSession::OpenChannel(LinkViewer& viewer, int channel, int stream) {
  const std::lock_guard turn(streamsMutex_);
  {
    const std::lock_guard lock(mutex_);
    viewer.channel = channel;
  }
  streams_[channel] = stream;
  return session_->OpenStream(channel, stream);
}

int LinkSession::CloseChannel(LinkViewer& viewer) {
  const std::lock_guard turn(streamsMutex_);
  int channel = -1;
  {
    const std::lock_guard lock(mutex_);
    channel = std::exchange(viewer.channel, -1);
  }
  if (channel < 0 || !ViewersOf(channel).empty()) return 0;
  return p2p_link::CloseStream(*session_, channel, streams_[channel]);
}

int LinkSession::SetUp(LinkViewer& viewer, std::string_view data, std::stop_token stop) {
  {
    std::unique_lock lock(mutex_);
    if (!turnEnded_.wait(lock, stop, [this] { return !asker_; })) return p2p_link::kBadCall;
    asker_ = &viewer;
  }
  // Returns after OnReply was called with the device's reply.
  const int result = p2p_link::SetUp(*session_, data, stop);
  {
    const std::lock_guard lock(mutex_);
    asker_ = nullptr;
  }
  turnEnded_.notify_all();
  return result;
}

void LinkSession::OnFrame(const p2p_link::Frame& frame) {
  heard_ = base::Clock::now();
  const DeviceFrame deviceFrame{.data = frame.data,
                                .type = frame.type,
                                .timeMs = frame.ms,
                                .channel = static_cast<int>(frame.channel),
                                .codec = frame.codec};
  if (frame.kind == p2p_link::kLive) {
    for (const auto& events : ViewersOf(deviceFrame.channel)) events->OnRecvFrame(deviceFrame);
    return;
  }
  std::unique_lock lock(mutex_);
  const std::shared_ptr<DeviceEvents> player = player_;
  lock.unlock();
  if (player) player->OnRecvRecFrame(deviceFrame);
}

void LinkSession::OnStreamReply(p2p_link::StreamOperation operation, uint32_t channel,
                                uint32_t stream, int status, const std::string& text) {
  constexpr int kTooManyViewers = -40;
  if (operation != p2p_link::kOpenStream) return;
  base::pluginLog(base::kLogResult, "OnOpenStream %s--channel:%u --stream:%u --err:%d --cam_des:%s",
                  status == kTooManyViewers ? "connectFull " : "", channel, stream, status,
                  text.c_str());
}

void LinkSession::OnReply(std::string_view data) {
  heard_ = base::Clock::now();
  Receivers receivers;
  {
    const std::lock_guard lock(mutex_);
    receivers =
        Select(viewers_, [this](const LinkViewer& viewer) { return !asker_ || asker_ == &viewer; });
  }
  for (const auto& events : receivers) events->OnVconRecv(nullptr, data);
}

bool LinkSession::BeginSearch(std::stop_token stop) {
  std::unique_lock lock(mutex_);
  if (!turnEnded_.wait(lock, stop, [this] { return !isSearching_; })) return false;
  isSearching_ = true;
  return true;
}

void LinkSession::EndSearch() {
  {
    const std::lock_guard lock(mutex_);
    isSearching_ = false;
  }
  turnEnded_.notify_all();
}

}  // namespace connection
