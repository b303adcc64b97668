/*
 * Plays the device's side of the protocol for clients in the same process. One thread accepts
 * sessions and starts a thread for each camera channel, which answers requests and, on demand,
 * runs another thread with live video. A request for the recording opens a further server on
 * kPlaybackChannel, with its own thread. stop_ and the closing of servers end these loops, and
 * mutex_ guards the lists that the threads share.
 */
#include "simulated_recorder.h"

#include "av.h"
#include "base/bytes.h"
#include "test_devices/wire.h"

using namespace std::string_literals;
using namespace uidl;
using test_devices::LittleEndian;

namespace {

constexpr char kAccount[] = "admin";
constexpr char kPassword[] = "secret";

Endpoint::Options DeviceOptions() {
  Endpoint::Options options;
  // Clients can't know the port in advance. MakeClientsSearchHere gives them the one that the
  // endpoint reports.
  options.searchPort = 0;
  options.masters = {};
  return options;
}

bool IsCorrectLogin(const std::string& account, const std::string& password) {
  return account == kAccount && password == kPassword;
}

Clock::time_point DeadlineInOneMinute() {
  return Clock::now() + std::chrono::seconds(60);
}

}  // namespace

// Members are initialised in the order of their declaration. thread_ is the last one, so the
// lists, mutex_ and stop_ exist before AcceptClients uses them.
SimulatedRecorder::SimulatedRecorder()
    : endpoint_(Endpoint::Start(DeviceOptions())),
      acceptor_(endpoint_, SessionAcceptor::Options{kUid, "Recorder", {}}),
      thread_([this] { AcceptClients(); }) {}

SimulatedRecorder::~SimulatedRecorder() {
  stop_ = true;
  acceptor_->WakeWaitingThreads();
  thread_.join();
  std::vector<std::thread> threads;
  {
    const std::lock_guard lock(mutex_);
    for (const ServerPointer& server : servers_) server->Close();
    // Takes the threads out of the list to join them without mutex_. ServeChannel locks it for
    // each request, so joining under the lock could deadlock.
    threads.swap(threads_);
  }
  for (std::thread& thread : threads) thread.join();
}

void SimulatedRecorder::MakeClientsSearchHere() const {
  // Starts from the current settings, so only these three change, for the whole process.
  base::Settings settings = base::settings();
  settings.lanBroadcast = "127.0.0.1";
  settings.uidlSearchPort = searchPort();
  settings.uidlMasters = {};
  base::SetSettings(settings);
}

std::vector<uint32_t> SimulatedRecorder::RequestTypes() const {
  const std::lock_guard lock(mutex_);
  return requests_;
}

bool SimulatedRecorder::WaitUntilNothingPlays() {
  std::unique_lock lock(mutex_);
  return playbackEnded_.wait_until(lock, DeadlineInOneMinute(),
                                   [this] { return playbackServers_.empty(); });
}

void SimulatedRecorder::AcceptClients() {
  while (!stop_) {
    const auto session = acceptor_->AcceptSession(Clock::now() + std::chrono::seconds(1), stop_);
    if (!session) continue;
    const std::lock_guard lock(mutex_);
    for (int channel = 0; channel < kChannels; ++channel) {
      threads_.emplace_back([this, session, channel] { ServeChannel(session, channel); });
    }
  }
}

void SimulatedRecorder::ServeChannel(const std::shared_ptr<Link>& session, int channel) {
  const auto server = std::make_shared<AvServer>(
      session, channel, AvServer::Options{.checkPassword = IsCorrectLogin, .canResend = true});
  {
    const std::lock_guard lock(mutex_);
    servers_.push_back(server);
  }
  server->StartReceiving();
  IOCtrl request;
  std::atomic<bool> isPlaying = false;
  std::thread playThread;
  // A server added after the destructor went through the list isn't closed there. But stop_ is set
  // by then, so this loop doesn't begin a wait without a deadline.
  while (!stop_ && server->RecvIOCtrl(request, AvChannel::kNoDeadline) == 0) {
    {
      const std::lock_guard lock(mutex_);
      requests_.push_back(request.type);
    }
    // exchange returns the old value, so a second start request is ignored while the first plays.
    // Assigning to a thread that hasn't been joined would end the process.
    if (request.type == 0x01FF && !isPlaying.exchange(true)) {
      playThread = std::thread([&] { PlayClip(server, false, isPlaying); });
    }
    if (request.type == 0x02FF && isPlaying.exchange(false)) playThread.join();
    AnswerRequest(session, server, request);
  }
  // The thread refers to local variables, so it must end before they do.
  isPlaying = false;
  if (playThread.joinable()) playThread.join();
}

