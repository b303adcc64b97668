/*
 * Sends encoded video through the decoder and checks the pictures, times, snapshots and lens
 * circles that come out. The streams come from the test encoder, from ffmpeg or from a bitstream
 * built by hand. They pass through SendFrame into DecodeVideo, whose optional picture is compared
 * with a painted or separately decoded one. The decoder keeps its place in the stream, the waiting
 * snapshots and the lens circle between calls, so the order of calls within a test is part of what
 * is tested. The player, the colour conversion and the size parser are called directly.
 */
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

// The number of bytes comes from the new picture, so the source must hold rows of exactly its
// width, without gaps between them.
Picture ToTestPicture(const media::Picture& from) {
  Picture picture(from.width, from.height);
  std::copy_n(from.rgba.get(), picture.rgba.size(), picture.rgba.begin());
  return picture;
}

const char* GetCodecName(VideoCodec codec) {
  return codec == VideoCodec::kHevc ? "H265" : "H264";
}

// Encodes a single frame. If the encoder returns nothing, at() throws and the test fails instead
// of reading from an empty vector.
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
  // One decoder handles all parts, so each new part changes the size or the codec in mid-stream.
  // The part with B frames comes last, because pictures that it holds back would otherwise turn up
  // among those of a following part.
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
    // The reference is decoded from the same units, not painted, so losses in encoding don't
    // matter and the pixels can be compared exactly.
    const std::vector<Picture> expected = test_support::DecodeVideo(units, codec);
    std::vector<Picture> pictures;
    for (AccessUnit unit : units) {
      if (codec == VideoCodec::kH264) {  // put a delimiter before the parameter sets
        // This is a start code followed by a unit of type 9, the access unit delimiter of H.264.
        // H.265 has a different unit header, so these bytes would be wrong there. The loop copies
        // each unit, so the insertion doesn't change the list.
        const uint8_t delimiter[] = {0, 0, 0, 1, 9, 0xf0};
        unit.data.insert(unit.data.begin(), std::begin(delimiter), std::end(delimiter));
      }
      if (const auto picture = decoder.DecodeVideo(device.SendFrame(unit, GetCodecName(codec))))
        pictures.push_back(ToTestPicture(*picture));
    }
    // Without B frames, each frame immediately returns its own picture.
    ASSERT_GE(pictures.size(), expected.size() - bFrames);
    // Pictures still held back at the end can only be the last ones, so the indexes match from 0.
    // With 6 frames and 2 B frames, at least 4 pictures are compared.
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
      // These times rise in the order of sending, which isn't the order of display when there are
      // B frames. Passing them on unchanged with the reordered pictures would make the times jump
      // back.
      if (hasSendTimes) units[i].ms = 40 * i;
      if (const auto picture = decoder.DecodeVideo(device.SendFrame(units[i], "H264")))
        times.push_back(picture->ms);
    }
    // This also keeps begin() + 10 below within the vector. The first 10 times aren't checked for
    // order, and equal neighbours are accepted.
    ASSERT_GT(times.size(), 40);
    EXPECT_TRUE(std::is_sorted(times.begin() + 10, times.end())) << hasSendTimes;
  }
}

TEST(Decoder, RemovesPaddingLinesAtTheBottom) {
  // The encoder gets codedHeight as the real picture height, so the stream itself doesn't mark the
  // extra lines as padding. The decoder must infer them from the size: 1920 x 1088 must become
  // 1080 lines high. The row with 1080 checks that a picture whose stream already crops it isn't
  // cut again.
  const struct {
    int width, codedHeight, shownHeight;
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
  for (const auto& [width, codedHeight, shownHeight] : kSizes) {
    const auto picture = decoder.DecodeVideo(
        device.SendFrame(KeyFrame(SolidColourPainter({}), width, codedHeight), "H264"));
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->width, width);
    EXPECT_EQ(picture->height, shownHeight) << width << " x " << codedHeight;
  }
}

TEST(Decoder, DecodesPicturesOfAnyWidthCompletely) {
  // None of these widths is a multiple of 16, so the coded rows are wider than the picture: 350
  // pixels need 22 blocks, which is 352 pixels.
  for (const int width : {328, 350, 1366}) {
    Device device;
    VUDerev decoder;
    const Colour colour{200, 100, 50};
    const auto picture = decoder.DecodeVideo(
        device.SendFrame(KeyFrame(SolidColourPainter(colour), width, 200), "H264"));
    ASSERT_TRUE(picture);
    Picture expected(width, 200);
    expected.Fill(0, 0, width, 200, colour);
    // The mean covers the whole picture, so columns left unconverted at the right edge or shifted
    // rows raise it. The limit leaves room for rounding in the encoder and the colour conversion.
    EXPECT_LT(test_support::MeanColourDifference(ToTestPicture(*picture), expected), 3) << width;
  }
}

