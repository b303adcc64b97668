// Real video for tests. Paints pictures, encodes them with libx264 or libx265 into access units
// like those of a camera, and decodes them again with FFmpeg for comparison.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

namespace test_support {

struct Colour {
  uint8_t red = 0;
  uint8_t green = 0;
  uint8_t blue = 0;
};

// A picture with 8-bit RGBA pixels. Its rows run from top to bottom, without padding.
struct Picture {
  Picture(int width, int height);  // filled with opaque black

  Colour At(int x, int y) const;
  // Fills a rectangle. Parts of it outside the picture are ignored.
  void Fill(int left, int top, int width, int height, Colour colour);

  int width;
  int height;
  std::vector<uint8_t> rgba;
};

// Returns the mean difference between the colour values of two pictures, from 0 (equal) to 255.
// Returns 255 if the pictures have different sizes.
double MeanColourDifference(const Picture& a, const Picture& b);

// Paints a frame of a video. "picture" is black at first, "frame" is the frame's number, and "ms"
// is its time in the video.
using Painter = std::function<void(Picture& picture, int frame, int64_t ms)>;

// Paints colour bars, a moving square, a clock (seconds and hundredths) and, as a row of blocks at
// the bottom edge, the frame's number.
void PaintTestPicture(Picture& picture, int frame, int64_t ms);
// Paints only the clock, in the same position as PaintTestPicture.
void PaintClock(Picture& picture, int64_t ms, Colour colour = {255, 255, 255});
// Paints a digit that is 4 units wide and 7 units high. "unit" is in pixels.
void PaintDigit(Picture& picture, int digit, int left, int top, int unit, Colour colour);
Painter SolidColourPainter(Colour colour);
Painter QuadrantsPainter(Colour topLeft, Colour topRight, Colour bottomLeft, Colour bottomRight);

// Reads the frame's number (modulo 65536) from a picture that PaintTestPicture has painted. The
// picture may have been encoded, decoded and scaled. Returns -1 for any other picture.
int ReadFrameNumber(const Picture& picture);

enum class VideoCodec { kH264, kHevc };

struct VideoOptions {
  VideoCodec codec = VideoCodec::kH264;
  int width = 320;  // width and height must be even
  int height = 240;
  int framesPerSecond = 25;
  int frames = 50;
  int keyFrameDistance = 25;
  // Number of B-frames between two other frames. With B-frames, the access units are in decoding
  // order, not in display order.
  int bFrames = 0;
};

// One encoded frame in the Annex B format. A key frame begins with its parameter sets.
struct AccessUnit {
  std::vector<uint8_t> data;
  bool key = false;
  int64_t ms = 0;  // display time; the first frame has 0
};

std::vector<AccessUnit> EncodeVideo(const Painter& painter, const VideoOptions& options = {});

// Returns all decoded pictures in display order.
std::vector<Picture> DecodeVideo(const std::vector<AccessUnit>& units,
                                 VideoCodec codec = VideoCodec::kH264);

}  // namespace test_support
