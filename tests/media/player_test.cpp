/*
 * Tests playback from outside: the players get real files, streams and callbacks, and the pictures
 * they deliver are compared with what was encoded. Test pictures contain their frame number, which
 * Screen reads on the player's thread and keeps until the test thread takes it, so a test can
 * check the order, gaps and repetitions. The first group plays devices' recordings through
 * handles, and the second plays media files and network streams with KEPlayer. Several tests
 * close, stop or delete a player within its own callback, where waiting for that callback would
 * block forever. The last test draws text with fonts that it makes itself.
 */
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <barrier>
#include <cmath>
#include <condition_variable>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <random>
#include <thread>

#include "command_output.h"
#include "device.h"
#include "media/osd_text.h"
#include "media/players/player_clock.h"
#include "media/players/record_file.h"
#include "media/recording/recorder.h"
#include "media_player.h"
#include "record_player.h"
#include "test_support/device_recording.h"

namespace {

using test_support::AccessUnit;
using test_support::Picture;
using Recording = test_support::DeviceRecording;
using namespace std::chrono_literals;

// The process ID separates test programs that run at the same time. Within one process, the same
// name gives the same path, so a second file replaces the first.
std::string TemporaryPath(const std::string& name) {
  return testing::TempDir() + std::to_string(getpid()) + name;
}

// The temporary stream is destroyed at the end of the statement, so the file is complete and
// closed when the function returns.
void WriteFile(const std::string& path, const std::string& bytes) {
  std::ofstream(path, std::ios::binary) << bytes;
}

// Stores the pictures that a player passes to its callback.
class Screen {
 public:
  // Runs on the player's thread. The pixels are copied, so the picture stays usable after the
  // callback, and this happens before the lock to keep waiting tests from being held up.
  void Show(const void* rgba, int width, int height) {
    auto picture = std::make_shared<Picture>(width, height);
    std::memcpy(picture->rgba.data(), rgba, picture->rgba.size());
    const std::lock_guard lock(mutex_);
    numbers_.push_back(test_support::ReadFrameNumber(*picture));
    newest_ = std::move(picture);
    changed_.notify_all();
  }

  // Also succeeds at once if the number was shown earlier and hasn't been taken. To wait for a
  // repetition, call TakeNumbers first.
  bool WaitFor(int number) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, 60s, [&] { return std::ranges::count(numbers_, number) > 0; });
  }
  // Waits until the newest picture fulfils the condition.
  bool WaitForPicture(const std::function<bool(const Picture&)>& condition) {
    // The condition runs while the mutex is locked, so it must not call this object. TakeNumbers
    // doesn't remove the newest picture, so the condition may see one from before the call.
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, 60s, [&] { return newest_ && condition(*newest_); });
  }

  std::vector<int> TakeNumbers() {
    const std::lock_guard lock(mutex_);
    return std::exchange(numbers_, {});
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::vector<int> numbers_;  // the frame numbers that the test pictures contain
  std::shared_ptr<const Picture> newest_;
};

std::vector<int> NumbersFromTo(int first, int last) {
  std::vector<int> numbers;
  for (int number = first; number <= last; ++number) numbers.push_back(number);
  return numbers;
}

// Paints a bright disc on a dark background, like the picture of a fisheye lens.
test_support::Painter PaintDisc(int x, int y, int radius) {
  // The values are captured by copy, because the painter is used after this function has returned.
  return [=](Picture& picture, int, int64_t) {
    for (int row = y - radius; row < y + radius; ++row) {
      // Half the width of the disc in this row, by Pythagoras. With a radius of 400, a row 240
      // above the centre gets sqrt(160,000 - 57,600) = 320, so the strip is 640 wide.
      const int halfWidth = std::sqrt(radius * radius - (row - y) * (row - y));
      picture.Fill(x - halfWidth, row, 2 * halfWidth, 1, {220, 220, 220});
    }
  };
}

// The size may differ from the diameter by up to 4 pixels. A point near the middle of the left
// edge must be bright and one near the corner dark, which fails if the disc is cut off or has a
// wide margin.
bool IsDisc(const Picture& picture, int radius) {
  return std::abs(picture.width - 2 * radius) < 5 && std::abs(picture.height - 2 * radius) < 5 &&
         picture.At(6, picture.height / 2).red > 180 && picture.At(6, 6).red < 60;
}

// --- Devices' recordings -----------------------------------------------------------------------

