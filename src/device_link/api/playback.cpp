#include "device_link/api/playback.h"

#include <chrono>

#include "base/bytes.h"
#include "base/log.h"
#include "device_link/api/record_search.h"
#include "device_link/api/session_registry.h"
#include "device_link/bubble/stream_list.h"

namespace bubble = device_link::bubble;
using base::deviceLog;
using base::kLogResult;
using device_link::DeviceFrame;

namespace {

constexpr std::chrono::seconds kAnswerTimeout{15};
constexpr size_t kMaxAnswerSize = 64 * 1024;

bool LogStartFailure(const char* reason) {
  deviceLog(kLogResult, "playback start: %s", reason);
  return false;
}

}  // namespace

// Starts the playback over a vcon. The vcon's receiver keeps the playback in memory, because the
// callback may stop the playback.
bool _tagPlaybackHandle::StartPlayingOverVcon(bool atFullSpeed) {
  // While this pointer exists, the receive thread queues data for the application instead of
  // waiting for slow callbacks. Keep the pointer until the receive thread has read the answer.
  auto device = session_.GetProtocolForVconRequest();
  auto answer = versionPromise_.get_future();
  vcon_ = session_.CreateVcon(
      device_link::kRecordProgram,
      [self = shared_from_this()](std::span<const uint8_t> data) { self->OnVconRecv(data); });
  if (!vcon_) return LogStartFailure("create virtual connection fail");
  if (SendOverVcon(bubble::MakeReplayStreamRequest(atFullSpeed)) != 0) {
    return LogStartFailure("send GET BUBBLE fail");
  }
  if (answer.wait_for(kAnswerTimeout) != std::future_status::ready) {
    return LogStartFailure("don't receive a return for GET BUBBLE");
  }
  device.reset();
  bubbleVersion_ = answer.get();
  state_ = State::kPlaying;
  return RequestFrames() == 0 || LogStartFailure("send playback require fail");
}

bool _tagPlaybackHandle::StartPlayingWithReplayCommand() {
  session_.SetReplayReceiver([self = shared_from_this()](const DeviceFrame& frame) {
    const auto seconds = static_cast<unsigned int>(frame.timeMs / 1000);
    if (self->state_ == State::kPlaying) self->OnFrame(frame, 0, seconds);
  });
  state_ = State::kPlaying;
  return SendReplayCommand("play") == 0;
}

int _tagPlaybackHandle::PausePlayback() {
  return ChangePlaybackState(State::kPlaying, State::kPaused, "pause", bubble::kPauseReplay);
}

int _tagPlaybackHandle::Continue() {
  return ChangePlaybackState(State::kPaused, State::kPlaying, "continue", bubble::kContinueReplay);
}

int _tagPlaybackHandle::ChangePlaybackState(State from, State to, const char* replayCommand,
                                            bubble::PacketType vconPacket) {
  const std::lock_guard turn(requestMutex_);
  if (state_ != from) {
    deviceLog(kLogResult, "playback %s: operate timing error!", replayCommand);
    return -1;
  }
  state_ = to;  // set before the request is sent, because frames may arrive immediately
  const int result = vcon_ ? SendOverVcon(bubble::MakePacket(bubble::kReplay, vconPacket))
                           : SendReplayCommand(replayCommand);
  if (result == 0) return 0;
  deviceLog(kLogResult, "playback %s: send %s require fail", replayCommand, replayCommand);
  state_ = from;
  return -1;
}

int _tagPlaybackHandle::SeekToRange(int startTime, int endTime, int recordTypes) {
  const std::lock_guard turn(requestMutex_);
  if (state_ == State::kStopped) return -1;
  range_.start = startTime;
  range_.end = endTime;
  range_.type = recordTypes;
  if (!vcon_) return SendReplayCommand("seek");
  if (state_ == State::kPlaying && SendStopPacket() != 0) return -1;
  state_ = State::kPlaying;
  return RequestFrames();
}