TEST(Decoder, KeepsColoursWithAnyPixelFormatAndMatrix) {
  // The first five options vary the value range, the chroma resolution and the bit depth. In the
  // last two, the filter converts the pixels with a matrix and -colorspace only labels the stream,
  // so both must name the same matrix.
  for (const std::string options :
       {"-pix_fmt yuvj420p", "-pix_fmt yuv422p", "-pix_fmt yuv444p", "-pix_fmt yuv420p10",
        "-pix_fmt yuv422p10",
        "-pix_fmt yuv420p -vf scale=out_color_matrix=bt601 -colorspace smpte170m",
        "-pix_fmt yuv420p -vf scale=out_color_matrix=bt709 -colorspace bt709"}) {
    // Tuning for zero latency turns off B frames, so the decoder needn't wait for another frame
    // before it returns this one. The final "-" sends the stream to standard output, where
    // GetCommandOutput reads it.
    const std::string stream = GetCommandOutput(
        "ffmpeg -v error -f lavfi -i color=c=0xc83214:s=320x240 -frames:v 1 -c:v libx264 "
        "-tune zerolatency " +
        options + " -f h264 -");
    Device device;
    VUDerev decoder;
    const AccessUnit unit{{stream.begin(), stream.end()}, true};
    const auto picture = decoder.DecodeVideo(device.SendFrame(unit, "H264"));
    ASSERT_TRUE(picture) << options;
    // The bottom right pixel is right only if the conversion reaches the last row and column. The
    // expected values are the bytes of 0xc83214: 0xc8 = 200, 0x32 = 50 and 0x14 = 20.
    const Colour colour = ToTestPicture(*picture).At(319, 239);
    EXPECT_NEAR(colour.red, 200, 4) << options;
    EXPECT_NEAR(colour.green, 50, 4) << options;
    EXPECT_NEAR(colour.blue, 20, 4) << options;
  }
}

TEST(Decoder, DoesNotReuseThePixelsOfAPictureInUse) {
  Device device;
  VUDerev decoder;
  // The first picture must stay alive while the second is decoded. If both shared one buffer, the
  // first would now be green.
  const auto first =
      decoder.DecodeVideo(device.SendFrame(KeyFrame(SolidColourPainter({255, 0, 0})), "H264"));
  const auto second =
      decoder.DecodeVideo(device.SendFrame(KeyFrame(SolidColourPainter({0, 255, 0})), "H264"));
  ASSERT_TRUE(first && second);
  EXPECT_GT(ToTestPicture(*first).At(5, 5).red, 200);
  EXPECT_GT(ToTestPicture(*second).At(5, 5).green, 200);
}

TEST(Decoder, BeginsANewStreamAtItsKeyFrame) {
  const std::vector<AccessUnit> units =
      test_support::EncodeVideo(test_support::PaintTestPicture, {.frames = 3});
  Device device;
  VUDerev decoder;
  EXPECT_FALSE(decoder.DecodeVideo(device.SendFrame(units[1], "H264")));
  EXPECT_TRUE(decoder.DecodeVideo(device.SendFrame(units[0], "H264")));
  decoder.RestartDecodingAtKeyFrame();
  // The key frame that this unit depends on was decoded just before, so only the restart can be
  // the reason for refusing it.
  EXPECT_FALSE(decoder.DecodeVideo(device.SendFrame(units[1], "H264")));
  EXPECT_TRUE(decoder.DecodeVideo(device.SendFrame(units[0], "H264")));
}

