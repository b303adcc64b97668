#include "media/decoder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <sys/mman.h>
#include <sys/resource.h>

#include <algorithm>
#include <bit>
#include <climits>
#include <cmath>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <tuple>

#include "command_output.h"
#include "device.h"
#include "media/picture_convert.h"
#include "media/picture_size.h"
#include "media_player.h"

namespace {

using media::LensCircle;
using test_support::AccessUnit;
using test_support::Colour;
using test_support::Painter;
using test_support::Picture;
using test_support::SolidColourPainter;
using test_support::VideoCodec;

Picture Copy(const media::Picture& from) {
  Picture picture(from.width, from.height);
  std::copy_n(from.rgba.get(), picture.rgba.size(), picture.rgba.begin());
  return picture;
}

const char* GetCodecName(VideoCodec codec) {
  return codec == VideoCodec::kHevc ? "H265" : "H264";
}

AccessUnit KeyFrame(const Painter& painter, int width = 640, int height = 480) {
  return test_support::EncodeVideo(painter, {.width = width, .height = height, .frames = 1}).at(0);
}

TEST(Decoder, DecodesEveryPictureWhenCodecAndSizeChange) {
  const struct {
    VideoCodec codec;
    int width, height;
    int bFrames;
  } parts[] = {{VideoCodec::kH264, 704, 576, 0},
               {VideoCodec::kH264, 1920, 1080, 0},
               {VideoCodec::kHevc, 1920, 1080, 0},
               {VideoCodec::kHevc, 352, 288, 0},
               {VideoCodec::kH264, 352, 288, 2}};
  Device device;
  VUDerev decoder;
  for (const auto& [codec, width, height, bFrames] : parts) {
    SCOPED_TRACE(std::to_string(width) + " " + GetCodecName(codec));
    const std::vector<AccessUnit> units =
        test_support::EncodeVideo(test_support::PaintTestPicture, {.codec = codec,
                                                                   .width = width,
                                                                   .height = height,
                                                                   .frames = 6,
                                                                   .keyFrameDistance = 3,
                                                                   .bFrames = bFrames});
    const std::vector<Picture> expected = test_support::DecodeVideo(units, codec);
    std::vector<Picture> pictures;
    for (AccessUnit unit : units) {
      if (codec == VideoCodec::kH264) {  // put a delimiter before the parameter sets
        const uint8_t delimiter[] = {0, 0, 0, 1, 9, 0xf0};
        unit.data.insert(unit.data.begin(), std::begin(delimiter), std::end(delimiter));
      }
      if (const auto picture = decoder.DecodeVideo(device.SendFrame(unit, GetCodecName(codec))))
        pictures.push_back(Copy(*picture));
    }
    // Without B frames, each frame immediately returns its own picture.
    ASSERT_GE(pictures.size(), expected.size() - bFrames);
    for (size_t i = 0; i < pictures.size(); ++i)
      EXPECT_EQ(pictures[i].rgba, expected[i].rgba) << "picture " << i;
  }
}

TEST(Decoder, PictureTimesIncreaseWithBFrames) {
  std::vector<AccessUnit> units =
      test_support::EncodeVideo(test_support::PaintTestPicture, {.bFrames = 2});
  for (const bool hasSendTimes : {false, true}) {
    Device device;
    VUDerev decoder;
    std::vector<uint64_t> times;
    for (size_t i = 0; i < units.size(); ++i) {
      if (hasSendTimes) units[i].ms = 40 * i;
      if (const auto picture = decoder.DecodeVideo(device.SendFrame(units[i], "H264")))
        times.push_back(picture->ms);
    }
    ASSERT_GT(times.size(), 40);
    EXPECT_TRUE(std::is_sorted(times.begin() + 10, times.end())) << hasSendTimes;
  }
}

TEST(Decoder, RemovesPaddingLinesAtTheBottom) {
  const struct {
    int width, coded, shown;
  } kSizes[] = {{1920, 1088, 1080},
                {960, 544, 540},
                {640, 368, 360},
                {320, 192, 180},
                {800, 608, 600},
                {1920, 1080, 1080},
                // These pictures have no padding lines:
                {704, 576, 576},
                {848, 480, 480},
                {832, 480, 480},
                {640, 480, 480}};
  Device device;
  VUDerev decoder;
  for (const auto& [width, coded, shown] : kSizes) {
    const auto picture = decoder.DecodeVideo(
        device.SendFrame(KeyFrame(SolidColourPainter({}), width, coded), "H264"));
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->width, width);
    EXPECT_EQ(picture->height, shown) << width << " x " << coded;
  }
}