void _tagPlaybackHandle::Stop() {
  const VCON_HANDLE* vcon = nullptr;
  {
    const std::lock_guard turn(requestMutex_);
    const State previousState = state_.exchange(State::kStopped);
    if (previousState == State::kPlaying || previousState == State::kPaused)
      vcon_ ? SendStopPacket() : SendReplayCommand("stop");
    vcon = std::exchange(vcon_, nullptr);
    // Remove the receiver only when the playback is stopped for the first time. After that, the
    // session's receiver may belong to the next playback.
    if (previousState != State::kStopped && !vcon) session_.SetReplayReceiver(nullptr);
  }
  // Close the gate before DestroyVcon, which waits for the receiver. The receiver may be waiting
  // for space in the queue, and closing the gate discards the queued frames.
  callbackGate_.CloseAndWaitForCallbacks();
  if (vcon) session_.DestroyVcon(vcon);
}

int _tagPlaybackHandle::SendOverVcon(std::string_view bytes) {
  return session_.SendOverVcon(vcon_, base::AsBytes(bytes));
}

int _tagPlaybackHandle::SendStopPacket() {
  return SendOverVcon(bubble::MakePacket(bubble::kReplay, bubble::kStopReplay));
}

int _tagPlaybackHandle::RequestFrames() {
  const std::string request = bubble::MakePlaybackRequest(bubbleVersion_, range_);
  if (!request.empty()) return SendOverVcon(request);
  deviceLog(kLogResult, "playback: the device refuses, or has an unknown version");
  return -1;
}

int _tagPlaybackHandle::SendReplayCommand(const char* command) {
  const auto protocol = session_.GetProtocolForBlockingRequest();
  return protocol ? protocol->ControlPlayback(command, range_) : -1;
}

void _tagPlaybackHandle::OnVconRecv(std::span<const uint8_t> data) {
  if (!hasStartAnswer_) return ReadPlaybackStartAnswer(data);
  // "data" can contain many frames, and OnFrame can wait up to two seconds for a slow callback of
  // the application. This thread must wait only for the first frame. Otherwise, it could take
  // minutes to notice that the connection is lost. After the first frame, "device" is set: while
  // this pointer exists, OnFrame hardly waits (see GetProtocolForBlockingRequest).
  std::shared_ptr<device_link::Protocol> device;
  while (!data.empty() && state_ != State::kStopped) {
    const auto packet = reader_.ReadPacket(data);
    if (!packet || packet->type != bubble::kData) continue;
    if (const auto frame = bubble::ReadReplayFrame(*packet)) {
      OnFrame(*frame, frame->subKind, frame->timeSec);
      if (!device) device = session_.GetProtocolForBlockingRequest();
    }
  }
}

// Reads the device's answer to the request for a stream. The answer is text, and all data after it
// consists of packets.
void _tagPlaybackHandle::ReadPlaybackStartAnswer(std::span<const uint8_t> data) {
  startAnswer_.append(data.begin(), data.end());
  const bubble::StreamReply reply = bubble::ReadStreamReply(startAnswer_);
  if (reply.kind == bubble::StreamReply::kIncomplete && !data.empty() &&
      startAnswer_.size() < kMaxAnswerSize) {
    return;
  }
  hasStartAnswer_ = true;
  versionPromise_.set_value(reply.version);
}

void _tagPlaybackHandle::OnFrame(const DeviceFrame& frame, int subKind, unsigned int timeSec) {
  session_.PostCallback(frame.data, [=, self = shared_from_this()](auto data) {
    self->callbackGate_.RunIfOpen([&] {
      self->callback_(data.data(), static_cast<int>(data.size()), static_cast<int>(frame.type),
                      static_cast<int>(frame.width), static_cast<int>(frame.height),
                      frame.codec.c_str(), static_cast<int>(frame.sampleRate),
                      static_cast<int>(frame.sampleWidth), static_cast<int>(frame.channels),
                      subKind, frame.timeMs, timeSec, self->user_);
    });
  });
}

