#include "connection/device.h"

#include <algorithm>
#include <future>
#include <map>
#include <utility>

#include "base/log.h"
#include "base/thread.h"
#include "base/undying.h"

using base::Clock;
using base::pluginLog;

namespace connection {
namespace {

constexpr int kNotAsked = -1;
constexpr int kTimeout = 1;
constexpr int kRefused = 2;
constexpr int kOpeningAttempts = 3;
constexpr base::milliseconds kLimitOfLastRequests{30'000};
constexpr base::milliseconds kTimeToClose{1'000};

struct Outcome {
  Status status;
  const char* text;  // in the log
};

Outcome OutcomeOfConnect(int result) {
  switch (result) {
    case 0:
      return {NET_STATUS_CONNECTED, "NET_STATUS_CONNECTED"};
    case kTimeout:
      return {NET_STATUS_TIMEOUT, "NET_STATUS_TIMEOUT"};
    case kRefused:
      return {NET_STATUS_AUTHOFAIL, "NET_STATUS_AUTHOFAIL password error"};
    default:
      return {NET_STATUS_CONNECTFAIL, "NET_STATUS_CONNECTFAIL"};
  }
}

// The devices that the page has disconnected from, but whose threads are still closing them.
class Leftovers {
 public:
  void Enter(const Device* device, const Target& target) {
    const std::lock_guard lock(mutex_);
    targets_[device] = &target;
    changed_.notify_all();
  }
  void Leave(const Device* device) {
    const std::lock_guard lock(mutex_);
    targets_.erase(device);
    changed_.notify_all();
  }
  // Delays a new connect while earlier connections are still closing. Many devices accept only a
  // few clients, so the earlier connections to the same device get a moment to close. If too many
  // devices are closing, for example because the user has tried many cameras that don't answer,
  // waits until there are fewer. Stops waiting when the page disconnects from the new device, too.
  void WaitForRoom(const Device* device, const Target& target) {
    constexpr size_t kMost = 64;
    const auto isSame = [&](const auto& left) { return IsSameDevice(*left.second, target); };
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, kTimeToClose, [&] {
      return targets_.contains(device) || std::ranges::none_of(targets_, isSame);
    });
    changed_.wait_for(lock, kLimitOfLastRequests,
                      [&] { return targets_.contains(device) || targets_.size() < kMost; });
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::map<const Device*, const Target*> targets_;  // guarded by mutex_
};

Leftovers& TheLeftovers() {
  return base::Undying<Leftovers>();
}

}  // namespace

Device::Device(Target target, const Environment& environment, FrameIntake& frames,
               DecodeThread& decode)
    : target_(std::move(target)),
      makeConnector_(environment.makeConnector),
      waits_(environment.waits),
      frames_(frames),
      decode_(decode),
      line_(std::make_shared<DeviceLine>(frames, decode, [](void*) {})) {}

void Device::Start() {
  if (base::StartDetachedThread("conn_task", [self = shared_from_this()] { self->Run(); })) return;
  Report(NET_STATUS_CONNECTFAIL);
  End();
}

void Device::Leave() {
  std::shared_ptr<DeviceLine> line;
  bool isBusy = false;
  {
    const std::lock_guard lock(mutex_);
    hasLeft_ = true;
    leftAt_ = Clock::now();
    if (!hasEnded_) TheLeftovers().Enter(this, target_);
    download_ = nullptr;
    std::erase_if(requests_, [](const Request& request) { return !request.isOwed; });
    isBusy = running_ && !running_->isOwed && requests_.empty();
    line = line_;
  }
  changed_.notify_all();
  // A thread of the device library may be waiting for free space. This ends the wait.
  frames_.Accept(Mode::kNothing);
  line->Leave();
  if (isBusy) base::RunInBackground([self = shared_from_this()] { self->Cancel(); });
}

// Interrupts the current request after the page has disconnected. If the device is connected, the
// request first gets a moment to finish, so that the device can be closed in an orderly way.
void Device::Cancel() {
  if (isConnected_) WaitForEnd(kTimeToClose);
  const std::lock_guard cancelling(cancelling_);
  DED2UManager* connector = nullptr;
  {
    const std::lock_guard lock(mutex_);
    if (hasEnded_) return;
    isCancelled_ = true;
    connector = connector_.get();
  }
  if (connector) connector->Cancel();
}

// --- Requests

void Device::OpenChannel(int channel, int stream) {
  Queue({.run = [=, this] { DoOpenChannel(channel, stream); }, .view = View::kOpens});
}

void Device::CloseChannel() {
  Queue({.run =
             [this] {
               CloseLive();
               if (playing_ == Mode::kPlayback) DoStopPlayback();
             },
         .view = View::kChanges});
}

void Device::PauseLive() {
  Queue({.run =
             [this] {
               if (live_) pausedLive_ = live_;
               CloseLive();
             },
         .view = View::kChanges});
}

void Device::ResumeLive() {
  Queue({.run =
             [this] {
               if (pausedLive_ && !live_) DoOpenChannel(pausedLive_->channel, pausedLive_->stream);
             },
         .view = View::kChanges});
}

void Device::Do(DecodeThread::Task task, bool namesFile) {
  const auto isAboutView = [](const Request& request) { return request.view != View::kNone; };
  {
    const std::lock_guard lock(mutex_);
    if (hasLeft_) return;
    const bool isInOrder =
        !(running_ && isAboutView(*running_)) && std::ranges::none_of(requests_, isAboutView);
    if (hasEnded_ || (isInOrder && !(namesFile && download_))) {
      decode_.Post(std::move(task));
      return;
    }
  }
  Queue({.run =
             [=, this, task = std::move(task)] {
               line_->Use([&](FrameIntake&, DecodeThread& decode) { decode.Post(task); });
               if (namesFile) BeginDownload();
             },
         .view = View::kUses});
}

void Device::Queue(Request request) {
  {
    const std::lock_guard lock(mutex_);
    if (hasEnded_ || hasLeft_) return;
    // When the page requests another view, the old one must not continue until the device answers.
    if (request.view >= View::kChanges) request.hold = decode_.Hold();
    requests_.push_back(std::move(request));
  }
  changed_.notify_all();
}

// --- The thread

void Device::Run() {
  TheLeftovers().WaitForRoom(this, target_);
  if (Connect()) {
    while (const std::optional<Request> request = Next()) {
      hold_ = request->hold;
      request->run();
      ReleaseFrames();
      line_->ReportUnfinishedAnswers();
      if (request->view != View::kUses) WaitUntil(Clock::now() + waits_.afterRequest);
    }
  }
  End();
}

// Waits for the next request. Returns nullopt once the page has disconnected and no request is
// left.
std::optional<Device::Request> Device::Next() {
  std::unique_lock lock(mutex_);
  running_.reset();
  const auto hasNews = [this] { return hasLeft_ || !requests_.empty(); };
  if (download_) {
    if (!changed_.wait_until(lock, downloadDue_, hasNews)) {
      running_ = Request{.run = [this] { BeginDownload(); }, .view = View::kChanges};
      return running_;
    }
  } else if (vcons_.empty()) {
    changed_.wait(lock, hasNews);
  } else if (!changed_.wait_for(lock, AnswerJoiner::kPatience, hasNews)) {
    // Return an empty request, so that the thread checks for answers that have timed out.
    return Request{.run = [] {}};
  }
  while (IsFirstSuperseded()) requests_.pop_front();
  if (requests_.empty() || isCancelled_) return std::nullopt;
  if (hasLeft_ && Clock::now() > leftAt_ + kLimitOfLastRequests) return std::nullopt;
  running_ = std::move(requests_.front());
  requests_.pop_front();
  return running_;
}

// Returns whether a later request makes the first one unnecessary. A user who quickly clicks from
// channel to channel only wants to see the last one.
bool Device::IsFirstSuperseded() const {
  if (requests_.empty() || requests_[0].view < View::kChanges) return false;
  const auto next = std::find_if(requests_.begin() + 1, requests_.end(),
                                 [](const Request& r) { return r.view != View::kChanges; });
  return next != requests_.end() && next->view == View::kOpens;
}

// Returns whether the page has sent another request or has disconnected.
bool Device::HasNews() {
  const std::lock_guard lock(mutex_);
  return hasLeft_ || !requests_.empty();
}

bool Device::IsWanted() {
  const std::lock_guard lock(mutex_);
  return !hasLeft_ || !requests_.empty();
}

void Device::WaitUntil(Clock::time_point time) {
  std::unique_lock lock(mutex_);
  changed_.wait_until(lock, time, [&] { return hasLeft_; });
}

void Device::WaitForEnd(base::milliseconds limit) {
  std::unique_lock lock(mutex_);
  changed_.wait_for(lock, limit, [&] { return hasEnded_; });
}

void Device::End() {
  if (connector_ && !isCancelled_) {
    if (live_) AskForLive(false);
    if (deviceIsPlaying_) Ask([](auto& device) { device.playBackStop(); });
  }
  CloseConnector();
  bool hasLeft;
  {
    const std::lock_guard lock(mutex_);
    hasEnded_ = true;
    hasLeft = hasLeft_;
    requests_.clear();
  }
  if (hasLeft) TheLeftovers().Leave(this);
  // No waiting request will be carried out any more, so release all holds on the frames.
  line_->Use([](FrameIntake&, DecodeThread& decode) { decode.Release(decode.Hold()); });
  changed_.notify_all();
}

// --- Connect and disconnect

bool Device::Connect() {
  const ConnectPlan plan = PlanConnect(target_);
  if (!IsWanted()) return false;
  OpenConnector(plan.library);
  Report(NET_STATUS_CONNECTING);
  int result = plan.asked ? Reach(plan.withToken) : kNotAsked;
  if (plan.FallsBack(result) && IsWanted()) {
    OpenConnector(Library::kDeviceLink);
    hasFallenBack_ = true;
    result = Reach(plan.withToken);
  }
  if (result >= 0 && !plan.withToken && IsWanted()) {
    result = Ask([&](auto& device) { return device.loginP2P(target_.user, target_.password); });
    LogStep("loginP2P", result);
  }
  const Outcome outcome = OutcomeOfConnect(result);
  pluginLog(base::kLogResult, "KEConnect::DoConnect %s", outcome.text);
  isConnected_ = result == 0;
  Report(outcome.status);
  return isConnected_;
}

int Device::Reach(bool withToken) {
  const Target& to = target_;
  const int result = Ask([&](auto& device) {
    return withToken ? device.connect2(to.id, to.address, to.port, to.token)
                     : device.connect3(to.id, to.address, to.port);
  });
  if (withToken) {
    LogStep(hasFallenBack_ ? " Old P2P mP2p->connect2" : " Vlnk mP2p->connect2", result);
  } else {
    LogStep(hasFallenBack_ ? " Old P2P mP2p->connect3" : "VURUD mP2p->connect3 end", result);
  }
  return result;
}

void Device::LogStep(const char* step, int result) const {
  pluginLog(base::kLogResult, "KEConnect %s ret=%d mDeviceID:%s mIP:%s mPort:%d", step, result,
            target_.id.c_str(), target_.address.c_str(), target_.port);
}

void Device::OpenConnector(Library library) {
  CloseConnector();
  const auto line =
      std::make_shared<DeviceLine>(frames_, decode_, [device = weak_from_this()](void* vcon) {
        if (const auto self = device.lock()) {
          self->Queue({.run = [self = self.get(), vcon] { self->DestroyVcon(vcon); }});
        }
      });
  bool hasLeft;
  {
    const std::lock_guard lock(mutex_);
    line_ = line;
    hasLeft = hasLeft_;
  }
  if (hasLeft) line->Cut();
  std::unique_ptr<DED2UManager> connector = makeConnector_(library, line);
  const std::scoped_lock lock(operations_, mutex_);
  connector_ = std::move(connector);
}

void Device::CloseConnector() {
  if (!connector_) return;
  line_->Cut();
  std::unique_ptr<DED2UManager> connector;
  {
    const std::scoped_lock lock(cancelling_, operations_, mutex_);
    connector = std::exchange(connector_, nullptr);
  }
  for (void* vcon : std::exchange(vcons_, {})) connector->vconDestroy(vcon);
  if (fileVcon_) connector->vconDestroy(std::exchange(fileVcon_, nullptr));
}

// --- Live video

void Device::DoOpenChannel(int channel, int stream) {
  CloseLive();
  DoStopPlayback();
  WaitUntil(deviceIsReady_);
  live_ = {channel, stream};
  pausedLive_.reset();
  Show(Mode::kLive, channel);
  for (int attempt = 1; IsWanted(); ++attempt) {
    const int result = AskForLive(true);
    Report(NET_STATUS_CHANNELOPEN);
    if (result == 0 || attempt == kOpeningAttempts) return;
    WaitUntil(Clock::now() + waits_.betweenOpenings);
  }
}

void Device::CloseLive() {
  if (!live_) return;
  if (playing_ == Mode::kNothing) Show(Mode::kNothing);
  AskForLive(false);
  live_.reset();
  deviceIsReady_ = Clock::now() + waits_.afterClosingChannel;
  Report(NET_STATUS_CHANNELCLOSE);
}

int Device::AskForLive(bool open) {
  const auto [channel, stream] = *live_;
  const int result = Ask([&](auto& device) { return device.openChannel(channel, stream, open); });
  pluginLog(base::kLogResult,
            "KEConnect::DoOpenChannel ID:%s IP:%s  channelNo:%d  bOpen=%d mStreamNo=%d ret=%d",
            target_.id.c_str(), target_.address.c_str(), channel, open, stream, result);
  return result;
}

// --- Switching between streams

// Switches the player to a new stream. It receives no more frames of the old one. Returns whether
// the player is recording.
bool Device::Show(Mode mode, int channel, Clock::time_point asked) {
  std::future<bool> begun;
  line_->Use([&](FrameIntake& frames, DecodeThread& decode) {
    frames.Accept(Mode::kNothing);
    begun = decode.BeginStream(mode, asked);
  });
  const bool isRecording = begun.valid() && begun.get();
  ReleaseFrames();
  line_->Use([&](FrameIntake& frames, DecodeThread&) { frames.Accept(mode, channel); });
  return isRecording;
}

void Device::ShowLiveAgain() {
  if (live_) {
    Show(Mode::kLive, live_->channel);
  } else {
    Show(Mode::kNothing);
  }
}

void Device::ReleaseFrames() {
  if (hold_ == 0) return;
  line_->Use([&](FrameIntake&, DecodeThread& decode) { decode.Release(hold_); });
  hold_ = 0;
}

void Device::Report(Status status) {
  line_->Report([status](Player& player) { player.ReportStatus(status); });
}

}  // namespace connection
