/*
 * Tests Recorder end to end: encoded test pictures and tones pass through a Device, whose
 * SendFrame makes the frames that WriteIfRecording takes between StartRecording and StopRecording.
 * The resulting files are then read back with ffprobe and ffmpeg, and their frame counts, times
 * and tones are compared with what was sent. Finished files are converted in the background to a
 * single index, so helpers that need the final file poll for that first. A replaced fallocate and
 * a private small disk bring about storage failures. Most file names contain the process ID, which
 * keeps parallel test processes apart.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <filesystem>
#include <fstream>
#include <functional>
#include <sstream>
#include <thread>

#include "base/bytes.h"
#include "command_output.h"
#include "device.h"
#include "media/recording/disk_reservation.h"
#include "media/recording/merge_fragments.h"
#include "media/recording/recorder.h"
#include "test_support/remove_folder.h"

// If true, fallocate reports success without reserving any disk space, as on some disks.
static std::atomic<bool> pretendsToReserve = false;

// The linker prefers this definition to the one in the C library, so code linked into the test
// program calls it too. It must use the raw system call, because calling fallocate here would call
// itself. Like the library function, syscall returns -1 and sets errno on failure.
extern "C" int fallocate(int file, int mode, off_t begin, off_t size) {
  if (pretendsToReserve) return 0;
  return static_cast<int>(syscall(SYS_fallocate, file, mode, begin, size));
}

namespace {

using media::FrameType;
using media::Recorder;
using test_support::AccessUnit;
using test_support::SoundCodec;
using test_support::SoundPacket;
using test_support::VideoCodec;

// The pitch of the usual test tone. Tests that must find the moment at which the sound changes
// switch from 440 to 1000 Hz.
constexpr int kHertz = 440;

// Provides a path that no other test uses, and deletes the file at the end.
class TemporaryFile {
 public:
  // The name has spaces and a colon, so commands must quote it and put "file:" in front, or FFmpeg
  // would take the text before the colon for a protocol. Two objects with the same extension in
  // one process share a path, so a test that needs several files at once gives each its own
  // extension.
  explicit TemporaryFile(const std::string& extension)
      : path_(testing::TempDir() + "recording 12:30 " + std::to_string(getpid()) + extension) {}
  // Removing a path that no longer exists is not an error, so a test may rename or never create
  // the file. A symbolic link is removed itself, not its target.
  ~TemporaryFile() { std::filesystem::remove(path_); }
  const std::string& path() const { return path_; }

 private:
  const std::string path_;
};

// Returns whether a file has a single index instead of fragments. AVI files always do.
bool HasSingleIndex(const std::string& path) {
  // Walks through the top-level boxes of an MP4 or MOV file, each of which starts with a
  // big-endian size and a four-letter type, and stops at the first fragment ("moof"). An AVI file
  // starts with "RIFF", which read as a size is 1,380,533,830, so the next read lies beyond the
  // end of a test file and the result is true. A file that can't be opened gives true as well.
  std::ifstream file(path, std::ios::binary);
  std::array<uint8_t, 8> header;  // the size and type of the next part of the file
  while (file.read(reinterpret_cast<char*>(header.data()), header.size())) {
    if (std::equal(header.begin() + 4, header.end(), "moof")) return false;
    // The size includes the eight bytes already read. A box of 32 bytes, for example, needs a jump
    // of 24 more to reach the next header.
    file.seekg(base::ReadBigEndian32(header.data()) - header.size(), std::ios::cur);
  }
  return true;
}

// Waits until a finished recording has been converted to a file with a single index. Returns its
// path.
std::string WaitUntilMerged(const std::string& path) {
  // The limit keeps a conversion that never finishes from blocking the tests. The path is returned
  // even then, so the failure shows in the caller's checks of the file.
  const auto deadline = base::Clock::now() + std::chrono::minutes(1);
  while (!HasSingleIndex(path) && base::Clock::now() < deadline)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  return path;
}

// What ffprobe found out about one stream. The zeros stay in place if it printed nothing usable,
// so comparisons with the expected count fail instead of reading stale values.
struct Track {
  int frames = 0;
  double seconds = 0;
};

// Decodes a file's video ("v") or sound ("a") with ffprobe. Returns an empty Track if ffprobe
// reports an error.
Track Probe(const std::string& path, const std::string& kind) {
  // Counts frames by decoding them, not by trusting the file's index. Error messages go to the
  // same output, where they keep the text from starting with the expected numbers. The file is
  // read as it is: callers that need the converted one call WaitUntilMerged first.
  const std::string output = GetCommandOutput(
      "ffprobe -v error -count_frames -select_streams " + kind +
      " -show_entries stream=duration,nb_read_frames -of csv=p=0 'file:" + path + "' 2>&1");
  Track track;
  // ffprobe prints the duration before the frame count, as in "10.000000,250". A result other than
  // 2 means that one of them couldn't be read, and "N/A,250" then still yields the count.
  if (std::sscanf(output.c_str(), "%lf,%d", &track.seconds, &track.frames) != 2)
    std::sscanf(output.c_str(), "N/A,%d", &track.frames);  // the file doesn't state its duration
  return track;
}

// Returns the times of a file's pictures in milliseconds.
std::vector<int> PictureTimes(const std::string& path) {
  // Lists decoding times in the order of the packets in the file, after the conversion has
  // finished.
  std::istringstream output(GetCommandOutput(
      "ffprobe -v error -select_streams v -show_entries packet=dts_time -of csv=p=0 'file:" +
      WaitUntilMerged(path) + "'"));
  std::vector<int> times;
  // Rounds, because a product such as 0.066 * 1000 can lie slightly beside the whole number and
  // would lose a millisecond if it were cut off.
  for (std::string line; std::getline(output, line);)
    times.push_back(std::lround(std::atof(line.c_str()) * 1000));
  return times;
}

// Decodes to mono samples of 16 bits at 8000 Hz whatever the codec and rate of the file, so a
// sample's index divided by 8000 is its time in the decoded sound. The filter goes between input
// and output, where ffmpeg expects output options.
std::vector<int16_t> DecodeSound(const std::string& path, const std::string& filter = "") {
  const std::string bytes = GetCommandOutput("ffmpeg -v error -i 'file:" + WaitUntilMerged(path) +
                                             "' " + filter + " -f s16le -ar 8000 -ac 1 -");
  // Two bytes make one sample, and a single byte left at the end is dropped. Copying the bytes
  // unchanged relies on a little-endian processor, because s16le has the low byte first.
  std::vector<int16_t> samples(bytes.size() / 2);
  std::memcpy(samples.data(), bytes.data(), samples.size() * 2);
  return samples;
}

// Adds a header that states the length of the sound, as some devices do.
std::vector<uint8_t> AddSoundHeader(const std::vector<uint8_t>& sound) {
  // The header has 36 bytes, all zero except for the length in bytes 4 and 5, low byte first. A
  // packet of 320 bytes gives 0x40 and 0x01. Lengths above 65,535 don't fit into the two bytes.
  std::vector<uint8_t> packet(36);
  packet[4] = sound.size() & 0xff;
  packet[5] = sound.size() >> 8;
  packet.insert(packet.end(), sound.begin(), sound.end());
  return packet;
}

// The parameters of one run of a parameterized test: the kind of file and what the device sends.
// The extension includes its dot, and its case matters to the test. The name of the sound codec is
// the text that is passed to SendFrame, while soundCodec selects the encoder.
struct Stream {
  const char* extension;
  VideoCodec videoCodec;
  SoundCodec soundCodec;
  int sampleRate;
  const char* soundCodecName;
};

// GoogleTest finds this function because it is in the same namespace as Stream, and uses it to
// describe the parameter of a failed test. Without it, the raw bytes of the struct would be
// printed.
void PrintTo(const Stream& stream, std::ostream* out) {
  *out << (stream.videoCodec == VideoCodec::kHevc ? "HEVC" : "H.264") << " and "
       << stream.soundCodecName << " at " << stream.sampleRate << " in " << stream.extension;
}

// Carries the Stream parameter and needs no setup of its own.
class Recorded : public testing::TestWithParam<Stream> {};

TEST_P(Recorded, FileHasThePicturesSoundAndLengthOfTheStream) {
  const Stream& stream = GetParam();
  // The spelling differs on purpose of coverage from the "H265" that other tests send, so both
  // forms have to be recognized as HEVC.
  const char* const videoCodecName = stream.videoCodec == VideoCodec::kHevc ? "h265" : "H264";
  const std::vector<AccessUnit> units = test_support::EncodeVideo(
      test_support::PaintTestPicture, {.codec = stream.videoCodec, .frames = 250});
  // An AAC packet holds 1024 samples. For the other codecs, 320 samples at 8000 Hz last 40 ms, as
  // long as one picture. Ten seconds are therefore 10 * 8000 / 320 = 250 packets, or 10 * 16000 /
  // 1024 = 156 of AAC.
  const int samplesPerPacket = stream.soundCodec == SoundCodec::kAac ? 1024 : 320;
  const std::vector<SoundPacket> tone =
      test_support::EncodeTone({.codec = stream.soundCodec,
                                .hertz = kHertz,
                                .sampleRate = stream.sampleRate,
                                .packets = 10 * stream.sampleRate / samplesPerPacket,
                                .samplesPerPacket = samplesPerPacket});

  // Declared before the recorder, so that the file is deleted after the recorder has been
  // destroyed.
  TemporaryFile file(stream.extension);
  Device device;
  Recorder recorder(device.reader());
  auto packet = tone.begin();
  for (const AccessUnit& unit : units) {
    // Start the recording after 400 ms. Its file must still begin with the first frame, because
    // that is the newest key frame at this time.
    if (unit.ms == 400) recorder.StartRecording(file.path());
    // Frames are handed over from the very first one, although the recorder isn't recording yet.
    recorder.WriteIfRecording(device.SendFrame(unit, videoCodecName));
    // Sends the sound that is due up to the time of this picture, so both kinds of frames arrive
    // interleaved by time, as from a live device.
    for (; packet != tone.end() && packet->ms <= unit.ms; ++packet)
      recorder.WriteIfRecording(device.SendFrame(AddSoundHeader(packet->data), FrameType::kSound,
                                                 packet->ms, stream.soundCodecName));
  }
  const std::optional<uint64_t> size = recorder.StopRecording();
  // Stops the test here if nothing was recorded, because the next line dereferences the size.
  ASSERT_TRUE(size);
  // The size is reported before the conversion, which rewrites the index, so it may differ from
  // the final size by up to 5 percent. The wait in this line also ensures that the probes below
  // read the converted file.
  EXPECT_NEAR(*size, std::filesystem::file_size(WaitUntilMerged(file.path())), *size / 20);
  EXPECT_FALSE(recorder.IsRecording());

  const Track pictures = Probe(file.path(), "v");
  // All 250 frames are expected although recording started at 400 ms, so the ten frames before
  // that time must be in the file too.
  EXPECT_EQ(pictures.frames, 250);
  EXPECT_NEAR(pictures.seconds, 10, 0.2);
  EXPECT_NEAR(Probe(file.path(), "a").seconds, 10, 0.3);
  if (stream.videoCodec == VideoCodec::kHevc) {  // QuickTime plays HEVC only with this tag
    EXPECT_EQ(
        GetCommandOutput("ffprobe -v error -select_streams v -show_entries stream=codec_tag_string "
                         "-of csv=p=0 'file:" +
                         file.path() + "'"),
        "hvc1\n");
  }
  const std::vector<int16_t> samples = DecodeSound(file.path());
  // Ten seconds at 8000 Hz are 80,000 samples, give or take 0.3 seconds. This has to be an ASSERT,
  // because the next line reads up to sample 76,000 and so needs the lower limit of 77,600.
  ASSERT_NEAR(samples.size(), 80'000, 2'400);
  // Measures nine seconds from 0.5 seconds on, which leaves out the edges, where an encoder's
  // delay or padding would weaken the tone.
  EXPECT_GT(test_support::ToneShare(samples.data() + 4'000, 72'000, 8000, kHertz), 0.98);
}

// HEVC is paired only with MP4, because AVI can't hold it. The extension in capitals checks that
// the kind of file is recognized regardless of case.
INSTANTIATE_TEST_SUITE_P(
    Recorder, Recorded,
    testing::Values(Stream{".mov", VideoCodec::kH264, SoundCodec::kAlaw, 8000, "G711A"},
                    Stream{".avi", VideoCodec::kH264, SoundCodec::kMulaw, 8000, "G711U"},
                    Stream{".mp4", VideoCodec::kHevc, SoundCodec::kAac, 16000, "AAC"},
                    Stream{".AVI", VideoCodec::kH264, SoundCodec::kAac, 8000, "AAC"}));

// Steps of the device clock that look plausible are kept, and the others are replaced by 66 ms, so
// that the times in the file rise strictly and begin at 0.
TEST(Recorder, PictureTimesIncreaseEvenIfTheDeviceClockDoesNot) {
  const std::vector<AccessUnit> units =
      test_support::EncodeVideo(test_support::PaintTestPicture, {.frames = 9});
  // In "goes back and jumps", the step from 9040 to 100 is negative, so 40 is followed by 40 + 66
  // = 106. The next two steps of 40 ms are kept, giving 146 and 186. The jump from 180 to 90180
  // again counts as 66, giving 252. In "one picture a second", just the first step is replaced,
  // and the later steps of 1000 ms are kept.
  const struct {
    const char* name;
    // Needs one entry for each of the nine encoded frames, because the loop below uses the same
    // index for both.
    std::vector<uint64_t> deviceTimes;
    std::vector<int> expected;
  } cases[] = {
      {"uneven steps",
       {5000, 5040, 5100, 5110, 5160, 5200, 5240, 5280, 5320},
       {0, 40, 100, 110, 160, 200, 240, 280, 320}},
      {"stands still", {0, 0, 0, 0, 0, 0, 0, 0, 0}, {0, 66, 132, 198, 264, 330, 396, 462, 528}},
      {"goes back and jumps",
       {9000, 9040, 100, 140, 180, 90180, 90220, 90260, 90300},
       {0, 40, 106, 146, 186, 252, 292, 332, 372}},
      {"jumps at once",
       {5000, 99000, 99040, 99080, 99120, 99160, 99200, 99240, 99280},
       {0, 66, 106, 146, 186, 226, 266, 306, 346}},
      {"counts microseconds",
       {0, 40000, 80000, 120000, 160000, 200000, 240000, 280000, 320000},
       {0, 66, 132, 198, 264, 330, 396, 462, 528}},
      {"one picture a second",
       {0, 1000, 2000, 3000, 4000, 5000, 6000, 7000, 8000},
       {0, 66, 1066, 2066, 3066, 4066, 5066, 6066, 7066}},
  };
  for (const auto& [name, deviceTimes, expected] : cases) {
    TemporaryFile file(".mov");
    Device device;
    Recorder recorder(device.reader());
    recorder.StartRecording(file.path());
    for (size_t i = 0; i < units.size(); ++i) {
      // Works on a copy, because the encoded frames are used again with other times in the next
      // case.
      AccessUnit unit = units[i];
      unit.ms = deviceTimes[i];
      recorder.WriteIfRecording(device.SendFrame(unit, "H264"));
    }
    recorder.StopRecording();
    EXPECT_EQ(PictureTimes(file.path()), expected) << name;
  }
}

// With B-frames, pictures are sent in another order than they are shown. The test therefore
// compares presentation times, not the decoding times that PictureTimes reads.
TEST(Recorder, VideoWithBFramesKeepsItsTimes) {
  for (const auto& [codec, framesPerSecond] :
       {std::pair(VideoCodec::kH264, 25), {VideoCodec::kHevc, 25}, {VideoCodec::kH264, 5}}) {
    TemporaryFile file(".mov");
    Device device;
    Recorder recorder(device.reader());
    recorder.StartRecording(file.path());
    for (const AccessUnit& unit : test_support::EncodeVideo(
             test_support::PaintTestPicture,
             {.codec = codec, .framesPerSecond = framesPerSecond, .bFrames = 2}))
      recorder.WriteIfRecording(
          device.SendFrame(unit, codec == VideoCodec::kHevc ? "H265" : "H264"));
    recorder.StopRecording();
    std::istringstream shown(
        GetCommandOutput("ffprobe -v error -select_streams v -show_entries frame=pts_time -of "
                         "default=nokey=1:noprint_wrappers=1 'file:" +
                         WaitUntilMerged(file.path()) + "'"));
    int pictures = 0;
    // The frames come out in the order in which they are shown, so picture n must be at n /
    // framesPerSecond: at 5 pictures per second, 0, 0.2, 0.4 and so on. Reading stops at the first
    // text that isn't a number, and the count below then reveals missing pictures.
    for (double second; shown >> second; ++pictures)
      EXPECT_NEAR(second, double(pictures) / framesPerSecond, 0.001);
    EXPECT_EQ(pictures, 50);
  }
}

// A recording starts with the newest key frame already sent, so the three early frames would
// normally be part of it. As the stream restarts before the first frame is written, the file must
// have 12 pictures, not 15.
TEST(Recorder, ContainsOnlyTheStreamThatFollowsAReset) {
  const std::vector<AccessUnit> units =
      test_support::EncodeVideo(test_support::PaintTestPicture, {.frames = 12});
  TemporaryFile file(".mov");
  Device device;
  Recorder recorder(device.reader());
  for (size_t i = 0; i < 3; ++i) recorder.WriteIfRecording(device.SendFrame(units[i], "H264"));
  recorder.StartRecording(file.path());
  device.StartNewStream();
  for (const AccessUnit& unit : units) recorder.WriteIfRecording(device.SendFrame(unit, "H264"));
  recorder.StopRecording();
  EXPECT_EQ(PictureTimes(file.path()).size(), 12);
}

TEST(Recorder, FilesAreCompleteAfterAnyNumberOfFrames) {
  const std::vector<AccessUnit> units = test_support::EncodeVideo(
      test_support::PaintTestPicture, {.frames = 50, .keyFrameDistance = 10});
  const std::vector<SoundPacket> tone = test_support::EncodeTone({.packets = 50});
  Device device;
  Recorder recorder(device.reader());
  // With a key frame every ten frames, 9 and 10 end one frame before the first group is complete
  // and exactly at its end. With 1 and 2, the recording stops almost as soon as it has begun.
  for (const size_t frames : {1, 2, 9, 10, 49}) {
    for (const char* const extension : {".avi", ".mov"}) {
      TemporaryFile file(extension);
      recorder.StartRecording(file.path());
      // Comes after StartRecording, so that the file doesn't begin with a key frame left over from
      // the previous round.
      device.StartNewStream();
      for (size_t i = 0; i < frames; ++i) {
        recorder.WriteIfRecording(device.SendFrame(units[i], "H264"));
        recorder.WriteIfRecording(
            device.SendFrame(tone[i].data, FrameType::kSound, tone[i].ms, "G711A"));
      }
      // An empty optional compares as less than 0, so this check fails as well if nothing was
      // recorded.
      EXPECT_GT(recorder.StopRecording(), 0);
      // Doesn't wait for the conversion, so the count must be right whether the file still has
      // fragments or already a single index.
      EXPECT_EQ(Probe(file.path(), "v").frames, frames) << extension;
    }
  }
}

// The process can be killed by the user, or by a crash of the computer.
TEST(Recorder, OnlyTheLastSecondsAreLostWhenTheProcessIsKilled) {
  constexpr int kFrames = 500;
  // At 25 pictures per second, the limits stand for two, three and six seconds. A key frame
  // distance of 1000 exceeds the 500 frames, so "few.mov" has no key frame after its first and its
  // data must be saved without waiting for one.
  const struct {
    const char* name;
    int keyFrameDistance;
    bool hasSound;
    int maxLostFrames;  // how many frames may be lost
  } kStreams[] = {
      {"usual.mov", 25, true, 50}, {"mute.mov", 25, false, 75}, {"few.mov", 1000, true, 150}};
  // EXPECT_EXIT runs this test again in a child process, which is killed. Both processes must use
  // the same folder, so the child inherits its path.
  setenv("RECORDINGS", (testing::TempDir() + "killed" + std::to_string(getpid())).c_str(), 0);
  // The last argument of setenv is 0, which keeps an existing value. The child has another process
  // ID but so still uses its parent's folder.
  const std::filesystem::path folder = std::getenv("RECORDINGS");
  // Both processes run this line. An existing folder isn't an error.
  std::filesystem::create_directory(folder);
  const auto recordAndDie = [&] {
    const std::vector<SoundPacket> tone = test_support::EncodeTone({.packets = kFrames});
    // Adding to the end of a deque leaves its existing elements where they are, so each recorder
    // can go on using its device. Both deques live outside the loop, so the recorders still exist,
    // unstopped, when the process is killed.
    std::deque<Device> devices;
    std::deque<Recorder> recorders;
    for (const auto& [name, keyFrameDistance, hasSound, maxLostFrames] : kStreams) {
      const std::vector<AccessUnit> units =
          test_support::EncodeVideo(test_support::PaintTestPicture,
                                    {.frames = kFrames, .keyFrameDistance = keyFrameDistance});
      Device& device = devices.emplace_back();
      Recorder& recorder = recorders.emplace_back(device.reader());
      recorder.StartRecording(folder / name);
      for (size_t i = 0; i < kFrames; ++i) {
        recorder.WriteIfRecording(device.SendFrame(units[i], "H264"));
        if (!hasSound) continue;
        recorder.WriteIfRecording(
            device.SendFrame(tone[i].data, FrameType::kSound, tone[i].ms, "G711A"));
      }
    }
    // SIGKILL can't be caught, so no destructor runs and no buffer is flushed. What the parent
    // finds is just what had already been written.
    raise(SIGKILL);
  };
  // In this style the child starts the test program afresh instead of continuing a copy of a
  // process that may have several threads. Everything above therefore runs in both processes, and
  // everything after EXPECT_EXIT in the parent alone.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(recordAndDie(), testing::KilledBySignal(SIGKILL), "");
  for (const auto& [name, keyFrameDistance, hasSound, maxLostFrames] : kStreams) {
    const std::string path = folder / name;
    EXPECT_GE(Probe(path, "v").frames, kFrames - maxLostFrames) << name;
    if (hasSound) {
      // The packets sent have 320 samples, while the expected frames have 1024. For "usual.mov",
      // 450 packets must give at least 450 * 320 / 1024 = 140 frames.
      EXPECT_GE(Probe(path, "a").frames, (kFrames - maxLostFrames) * 320 / 1024) << name;
    }
  }
  test_support::RemoveFolder(folder);
  unsetenv("RECORDINGS");
}

// Users may move or overwrite a file as soon as the recording has stopped.
TEST(Recorder, KeepsFilesThatOtherProgramsHaveMovedOrChanged) {
  const std::vector<AccessUnit> units = test_support::EncodeVideo(
      test_support::PaintTestPicture, {.width = 1280, .height = 720, .frames = 100});
  const TemporaryFile file(".mov");
  const TemporaryFile moved(".moved");
  const TemporaryFile next(".mp4");
  Device device;
  Recorder recorder(device.reader());
  // Starts a new stream for each recording, so that each file begins with units[0] and has exactly
  // the given number of frames.
  const auto record = [&](const std::string& path, size_t frames) {
    recorder.StartRecording(path);
    device.StartNewStream();
    for (size_t i = 0; i < frames; ++i)
      recorder.WriteIfRecording(device.SendFrame(units[i], "H264"));
    recorder.StopRecording();
  };
  // Waits until all earlier recordings have been converted. They are converted one after another,
  // so this function makes another recording and waits for that one.
  const auto waitUntilAllAreMerged = [&] {
    // Writes to a path of its own, so that this extra recording can't disturb the file that is
    // being checked.
    record(next.path(), 10);
    WaitUntilMerged(next.path());
  };
  record(file.path(), 100);
  std::filesystem::rename(file.path(), moved.path());
  waitUntilAllAreMerged();
  // The conversion was queued under the old name. It must not bring that file back after the user
  // has moved it.
  EXPECT_FALSE(std::filesystem::exists(file.path()));
  EXPECT_EQ(Probe(moved.path(), "v").frames, 100);

  record(file.path(), 100);
  // The temporary stream is closed at the end of this statement, so the seven bytes of "another"
  // are in the file before the wait begins.
  std::ofstream(file.path()) << "another";
  waitUntilAllAreMerged();
  EXPECT_EQ(std::filesystem::file_size(file.path()), 7);

  record(file.path(), 100);
  // Replaces the file while the conversion of the first recording may still be queued for the same
  // path. The result must have the 20 frames of the second recording, not the 100 of the first.
  record(file.path(), 20);
  waitUntilAllAreMerged();
  EXPECT_EQ(Probe(file.path(), "v").frames, 20);
}

// A finished recording may have to wait until it is converted. Meanwhile, a page can start a new
// recording with the same path, which must not be replaced.
TEST(Recorder, KeepsANewerRecordingWithTheSameName) {
  const std::vector<AccessUnit> units =
      test_support::EncodeVideo(test_support::PaintTestPicture, {.keyFrameDistance = 10});
  const TemporaryFile file(".mov");
  const TemporaryFile next(".mp4");
  const TemporaryFile pipe(".pipe");  // blocks the conversion until the test writes to the pipe
  // Without the pipe nothing would hold up the queue and the test would prove nothing, so it stops
  // here on failure.
  ASSERT_EQ(mkfifo(pipe.path().c_str(), 0600), 0);
  media::MergeFragmentsInBackground(pipe.path());

  Device device;
  Recorder recorder(device.reader());
  // Begins a recording if "begin" is 0, and otherwise continues the current one. A call that
  // begins another recording also ends the running one, which then joins the queue for conversion
  // without a call of StopRecording.
  const auto record = [&](const std::string& path, size_t begin, size_t end) {
    if (begin == 0) {
      recorder.StartRecording(path);
      device.StartNewStream();
    }
    for (size_t i = begin; i < end; ++i)
      recorder.WriteIfRecording(device.SendFrame(units[i], "H264"));
  };
  // After these three calls, the queue has the pipe, the first recording and "next", while the
  // third recording is still being written to the path of the first.
  record(file.path(), 0, 20);
  record(next.path(), 0, 20);
  record(file.path(), 0, 25);
  // Write more than fits into the pipe.
  std::ofstream(pipe.path()) << std::string(100'000, ' ');
  // A Linux pipe holds 64 KiB by default, so the 100,000 bytes above could be written only once
  // the conversion had started to read.
  WaitUntilMerged(next.path());  // the first recording comes before this one in the queue
  // Adds frames 25 to 49 to the recording that was open all the time. If the conversion of the
  // first recording had replaced its file, the 50 frames expected below would not be there.
  record(file.path(), 25, 50);
  recorder.StopRecording();
  EXPECT_EQ(Probe(WaitUntilMerged(file.path()), "v").frames, 50);
}

TEST(Recorder, FilesArePlayableWhenTheDiskIsFull) {
  const std::vector<AccessUnit> units = test_support::EncodeVideo(
      test_support::PaintTestPicture, {.width = 1280, .height = 720, .frames = 300});
  const std::string disk = testing::TempDir() + "disk" + std::to_string(getpid());
  std::filesystem::create_directory(disk);
  bool hasDisk = false;
  int frames = 0;
  bool areComplete = true;
  std::vector<int> aviFrames;
  std::thread recording([&] {  // only this thread and its child processes can see the disk
    // Gives this thread its own view of the mounts, keeps changes in it from spreading to the rest
    // of the system, and then mounts a disk of 64 MiB in memory. Each step needs the one before
    // it, and the chain ends at the first that fails, for example for lack of privileges.
    hasDisk = unshare(CLONE_NEWNS) == 0 &&
              mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
              mount("disk", disk.c_str(), "tmpfs", 0, "size=64m") == 0;
    if (!hasDisk) return;
    Device device;
    Recorder recorder(device.reader());
    recorder.StartRecording(disk + "/a.mov");
    for (const AccessUnit& unit : units) {
      // 70,000,000 bytes are more than the whole disk of 67,108,864, so the disk is full
      // afterwards however much the recording has used. This happens after 100 frames, of which
      // more than 90 must be readable at the end.
      if (unit.ms == 4000) std::ofstream(disk + "/other") << std::string(70'000'000, 'x');
      recorder.WriteIfRecording(device.SendFrame(unit, "H264"));
    }
    // The results are stored in variables of the test and checked after join, which makes them
    // visible to the main thread.
    recorder.StopRecording();
    frames = Probe(disk + "/a.mov", "v").frames;

    // Eight recordings share the disk. They are AVI files of a slow stream, so their indexes have
    // many entries for each picture.
    std::filesystem::remove(disk + "/other");
    std::deque<Recorder> aviRecorders;
    const auto getAviPath = [&](size_t number) {
      return disk + "/" + std::to_string(number) + ".avi";
    };
    for (size_t i = 0; i < 8; ++i)
      aviRecorders.emplace_back(device.reader()).StartRecording(getAviPath(i));
    // Each frame is sent once and given to all eight recorders. With 9000 ms between pictures, the
    // 150 pictures cover 22.5 minutes.
    for (int i = 0; i < 150; ++i) {
      const AccessUnit& unit = units[i % units.size()];
      const FrameType type = unit.key ? FrameType::kKeyFrame : FrameType::kVideo;
      const MediaFrame frame = device.SendFrame(unit.data, type, i * 9000, "H264");
      for (Recorder& aviRecorder : aviRecorders) aviRecorder.WriteIfRecording(frame);
    }
    // Turns false as soon as one recorder had to leave out frames. The check below requires that,
    // because otherwise the disk wouldn't have been full and the frame counts would say nothing
    // about this situation.
    for (const Recorder& aviRecorder : aviRecorders)
      areComplete = areComplete && aviRecorder.HasRecordedAllFrames();
    for (Recorder& aviRecorder : aviRecorders) aviRecorder.StopRecording();
    for (size_t i = 0; i < aviRecorders.size(); ++i)
      aviFrames.push_back(Probe(getAviPath(i), "v").frames);
  });
  recording.join();
  // Outside the thread's namespace the folder has stayed empty, so a plain remove is enough. It
  // comes before the skip, so the folder is deleted in either case.
  std::filesystem::remove(disk);
  if (!hasDisk) GTEST_SKIP() << "needs a mount namespace";
  EXPECT_GT(frames, 90);
  EXPECT_FALSE(areComplete);
  EXPECT_THAT(aviFrames, testing::Each(testing::Gt(30)));
}

// Some network disks can't reserve space. The test uses /dev/null, for which reservations fail as
// well.
TEST(DiskReservation, ChecksTheSpaceForAllFilesIfTheDiskCannotReserveAny) {
  const uint64_t available = std::filesystem::space("/dev/null").available;
  for (const bool isPretended : {false, true}) {
    pretendsToReserve = isPretended;
    media::DiskReservation first("/dev/null");
    EXPECT_TRUE(first.EnsureSpaceToFinishFile(0, available / 2));
    // This temporary object is destroyed at the end of the statement and gives its share back.
    // Otherwise it would count in the next check.
    EXPECT_TRUE(media::DiskReservation("/dev/null").EnsureSpaceToFinishFile(0, available / 3));
    EXPECT_FALSE(media::DiskReservation("/dev/null").EnsureSpaceToFinishFile(0, available / 2 + 1));
  }
  // The flag affects fallocate in the whole process, so it has to be reset for the tests that
  // follow.
  pretendsToReserve = false;
}

TEST(Recorder, KeepsOtherFilesWhenItCannotCreateOne) {
  const std::vector<AccessUnit> units = test_support::EncodeVideo(
      test_support::PaintTestPicture, {.codec = VideoCodec::kHevc, .frames = 10});
  TemporaryFile older(".avi");
  std::ofstream(older.path()) << "older";

  Device device;
  Recorder recorder(device.reader());
  recorder.StartRecording(older.path());
  EXPECT_TRUE(recorder.IsRecording());
  // Without a frame there is nothing to write, so stopping returns no size and must leave the
  // existing file alone.
  EXPECT_EQ(recorder.StopRecording(), std::nullopt);  // stopped before the first frame

  recorder.StartRecording(older.path());  // AVI can't hold HEVC
  for (const AccessUnit& unit : units) recorder.WriteIfRecording(device.SendFrame(unit, "H265"));
  EXPECT_EQ(recorder.StopRecording(), std::nullopt);
  // Still the five bytes of "older": the file must not be emptied before it is certain that the
  // new recording can be written.
  EXPECT_EQ(std::filesystem::file_size(older.path()), 5);

  recorder.StartRecording("/no such folder/x.mov");
  for (const AccessUnit& unit : units) recorder.WriteIfRecording(device.SendFrame(unit, "H265"));
  EXPECT_EQ(recorder.StopRecording(), std::nullopt);

  const TemporaryFile link(".mov");
  // /dev/full can be opened, but writing to it fails as on a full disk. This reaches the case
  // where creating the file succeeds and the first write doesn't. The recorder must then not
  // delete or replace the link.
  std::filesystem::create_symlink("/dev/full", link.path());
  recorder.StartRecording(link.path());
  for (const AccessUnit& unit : units) recorder.WriteIfRecording(device.SendFrame(unit, "H265"));
  EXPECT_EQ(recorder.StopRecording(), std::nullopt);
  EXPECT_TRUE(std::filesystem::is_symlink(link.path()));
}

TEST(Recorder, BeginsOnceItsFolderExists) {
  const std::vector<AccessUnit> units =
      test_support::EncodeVideo(test_support::PaintTestPicture, {.frames = 20});
  const std::filesystem::path folder = testing::TempDir() + "late" + std::to_string(getpid());
  const std::string path = folder / "a.mov";
  Device device;
  Recorder recorder(device.reader());
  recorder.StartRecording(path);
  // These frames arrive while the file can't be created yet. The recorder has to keep them and try
  // again with later frames.
  for (const AccessUnit& unit : units) recorder.WriteIfRecording(device.SendFrame(unit, "H264"));
  std::filesystem::create_directory(folder);
  const auto deadline = base::Clock::now() + std::chrono::minutes(1);
  // Counts the frames sent so far and also gives the next time: 40 * 20 = 800 ms follows the 760
  // ms of the last unit.
  size_t frames = 20;
  // Keeps sending at the pace of a live stream until the file appears, for a minute at most. These
  // frames aren't key frames, so the file can begin only with the kept ones.
  for (; !std::filesystem::exists(path) && base::Clock::now() < deadline; ++frames) {
    std::this_thread::sleep_for(std::chrono::milliseconds(40));
    recorder.WriteIfRecording(
        device.SendFrame(units[1].data, FrameType::kVideo, 40 * frames, "H264"));
  }
  recorder.StopRecording();
  EXPECT_EQ(PictureTimes(path).size(), frames)
      << "the frames from before the folder existed are missing";
  test_support::RemoveFolder(folder);
}

// The recorder waits for sound during the first few frames. The file must still begin with the
// first key frame, even if more key frames arrive meanwhile.
TEST(Recorder, RecordsVideoWithoutSoundFromItsFirstKeyFrame) {
  // With a distance of 1 each frame is a key frame, with 5 several arrive in the file's first
  // second, and with 30 the first of the 20 frames is the only one.
  for (const int distance : {1, 5, 30}) {
    const std::vector<AccessUnit> units = test_support::EncodeVideo(
        test_support::PaintTestPicture, {.frames = 20, .keyFrameDistance = distance});
    TemporaryFile file(".mov");
    Device device;
    Recorder recorder(device.reader());
    recorder.StartRecording(file.path());
    for (const AccessUnit& unit : units) recorder.WriteIfRecording(device.SendFrame(unit, "H264"));
    EXPECT_GT(recorder.StopRecording(), 0) << distance;
    EXPECT_EQ(Probe(file.path(), "v").frames, 20) << distance;
  }
}

// Each recording gets its own message, but its repeated failures don't. The second recording stays
// open after the unreadable frames and must still begin when the H.264 frames arrive.
TEST(Recorder, LogsOnceWhyItCannotBegin) {
  const std::vector<AccessUnit> units =
      test_support::EncodeVideo(test_support::PaintTestPicture, {.frames = 8});
  const std::vector<uint8_t> unreadable(500, 0x55);
  TemporaryFile file(".mov");
  Device device;
  Recorder recorder(device.reader());
  for (int recording = 0; recording < 2; ++recording) {
    recorder.StartRecording(file.path());
    // Starts after StartRecording, so just the messages caused by the frames are counted. The
    // capture has to be ended before the next round begins another.
    testing::internal::CaptureStderr();
    for (int i = 0; i < 20; ++i)
      recorder.WriteIfRecording(
          device.SendFrame(unreadable, FrameType::kKeyFrame, 40 * i, "MJPEG"));
    const std::string log = testing::internal::GetCapturedStderr();
    EXPECT_NE(log.find(file.path()), log.npos);
    EXPECT_EQ(std::ranges::count(log, '\n'), 1) << log;
  }
  for (const AccessUnit& unit : units) recorder.WriteIfRecording(device.SendFrame(unit, "H264"));
  EXPECT_GT(recorder.StopRecording(), 0);
}

// --- Sound stays in sync with the pictures -----------------------------------------------------

// The sound of a file as a player would play it, with silence where the file has no sound.
class PlayedSound {
 public:
  // "async=1" fills gaps between time stamps with silence, and "first_pts=0" does the same before
  // a late beginning. A sample's index divided by 8000 is therefore its time in the file.
  explicit PlayedSound(const std::string& path)
      : samples_(DecodeSound(path, "-af aresample=8000:async=1:first_pts=0")) {}

  double Seconds() const { return samples_.size() / 8000.; }
  // Returns how much of the sound between two times, in seconds, is a tone of this frequency: 0 to
  // 1.
  double ToneShare(int hertz, double from, double to) const {
    const std::span<const int16_t> part = Part(from, to);
    return test_support::ToneShare(part.data(), part.size(), 8000, hertz);
  }
  // Allows small noise from the codecs: 400 is about 1.2 percent of the largest sample value. A
  // part beyond the end of the sound has no samples and counts as silent, so tests also check the
  // length.
  bool IsSilent(double from, double to) const {
    return std::ranges::all_of(Part(from, to), [](int sample) { return std::abs(sample) < 400; });
  }

 private:
  // Limits the range to the samples that exist, the end first, so that the beginning can't lie
  // behind it. For five seconds of sound, from 4 to 6 gives samples 32,000 to 40,000.
  std::span<const int16_t> Part(double from, double to) const {
    const size_t end = std::min<size_t>(to * 8000, samples_.size());
    const size_t begin = std::min<size_t>(from * 8000, end);
    return {samples_.data() + begin, end - begin};
  }

  const std::vector<int16_t> samples_;
};

class RecordedSound : public testing::TestWithParam<Stream> {
 protected:
  // Records video of the given length, with a tone at all times for which "hasSoundAt" returns
  // true.
  PlayedSound Record(int seconds, const std::function<bool(int64_t ms)>& hasSoundAt) {
    const auto& [extension, videoCodec, soundCodec, sampleRate, soundCodecName] = GetParam();
    const int samplesPerPacket = soundCodec == SoundCodec::kAac ? 1024 : 320;
    const std::vector<SoundPacket> tone =
        test_support::EncodeTone({.codec = soundCodec,
                                  .hertz = kHertz,
                                  .sampleRate = sampleRate,
                                  .packets = seconds * sampleRate / samplesPerPacket,
                                  .samplesPerPacket = samplesPerPacket});
    TemporaryFile file(extension);
    Device device;
    Recorder recorder(device.reader());
    recorder.StartRecording(file.path());
    auto packet = tone.begin();
    for (AccessUnit& unit : test_support::EncodeVideo(
             test_support::PaintTestPicture, {.frames = 25 * seconds, .keyFrameDistance = 50})) {
      // The device clock starts at 5000, while "hasSoundAt" and the checks count from 0. Pictures
      // and sound are shifted by the same amount, so they still belong together.
      const int64_t ms = unit.ms;
      unit.ms += 5000;
      recorder.WriteIfRecording(device.SendFrame(unit, "H264"));
      // Packets without sound are skipped but still used up, so those after a pause keep their
      // original times.
      for (; packet != tone.end() && packet->ms <= ms; ++packet) {
        if (!hasSoundAt(packet->ms)) continue;
        recorder.WriteIfRecording(
            device.SendFrame(packet->data, FrameType::kSound, 5000 + packet->ms, soundCodecName));
      }
    }
    recorder.StopRecording();
    // The second picture must follow after 40 ms even if no sound has arrived, so missing sound
    // must not shift the pictures.
    EXPECT_EQ(PictureTimes(file.path())[1], 40);
    // The sound is decoded before the temporary file is deleted at the end of this function.
    return PlayedSound(file.path());
  }
};

TEST_P(RecordedSound, CanBeginLaterThanThePictures) {
  const PlayedSound sound = Record(5, [](int64_t ms) { return ms >= 1000; });
  EXPECT_NEAR(sound.Seconds(), 5, 0.3);
  EXPECT_TRUE(sound.IsSilent(0, 0.9));
  // The checks leave a margin around the change at one second, because a packet doesn't end
  // exactly there and AAC spreads a change over neighbouring samples.
  EXPECT_GT(sound.ToneShare(kHertz, 1.15, 4.8), 0.95);
}

// Has a pause of two seconds and one of seven. If the recorder joined the remaining sound, the
// file would have 6 seconds of it instead of 15, and the later tones would be at the wrong times.
TEST_P(RecordedSound, KeepsItsPauses) {
  const auto hasSoundAt = [](int64_t ms) {
    return ms < 2000 || (ms >= 4000 && ms < 6000) || ms >= 13'000;
  };
  const PlayedSound sound = Record(15, hasSoundAt);
  EXPECT_NEAR(sound.Seconds(), 15, 0.3);
  EXPECT_GT(sound.ToneShare(kHertz, 0.1, 1.9), 0.95);
  EXPECT_TRUE(sound.IsSilent(2.3, 3.9));
  EXPECT_GT(sound.ToneShare(kHertz, 4.2, 5.9), 0.95);
  EXPECT_TRUE(sound.IsSilent(6.3, 12.9));
  EXPECT_GT(sound.ToneShare(kHertz, 13.2, 14.8), 0.95);
}

// Drops one packet in ten, beginning with the first. Without gaps in their place, the sound would
// last 18 seconds instead of 20, far outside the tolerance.
TEST_P(RecordedSound, StaysInSyncWhenPacketsAreLost) {
  int packet = 0;
  EXPECT_NEAR(Record(20, [&](int64_t) { return packet++ % 10 != 0; }).Seconds(), 20, 0.5);
}

INSTANTIATE_TEST_SUITE_P(
    Recorder, RecordedSound,
    testing::Values(Stream{".mov", VideoCodec::kH264, SoundCodec::kAlaw, 8000, "G711A"},
                    Stream{".avi", VideoCodec::kH264, SoundCodec::kAlaw, 8000, "G711A"},
                    Stream{".mov", VideoCodec::kH264, SoundCodec::kAac, 16000, "AAC"},
                    Stream{".avi", VideoCodec::kH264, SoundCodec::kAac, 16000, "AAC"}));

// When a user enlarges a window during a recording, the page can switch to a stream with another
// codec.
TEST(Recorder, ContinuesInAnotherFileWhenTheCodecChanges) {
  constexpr size_t kFrames = 50;
  const auto encode = [](VideoCodec codec) {
    return test_support::EncodeVideo(test_support::PaintTestPicture,
                                     {.codec = codec, .frames = kFrames, .keyFrameDistance = 25});
  };
  const std::vector<AccessUnit> h264 = encode(VideoCodec::kH264);
  const std::vector<AccessUnit> hevc = encode(VideoCodec::kHevc);
  const std::vector<SoundPacket> tone =
      test_support::EncodeTone({.hertz = kHertz, .packets = 3 * kFrames});
  // Lists the files expected for H.264, HEVC and H.264 again. "x 3" is taken, so the third part
  // must become "x 4". An AVI recording continues as MP4 during HEVC, which AVI can't hold, and
  // returns to AVI afterwards.
  const struct {
    const char* first;
    std::vector<const char*> next;
  } kNames[] = {{"x.mp4", {"x 2.mp4", "x 4.mp4"}}, {"x.avi", {"x 2.mp4", "x 4.avi"}}};
  for (const auto& [first, next] : kNames) {
    const std::filesystem::path folder = testing::TempDir() + "codecs" + std::to_string(getpid());
    std::filesystem::create_directory(folder);
    const std::filesystem::path existing =
        folder / ("x 3" + std::filesystem::path(first).extension().string());
    std::ofstream(existing) << "taken";

    Device device;
    Recorder recorder(device.reader());
    recorder.StartRecording(folder / first);
    size_t packet = 0;
    for (const auto* const units : {&h264, &hevc, &h264}) {
      // Each stream's own times start at 0. Adding the time of the next sound packet, which is 0,
      // 2000 and 4000 ms, lets the device clock run on, so that just the codec changes.
      const uint64_t begin = tone[packet].ms;
      for (AccessUnit unit : *units) {
        unit.ms += begin;
        recorder.WriteIfRecording(device.SendFrame(unit, units == &hevc ? "H265" : "H264"));
        recorder.WriteIfRecording(
            device.SendFrame(tone[packet].data, FrameType::kSound, tone[packet].ms, "G711A"));
        ++packet;
      }
    }
    const std::optional<uint64_t> size = recorder.StopRecording();
    uint64_t totalSize = 0;
    // The reported size covers the three parts together. PlayedSound waits for the conversion of
    // each one, so the sizes added here are final.
    for (const char* const name : {first, next[0], next[1]}) {
      const std::string path = folder / name;
      EXPECT_EQ(Probe(path, "v").frames, kFrames) << path;
      EXPECT_GT(PlayedSound(path).ToneShare(kHertz, 0.2, 1.9), 0.95) << path;
      totalSize += std::filesystem::file_size(path);
    }
    EXPECT_NEAR(size.value_or(0), totalSize, totalSize / 20);
    EXPECT_EQ(std::filesystem::file_size(existing), 5);
    test_support::RemoveFolder(folder);
  }
}

// The sound changes to another tone when the pictures continue after the loss.
TEST(Recorder, SoundMatchesThePicturesAfterVideoWasLost) {
  const std::vector<AccessUnit> units = test_support::EncodeVideo(
      test_support::PaintTestPicture, {.frames = 200, .keyFrameDistance = 50});
  const std::vector<SoundPacket> before = test_support::EncodeTone({.hertz = 440, .packets = 1100});
  const std::vector<SoundPacket> after = test_support::EncodeTone({.hertz = 1000, .packets = 200});
  for (const int lostSeconds : {2, 9, 40}) {
    TemporaryFile file(".mov");
    Device device;
    Recorder recorder(device.reader());
    recorder.StartRecording(file.path());
    // The next time of the device clock. Each sound packet moves it on by 40 ms, and a picture
    // takes the current value, so lost pictures leave a gap that is as long as the sound sent
    // meanwhile.
    uint64_t ms = 1000;
    const auto sendSound = [&](const SoundPacket& packet) {
      recorder.WriteIfRecording(device.SendFrame(packet.data, FrameType::kSound, ms, "G711A"));
      ms += 40;
    };
    for (size_t i = 0; i < units.size(); ++i) {
      // Runs before picture 100 only, a key frame, and sends sound alone for the lost time. For 40
      // seconds this uses packets 100 to 1099, the last of the 1100 encoded.
      for (int lostPackets = 0; i == 100 && lostPackets < 25 * lostSeconds; ++lostPackets)
        sendSound(before[100 + lostPackets]);
      AccessUnit unit = units[i];
      unit.ms = ms;
      recorder.WriteIfRecording(device.SendFrame(unit, "H264"));
      sendSound(i < 100 ? before[i] : after[i]);
    }
    recorder.StopRecording();
    const std::vector<int> times = PictureTimes(file.path());
    ASSERT_EQ(times.size(), units.size());
    // The 100 pictures before the loss take 4000 ms, so after 2 lost seconds the next one is at
    // 6000. The sound runs on here, and even a step of 40 seconds must be kept, unlike the
    // implausible steps in the test of device clocks without sound.
    EXPECT_EQ(times[100], 4000 + lostSeconds * 1000);
    const double resumeSecond = times[100] / 1000.;
    EXPECT_GT(PlayedSound(file.path()).ToneShare(1000, resumeSecond + 0.2, resumeSecond + 3.8),
              0.95)
        << lostSeconds;
  }
}

TEST(Recorder, SoundIsCompleteWhenTheDeviceClockIsSet) {
  const std::vector<AccessUnit> units = test_support::EncodeVideo(
      test_support::PaintTestPicture, {.frames = 200, .keyFrameDistance = 50});
  const std::vector<SoundPacket> tone = test_support::EncodeTone({.hertz = kHertz, .packets = 200});
  for (const int64_t clockChange : {5'000, -5'000, 3'600'000, -3'600'000}) {
    // The sound arrives before its picture, after it, or even after the next picture.
    for (const size_t packetDelay : {0, 1, 2}) {
      TemporaryFile file(".mov");
      Device device;
      Recorder recorder(device.reader());
      recorder.StartRecording(file.path());
      // Gives picture and sound number i the same time, with the change from number 100 on. The
      // large start value keeps the result positive even if the clock goes back by an hour:
      // 10,000,000 + 4000 - 3,600,000 = 6,404,000.
      const auto getDeviceTime = [&](size_t i) {
        return 10'000'000 + units[i].ms + (i < 100 ? 0 : clockChange);
      };
      for (size_t i = 0; i < units.size(); ++i) {
        const auto sendSound = [&](size_t packet) {
          recorder.WriteIfRecording(device.SendFrame(tone[packet].data, FrameType::kSound,
                                                     getDeviceTime(packet), "G711A"));
        };
        // With a delay of 2, sound with times of the old clock still arrives after the first
        // picture with the new one. The last two packets are then never sent, which leaves 7.92
        // seconds, within the tolerance below.
        if (i >= packetDelay) sendSound(i - packetDelay);
        AccessUnit unit = units[i];
        unit.ms = getDeviceTime(i);
        recorder.WriteIfRecording(device.SendFrame(unit, "H264"));
      }
      recorder.StopRecording();
      const PlayedSound sound(file.path());
      // The change of the clock must neither add silence nor remove sound, so the length stays at
      // 8 seconds whatever the change.
      EXPECT_NEAR(sound.Seconds(), 8, 0.2) << clockChange;
      EXPECT_GT(sound.ToneShare(kHertz, 0.2, 7.8), 0.95) << clockChange;
    }
  }
}

// Devices may use different clocks for sound and pictures, which then drift apart.
TEST(Recorder, SoundStaysInSyncWhenItsClockHasAnotherSpeed) {
  const std::vector<AccessUnit> units =
      test_support::EncodeVideo(test_support::PaintTestPicture, {.frames = 50});
  const std::vector<SoundPacket> before = test_support::EncodeTone({.hertz = 440, .packets = 1250});
  const std::vector<SoundPacket> after = test_support::EncodeTone({.hertz = 1000, .packets = 250});
  for (const double speed : {0.9, 1.1}) {
    TemporaryFile file(".mov");
    Device device;
    Recorder recorder(device.reader());
    recorder.StartRecording(file.path());
    for (size_t i = 0; i < 1500; ++i) {
      AccessUnit unit = units[i % units.size()];
      // The 50 encoded pictures are sent 30 times over, with times that continue through all 60
      // seconds.
      unit.ms = 5000 + 40 * i;
      recorder.WriteIfRecording(device.SendFrame(unit, "H264"));
      // The tone changes together with picture 1250, at 50 seconds. By the sound's own clock, that
      // packet would be at 45 or 55 seconds, so the check below fails if the recorder simply
      // trusts that clock.
      const SoundPacket& sound = i < before.size() ? before[i] : after[i - before.size()];
      recorder.WriteIfRecording(
          device.SendFrame(sound.data, FrameType::kSound, 5000 + 40 * i * speed, "G711A"));
    }
    recorder.StopRecording();
    EXPECT_GT(PlayedSound(file.path()).ToneShare(1000, 50.4, 59.6), 0.95) << speed;
  }
}

// FFmpeg can't write such a long gap to an AVI file unless it is divided into shorter gaps.
TEST(Recorder, AviFilesContinueAfterElevenMinutesWithoutPictures) {
  const std::vector<AccessUnit> units =
      test_support::EncodeVideo(test_support::PaintTestPicture, {.frames = 20});
  const SoundPacket oneSecond =
      test_support::EncodeTone({.packets = 1, .samplesPerPacket = 8000})[0];
  TemporaryFile file(".avi");
  Device device;
  Recorder recorder(device.reader());
  recorder.StartRecording(file.path());
  for (AccessUnit unit : units) {
    // Before the eleventh picture, sends 660 packets of one second each, at 400, 1400 and so on up
    // to 659,400 ms. The sound shows that the time really passes while no picture arrives.
    if (unit.ms == 400) {
      for (uint64_t ms = 400; ms < 660'400; ms += 1000)
        recorder.WriteIfRecording(device.SendFrame(oneSecond.data, FrameType::kSound, ms, "G711A"));
    }
    if (unit.ms >= 400) unit.ms += 660'000;
    recorder.WriteIfRecording(device.SendFrame(unit, "H264"));
  }
  recorder.StopRecording();
  const std::vector<int> times = PictureTimes(file.path());
  // The file may list more than the 20 pictures sent, so this is just a lower limit. The last one
  // must be at 760 + 660,000 ms.
  ASSERT_GE(times.size(), 20);
  EXPECT_EQ(times.back(), 660'760);
}

TEST(Recorder, SoundCanChangeItsCodec) {
  const std::vector<AccessUnit> units = test_support::EncodeVideo(
      test_support::PaintTestPicture, {.frames = 150, .keyFrameDistance = 50});
  const std::vector<SoundPacket> alaw = test_support::EncodeTone({.hertz = kHertz, .packets = 150});
  const std::vector<SoundPacket> aac = test_support::EncodeTone({.codec = SoundCodec::kAac,
                                                                 .hertz = kHertz,
                                                                 .sampleRate = 16000,
                                                                 .packets = 100,
                                                                 .samplesPerPacket = 1024});
  for (const bool beginsWithAac : {true, false}) {
    TemporaryFile file(".mov");
    Device device;
    Recorder recorder(device.reader());
    recorder.StartRecording(file.path());
    for (size_t i = 0, packet = 0; i < units.size(); ++i) {
      recorder.WriteIfRecording(device.SendFrame(units[i], "H264"));
      // The codecs swap roles at picture 75, after three seconds. If the recording begins with
      // AAC, G.711 is left out for the pictures 0 to 74 and sent from then on, and the other way
      // round.
      if ((i < 75) != beginsWithAac)
        recorder.WriteIfRecording(
            device.SendFrame(alaw[i].data, FrameType::kSound, alaw[i].ms, "G711A"));
      // AAC packets last 64 ms and don't match the pictures one to one. They are used up even
      // while they aren't sent, so that AAC continues at the right time if it comes second.
      for (; packet < aac.size() && aac[packet].ms <= units[i].ms; ++packet) {
        if ((i < 75) == beginsWithAac)
          recorder.WriteIfRecording(
              device.SendFrame(aac[packet].data, FrameType::kSound, aac[packet].ms, "AAC"));
      }
    }
    recorder.StopRecording();
    const PlayedSound sound(file.path());
    EXPECT_NEAR(sound.Seconds(), 6, 0.2);
    // The time from 2.8 to 3.3 seconds isn't checked, which leaves room for the change of codec.
    // The total of 6 seconds above still limits how much can be lost there.
    EXPECT_GT(sound.ToneShare(kHertz, 0.2, 2.8), 0.95) << beginsWithAac;
    EXPECT_GT(sound.ToneShare(kHertz, 3.3, 5.8), 0.95) << beginsWithAac;
  }
}

TEST(Recorder, RecordsAStreamWithoutSound) {
  const std::vector<AccessUnit> units = test_support::EncodeVideo(
      test_support::PaintTestPicture, {.frames = 100, .keyFrameDistance = 50});
  for (const char* const extension : {".mov", ".avi"}) {
    TemporaryFile file(extension);
    Device device;
    Recorder recorder(device.reader());
    recorder.StartRecording(file.path());
    for (const AccessUnit& unit : units) recorder.WriteIfRecording(device.SendFrame(unit, "H264"));
    recorder.StopRecording();
    EXPECT_EQ(Probe(file.path(), "v").frames, 100);
    // Decodes the whole converted file and discards the result. With this log level ffmpeg prints
    // errors only, so an empty output means that it found none.
    EXPECT_EQ(GetCommandOutput("ffmpeg -v error -i 'file:" + WaitUntilMerged(file.path()) +
                               "' -f null - 2>&1"),
              "");
  }
}

}  // namespace
