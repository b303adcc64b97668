#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

#include "device.h"
#include "media/decoder.h"
#include "program.h"

namespace {

using media::FrameType;
using test_support::AccessUnit;
using test_support::SoundCodec;
using test_support::SoundPacket;
using test_support::VideoCodec;
using namespace std::chrono_literals;

constexpr int kHertz = 440;

// A file's name that no other test uses; the file is removed at the end.
class TemporaryFile {
 public:
  explicit TemporaryFile(const std::string& extension)
      : path_(testing::TempDir() + "recording 12:30 " + std::to_string(getpid()) + extension) {}
  ~TemporaryFile() { std::filesystem::remove(path_); }
  const std::string& path() const { return path_; }

 private:
  const std::string path_;
};

struct Track {
  int frames = 0;
  double seconds = 0;
};

// What ffprobe decodes: "v" for the pictures, "a" for the sound. Nothing if it finds an error.
Track Probe(const std::string& path, const std::string& kind) {
  std::istringstream answer(OutputOf(
      "ffprobe -v error -count_frames -select_streams " + kind +
      " -show_entries stream=duration,nb_read_frames -of csv=p=0 'file:" + path + "' 2>&1"));
  Track track;
  char comma;
  answer >> track.seconds >> comma >> track.frames;
  return track;
}

// The times of the pictures in milliseconds.
std::vector<int> PictureTimes(const std::string& path) {
  std::istringstream answer(OutputOf(
      "ffprobe -v error -select_streams v -show_entries packet=pts_time -of csv=p=0 'file:" + path +
      "'"));
  std::vector<int> times;
  for (std::string line; std::getline(answer, line);)
    times.push_back(std::lround(std::atof(line.c_str()) * 1000));
  return times;
}

std::vector<int16_t> Sound(const std::string& path) {
  const std::string bytes =
      OutputOf("ffmpeg -v error -i 'file:" + path + "' -f s16le -ar 8000 -ac 1 -");
  std::vector<int16_t> samples(bytes.size() / 2);
  std::memcpy(samples.data(), bytes.data(), samples.size() * 2);
  return samples;
}

// Links put a head in front of the sound that tells its length.
std::vector<uint8_t> WithHead(const std::vector<uint8_t>& sound) {
  std::vector<uint8_t> packet(36);
  packet[4] = sound.size() & 0xff;
  packet[5] = sound.size() >> 8;
  packet.insert(packet.end(), sound.begin(), sound.end());
  return packet;
}

struct Stream {
  const char* extension;
  VideoCodec video;
  SoundCodec sound;
  int sampleRate;
  const char* soundText;
};

void PrintTo(const Stream& stream, std::ostream* out) {
  *out << (stream.video == VideoCodec::kHevc ? "HEVC" : "H.264") << " and " << stream.soundText
       << " at " << stream.sampleRate << " in " << stream.extension;
}

class Recorded : public testing::TestWithParam<Stream> {};

TEST_P(Recorded, FileHasTheStreamsOwnTimePicturesAndSound) {
  const Stream& stream = GetParam();
  const char* const videoText = stream.video == VideoCodec::kHevc ? "h265" : "H264";
  const std::vector<AccessUnit> units = test_support::EncodeVideo(
      test_support::PaintTestPicture, {.codec = stream.video, .frames = 250});
  const int samples = stream.sound == SoundCodec::kAac ? 1024 : 320;
  const std::vector<SoundPacket> tone =
      test_support::EncodeTone({.codec = stream.sound,
                                .hertz = kHertz,
                                .sampleRate = stream.sampleRate,
                                .packets = 10 * stream.sampleRate / samples,
                                .samplesPerPacket = samples});

  TemporaryFile file(stream.extension);
  Device device;
  VUDerev decoder;
  auto sound = tone.begin();
  for (const AccessUnit& unit : units) {
    // It begins in mid-stream, with the key frame before.
    if (unit.ms == 400) decoder.StartRecord(file.path());
    decoder.WriteFrame(device.Send(unit, videoText));
    for (; sound != tone.end() && sound->ms <= unit.ms; ++sound)
      decoder.WriteFrame(
          device.Send(WithHead(sound->data), FrameType::kSound, sound->ms, stream.soundText));
  }
  const std::optional<uint64_t> size = decoder.StopRecord();
  EXPECT_EQ(size, std::filesystem::file_size(file.path()));
  EXPECT_FALSE(decoder.IsRecord());

  const Track pictures = Probe(file.path(), "v");
  EXPECT_EQ(pictures.frames, 250);
  EXPECT_NEAR(pictures.seconds, 10, 0.2);
  EXPECT_NEAR(Probe(file.path(), "a").seconds, 10, 0.3);
  const std::vector<int16_t> heard = Sound(file.path());
  ASSERT_NEAR(heard.size(), 80'000, 2'400);
  EXPECT_GT(test_support::ToneShare(heard.data() + 4'000, 72'000, 8000, kHertz), 0.98);
}

INSTANTIATE_TEST_SUITE_P(
    Recorder, Recorded,
    testing::Values(Stream{".mov", VideoCodec::kH264, SoundCodec::kAlaw, 8000, "G711A"},
                    Stream{".avi", VideoCodec::kH264, SoundCodec::kMulaw, 8000, "G711U"},
                    Stream{".mp4", VideoCodec::kHevc, SoundCodec::kAac, 16000, "AAC"},
                    Stream{".AVI", VideoCodec::kH264, SoundCodec::kAac, 8000, "AAC"}));

TEST(Recorder, TimeGoesOnWhereTheDevicesClockDoesNot) {
  const std::vector<AccessUnit> units =
      test_support::EncodeVideo(test_support::PaintTestPicture, {.frames = 9});
  const struct {
    const char* what;
    std::vector<uint64_t> stamps;
    std::vector<int> times;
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
      {"one picture a second",
       {0, 1000, 2000, 3000, 4000, 5000, 6000, 7000, 8000},
       {0, 66, 1066, 2066, 3066, 4066, 5066, 6066, 7066}},
  };
  for (const auto& [what, stamps, times] : cases) {
    TemporaryFile file(".mov");
    Device device;
    VUDerev decoder;
    decoder.StartRecord(file.path());
    for (size_t i = 0; i < units.size(); ++i) {
      AccessUnit unit = units[i];
      unit.ms = stamps[i];
      decoder.WriteFrame(device.Send(unit, "H264"));
    }
    decoder.StopRecord();
    EXPECT_EQ(PictureTimes(file.path()), times) << what;
  }
}

TEST(Recorder, BeginsWithTheStreamThatIsOpen) {
  const std::vector<AccessUnit> units =
      test_support::EncodeVideo(test_support::PaintTestPicture, {.frames = 12});
  TemporaryFile file(".mov");
  Device device;
  VUDerev decoder;
  for (size_t i = 0; i < 3; ++i) decoder.WriteFrame(device.Send(units[i], "H264"));
  decoder.StartRecord(file.path());
  decoder.ReopenAtKeyFrame();
  for (const AccessUnit& unit : units) decoder.WriteFrame(device.Send(unit, "H264"));
  decoder.StopRecord();
  EXPECT_EQ(PictureTimes(file.path()).size(), 12);
}

TEST(Recorder, SoundStaysWithThePicturesAcrossLostVideo) {
  const std::vector<AccessUnit> units = test_support::EncodeVideo(
      test_support::PaintTestPicture, {.frames = 250, .keyFrameDistance = 50});
  const std::vector<SoundPacket> tone = test_support::EncodeTone({.packets = 250});
  TemporaryFile file(".mov");
  Device device;
  VUDerev decoder;
  decoder.StartRecord(file.path());
  for (size_t i = 0; i < units.size(); ++i) {
    if (i < 100 || i >= 150) decoder.WriteFrame(device.Send(units[i], "H264"));
    decoder.WriteFrame(device.Send(tone[i].data, FrameType::kSound, tone[i].ms, "G711A"));
  }
  decoder.StopRecord();
  EXPECT_NEAR(Probe(file.path(), "v").seconds, 10, 0.05);
  EXPECT_NEAR(Probe(file.path(), "a").seconds, 10, 0.3);
}

TEST(Recorder, FilesAreWholeWheneverTheyAreStopped) {
  const std::vector<AccessUnit> units = test_support::EncodeVideo(
      test_support::PaintTestPicture, {.frames = 50, .keyFrameDistance = 10});
  const std::vector<SoundPacket> tone = test_support::EncodeTone({.packets = 50});
  Device device;
  VUDerev decoder;
  std::atomic<bool> running = true;
  std::thread decoding([&] {
    for (uint64_t round = 0; running; ++round) {
      for (size_t i = 0; i < units.size(); ++i) {
        AccessUnit unit = units[i];
        unit.ms += round * 2000;
        decoder.WriteFrame(device.Send(unit, "H264"));
        decoder.WriteFrame(device.Send(tone[i].data, FrameType::kSound, unit.ms, "G711A"));
      }
    }
  });
  for (int i = 0; i < 6; ++i) {
    TemporaryFile file(i % 2 ? ".avi" : ".mov");
    decoder.StartRecord(file.path());
    while (!std::filesystem::exists(file.path())) std::this_thread::sleep_for(1ms);
    std::this_thread::sleep_for(i * 1ms);
    EXPECT_GT(decoder.StopRecord(), 0);
    EXPECT_GE(Probe(file.path(), "v").frames, 1);
  }
  running = false;
  decoding.join();
}

TEST(Recorder, LeavesOtherFilesAloneWhenItMakesNone) {
  const std::vector<AccessUnit> units = test_support::EncodeVideo(
      test_support::PaintTestPicture, {.codec = VideoCodec::kHevc, .frames = 10});
  TemporaryFile older(".avi");
  std::ofstream(older.path()) << "older";

  Device device;
  VUDerev decoder;
  decoder.StartRecord(older.path());
  EXPECT_TRUE(decoder.IsRecord());
  EXPECT_EQ(decoder.StopRecord(), std::nullopt);  // before any frame

  decoder.StartRecord(older.path());  // AVI can't hold HEVC
  for (const AccessUnit& unit : units) decoder.WriteFrame(device.Send(unit, "H265"));
  EXPECT_FALSE(decoder.IsRecord());
  EXPECT_EQ(decoder.StopRecord(), std::nullopt);
  EXPECT_EQ(std::filesystem::file_size(older.path()), 5);

  decoder.StartRecord("/no such folder/x.mov");
  for (const AccessUnit& unit : units) decoder.WriteFrame(device.Send(unit, "H265"));
  EXPECT_EQ(decoder.StopRecord(), std::nullopt);
}

}  // namespace