TEST(Decoder, LogsAnUndecodableStreamOnlyOnce) {
  const std::string photo =
      GetCommandOutput("ffmpeg -v error -f lavfi -i testsrc=s=320x240 -frames:v 1 -f mjpeg -");
  const AccessUnit unknown{{photo.begin(), photo.end()}, true};
  Device device;
  VUDerev decoder;
  // Each call starts a new stream and sends the same frame three times. The capture must be ended
  // before the next one begins, because GoogleTest allows one at a time.
  const auto decodeAndGetLog = [&](const AccessUnit& unit) {
    decoder.RestartDecodingAtKeyFrame();
    testing::internal::CaptureStderr();
    for (int i = 0; i < 3; ++i) decoder.DecodeVideo(device.SendFrame(unit, "MJPEG"));
    return testing::internal::GetCapturedStderr();
  };
  // The second round shows that the message is limited to once per stream, not once per decoder:
  // it must appear again after a restart.
  for (int stream = 0; stream < 2; ++stream) {
    const std::string log = decodeAndGetLog(unknown);
    EXPECT_THAT(log, testing::HasSubstr("can't be decoded"));
    EXPECT_EQ(std::ranges::count(log, '\n'), 1) << log;
  }
  // H.264 under an unknown name can be decoded.
  EXPECT_EQ(decodeAndGetLog(KeyFrame(SolidColourPainter({}))), "");
}

TEST(Decoder, SnapshotContainsTheNextPicture) {
  const std::filesystem::path folder = testing::TempDir();
  const std::string full = folder / ("full" + std::to_string(getpid()) + ".png");
  const std::string small = folder / ("small" + std::to_string(getpid()) + ".png");
  Device device;
  VUDerev decoder;
  std::vector<bool> written;
  const auto onWritten = [&](bool isWritten) { written.push_back(isWritten); };
  // All four requests wait for the same picture. The single DecodeVideo call below must serve them
  // in this order and run the callbacks before it returns, as the results are checked without
  // waiting.
  decoder.CaptureImage(full, true, onWritten);
  decoder.CaptureImage(small, false, onWritten);
  decoder.CaptureImage(folder / "no such folder" / "x.png", true, onWritten);
  decoder.CaptureImage("/dev/null", true, onWritten);  // not a regular file
  const Painter painter =
      test_support::QuadrantsPainter({255, 0, 0}, {0, 200, 0}, {0, 0, 255}, {90, 90, 90});
  const auto picture = decoder.DecodeVideo(device.SendFrame(KeyFrame(painter), "H264"));
  ASSERT_TRUE(picture);
  EXPECT_EQ(written, (std::vector{true, true, false, false}));

  // Read the snapshots back with ffmpeg.
  const auto readAndDelete = [](const std::string& path, int width, int height) {
    Picture image(width, height);
    const std::string pixels = path + ".rgba";
    const std::string command =
        "ffmpeg -v error -y -i '" + path + "' -f rawvideo -pix_fmt rgba '" + pixels + "'";
    EXPECT_EQ(std::system(command.c_str()), 0);
    // Raw pixels have no header, so the file size proves the dimensions: 640 x 480 x 4 = 1,228,800
    // bytes, or 40,000 for the small image.
    EXPECT_EQ(std::filesystem::file_size(pixels), image.rgba.size());
    std::ifstream(pixels, std::ios::binary)
        .read(reinterpret_cast<char*>(image.rgba.data()), image.rgba.size());
    std::filesystem::remove(pixels);
    std::filesystem::remove(path);
    return image;
  };
  // PNG is lossless, so the full snapshot must match exactly. The small one is compared with the
  // same pattern painted at 100 x 100, with a tolerance for encoding and scaling.
  EXPECT_EQ(readAndDelete(full, 640, 480).rgba, ToTestPicture(*picture).rgba);
  Picture thumbnail(100, 100);
  painter(thumbnail, 0, 0);
  EXPECT_LT(test_support::MeanColourDifference(readAndDelete(small, 100, 100), thumbnail), 10);
}

