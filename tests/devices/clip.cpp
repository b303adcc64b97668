#include "test_devices/clip.h"

#include <algorithm>
#include <limits>

namespace test_devices {
namespace {

std::string_view Bytes(const std::vector<uint8_t>& data) {
  return {reinterpret_cast<const char*>(data.data()), data.size()};
}

}  // namespace

ClipPointer MakeClip(const test_support::Painter& painter, const test_support::VideoOptions& video,
                     const std::optional<test_support::ToneOptions>& tone) {
  auto clip = std::make_shared<Clip>();
  clip->video = video;
  clip->frames = test_support::EncodeVideo(painter, video);
  if (tone) {
    clip->tone = *tone;
    clip->sound = test_support::EncodeTone(*tone);
  }
  return clip;
}

ClipPlayer::ClipPlayer(ClipPointer clip, std::vector<Span> spans, int speed)
    : clip_(std::move(clip)), spans_(std::move(spans)), speed_(speed) {
  SkipEndedSpans();
}

ClipPlayer ClipPlayer::Live(ClipPointer clip, int speed, std::function<ClipPointer()> choose) {
  const auto now = static_cast<int64_t>(base::WallClockMs());
  ClipPlayer player(std::move(clip), {{now, std::numeric_limits<int64_t>::max()}}, speed);
  player.choose_ = std::move(choose);
  return player;
}

int64_t ClipPlayer::VideoTime() const {
  return pictures_ * 1000 / clip_->video.framesPerSecond;
}

int64_t ClipPlayer::SoundTime() const {
  if (clip_->sound.size() < 2) return std::numeric_limits<int64_t>::max();
  return sounds_ * clip_->sound[1].ms;
}

void ClipPlayer::SkipEndedSpans() {
  while (!spans_.empty() && std::min(VideoTime(), SoundTime()) >= spans_.front().length) {
    played_ += spans_.front().length;
    spans_.erase(spans_.begin());
    pictures_ = sounds_ = 0;
  }
}

base::Clock::time_point ClipPlayer::NextTime() const {
  if (finished() || pausedAt_) return base::Clock::time_point::max();
  if (speed_ == 0) return start_;
  return start_ + base::milliseconds((played_ + std::min(VideoTime(), SoundTime())) / speed_);
}

std::optional<MediaFrame> ClipPlayer::Next(base::Clock::time_point now) {
  if (NextTime() > now) return std::nullopt;
  const int64_t start = spans_.front().start;
  MediaFrame frame;
  if (VideoTime() <= SoundTime()) {
    const auto count = static_cast<int64_t>(clip_->frames.size());
    if (choose_ && clip_->frames[pictures_ % count].key) clip_ = choose_();
    const test_support::AccessUnit& unit = clip_->frames[pictures_ % count];
    const int64_t loops = pictures_ / count * count * 1000 / clip_->video.framesPerSecond;
    frame = {unit.key ? kKeyFrame : kOtherFrame, Bytes(unit.data), start + loops + unit.ms};
    ++pictures_;
  } else {
    frame = {kSound, Bytes(clip_->sound[sounds_ % clip_->sound.size()].data), start + SoundTime()};
    ++sounds_;
  }
  SkipEndedSpans();
  return frame;
}

void ClipPlayer::Pause() {
  if (!pausedAt_) pausedAt_ = base::Clock::now();
}

void ClipPlayer::Continue() {
  if (!pausedAt_) return;
  start_ += base::Clock::now() - *pausedAt_;
  pausedAt_.reset();
}

}  // namespace test_devices
