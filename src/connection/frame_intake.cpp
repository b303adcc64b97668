#include "connection/frame_intake.h"

#include <algorithm>
#include <utility>

#include "base/log.h"

using base::Clock;

namespace connection {
namespace {

constexpr size_t kBufferBytes = 10'240'000;
// Unread frames of a recording may fill only three quarters of the buffer. The rest can stay unused
// when the buffer starts again from its beginning.
constexpr size_t kRecordingBytes = kBufferBytes * 3 / 4;
constexpr std::chrono::seconds kPatience{5};

// The number of unread video frames at which the device is paused, and the number at which it
// continues.
struct Limits {
  int pause;
  int goOn;
};
constexpr Limits kPlaybackLimits{40, 20};
constexpr Limits kDownloadLimits{500, 250};

}  // namespace

FrameIntake::FrameIntake(std::function<void()> throttle)
    : throttle_(std::move(throttle)), buffer_(kBufferBytes), reader_(buffer_) {}

void FrameIntake::Accept(Mode mode, int channel) {
  {
    const std::lock_guard lock(mutex_);
    mode_ = mode;
    channel_ = channel;
    ahead_ = false;
    unknownVideoReported_ = unknownSoundReported_ = false;
    joiner_.Reset();
    buffer_.Reset();
  }
  changed_.notify_all();
}

void FrameIntake::WriteLive(const DeviceFrame& frame) {
  const std::lock_guard lock(mutex_);
  const bool isOtherChannel = frame.channel >= 0 && channel_ >= 0 && frame.channel != channel_;
  if (mode_ == Mode::kLive && !isOtherChannel) Write(frame);
}

void FrameIntake::WriteRecording(const DeviceFrame& frame) {
  {
    std::unique_lock lock(mutex_);
    const Mode mode = mode_;
    if (mode != Mode::kPlayback && mode != Mode::kDownload) return;
    changed_.wait_for(lock, kPatience, [&] {
      return mode_ != mode || reader_.CountUnread().bytes + frame.data.size() <= kRecordingBytes;
    });
    if (mode_ != mode) return;
    Write(frame);
  }
  UpdateAhead();
}

// Writes a codec name that isn't known to the log, once for each stream. The frame is decoded
// nevertheless, because the name may be another one for a known codec.
void FrameIntake::ReportUnknownCodec(const std::string& name, const MediaFrame& takenFor) {
  const bool isKnown = takenFor.IsVideo()
                           ? media::FindVideoCodec(name).has_value()
                           : takenFor.codec != media::Codec::kMulaw || media::FindSoundCodec(name);
  if (isKnown || name.empty()) return;
  bool& isReported = takenFor.IsVideo() ? unknownVideoReported_ : unknownSoundReported_;
  if (std::exchange(isReported, true)) return;
  base::pluginLog(
      base::kLogResult,
      "[connection] the device calls its %s \"%s\", which isn't known here: it is taken "
      "for %s",
      takenFor.IsVideo() ? "video" : "sound", name.c_str(), media::TraitsOf(takenFor.codec).name);
}

void FrameIntake::Write(const DeviceFrame& device) {
  const auto type = static_cast<media::FrameType>(std::min<uint32_t>(device.type, kVideo));
  const MediaFrame frame =
      media::FromDevice(device.data, type, device.timeMs, device.seconds, device.codec);
  ReportUnknownCodec(device.codec, frame);
  const std::optional<MediaFrame> whole = joiner_.Join(frame);
  if (whole && !buffer_.Write(*whole)) {
    base::pluginLog(base::kLogTrace, "[connection] a frame of %zu bytes is lost",
                    whole->data.size());
  }
}

std::optional<MediaFrame> FrameIntake::Read() {
  const std::optional<MediaFrame> frame = reader_.Read(Clock::time_point::max());
  if (!frame) return frame;
  {
    // Without the lock, a writer that is about to wait would miss the notification.
    const std::lock_guard lock(mutex_);
    changed_.notify_all();
  }
  UpdateAhead();
  return frame;
}

bool FrameIntake::IsAhead() const {
  const std::lock_guard lock(mutex_);
  return ahead_;
}

void FrameIntake::UpdateAhead() {
  {
    const std::lock_guard lock(mutex_);
    if (mode_ != Mode::kPlayback && mode_ != Mode::kDownload) return;
    const Limits limits = mode_ == Mode::kPlayback ? kPlaybackLimits : kDownloadLimits;
    const auto [videoFrames, bytes] = reader_.CountUnread();
    const bool ahead = ahead_ ? videoFrames >= limits.goOn || bytes >= kRecordingBytes / 4
                              : videoFrames >= limits.pause || bytes >= kRecordingBytes / 2;
    if (ahead == ahead_) return;
    ahead_ = ahead;
  }
  throttle_();
}

}  // namespace connection
