#include "uidl/media/canal_client.h"

#include <algorithm>
#include <utility>

#include "base/bytes.h"

namespace uidl {
namespace {

using std::chrono::seconds;

int Milliseconds(Clock::duration time) {
  return static_cast<int>(std::chrono::duration_cast<milliseconds>(time).count());
}

}  // namespace

void CanalClient::SetVideoHandler(FrameHandler handler) {
  {
    const std::lock_guard lock(mutex_);
    videoHandler_ = std::move(handler);
  }
  WakeThread();
}

void CanalClient::SetMetaDataHandler(FrameHandler handler) {
  {
    const std::lock_guard lock(mutex_);
    metaDataHandler_ = std::move(handler);
  }
  WakeThread();
}

void CanalClient::SetSoundHandler(FrameHandler handler) {
  {
    const std::lock_guard lock(mutex_);
    soundHandler_ = std::move(handler);
  }
  WakeThread();
}

CanalClient::FrameHandler CanalClient::handler(MediaKind kind) const {
  const std::lock_guard lock(mutex_);
  if (kind == kAudio) return soundHandler_;
  return metaDataHandler_ ? metaDataHandler_ : videoHandler_;
}

int CanalClient::ClearVideoBuffers(milliseconds timeout) {
  {
    const std::lock_guard lock(mutex_);
    if (clearDeadline_) return AV_ER_CLEAN_PENDING;
    // AV_ER_CLEAN_PENDING isn't a failure here. An earlier request is still being repeated, and its
    // confirmation counts for this call, too.
    const int error = client_->BeginClearingVideoBuffers();
    if (error != 0 && error != AV_ER_CLEAN_PENDING) return error;
    clearDeadline_ = Clock::now() + timeout;
  }
  WakeThread();
  return 0;
}

int CanalClient::ClearLocalVideoBuffer() {
  {
    const std::lock_guard lock(mutex_);
    if (clearDeadline_) return AV_ER_CLEAN_PENDING;
  }
  client_->ClearLocalVideoBuffer();
  return 0;
}

Clock::time_point CanalClient::RunDueTasks(Clock::time_point now) {
  // After reading frames for this long, the thread sends the queued messages and then continues.
  constexpr milliseconds kMaxReadTime{60};
  if (isLoginRefused_) return Clock::time_point::max();
  if (!isClientLoggedIn_ && !UpdateLoginState(now)) return now + kPollInterval;
  ReportVideoClearingTimeout(now);
  SendStatisticsIfDue(now);
  const bool hasVideo = handler(kVideo) != nullptr;
  const bool hasSound = handler(kAudio) != nullptr;
  if (!hasVideo && !hasSound)
    return client_->IsClearingVideoBuffers() ? now + kPollInterval : now + seconds(1);
  while (!mustStop() && Clock::now() < now + kMaxReadTime && ReadNextFrames(hasVideo, hasSound)) {
  }
  return Clock::now() + kPollInterval;
}

bool CanalClient::UpdateLoginState(Clock::time_point now) {
  if (const auto answer = client_->loginAnswer()) {
    const int error = AvClient::LoginError(*answer);
    isClientLoggedIn_ = error == 0;
    isLoginRefused_ = error != 0;
    if (isClientLoggedIn_) {
      callbacks_.onStatus(DIDIZ2_CLIENT_LOGGED_IN, static_cast<int>(answer->serviceType));
    } else {
      callbacks_.onStatus(DIDIZ2_CLIENT_REFUSED, AV_ER_BAD_ACCOUNT);
    }
  } else if (now >= loginDeadline_ && !std::exchange(isLoginLate_, true)) {
    callbacks_.onStatus(DIDIZ2_CLIENT_LOGIN_LATE, AV_ER_TIMED_OUT);
  }
  return isClientLoggedIn_;
}

void CanalClient::ReportVideoClearingTimeout(Clock::time_point now) {
  bool isLate;
  {
    const std::lock_guard lock(mutex_);
    if (!clearDeadline_) return;
    isLate = client_->IsClearingVideoBuffers();
    if (isLate && now < *clearDeadline_) return;
    clearDeadline_.reset();
  }
  // Even after the timeout, the request to clear the video is repeated until the device confirms
  // it. Before that, the client can't receive any video.
  if (isLate) callbacks_.onStatus(DIDIZ2_CLIENT_CLEAN_LATE, AV_ER_TIMED_OUT);
}

void CanalClient::SendStatisticsIfDue(Clock::time_point now) {
  constexpr seconds kPeriod{10};
  if (now < nextStatistics_ || !client_->deviceAcceptsStatistics()) return;
  if (nextStatistics_ != Clock::time_point()) {
    const AV_ClientStatistics statistics = client_->clientStatistics();
    QueueIOCtrl(kClientStatistics, BytesOf(statistics));
  }
  nextStatistics_ = now + kPeriod;
}

// Reads the frames that are available, and passes them to the application's handlers. Returns false
// if there were none.
bool CanalClient::ReadNextFrames(bool hasVideoHandler, bool hasSoundHandler) {
  // After reading sound for this long, the thread reads the next video frame.
  constexpr milliseconds kMaxSoundTime{30};
  const Clock::time_point now = Clock::now();
  if (isSyncOn_ && hasVideoHandler && hasSoundHandler) return ReadVideoAndSoundInSync(now);
  // Read several sound frames for each video frame. The application may need a long time to show a
  // video frame, and the sound must not fall behind meanwhile.
  bool hasReadSound = false;
  while (hasSoundHandler && Clock::now() < now + kMaxSoundTime && ReadFrame(sound_))
    hasReadSound = true;
  const bool hasReadVideo = hasVideoHandler && ReadFrame(video_);
  return hasReadSound || hasReadVideo;
}

// Keeps video and sound synchronised by the times in their frames. If one of them is more than
// kMaxSkew milliseconds behind the other, only the late one is read until it has caught up.
bool CanalClient::ReadVideoAndSoundInSync(Clock::time_point now) {
  constexpr int kMaxSkew = 30;
  constexpr int kMaxPlausibleSkew = 10000;
  if (!syncStart_) return ReadFrame(sound_) || ReadFrame(video_);
  // The frames with this timestamp are due now. Timestamps wrap around, so only compare their
  // differences. "video" and "sound" are the milliseconds until the last frames are due.
  const uint32_t dueTime = syncStartFrameTime_ + Milliseconds(now - *syncStart_);
  const int64_t video = static_cast<int32_t>(video_.lastFrameTime - dueTime);
  const int64_t sound = static_cast<int32_t>(sound_.lastFrameTime - dueTime);
  const auto [earliest, latest] = std::minmax<int64_t>({0, video, sound});
  if (latest - earliest > kMaxPlausibleSkew) {
    isSyncOn_ = false;  // the times can't be right, so don't use them any more
    return true;
  }
  const bool videoIsBehind = video + kMaxSkew < sound;
  const bool soundIsBehind = sound + kMaxSkew < video;
  const bool videoIsDue = video <= 0;
  const bool soundIsDue = sound <= 0;
  const bool readsSound = !videoIsBehind && (soundIsDue || (soundIsBehind && videoIsDue));
  const bool readsVideo = !soundIsBehind && (videoIsDue || (videoIsBehind && soundIsDue));
  const bool hasReadSound = readsSound && ReadFrame(sound_);
  const bool hasReadVideo = readsVideo && ReadFrame(video_);
  return hasReadSound || hasReadVideo;
}

bool CanalClient::ReadFrame(MediaStream& stream) {
  FrameBuffers buffers{.data = stream.buffer, .info = infoBuffer_};
  const bool isVideo = stream.kind == kVideo;
  const int result = isVideo ? client_->ReadVideo(buffers) : client_->ReadSound(buffers);
  if (client_->status() != 0 || (result == 0 && !isVideo)) return false;
  if (result == AV_ER_FRAME_NOT_READY) {
    const uint32_t threshold = autoClearThreshold_;
    if (isVideo && threshold != 0 && client_->unreadVideoFrames() > threshold)
      ClearVideoBuffers(seconds(60));
    return false;
  }
  if (result == AV_ER_BUFFER_TOO_SMALL) {
    GrowBuffer(stream, buffers);
    return true;
  }
  if (result < 0) {
    CallFrameHandler(stream,
                     {.result = result, .size = buffers.frameSize, .number = buffers.number});
    return true;
  }
  const auto info = std::span(infoBuffer_).first(buffers.infoLength);
  if (info.size() >= sizeof(AV_FrameInfo)) {
    stream.lastFrameTime = base::ReadLittleEndian32(&info[offsetof(AV_FrameInfo, time)]);
    stream.hasReceivedFrame = true;
    MediaStream& other = isVideo ? sound_ : video_;
    // Some cameras send only video or only sound. Until the other stream has frames, give it the
    // same time, so that this stream doesn't wait for it.
    if (!other.hasReceivedFrame) other.lastFrameTime = stream.lastFrameTime;
    if (!syncStart_) {
      syncStart_ = Clock::now();
      syncStartFrameTime_ = stream.lastFrameTime;
    }
  }
  CallFrameHandler(stream, {result, std::span(stream.buffer).first(buffers.receivedBytes),
                            buffers.frameSize, info, buffers.number});
  return true;
}

void CanalClient::GrowBuffer(MediaStream& stream, const FrameBuffers& tooSmallBuffers) {
  if (tooSmallBuffers.frameSize > stream.buffer.size()) {
    stream.buffer.resize((tooSmallBuffers.frameSize / kBufferStep + 1) * kBufferStep);
  } else {
    infoBuffer_.resize(UINT16_MAX);
  }
}

void CanalClient::CallFrameHandler(const MediaStream& stream, const Frame& frame) {
  constexpr int kSlowHandlerMs = 30;
  const FrameHandler handler = this->handler(stream.kind);
  if (!handler) return;
  const Clock::time_point start = Clock::now();
  handler(frame);
  const int time = Milliseconds(Clock::now() - start);
  if (time < kSlowHandlerMs) return;
  callbacks_.onStatus(stream.kind == kVideo ? DIDIZ2_CLIENT_SLOW_VIDEO : DIDIZ2_CLIENT_SLOW_AUDIO,
                      time);
}

}  // namespace uidl