// An older snapshot must remain until the new one is complete. The test limits the size of files to
// simulate a full disk.
TEST(Decoder, SnapshotReplacesAnOlderFileOnlyOnceComplete) {
  const std::filesystem::path folder = testing::TempDir() + "snapshots" + std::to_string(getpid());
  std::filesystem::create_directory(folder);
  // The file name has the greatest length allowed, so a temporary file can't be named by appending
  // something to it.
  const std::string path = folder / (std::string(NAME_MAX - 4, 'x') + ".png");
  std::ofstream(path) << "older";
  Device device;
  VUDerev decoder;
  std::vector<bool> written;
  const auto capture = [&] {
    decoder.CaptureImage(path, true, [&](bool isWritten) { written.push_back(isWritten); });
    decoder.DecodeVideo(device.SendFrame(KeyFrame(SolidColourPainter({})), "H264"));
  };
  // By default this signal ends the process when a file grows past the limit. When it is ignored,
  // the write fails with an error that the decoder can handle.
  const auto previousHandler = std::signal(SIGXFSZ, SIG_IGN);
  rlimit limit{};
  getrlimit(RLIMIT_FSIZE, &limit);
  // Only the soft limit is lowered, because a process without privileges couldn't raise the hard
  // limit again.
  const rlimit small{.rlim_cur = 100'000, .rlim_max = limit.rlim_max};
  setrlimit(RLIMIT_FSIZE, &small);
  capture();
  setrlimit(RLIMIT_FSIZE, &limit);
  std::signal(SIGXFSZ, previousHandler);
  // The five bytes are the text "older", so the failed attempt left the old file as it was.
  EXPECT_EQ(std::filesystem::file_size(path), 5);
  capture();
  // This is 921,600 bytes. Even a picture of one colour takes more than three bytes per pixel,
  // which is why the limit of 100,000 bytes above is sure to interrupt the writing.
  EXPECT_GT(std::filesystem::file_size(path), 640 * 480 * 3);
  EXPECT_EQ(written, (std::vector{false, true}));

  // A user who may write to the file but not create files in the folder can still replace the
  // snapshot.
  std::ofstream(path) << "older";
  std::filesystem::permissions(path, std::filesystem::perms{0666});
  std::filesystem::permissions(folder, std::filesystem::perms{0555});
  constexpr uid_t kNobody = 65534;
  // Root may create files whatever the mode of the folder, so the test needs another user. Without
  // root the call changes nothing, but then mode 0555 already stops the owner.
  const int previousUser = setfsuid(kNobody);  // this thread now accesses files as "nobody"
  capture();
  setfsuid(previousUser);
  // Without write permission, remove_all below couldn't delete the file when run by an ordinary
  // user.
  std::filesystem::permissions(folder, std::filesystem::perms{0755});
  EXPECT_GT(std::filesystem::file_size(path), 640 * 480 * 3);
  EXPECT_TRUE(written.back());
  // Only the snapshot may be in the folder; a second entry would be a leftover temporary file.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1);
  std::filesystem::remove_all(folder);
}

TEST(Decoder, WaitingSnapshotsFailWhenTheDeviceChanges) {
  const std::string path = testing::TempDir() + std::to_string(getpid()) + ".png";
  Device device;
  VUDerev decoder;
  std::vector<bool> written;
  decoder.CaptureImage(path, true, [&](bool isWritten) { written.push_back(isWritten); });
  decoder.ResetData();
  ASSERT_TRUE(decoder.DecodeVideo(device.SendFrame(KeyFrame(SolidColourPainter({})), "H264")));
  // The callback must run exactly once, with false. The picture decoded after the reset must not
  // fulfil the old request.
  EXPECT_EQ(written, std::vector{false});
  EXPECT_FALSE(std::filesystem::exists(path));
}

// Returns an H.264 key frame with a grey picture of any size. Each block of 16 x 16 pixels takes
// only one byte. An encoder isn't used because it would need gigabytes of memory.
std::vector<uint8_t> GreyKeyFrame(int width, int height) {
  std::vector<uint8_t> data;
  int bits = 0;
  // Appends the lowest count bits of value, highest first, and starts a new byte after every eight
  // bits. No escape bytes are inserted, so a unit must not contain two zero bytes followed by a
  // byte below 4.
  const auto putBits = [&](unsigned value, int count) {
    while (--count >= 0) {
      if (bits++ % 8 == 0) data.push_back(0);
      data.back() |= (value >> count & 1) << (7 - (bits - 1) % 8);
    }
  };
  const auto putNumber = [&](unsigned value) {  // in Exp-Golomb code
    // The code is value + 1 in binary, preceded by one zero fewer than it has digits. For 7 this
    // is 8 = 1000, written in 7 bits as 0001000. Values must stay below 65,535 so that the count
    // doesn't exceed the 32 bits putBits can shift.
    putBits(value + 1, 2 * std::bit_width(value + 1) - 1);
  };
  const auto beginUnit = [&](unsigned type) {
    putBits(1, 32);
    putBits(type, 8);
  };
  // Adds the closing 1 bit. The rest of the byte is already zero, and resetting the counter makes
  // the next unit start on a new byte.
  const auto endUnit = [&] {
    putBits(1, 1);
    bits = 0;
  };

  beginUnit(0x67);  // sequence parameter set
  putBits(66, 8);   // baseline profile
  putBits(0, 8);
  putBits(62, 8);  // level 6.2
  for (const int value : {0, 0, 2, 1}) putNumber(value);
  putBits(0, 1);
  // The size is stored in blocks, less one: 7680 gives 479. Both sides must be multiples of 16, or
  // the remainder is lost.
  putNumber(width / 16 - 1);
  putNumber(height / 16 - 1);
  putBits(0b1000, 4);  // no interlaced video
  endUnit();

  beginUnit(0x68);  // picture parameter set
  for (const int value : {0, 0}) putNumber(value);
  putBits(0, 2);
  for (const int value : {0, 0, 0}) putNumber(value);
  putBits(0, 3);
  for (const int value : {0, 0, 0}) putNumber(value);
  putBits(0, 3);
  endUnit();

  beginUnit(0x65);  // slice of a key frame
  for (const int value : {0, 7, 0}) putNumber(value);
  putBits(0, 4);
  putNumber(0);
  putBits(0, 2);
  putNumber(0);
  // For 16000 x 16000 this makes 1,000,000 blocks and so about 1 MB of data, while the picture
  // would take 1,024,000,000 bytes as RGBA.
  for (int block = 0; block < width / 16 * (height / 16); ++block) putBits(0b0010'0111, 8);
  endUnit();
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
  // Linux reports the peak in kilobytes. It never falls, so the test sees only growth beyond what
  // the process had used before. The allowance of 300 MB is less than even one such picture with
  // 4:2:0 planes, which takes 384 MB.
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
      // Half the chord at this row, by Pythagoras: with radius 180, a row 108 from the middle
      // gives 144. The centre is at x = 300, not in the middle of a picture 640 wide, so a
      // detector that assumes the middle fails.
      const int halfWidth = std::sqrt(radius * radius - (y - middle) * (y - middle));
      picture.Fill(300 - halfWidth, y, 2 * halfWidth, 1, {220, 220, 220});
    }
  };
}

