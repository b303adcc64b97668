// The video and sound that simulated devices send. A clip is encoded once, and can then be played
// in a loop to any number of clients. The times of the frames keep increasing.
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
  std::vector<test_support::SoundPacket> sound;  // empty if the clip has no sound
};
using ClipPointer = std::shared_ptr<const Clip>;

ClipPointer MakeClip(
    const test_support::Painter& painter = test_support::PaintTestPicture,
    const test_support::VideoOptions& video = {},
    const std::optional<test_support::ToneOptions>& tone = test_support::ToneOptions{});

// The types of frames that devices send.
enum FrameType : int { kSound = 0, kKeyFrame = 1, kOtherFrame = 2 };

struct MediaFrame {
  int type;
  std::string_view data;
  int64_t ms;  // time in milliseconds since 1970
};

// Plays a clip for one client. Each span of time begins with the first frame of the clip.
class ClipPlayer {
 public:
  // A span of time for which there are frames, in milliseconds. "start" is counted since 1970.
  struct Span {
    int64_t start;
    int64_t length;
  };

  // "speed" is a multiple of normal speed. If it is 0, every frame is due immediately.
  ClipPlayer(ClipPointer clip, std::vector<Span> spans, int speed);

  // Plays from now on, without an end. At each key frame, chooseClip decides which clip is played
  // next. All clips must have the same format.
  static ClipPlayer PlayLive(ClipPointer clip, int speed, std::function<ClipPointer()> chooseClip);

  const Clip& clip() const { return *clip_; }
  bool isFinished() const { return spans_.empty(); }

  // Returns when the next frame is due, or the maximum time if the player is paused or finished.
  base::Clock::time_point GetNextFrameTime() const;
  // Returns the next frame if it is due, and nullopt otherwise.
  std::optional<MediaFrame> TakeNextFrame(base::Clock::time_point now);

  void Pause();
  void Continue();

 private:
  int64_t GetVideoTime() const;
  int64_t GetSoundTime() const;
  void SkipEndedSpans();

  ClipPointer clip_;
  std::function<ClipPointer()> chooseClip_;
  std::vector<Span> spans_;  // the current span is the first one
  const int speed_;
  base::Clock::time_point start_ = base::Clock::now();
  std::optional<base::Clock::time_point> pausedAt_;
  int64_t playedMs_ = 0;  // length of the finished spans in milliseconds
  // How many frames of the current span have been returned:
  int64_t pictureCount_ = 0;
  int64_t soundCount_ = 0;
};

}  // namespace test_devices