TEST(Decoder, DecodesPicturesOfAnyWidthCompletely) {
  for (const int width : {328, 350, 1366}) {
    Device device;
    VUDerev decoder;
    const Colour colour{200, 100, 50};
    const auto picture = decoder.DecodeVideo(
        device.SendFrame(KeyFrame(SolidColourPainter(colour), width, 200), "H264"));
    ASSERT_TRUE(picture);
    Picture expected(width, 200);
    expected.Fill(0, 0, width, 200, colour);
    EXPECT_LT(test_support::MeanColourDifference(Copy(*picture), expected), 3) << width;
  }
}

TEST(Decoder, KeepsColoursWithAnyPixelFormatAndMatrix) {
  for (const std::string options :
       {"-pix_fmt yuvj420p", "-pix_fmt yuv422p", "-pix_fmt yuv444p", "-pix_fmt yuv420p10",
        "-pix_fmt yuv422p10",
        "-pix_fmt yuv420p -vf scale=out_color_matrix=bt601 -colorspace smpte170m",
        "-pix_fmt yuv420p -vf scale=out_color_matrix=bt709 -colorspace bt709"}) {
    const std::string stream = GetCommandOutput(
        "ffmpeg -v error -f lavfi -i color=c=0xc83214:s=320x240 -frames:v 1 -c:v libx264 "
        "-tune zerolatency " +
        options + " -f h264 -");
    Device device;
    VUDerev decoder;
    const AccessUnit unit{{stream.begin(), stream.end()}, true};
    const auto picture = decoder.DecodeVideo(device.SendFrame(unit, "H264"));
    ASSERT_TRUE(picture) << options;
    const Colour colour = Copy(*picture).At(319, 239);
    EXPECT_NEAR(colour.red, 200, 4) << options;
    EXPECT_NEAR(colour.green, 50, 4) << options;
    EXPECT_NEAR(colour.blue, 20, 4) << options;
  }
}

TEST(Decoder, DoesNotReuseThePixelsOfAPictureInUse) {
  Device device;
  VUDerev decoder;
  const auto first =
      decoder.DecodeVideo(device.SendFrame(KeyFrame(SolidColourPainter({255, 0, 0})), "H264"));
  const auto second =
      decoder.DecodeVideo(device.SendFrame(KeyFrame(SolidColourPainter({0, 255, 0})), "H264"));
  ASSERT_TRUE(first && second);
  EXPECT_GT(Copy(*first).At(5, 5).red, 200);
  EXPECT_GT(Copy(*second).At(5, 5).green, 200);
}

TEST(Decoder, BeginsANewStreamAtItsKeyFrame) {
  const std::vector<AccessUnit> units =
      test_support::EncodeVideo(test_support::PaintTestPicture, {.frames = 3});
  Device device;
  VUDerev decoder;
  EXPECT_FALSE(decoder.DecodeVideo(device.SendFrame(units[1], "H264")));
  EXPECT_TRUE(decoder.DecodeVideo(device.SendFrame(units[0], "H264")));
  decoder.RestartDecodingAtKeyFrame();
  EXPECT_FALSE(decoder.DecodeVideo(device.SendFrame(units[1], "H264")));
  EXPECT_TRUE(decoder.DecodeVideo(device.SendFrame(units[0], "H264")));
}

