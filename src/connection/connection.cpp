#include "connection/connection.h"

#include <algorithm>
#include <future>
#include <utility>

#include "base/log.h"

using base::Clock;

namespace connection {
namespace {

constexpr int kNotAsked = -1;
constexpr int kTimeout = 1;
constexpr int kRefused = 2;
constexpr int kOpeningAttempts = 3;

Status StatusOfConnect(int result) {
  switch (result) {
    case 0:
      return NET_STATUS_CONNECTED;
    case kTimeout:
      return NET_STATUS_TIMEOUT;
    case kRefused:
      return NET_STATUS_AUTHOFAIL;
    default:
      return NET_STATUS_CONNECTFAIL;
  }
}

}  // namespace

KEConnect::KEConnect(long conn, Events& events, const Environment& environment)
    : environment_(environment),
      frames_([this] { Queue(Kind::kMinor, [this] { ThrottlePlayback(); }); }),
      decode_(conn, events, frames_),
      task_([this] { HandleTaskThread(); }) {}

KEConnect::~KEConnect() {
  {
    const std::lock_guard lock(mutex_);
    stopping_ = true;
  }
  changed_.notify_all();
  task_.join();
}

// --- Requests

void KEConnect::Connect(const std::string& connstr, const std::string& verify, Window window) {
  Queue(Kind::kConnect, [this, target = ParseConnectString(connstr, verify),
                         window = std::move(window)] { DoConnect(target, window); });
}

void KEConnect::Disconnect() {
  Queue(Kind::kDisconnect, [this] { DoDisconnect(); });
}

void KEConnect::OpenChannel(int channel, int stream) {
  Queue(Kind::kOpening, [=, this] { DoOpenChannel(channel, stream); });
}

void KEConnect::CloseChannel() {
  Queue(Kind::kView, [this] {
    CloseLive();
    if (playing_ == Mode::kPlayback) DoStopPlayback();
  });
}

void KEConnect::PauseLive() {
  Queue(Kind::kView, [this] {
    pausedLive_ = live_;
    CloseLive();
  });
}

void KEConnect::ResumeLive() {
  Queue(Kind::kView, [this] {
    if (pausedLive_ && !live_) DoOpenChannel(pausedLive_->channel, pausedLive_->stream);
  });
}

void KEConnect::Queue(Kind kind, std::function<void()> run) {
  {
    const std::lock_guard lock(mutex_);
    // A page that asks for another view doesn't want to see the old one until the device answers.
    const bool changesView = kind != Kind::kMinor && kind != Kind::kDevice;
    commands_.push_back({kind, std::move(run), changesView ? decode_.Hold() : 0});
  }
  changed_.notify_all();
}

// For what concerns only this side: it doesn't wait for a slow device, unless that would change the
// order of what is seen.
void KEConnect::QueueLocal(DecodeThread::Task task) {
  const auto isIndependent = [](Kind kind) { return kind == Kind::kDevice; };
  {
    const std::lock_guard lock(mutex_);
    if ((!running_ || isIndependent(*running_)) &&
        std::ranges::all_of(commands_, isIndependent, &Command::kind)) {
      decode_.Post(std::move(task));
      return;
    }
    commands_.push_back({Kind::kMinor, [this, task = std::move(task)] { decode_.Post(task); }});
  }
  changed_.notify_all();
}

void KEConnect::DecoderPause(bool on) {
  QueueLocal([on](Player& player) { player.Pause(on); });
}

void KEConnect::CaptureImage(const std::string& path, bool fullSize) {
  QueueLocal([=](Player& player) { player.CaptureImage(path, fullSize); });
}

void KEConnect::RecordFile(const std::string& path) {
  QueueLocal([=](Player& player) { player.StartRecord(path); });
}

void KEConnect::StopRecord() {
  QueueLocal([](Player& player) { player.StopRecord(); });
}

void KEConnect::UpdateCircleCenter(const media::LensCircle& circle) {
  QueueLocal([=](Player& player) { player.SetLens(circle); });
}

// --- The command thread

void KEConnect::HandleTaskThread() {
  base::NameThread("conn_task");
  while (const std::optional<Command> command = NextCommand()) {
    hold_ = command->hold;
    command->run();
    ReleaseFrames();
    if (command->kind != Kind::kMinor) WaitUntil(Clock::now() + environment_.waits.afterRequest);
  }
  DoDisconnect();
}

// Nothing once the connection ends and everything is done.
std::optional<KEConnect::Command> KEConnect::NextCommand() {
  std::unique_lock lock(mutex_);
  running_.reset();
  changed_.wait(lock, [&] { return stopping_ || !commands_.empty(); });
  while (IsFirstSuperseded()) commands_.pop_front();
  if (commands_.empty()) return std::nullopt;
  Command command = std::move(commands_.front());
  commands_.pop_front();
  running_ = command.kind;
  return command;
}

// The page goes on to another device or to none, and asks no more of this one than to be seen.
bool KEConnect::IsDeviceLeft(size_t from) const {
  for (size_t i = from; i < commands_.size(); ++i) {
    const Kind kind = commands_[i].kind;
    if (kind == Kind::kConnect || kind == Kind::kDisconnect) return true;
    if (kind == Kind::kDevice) return false;
  }
  return stopping_;
}

// Who clicks from camera to camera, or from channel to channel, wants to see the last one: those
// before it are left out.
bool KEConnect::IsFirstSuperseded() const {
  if (commands_.empty() || commands_[0].kind == Kind::kDevice) return false;
  if (IsDeviceLeft(1)) return true;
  if (commands_[0].kind != Kind::kOpening && commands_[0].kind != Kind::kView) return false;
  const auto next = std::find_if(commands_.begin() + 1, commands_.end(),
                                 [](const Command& c) { return c.kind != Kind::kView; });
  return next != commands_.end() && next->kind == Kind::kOpening;
}

// For requests that can take long. Nothing if nobody waits for the answer any more: then the
// connector is of no more use.
std::optional<int> KEConnect::Await(const std::function<int()>& request) {
  bool isAnswered = false;  // guarded by mutex_
  std::future<int> answer = std::async(std::launch::async, [&] {
    const int result = request();
    const std::lock_guard lock(mutex_);
    isAnswered = true;
    changed_.notify_all();
    return result;
  });
  {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] {
      return isAnswered || stopping_ || (running_ != Kind::kDevice && IsDeviceLeft(0));
    });
    if (isAnswered) return answer.get();
  }
  frames_.Accept(Mode::kNothing);
  line_->Cut();
  connector_->Cancel();
  answer.wait();
  return std::nullopt;
}

