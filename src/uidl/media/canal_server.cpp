#include "uidl/media/canal_server.h"

#include <utility>

namespace uidl {
namespace {

constexpr milliseconds kLate{200};  // frames that have been queued for longer are dropped

bool Covers(AvKind reset, AvKind kind) {
  return reset == kVideoAndAudio || reset == kind;
}

}  // namespace

void CanalServer::Queue::DropFirst() {
  bytes -= frames.front()->data.size();
  frames.pop_front();
}

void CanalServer::Queue::Clear() {
  frames.clear();
  bytes = 0;
}

void CanalServer::SetVideoLimit(size_t bytes) {
  const std::lock_guard lock(mutex_);
  video_.limit = bytes;
}

void CanalServer::SetSoundLimit(size_t bytes) {
  const std::lock_guard lock(mutex_);
  sound_.limit = bytes;
}

int CanalServer::SendVideo(uint16_t codec, uint8_t flags, uint8_t viewers,
                           std::span<const uint8_t> data) {
  return Send(kVideo, {.codec = codec, .flags = flags, .viewers = viewers}, data);
}

int CanalServer::SendSound(uint16_t codec, uint8_t flags, uint8_t viewers,
                           std::span<const uint8_t> data) {
  if (data.size() + sizeof(AV_FrameInfo) > kLargestSound) return AV_ER_TOO_BIG;
  return Send(kAudio, {.codec = codec, .flags = flags, .viewers = viewers}, data);
}

int CanalServer::SendMetaData(std::span<const uint8_t> data, std::span<const uint8_t> info) {
  return mode_ == DIDIZ2_META_DATA_ONLY ? server_->SendVideo(data, info)
                                        : static_cast<int>(AV_ER_NOT_SUPPORTED);
}

int CanalServer::Send(AvKind kind, AV_FrameInfo info, std::span<const uint8_t> data) {
  if (const int error = server_->status(); error != 0) return error;
  if (!server_->hasClient()) return AV_ER_PEER_NOT_LOGGED_IN;
  const uint32_t mode = mode_;
  {
    const std::lock_guard lock(mutex_);
    if (reset_ && Covers(*reset_, kind)) return AV_ER_CLEAN_PENDING;
  }
  if (mode == DIDIZ2_META_DATA_ONLY) return AV_ER_NOT_SUPPORTED;
  if (kind == kAudio) server_->CountSound(data.size());
  info.time = AvClock();
  if (mode == DIDIZ2_RELIABLE_AUDIO_FIRST) server_->MakeSoundReliable();
  const bool canWait =
      server_->resends() && mode != DIDIZ2_RELIABLE_AUDIO_FIRST && mode != DIDIZ2_AT_ONCE;
  const int result = canWait ? Add(kind, info, data) : SendAtOnce(kind, info, data);
  if (result < 0) server_->CountDropped(kind, data.size());
  return result;
}

int CanalServer::SendAtOnce(AvKind kind, const AV_FrameInfo& info, std::span<const uint8_t> data) {
  return kind == kVideo ? server_->SendVideo(data, BytesOf(info))
                        : server_->SendSound(data, BytesOf(info));
}

int CanalServer::Add(AvKind kind, const AV_FrameInfo& info, std::span<const uint8_t> data) {
  {
    const std::lock_guard lock(mutex_);
    Queue& queue = this->queue(kind);
    if (queue.bytes >= queue.limit || data.size() >= queue.limit) return AV_ER_TOO_BIG;
    if (kind == kVideo && needsKeyFrame_) {
      if (info.flags == 0) return AV_ER_WAIT_KEY_FRAME;
      needsKeyFrame_ = false;
    }
    queue.frames.push_back(
        std::make_shared<Frame>(Frame{info, {data.begin(), data.end()}, Clock::now()}));
    queue.bytes += data.size();
  }
  Wake();
  return 0;
}

Clock::time_point CanalServer::Work(Clock::time_point now) {
  if (!isLoggedIn_ && !WaitForClient(now)) return now + kSoon;
  if (server_->cleans() != cleans_) {
    cleans_ = server_->cleans();
    DropQueues(kVideoAndAudio);
  }
  WatchReset(now);
  ReportStatistics(now);
  const AvKind first = mode_ == DIDIZ2_VIDEO_FIRST ? kVideo : kAudio;
  const AvKind second = first == kVideo ? kAudio : kVideo;
  bool hasSent = true;
  while (hasSent && !mustStop()) {
    hasSent = false;
    while (!mustStop() && SendNext(first)) hasSent = true;
    if (SendNext(second)) hasSent = true;
  }
  const std::lock_guard lock(mutex_);
  const bool waits = reset_ || !video_.frames.empty() || !sound_.frames.empty();
  return waits ? now + kSoon : Clock::time_point::max();
}

bool CanalServer::WaitForClient(Clock::time_point now) {
  if (server_->hasClient()) {
    isLoggedIn_ = true;
    events_.onStatus(DIDIZ2_SERVER_CLIENT_LOGGED_IN, 0);
    return true;
  }
  if (now >= loginDeadline_ && !std::exchange(isLate_, true)) {
    events_.onStatus(DIDIZ2_SERVER_NO_CLIENT, AV_ER_TIMED_OUT);
  }
  return false;
}

// Sends or drops the oldest queued frame. Returns false if the queue is empty or if the frame can't
// be sent yet.
bool CanalServer::SendNext(AvKind kind) {
  std::shared_ptr<const Frame> frame;
  {
    const std::lock_guard lock(mutex_);
    if (reset_ || queue(kind).frames.empty()) return false;
    frame = queue(kind).frames.front();
  }
  const bool isLate = Clock::now() - frame->queued > kLate;
  const int result = isLate ? 0 : SendAtOnce(kind, frame->info, frame->data);
  // The frame stays in the queue and may be sent a little later.
  if (result == AV_ER_TOO_BIG || result == AV_ER_CLEAN_PENDING) return false;
  {
    const std::lock_guard lock(mutex_);
    Queue& queue = this->queue(kind);
    if (!queue.frames.empty() && queue.frames.front() == frame) queue.DropFirst();
    if (isLate && kind == kVideo) DropUpToKeyFrame();
  }
  if (isLate) server_->CountDropped(kind, frame->data.size());
  if (result == AV_ER_DASA_CLEAN) {
    events_.onStatus(DIDIZ2_SERVER_WANTS_CLEAN, 0);
    Clean(kVideoAndAudio, std::chrono::seconds(60));
  }
  return true;
}

void CanalServer::DropUpToKeyFrame() {
  while (!video_.frames.empty() && video_.frames.front()->info.flags == 0) video_.DropFirst();
  needsKeyFrame_ = video_.frames.empty();
}

int CanalServer::Clean(AvKind kind, milliseconds limit) {
  if (!server_->hasClient()) return AV_ER_PEER_NOT_LOGGED_IN;
  {
    const std::lock_guard lock(mutex_);
    if (reset_) return AV_ER_CLEAN_PENDING;
    if (const int error = server_->BeginReset(kind); error != 0) return error;
    reset_ = kind;
    resetDeadline_ = Clock::now() + limit;
  }
  DropQueues(kind);
  Wake();
  return 0;
}

void CanalServer::DropQueues(AvKind kind) {
  {
    const std::lock_guard lock(mutex_);
    if (Covers(kind, kVideo)) {
      video_.Clear();
      needsKeyFrame_ = true;
    }
    if (Covers(kind, kAudio)) sound_.Clear();
  }
  if (Covers(kind, kVideo)) events_.onStatus(DIDIZ2_SERVER_VIDEO_CLEANED, 0);
  if (Covers(kind, kAudio)) events_.onStatus(DIDIZ2_SERVER_AUDIO_CLEANED, 0);
}

void CanalServer::WatchReset(Clock::time_point now) {
  bool isLate;
  {
    const std::lock_guard lock(mutex_);
    if (!reset_) return;
    isLate = server_->IsResetting();
    if (isLate && now < resetDeadline_) return;
    reset_.reset();
  }
  if (isLate) {
    server_->GiveUpReset();
    events_.onStatus(DIDIZ2_SERVER_RESET_LATE, AV_ER_TIMED_OUT);
  } else {
    events_.onStatus(DIDIZ2_SERVER_RESET_DONE, 0);
  }
}

void CanalServer::ReportStatistics(Clock::time_point now) {
  constexpr std::chrono::seconds kPeriod{10};
  if (now < nextReport_ || !server_->hasNewClient()) return;
  if (nextReport_ != Clock::time_point()) {
    const AV_ServerStatistics statistics = server_->serverStatistics();
    SendIOCtrl(kServerStatistics, BytesOf(statistics));
  }
  nextReport_ = now + kPeriod;
}

}  // namespace uidl
