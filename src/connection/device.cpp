#include "connection/device.h"

#include <algorithm>
#include <future>
#include <map>
#include <utility>

#include "base/log.h"
#include "base/never_destroyed_singleton.h"
#include "base/thread.h"
#include "ke_p2p.h"

using base::Clock;
using base::pluginLog;

namespace connection {
namespace {

constexpr int kPortNotSupported = -1;
constexpr int kMaxOpenAttempts = 3;
constexpr base::milliseconds kLastRequestsTimeout{30'000};
constexpr base::milliseconds kCloseTimeout{1'000};

struct ConnectOutcome {
  Status status;
  const char* logText;
};

ConnectOutcome GetConnectOutcome(int result) {
  switch (result) {
    case 0:
      return {NET_STATUS_CONNECTED, "NET_STATUS_CONNECTED"};
    case kP2PLoginTimeout:
      return {NET_STATUS_TIMEOUT, "NET_STATUS_TIMEOUT"};
    case kP2PLoginRefused:
      return {NET_STATUS_AUTHOFAIL, "NET_STATUS_AUTHOFAIL password error"};
    default:
      return {NET_STATUS_CONNECTFAIL, "NET_STATUS_CONNECTFAIL"};
  }
}

// The devices from which the page has disconnected, but whose connections are still being closed.
class ClosingDevices {
 public:
  void Add(const Device* device, const Target& target) {
    const std::lock_guard lock(mutex_);
    targets_[device] = &target;
    changed_.notify_all();
  }
  void Remove(const Device* device) {
    const std::lock_guard lock(mutex_);
    targets_.erase(device);
    changed_.notify_all();
  }
  // Waits until the device is likely to accept a new connection. Many devices accept only a few
  // clients, so earlier connections to the same device get up to a second to close. Also waits
  // while too many connections to other devices are still being closed.
  void WaitForFreeSlot(const Device* device, const Target& target) {
    constexpr size_t kMaxDevices = 64;
    const auto isSame = [&](const auto& left) { return IsSameDevice(*left.second, target); };
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, kCloseTimeout, [&] {
      return targets_.contains(device) || std::ranges::none_of(targets_, isSame);
    });
    changed_.wait_for(lock, kLastRequestsTimeout,
                      [&] { return targets_.contains(device) || targets_.size() < kMaxDevices; });
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::map<const Device*, const Target*> targets_;  // guarded by mutex_
};

ClosingDevices& GetClosingDevices() {
  return base::NeverDestroyedSingleton<ClosingDevices>();
}

}  // namespace

Device::Device(Target target, const Environment& environment, FrameIntake& frames,
               DecodeThread& decodeThread)
    : target_(std::move(target)),
      makeConnector_(environment.makeConnector),
      delays_(environment.delays),
      frames_(frames),
      decodeThread_(decodeThread),
      eventForwarder_(std::make_shared<DeviceEventForwarder>(frames, decodeThread, [](void*) {})) {}

void Device::StartConnecting() {
  if (base::StartDetachedThread("conn_task",
                                [self = shared_from_this()] { self->ProcessRequests(); }))
    return;
  ReportStatus(NET_STATUS_CONNECTFAIL);
  Close();
}

void Device::Disconnect() {
  std::shared_ptr<DeviceEventForwarder> forwarder;
  bool isBusy = false;
  {
    const std::lock_guard lock(mutex_);
    isDisconnectRequested_ = true;
    disconnectTime_ = Clock::now();
    if (!isClosed_) GetClosingDevices().Add(this, target_);
    pendingDownload_ = nullptr;
    std::erase_if(requests_, [](const Request& request) { return !request.runsAfterDisconnect; });
    isBusy = running_ && !running_->runsAfterDisconnect && requests_.empty();
    forwarder = eventForwarder_;
  }
  changed_.notify_all();
  // A thread of the device library may be waiting for free space in the frame buffer. End this wait
  // first, because StopAndCancelReports would have to wait for the thread.
  frames_.AcceptOnlyFramesOf(StreamMode::kNothing);
  forwarder->StopAndCancelReports();
  if (isBusy)
    base::RunInBackground([self = shared_from_this()] { self->InterruptCurrentRequest(); });
}

// Interrupts the current request after the page has disconnected. If the device is connected, the
// request first gets a second to finish, so that the connection can be closed normally.
void Device::InterruptCurrentRequest() {
  if (isConnected_) WaitUntilClosed(kCloseTimeout);
  const std::lock_guard cancelling(cancelMutex_);
  DED2UManager* connector = nullptr;
  {
    const std::lock_guard lock(mutex_);
    if (isClosed_) return;
    isCancelled_ = true;
    connector = connector_.get();
  }
  if (connector) connector->Cancel();
}

// --- Requests

void Device::OpenChannel(int channel, int stream) {
  QueueRequest({.run = [=, this] { DoOpenChannel(channel, stream); },
                .videoEffect = VideoEffect::kOpensVideo});
}

void Device::CloseChannel() {
  QueueRequest({.run =
                    [this] {
                      CloseLiveChannel();
                      if (playbackMode_ == StreamMode::kPlayback) DoStopPlayback();
                    },
                .videoEffect = VideoEffect::kChangesVideo});
}

void Device::PauseLiveVideo() {
  QueueRequest({.run =
                    [this] {
                      if (liveChannel_) pausedLiveChannel_ = liveChannel_;
                      CloseLiveChannel();
                    },
                .videoEffect = VideoEffect::kChangesVideo});
}

void Device::ResumeLiveVideo() {
  QueueRequest({.run =
                    [this] {
                      if (pausedLiveChannel_ && !liveChannel_)
                        DoOpenChannel(pausedLiveChannel_->channel, pausedLiveChannel_->stream);
                    },
                .videoEffect = VideoEffect::kChangesVideo});
}

void Device::PostToPlayer(DecodeThread::Task task, bool startsPendingDownload) {
  const auto concernsVideo = [](const Request& request) {
    return request.videoEffect != VideoEffect::kNone;
  };
  {
    const std::lock_guard lock(mutex_);
    if (isDisconnectRequested_) return;
    const bool isInOrder =
        !(running_ && concernsVideo(*running_)) && std::ranges::none_of(requests_, concernsVideo);
    if (isClosed_ || (isInOrder && !(startsPendingDownload && pendingDownload_))) {
      decodeThread_.PostTask(std::move(task));
      return;
    }
  }
  QueueRequest({.run =
                    [=, this, task = std::move(task)] {
                      eventForwarder_->RunUnlessStopped(
                          [&](FrameIntake&, DecodeThread& decode) { decode.PostTask(task); });
                      if (startsPendingDownload) StartPendingDownload();
                    },
                .videoEffect = VideoEffect::kUsesVideo});
}

void Device::QueueRequest(Request request) {
  {
    const std::lock_guard lock(mutex_);
    if (isClosed_ || isDisconnectRequested_) return;
    if (request.videoEffect >= VideoEffect::kChangesVideo) {
      request.processingPauseId = StopShowingOldVideo(request.playedChannel);
      isPictureFrozen_ = false;
    }
    requests_.push_back(std::move(request));
  }
  changed_.notify_all();
}

// Stops showing the old video immediately when the page requests other video, because the device
// needs some time to switch. Returns the request's processingPauseId.
int Device::StopShowingOldVideo(int playedChannel) {
  const int previousChannel = std::exchange(playedChannel_, playedChannel);
  const bool isSeek = playedChannel >= 0 && playedChannel == previousChannel;
  if (!isSeek || decodeThread_.IsProcessingPaused()) return decodeThread_.PauseProcessing();
  // After PrepareForSeek, the player still shows the first picture of a stream. While a user drags
  // the slider of a playback, the next seek arrives before this picture, but the user wants to see
  // it.
  decodeThread_.PostTask([](Player& player) { player.PrepareForSeek(); });
  return 0;
}

void Device::SetPictureFrozen(bool frozen) {
  const std::lock_guard lock(mutex_);
  if (isDisconnectRequested_) return;
  isPictureFrozen_ = frozen;
  decodeThread_.PostTask([=](Player& player) { player.SetPaused(frozen); });
}

// Freezes a new stream if the page has paused the video or requested another seek while the device
// was preparing this stream. Must be called when a stream begins.
void Device::FreezeNewStreamIfRequested() {
  const std::lock_guard lock(mutex_);
  if (isDisconnectRequested_) return;
  if (isPictureFrozen_) decodeThread_.PostTask([](Player& player) { player.SetPaused(true); });
  if (std::ranges::any_of(requests_, [](const Request& r) { return r.playedChannel >= 0; }))
    decodeThread_.PostTask([](Player& player) { player.PrepareForSeek(); });
}

// --- The thread

void Device::ProcessRequests() {
  GetClosingDevices().WaitForFreeSlot(this, target_);
  if (Connect()) {
    while (const std::optional<Request> request = WaitForNextRequest()) {
      processingPauseId_ = request->processingPauseId;
      request->run();
      EndProcessingPause();
      eventForwarder_->ReportOverduePartialAnswers();
      if (request->videoEffect != VideoEffect::kUsesVideo)
        WaitUntilTimeOrDisconnect(Clock::now() + delays_.afterRequest);
    }
  }
  Close();
}

// Waits for the next request. Returns nullopt once the page has disconnected and no request is
// left.
std::optional<Device::Request> Device::WaitForNextRequest() {
  std::unique_lock lock(mutex_);
  running_.reset();
  const auto hasWork = [this] { return isDisconnectRequested_ || !requests_.empty(); };
  if (pendingDownload_) {
    if (!changed_.wait_until(lock, downloadStartTime_, hasWork)) {
      running_ = Request{.run = [this] { StartPendingDownload(); },
                         .videoEffect = VideoEffect::kChangesVideo};
      return running_;
    }
  } else if (answerVcons_.empty()) {
    changed_.wait(lock, hasWork);
  } else if (!changed_.wait_for(lock, AnswerJoiner::kFragmentTimeout, hasWork)) {
    // No request has arrived for a while, but an answer may have timed out. ProcessRequests reports
    // such answers after each request, so return a request that does nothing.
    return Request{.run = [] {}};
  }
  // Before the next seek, let the playback show its first picture. Other video doesn't have to wait,
  // because it has paused the processing.
  changed_.wait_until(lock, firstPictureDeadline_, [this] {
    return isDisconnectRequested_ || requests_[0].playedChannel < 0 ||
           !decodeThread_.IsFirstPictureExpected();
  });
  while (IsFirstRequestObsolete()) requests_.pop_front();
  if (requests_.empty() || isCancelled_) return std::nullopt;
  if (isDisconnectRequested_ && Clock::now() > disconnectTime_ + kLastRequestsTimeout)
    return std::nullopt;
  running_ = std::move(requests_.front());
  requests_.pop_front();
  return running_;
}

// Returns whether a later request makes the first request in the queue unnecessary. For example, a
// user who quickly clicks on several channels only wants to see the last of these channels.
bool Device::IsFirstRequestObsolete() const {
  if (requests_.empty() || requests_[0].videoEffect < VideoEffect::kChangesVideo) return false;
  const auto next = std::find_if(requests_.begin() + 1, requests_.end(), [](const Request& r) {
    return r.videoEffect != VideoEffect::kChangesVideo;
  });
  return next != requests_.end() && next->videoEffect == VideoEffect::kOpensVideo;
}

bool Device::HasNewRequestOrDisconnect() {
  const std::lock_guard lock(mutex_);
  return isDisconnectRequested_ || !requests_.empty();
}

bool Device::IsDeviceStillNeeded() {
  const std::lock_guard lock(mutex_);
  return !isDisconnectRequested_ || !requests_.empty();
}

void Device::WaitUntilTimeOrDisconnect(Clock::time_point time) {
  std::unique_lock lock(mutex_);
  changed_.wait_until(lock, time, [&] { return isDisconnectRequested_; });
}

void Device::WaitUntilClosed(base::milliseconds timeout) {
  std::unique_lock lock(mutex_);
  changed_.wait_for(lock, timeout, [&] { return isClosed_; });
}

void Device::Close() {
  if (connector_ && !isCancelled_) {
    if (liveChannel_) OpenOrCloseLiveChannel(false);
    if (isDevicePlaying_) CallConnector([](auto& device) { device.playBackStop(); });
  }
  CloseConnector();
  bool hasLeft;
  {
    const std::lock_guard lock(mutex_);
    isClosed_ = true;
    hasLeft = isDisconnectRequested_;
    requests_.clear();
  }
  if (hasLeft) GetClosingDevices().Remove(this);
  // The discarded requests can't end their processing pauses any more. Start and end a new pause,
  // because this also ends all earlier pauses.
  eventForwarder_->RunUnlessStopped([](FrameIntake&, DecodeThread& decode) {
    decode.EndProcessingPause(decode.PauseProcessing());
  });
  changed_.notify_all();
}

// --- Connect and disconnect

bool Device::Connect() {
  const ConnectPlan plan = PlanConnect(target_);
  if (!IsDeviceStillNeeded()) return false;
  OpenConnector(plan.library);
  ReportStatus(NET_STATUS_CONNECTING);
  int result = plan.isPortSupported ? TryConnect(plan.usesToken) : kPortNotSupported;
  if (plan.ShouldTryDeviceLink(result) && IsDeviceStillNeeded()) {
    OpenConnector(DeviceLibrary::kDeviceLink);
    usesFallbackLibrary_ = true;
    result = TryConnect(plan.usesToken);
  }
  if (result >= 0 && !plan.usesToken && IsDeviceStillNeeded()) {
    result = CallConnector(
        [&](auto& device) { return device.loginP2P(target_.user, target_.password); });
    LogConnectStep("loginP2P", result);
  }
  const ConnectOutcome outcome = GetConnectOutcome(result);
  pluginLog(base::kLogResult, "KEConnect::DoConnect %s", outcome.logText);
  isConnected_ = result == 0;
  ReportStatus(outcome.status);
  return isConnected_;
}

int Device::TryConnect(bool useToken) {
  const Target& to = target_;
  const int result = CallConnector([&](auto& device) {
    return useToken ? device.connect2(to.id, to.address, to.port, to.token)
                    : device.connect3(to.id, to.address, to.port);
  });
  if (useToken) {
    LogConnectStep(usesFallbackLibrary_ ? " Old P2P mP2p->connect2" : " Vlnk mP2p->connect2",
                   result);
  } else {
    LogConnectStep(usesFallbackLibrary_ ? " Old P2P mP2p->connect3" : "VURUD mP2p->connect3 end",
                   result);
  }
  return result;
}

void Device::LogConnectStep(const char* step, int result) const {
  pluginLog(base::kLogResult, "KEConnect %s ret=%d mDeviceID:%s mIP:%s mPort:%d", step, result,
            target_.id.c_str(), target_.address.c_str(), target_.port);
}

void Device::OpenConnector(DeviceLibrary library) {
  CloseConnector();
  const auto forwarder = std::make_shared<DeviceEventForwarder>(
      frames_, decodeThread_, [device = weak_from_this()](void* vcon) {
        if (const auto self = device.lock()) {
          self->QueueRequest({.run = [self = self.get(), vcon] { self->DestroyVcon(vcon); }});
        }
      });
  bool hasLeft;
  {
    const std::lock_guard lock(mutex_);
    eventForwarder_ = forwarder;
    hasLeft = isDisconnectRequested_;
  }
  if (hasLeft) forwarder->StopForwardingEvents();
  std::unique_ptr<DED2UManager> connector = makeConnector_(library, forwarder);
  const std::scoped_lock lock(connectorMutex_, mutex_);
  connector_ = std::move(connector);
}

void Device::CloseConnector() {
  if (!connector_) return;
  eventForwarder_->StopForwardingEvents();
  std::unique_ptr<DED2UManager> connector;
  {
    const std::scoped_lock lock(cancelMutex_, connectorMutex_, mutex_);
    connector = std::exchange(connector_, nullptr);
  }
  for (void* vcon : std::exchange(answerVcons_, {})) connector->vconDestroy(vcon);
  if (fileVcon_) connector->vconDestroy(std::exchange(fileVcon_, nullptr));
}

// --- Live video

void Device::DoOpenChannel(int channel, int stream) {
  CloseLiveChannel();
  DoStopPlayback();
  WaitUntilTimeOrDisconnect(deviceReadyTime_);
  liveChannel_ = {channel, stream};
  pausedLiveChannel_.reset();
  SwitchStream(StreamMode::kLive, channel);
  for (int attempt = 1; IsDeviceStillNeeded(); ++attempt) {
    const int result = OpenOrCloseLiveChannel(true);
    ReportStatus(NET_STATUS_CHANNELOPEN);
    if (result == 0 || attempt == kMaxOpenAttempts) return;
    WaitUntilTimeOrDisconnect(Clock::now() + delays_.betweenOpenAttempts);
  }
}

void Device::CloseLiveChannel() {
  if (!liveChannel_) return;
  if (playbackMode_ == StreamMode::kNothing) SwitchStream(StreamMode::kNothing);
  OpenOrCloseLiveChannel(false);
  liveChannel_.reset();
  deviceReadyTime_ = Clock::now() + delays_.afterClosingChannel;
  ReportStatus(NET_STATUS_CHANNELCLOSE);
}

int Device::OpenOrCloseLiveChannel(bool open) {
  const auto [channel, stream] = *liveChannel_;
  const int result =
      CallConnector([&](auto& device) { return device.openChannel(channel, stream, open); });
  pluginLog(base::kLogResult,
            "KEConnect::DoOpenChannel ID:%s IP:%s  channelNo:%d  bOpen=%d mStreamNo=%d ret=%d",
            target_.id.c_str(), target_.address.c_str(), channel, open, stream, result);
  return result;
}

// --- Switching between streams

// Switches the player to a new stream, and discards the remaining frames of the old stream. Returns
// whether the player is recording.
bool Device::SwitchStream(StreamMode mode, int channel, Clock::time_point requestTime) {
  std::future<bool> begun;
  eventForwarder_->RunUnlessStopped([&](FrameIntake& frames, DecodeThread& decode) {
    frames.AcceptOnlyFramesOf(StreamMode::kNothing);
    begun = decode.StartStream(mode, requestTime);
  });
  const bool isRecording = begun.valid() && begun.get();
  FreezeNewStreamIfRequested();
  EndProcessingPause();
  eventForwarder_->RunUnlessStopped(
      [&](FrameIntake& frames, DecodeThread&) { frames.AcceptOnlyFramesOf(mode, channel); });
  return isRecording;
}

void Device::ReturnToLiveVideo() {
  if (liveChannel_) {
    SwitchStream(StreamMode::kLive, liveChannel_->channel);
  } else {
    SwitchStream(StreamMode::kNothing);
  }
}

void Device::EndProcessingPause() {
  if (processingPauseId_ == 0) return;
  eventForwarder_->RunUnlessStopped(
      [&](FrameIntake&, DecodeThread& decode) { decode.EndProcessingPause(processingPauseId_); });
  processingPauseId_ = 0;
}

void Device::ReportStatus(Status status) {
  eventForwarder_->PostReport([status](Player& player) { player.ReportStatus(status); });
}

}  // namespace connection