void KEConnect::WaitUntil(Clock::time_point time) {
  std::unique_lock lock(mutex_);
  changed_.wait_until(lock, time, [&] { return stopping_; });
}

// --- Connect and disconnect

void KEConnect::DoConnect(const Target& target, const Window& window) {
  DoDisconnect();
  {
    const std::lock_guard lock(mutex_);
    if (stopping_) return;
  }
  decode_.Post([window](Player& player) { player.BeginDevice(window); });

  const ConnectPlan plan = PlanConnect(target);
  OpenConnector(plan.library);
  Report(NET_STATUS_CONNECTING);
  std::optional<int> result = kNotAsked;
  if (plan.asked) result = Reach(target, plan.withToken);
  if (result && plan.FallsBack(*result)) {
    OpenConnector(Library::kNatTraversal);
    result = Reach(target, plan.withToken);
  }
  if (result && *result >= 0 && !plan.withToken) {
    result = Await([&] { return connector_->loginP2P(target.user, target.password); });
  }
  if (result != 0) CloseConnector();
  if (!result) return;

  base::pluginLog(base::kLogResult, "[connection] connect to %s%s:%d: %d", target.id.c_str(),
                  target.address.c_str(), target.port, *result);
  connected_ = *result == 0;
  Report(StatusOfConnect(*result));
}

std::optional<int> KEConnect::Reach(const Target& target, bool withToken) {
  return Await([&] {
    return withToken ? connector_->connect2(target.id, target.address, target.port, target.token)
                     : connector_->connect3(target.id, target.address, target.port);
  });
}

void KEConnect::DoDisconnect() {
  if (!connector_) return;
  CloseLive();
  DoStopPlayback();
  CloseConnector();
  connected_ = false;
  pausedLive_.reset();
  deviceIsReady_ = {};
  decode_.Post([](Player& player) { player.EndDevice(); });
  Report(NET_STATUS_CLOSED);
}

void KEConnect::OpenConnector(Library library) {
  CloseConnector();
  const int number = ++connectorNumber_;
  line_ = std::make_shared<DeviceLine>(frames_, decode_, [this, number](void* vcon) {
    Queue(Kind::kMinor, [=, this] { DestroyVcon(vcon, number); });
  });
  connector_ = environment_.makeConnector(library, line_);
}

void KEConnect::CloseConnector() {
  if (!connector_) return;
  line_->Cut();
  for (void* vcon : std::exchange(vcons_, {})) connector_->vconDestroy(vcon);
  connector_.reset();
}

// --- Live video

void KEConnect::DoOpenChannel(int channel, int stream) {
  CloseLive();
  DoStopPlayback();
  if (!connected_) return;
  WaitUntil(deviceIsReady_);
  live_ = {channel, stream};
  pausedLive_.reset();
  Show(Mode::kLive, channel);
  for (int attempt = 1;; ++attempt) {
    const int result = connector_->openChannel(channel, stream, true);
    Report(NET_STATUS_CHANNELOPEN);
    if (result == 0 || attempt == kOpeningAttempts) return;
    WaitUntil(Clock::now() + environment_.waits.betweenOpenings);
  }
}

void KEConnect::CloseLive() {
  if (!live_) return;
  if (playing_ == Mode::kNothing) Show(Mode::kNothing);
  connector_->openChannel(live_->channel, live_->stream, false);
  live_.reset();
  deviceIsReady_ = Clock::now() + environment_.waits.afterClosingChannel;
  Report(NET_STATUS_CHANNELCLOSE);
}

// --- What is shown

// From here on the player gets only frames of the new stream.
void KEConnect::Show(Mode mode, int channel) {
  frames_.Accept(Mode::kNothing);
  decode_.BeginStream(mode);
  ReleaseFrames();
  frames_.Accept(mode, channel);
}

void KEConnect::ShowLiveAgain() {
  if (live_) {
    Show(Mode::kLive, live_->channel);
  } else {
    Show(Mode::kNothing);
  }
}

void KEConnect::ReleaseFrames() {
  if (hold_ != 0) decode_.Release(std::exchange(hold_, 0));
}

void KEConnect::Report(Status status) {
  decode_.Post([status](Player& player) { player.ReportStatus(status); });
}

}  // namespace connection
