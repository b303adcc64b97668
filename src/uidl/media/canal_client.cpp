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

void CanalClient::SetOnVideo(OnFrame handler) {
  {
    const std::lock_guard lock(mutex_);
    onVideo_ = std::move(handler);
  }
  Wake();
}

void CanalClient::SetOnMetaData(OnFrame handler) {
  {
    const std::lock_guard lock(mutex_);
    onMetaData_ = std::move(handler);
  }
  Wake();
}

void CanalClient::SetOnSound(OnFrame handler) {
  {
    const std::lock_guard lock(mutex_);
    onSound_ = std::move(handler);
  }
  Wake();
}

CanalClient::OnFrame CanalClient::handler(AvKind kind) const {
  const std::lock_guard lock(mutex_);
  if (kind == kAudio) return onSound_;
  return onMetaData_ ? onMetaData_ : onVideo_;
}

int CanalClient::CleanVideo(milliseconds limit) {
  {
    const std::lock_guard lock(mutex_);
    if (cleanDeadline_) return AV_ER_CLEAN_PENDING;
    // If an earlier request wasn't confirmed in time, it is still being repeated. It serves this
    // call, too.
    const int error = client_->BeginCleanVideo();
    if (error != 0 && error != AV_ER_CLEAN_PENDING) return error;
    cleanDeadline_ = Clock::now() + limit;
  }
  Wake();
  return 0;
}

int CanalClient::CleanLocalVideo() {
  {
    const std::lock_guard lock(mutex_);
    if (cleanDeadline_) return AV_ER_CLEAN_PENDING;
  }
  client_->CleanLocalVideo();
  return 0;
}

Clock::time_point CanalClient::Work(Clock::time_point now) {
  // Frames are read for at most this long before the thread sends queued messages.
  constexpr milliseconds kMostTime{60};
  if (isRefused_) return Clock::time_point::max();
  if (!isLoggedIn_ && !LogIn(now)) return now + kSoon;
  WatchClean(now);
  ReportStatistics(now);
  const bool hasVideo = handler(kVideo) != nullptr;
  const bool hasSound = handler(kAudio) != nullptr;
  if (!hasVideo && !hasSound) return client_->IsCleaningVideo() ? now + kSoon : now + seconds(1);
  while (!mustStop() && Clock::now() < now + kMostTime && ReadNext(hasVideo, hasSound)) {
  }
  return Clock::now() + kSoon;
}

bool CanalClient::LogIn(Clock::time_point now) {
  if (const auto answer = client_->answer()) {
    const int error = AvClient::ReadResult(*answer);
    isLoggedIn_ = error == 0;
    isRefused_ = error != 0;
    if (isLoggedIn_) {
      events_.onStatus(DIDIZ2_CLIENT_LOGGED_IN, static_cast<int>(answer->serviceType));
    } else {
      events_.onStatus(DIDIZ2_CLIENT_REFUSED, AV_ER_BAD_ACCOUNT);
    }
  } else if (now >= loginDeadline_ && !std::exchange(isLate_, true)) {
    events_.onStatus(DIDIZ2_CLIENT_LOGIN_LATE, AV_ER_TIMED_OUT);
  }
  return isLoggedIn_;
}

void CanalClient::WatchClean(Clock::time_point now) {
  bool isLate;
  {
    const std::lock_guard lock(mutex_);
    if (!cleanDeadline_) return;
    isLate = client_->IsCleaningVideo();
    if (isLate && now < *cleanDeadline_) return;
    cleanDeadline_.reset();
  }
  // The request is still repeated: until the device has received it, all frames from the device are
  // dropped.
  if (isLate) events_.onStatus(DIDIZ2_CLIENT_CLEAN_LATE, AV_ER_TIMED_OUT);
}

void CanalClient::ReportStatistics(Clock::time_point now) {
  constexpr seconds kPeriod{10};
  if (now < nextReport_ || !client_->hasNewDevice()) return;
  if (nextReport_ != Clock::time_point()) {
    const AV_ClientStatistics statistics = client_->clientStatistics();
    SendIOCtrl(kClientStatistics, BytesOf(statistics));
  }
  nextReport_ = now + kPeriod;
}

