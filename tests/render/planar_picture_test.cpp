// Tests pictures as video decoders deliver them, with luma and chroma in separate planes.
#include "media/picture_convert.h"
#include "render/dual_lens/stitched_view.h"
#include "render/effects/edge_picture.h"
#include "render/effects/quad.h"
#include "render/fisheye_view.h"
#include "surface_test.h"
#include "test_support/ffmpeg_handles.h"

namespace {

// The members are in the order y, u, v, and the tables below initialise them by position, so the
// order must not change.
struct Yuv {
  uint8_t y, u, v;
};

// A picture with four quarters in different colours. The padding at the end of its rows has another
// colour, so that it would be noticed.
class Planes {
 public:
  // First fills every row to its full stride, then overwrites just the visible pixels, so that the
  // padding keeps the fill values. If isInterleaved is set, U and V alternate in planes_[1] and
  // planes_[2] is unused; otherwise each has its own plane with half the stride.
  Planes(int width, int height, int stride, bool isInterleaved, const Yuv (&quarters)[4])
      : width_(width), height_(height), stride_(stride), isInterleaved_(isInterleaved) {
    // Luma 255 with chroma 0 converts to a bright green, so padding that leaks into the red
    // picture of the padding test changes its colour.
    planes_[0].assign(stride * height, 255);
    for (int i : {1, 2}) planes_[i].assign(stride * height, 0);
    for (int row = 0; row < height; row++) {
      for (int column = 0; column < width; column++) {
        // Each term is 0 or 1 before the row's term is doubled. In a 64 x 64 picture, column 40
        // gives 80 / 64 = 1 and row 40 gives 80 / 64 * 2 = 2, so this pixel takes quarters[3]. The
        // quarters are therefore in reading order from the first row in memory.
        const auto& [y, u, v] = quarters[column * 2 / width + row * 2 / height * 2];
        planes_[0][row * stride + column] = y;
        // Each block of 2 x 2 pixels shares one chroma sample, taken from its first pixel. For odd
        // sizes the number of samples is rounded up: 15 columns give 8 samples and 13 rows give 7.
        if (row % 2 || column % 2) continue;
        // With a stride of 64, row 2 and column 4 give index 64 + 4 = 68 when interleaved, and 32
        // + 2 = 34 in each of two separate planes.
        const int index =
            row / 2 * (isInterleaved ? stride : stride / 2) + (isInterleaved ? column : column / 2);
        planes_[1][index] = u;
        // isInterleaved counts as 1 here. It moves V one byte behind its U in the shared plane,
        // and leaves the index unchanged in a plane of its own.
        planes_[isInterleaved ? 1 : 2][index + isInterleaved] = v;
      }
    }
  }

  // The result points into this object's vectors, so it must not be used after the object is gone.
  // The tests may pass Planes(...).Get() directly to a function, because the temporary lives until
  // the end of that statement.
  gl::PicturePlanes Get(gl::YuvColourSpace colourSpace = {}) const {
    // An interleaved chroma row holds half as many samples, but two bytes for each, so it's as
    // long as a luma row.
    const int chromaStride = isInterleaved_ ? stride_ : stride_ / 2;
    return {width_,
            height_,
            {planes_[0].data(), planes_[1].data(), isInterleaved_ ? nullptr : planes_[2].data()},
            {stride_, chromaStride},
            colourSpace};
  }

 private:
  const int width_, height_, stride_;
  const bool isInterleaved_;
  std::vector<uint8_t> planes_[3];
};

// These are BT.601 values with the limited range, in which luma starts at 16 and chroma is centred
// on 128. The red part of kRed is about 1.164 * (81 - 16) + 1.596 * (240 - 128) = 254.
constexpr Yuv kRed{81, 90, 240};
constexpr Yuv kGreen{145, 54, 34};
constexpr Yuv kBlue{41, 240, 110};
constexpr Yuv kYellow{210, 16, 146};

class PlanarPictureTest : public SurfaceTest {
 protected:
  // Clears the view first, so that pixels which the surface leaves out are black instead of
  // showing the previous picture. A test can therefore draw several times with one context.
  template <class Surface>
  Picture Draw(Surface& surface) {
    Clear();
    surface.DrawSelf(0);
    return context_.ReadPixels();
  }
};

// Returns a decoded frame of real H.264 video.
test_support::FfmpegHandle<AVFrame> DecodedFrame() {
  using namespace test_support;
  const auto units = EncodeVideo(PaintTestPicture, {.width = 240, .height = 240, .frames = 1});
  const auto decoder = NewCodecContext(avcodec_find_decoder(AV_CODEC_ID_H264));
  ThrowIfFailed(avcodec_open2(decoder.get(), nullptr, nullptr), "open the decoder");
  const FfmpegHandle<AVPacket> packet(av_packet_alloc());
  // av_new_packet also allocates the padding behind the data that FFmpeg's decoders may read, so
  // the data is copied into the packet instead of being used where it is.
  ThrowIfFailed(av_new_packet(packet.get(), units[0].data.size()), "hold a frame");
  std::ranges::copy(units[0].data, packet->data);
  ThrowIfFailed(avcodec_send_packet(decoder.get(), packet.get()), "decode");
  // A null packet tells the decoder that the stream has ended. Without it, the decoder could hold
  // the only frame back and ask for more input.
  ThrowIfFailed(avcodec_send_packet(decoder.get(), nullptr), "decode to the end");
  FfmpegHandle<AVFrame> frame(av_frame_alloc());
  ThrowIfFailed(avcodec_receive_frame(decoder.get(), frame.get()), "give a picture");
  return frame;
}

}  // namespace