TEST(Decoder, DetectsALensCircleThatTheDeviceDoesNotAnnounce) {
  const auto paintLamp = [](Picture& picture, int, int64_t) {
    picture.Fill(280, 220, 60, 40, {255, 255, 255});
  };
  // The pictures run through one decoder, so each expected radius depends on those before. Zero
  // means that no circle is known yet. A larger circle replaces a smaller one, but a darker or
  // smaller view must not shrink it.
  const struct {
    const char* name;
    Painter painter;
    int radius;
  } pictures[] = {{"night", SolidColourPainter({}), 0},          {"a lamp", paintLamp, 0},
                  {"dawn", PaintLensCircle(180), 180},           {"day", PaintLensCircle(220), 220},
                  {"the next night", PaintLensCircle(180), 220}, {"a lamp", paintLamp, 220}};
  Device device;
  VUDerev decoder;
  decoder.DetectCircle();
  for (const auto& [name, painter, radius] : pictures) {
    ASSERT_TRUE(decoder.DecodeVideo(device.SendFrame(KeyFrame(painter), "H264")));
    const LensCircle found = decoder.GetFisheyeParameter();
    EXPECT_NEAR(found.radius, radius, 3) << name;
    EXPECT_NEAR(found.x, radius ? 300 : 0, 3) << name;
    EXPECT_NEAR(found.y, radius ? 240 : 0, 3) << name;
  }
  // When the picture size changes, the circle is detected again.
  ASSERT_TRUE(
      decoder.DecodeVideo(device.SendFrame(KeyFrame(PaintLensCircle(160), 640, 360), "H264")));
  // 160 is less than the 220 found before, so it would be ignored if the old circle survived the
  // change of size.
  EXPECT_NEAR(decoder.GetFisheyeParameter().radius, 160, 3);
}