void SimulatedRecorder::AnswerRequest(const std::shared_ptr<Link>& session,
                                      const ServerPointer& server, const IOCtrl& request) {
  const auto send = [&](uint32_t type, const std::string& data) {
    server->SendIOCtrl(type, base::AsBytes(data), DeadlineInOneMinute());
  };
  const auto readWord = [&](size_t at) { return base::ReadLittleEndian32(&request.data.at(at)); };
  // Each answer has the type of its request plus one. Types without a case get no answer.
  switch (request.type) {
    case 0x0328:
      return send(0x0329, LittleEndian(uint32_t{kChannels}));
    case 0x05A4:
      return send(0x05A5, LittleEndian(uint32_t{kChannels}));
    case 0x05B6:
      return send(0x05B7, "\0"s);
    case 0x0318: {
      // Only the first page has the recording. Its time has no time zone.
      const uint32_t count = readWord(4) == 0;
      // The suffix s keeps the zero bytes, at which a plain C string would end.
      const std::string event = "\xE7\x07\x0B\x0E\0\x16\x0D\x14\1\0\0\0"s;
      // 24 bytes, then 12 for the recording. Page 0 therefore has 36 bytes with count 1, a later
      // page 24 bytes with count 0.
      return send(0x0319, LittleEndian(readWord(0)) + std::string(8, '\0') + LittleEndian(count) +
                              LittleEndian(uint32_t{1}) + std::string(4, '\0') +
                              (count ? event : ""s));
    }
    case 0x031A: {
      constexpr uint32_t kStop = 1;
      constexpr uint32_t kStart = 16;
      if (readWord(4) == kStop) return EndPlayback(*session);
      if (readWord(4) != kStart) return;
      // The server must exist before the answer tells the client its channel.
      StartPlayback(session);
      return send(0x031B, LittleEndian(kStart) + LittleEndian(uint32_t{kPlaybackChannel}) +
                              std::string(8, '\0'));
    }
  }
}

void SimulatedRecorder::StartPlayback(const std::shared_ptr<Link>& session) {
  const auto checkPassword = [this](const std::string& account, const std::string& password) {
    const bool isCorrect = IsCorrectLogin(account, password);
    if (isCorrect) hasPlaybackViewer_ = true;
    return isCorrect;
  };
  const auto server = std::make_shared<AvServer>(
      session, kPlaybackChannel,
      AvServer::Options{.checkPassword = checkPassword, .canResend = true});
  server->StartReceiving();
  const std::lock_guard lock(mutex_);
  servers_.push_back(server);
  playbackServers_[session.get()] = server;
  threads_.emplace_back([this, server] {
    // Stays true: a client's stop request closes the server instead, which PlayClip sees in
    // status().
    const std::atomic<bool> isPlaying = true;
    if (server->WaitForClientLogin(DeadlineInOneMinute()) == 0) PlayClip(server, true, isPlaying);
  });
}

void SimulatedRecorder::EndPlayback(const Link& session) {
  ServerPointer server;
  {
    const std::lock_guard lock(mutex_);
    const auto found = playbackServers_.find(&session);
    if (found == playbackServers_.end()) return;
    server = found->second;
    playbackServers_.erase(found);
  }
  server->Close();
  playbackEnded_.notify_all();
}

void SimulatedRecorder::PlayClip(const ServerPointer& server, bool isRecording,
                                 const std::atomic<bool>& isPlaying) {
  constexpr int64_t kLengthMs = 2000;
  auto player = isRecording
                    ? test_devices::ClipPlayer(clip_, {{0, kLengthMs}}, 0)
                    : test_devices::ClipPlayer::PlayLive(clip_, 1, [this] { return clip_; });
  const auto send = [&](std::string_view data, const AV_FrameInfo& info, bool isSound) {
    const std::span frameInfo(reinterpret_cast<const uint8_t*>(&info), sizeof info);
    while (!stop_ && isPlaying && server->status() == 0) {
      const int result = isSound ? server->SendSound(base::AsBytes(data), frameInfo)
                                 : server->SendVideo(base::AsBytes(data), frameInfo);
      // Only this result leads to another try, after 5 ms. Success and other errors both leave the
      // loop.
      if (result != AV_ER_TOO_BIG) return;
      std::this_thread::sleep_for(milliseconds(5));
    }
  };
  while (!stop_ && isPlaying && server->status() == 0 && !player.isFinished()) {
    const auto frame = player.TakeNextFrame(Clock::now());
    if (!frame) {
      std::this_thread::sleep_for(milliseconds(2));
      continue;
    }
    const bool isSound = frame->type == test_devices::kSound;
    // Key frames get the flag 1, other pictures 0, and sound 2.
    send(frame->data,
         {.codec = static_cast<uint16_t>(isSound ? 138 : 78),
          .flags = static_cast<uint8_t>(isSound ? 2 : frame->type == test_devices::kKeyFrame),
          .time = static_cast<uint32_t>(frame->ms)},
         isSound);
  }
  // A recording ends with one more short frame. send() checks its conditions first, so nothing
  // follows if the playback was stopped.
  if (isRecording) send("\0\0\0\1\0\0\0\0"s, {.codec = 78}, false);
}
