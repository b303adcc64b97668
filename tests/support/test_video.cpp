/*
 * Takes pictures through a codec and back. EncodeVideo lets a Painter fill a new RGBA picture for
 * each frame, converts it to the encoder's planar format and collects the packets as access units;
 * DecodeVideo reverses this. Timestamps inside the encoder count frames, and they become
 * milliseconds only in the access units. PaintNumber and ReadFrameNumber share a layout of
 * coloured blocks, through which a frame can still be recognised after lossy encoding, so the two
 * must change together.
 */
#include "test_support/test_video.h"

extern "C" {
#include <libavutil/opt.h>
#include <libswscale/swscale.h>
}

#include <algorithm>
#include <cstdlib>

#include "test_support/ffmpeg_handles.h"

namespace test_support {
namespace {

constexpr Colour kWhite{255, 255, 255};
constexpr Colour kBlack{0, 0, 0};

constexpr int kNumberBits = 16;
// In both colours exactly one of red and blue is high. ReadFrameNumber relies on this to reject
// pictures without a number.
constexpr Colour kBitSet{255, 255, 0};
constexpr Colour kBitClear{0, 0, 255};

// The seven segments of each digit, as on a digital clock; 1 means lit. They are listed clockwise
// from the top, with the middle segment last.
constexpr const char* kDigits[] = {"1111110", "0110000", "1101101", "1111001", "0110011",
                                   "1011011", "1011111", "1110000", "1111111", "1111011"};

int NumberRowHeight(const Picture& picture) {
  return picture.height / 15;
}

void PaintNumber(Picture& picture, int frame) {
  const int height = NumberRowHeight(picture);
  for (int bit = 0; bit < kNumberBits; ++bit) {
    // Both edges are computed from the full width, so the blocks meet without gaps even if it
    // isn't divisible by 16. At a width of 100 the first blocks are 0 to 6 and 6 to 12, and the
    // last ends at 100.
    const int left = bit * picture.width / kNumberBits;
    const int right = (bit + 1) * picture.width / kNumberBits;
    // The lowest bit is on the left: frame 5 has blocks 0 and 2 in yellow and the others in blue.
    picture.Fill(left, picture.height - height, right - left, height,
                 frame >> bit & 1 ? kBitSet : kBitClear);
  }
}

AVCodecID CodecId(VideoCodec codec) {
  return codec == VideoCodec::kHevc ? AV_CODEC_ID_HEVC : AV_CODEC_ID_H264;
}

FfmpegHandle<AVCodecContext> OpenVideoEncoder(const VideoOptions& options) {
  const bool hevc = options.codec == VideoCodec::kHevc;
  // The encoders are chosen by name because the private options below belong to libx264 and
  // libx265.
  auto encoder = NewCodecContext(avcodec_find_encoder_by_name(hevc ? "libx265" : "libx264"));
  encoder->width = options.width;
  encoder->height = options.height;
  encoder->pix_fmt = AV_PIX_FMT_YUV420P;
  encoder->time_base = {1, options.framesPerSecond};
  encoder->framerate = {options.framesPerSecond, 1};
  // The same value as largest and smallest distance makes the key frames regular.
  encoder->gop_size = options.keyFrameDistance;
  encoder->keyint_min = options.keyFrameDistance;
  encoder->max_b_frames = options.bFrames;
  av_opt_set(encoder->priv_data, "preset", "ultrafast", 0);
  // This tuning makes the encoder return frames without delay, which doesn't go together with
  // B-frames, as they have to wait for a later frame.
  if (options.bFrames == 0) av_opt_set(encoder->priv_data, "tune", "zerolatency", 0);
  av_opt_set(encoder->priv_data, "crf", "20", 0);
  av_opt_set(encoder->priv_data, "forced-idr", "1", 0);
  // Make key frames only at the distance that the caller has chosen, not at scene changes.
  if (hevc) {
    av_opt_set(encoder->priv_data, "x265-params",
               "scenecut=0:open-gop=0:pools=none:frame-threads=1:log-level=none", 0);
  } else {
    av_opt_set(encoder->priv_data, "x264-params", "scenecut=0:open-gop=0", 0);
  }
  ThrowIfFailed(avcodec_open2(encoder.get(), nullptr, nullptr), "open the video encoder");
  return encoder;
}

// Converts pictures between RGBA and the codecs' planar format.
class PixelConverter {
 public:
  // Input and output have the same size, so only the pixel format changes.
  PixelConverter(int width, int height, AVPixelFormat from, AVPixelFormat to)
      : height_(height),
        scaler_(sws_getContext(width, height, from, width, height, to, SWS_BICUBIC, nullptr,
                               nullptr, nullptr)) {
    if (!scaler_) throw std::runtime_error("FFmpeg can't convert pictures of this size");
  }
  ~PixelConverter() { sws_freeContext(scaler_); }
  // The object owns the scaler, and a copy would free it a second time.
  PixelConverter(const PixelConverter&) = delete;
  PixelConverter& operator=(const PixelConverter&) = delete;