TEST(Decoder, LogsAnUndecodableStreamOnlyOnce) {
  const std::string photo =
      GetCommandOutput("ffmpeg -v error -f lavfi -i testsrc=s=320x240 -frames:v 1 -f mjpeg -");
  const AccessUnit unknown{{photo.begin(), photo.end()}, true};
  Device device;
  VUDerev decoder;
  const auto log = [&](const AccessUnit& unit) {
    decoder.RestartDecodingAtKeyFrame();
    testing::internal::CaptureStderr();
    for (int i = 0; i < 3; ++i) decoder.DecodeVideo(device.SendFrame(unit, "MJPEG"));
    return testing::internal::GetCapturedStderr();
  };
  for (int stream = 0; stream < 2; ++stream) {
    const std::string lines = log(unknown);
    EXPECT_THAT(lines, testing::HasSubstr("can't be decoded"));
    EXPECT_EQ(std::ranges::count(lines, '\n'), 1) << lines;
  }
  // H.264 under an unknown name can be decoded.
  EXPECT_EQ(log(KeyFrame(SolidColourPainter({}))), "");
}

TEST(Decoder, SnapshotContainsTheNextPicture) {
  const std::filesystem::path folder = testing::TempDir();
  const std::string full = folder / ("full" + std::to_string(getpid()) + ".png");
  const std::string small = folder / ("small" + std::to_string(getpid()) + ".png");
  Device device;
  VUDerev decoder;
  std::vector<bool> written;
  const auto done = [&](bool ok) { written.push_back(ok); };
  decoder.CaptureImage(full, true, done);
  decoder.CaptureImage(small, false, done);
  decoder.CaptureImage(folder / "no such folder" / "x.png", true, done);
  decoder.CaptureImage("/dev/null", true, done);  // not a regular file
  const Painter painter =
      test_support::QuadrantsPainter({255, 0, 0}, {0, 200, 0}, {0, 0, 255}, {90, 90, 90});
  const auto picture = decoder.DecodeVideo(device.SendFrame(KeyFrame(painter), "H264"));
  ASSERT_TRUE(picture);
  EXPECT_EQ(written, (std::vector{true, true, false, false}));

  // Read the snapshots back with ffmpeg.
  const auto read = [](const std::string& path, int width, int height) {
    Picture image(width, height);
    const std::string pixels = path + ".rgba";
    const std::string command =
        "ffmpeg -v error -y -i '" + path + "' -f rawvideo -pix_fmt rgba '" + pixels + "'";
    EXPECT_EQ(std::system(command.c_str()), 0);
    EXPECT_EQ(std::filesystem::file_size(pixels), image.rgba.size());
    std::ifstream(pixels, std::ios::binary)
        .read(reinterpret_cast<char*>(image.rgba.data()), image.rgba.size());
    std::filesystem::remove(pixels);
    std::filesystem::remove(path);
    return image;
  };
  EXPECT_EQ(read(full, 640, 480).rgba, Copy(*picture).rgba);
  Picture thumbnail(100, 100);
  painter(thumbnail, 0, 0);
  EXPECT_LT(test_support::MeanColourDifference(read(small, 100, 100), thumbnail), 10);
}

