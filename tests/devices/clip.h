// What simulated devices show: a clip that is encoded once and played in a loop, on a clock that
// goes on growing, to any number of viewers.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "test_support/test_sound.h"
#include "test_support/test_video.h"

namespace test_devices {

struct Clip {
  test_support::VideoOptions video;
  std::vector<test_support::AccessUnit> frames;
  test_support::ToneOptions tone;
  std::vector<test_support::SoundPacket> sound;  // empty: no sound
};
using ClipPointer = std::shared_ptr<const Clip>;

ClipPointer MakeClip(
    const test_support::Painter& painter = test_support::PaintTestPicture,
    const test_support::VideoOptions& video = {},
    const std::optional<test_support::ToneOptions>& tone = test_support::ToneOptions{});

// The frame types that devices send.
enum FrameType : int { kSound = 0, kKeyFrame = 1, kOtherFrame = 2 };

struct MediaFrame {
  int type;
  std::string_view data;
  int64_t ms;  // since 1970
};

// Plays a clip for one viewer. Every span begins with the clip's first frame.
class ClipPlayer {
 public:
  // A stretch of time in milliseconds since 1970, for which there are frames.
  struct Span {
    int64_t start;
    int64_t length;
  };

  // The speed is a multiple of the clip's own; 0 gives the frames as fast as they are taken.
  ClipPlayer(ClipPointer clip, std::vector<Span> spans, int speed);

  // From now on, without an end. Every key frame is one of the clip that is chosen then; all have the
  // same form.
  static ClipPlayer Live(ClipPointer clip, int speed, std::function<ClipPointer()> choose);

  const Clip& clip() const { return *clip_; }
  bool finished() const { return spans_.empty(); }

  // When the next frame is due; never while paused or finished.
  base::Clock::time_point NextTime() const;
  // The next frame, if it is due.
  std::optional<MediaFrame> Next(base::Clock::time_point now);

  void Pause();
  void Continue();

 private:
  int64_t VideoTime() const;
  int64_t SoundTime() const;
  void SkipEndedSpans();

  ClipPointer clip_;
  std::function<ClipPointer()> choose_;
  std::vector<Span> spans_;  // the present one first
  const int speed_;
  base::Clock::time_point start_ = base::Clock::now();
  std::optional<base::Clock::time_point> pausedAt_;
  int64_t played_ = 0;  // milliseconds of the spans that have ended
  // Frames of the present span that were handed out.
  int64_t pictures_ = 0;
  int64_t sounds_ = 0;
};

}  // namespace test_devices
