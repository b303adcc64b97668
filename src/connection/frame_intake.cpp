#include "connection/frame_intake.h"

#include <algorithm>
#include <utility>

#include "base/log.h"

using base::Clock;

namespace connection {
namespace {

constexpr size_t kBufferSize = 10'240'000;
// How many bytes of a recording may be unread. The rest of the buffer is a reserve, because a frame
// that doesn't fit at the end is stored at the beginning and leaves a gap.
constexpr size_t kMaxUnreadRecording = kBufferSize * 3 / 4;
constexpr std::chrono::seconds kFreeSpaceTimeout{5};

// The device is asked to pause when "pauseAt" video frames are unread, and to continue when fewer
// than "resumeAt" are unread.
struct ThrottleLimits {
  int pauseAt;
  int resumeAt;
};
constexpr ThrottleLimits kPlaybackLimits{40, 20};
constexpr ThrottleLimits kDownloadLimits{500, 250};

}  // namespace

FrameIntake::FrameIntake(std::function<void()> onShouldPauseChanged)
    : onShouldPauseChanged_(std::move(onShouldPauseChanged)),
      buffer_(kBufferSize),
      reader_(buffer_) {}

void FrameIntake::AcceptOnlyFramesOf(StreamMode mode, int channel) {
  {
    const std::lock_guard lock(mutex_);
    mode_ = mode;
    channel_ = channel;
    shouldDevicePause_ = false;
    hasLoggedUnknownVideo_ = hasLoggedUnknownSound_ = false;
    joiner_.ResetForNewStream();
    buffer_.DiscardAllFrames();
  }
  changed_.notify_all();
}

void FrameIntake::WriteLiveFrame(const DeviceFrame& frame) {
  const std::lock_guard lock(mutex_);
  const bool isOtherChannel = frame.channel >= 0 && channel_ >= 0 && frame.channel != channel_;
  if (mode_ == StreamMode::kLive && !isOtherChannel) WriteFrame(frame);
}

void FrameIntake::WriteRecordedFrame(const DeviceFrame& frame) {
  {
    std::unique_lock lock(mutex_);
    const StreamMode mode = mode_;
    if (mode != StreamMode::kPlayback && mode != StreamMode::kDownload) return;
    changed_.wait_for(lock, kFreeSpaceTimeout, [&] {
      return mode_ != mode ||
             reader_.CountUnreadFrames().bytes + frame.data.size() <= kMaxUnreadRecording;
    });
    if (mode_ != mode) return;
    WriteFrame(frame);
  }
  PauseOrResumeDevice();
}

// Writes an unknown codec name to the log, once for each stream. The frame is decoded anyway,
// because some devices have their own names for known codecs.
void FrameIntake::LogCodecIfUnknown(const std::string& name, const MediaFrame& frame) {
  const bool isKnown = frame.IsVideo()
                           ? media::FindVideoCodec(name).has_value()
                           : frame.codec != media::Codec::kMulaw || media::FindSoundCodec(name);
  if (isKnown || name.empty()) return;
  bool& hasLogged = frame.IsVideo() ? hasLoggedUnknownVideo_ : hasLoggedUnknownSound_;
  if (std::exchange(hasLogged, true)) return;
  base::pluginLog(
      base::kLogResult,
      "[connection] the device calls its %s \"%s\", which isn't known here: it is taken "
      "for %s",
      frame.IsVideo() ? "video" : "sound", name.c_str(), media::GetCodecTraits(frame.codec).name);
}

void FrameIntake::WriteFrame(const DeviceFrame& deviceFrame) {
  const auto type = static_cast<media::FrameType>(std::min<uint32_t>(deviceFrame.type, kVideo));
  const MediaFrame frame = media::MakeMediaFrame(deviceFrame.data, type, deviceFrame.timeMs,
                                                 deviceFrame.seconds, deviceFrame.codec);
  LogCodecIfUnknown(deviceFrame.codec, frame);
  const std::optional<MediaFrame> joined = joiner_.JoinWithParameterSets(frame);
  if (joined && !buffer_.Write(*joined)) {
    base::pluginLog(base::kLogTrace, "[connection] a frame of %zu bytes is lost",
                    joined->data.size());
  }
}

std::optional<MediaFrame> FrameIntake::ReadFrame() {
  const std::optional<MediaFrame> frame = reader_.Read(Clock::time_point::max());
  if (!frame) return frame;
  {
    // Without the lock, a writer that is about to wait would miss the notification.
    const std::lock_guard lock(mutex_);
    changed_.notify_all();
  }
  PauseOrResumeDevice();
  return frame;
}

bool FrameIntake::ShouldDevicePause() const {
  const std::lock_guard lock(mutex_);
  return shouldDevicePause_;
}

void FrameIntake::PauseOrResumeDevice() {
  {
    const std::lock_guard lock(mutex_);
    if (mode_ != StreamMode::kPlayback && mode_ != StreamMode::kDownload) return;
    const ThrottleLimits limits =
        mode_ == StreamMode::kPlayback ? kPlaybackLimits : kDownloadLimits;
    const auto [videoFrames, bytes] = reader_.CountUnreadFrames();
    const bool shouldPause =
        shouldDevicePause_ ? videoFrames >= limits.resumeAt || bytes >= kMaxUnreadRecording / 4
                           : videoFrames >= limits.pauseAt || bytes >= kMaxUnreadRecording / 2;
    if (shouldPause == shouldDevicePause_) return;
    shouldDevicePause_ = shouldPause;
  }
  onShouldPauseChanged_();
}

}  // namespace connection
