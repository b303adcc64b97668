#include "uidl/media/canal_server.h"

#include <utility>

namespace uidl {
namespace {

constexpr milliseconds kMaxQueueTime{200};  // frames that have been queued for longer are dropped

bool Covers(MediaKind reset, MediaKind kind) {
  return reset == kVideoAndAudio || reset == kind;
}

}  // namespace

void CanalServer::Queue::DropFirstFrame() {
  bytes -= frames.front()->data.size();
  frames.pop_front();
}

void CanalServer::Queue::Clear() {
  frames.clear();
  bytes = 0;
}

void CanalServer::SetVideoQueueLimit(size_t bytes) {
  const std::lock_guard lock(mutex_);
  video_.limit = bytes;
}

void CanalServer::SetSoundQueueLimit(size_t bytes) {
  const std::lock_guard lock(mutex_);
  sound_.limit = bytes;
}

int CanalServer::SendVideo(uint16_t codec, uint8_t flags, uint8_t viewers,
                           std::span<const uint8_t> data) {
  return SendOrQueueFrame(kVideo, {.codec = codec, .flags = flags, .viewers = viewers}, data);
}

int CanalServer::SendSound(uint16_t codec, uint8_t flags, uint8_t viewers,
                           std::span<const uint8_t> data) {
  if (data.size() + sizeof(AV_FrameInfo) > kMaxSoundFrameSize) return AV_ER_TOO_BIG;
  return SendOrQueueFrame(kAudio, {.codec = codec, .flags = flags, .viewers = viewers}, data);
}

int CanalServer::SendMetaData(std::span<const uint8_t> data, std::span<const uint8_t> info) {
  return mode_ == DIDIZ2_META_DATA_ONLY ? server_->SendVideo(data, info)
                                        : static_cast<int>(AV_ER_NOT_SUPPORTED);
}

int CanalServer::SendOrQueueFrame(MediaKind kind, AV_FrameInfo info,
                                  std::span<const uint8_t> data) {
  if (const int error = server_->status(); error != 0) return error;
  if (!server_->hasLoggedInClient()) return AV_ER_PEER_NOT_LOGGED_IN;
  const uint32_t mode = mode_;
  {
    const std::lock_guard lock(mutex_);
    if (pendingReset_ && Covers(*pendingReset_, kind)) return AV_ER_CLEAN_PENDING;
  }
  if (mode == DIDIZ2_META_DATA_ONLY) return AV_ER_NOT_SUPPORTED;
  if (kind == kVideo) MakeResendBufferLargeEnough(data.size());
  if (kind == kAudio) server_->AddSoundFrameToStatistics(data.size());
  info.time = GetCurrentTimestampMs();
  if (mode == DIDIZ2_RELIABLE_AUDIO_FIRST) server_->KeepSoundUntilAcknowledged();
  const bool canWait =
      server_->resendsLostFrames() && mode != DIDIZ2_RELIABLE_AUDIO_FIRST && mode != DIDIZ2_AT_ONCE;
  const int result = canWait ? QueueFrame(kind, info, data) : SendFrameNow(kind, info, data);
  if (result < 0) server_->AddDroppedFrameToStatistics(kind, data.size());
  return result;
}

// A frame that fits into the queue must also fit into the resend buffer, or it would never be sent.
void CanalServer::MakeResendBufferLargeEnough(size_t frameSize) {
  const std::lock_guard lock(mutex_);
  if (frameSize >= video_.limit || frameSize < server_->resendBufferLimit()) return;
  server_->SetResendBufferLimit(2 * frameSize);  // leaves space for the frames after this one
}

int CanalServer::SendFrameNow(MediaKind kind, const AV_FrameInfo& info,
                              std::span<const uint8_t> data) {
  return kind == kVideo ? server_->SendVideo(data, BytesOf(info))
                        : server_->SendSound(data, BytesOf(info));
}

int CanalServer::QueueFrame(MediaKind kind, const AV_FrameInfo& info,
                            std::span<const uint8_t> data) {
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
  WakeThread();
  return 0;
}

Clock::time_point CanalServer::RunDueTasks(Clock::time_point now) {
  if (!isClientLoggedIn_ && !UpdateClientLoginState(now)) return now + kPollInterval;
  if (server_->videoClearRequestCount() != handledClearRequests_) {
    handledClearRequests_ = server_->videoClearRequestCount();
    ClearQueues(kVideoAndAudio);
  }
  ReportBufferResetResult(now);
  SendStatisticsIfDue(now);
  const MediaKind first = mode_ == DIDIZ2_VIDEO_FIRST ? kVideo : kAudio;
  const MediaKind second = first == kVideo ? kAudio : kVideo;
  bool hasSent = true;
  while (hasSent && !mustStop()) {
    hasSent = false;
    while (!mustStop() && TryToSendOrDropNextFrame(first)) hasSent = true;
    if (TryToSendOrDropNextFrame(second)) hasSent = true;
  }
  const std::lock_guard lock(mutex_);
  const bool hasPendingWork = pendingReset_ || !video_.frames.empty() || !sound_.frames.empty();
  return hasPendingWork ? now + kPollInterval : Clock::time_point::max();
}

bool CanalServer::UpdateClientLoginState(Clock::time_point now) {
  if (server_->hasLoggedInClient()) {
    isClientLoggedIn_ = true;
    callbacks_.onStatus(DIDIZ2_SERVER_CLIENT_LOGGED_IN, 0);
    return true;
  }
  if (now >= loginDeadline_ && !std::exchange(isClientLate_, true)) {
    callbacks_.onStatus(DIDIZ2_SERVER_NO_CLIENT, AV_ER_TIMED_OUT);
  }
  return false;
}

// Sends the oldest queued frame, or drops it if it has waited too long. Returns false if the queue
// is empty or if the frame can't be sent yet.
bool CanalServer::TryToSendOrDropNextFrame(MediaKind kind) {
  std::shared_ptr<const Frame> frame;
  {
    const std::lock_guard lock(mutex_);
    if (pendingReset_ || queue(kind).frames.empty()) return false;
    frame = queue(kind).frames.front();
  }
  const bool isLate = Clock::now() - frame->queued > kMaxQueueTime;
  const int result = isLate ? 0 : SendFrameNow(kind, frame->info, frame->data);
  // The resend buffer is full or is being cleared. Keep the frame in the queue, and try again
  // later.
  if (result == AV_ER_TOO_BIG || result == AV_ER_CLEAN_PENDING) return false;
  {
    const std::lock_guard lock(mutex_);
    Queue& queue = this->queue(kind);
    if (!queue.frames.empty() && queue.frames.front() == frame) queue.DropFirstFrame();
    if (isLate && kind == kVideo) DropFramesBeforeKeyFrame();
  }
  if (isLate) server_->AddDroppedFrameToStatistics(kind, frame->data.size());
  if (result == AV_ER_DASA_CLEAN) {
    callbacks_.onStatus(DIDIZ2_SERVER_WANTS_CLEAN, 0);
    ClearBuffers(kVideoAndAudio, std::chrono::seconds(60));
  }
  return true;
}

void CanalServer::DropFramesBeforeKeyFrame() {
  while (!video_.frames.empty() && video_.frames.front()->info.flags == 0) video_.DropFirstFrame();
  needsKeyFrame_ = video_.frames.empty();
}

int CanalServer::ClearBuffers(MediaKind kind, milliseconds timeout) {
  if (!server_->hasLoggedInClient()) return AV_ER_PEER_NOT_LOGGED_IN;
  {
    const std::lock_guard lock(mutex_);
    if (pendingReset_) return AV_ER_CLEAN_PENDING;
    if (const int error = server_->BeginClientBufferReset(kind); error != 0) return error;
    pendingReset_ = kind;
    resetDeadline_ = Clock::now() + timeout;
  }
  ClearQueues(kind);
  WakeThread();
  return 0;
}

void CanalServer::ClearQueues(MediaKind kind) {
  {
    const std::lock_guard lock(mutex_);
    if (Covers(kind, kVideo)) {
      video_.Clear();
      needsKeyFrame_ = true;
    }
    if (Covers(kind, kAudio)) sound_.Clear();
  }
  if (Covers(kind, kVideo)) callbacks_.onStatus(DIDIZ2_SERVER_VIDEO_CLEANED, 0);
  if (Covers(kind, kAudio)) callbacks_.onStatus(DIDIZ2_SERVER_AUDIO_CLEANED, 0);
}

void CanalServer::ReportBufferResetResult(Clock::time_point now) {
  bool isLate;
  {
    const std::lock_guard lock(mutex_);
    if (!pendingReset_) return;
    isLate = server_->IsResettingClientBuffers();
    if (isLate && now < resetDeadline_) return;
    pendingReset_.reset();
  }
  if (isLate) {
    server_->AbandonClientBufferReset();
    callbacks_.onStatus(DIDIZ2_SERVER_RESET_LATE, AV_ER_TIMED_OUT);
  } else {
    callbacks_.onStatus(DIDIZ2_SERVER_RESET_DONE, 0);
  }
}

void CanalServer::SendStatisticsIfDue(Clock::time_point now) {
  constexpr std::chrono::seconds kPeriod{10};
  if (now < nextStatistics_ || !server_->clientAcceptsStatistics()) return;
  if (nextStatistics_ != Clock::time_point()) {
    const AV_ServerStatistics statistics = server_->serverStatistics();
    QueueIOCtrl(kServerStatistics, BytesOf(statistics));
  }
  nextStatistics_ = now + kPeriod;
}

}  // namespace uidl