namespace device_link {

std::shared_ptr<_tagPlaybackHandle> StartPlayback(P2PSession& session, const RecordRange& range,
                                                  bool atFullSpeed, PlaybackData* callback,
                                                  void* user) {
  if (range.start < 0 || range.start >= range.end || range.type < 0 || !callback) {
    deviceLog(kLogResult, "playback start: input param error!!!, ch_cnt:%zu, time<%d--%d> typo(%d)",
              range.channels.size(), range.start, range.end, range.type);
    return nullptr;
  }
  const auto playback = std::make_shared<_tagPlaybackHandle>(session, range, callback, user);
  {
    const std::lock_guard lock(session.playbackMutex);
    if (session.playback) {
      LogStartFailure("already has a playback handle");
      return nullptr;
    }
    session.playback = playback;
  }
  if (!playback->StartPlaying(atFullSpeed)) {
    StopPlayback(session, playback);
    return nullptr;
  }
  deviceLog(kLogResult, "ke_p2p_rec_PlaybackStart with pbHandle:%#lx", playback->handle());
  return playback;
}

void StopPlayback(P2PSession& session, const std::shared_ptr<_tagPlaybackHandle>& playback) {
  playback->Stop();
  const std::lock_guard lock(session.playbackMutex);
  if (session.playback == playback)
    session.stoppedPlayback = std::exchange(session.playback, nullptr);
  deviceLog(base::kLogDetail, "ke_p2p_rec_PlaybackStop done!");
}

}  // namespace device_link

namespace {

// The result of FindPlayback. The session must be the first member, so that it is destroyed after
// the playback, which uses it.
struct FoundPlayback {
  std::shared_ptr<P2PSession> session;
  std::shared_ptr<_tagPlaybackHandle> playback;
  bool isStopped = false;
};

FoundPlayback FindPlayback(unsigned long handle) {
  for (const auto& session : device_link::GetAllSessions()) {
    const std::lock_guard lock(session->playbackMutex);
    for (const auto& playback : {session->playback, session->stoppedPlayback.lock()}) {
      if (!playback || playback->handle() != handle) continue;
      return {session, playback, playback != session->playback};
    }
  }
  deviceLog(kLogResult, "playback: there is no playback handle");
  return {};
}

}  // namespace

_tagPlaybackHandle* ke_p2p_rec_PlaybackStartV2(P2PHandle handle, char* channels, int count,
                                               int start, int end, int type, int download,
                                               PlaybackData* callback, void* user) {
  const auto session = device_link::FindSession(handle, "p2p_rec_PlaybackStart");
  if (!session) return nullptr;
  const auto range = device_link::ConvertToRecordRange(channels, count, start, end, type);
  if (!range) {
    LogStartFailure("no channels");
    return nullptr;
  }
  const auto playback = device_link::StartPlayback(*session, *range, download & 1, callback, user);
  return playback ? reinterpret_cast<_tagPlaybackHandle*>(playback->handle()) : nullptr;
}

_tagPlaybackHandle* ke_p2p_rec_PlaybackStart(P2PHandle handle, char* channels, int count, int start,
                                             int end, int type, PlaybackData* callback,
                                             void* user) {
  return ke_p2p_rec_PlaybackStartV2(handle, channels, count, start, end, type, 0, callback, user);
}

int ke_p2p_rec_PlaybackPause(unsigned long handle) {
  const FoundPlayback playing = FindPlayback(handle);
  return playing.playback ? playing.playback->PausePlayback() : -1;
}

int ke_p2p_rec_PlaybackContinue(unsigned long handle) {
  const FoundPlayback playing = FindPlayback(handle);
  return playing.playback ? playing.playback->Continue() : -1;
}

int ke_p2p_rec_PlaybackSeek(unsigned long handle, int start, int end, int type) {
  const FoundPlayback playing = FindPlayback(handle);
  return playing.playback ? playing.playback->SeekToRange(start, end, type) : -1;
}

int ke_p2p_rec_PlaybackStop(unsigned long handle) {
  const FoundPlayback playing = FindPlayback(handle);
  if (!playing.playback) return -1;
  device_link::StopPlayback(*playing.session, playing.playback);
  return playing.isStopped ? -1 : 0;
}
