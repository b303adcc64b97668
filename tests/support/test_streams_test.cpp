/*
 * Checks the test streams by a round trip: what EncodeVideo and EncodeTone produce is decoded
 * again and compared with what went in. The video tests look at times, key frames and parameter
 * sets of the encoded units, then at the decoded pictures, which they identify by the frame number
 * painted into them. The sound test decodes with its own FFmpeg code in DecodeSound and judges the
 * samples with ToneShare.
 */
#include <gtest/gtest.h>

extern "C" {
#include <libavcodec/avcodec.h>
}

#include "test_support/test_sound.h"
#include "test_support/test_video.h"

namespace test_support {
namespace {

// Returns the types of the NAL units in an access unit. Each unit follows a start code (0, 0, 1).
std::vector<int> NalTypes(const AccessUnit& unit, VideoCodec codec) {
  std::vector<int> types;
  // The limit leaves room for the byte after the start code. A start code with four bytes (0, 0,
  // 0, 1) is found as well, one position later.
  for (size_t i = 0; i + 3 < unit.data.size(); ++i) {
    const uint8_t* bytes = &unit.data[i];
    // The type is in the low five bits for H.264 and in the six bits after the first for HEVC:
    // 0x67 gives 7, and 0x40 gives 32.
    if (bytes[0] == 0 && bytes[1] == 0 && bytes[2] == 1)
      types.push_back(codec == VideoCodec::kHevc ? bytes[3] >> 1 & 0x3F : bytes[3] & 0x1F);
  }
  return types;
}

class TestVideo : public testing::TestWithParam<VideoCodec> {};

TEST_P(TestVideo, DecodesToThePaintedPictures) {
  VideoOptions options;
  options.codec = GetParam();
  options.frames = 12;
  options.keyFrameDistance = 5;
  // These are the types of VPS, SPS and PPS for HEVC, and of SPS and PPS for H.264.
  const std::vector<int> parameterSets =
      options.codec == VideoCodec::kHevc ? std::vector{32, 33, 34} : std::vector{7, 8};
  const std::vector<AccessUnit> units = EncodeVideo(PaintTestPicture, options);
  ASSERT_EQ(units.size(), 12u);
  for (int i = 0; i < 12; ++i) {
    EXPECT_EQ(units[i].ms, i * 40);
    EXPECT_EQ(units[i].key, i % 5 == 0) << i;
    std::vector<int> types = NalTypes(units[i], options.codec);
    // Keeps just the beginning of the list, so that the comparison works both ways: a key frame
    // must start with the parameter sets, and any other frame must not.
    types.resize(std::min(types.size(), parameterSets.size()));
    EXPECT_EQ(types == parameterSets, units[i].key) << i;
  }

  const std::vector<Picture> pictures = DecodeVideo(units, options.codec);
  ASSERT_EQ(pictures.size(), 12u);
  for (int i = 0; i < 12; ++i) {
    Picture painted(options.width, options.height);
    PaintTestPicture(painted, i, i * 40);
    // The codecs are lossy, so the colours may differ a little. The frame number below tells
    // neighbouring pictures apart, which look almost the same.
    EXPECT_LT(MeanColourDifference(pictures[i], painted), 6) << i;
    EXPECT_EQ(ReadFrameNumber(pictures[i]), i);
  }
}

TEST_P(TestVideo, PutsBFramesInDecodingOrder) {
  VideoOptions options;
  options.codec = GetParam();
  options.frames = 10;
  options.bFrames = 2;
  const std::vector<AccessUnit> units = EncodeVideo(PaintTestPicture, options);
  ASSERT_EQ(units.size(), 10u);
  // A B-frame needs the later frame that it refers to, so that frame comes first: in the order 0,
  // 3, 1, 2, for example, the times are 0, 120, 40 and 80 ms.
  EXPECT_GT(units[1].ms, units[2].ms);
  const std::vector<Picture> pictures = DecodeVideo(units, options.codec);
  ASSERT_EQ(pictures.size(), 10u);
  for (int i = 0; i < 10; ++i) EXPECT_EQ(ReadFrameNumber(pictures[i]), i);
}

INSTANTIATE_TEST_SUITE_P(Codecs, TestVideo, testing::Values(VideoCodec::kH264, VideoCodec::kHevc),
                         [](const auto& info) {
                           return info.param == VideoCodec::kHevc ? "Hevc" : "H264";
                         });

TEST(TestPainter, QuadrantsKeepTheirColours) {
  VideoOptions options;
  options.frames = 1;
  const Painter painter = QuadrantsPainter({255, 0, 0}, {0, 255, 0}, {0, 0, 255}, {255, 255, 255});
  const Picture picture = DecodeVideo(EncodeVideo(painter, options)).at(0);
  // The points are the centres of the quadrants of a 320 x 240 picture, far from the edges where
  // colours blend.
  EXPECT_GT(picture.At(80, 60).red, 240);
  EXPECT_LT(picture.At(80, 60).green, 15);
  EXPECT_GT(picture.At(240, 60).green, 240);
  EXPECT_GT(picture.At(80, 180).blue, 240);
  EXPECT_GT(picture.At(240, 180).red, 240);
  // The right half of the bottom row is white, so red and blue are both high there, which no block
  // of a frame number has.
  EXPECT_EQ(ReadFrameNumber(picture), -1);
}

// Decodes packets to 16-bit samples. It uses EXPECT rather than ASSERT because ASSERT works only
// in functions that return void.
std::vector<int16_t> DecodeSound(const std::vector<SoundPacket>& packets, AVCodecID id,
                                 int sampleRate) {
  AVCodecContext* decoder = avcodec_alloc_context3(avcodec_find_decoder(id));
  // G.711 data carries neither rate nor channels, so the decoder must be told.
  decoder->sample_rate = sampleRate;
  decoder->ch_layout = AV_CHANNEL_LAYOUT_MONO;
  EXPECT_EQ(avcodec_open2(decoder, nullptr, nullptr), 0);
  AVPacket* packet = av_packet_alloc();
  AVFrame* frame = av_frame_alloc();
  std::vector<int16_t> samples;
  for (const SoundPacket& sound : packets) {
    EXPECT_EQ(av_new_packet(packet, static_cast<int>(sound.data.size())), 0);
    std::copy(sound.data.begin(), sound.data.end(), packet->data);
    EXPECT_EQ(avcodec_send_packet(decoder, packet), 0);
    // The packet is reused, and av_new_packet would overwrite the reference to the old data
    // without releasing it.
    av_packet_unref(packet);
    while (avcodec_receive_frame(decoder, frame) == 0) {
      EXPECT_EQ(frame->sample_rate, sampleRate);
      for (int i = 0; i < frame->nb_samples; ++i) {
        samples.push_back(
            frame->format == AV_SAMPLE_FMT_S16
                ? reinterpret_cast<int16_t*>(frame->data[0])[i]
                : static_cast<int16_t>(reinterpret_cast<float*>(frame->data[0])[i] * 32767));
      }
    }
  }
  av_frame_free(&frame);
  av_packet_free(&packet);
  avcodec_free_context(&decoder);
  return samples;
}

TEST(TestSound, DecodesToTheTone) {
  const struct {
    SoundCodec codec;
    AVCodecID id;
    int sampleRate;
    // 0 means that the size isn't checked, as AAC frames vary in size. G.711 has one byte per
    // sample.
    size_t packetSize;
  } cases[] = {{SoundCodec::kAlaw, AV_CODEC_ID_PCM_ALAW, 8000, 320},
               {SoundCodec::kMulaw, AV_CODEC_ID_PCM_MULAW, 8000, 320},
               {SoundCodec::kAac, AV_CODEC_ID_AAC, 8000, 0},
               {SoundCodec::kAac, AV_CODEC_ID_AAC, 16000, 0}};
  for (const auto& test : cases) {
    SCOPED_TRACE(avcodec_get_name(test.id));
    ToneOptions options;
    options.codec = test.codec;
    options.sampleRate = test.sampleRate;
    const std::vector<SoundPacket> packets = EncodeTone(options);
    ASSERT_EQ(packets.size(), 25u);
    if (test.packetSize > 0) {
      EXPECT_EQ(packets[1].data.size(), test.packetSize);
    }
    const std::vector<int16_t> samples = DecodeSound(packets, test.id, test.sampleRate);
    // Skip the first AAC frames, in which the codec's output isn't a clean tone yet.
    ASSERT_GT(samples.size(), 4096u);
    // The assertion above also keeps the subtraction below from wrapping around. For G.711, 25 *
    // 320 = 8000 samples leave 5952 to measure.
    const int16_t* start = samples.data() + 2048;
    const size_t count = samples.size() - 2048;
    EXPECT_GT(ToneShare(start, count, test.sampleRate, options.hertz), 0.98);
    // The second harmonic must be nearly absent, which shows that the wave isn't distorted and
    // that ToneShare can tell tones apart.
    EXPECT_LT(ToneShare(start, count, test.sampleRate, 2 * options.hertz), 0.02);
  }
}

}  // namespace
}  // namespace test_support
