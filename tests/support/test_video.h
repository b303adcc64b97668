// Real video for tests: painted pictures, encoded by libx264 or libx265 into the access units that
// a camera sends, and FFmpeg's own decoding of them to compare with.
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

// 8-bit RGBA, rows from top to bottom without gaps.
struct Picture {
  Picture(int width, int height);  // opaque black

  Colour At(int x, int y) const;
  // Fills a rectangle, as far as it lies inside the picture.
  void Fill(int left, int top, int width, int height, Colour colour);

  int width;
  int height;
  std::vector<uint8_t> rgba;
};

// The mean difference of the colour values, 0 (equal) to 255. Pictures of different sizes give 255.
double MeanDifference(const Picture& a, const Picture& b);

// Paints the frame of a number, which is shown so many milliseconds after the first, on black.
using Painter = std::function<void(Picture& picture, int frame, int64_t ms)>;

// Colour bars, a moving square, a clock (seconds and hundredths) and the frame's number as a row of
// blocks at the bottom edge.
void PaintTestPicture(Picture& picture, int frame, int64_t ms);
// The clock alone, in its place.
void PaintClock(Picture& picture, int64_t ms, Colour colour = {255, 255, 255});
// 4 units wide and 7 high.
void PaintDigit(Picture& picture, int digit, int left, int top, int unit, Colour colour);
Painter SolidColour(Colour colour);
Painter Quadrants(Colour topLeft, Colour topRight, Colour bottomLeft, Colour bottomRight);

// The frame's number (modulo 65536) read from a test picture that may have been decoded or scaled;
// -1 for any other picture.
int FrameNumber(const Picture& picture);

enum class VideoCodec { kH264, kHevc };

struct VideoOptions {
  VideoCodec codec = VideoCodec::kH264;
  int width = 320;  // width and height are even
  int height = 240;
  int framesPerSecond = 25;
  int frames = 50;
  int keyFrameDistance = 25;
  int bFrames = 0;  // between two other frames; the access units then stand in decoding order
};

// One frame in Annex B; a key frame begins with its parameter sets.
struct AccessUnit {
  std::vector<uint8_t> data;
  bool key = false;
  int64_t ms = 0;  // when it is shown, from 0 on
};

std::vector<AccessUnit> EncodeVideo(const Painter& painter, const VideoOptions& options = {});

// Every picture in the order of display.
std::vector<Picture> DecodeVideo(const std::vector<AccessUnit>& units,
                                 VideoCodec codec = VideoCodec::kH264);

}  // namespace test_support