// An older snapshot must remain until the new one is complete. The test limits the size of files to
// simulate a full disk.
TEST(Decoder, SnapshotReplacesAnOlderFileOnlyOnceComplete) {
  const std::filesystem::path folder = testing::TempDir() + "snapshots" + std::to_string(getpid());
  std::filesystem::create_directory(folder);
  const std::string path = folder / (std::string(NAME_MAX - 4, 'x') + ".png");
  std::ofstream(path) << "older";
  Device device;
  VUDerev decoder;
  std::vector<bool> written;
  const auto capture = [&] {
    decoder.CaptureImage(path, true, [&](bool ok) { written.push_back(ok); });
    decoder.DecodeVideo(device.SendFrame(KeyFrame(SolidColourPainter({})), "H264"));
  };
  const auto before = std::signal(SIGXFSZ, SIG_IGN);
  rlimit limit{};
  getrlimit(RLIMIT_FSIZE, &limit);
  const rlimit small{.rlim_cur = 100'000, .rlim_max = limit.rlim_max};
  setrlimit(RLIMIT_FSIZE, &small);
  capture();
  setrlimit(RLIMIT_FSIZE, &limit);
  std::signal(SIGXFSZ, before);
  EXPECT_EQ(std::filesystem::file_size(path), 5);
  capture();
  EXPECT_GT(std::filesystem::file_size(path), 640 * 480 * 3);
  EXPECT_EQ(written, (std::vector{false, true}));

  // A user who may write to the file but not create files in the folder can still replace the
  // snapshot.
  std::ofstream(path) << "older";
  std::filesystem::permissions(path, std::filesystem::perms{0666});
  std::filesystem::permissions(folder, std::filesystem::perms{0555});
  constexpr uid_t kNobody = 65534;
  const int previousUser = setfsuid(kNobody);  // this thread now accesses files as "nobody"
  capture();
  setfsuid(previousUser);
  std::filesystem::permissions(folder, std::filesystem::perms{0755});
  EXPECT_GT(std::filesystem::file_size(path), 640 * 480 * 3);
  EXPECT_TRUE(written.back());
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1);
  std::filesystem::remove_all(folder);
}

TEST(Decoder, WaitingSnapshotsFailWhenTheDeviceChanges) {
  const std::string path = testing::TempDir() + std::to_string(getpid()) + ".png";
  Device device;
  VUDerev decoder;
  std::vector<bool> written;
  decoder.CaptureImage(path, true, [&](bool ok) { written.push_back(ok); });
  decoder.ResetData();
  ASSERT_TRUE(decoder.DecodeVideo(device.SendFrame(KeyFrame(SolidColourPainter({})), "H264")));
  EXPECT_EQ(written, std::vector{false});
  EXPECT_FALSE(std::filesystem::exists(path));
}