// Plays a device's recording with the functions of record_player.h.
class RecordPlayer {
 public:
  explicit RecordPlayer(
      const Recording& recording, std::function<void()> onEvent = [] {})
      : path_(TemporaryPath(".rec")), onEvent_(std::move(onEvent)) {
    WriteFile(path_, recording.FileContents());
    handle_ = Player_OpenFileWithPath(path_.c_str(), {OnThreadDone, OnVideoBuf, nullptr}, this);
    // The open file stays readable after its name is removed, so nothing is left behind even if a
    // test fails.
    std::filesystem::remove(path_);
  }
  // Closes the player and waits for its last callback.
  ~RecordPlayer() {
    // Closing doesn't end the callbacks at once. They use this object, so it must exist until the
    // last one has reported.
    Player_ClosePlayer(handle_);
    EXPECT_TRUE(WaitForEnd());
  }

  long handle() const { return handle_; }
  Screen& screen() { return screen_; }
  int progress() const { return progress_; }
  bool WaitForEnd() {
    std::unique_lock lock(mutex_);
    // Exactly three reports are expected, with the sums 1, 2 and 3: each one must show one more
    // thread as done.
    return changed_.wait_for(lock, 60s, [&] { return done_ == std::vector{1, 2, 3}; });
  }

 private:
  static void OnThreadDone(int videoDone, int audioDone, int readDone, void* user) {
    auto& self = *static_cast<RecordPlayer*>(user);
    // Must come before the report is stored. After the third report, the destructor may continue
    // and destroy onEvent_.
    self.onEvent_();
    const std::lock_guard lock(self.mutex_);
    self.done_.push_back(videoDone + audioDone + readDone);
    // The mutex is still locked here, so a waiting destructor can't return and destroy changed_
    // during this call.
    self.changed_.notify_all();
  }
  static void OnVideoBuf(void* rgba, int, int width, int height, int duration, int progress,
                         unsigned long long ms, void* user) {
    auto& self = *static_cast<RecordPlayer*>(user);
    EXPECT_EQ(duration, 60);
    EXPECT_NEAR(ms, 1'000'000, 1'000);
    self.progress_ = progress;
    self.screen_.Show(rgba, width, height);
    // Called after the picture is stored, so a test that closes the player in onEvent_ still finds
    // this picture on the screen.
    self.onEvent_();
  }

  const std::string path_;
  const std::function<void()> onEvent_;
  long handle_ = 0;
  Screen screen_;
  std::atomic<int> progress_ = 0;

  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<int> done_;  // guarded by mutex_
};

TEST(RecordPlayer, PlaysADeviceRecordingAndSeeksInIt) {
  RecordPlayer player{Recording()};
  ASSERT_NE(player.handle(), 0);
  EXPECT_EQ(Player_GetDuration(player.handle()), 60);
  EXPECT_EQ(Player_StartPlaying(player.handle()), 0);
  EXPECT_TRUE(player.screen().WaitFor(40));  // the player stops at the last key frame
  // Taking the numbers also empties the list. Otherwise, the next WaitFor(40) would succeed with
  // the old picture.
  EXPECT_EQ(player.screen().TakeNumbers(), NumbersFromTo(0, 40));

  // A position behind the end is accepted. The exact list below shows that this seek adds no
  // pictures to those of the next one.
  EXPECT_EQ(Player_SeekToTime(player.handle(), 61), 0);
  EXPECT_EQ(Player_SeekToTime(player.handle(), 30), 0);  // goes to the third of five key frames
  EXPECT_TRUE(player.screen().WaitFor(40));
  EXPECT_EQ(player.screen().TakeNumbers(), NumbersFromTo(20, 40));
}

TEST(RecordPlayer, PausesUntilItIsResumedOrSeeks) {
  RecordPlayer player{Recording()};
  Player_StartPlaying(player.handle());
  ASSERT_TRUE(player.screen().WaitFor(5));
  EXPECT_EQ(Player_setPause(player.handle(), 1), 0);
  std::this_thread::sleep_for(50ms);  // one more picture may be shown after the call
  const std::vector<int> before = player.screen().TakeNumbers();
  std::this_thread::sleep_for(300ms);
  EXPECT_TRUE(player.screen().TakeNumbers().empty());
  EXPECT_EQ(Player_setPause(player.handle(), 0), 0);
  ASSERT_TRUE(player.screen().WaitFor(40));
  // Playback must continue with the picture after the last one shown, so the pause neither drops
  // nor repeats any.
  EXPECT_EQ(player.screen().TakeNumbers(), NumbersFromTo(before.back() + 1, 40));

  Player_setPause(player.handle(), 1);
  Player_SeekToTime(player.handle(), 0);
  EXPECT_TRUE(player.screen().WaitFor(40)) << "a seek ends the pause";
}

TEST(RecordPlayer, KeepsItsHandleValidWhenClosedInItsCallback) {
  // Both variables are declared before the player, so they still exist while its destructor waits
  // for callbacks.
  std::atomic<long> handle = 0;
  std::atomic<int> events = 0;
  RecordPlayer player(Recording(), [&] {
    ++events;
    EXPECT_EQ(Player_ClosePlayer(handle), 0);
  });
  // The callback needs the handle, so it must be stored before playback starts.
  handle = player.handle();
  Player_StartPlaying(handle);
  EXPECT_TRUE(player.WaitForEnd());
  // The first picture's callback closes the player, so no second picture follows. The other three
  // calls report the ends of the threads.
  EXPECT_EQ(events, 1 + 3);
  // A closed player still answers questions and accepts seeks and further closing, but it can't be
  // started again.
  EXPECT_EQ(Player_GetDuration(handle), 60);
  EXPECT_EQ(Player_SeekToTime(handle, 1), 0);
  EXPECT_EQ(Player_ClosePlayer(handle), 0);
  EXPECT_EQ(Player_StartPlaying(handle), -1);
}

TEST(RecordPlayer, RefusesInvalidHandles) {
  EXPECT_EQ(Player_OpenFileWithPath("/no such file", {}, nullptr), 0);
  // The last value needs a long of 64 bits. A player must recognise such handles without using
  // them as addresses.
  for (const long handle : {0L, -1L, 1L << 40}) {
    EXPECT_EQ(Player_StartPlaying(handle), -1);
    EXPECT_EQ(Player_ClosePlayer(handle), -1);
    EXPECT_EQ(Player_SeekToTime(handle, 0), -1);
    EXPECT_EQ(Player_GetDuration(handle), -1);
    EXPECT_EQ(Player_setPause(handle, 1), -1);
  }
}

TEST(RecordPlayer, OpensOnlyDeviceRecordings) {
  const std::string path = TemporaryPath(".rec");
  const auto getDuration = [&](const std::string& bytes) {
    WriteFile(path, bytes);
    const long player = Player_OpenFileWithPath(path.c_str(), {}, nullptr);
    Player_ClosePlayer(player);
    // The player is already closed here; its handle still gives the duration. -1 stands for a file
    // that wasn't opened, which differs from the 0 of a recording without a duration.
    return player == 0 ? -1 : Player_GetDuration(player);
  };
  const Recording recording;
  EXPECT_EQ(getDuration(recording.FileContents()), 60);
  EXPECT_EQ(getDuration(recording.bytes), 0) << "the device has lost its power";
  std::string noise(100'000, '\0');
  EXPECT_EQ(getDuration(noise), -1);
  std::minstd_rand random(1);
  std::ranges::generate(noise, [&] { return static_cast<char>(random() >> 8); });
  EXPECT_EQ(getDuration(noise), -1);
  // Both are valid media files, but not devices' recordings. The MP4 file must be fragmented,
  // because ffmpeg can't go back in a pipe to complete a normal one.
  for (const std::string format : {"image2pipe -c:v png", "mp4 -movflags frag_keyframe"}) {
    EXPECT_EQ(getDuration(GetCommandOutput(
                  "ffmpeg -v error -f lavfi -i mandelbrot -frames:v 1 -f " + format + " -")),
              -1)
        << format;
  }
  std::filesystem::remove(path);
  // Opening a FIFO for reading normally blocks until somebody writes to it. The player must refuse
  // it instead of waiting. The path has to be free before mkfifo.
  ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
  EXPECT_EQ(Player_OpenFileWithPath(path.c_str(), {}, nullptr), 0);
  std::filesystem::remove(path);
}

TEST(RecordPlayer, CropsPicturesToTheLens) {
  Recording recording;
  recording.bytes.clear();
  recording.keyFrameOffsets.clear();
  int number = 0;
  for (const AccessUnit& unit : test_support::EncodeVideo(
           PaintDisc(600, 500, 400),
           {.width = 1280, .height = 960, .frames = 3, .keyFrameDistance = 1})) {
    // Stored before the frame is appended, when the size is still the position at which the frame
    // will begin. With a distance of 1, each frame is a key frame.
    recording.keyFrameOffsets.push_back(recording.bytes.size());
    // The times are 0, -1 and -2, so the clock runs backwards. The progress must stay at 0 instead
    // of becoming negative.
    recording.AppendFrame(96, number--, unit.key, {unit.data.begin(), unit.data.end()});
  }
  recording.keyFrameCount = recording.keyFrameOffsets.size();
  RecordPlayer player(recording);
  Player_StartPlaying(player.handle());
  EXPECT_TRUE(player.screen().WaitForPicture([](auto& picture) { return IsDisc(picture, 400); }));
  EXPECT_EQ(player.progress(), 0) << "the recording's clock goes back";
}

TEST(PlayerClock, KeepsThePaceDespiteWrongTimestamps) {
  // The files have 10 ms per frame. The coarse times are 0 for frames 0 to 4 and 50 for frames 5
  // to 9, and the difference between the jumping ones doesn't fit into 64 bits.
  const struct {
    const char* name;
    std::function<int64_t(int)> getTime;
  } files[] = {{"usual", [](int frame) { return frame * 10; }},
               {"none", [](int) { return INT64_MIN; }},
               {"coarse", [](int frame) { return frame / 5 * 50; }},
               {"going back", [](int frame) { return -frame * 10; }},
               {"jumping", [](int frame) { return frame % 2 ? INT64_MAX : INT64_MIN; }}};
  for (const auto& [name, getTime] : files) {
    auto shortest = base::Clock::duration::max();
    // Repeat the measurement if it takes too long, because the machine may be busy.
    for (int tries = 0; tries < 50 && shortest > 220ms; ++tries) {
      media::PlayerClock clock;
      const auto begin = base::Clock::now();
      for (int frame = 0; frame < 20; ++frame) clock.WaitUntilFrameIsDue(getTime(frame), 10ms);
      // A busy machine can only make the playback longer, so the shortest measurement is the most
      // accurate one.
      shortest = std::min(shortest, base::Clock::now() - begin);
    }
    // The first of 20 frames is due at once, which leaves 19 waits of 10 ms, or 190 ms. One
    // millisecond is allowed for rounding.
    EXPECT_GE(shortest, 189ms) << name;
    EXPECT_LE(shortest, 220ms) << name;
  }
}

TEST(PlayerClock, FirstFrameAfterASeekIsDueAtOnce) {
  media::PlayerClock clock;
  const auto begin = base::Clock::now();
  EXPECT_TRUE(clock.WaitUntilFrameIsDue(0, 10s));
  clock.Seek(60);
  EXPECT_EQ(clock.TakeSeekRequest(), 60);
  // Seek takes seconds, but frames have milliseconds, so this is the frame at the requested
  // position. Without the seek, it would be due only after many seconds.
  EXPECT_TRUE(clock.WaitUntilFrameIsDue(60'000, 10s));
  EXPECT_LT(base::Clock::now() - begin, 9s);
}

TEST(RecordFile, SkipsDamagedFrames) {
  const Recording intact;
  const auto countFramesInBytes = [](const std::string& bytes) {
    const std::string path = TemporaryPath(".rec");
    WriteFile(path, bytes);
    auto file = media::RecordFile::Open(path);
    int frames = 0;
    while (file && file->ReadNextFrame()) ++frames;
    // The result isn't checked. Seeking must merely cope with the damaged indexes below.
    if (file) file->Seek(30);
    std::filesystem::remove(path);
    return frames;
  };
  const auto countFrames = [&](const Recording& recording) {
    return countFramesInBytes(recording.FileContents());
  };
  // The recording has 100 frames with a key frame at each twentieth. Reading ends with the last
  // key frame: 4 * 20 + 1 = 81.
  EXPECT_EQ(countFrames(intact), 81);

  Recording damaged;  // the second key frame's header states a wrong length
  const uint32_t secondKeyFrame = damaged.keyFrameOffsets[1];
  for (const int byte : {25, 27}) {
    // Restores the other byte, so only one is damaged at a time. Reading continues at the third
    // key frame, which costs 20 frames: 81 - 20 = 61.
    damaged = intact;
    damaged.bytes[secondKeyFrame + byte] ^= 0x7f;
    EXPECT_EQ(countFrames(damaged), 61) << byte;
  }

  damaged = intact;  // an index without key frames
  damaged.keyFrameCount = 0;
  // Without a usable index, the last key frame isn't known, so reading continues to the last
  // frame.
  EXPECT_EQ(countFrames(damaged), 100);

  damaged = intact;  // an index with too many key frames and no duration
  damaged.keyFrameCount = 0xffffffff;
  damaged.seconds = 0;
  // The count is far greater than the number of positions in the file, so it must not decide how
  // much is read or allocated. The usable positions still give the normal end.
  EXPECT_EQ(countFrames(damaged), 81);

  damaged = intact;  // an index with wrong positions
  damaged.keyFrameOffsets = {50, 5000, 9000, 9001, 9002};
  EXPECT_EQ(countFrames(damaged), 100);

  // The device lost its power before it wrote the index, so the file ends with frames.
  for (const int lostBytes : {0, 500, 3000, 10'000}) {
    const std::string truncated = intact.bytes.substr(0, intact.bytes.size() - lostBytes);
    // Even the loss of 10,000 bytes may cost at most 30 of the 100 frames.
    EXPECT_GE(countFramesInBytes(truncated), 70) << lostBytes;
  }

  damaged.bytes.clear();
  EXPECT_EQ(countFrames(damaged), 0);
}

// --- Media files and streams -------------------------------------------------------------------

void OnFrame(int width, int height, unsigned char* rgba, int bytes, bool, int, int window, void*,
             void* screen) {
  EXPECT_EQ(bytes, width * height * 4);
  // OnFrame fits only players that were created with a Screen as their first argument and 7 as
  // their window.
  EXPECT_EQ(window, 7);
  static_cast<Screen*>(screen)->Show(rgba, width, height);
}

class MediaFile {
 public:
  // The file is made by the recorder itself, from frames that went through a buffer. Each one is
  // written before the next SendFrame makes it invalid, and the file is finished when the
  // constructor returns.
  explicit MediaFile(const std::vector<AccessUnit>& units) {
    Device device;
    media::Recorder recorder(device.reader());
    recorder.StartRecording(path_);
    for (const AccessUnit& unit : units) recorder.WriteIfRecording(device.SendFrame(unit, "H264"));
    recorder.StopRecording();
  }
  ~MediaFile() { std::filesystem::remove(path_); }
  const char* path() const { return path_.c_str(); }

 private:
  // All objects of this class in a process have the same path, so a test may have only one at a
  // time.
  const std::string path_ = TemporaryPath(".mov");
};

TEST(MediaPlayer, RepeatsAFile) {
  const MediaFile file(test_support::EncodeVideo(test_support::PaintTestPicture,
                                                 {.framesPerSecond = 50, .frames = 20}));
  Screen screen;
  KEPlayer player(&screen, nullptr, 7);
  player.onFrame = OnFrame;
  ASSERT_TRUE(player.PlayFile(file.path(), false, false, 0, nullptr));
  EXPECT_EQ(player.VideoWidth(), 320) << "applications need the size to create their window";
  EXPECT_EQ(player.VideoHeight(), 240);
  EXPECT_TRUE(screen.WaitFor(19));
  std::vector<int> numbers = screen.TakeNumbers();
  // At least 20 numbers are present, since picture 19 has been shown. What follows belongs to the
  // repetition.
  numbers.resize(20);  // the player may have started to repeat the file
  EXPECT_EQ(numbers, NumbersFromTo(0, 19));
  EXPECT_TRUE(screen.WaitFor(19));

  player.StopPlay();
  EXPECT_FALSE(player.PlayFile("/no such file", false, false, 0, nullptr));
  // Removes pictures of the first playback, so that the wait below needs a picture from the new
  // one.
  screen.TakeNumbers();
  ASSERT_TRUE(player.PlayFile(file.path(), true, false, false, 0, 0, nullptr));
  EXPECT_TRUE(screen.WaitFor(0));
}

TEST(MediaPlayer, PlaysAFileWhoseNameLooksLikeAnAddress) {
  const MediaFile file(test_support::EncodeVideo(test_support::PaintTestPicture, {.frames = 10}));
  const std::filesystem::path folder = std::filesystem::current_path();
  // The name must be relative, because a folder in front of it would hide the part before the
  // colon that looks like a protocol. The current folder applies to the whole process and is
  // restored below.
  std::filesystem::current_path(testing::TempDir());
  const std::string name = "12:30 " + std::to_string(getpid()) + ".mov";
  std::filesystem::copy(file.path(), name);
  KEPlayer player(nullptr, nullptr, 0);
  EXPECT_TRUE(player.PlayFile(name.c_str(), false, false, 0, nullptr));
  std::filesystem::remove(name);
  std::filesystem::current_path(folder);
}

TEST(MediaPlayer, RepeatsSinglePicturesAndFilesWithoutTimestamps) {
  for (const int frames : {10, 1}) {
    const std::string path = TemporaryPath(".h264");
    std::string stream;
    for (const AccessUnit& unit :
         test_support::EncodeVideo(test_support::PaintTestPicture, {.frames = frames}))
      stream.append(unit.data.begin(), unit.data.end());
    WriteFile(path, stream);
    Screen screen;
    KEPlayer player(&screen, nullptr, 7);
    player.onFrame = OnFrame;
    const auto begin = base::Clock::now();
    ASSERT_TRUE(player.PlayFile(path.c_str(), false, false, 0, nullptr));
    std::vector<int> numbers;
    while (numbers.size() < 15) {
      // Waits for the last picture of a pass. Taking the numbers afterwards makes the next round
      // wait for a later pass.
      ASSERT_TRUE(screen.WaitFor(frames - 1));
      for (const int number : screen.TakeNumbers()) numbers.push_back(number);
    }
    // 15 pictures have 14 intervals, so the average must be above 25 ms. Without timestamps, a
    // player might show the pictures as fast as it can decode them.
    EXPECT_GT(base::Clock::now() - begin, 350ms);
    for (size_t i = 0; i < numbers.size(); ++i) EXPECT_EQ(numbers[i], i % frames);
    player.StopPlay();
    std::filesystem::remove(path);
  }
}

// Writes a transport stream with 100 pictures and returns its path. The video begins at 100
// seconds, and the sound slightly earlier.
std::string MakeTransportStream(int keyFrameDistance) {
  // A raw H.264 stream has no timestamps; ffmpeg assigns them at 25 pictures per second, so 100
  // pictures last 4 seconds, like the sound. The video is copied without encoding, which keeps the
  // key frames where the test wants them.
  const std::string video = TemporaryPath(".h264");
  std::string stream;
  for (const AccessUnit& unit : test_support::EncodeVideo(
           test_support::PaintTestPicture, {.frames = 100, .keyFrameDistance = keyFrameDistance}))
    stream.append(unit.data.begin(), unit.data.end());
  WriteFile(video, stream);
  std::string file = TemporaryPath(".ts");
  GetCommandOutput("ffmpeg -v error -y -r 25 -i " + video +
                   " -f lavfi -i sine=duration=4 -c:v copy -c:a aac -output_ts_offset 100 " + file);
  std::filesystem::remove(video);
  return file;
}

TEST(MediaPlayer, SeeksToAnEarlierKeyFrameInAFileThatDoesNotBeginAtZero) {
  for (const auto& [keyFrameDistance, keyFrame] :
       {std::pair(10, 50), std::pair(25, 50), std::pair(100, 0)}) {
    const std::string file = MakeTransportStream(keyFrameDistance);
    Screen screen;
    KEPlayer player(&screen, nullptr, 7);
    player.onFrame = OnFrame;
    ASSERT_TRUE(player.PlayFile(file.c_str(), false, false, 0, nullptr));
    ASSERT_TRUE(screen.WaitFor(10));
    screen.TakeNumbers();
    player.SeekFile(3);
    EXPECT_TRUE(screen.WaitFor(keyFrame)) << keyFrameDistance;
    // Picture 40 would appear if the player ignored the seek and played on to 50, or if it went
    // too far and then repeated the file from the beginning.
    EXPECT_EQ(std::ranges::count(screen.TakeNumbers(), 40), 0);
    std::filesystem::remove(file);
  }
}

TEST(MediaPlayer, CropsPicturesToTheLensWhileThisIsEnabled) {
  const MediaFile file(test_support::EncodeVideo(PaintDisc(500, 360, 300),
                                                 {.width = 1280, .height = 720, .frames = 10}));
  Screen screen;
  KEPlayer player(&screen, nullptr, 7);
  player.onFrame = OnFrame;
  ASSERT_TRUE(player.PlayFile(file.path(), false, false, 0, nullptr));
  // The disc has a diameter of 600, so the width tells whether a picture is cropped. The short
  // file is repeated, so pictures keep coming while the setting is changed.
  const auto isUncropped = [](const Picture& picture) { return picture.width == 1280; };
  EXPECT_TRUE(screen.WaitForPicture(isUncropped));
  player.EnableCrop(true);
  EXPECT_TRUE(screen.WaitForPicture([](auto& picture) { return IsDisc(picture, 300); }));
  EXPECT_NEAR(player.VideoWidth(), 600, 4);
  EXPECT_NEAR(player.VideoHeight(), 600, 4);
  EXPECT_FALSE(player.WallMode());
  player.EnableCrop(false);
  EXPECT_TRUE(screen.WaitForPicture(isUncropped));
  EXPECT_EQ(player.VideoWidth(), 1280);
}

TEST(MediaPlayer, PlaysTheVideoInsteadOfItsCoverPicture) {
  const MediaFile video(test_support::EncodeVideo(test_support::PaintTestPicture, {.frames = 10}));
  const std::string file = TemporaryPath("cover.mp4");
  // Adds a picture of 64 x 64 pixels as a second video stream and marks it as the cover. It
  // contains no frame numbers, so only the real video can show picture 5.
  GetCommandOutput("ffmpeg -v error -y -i " + std::string(video.path()) +
                   " -f lavfi -i color=s=64x64:r=1:d=1 -map 0:v -map 1 -c:v:0 copy -c:v:1 png"
                   " -disposition:v:1 attached_pic " +
                   file);
  Screen screen;
  KEPlayer player(&screen, nullptr, 7);
  player.onFrame = OnFrame;
  ASSERT_TRUE(player.PlayFile(file.c_str(), false, false, 0, nullptr));
  EXPECT_TRUE(screen.WaitFor(5));
  std::filesystem::remove(file);
}

TEST(MediaPlayer, PlaysOneFileAtATimeWhenTwoThreadsStartFiles) {
  const MediaFile file(test_support::EncodeVideo(test_support::PaintTestPicture, {.frames = 10}));
  std::atomic<int> pictures = 0;
  KEPlayer player(&pictures, nullptr, 0);
  player.onFrame = [](int, int, unsigned char*, int, bool, int, int, void*, void* user) {
    ++*static_cast<std::atomic<int>*>(user);
  };
  const auto play = [&] {
    // The results are ignored, because the other thread may replace a file at any moment.
    for (int i = 0; i < 50; ++i) player.PlayFile(file.path(), false, false, 0, nullptr);
  };
  std::thread otherThread(play);
  play();
  otherThread.join();
  player.StopPlay();
  const int picturesAfterStop = pictures;
  std::this_thread::sleep_for(200ms);
  // If one of the 100 starts had left a playback behind, it would continue to count pictures after
  // StopPlay.
  EXPECT_EQ(pictures, picturesAfterStop);
}

TEST(MediaPlayer, CanBeDeletedInItsCallback) {
  const MediaFile file(test_support::EncodeVideo(test_support::PaintTestPicture, {.frames = 10}));
  struct Owner {
    std::unique_ptr<KEPlayer> player;
    std::promise<void> opened, deleted;
  } owner;
  owner.player = std::make_unique<KEPlayer>(&owner, nullptr, 0);
  owner.player->onFrame = [](int, int, unsigned char*, int, bool, int, int, void*, void* user) {
    auto& owner = *static_cast<Owner*>(user);
    // PlayFile must have returned before the player is deleted, because it still uses the object.
    // A future can be taken only once, so a second callback would fail here.
    owner.opened.get_future().wait();
    owner.player.reset();
    owner.deleted.set_value();
  };
  ASSERT_TRUE(owner.player->PlayFile(file.path(), false, false, 0, nullptr));
  owner.opened.set_value();
  EXPECT_EQ(owner.deleted.get_future().wait_for(60s), std::future_status::ready);
}

TEST(MediaPlayer, TwoPlayersCanStopEachOtherInTheirCallbacks) {
  const MediaFile file(test_support::EncodeVideo(test_support::PaintTestPicture, {.frames = 10}));
  struct Owner {
    std::unique_ptr<KEPlayer> players[2];
    // Holds each callback until the other one runs too. Both players are then stopped while they
    // are busy, which blocks forever if StopPlay waits for the other callback. It also ensures
    // that players[1] exists before it is used.
    std::barrier<> bothCallbacksRun{2};
    std::promise<void> stopped[2];
    std::atomic<int> ended = 0;
  };
  auto* const owner = new Owner;  // not deleted if the test fails, since the players then hang
  for (int i = 0; i < 2; ++i) {
    owner->players[i] = std::make_unique<KEPlayer>(owner, nullptr, i);
    owner->players[i]->onFrame = [](int, int, unsigned char*, int, bool, int, int window, void*,
                                    void* user) {
      auto& owner = *static_cast<Owner*>(user);
      owner.bothCallbacksRun.arrive_and_wait();
      owner.players[1 - window]->StopPlay();
      owner.stopped[window].set_value();
      // Reports first and then stays in the callback, so that the players are destroyed while it
      // is still running. Their destructors must wait until ended is increased.
      std::this_thread::sleep_for(50ms);
      ++owner.ended;
    };
    ASSERT_TRUE(owner->players[i]->PlayFile(file.path(), false, false, 0, nullptr));
  }
  for (std::promise<void>& stopped : owner->stopped)
    ASSERT_EQ(stopped.get_future().wait_for(10s), std::future_status::ready);
  for (auto& player : owner->players) player.reset();
  EXPECT_EQ(owner->ended, 2) << "what the callbacks use may be deleted with the players";
  delete owner;
}

TEST(MediaPlayer, DestructorWaitsForACallbackThatHasStartedAnotherFile) {
  const MediaFile file(test_support::EncodeVideo(test_support::PaintTestPicture, {.frames = 10}));
  struct Owner {
    const char* path;
    std::unique_ptr<KEPlayer> player;
    std::promise<void> anotherFileStarted;
    std::atomic<int> begun = 0, ended = 0;
  } owner{file.path()};
  owner.player = std::make_unique<KEPlayer>(&owner, nullptr, 0);
  owner.player->onFrame = [](int, int, unsigned char*, int, bool, int, int, void*, void* user) {
    auto& owner = *static_cast<Owner*>(user);
    // Only the first callback starts another file; otherwise, each new playback would start the
    // next one. Callbacks of both files may overlap, so the counters are atomic.
    if (++owner.begun == 1) {
      EXPECT_TRUE(owner.player->PlayFile(owner.path, false, false, 0, nullptr));
      owner.anotherFileStarted.set_value();
      std::this_thread::sleep_for(100ms);
    }
    ++owner.ended;
  };
  ASSERT_TRUE(owner.player->PlayFile(file.path(), false, false, 0, nullptr));
  owner.anotherFileStarted.get_future().wait();
  owner.player.reset();
  // A callback that was still asleep when the destructor returned would have increased begun but
  // not ended.
  EXPECT_EQ(owner.begun, owner.ended);
}

TEST(MediaPlayer, ShowsRtspStreamsOverTcpAndUdp) {
  const std::string video = TemporaryPath(".h264");
  std::string bytes;
  for (const AccessUnit& unit :
       test_support::EncodeVideo(test_support::PaintTestPicture, {.frames = 250}))
    bytes.append(unit.data.begin(), unit.data.end());
  WriteFile(video, bytes);
  for (const bool overTcp : {true, false}) {
    // pclose waits for the server to end. The player is declared later and thus destroyed first,
    // so it has disconnected by then.
    const std::unique_ptr<FILE, int (*)(FILE*)> server(
        popen(("python3 " RTSP_SERVER " " + video).c_str(), "r"), pclose);
    int port = 0;
    // Blocks until the server prints its port, so the player doesn't connect too early.
    ASSERT_EQ(fscanf(server.get(), "%d", &port), 1);
    const std::string url = "rtsp://127.0.0.1:" + std::to_string(port) + "/live";
    Screen screen;
    KEPlayer player(&screen, nullptr, 7);
    player.onFrame = OnFrame;
    ASSERT_TRUE(player.PlayFile(url.c_str(), false, false, overTcp, 1, 0, nullptr)) << overTcp;
    EXPECT_TRUE(screen.WaitFor(30)) << overTcp;
  }
  std::filesystem::remove(video);
}

TEST(MediaPlayer, GivesUpIfTheServerDoesNotRespond) {
  const int server = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  ASSERT_EQ(bind(server, reinterpret_cast<sockaddr*>(&address), size), 0);
  // The port is 0, so the system chooses a free one, which getsockname returns. accept isn't
  // called: the system completes the connection, but requests get no answer.
  ASSERT_EQ(listen(server, 1), 0);
  getsockname(server, reinterpret_cast<sockaddr*>(&address), &size);
  const std::string url = "rtsp://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/live";

  KEPlayer player(nullptr, nullptr, 0);
  const auto open = [&] { return player.PlayFile(url.c_str(), false, false, true, 0, 0, nullptr); };
  EXPECT_FALSE(open());

  auto opened = std::async(std::launch::async, open);
  // The attempt must still be running, or StopPlay would have nothing to cancel.
  EXPECT_EQ(opened.wait_for(300ms), std::future_status::timeout);
  player.StopPlay();
  EXPECT_EQ(opened.wait_for(5s), std::future_status::ready) << "StopPlay must cancel the attempt";
  close(server);
}

TEST(OsdText, DrawsAsciiAndChinese) {
  // Each font contains only one character, in which all pixels are set.
  const std::string folder = TemporaryPath("fonts");
  std::filesystem::create_directory(folder);
  KEText text;
  EXPECT_FALSE(text.LoadFont(folder));
  // A letter has 12 x 24 pixels, one bit each, which makes 36 bytes. The letters are stored by
  // their codes, so 'A' follows 65 empty ones.
  WriteFile(folder + "/asc24.font", std::string('A' * 36, '\0') + std::string(36, '\xff'));
  // A Chinese character has 24 x 24 bits, or 72 bytes. There are 94 in a row, and both bytes of
  // the code count from 0xa1: b0 a1 gives (0xb0 - 0xa1) * 94 + 0 = 1410.
  WriteFile(folder + "/hzk24.font", std::string(1410 * 72, '\0') + std::string(72, '\xff'));
  ASSERT_TRUE(text.LoadFont(folder));
  // The fonts must be in memory by now, because the text is drawn after the files are gone.
  std::filesystem::remove_all(folder);

  constexpr uint32_t kBlack = 0xff000000;
  constexpr uint32_t kGrey = 0xbb666666;
  // The text consists of a letter, a space, a Chinese character, another one that the font doesn't
  // contain, and the first half of a character.
  const std::vector<uint32_t> pixels =
      text.GenTextbuffer("A \xb0\xa1\xf7\xfe\xb0", kBlack, 100, 24);
  ASSERT_EQ(pixels.size(), 2400);
  // The first and last rows are enough to notice a wrong height. The letter takes columns 0 to 11,
  // the space 12 to 23 and the Chinese character 24 to 47. The rest stays 0, since the other
  // character and the single byte aren't drawn.
  for (const int row : {0, 23}) {
    const auto pixelAt = [&](int x) { return pixels[row * 100 + x]; };
    EXPECT_EQ(pixelAt(0), kBlack);
    EXPECT_EQ(pixelAt(11), kBlack);
    EXPECT_EQ(pixelAt(12), kGrey);
    EXPECT_EQ(pixelAt(24), kBlack);
    EXPECT_EQ(pixelAt(47), kBlack);
    EXPECT_EQ(pixelAt(48), 0);
    EXPECT_EQ(pixelAt(99), 0);
  }
}

}  // namespace
