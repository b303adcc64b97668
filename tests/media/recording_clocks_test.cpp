// Checks which times a recording gets when a device's clock behaves in different ways.
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "media/recording/picture_clock.h"
#include "media/recording/sound_clock.h"

namespace {

using media::PictureClock;
using media::SoundClock;

// A device time is followed while its steps are plausible; otherwise the picture is put 66 ms
// after the latest show time so far. In "goes back", the step from 9040 to 100 leads from 40 to
// 106, and the following step of 40 ms leads to 146. In "gets slower", even a step of 2500 ms is
// kept.
TEST(PictureClock, FollowsTheDeviceClockWhereItIsPlausible) {
  using Times = std::vector<int64_t>;
  const struct {
    const char* name;
    // Decode times are the show times in ascending order, delayed by this many pictures. The first
    // ones count up to zero in steps of 66 ms: with 2 they are -132 and -66, and then 0, 40 and 80
    // follow.
    int picturesAhead;
    std::vector<uint64_t> deviceTimes;
    Times showTimes;
    Times decodeTimes;
  } kStreams[] = {
      {"uneven steps", 0, {5000, 5040, 5100, 5110}, {0, 40, 100, 110}, {0, 40, 100, 110}},
      {"stands still", 0, {7, 7, 7}, {0, 66, 132}, {0, 66, 132}},
      {"goes back", 0, {9000, 9040, 100, 140}, {0, 40, 106, 146}, {0, 40, 106, 146}},
      {"jumps", 0, {0, 40, 90'000, 90'040}, {0, 40, 106, 146}, {0, 40, 106, 146}},
      {"gets slower",
       0,
       {0, 400, 1100, 2400, 4900},
       {0, 400, 1100, 2400, 4900},
       {0, 400, 1100, 2400, 4900}},
      {"B frames",
       2,
       {0, 120, 40, 80, 240, 160, 200},
       {0, 120, 40, 80, 240, 160, 200},
       {-132, -66, 0, 40, 80, 120, 160}},
      {"B frames, and it goes back",
       1,
       {10'000, 10'080, 10'040, 100, 60},
       {0, 80, 40, 146, 106},
       {-66, 0, 40, 80, 106}},
  };
  for (const auto& [name, picturesAhead, deviceTimes, showTimes, decodeTimes] : kStreams) {
    PictureClock clock(picturesAhead, true);
    Times allShowTimes, allDecodeTimes;
    for (const uint64_t ms : deviceTimes) {
      // There is no sound in this test, so the milliseconds of sound since the newest picture are
      // 0.
      const PictureClock::PictureTimes pictureTimes = clock.ScheduleNextPicture(ms, 0);
      allShowTimes.push_back(pictureTimes.showTime);
      allDecodeTimes.push_back(pictureTimes.decodeTime);
    }
    EXPECT_EQ(allShowTimes, showTimes) << name;
    EXPECT_EQ(allDecodeTimes, decodeTimes) << name;
  }
}

// The device sends a picture and 320 samples of sound every 40 ms, or only one of them where the
// table says so.
TEST(SoundClock, KeepsSoundInSyncWithThePictures) {
  enum Content { kBoth, kPictures, kSound };
  struct Part {
    int64_t deviceMs;  // the device's time when this part begins
    int steps;
    Content content;
  };
  // The end is 40 ms for each packet that is kept, plus the silence. In "a second is sent twice",
  // 50 packets reach 2000 ms and the second part starts again at 1000. 19 packets are left out, so
  // 81 remain and the sound ends at 3240.
  const struct {
    const char* name;
    std::vector<Part> parts;
    int64_t silence;    // total milliseconds of silence that are added
    int64_t end;        // when the sound ends in the file
    int expectedSkips;  // number of sound packets that are left out
  } kStreams[] = {
      {"usual", {{5000, 100, kBoth}}, 0, 4000, 0},
      {"begins late", {{5000, 50, kPictures}, {7000, 50, kBoth}}, 2000, 4000, 0},
      {"a gap too short to hear",
       {{0, 50, kBoth}, {2000, 5, kPictures}, {2200, 50, kBoth}},
       0,
       4000,
       0},
      {"a pause", {{0, 50, kBoth}, {2000, 50, kPictures}, {4000, 50, kBoth}}, 2000, 6000, 0},
      {"pictures are lost",
       {{0, 50, kBoth}, {2000, 250, kSound}, {12'000, 50, kBoth}},
       0,
       14'000,
       0},
      {"the clock is set on", {{0, 50, kBoth}, {3'600'000, 50, kBoth}}, 0, 4000, 0},
      {"a second is sent twice", {{0, 50, kBoth}, {1000, 50, kSound}}, 0, 3240, 19},
      {"the clock is set back", {{9'000'000, 50, kBoth}, {100, 50, kBoth}}, 0, 4000, 0},
  };
  for (const auto& [name, parts, silence, end, expectedSkips] : kStreams) {
    PictureClock pictures(0, true);
    SoundClock sound(8000);
    int64_t silentSamples = 0;
    int skippedPackets = 0;
    for (const Part& part : parts) {
      for (int i = 0; i < part.steps; ++i) {
        const uint64_t ms = part.deviceMs + 40 * i;
        // The milliseconds of sound are read before OnNewPicture changes the sound clock, because
        // arguments are evaluated before the call.
        if (part.content != kSound)
          sound.OnNewPicture(
              pictures.ScheduleNextPicture(ms, sound.GetMsOfSoundSinceNewestPicture()), ms);
        if (part.content == kPictures) continue;
        // The condition asks whether there is a value, so 0 silent samples still means that the
        // packet is kept. The sound clock counts the added silence itself; only the packet's own
        // 320 samples need AdvanceBySamples.
        if (const auto samples = sound.AddSilentSamplesBeforeSound(pictures, ms)) {
          silentSamples += *samples;
          sound.AdvanceBySamples(320);
        } else {
          ++skippedPackets;
        }
      }
    }
    EXPECT_NEAR(silentSamples / 8, silence, 66) << name;
    EXPECT_NEAR(sound.nextSoundTimeInSamples() / 8, end, 250) << name;
    EXPECT_EQ(skippedPackets, expectedSkips) << name;
  }
}

// Adding all of the silence at the end of the pause would delay the pictures.
TEST(SoundClock, FillsALongPauseWithSilenceWhileItLasts) {
  PictureClock pictures(0, true);
  SoundClock sound(8000);
  // The sound begins one second ahead of the pictures, so silence is needed for about 59 of the 60
  // seconds.
  sound.AdvanceBySamples(8000);
  int64_t maxSamples = 0;
  int64_t totalSamples = 0;
  for (uint64_t ms = 0; ms <= 60'000; ms += 40) {
    sound.OnNewPicture(pictures.ScheduleNextPicture(ms, 0), ms);
    const int64_t samples = sound.AddSilentSamplesDuringPause(pictures);
    maxSamples = std::max(maxSamples, samples);
    totalSamples += samples;
  }
  // One call may add at most 9000 samples, or 1125 ms, so the silence has to be spread over the
  // pause.
  EXPECT_LE(maxSamples, 9000);
  EXPECT_GE(totalSamples, 54 * 8000);
  EXPECT_EQ(sound.nextSoundTimeInSamples(), 8000 + totalSamples);
}

}  // namespace