  void Convert(const uint8_t* const* from, const int* fromStride, uint8_t* const* to,
               const int* toStride) {
    sws_scale(scaler_, from, fromStride, 0, height_, to, toStride);
  }

 private:
  const int height_;
  SwsContext* const scaler_;
};

// Size and format come from the decoded frame itself, so the caller needn't know what the decoder
// has chosen.
Picture ToPicture(const AVFrame& frame) {
  Picture picture(frame.width, frame.height);
  PixelConverter converter(frame.width, frame.height, static_cast<AVPixelFormat>(frame.format),
                           AV_PIX_FMT_RGBA);
  uint8_t* const rows[] = {picture.rgba.data()};
  const int stride[] = {4 * picture.width};
  converter.Convert(frame.data, frame.linesize, rows, stride);
  return picture;
}

}  // namespace

Picture::Picture(int width, int height)
    : width(width), height(height), rgba(static_cast<size_t>(4) * width * height) {
  // The vector starts with zeros, which would be transparent; Fill also sets alpha to 255.
  Fill(0, 0, width, height, kBlack);
}

// A position past the end of the data throws std::out_of_range, but an x beyond the right edge can
// land in the next row.
Colour Picture::At(int x, int y) const {
  const uint8_t* pixel = &rgba.at((static_cast<size_t>(y) * width + x) * 4);
  return {pixel[0], pixel[1], pixel[2]};
}

void Picture::Fill(int left, int top, int fillWidth, int fillHeight, Colour colour) {
  // The far edges must be computed before left and top are clamped. A rectangle with left = -5 and
  // a width of 10 ends at 5; after clamping it would end at 10.
  const int right = std::min(left + fillWidth, width);
  const int bottom = std::min(top + fillHeight, height);
  left = std::max(left, 0);
  top = std::max(top, 0);
  if (left >= right || top >= bottom) return;

  const auto row = [&](int y) {
    return rgba.begin() + (static_cast<ptrdiff_t>(y) * width + left) * 4;
  };
  const ptrdiff_t length = static_cast<ptrdiff_t>(right - left) * 4;
  const uint8_t pixel[] = {colour.red, colour.green, colour.blue, 255};
  // Writes the first row pixel by pixel, then copies it to the rows below.
  for (ptrdiff_t i = 0; i < length; ++i) row(top)[i] = pixel[i % 4];
  for (int y = top + 1; y < bottom; ++y) std::copy_n(row(top), length, row(y));
}

double MeanColourDifference(const Picture& a, const Picture& b) {
  if (a.width != b.width || a.height != b.height) return 255;
  double sum = 0;
  for (size_t i = 0; i < a.rgba.size(); ++i) {
    // Skips every fourth byte, which is alpha, so the sum is divided by three values per pixel.
    if (i % 4 != 3) sum += std::abs(a.rgba[i] - b.rgba[i]);
  }
  return sum / (3.0 * a.width * a.height);
}

// The digit must be from 0 to 9, because it is used as an index without a check.
void PaintDigit(Picture& picture, int digit, int left, int top, int unit, Colour colour) {
  struct Segment {
    int x, y, width, height;
  };
  // In units, and in the same order as the characters in kDigits. The digit 1, "0110000", lights
  // entries 1 and 2, which together form the right edge from 0 to 7.
  constexpr Segment kSegments[] = {{0, 0, 4, 1}, {3, 0, 1, 4}, {3, 3, 1, 4}, {0, 6, 4, 1},
                                   {0, 3, 1, 4}, {0, 0, 1, 4}, {0, 3, 4, 1}};
  for (int i = 0; i < 7; ++i) {
    const Segment& s = kSegments[i];
    if (kDigits[digit][i] == '1')
      picture.Fill(left + s.x * unit, top + s.y * unit, s.width * unit, s.height * unit, colour);
  }
}

void PaintClock(Picture& picture, int64_t ms, Colour colour) {
  // The clock is 23 units wide: four digits of 4 units, the gaps between them and the point. At a
  // picture width of 320 a unit is 8 pixels, and the clock starts at (320 - 184) / 2 = 68.
  const int unit = std::max(1, picture.width / 40);
  const int left = (picture.width - 23 * unit) / 2;
  const int top = picture.height / 3;
  // A black box with a margin of one unit keeps the digits readable on any background.
  picture.Fill(left - unit, top - unit, 25 * unit, 9 * unit, kBlack);
  // The clock starts again after 60 seconds: 61230 ms gives 6123 % 6000 = 123, shown as 01.23.
  const int hundredths = static_cast<int>(ms / 10 % 6000);
  PaintDigit(picture, hundredths / 1000, left, top, unit, colour);
  PaintDigit(picture, hundredths / 100 % 10, left + 5 * unit, top, unit, colour);
  picture.Fill(left + 11 * unit, top + 6 * unit, unit, unit, colour);
  PaintDigit(picture, hundredths / 10 % 10, left + 14 * unit, top, unit, colour);
  PaintDigit(picture, hundredths % 10, left + 19 * unit, top, unit, colour);
}

void PaintTestPicture(Picture& picture, int frame, int64_t ms) {
  constexpr Colour kBars[] = {{192, 192, 192}, {192, 192, 0}, {0, 192, 192}, {0, 192, 0},
                              {192, 0, 192},   {192, 0, 0},   {0, 0, 192}};
  constexpr int kCount = std::size(kBars);
  for (int i = 0; i < kCount; ++i) {
    const int left = i * picture.width / kCount;
    const int right = (i + 1) * picture.width / kCount;
    picture.Fill(left, 0, right - left, picture.height, kBars[i]);
  }
  constexpr int64_t kCrossingMs = 2000;
  const int squareSize = picture.height / 8;
  // The square crosses the picture in two seconds and then jumps back to the left. In a 320 x 240
  // picture it is 30 pixels wide, and at 1000 ms its left edge is at 1000 * 290 / 2000 = 145.
  const int squareLeft =
      static_cast<int>(ms % kCrossingMs * (picture.width - squareSize) / kCrossingMs);
  picture.Fill(squareLeft, picture.height / 12, squareSize, squareSize, kWhite);
  PaintClock(picture, ms);
  // Comes last, so that nothing covers the blocks that ReadFrameNumber needs.
  PaintNumber(picture, frame);
}

Painter SolidColourPainter(Colour colour) {
  // The colour is captured by value, so the painter can outlive this call.
  return [=](Picture& picture, int, int64_t) {
    picture.Fill(0, 0, picture.width, picture.height, colour);
  };
}

Painter QuadrantsPainter(Colour topLeft, Colour topRight, Colour bottomLeft, Colour bottomRight) {
  return [=](Picture& picture, int, int64_t) {
    const int x = picture.width / 2;
    const int y = picture.height / 2;
    picture.Fill(0, 0, x, y, topLeft);
    // The right and bottom parts take what is left, so an odd size leaves no uncovered line.
    picture.Fill(x, 0, picture.width - x, y, topRight);
    picture.Fill(0, y, x, picture.height - y, bottomLeft);
    picture.Fill(x, y, picture.width - x, picture.height - y, bottomRight);
  };
}

int ReadFrameNumber(const Picture& picture) {
  const int y = picture.height - 1 - NumberRowHeight(picture) / 2;
  int number = 0;
  for (int bit = 0; bit < kNumberBits; ++bit) {
    // Reads the middle of each block, away from the edges, where encoding and scaling mix
    // neighbouring colours. At a width of 320, bits 0 and 1 are read at x = 10 and 30.
    const Colour colour = picture.At((2 * bit + 1) * picture.width / (2 * kNumberBits), y);
    const bool red = colour.red >= 128;
    const bool blue = colour.blue >= 128;
    // Neither yellow nor blue, so this isn't a frame number.
    if (red == blue) return -1;
    if (red) number |= 1 << bit;
  }
  return number;
}

std::vector<AccessUnit> EncodeVideo(const Painter& painter, const VideoOptions& options) {
  const auto encoder = OpenVideoEncoder(options);
  PixelConverter converter(options.width, options.height, AV_PIX_FMT_RGBA, encoder->pix_fmt);
  const FfmpegHandle<AVFrame> frame(av_frame_alloc());
  frame->width = options.width;
  frame->height = options.height;
  frame->format = encoder->pix_fmt;
  ThrowIfFailed(av_frame_get_buffer(frame.get(), 0), "allocate a picture");

  const auto timeOfFrame = [&](int64_t number) { return number * 1000 / options.framesPerSecond; };
  std::vector<AccessUnit> units;
  const auto addUnit = [&](const AVPacket& packet) {
    // The time comes from the packet's own timestamp, not from the order of packets, which differs
    // from display order if there are B-frames. At 25 frames per second, frame 3 gets 120 ms.
    units.push_back({{packet.data, packet.data + packet.size},
                     (packet.flags & AV_PKT_FLAG_KEY) != 0,
                     timeOfFrame(packet.pts)});
  };
  for (int number = 0; number < options.frames; ++number) {
    Picture picture(options.width, options.height);
    painter(picture, number, timeOfFrame(number));
    const uint8_t* const rows[] = {picture.rgba.data()};
    const int stride[] = {4 * picture.width};
    // The encoder may still refer to the previous picture's data, which must not change under it.
    ThrowIfFailed(av_frame_make_writable(frame.get()), "reuse a picture");
    converter.Convert(rows, stride, frame->data, frame->linesize);
    frame->pts = number;
    EncodeFrame(encoder.get(), frame.get(), addUnit);
  }
  // A null frame ends the stream and brings out the frames that the encoder has held back, for
  // instance for B-frames.
  EncodeFrame(encoder.get(), nullptr, addUnit);
  return units;
}

std::vector<Picture> DecodeVideo(const std::vector<AccessUnit>& units, VideoCodec codec) {
  const auto decoder = NewCodecContext(avcodec_find_decoder(CodecId(codec)));
  ThrowIfFailed(avcodec_open2(decoder.get(), nullptr, nullptr), "open the video decoder");
  const FfmpegHandle<AVPacket> packet(av_packet_alloc());
  const FfmpegHandle<AVFrame> frame(av_frame_alloc());
  std::vector<Picture> pictures;
  const auto receive = [&] {
    // One packet may yield no picture or several, so this goes on until the decoder has nothing
    // more to give for now.
    while (avcodec_receive_frame(decoder.get(), frame.get()) == 0)
      pictures.push_back(ToPicture(*frame));
  };
  for (const AccessUnit& unit : units) {
    ThrowIfFailed(av_new_packet(packet.get(), static_cast<int>(unit.data.size())),
                  "allocate a packet");
    std::copy(unit.data.begin(), unit.data.end(), packet->data);
    ThrowIfFailed(avcodec_send_packet(decoder.get(), packet.get()), "decode this access unit");
    // Releases the data before av_new_packet uses the same packet again.
    av_packet_unref(packet.get());
    receive();
  }
  // A null packet makes the decoder hand over the pictures that it still keeps for reordering;
  // without it the last ones could be missing.
  ThrowIfFailed(avcodec_send_packet(decoder.get(), nullptr), "end decoding");
  receive();
  return pictures;
}

}  // namespace test_support