// The YUV values are those that the standards BT.601 and BT.709 define for red, green, blue and
// yellow.
TEST_F(PlanarPictureTest, EachColourSpaceIsConvertedCorrectly) {
  // The first two numbers of the BT.709 colour space are the weights of red and blue in luma. An
  // empty colour space stands for BT.601 with the limited range, which is also what Planes::Get
  // uses by default.
  const struct {
    const char* name;
    gl::YuvColourSpace colourSpace;
    Yuv quarters[4];
  } kStreams[] = {
      {"BT.601", {}, {kRed, kGreen, kBlue, kYellow}},
      {"BT.601, full range",
       {.fullRange = true},
       {{76, 85, 255}, {150, 44, 21}, {29, 255, 107}, {226, 0, 149}}},
      {"BT.709",
       {0.2126f, 0.0722f},
       {{63, 102, 240}, {173, 42, 26}, {32, 240, 118}, {219, 16, 138}}},
  };
  NormalPlay quad(2, 1);
  for (const auto& [name, colourSpace, quarters] : kStreams) {
    for (const bool isInterleaved : {false, true}) {
      quad.LoadTexture(Planes(64, 64, 64, isInterleaved, quarters).Get(colourSpace));
      // Row 210 is near the top of the view and comes first, so the letters have the same order as
      // the quarters: red and green above blue and yellow.
      EXPECT_EQ(ColourLetters(Draw(quad), {30, 210}, {210, 30}, ""), "RG BY")
          << name << isInterleaved;
    }
  }
}

TEST_F(PlanarPictureTest, PaddingIsInvisibleEvenForOddSizes) {
  NormalPlay quad(2, 1);
  for (const bool isInterleaved : {false, true}) {
    // Each luma row has 15 visible bytes and 17 bytes of padding. The chroma planes have 8 x 7
    // samples, so the last sample of a row and of a column covers only half a block.
    quad.LoadTexture(Planes(15, 13, 32, isInterleaved, {kRed, kRed, kRed, kRed}).Get());
    const Picture view = Draw(quad);
    EXPECT_EQ(BoundsOf('R', view), (Bounds{1, 1, 238, 238})) << isInterleaved;
    // Column 238 is the last red one, right beside the place where the padding of the rows would
    // appear first. The runs show that it's red over the whole height, from row 1 to row 238.
    EXPECT_EQ(ColourRunsInColumn(view, 238), "k0 R1 k239") << isInterleaved;
  }
}

