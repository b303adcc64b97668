#include <gtest/gtest.h>

#include <algorithm>
#include <condition_variable>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <mutex>

#include "device.h"
#include "media/osd_text.h"
#include "media/players/file_player.h"
#include "media/players/media_player.h"
#include "media/players/record_file.h"
#include "media/recording/recorder.h"
#include "test_support/device_recording.h"

namespace {

using media::FrameType;
using test_support::AccessUnit;
using Recording = test_support::DeviceRecording;
using namespace std::chrono_literals;

std::string TemporaryPath(const std::string& name) {
  return testing::TempDir() + std::to_string(getpid()) + name;
}

void WriteFile(const std::string& path, const std::string& bytes) {
  std::ofstream(path, std::ios::binary) << bytes;
}

// The numbers of the test pictures that a player has shown.
class Screen {
 public:
  void Show(const media::Picture& picture) {
    test_support::Picture copy(picture.width, picture.height);
    std::copy_n(picture.rgba.get(), copy.rgba.size(), copy.rgba.begin());
    const std::lock_guard lock(mutex_);
    numbers_.push_back(test_support::FrameNumber(copy));
    changed_.notify_all();
  }

  bool WaitFor(int number) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, 60s, [&] { return std::ranges::count(numbers_, number) > 0; });
  }

  std::vector<int> Take() {
    const std::lock_guard lock(mutex_);
    return std::exchange(numbers_, {});
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<int> numbers_;
};

std::vector<int> Numbers(int first, int last) {
  std::vector<int> numbers;
  for (int number = first; number <= last; ++number) numbers.push_back(number);
  return numbers;
}

TEST(FilePlayer, PlaysADevicesRecordingAndSeeksInIt) {
  const std::string path = TemporaryPath(".rec");
  WriteFile(path, Recording().File());
  Screen screen;
  const auto player = FilePlayer::Open(path, [&](const media::Picture& picture, int, int duration) {
    EXPECT_EQ(duration, 60);
    screen.Show(picture);
  });
  ASSERT_TRUE(player);
  EXPECT_EQ(player->GetDuration(), 60);
  EXPECT_TRUE(screen.WaitFor(40));  // the last key frame ends it
  EXPECT_EQ(screen.Take(), Numbers(0, 40));

  player->SeekToTime(61);
  player->SeekToTime(30);  // the third of five key frames
  EXPECT_TRUE(screen.WaitFor(40));
  EXPECT_EQ(screen.Take(), Numbers(20, 40));
  std::filesystem::remove(path);

  EXPECT_FALSE(FilePlayer::Open(path, nullptr));
}

TEST(RecordFile, LeavesOutWhatIsDamaged) {
  const Recording whole;
  const auto framesOf = [](const Recording& recording) {
    const std::string path = TemporaryPath(".rec");
    WriteFile(path, recording.File());
    auto file = media::RecordFile::Open(path);
    int frames = 0;
    while (file && file->Read()) ++frames;
    if (file) file->Seek(30);
    std::filesystem::remove(path);
    return frames;
  };
  EXPECT_EQ(framesOf(whole), 81);

  Recording damaged = whole;  // a frame's length in the second group of pictures
  const uint32_t second = damaged.keyFrames[1];
  std::memset(&damaged.bytes[second + 24], 0x7f, 4);
  EXPECT_EQ(framesOf(damaged), 61);

  damaged = whole;  // an index without key frames
  damaged.keyFrameCount = 0;
  EXPECT_EQ(framesOf(damaged), 100);

  damaged = whole;  // an index that claims too much
  damaged.keyFrameCount = 0xffffffff;
  damaged.seconds = 0;
  EXPECT_EQ(framesOf(damaged), 81);

  damaged.bytes.clear();
  EXPECT_EQ(framesOf(damaged), 0);
}

TEST(MediaPlayer, PlaysAFileAgainAndAgain) {
  const std::string path = TemporaryPath(".mov");
  Device device;
  media::Recorder recorder(device.reader());
  recorder.Start(path);
  for (const AccessUnit& unit : test_support::EncodeVideo(test_support::PaintTestPicture,
                                                          {.framesPerSecond = 50, .frames = 20}))
    recorder.Write(device.Send(unit, "H264"));
  recorder.Stop();

  Screen screen;
  const auto player =
      KEPlayer::Open(path, false, 7, [&](const media::Picture& picture, int window) {
        EXPECT_EQ(window, 7);
        screen.Show(picture);
      });
  ASSERT_TRUE(player);
  EXPECT_TRUE(screen.WaitFor(19));
  std::vector<int> numbers = screen.Take();
  numbers.resize(20);  // it may have begun again
  EXPECT_EQ(numbers, Numbers(0, 19));
  EXPECT_TRUE(screen.WaitFor(19));
  std::filesystem::remove(path);
  EXPECT_FALSE(KEPlayer::Open(path, false, 0, nullptr));
}

TEST(OsdText, DrawsAsciiAndChinese) {
  // Each font has one glyph: all pixels set.
  const std::string folder = TemporaryPath("fonts");
  std::filesystem::create_directory(folder);
  KEText text;
  EXPECT_FALSE(text.LoadFont(folder));
  WriteFile(folder + "/asc24.font", std::string('A' * 36, '\0') + std::string(36, '\xff'));
  WriteFile(folder + "/hzk24.font", std::string(1410 * 72, '\0') + std::string(72, '\xff'));
  ASSERT_TRUE(text.LoadFont(folder));
  std::filesystem::remove_all(folder);

  constexpr uint32_t kBlack = 0xff000000;
  constexpr uint32_t kGrey = 0xbb666666;
  // A letter, a space, a Chinese character, one that the font doesn't have, and half a character.
  const std::vector<uint32_t> pixels =
      text.GenTextbuffer("A \xb0\xa1\xf7\xfe\xb0", kBlack, 100, 24);
  ASSERT_EQ(pixels.size(), 2400);
  for (const int row : {0, 23}) {
    const auto at = [&](int x) { return pixels[row * 100 + x]; };
    EXPECT_EQ(at(0), kBlack);
    EXPECT_EQ(at(11), kBlack);
    EXPECT_EQ(at(12), kGrey);
    EXPECT_EQ(at(24), kBlack);
    EXPECT_EQ(at(47), kBlack);
    EXPECT_EQ(at(48), 0);
    EXPECT_EQ(at(99), 0);
  }
}

}  // namespace