// Reads the frames that are available and due, and passes them on. Returns false if there were
// none.
bool CanalClient::ReadNext(bool hasVideo, bool hasSound) {
  // Sound is read for at most this long before the next video frame.
  constexpr milliseconds kMostTime{30};
  const Clock::time_point now = Clock::now();
  if (isInStep_ && hasVideo && hasSound) return ReadInStep(now);
  // Read several sound frames for each video frame, because the application may need a long time to
  // show a video frame.
  bool hasReadSound = false;
  while (hasSound && Clock::now() < now + kMostTime && Read(sound_)) hasReadSound = true;
  const bool hasReadVideo = hasVideo && Read(video_);
  return hasReadSound || hasReadVideo;
}

// Keeps video and sound synchronised. A frame is read when as much time has passed since the first
// frame as the times in the frames say. If video or sound has fallen behind, it is read first.
bool CanalClient::ReadInStep(Clock::time_point now) {
  constexpr int kStep = 30;
  constexpr int kTooFar = 10000;
  if (!start_) return Read(sound_) || Read(video_);
  const int elapsed = Milliseconds(now - *start_);
  const int video = static_cast<int>(video_.time - startTime_);
  const int sound = static_cast<int>(sound_.time - startTime_);
  if (std::abs(video - sound) > kTooFar || elapsed - std::min(video, sound) > kTooFar) {
    isInStep_ = false;  // the times in these frames are unusable
    return true;
  }
  const bool videoIsBehind = video + kStep < sound;
  const bool soundIsBehind = sound + kStep < video;
  const bool videoIsDue = elapsed >= video;
  const bool soundIsDue = elapsed >= sound;
  const bool readsSound = !videoIsBehind && (soundIsDue || (soundIsBehind && videoIsDue));
  const bool readsVideo = !soundIsBehind && (videoIsDue || (videoIsBehind && soundIsDue));
  const bool hasReadSound = readsSound && Read(sound_);
  const bool hasReadVideo = readsVideo && Read(video_);
  return hasReadSound || hasReadVideo;
}

bool CanalClient::Read(Medium& medium) {
  FrameRoom room{.data = medium.room, .info = info_};
  const bool isVideo = medium.kind == kVideo;
  const int result = isVideo ? client_->ReadVideo(room) : client_->ReadSound(room);
  if (client_->status() != 0 || (result == 0 && !isVideo)) return false;
  if (result == AV_ER_FRAME_NOT_READY) {
    const uint32_t most = cleanThreshold_;
    if (isVideo && most != 0 && client_->framesAhead() > most) CleanVideo(seconds(60));
    return false;
  }
  if (result == AV_ER_BUFFER_TOO_SMALL) {
    MakeRoom(medium, room);
    return true;
  }
  if (result < 0) {
    HandOut(medium, {.result = result, .size = room.size, .number = room.number});
    return true;
  }
  const auto info = std::span(info_).first(room.infoLength);
  if (info.size() >= sizeof(AV_FrameInfo)) {
    medium.time = base::ReadLittle32(&info[offsetof(AV_FrameInfo, time)]);
    medium.hasCome = true;
    Medium& other = isVideo ? sound_ : video_;
    // Until the first frame of the other stream arrives, don't wait for it: some cameras have no
    // sound.
    if (!other.hasCome) other.time = medium.time;
    if (!start_) {
      start_ = Clock::now();
      startTime_ = medium.time;
    }
  }
  HandOut(medium,
          {result, std::span(medium.room).first(room.received), room.size, info, room.number});
  return true;
}

void CanalClient::MakeRoom(Medium& medium, const FrameRoom& wanted) {
  if (wanted.size > medium.room.size()) {
    medium.room.resize((wanted.size / kRoomStep + 1) * kRoomStep);
  } else {
    info_.resize(UINT16_MAX);
  }
}

void CanalClient::HandOut(const Medium& medium, const Frame& frame) {
  constexpr int kSlow = 30;
  const OnFrame handler = this->handler(medium.kind);
  if (!handler) return;
  const Clock::time_point start = Clock::now();
  handler(frame);
  const int time = Milliseconds(Clock::now() - start);
  if (time < kSlow) return;
  events_.onStatus(medium.kind == kVideo ? DIDIZ2_CLIENT_SLOW_VIDEO : DIDIZ2_CLIENT_SLOW_AUDIO,
                   time);
}

}  // namespace uidl
