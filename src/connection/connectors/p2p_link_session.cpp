#include "connection/connectors/p2p_link_session.h"

#include <algorithm>
#include <utility>

#include "base/log.h"
#include "base/thread.h"
#include "p2p_link/device_requests.h"

namespace connection {
namespace {

template <class Condition>
std::vector<std::shared_ptr<DeviceEvents>> SelectReceivers(
    const std::vector<SessionSubscriber*>& subscribers, Condition condition) {
  std::vector<std::shared_ptr<DeviceEvents>> selected;
  for (const SessionSubscriber* subscriber : subscribers) {
    if (condition(*subscriber)) selected.push_back(subscriber->events);
  }
  return selected;
}

}  // namespace

// The result of the connection attempt. Shared with the connecting thread, which can outlive the
// session.
struct LinkSession::ConnectResult {
  std::mutex mutex;
  std::condition_variable_any isAvailable;
  std::optional<int> result;  // guarded by mutex

  void SetResult(int code) {
    {
      const std::lock_guard lock(mutex);
      result = code;
    }
    isAvailable.notify_all();
  }
};

LinkSession::LinkSession(std::shared_ptr<p2p_link::LinkLibrary> library)
    : connectResult_(std::make_shared<ConnectResult>()),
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
      "link_connect", [target, session = opened->session_, outcome = opened->connectResult_] {
        outcome->SetResult(session->Connect(target.id, target.address, target.port));
      });
  if (!isStarted) opened->connectResult_->SetResult(p2p_link::kLinkFailure);
  return opened;
}

int LinkSession::WaitUntilConnected(std::stop_token stop) {
  std::unique_lock lock(connectResult_->mutex);
  connectResult_->isAvailable.wait(lock, stop,
                                   [this] { return connectResult_->result.has_value(); });
  return connectResult_->result.value_or(p2p_link::kLinkFailure);
}

bool LinkSession::isConnected() {
  const std::lock_guard lock(connectResult_->mutex);
  return connectResult_->result == 0;
}

bool LinkSession::isUsable() {
  {
    const std::lock_guard lock(connectResult_->mutex);
    if (connectResult_->result.value_or(0) != 0) return false;
  }
  const std::lock_guard lock(mutex_);
  return !isLost_;
}

// --- Subscribers

bool LinkSession::AddSubscriber(SessionSubscriber& subscriber) {
  const std::lock_guard lock(mutex_);
  std::erase(subscribers_, &subscriber);
  if (!isLost_) subscribers_.push_back(&subscriber);
  return !isLost_;
}

void LinkSession::RemoveSubscriber(SessionSubscriber& subscriber) {
  CloseChannel(subscriber);
  const std::lock_guard lock(mutex_);
  std::erase(subscribers_, &subscriber);
}

void LinkSession::SetPlaybackReceiver(std::shared_ptr<DeviceEvents> receiver) {
  const std::lock_guard lock(mutex_);
  playbackReceiver_ = std::move(receiver);
}

void LinkSession::ReportDeviceLost(int reason) {
  Receivers receivers;
  {
    const std::lock_guard lock(mutex_);
    isLost_ = true;
    receivers = SelectReceivers(subscribers_, [](const SessionSubscriber&) { return true; });
    subscribers_.clear();
  }
  for (const auto& events : receivers) events->OnDisconnect(reason);
}

LinkSession::Receivers LinkSession::GetChannelReceivers(int channel) {
  const std::lock_guard lock(mutex_);
  return SelectReceivers(
      subscribers_, [&](const SessionSubscriber& viewer) { return viewer.channel == channel; });
}

int LinkSession::OpenChannel(SessionSubscriber& subscriber, int channel, int stream) {
  const std::lock_guard streamsLock(streamsMutex_);
  {
    const std::lock_guard lock(mutex_);
    subscriber.channel = channel;
  }
  streams_[channel] = stream;
  return session_->OpenStream(channel, stream);
}

int LinkSession::CloseChannel(SessionSubscriber& subscriber) {
  const std::lock_guard streamsLock(streamsMutex_);
  int channel = -1;
  {
    const std::lock_guard lock(mutex_);
    channel = std::exchange(subscriber.channel, -1);
  }
  if (channel < 0 || !GetChannelReceivers(channel).empty()) return 0;
  return p2p_link::CloseStream(*session_, channel, streams_[channel]);
}

int LinkSession::SendSetupRequest(SessionSubscriber& subscriber, std::string_view data,
                                  std::stop_token stop) {
  {
    std::unique_lock lock(mutex_);
    if (!requestEnded_.wait(lock, stop, [this] { return !replySubscriber_; }))
      return p2p_link::kInvalidCall;
    replySubscriber_ = &subscriber;
  }
  // Wait for the device's reply. When this call returns, ForwardReply has already passed the reply
  // to the subscriber, so replySubscriber_ can be reset.
  const int result = p2p_link::SendSetupRequest(*session_, data, stop);
  {
    const std::lock_guard lock(mutex_);
    replySubscriber_ = nullptr;
  }
  requestEnded_.notify_all();
  return result;
}

void LinkSession::OnFrame(const p2p_link::Frame& frame) {
  lastReceiveTime_ = base::Clock::now();
  if (frame.kind == p2p_link::kLive) {
    for (const auto& events : GetChannelReceivers(frame.channel)) events->OnRecvFrame(frame);
    return;
  }
  std::unique_lock lock(mutex_);
  const std::shared_ptr<DeviceEvents> player = playbackReceiver_;
  lock.unlock();
  if (player) player->OnRecvRecFrame(frame);
}

void LinkSession::OnStreamReply(p2p_link::StreamOperation operation, uint32_t channel,
                                uint32_t stream, int status, const std::string& text) {
  constexpr int kTooManyViewers = -40;
  if (operation != p2p_link::kOpenStream) return;
  base::pluginLog(base::kLogResult, "OnOpenStream %s--channel:%u --stream:%u --err:%d --cam_des:%s",
                  status == kTooManyViewers ? "connectFull " : "", channel, stream, status,
                  text.c_str());
}

void LinkSession::ForwardReply(std::string_view data) {
  lastReceiveTime_ = base::Clock::now();
  Receivers receivers;
  {
    const std::lock_guard lock(mutex_);
    receivers = SelectReceivers(subscribers_, [this](const SessionSubscriber& viewer) {
      return !replySubscriber_ || replySubscriber_ == &viewer;
    });
  }
  for (const auto& events : receivers) events->OnVconRecv(nullptr, data);
}

bool LinkSession::AcquireSearchSlot(std::stop_token stop) {
  std::unique_lock lock(mutex_);
  if (!requestEnded_.wait(lock, stop, [this] { return !isSearching_; })) return false;
  isSearching_ = true;
  return true;
}

void LinkSession::ReleaseSearchSlot() {
  {
    const std::lock_guard lock(mutex_);
    isSearching_ = false;
  }
  requestEnded_.notify_all();
}

}  // namespace connection