// Returns an H.264 key frame with a grey picture of any size. Each block of 16 x 16 pixels takes
// only one byte. An encoder isn't used because it would need gigabytes of memory.
std::vector<uint8_t> GreyKeyFrame(int width, int height) {
  std::vector<uint8_t> data;
  int bits = 0;
  const auto put = [&](unsigned value, int count) {
    while (--count >= 0) {
      if (bits++ % 8 == 0) data.push_back(0);
      data.back() |= (value >> count & 1) << (7 - (bits - 1) % 8);
    }
  };
  const auto number = [&](unsigned value) {  // in Exp-Golomb code
    put(value + 1, 2 * std::bit_width(value + 1) - 1);
  };
  const auto begin = [&](unsigned type) {
    put(1, 32);
    put(type, 8);
  };
  const auto end = [&] {
    put(1, 1);
    bits = 0;
  };

  begin(0x67);  // sequence parameter set
  put(66, 8);   // baseline profile
  put(0, 8);
  put(62, 8);  // level 6.2
  for (const int value : {0, 0, 2, 1}) number(value);
  put(0, 1);
  number(width / 16 - 1);
  number(height / 16 - 1);
  put(0b1000, 4);  // no interlaced video
  end();

  begin(0x68);  // picture parameter set
  for (const int value : {0, 0}) number(value);
  put(0, 2);
  for (const int value : {0, 0, 0}) number(value);
  put(0, 3);
  for (const int value : {0, 0, 0}) number(value);
  put(0, 3);
  end();

  begin(0x65);  // slice of a key frame
  for (const int value : {0, 7, 0}) number(value);
  put(0, 4);
  number(0);
  put(0, 2);
  number(0);
  for (int block = 0; block < width / 16 * (height / 16); ++block) put(0b0010'0111, 8);
  end();
  return data;
}

TEST(Decoder, RefusesPicturesThatWouldTakeGigabytes) {
  for (const auto& [width, height, isShown] :
       {std::tuple(7680, 4320, true), {16000, 16000, false}}) {
    Device device;
    VUDerev decoder;
    const auto picture = decoder.DecodeVideo(
        device.SendFrame(GreyKeyFrame(width, height), media::FrameType::kKeyFrame, 0, "H264"));
    ASSERT_EQ(picture.has_value(), isShown) << width;
    if (!picture) continue;
    EXPECT_EQ(picture->width, width);
    EXPECT_EQ(picture->height, height);
  }
}

TEST(MediaPlayer, TakesNoGigabytesForASmallFile) {
  const std::vector<uint8_t> video = GreyKeyFrame(16000, 16000);
  const std::string path = testing::TempDir() + std::to_string(getpid()) + ".h264";
  std::ofstream(path, std::ios::binary) << std::string(video.begin(), video.end());
  const auto peakMegabytes = [] {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss / 1000;
  };
  const long before = peakMegabytes();
  KEPlayer player(nullptr, nullptr, 0);
  EXPECT_FALSE(player.PlayFile(path.c_str(), false, false, 0, nullptr));
  EXPECT_LT(peakMegabytes(), before + 300);
  std::filesystem::remove(path);
}

// Paints a picture of a fisheye lens: a bright circle on a dark background.
Painter PaintLensCircle(int radius) {
  return [=](Picture& picture, int, int64_t) {
    const int middle = picture.height / 2;
    for (int y = middle - radius; y < middle + radius; ++y) {
      const int half = std::sqrt(radius * radius - (y - middle) * (y - middle));
      picture.Fill(300 - half, y, 2 * half, 1, {220, 220, 220});
    }
  };
}

TEST(Decoder, DetectsALensCircleThatTheDeviceDoesNotAnnounce) {
  const auto lamp = [](Picture& picture, int, int64_t) {
    picture.Fill(280, 220, 60, 40, {255, 255, 255});
  };
  const struct {
    const char* what;
    Painter painter;
    int radius;
  } pictures[] = {{"night", SolidColourPainter({}), 0},          {"a lamp", lamp, 0},
                  {"dawn", PaintLensCircle(180), 180},           {"day", PaintLensCircle(220), 220},
                  {"the next night", PaintLensCircle(180), 220}, {"a lamp", lamp, 220}};
  Device device;
  VUDerev decoder;
  decoder.DetectCircle();
  for (const auto& [what, painter, radius] : pictures) {
    ASSERT_TRUE(decoder.DecodeVideo(device.SendFrame(KeyFrame(painter), "H264")));
    const LensCircle found = decoder.GetFisheyeParameter();
    EXPECT_NEAR(found.radius, radius, 3) << what;
    EXPECT_NEAR(found.x, radius ? 300 : 0, 3) << what;
    EXPECT_NEAR(found.y, radius ? 240 : 0, 3) << what;
  }
  // When the picture size changes, the circle is detected again.
  ASSERT_TRUE(
      decoder.DecodeVideo(device.SendFrame(KeyFrame(PaintLensCircle(160), 640, 360), "H264")));
  EXPECT_NEAR(decoder.GetFisheyeParameter().radius, 160, 3);
}

TEST(Decoder, KeepsTheAnnouncedLensCircle) {
  Device device;
  VUDerev decoder;
  decoder.DetectCircle();
  decoder.UpdateCircleParameter({.x = 320, .y = 200, .radius = 150});
  decoder.DetectCircle();  // must have no effect, because the circle is already known
  ASSERT_TRUE(decoder.DecodeVideo(device.SendFrame(KeyFrame(PaintLensCircle(200)), "H264")));
  EXPECT_EQ(decoder.GetFisheyeParameter().radius, 150);
  decoder.ResetData();
  EXPECT_EQ(decoder.GetFisheyeParameter().radius, 0);
}

// A camera doesn't announce its lens circle again when the page requests a smaller stream.
TEST(Decoder, ScalesTheLensCircleToThePictureSize) {
  Device device;
  VUDerev decoder;
  decoder.UpdateCircleParameter({.x = 900, .y = 540, .radius = 530});
  for (const auto& [width, height] :
       {std::pair(1920, 1080), {1280, 720}, {640, 360}, {1920, 1080}}) {
    ASSERT_TRUE(decoder.DecodeVideo(
        device.SendFrame(KeyFrame(SolidColourPainter({}), width, height), "H264")));
    const LensCircle circle = decoder.GetFisheyeParameter();
    EXPECT_EQ(circle.x, 900 * width / 1920);
    EXPECT_EQ(circle.y, height / 2);
    EXPECT_EQ(circle.radius, 530 * height / 1080);
  }
  // A circle that is set now is in pixels of the next picture, even if the previous picture had
  // another size.
  decoder.UpdateCircleParameter({.x = 320, .y = 180, .radius = 170});
  ASSERT_TRUE(
      decoder.DecodeVideo(device.SendFrame(KeyFrame(SolidColourPainter({}), 640, 360), "H264")));
  EXPECT_EQ(decoder.GetFisheyeParameter().radius, 170);
}

// The memory after the planes may not be accessible. In this test it isn't.
TEST(PictureConvert, DoesNotReadBeyondThePlanes) {
  constexpr int kWidth = 100, kHeight = 40;
  constexpr size_t kPage = 4096;
  void* const pages =
      mmap(nullptr, 3 * kPage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  ASSERT_NE(pages, MAP_FAILED);
  uint8_t* const end = static_cast<uint8_t*>(pages) + 2 * kPage;
  ASSERT_EQ(mprotect(end, kPage, PROT_NONE), 0);
  std::fill_n(end - kWidth * kHeight, kWidth * kHeight, 128);
  const uint8_t* const colours = end - kWidth * kHeight / 4;
  std::vector<uint8_t> rgba(4 * kWidth * kHeight);
  EXPECT_TRUE(media::ConvertYv12ToRgba(end - kWidth * kHeight, colours, colours, kWidth, kWidth / 2,
                                       kWidth, kHeight, rgba.data()));
  EXPECT_NEAR(rgba[rgba.size() - 2], 130, 2);
  EXPECT_FALSE(media::ConvertYv12ToRgba(colours, nullptr, colours, 2, 1, 2, 2, rgba.data()));
  constexpr int kOdd = 99;
  EXPECT_TRUE(media::ConvertYv12ToRgba(end - kWidth * kHeight, colours, colours, kOdd, kOdd / 2,
                                       kOdd, 20, rgba.data()));
  munmap(pages, 3 * kPage);
}

TEST(PictureSize, ReadsTheCodedSizeWithAndWithoutADelimiter) {
  for (const VideoCodec codec : {VideoCodec::kH264, VideoCodec::kHevc}) {
    const auto units = test_support::EncodeVideo(
        SolidColourPainter({}), {.codec = codec, .width = 1920, .height = 1080, .frames = 2});
    const media::Codec name =
        codec == VideoCodec::kHevc ? media::Codec::kHevc : media::Codec::kH264;
    const auto size = media::GetWidthHeight(name, units[0].data);
    ASSERT_TRUE(size);
    EXPECT_EQ(size->width, 1920);
    EXPECT_EQ(size->height, 1088);
    EXPECT_EQ(media::GetShownSize(name, units[0].data)->height, 1080);
    EXPECT_FALSE(media::GetWidthHeight(name, units[1].data));
    EXPECT_FALSE(media::GetWidthHeight(name, {}));
  }
}

}  // namespace
