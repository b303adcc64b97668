/*
 * Encodes a test clip once and plays it in a loop by counting frames. Due times and timestamps
 * follow from pictureCount_ and soundCount_: TakeNextFrame returns a frame of the track that is
 * behind, raises its counter and lets SkipEndedSpans move on to the next span. The returned data
 * points into the clip and is not copied.
 */
#include "test_devices/clip.h"

#include <algorithm>
#include <limits>

namespace test_devices {
namespace {

std::string_view ToText(const std::vector<uint8_t>& data) {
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

ClipPlayer ClipPlayer::PlayLive(ClipPointer clip, int speed,
                                std::function<ClipPointer()> chooseClip) {
  const auto now = static_cast<int64_t>(base::WallClockMs());
  ClipPlayer player(std::move(clip), {{now, std::numeric_limits<int64_t>::max()}}, speed);
  player.chooseClip_ = std::move(chooseClip);
  return player;
}

int64_t ClipPlayer::GetVideoTime() const {
  return pictureCount_ * 1000 / clip_->video.framesPerSecond;
}

int64_t ClipPlayer::GetSoundTime() const {
  // The second packet's time serves as the length of one packet. Without it, the maximum value
  // lets the video alone decide the order and the end of a span.
  if (clip_->sound.size() < 2) return std::numeric_limits<int64_t>::max();
  return soundCount_ * clip_->sound[1].ms;
}

void ClipPlayer::SkipEndedSpans() {
  // A span ends when neither track has a frame left before its length. The loop also drops empty
  // spans.
  while (!spans_.empty() && std::min(GetVideoTime(), GetSoundTime()) >= spans_.front().length) {
    playedMs_ += spans_.front().length;
    spans_.erase(spans_.begin());
    pictureCount_ = soundCount_ = 0;
  }
}

base::Clock::time_point ClipPlayer::GetNextFrameTime() const {
  if (isFinished() || pausedAt_) return base::Clock::time_point::max();
  if (speed_ == 0) return start_;
  return start_ +
         base::milliseconds((playedMs_ + std::min(GetVideoTime(), GetSoundTime())) / speed_);
}

std::optional<MediaFrame> ClipPlayer::TakeNextFrame(base::Clock::time_point now) {
  if (GetNextFrameTime() > now) return std::nullopt;
  const int64_t start = spans_.front().start;
  MediaFrame frame;
  if (GetVideoTime() <= GetSoundTime()) {
    const auto count = static_cast<int64_t>(clip_->frames.size());
    // The index and count come from the old clip, so the new one needs as many frames.
    if (chooseClip_ && clip_->frames[pictureCount_ % count].key) clip_ = chooseClip_();
    const test_support::AccessUnit& unit = clip_->frames[pictureCount_ % count];
    // Dividing first keeps only whole loops: with 50 frames at 25 fps, picture 120 gives 100
    // frames or 4000 ms, and unit.ms adds the position within the loop.
    const int64_t finishedLoopsMs =
        pictureCount_ / count * count * 1000 / clip_->video.framesPerSecond;
    frame = {unit.key ? kKeyFrame : kOtherFrame, ToText(unit.data),
             start + finishedLoopsMs + unit.ms};
    ++pictureCount_;
  } else {
    frame = {kSound, ToText(clip_->sound[soundCount_ % clip_->sound.size()].data),
             start + GetSoundTime()};
    ++soundCount_;
  }
  SkipEndedSpans();
  return frame;
}

void ClipPlayer::Pause() {
  if (!pausedAt_) pausedAt_ = base::Clock::now();
}

void ClipPlayer::Continue() {
  if (!pausedAt_) return;
  // Moves the origin by the length of the pause, so playback resumes where it stopped instead of
  // catching up.
  start_ += base::Clock::now() - *pausedAt_;
  pausedAt_.reset();
}

}  // namespace test_devices