TEST_F(PlanarPictureTest, LooksTheSameAsThePictureConvertedOnTheCpu) {
  const auto frame = DecodedFrame();
  Picture rgba(frame->width, frame->height);
  ASSERT_TRUE(media::PictureConverter().ConvertToRgba(*frame, rgba.rgba.data()));
  NormalPlay quad(2, 1);
  quad.LoadTexture(rgba.width, rgba.height, GL_RGBA, rgba.rgba.data());
  const Picture converted = Draw(quad);
  // Both chroma planes of the frame share one stride, so linesize[1] is enough. The colour space
  // is left at its default.
  quad.LoadTexture({frame->width,
                    frame->height,
                    {frame->data[0], frame->data[1], frame->data[2]},
                    {frame->linesize[0], frame->linesize[1]}});
  const Picture planar = Draw(quad);

  const auto difference = [](Colour a, Colour b) {
    return std::max(
        {std::abs(a.red - b.red), std::abs(a.green - b.green), std::abs(a.blue - b.blue)});
  };
  int compared = 0, largestDifference = 0;
  // The margin of 4 pixels keeps the neighbours at x - 4 and x + 4 inside the view, which has
  // columns and rows 0 to 239.
  for (int y = 4; y < 236; y++) {
    for (int x = 4; x < 236; x++) {
      const Colour colour = converted.At(x, y);
      bool isNearEdge = false;
      // Near edges the two ways may differ, because separate planes have chroma at half the
      // resolution and it's interpolated before the conversion, not after it. So a pixel counts
      // only if its neighbours up to 4 pixels away have nearly the same colour.
      for (const int step : {-4, -2, 2, 4}) {
        isNearEdge |= difference(colour, converted.At(x + step, y)) > 2;
        isNearEdge |= difference(colour, converted.At(x, y + step)) > 2;
      }
      if (isNearEdge) continue;
      compared++;
      largestDifference = std::max(largestDifference, difference(colour, planar.At(x, y)));
    }
  }
  // The loop visits 232 * 232 = 53,824 pixels. This check keeps the test from passing when nearly
  // all of them were skipped as edges.
  EXPECT_GT(compared, 20'000);
  EXPECT_LE(largestDifference, 2);
}

TEST_F(PlanarPictureTest, EverySurfaceCanShowPlanarPictures) {
  window_.pictureWidth = window_.pictureHeight = 64;
  gl::PlanarTexture planes;
  planes.Load(Planes(64, 64, 64, false, {kRed, kGreen, kBlue, kYellow}).Get());
  VertexObject fisheye(1.7f, 1);
  fisheye.SetWindow(&window_);
  // All three values are half of the picture's size, so the lens circle touches all four sides of
  // the 64 x 64 picture.
  fisheye.SetFishEyeParameter(32, 32, 32);
  fisheye.SwitchMode(VERTEX_TYPE_HEMISPHERE);
  fisheye.SetTexture(planes.picture());
  EXPECT_EQ(ColourLetters(Draw(fisheye), {72, 168}, {168, 72}, ""), "RG BY");
  fisheye.SwitchMode(VERTEX_TYPE_NORMAL);
  fisheye.EnableGrid(true);
  const Picture grid = Draw(fisheye);
  int lines = 0;  // number of vertical grid lines that cross pixel row 104
  // Each black pixel adds 1, so a line that is two pixels wide counts twice. Columns 0 and 239 are
  // left out, so that a black border can't be taken for a line.
  for (int x = 1; x < 239; x++) lines += ColourLetter(grid.At(x, 104)) == 'k';
  EXPECT_GE(lines, 59);

  StitchedMap map;
  SphereStitchImp twoLenses(1);
  twoLenses.SetWindow(&window_);
  twoLenses.SetLens(0, {{0, 0}, 1, {0, 0, -90}});
  twoLenses.SetLens(1, {{0, 0}, 1, {0, 0, -90}});
  twoLenses.SetTexture(planes.picture());
  twoLenses.SetMode(1, VERTEX_TYPE_EXPAND);
  twoLenses.RenderFBO(map, 1, 240, 240);
  const Picture stitched = Draw(twoLenses);
  // BoundsOf returns -1 as the right edge if no pixel has the colour. So this checks that each
  // colour appears somewhere, not where it is.
  for (const char letter : {'R', 'G', 'B', 'Y'}) {
    EXPECT_NE(BoundsOf(letter, stitched).right, -1) << letter;
  }

  // The left half of this picture is black and the right half white, with an edge in the middle.
  const Yuv black = {16, 128, 128}, white = {235, 128, 128};
  CircleDetection edges(2, 1);
  edges.LoadTexture(Planes(240, 240, 240, true, {black, white, black, white}).Get());
  // The first white column of the picture is 120, since 120 * 2 / 240 = 1. The edge is expected as
  // a white line two pixels wide, on both sides of this step, with black beside it.
  EXPECT_EQ(ColourLetters(Draw(edges), {118, 119, 120, 121}, {120}, ""), "kWWk");

  NormalPlay video(1, 1);
  video.LoadOSDTexture(Planes(64, 64, 64, true, {white, white, white, white}).Get());
  // No picture is loaded with LoadTexture here, so the white can come only from LoadOSDTexture. At
  // counts rows from the top, so row 5 is near the upper edge.
  EXPECT_EQ(ColourLetter(Draw(video).At(70, 5)), 'W');
}