TEST(Decoder, KeepsTheAnnouncedLensCircle) {
  Device device;
  VUDerev decoder;
  decoder.DetectCircle();
  decoder.UpdateCircleParameter({.x = 320, .y = 200, .radius = 150});
  decoder.DetectCircle();  // must have no effect, because the circle is already known
  // The picture shows a circle of radius 200, which would replace the announced 150 if detection
  // were running.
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
  // The circle counts in pixels of the first picture. At 640 x 360 its radius becomes 530 * 360 /
  // 1080 = 176, rounded down. Back at 1920 x 1080 it must be 530 again, so scaling has to start
  // from the announced circle: tripling 176 would give 528.
  for (const auto& [width, height] :
       {std::pair(1920, 1080), {1280, 720}, {640, 360}, {1920, 1080}}) {
    ASSERT_TRUE(decoder.DecodeVideo(
        device.SendFrame(KeyFrame(SolidColourPainter({}), width, height), "H264")));
    const LensCircle circle = decoder.GetFisheyeParameter();
    EXPECT_EQ(circle.x, 900 * width / 1920);
    EXPECT_EQ(circle.y, height / 2);
    EXPECT_EQ(circle.radius, 530 * height / 1080);
  }
  // The next picture has another size than the previous one. The new circle must be measured in
  // pixels of the next picture.
  decoder.UpdateCircleParameter({.x = 320, .y = 180, .radius = 170});
  ASSERT_TRUE(
      decoder.DecodeVideo(device.SendFrame(KeyFrame(SolidColourPainter({}), 640, 360), "H264")));
  // Measured in pixels of the previous picture, the radius would be scaled to 170 * 360 / 1080 =
  // 56.
  EXPECT_EQ(decoder.GetFisheyeParameter().radius, 170);
}

// The memory after the planes may not be accessible. In this test it isn't.
TEST(PictureConvert, DoesNotReadBeyondThePlanes) {
  constexpr int kWidth = 100, kHeight = 40;
  constexpr size_t kPageSize = 4096;
  void* const pages =
      mmap(nullptr, 3 * kPageSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  ASSERT_NE(pages, MAP_FAILED);
  // The third page begins here and is made inaccessible, so a read of even one byte past a plane
  // that ends here crashes the test.
  uint8_t* const end = static_cast<uint8_t*>(pages) + 2 * kPageSize;
  ASSERT_EQ(mprotect(end, kPageSize, PROT_NONE), 0);
  std::fill_n(end - kWidth * kHeight, kWidth * kHeight, 128);
  // The chroma plane is the last quarter of the brightness plane, 50 x 20 = 1000 bytes, so both
  // end at the barrier. They can overlap because every byte is 128.
  const uint8_t* const chroma = end - kWidth * kHeight / 4;
  std::vector<uint8_t> rgba(4 * kWidth * kHeight);
  EXPECT_TRUE(media::ConvertYv12ToRgba(end - kWidth * kHeight, chroma, chroma, kWidth, kWidth / 2,
                                       kWidth, kHeight, rgba.data()));
  // This is the blue value of the last pixel. Brightness ranges from 16 to 235, so 128 becomes
  // (128 - 16) * 255 / 219, about 130.
  EXPECT_NEAR(rgba[rgba.size() - 2], 130, 2);
  EXPECT_FALSE(media::ConvertYv12ToRgba(chroma, nullptr, chroma, 2, 1, 2, 2, rgba.data()));
  // The chroma rows are 99 / 2 = 49 bytes apart, one fewer than the 50 samples that 99 pixels
  // touch. The conversion must accept this too.
  constexpr int kOddWidth = 99;
  EXPECT_TRUE(media::ConvertYv12ToRgba(end - kWidth * kHeight, chroma, chroma, kOddWidth,
                                       kOddWidth / 2, kOddWidth, 20, rgba.data()));
  munmap(pages, 3 * kPageSize);
}

TEST(PictureSize, ReadsTheCodedSizeWithAndWithoutADelimiter) {
  for (const VideoCodec codec : {VideoCodec::kH264, VideoCodec::kHevc}) {
    const auto units = test_support::EncodeVideo(
        SolidColourPainter({}), {.codec = codec, .width = 1920, .height = 1080, .frames = 2});
    const media::Codec mediaCodec =
        codec == VideoCodec::kHevc ? media::Codec::kHevc : media::Codec::kH264;
    // The coded height is rounded up to a multiple of 16, so 1080 becomes 1088, while GetShownSize
    // returns the height without padding. The second unit and empty data contain no size, so the
    // result must be empty.
    const auto size = media::GetWidthHeight(mediaCodec, units[0].data);
    ASSERT_TRUE(size);
    EXPECT_EQ(size->width, 1920);
    EXPECT_EQ(size->height, 1088);
    EXPECT_EQ(media::GetShownSize(mediaCodec, units[0].data)->height, 1080);
    EXPECT_FALSE(media::GetWidthHeight(mediaCodec, units[1].data));
    EXPECT_FALSE(media::GetWidthHeight(mediaCodec, {}));
  }
}

}  // namespace
