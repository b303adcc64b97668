/*
 * Checks the path of sound from compressed packets to the loudspeaker. The G.711 functions are
 * compared with computed decision values and with ffmpeg, and the decoder is fed with packets of
 * several codecs. The playback tests let OpenAL write to a WAV file and recognise each sound by
 * the level of its samples. They share one OpenAL instance and one output file, so a test closes
 * the output with clearOpenAL before it plays something new. Since playback runs in the
 * background, the tests poll the growing file instead of expecting a result at once.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <set>
#include <thread>

#include "device.h"
#include "g711.h"
#include "media/audio_output.h"
#include "media/sound_decoder.h"
#include "record_player.h"
#include "test_support/device_recording.h"

namespace {

using media::FrameType;
using test_support::SoundCodec;
using namespace std::chrono_literals;

// A file that can't be opened gives an empty string, so callers can poll for a file that doesn't
// exist yet.
std::string ReadFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// An odd byte at the end is dropped, which matters when the file is read while it is still being
// written.
std::vector<int16_t> ToSamples(const std::string& bytes) {
  std::vector<int16_t> samples(bytes.size() / 2);
  if (!samples.empty()) std::memcpy(samples.data(), bytes.data(), samples.size() * 2);
  return samples;
}

// Returns the decision values of Recommendation G.711. All samples from the n-th decision value up
// to the next one get the same code, and are decoded as the value in the middle between the two.
std::vector<int> DecisionValues(bool isAlaw) {
  // The result has 129 entries, so that the last of the 128 intervals has an upper limit too.
  std::vector<int> values{0};
  for (int number = 0; number < 128; ++number) {
    const int segment = number / 16;
    // Each segment has 16 intervals. In the A-law, segments 0 and 1 both have a width of 16, and
    // then it doubles up to 1024. In the mu-law it doubles from 8 in segment 0 to 1024 in segment
    // 7, but the very first interval is only 4 wide because it continues below zero.
    const int width = isAlaw ? 16 << std::max(segment - 1, 0) : number == 0 ? 4 : 8 << segment;
    values.push_back(values.back() + width);
  }
  return values;
}

TEST(Sound, G711UsesTheRecommendedDecisionValues) {
  for (const bool isAlaw : {true, false}) {
    const std::vector<int> limits = DecisionValues(isAlaw);
    const auto compress = isAlaw ? linear2alaw : linear2ulaw;
    const auto expand = isAlaw ? alaw2linear : ulaw2linear;
    // These bits are inverted in a code. Interval 0 of the positive samples is therefore 0xd5 in
    // the A-law and 0xff in the mu-law.
    const int inverted = isAlaw ? 0x55 : 0x7f;
    // For negative samples, the decision values of the A-law are lower by half the smallest step.
    const int shift = isAlaw ? 8 : 0;
    for (int number = 0; number < 128; ++number) {
      const int positive = (0x80 | number) ^ inverted;
      const int negative = number ^ inverted;
      // The first mu-law interval reaches to both sides of zero, so its middle is 0 and not 2. The
      // next one goes from 4 to 12 and is decoded as 8.
      const int middle = !isAlaw && number == 0 ? 0 : (limits[number] + limits[number + 1]) / 2;
      ASSERT_EQ(expand(positive), middle) << isAlaw << " " << number;
      ASSERT_EQ(expand(negative), -middle) << isAlaw << " " << number;
      for (int amplitude = limits[number]; amplitude < limits[number + 1]; ++amplitude) {
        ASSERT_EQ(compress(amplitude), positive) << isAlaw << " " << amplitude;
        // Leaves out amplitude 0 of the mu-law: there is no negative zero among integers, so it
        // gets the positive code. With the A-law's shift, amplitude 0 stands for the sample -8,
        // which is checked.
        if (amplitude + shift > 0) {
          ASSERT_EQ(compress(-amplitude - shift), negative) << isAlaw << " " << -amplitude;
        }
      }
    }
  }
}

TEST(Sound, G711DecodesAsFfmpegDoes) {
  // The process ID keeps test processes that run at the same time from using the same file.
  const std::string path = testing::TempDir() + "g711" + std::to_string(getpid());
  std::vector<uint8_t> codes(256);
  // Byte n of the input is code n, so sample n of ffmpeg's output is the decoded value of code n.
  for (int code = 0; code < 256; ++code) codes[code] = code;
  // The temporary stream is closed at the end of this statement, so the file is complete before
  // ffmpeg reads it.
  std::ofstream(path, std::ios::binary).write(reinterpret_cast<char*>(codes.data()), 256);

  const struct {
    const char* format;
    int (*expand)(uint8_t);
    uint8_t (*compress)(int);
  } laws[] = {{"alaw", alaw2linear, linear2alaw}, {"mulaw", ulaw2linear, linear2ulaw}};
  for (const auto& [format, expand, compress] : laws) {
    const std::string command = "ffmpeg -v error -y -f " + std::string(format) +
                                " -ar 8000 -ac 1 -i " + path + " -f s16le " + path + ".pcm";
    ASSERT_EQ(std::system(command.c_str()), 0);
    const std::vector<int16_t> expected = ToSamples(ReadFile(path + ".pcm"));
    ASSERT_EQ(expected.size(), 256);
    for (int code = 0; code < 256; ++code) EXPECT_EQ(expand(code), expected[code]) << format;

    for (int sample = -32768; sample < 32768; ++sample) {
      const int difference = std::abs(expand(compress(sample)) - sample);
      // The steps grow with the sample, and so does the permitted difference: 16 for quiet
      // samples, but 62 for a sample of 1000.
      ASSERT_LE(difference, std::max(16, std::abs(sample) / 16)) << format << " " << sample;
    }
  }
  std::filesystem::remove(path);
  std::filesystem::remove(path + ".pcm");
}

TEST(Sound, G711LimitsSamplesToItsRange) {
  EXPECT_EQ(linear2alaw(-1), 0x55);
  EXPECT_EQ(linear2alaw(1'000'000), linear2alaw(32767));
  EXPECT_EQ(linear2ulaw(-1'000'000), linear2ulaw(-32768));

  const std::vector<int16_t> samples = {0, 32767, -32768, 1000, -1000};
  std::vector<uint8_t> codes(5);
  std::vector<int16_t> decoded(5);
  // Only 4 of the 5 samples are converted. The last code must stay 0, which shows that nothing is
  // written beyond the count.
  batch_linear2alaw(codes.data(), samples.data(), 4);
  EXPECT_EQ(codes, (std::vector<uint8_t>{0xd5, 0xaa, 0x2a, linear2alaw(1000), 0}));
  batch_alaw2linear(decoded.data(), codes.data(), 3);
  EXPECT_EQ(decoded, (std::vector<int16_t>{8, 32256, -32256, 0, 0}));
  batch_linear2ulaw(codes.data(), samples.data(), 3);
  // The fourth code is still the one from the A-law call above, because only three were converted
  // this time.
  EXPECT_EQ(codes, (std::vector<uint8_t>{0xff, 0x80, 0x00, linear2alaw(1000), 0}));
  batch_ulaw2linear(decoded.data(), codes.data(), 3);
  // A negative count must leave the output as it is.
  batch_ulaw2linear(decoded.data(), codes.data(), -1);
  EXPECT_EQ(decoded, (std::vector<int16_t>{0, 32124, -32124, 0, 0}));
}

// The Recommendation lists the values that change when a code is converted to the other law and
// back. It numbers the mu-law values from 0 and the A-law values from 1.
TEST(Sound, G711ConvertsBetweenItsLawsAsRecommended) {
  EXPECT_EQ(ulaw2alaw(0xff), 0xd5);
  // Together with the line above, this shows a value that changes: mu-law value 0 becomes A-law
  // value 1 and comes back as mu-law value 1. That is why 0 is among the changed values below.
  EXPECT_EQ(alaw2ulaw(0xd5), 0xfe);
  // The numbers don't include the sign, so the positive and the negative code of a value share one
  // entry.
  std::set<int> changedMulaw, changedAlaw;
  for (int code = 0; code < 256; ++code) {
    const int mulaw = ~code & 127;
    const uint8_t mulawAgain = alaw2ulaw(ulaw2alaw(code));
    if (mulawAgain != code) changedMulaw.insert(mulaw);
    // Only the lowest bit may differ, so the sign stays and the value moves to a neighbour at
    // most.
    EXPECT_LE(mulawAgain ^ code, 1) << mulaw;

    const int alaw = ((code ^ 0x55) & 127) + 1;
    const uint8_t alawAgain = ulaw2alaw(alaw2ulaw(code));
    if (alawAgain != code) changedAlaw.insert(alaw);
    EXPECT_LE(alawAgain ^ code, 1) << alaw;

    // The conversion changes a sample by one step at most.
    const int sample = ulaw2linear(code);
    EXPECT_NEAR(alaw2linear(ulaw2alaw(code)), sample, 16 + std::abs(sample) / 16) << mulaw;
  }
  EXPECT_EQ(changedMulaw, (std::set{0, 2, 4, 6, 8, 10, 12, 14}));
  EXPECT_EQ(changedAlaw, (std::set{26, 28, 30, 32, 45, 47, 63, 80}));
}

TEST(Sound, DecodesAllCodecsTo8000SamplesPerSecond) {
  const struct {
    SoundCodec codec;
    int sampleRate;
    const char* codecName;
  } cases[] = {{SoundCodec::kAlaw, 8000, "G711A"},
               {SoundCodec::kMulaw, 8000, "G711U"},
               {SoundCodec::kAac, 8000, "AAC"},
               {SoundCodec::kAac, 16000, "AAC1"}};
  Device device;
  media::SoundDecoder decoder;  // used for all cases, because a device can change its codec
  for (const auto& [codec, sampleRate, codecName] : cases) {
    std::vector<int16_t> sound;
    for (const auto& packet :
         test_support::EncodeTone({.codec = codec, .sampleRate = sampleRate, .packets = 30})) {
      const auto samples =
          decoder.Decode(device.SendFrame(packet.data, FrameType::kSound, packet.ms, codecName));
      sound.insert(sound.end(), samples.begin(), samples.end());
    }
    // An AAC packet holds 1024 samples at its own rate. At 16,000 samples per second, 512 remain
    // after the conversion to 8000.
    const int samplesPerPacket = codec == SoundCodec::kAac ? 1024 * 8000 / sampleRate : 320;
    EXPECT_NEAR(sound.size(), 30 * samplesPerPacket, samplesPerPacket) << codecName << sampleRate;
    // The first 3000 samples, or 375 ms, are not included in the measurement.
    EXPECT_GT(test_support::ToneShare(sound.data() + 3000, sound.size() - 3000, 8000, 440), 0.98)
        << codecName << sampleRate;
  }
  // Damaged packets must give no sound, and three of them in a row may write only one line to the
  // log.
  const std::vector<uint8_t> damaged(200, 0x5a);
  testing::internal::CaptureStderr();
  for (int i = 0; i < 3; ++i)
    EXPECT_TRUE(decoder.Decode(device.SendFrame(damaged, FrameType::kSound, 0, "AAC")).empty());
  const std::string log = testing::internal::GetCapturedStderr();
  EXPECT_EQ(std::ranges::count(log, '\n'), 1) << log;
}

// Makes OpenAL write the sound to a file instead of playing it. OpenAL reads its settings only
// once, so this must happen before the first test.
class Loudspeaker : public testing::Environment {
 public:
  void SetUp() override {
    // The tests rely on this format when they count samples: 48,000 per second, one channel, 16
    // bits. Dithering would add noise and break up the runs of equal samples by which packets are
    // recognised.
    std::ofstream(settingsPath_) << "[general]\nfrequency=48000\nchannels=mono\nsample-type=int16\n"
                                 << "dither=false\n[wave]\nfile=" << soundPath_ << "\n";
    setenv("ALSOFT_CONF", settingsPath_.c_str(), 1);
    setenv("ALSOFT_DRIVERS", "wave", 1);
  }
  void TearDown() override {
    // The output has to be closed first, as it may still be writing to the file that is removed
    // below.
    KE_OpenAL::SharedInstance().clearOpenAL();
    std::filesystem::remove(settingsPath_);
    std::filesystem::remove(soundPath_);
  }
  const std::string& soundPath() const { return soundPath_; }

 private:
  const std::string soundPath_ = testing::TempDir() + "heard" + std::to_string(getpid()) + ".wav";
  // Is built from soundPath_, so it must be declared after it.
  const std::string settingsPath_ = soundPath_ + ".conf";
};
// This runs before main, so the environment is registered before the first test starts. GoogleTest
// owns the object and deletes it.
auto* const loudspeaker =
    static_cast<Loudspeaker*>(testing::AddGlobalTestEnvironment(new Loudspeaker));

TEST(Sound, EveryPacketIsPlayedOnceEvenAfterAGap) {
  KE_OpenAL::SharedInstance().clearOpenAL();  // the following sound is written to a new file
  // Each packet has its own sound level, except for the short packets at the end.
  const auto play = [](int level, size_t samples) {
    // 1600 samples last 200 ms and become 9600 samples in the output, as it has six times the
    // rate.
    KE_OpenAL::SharedInstance().openAudio(std::vector<int16_t>(samples, level * 1000));
  };
  // The file also grows during silence. Five packets of 200 ms last one second, so they are over
  // when another 1.5 s have been written.
  const auto waitForSilence = [&] {
    const auto size = [&] { return std::filesystem::file_size(loudspeaker->soundPath()); };
    const uintmax_t before = size();
    while (size() < before + 72'000 * 2) std::this_thread::sleep_for(10ms);  // 1.5 s
  };
  for (int level = 1; level <= 5; ++level) play(level, 1600);
  waitForSilence();
  for (int level = 6; level <= 10; ++level) play(level, 1600);
  waitForSilence();
  // Each of these packets lasts only 20 ms, or 960 output samples, which is too short for the
  // search for long runs. They share one level, and their samples are counted together.
  for (int i = 0; i < 15; ++i) play(11, 160);
  waitForSilence();
  KE_OpenAL::SharedInstance().clearOpenAL();

  std::vector<int> levels;
  int runLength = 0;
  int previous = 0;
  int burstSamples = 0;
  for (const int16_t sample : ToSamples(ReadFile(loudspeaker->soundPath()).substr(44))) {
    runLength = sample == previous ? runLength + 1 : 1;
    previous = sample;
    if (sample == 11'000) {
      ++burstSamples;
    } else if (runLength == 9'000 && sample != 0) {
      levels.push_back(std::lround(sample / 1000.));
    }
  }
  EXPECT_EQ(levels, (std::vector{1, 2, 3, 4, 5, 6, 7, 8, 9, 10}));
  // If two packets were lost, at most 12,480 samples would be left.
  EXPECT_GT(burstSamples, 13'000);  // 14,400 samples were played
}

// Plays a device's recording. Its sound consists of two constant levels, kLow and kHigh, which can
// be recognised in the output.
class PlayedRecording {
 public:
  // In the A-law, these two codes are decoded as -32256 and 32256, far from silence and from each
  // other.
  static constexpr char kLow = '\x2a';
  static constexpr char kHigh = '\xaa';

  // Starts to play. "appendFrames" appends the frames to the recording.
  explicit PlayedRecording(
      const std::function<void(test_support::DeviceRecording&)>& appendFrames) {
    KE_OpenAL::SharedInstance().clearOpenAL();  // the following sound is written to a new file
    // Removes what an earlier test has played, which CountPlayedSamples would otherwise count as
    // well. The output must be closed before this.
    std::filesystem::remove(loudspeaker->soundPath());
    test_support::DeviceRecording recording;
    // Drops the frames that a new DeviceRecording comes with, so that the file holds only those of
    // the test.
    recording.bytes.clear();
    recording.keyFrameOffsets.clear();
    appendFrames(recording);
    recording.keyFrameCount = recording.keyFrameOffsets.size();
    const std::string path = loudspeaker->soundPath() + ".rec";
    std::ofstream(path, std::ios::binary) << recording.FileContents();
    // The player's threads report here when they end. The counter is atomic because they can do so
    // at the same time.
    const auto onThreadDone = [](int, int, int, void* endedThreads) {
      ++*static_cast<std::atomic<int>*>(endedThreads);
    };
    player_ =
        Player_OpenFileWithPath(path.c_str(), {onThreadDone, nullptr, nullptr}, &endedThreads_);
    std::filesystem::remove(path);
    EXPECT_EQ(Player_StartPlaying(player_), 0);
  }
  ~PlayedRecording() {
    // The threads write to endedThreads_, so this object has to exist until all three have
    // reported their end.
    Player_ClosePlayer(player_);
    while (endedThreads_ < 3) std::this_thread::sleep_for(1ms);
  }

  long player() const { return player_; }
  // Returns how many samples of this level have been played. The output has 48,000 samples per
  // second.
  static int CountPlayedSamples(char sound) {
    // The header of the file is read as samples too, but its few bytes don't matter among
    // thousands of samples.
    const std::vector<int16_t> samples = ToSamples(ReadFile(loudspeaker->soundPath()));
    return static_cast<int>(std::ranges::count_if(samples, [&](int16_t sample) {
      return sound == kLow ? sample < -10'000 : sample > 10'000;
    }));
  }
  // Gives up after about a minute, so a player that stays silent fails the test instead of
  // blocking it.
  static bool WaitUntilPlayed(char sound, int samples) {
    for (int i = 0; i < 600 && CountPlayedSamples(sound) < samples; ++i)
      std::this_thread::sleep_for(100ms);
    return CountPlayedSamples(sound) >= samples;
  }

 private:
  std::atomic<int> endedThreads_ = 0;
  long player_ = 0;
};

TEST(Sound, PlaysRecordingsWithoutPictures) {
  // Frame numbers count steps of 10 ms, and 80 bytes are 10 ms of sound. The 200 frames last 2 s,
  // which gives 96,000 output samples.
  const PlayedRecording recording([](test_support::DeviceRecording& file) {
    for (int i = 0; i < 200; ++i)
      file.AppendFrame(8, i, false, std::string(80, PlayedRecording::kLow));
  });
  EXPECT_TRUE(recording.WaitUntilPlayed(PlayedRecording::kLow, 80'000));  // of 96,000 samples
}

TEST(Sound, PausingARecordingStopsItsSoundAtOnce) {
  const PlayedRecording recording([](test_support::DeviceRecording& file) {
    for (int i = 0; i < 5; ++i)  // all packets are queued at the same time
      file.AppendFrame(8, i, false, std::string(16'000, PlayedRecording::kLow));
  });
  EXPECT_TRUE(recording.WaitUntilPlayed(PlayedRecording::kLow, 10'000));
  Player_setPause(recording.player(), 1);
  const int before = recording.CountPlayedSamples(PlayedRecording::kLow);
  std::this_thread::sleep_for(1s);
  // Without the pause, this second would add about 48,000 samples. The 10,000 allow for some 200
  // ms that were already on their way.
  EXPECT_LT(recording.CountPlayedSamples(PlayedRecording::kLow), before + 10'000);
}

// The player has already read the sound of later pictures. After a seek it must not play this
// sound.
TEST(Sound, PlaysTheSoundOfTheNewPositionAfterASeek) {
  const PlayedRecording recording([](test_support::DeviceRecording& file) {
    constexpr int kStep = 4;  // 40 ms
    int number = 0;
    for (const auto& unit : test_support::EncodeVideo(test_support::PaintTestPicture,
                                                      {.frames = 150, .keyFrameDistance = 25})) {
      // The offset must be noted before the frame is appended, while the size of the recording is
      // still the frame's position.
      if (unit.key) file.keyFrameOffsets.push_back(file.bytes.size());
      file.AppendFrame(96, number, unit.key, {unit.data.begin(), unit.data.end()});
      // The first 25 pictures, or one second, have the low sound and the remaining five seconds
      // the high one.
      const char sound = number < 25 * kStep ? PlayedRecording::kLow : PlayedRecording::kHigh;
      file.AppendFrame(8, number, false, std::string(320, sound));
      number += kStep;
    }
  });
  // Half a second of the high sound shows that the low part is over before the seek.
  ASSERT_TRUE(recording.WaitUntilPlayed(PlayedRecording::kHigh, 24'000));
  const int before = recording.CountPlayedSamples(PlayedRecording::kLow);
  Player_SeekToTime(recording.player(), 0);
  // The low part gives about 48,000 samples each time it is played, so 30,000 more can only come
  // from playing it again.
  EXPECT_TRUE(recording.WaitUntilPlayed(PlayedRecording::kLow, before + 30'000));
}

TEST(Sound, PlaysAgainOnceTheSoundDeviceIsBack) {
  KE_OpenAL::SharedInstance().clearOpenAL();
  const std::string& soundPath = loudspeaker->soundPath();
  const auto play = [] { KE_OpenAL::SharedInstance().openAudio(std::vector<int16_t>(320, 1000)); };
  std::filesystem::remove(soundPath);
  // On Linux, /dev/full can be opened, but each write to it fails as if the disk were full.
  std::filesystem::create_symlink("/dev/full", soundPath);  // the sound device fails while it plays
  play();
  std::filesystem::remove(soundPath);

  const auto isPlayed = [&] {
    // 10,000 bytes are about 100 ms of sound, so a file with only a header doesn't count.
    return std::filesystem::exists(soundPath) && std::filesystem::file_size(soundPath) > 10'000;
  };
  // The sound is sent again and again for up to a minute, since the device need not be back at the
  // first attempt.
  for (int i = 0; i < 6000 && !isPlayed(); ++i) {
    play();
    std::this_thread::sleep_for(10ms);
  }
  EXPECT_TRUE(isPlayed());
}

// Players may still be running while the process ends.
TEST(Sound, OpensNoDeviceWhileTheProcessEnds) {
  // With this style the child process starts the program anew, so it has its own process ID and
  // its own output file.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto shutDownAndPlay = [] {
    KE_OpenAL::SharedInstance().ShutDown();
    KE_OpenAL::SharedInstance().clearQueue();
    KE_OpenAL::SharedInstance().openAudio(std::vector<int16_t>(320, 1000));
    // OpenAL creates the file when it opens the device, so its existence tells whether that
    // happened. This must be checked before TearDown removes the file.
    const bool isOpen = std::filesystem::exists(loudspeaker->soundPath());
    // _exit ends the process without GoogleTest's own cleanup, so the files are removed here.
    loudspeaker->TearDown();
    _exit(isOpen ? 1 : 0);
  };
  EXPECT_EXIT(shutDownAndPlay(), testing::ExitedWithCode(0), "");
}

}  // namespace
