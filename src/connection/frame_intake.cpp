#include "connection/frame_intake.h"

#include <algorithm>

#include "base/log.h"

using base::Clock;

namespace connection {
namespace {

constexpr size_t kBufferBytes = 10'240'000;
constexpr size_t kRecordingBytes = kBufferBytes * 3 / 4;  // the rest is lost where the buffer wraps
constexpr std::chrono::seconds kPatience{5};

// Unread video frames at which the device is paused, and goes on again.
struct Limits {
  int pause;
  int goOn;
};
constexpr Limits kPlaybackLimits{40, 20};
constexpr Limits kDownloadLimits{500, 250};

}  // namespace

FrameIntake::FrameIntake(std::function<void()> throttle)
    : throttle_(std::move(throttle)), buffer_(kBufferBytes), reader_(buffer_) {}

void FrameIntake::Accept(Source source, int channel) {
  {
    const std::lock_guard lock(mutex_);
    source_ = source;
    channel_ = channel;
    unreadBytes_ = 0;
    ahead_ = false;
    buffer_.Reset();
  }
  changed_.notify_all();
}

bool FrameIntake::WriteLive(const DeviceFrame& frame) {
  const std::lock_guard lock(mutex_);
  const bool wanted =
      source_ == Source::kLive && (frame.channel < 0 || channel_ < 0 || frame.channel == channel_);
  return wanted && Write(frame);
}

bool FrameIntake::WriteRecording(const DeviceFrame& frame) {
  bool taken = false;
  {
    std::unique_lock lock(mutex_);
    const Source source = source_;
    if (source != Source::kPlayback && source != Source::kDownload) return false;
    changed_.wait_for(lock, kPatience, [&] {
      return source_ != source || unreadBytes_ + frame.data.size() <= kRecordingBytes;
    });
    taken = source_ == source && Write(frame);
    if (taken) unreadBytes_ += frame.data.size();
  }
  UpdateAhead();
  return taken;
}

bool FrameIntake::Write(const DeviceFrame& frame) {
  const auto type = static_cast<media::FrameType>(std::clamp<int>(frame.type, kSound, kOtherVideo));
  if (buffer_.Write(media::FromDevice(frame.data, type, frame.ms, frame.seconds, frame.codec))) {
    return true;
  }
  base::pluginLog(base::kLogTrace, "[connection] a frame of %zu bytes doesn't fit",
                  frame.data.size());
  return false;
}

std::optional<MediaFrame> FrameIntake::Read() {
  const std::optional<MediaFrame> frame = reader_.Read(Clock::time_point::max());
  if (!frame) return frame;
  {
    const std::lock_guard lock(mutex_);
    unreadBytes_ -= std::min(unreadBytes_, frame->data.size());
  }
  changed_.notify_all();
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
    if (source_ != Source::kPlayback && source_ != Source::kDownload) return;
    const Limits limits = source_ == Source::kPlayback ? kPlaybackLimits : kDownloadLimits;
    const int unread = reader_.UnreadVideo();
    const bool ahead = ahead_ ? unread >= limits.goOn || unreadBytes_ >= kRecordingBytes / 4
                              : unread >= limits.pause || unreadBytes_ >= kRecordingBytes / 2;
    if (ahead == ahead_) return;
    ahead_ = ahead;
  }
  throttle_();
}

}  // namespace connection
