/*
 * Encodes and measures tones. EncodeTone opens an encoder and fills one reused frame with the next
 * stretch of the sine, again and again, until enough packets have come out. AAC frames get an ADTS
 * header in front, so that a decoder can read them without further setup. ToneShare is independent
 * of the encoding and works on plain 16-bit samples.
 */
#include "test_support/test_sound.h"

extern "C" {
#include <libavutil/channel_layout.h>
}

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <numbers>

#include "test_support/ffmpeg_handles.h"

namespace test_support {
namespace {

AVCodecID CodecId(SoundCodec codec) {
  switch (codec) {
    case SoundCodec::kAlaw:
      return AV_CODEC_ID_PCM_ALAW;
    case SoundCodec::kMulaw:
      return AV_CODEC_ID_PCM_MULAW;
    case SoundCodec::kAac:
      break;
  }
  return AV_CODEC_ID_AAC;
}

FfmpegHandle<AVCodecContext> OpenSoundEncoder(const ToneOptions& options) {
  const AVCodec* codec = avcodec_find_encoder(CodecId(options.codec));
  auto encoder = NewCodecContext(codec);
  encoder->sample_rate = options.sampleRate;
  // The first format that the codec lists is used; EncodeTone writes 16-bit integers for
  // AV_SAMPLE_FMT_S16 and floats otherwise.
  encoder->sample_fmt = codec->sample_fmts[0];
  encoder->ch_layout = AV_CHANNEL_LAYOUT_MONO;
  ThrowIfFailed(avcodec_open2(encoder.get(), nullptr, nullptr), "open the sound encoder");
  return encoder;
}

// Returns the ADTS header that precedes an AAC-LC frame with one channel.
std::array<uint8_t, 7> AdtsHeader(int sampleRate, size_t frameSize) {
  constexpr int kRates[] = {96000, 88200, 64000, 48000, 44100, 32000, 24000,
                            22050, 16000, 12000, 11025, 8000,  7350};
  const int* found = std::find(std::begin(kRates), std::end(kRates), sampleRate);
  if (found == std::end(kRates)) throw std::runtime_error("AAC doesn't know this sample rate");
  // The header stores the rate as its position in this table, so the order matters: 8000 becomes
  // 11.
  const auto rateIndex = found - std::begin(kRates);
  constexpr int kLowComplexity = 1;
  constexpr int kChannels = 1;
  // The size includes the header itself and is spread over three bytes as 13 bits. A frame of 193
  // bytes gives 200: the top two bits are 0, the middle eight are 25, and the low three are 0.
  const size_t size = frameSize + 7;
  return {0xFF,
          0xF1,
          static_cast<uint8_t>(kLowComplexity << 6 | rateIndex << 2),
          static_cast<uint8_t>(kChannels << 6 | size >> 11),
          static_cast<uint8_t>(size >> 3),
          static_cast<uint8_t>(size << 5 | 0x1F),
          0xFC};
}

}  // namespace

std::vector<SoundPacket> EncodeTone(const ToneOptions& options) {
  const auto encoder = OpenSoundEncoder(options);
  const FfmpegHandle<AVFrame> frame(av_frame_alloc());
  // PCM encoders report a frame size of 0 because they accept any number of samples.
  frame->nb_samples = encoder->frame_size > 0 ? encoder->frame_size : options.samplesPerPacket;
  frame->format = encoder->sample_fmt;
  frame->sample_rate = options.sampleRate;
  frame->ch_layout = encoder->ch_layout;
  ThrowIfFailed(av_frame_get_buffer(frame.get(), 0), "allocate sound");

  std::vector<SoundPacket> packets;
  const auto addPacket = [&](const AVPacket& packet) {
    SoundPacket sound;
    // The time follows from the number of earlier packets, which relies on one packet per frame.
    // With 320 samples at 8000 Hz, packet 3 starts at 3 * 320 * 1000 / 8000 = 120 ms.
    sound.ms = static_cast<int64_t>(packets.size()) * frame->nb_samples * 1000 / options.sampleRate;
    sound.data.assign(packet.data, packet.data + packet.size);
    if (options.codec == SoundCodec::kAac) {
      const auto header = AdtsHeader(options.sampleRate, sound.data.size());
      sound.data.insert(sound.data.begin(), header.begin(), header.end());
    }
    packets.push_back(std::move(sound));
  };
  int64_t position = 0;
  // Counts packets, not frames, because an encoder may take in sound before it returns its first
  // packet.
  while (packets.size() < static_cast<size_t>(options.packets)) {
    // The encoder may still hold a reference to the samples of the previous round.
    ThrowIfFailed(av_frame_make_writable(frame.get()), "reuse sound");
    frame->pts = position;
    for (int i = 0; i < frame->nb_samples; ++i, ++position) {
      // The position runs on across frames, so the wave has no jump between packets.
      const double periods = static_cast<double>(position) * options.hertz / options.sampleRate;
      const double level = 0.5 * std::sin(2 * std::numbers::pi * periods);
      if (encoder->sample_fmt == AV_SAMPLE_FMT_S16) {
        reinterpret_cast<int16_t*>(frame->data[0])[i] = static_cast<int16_t>(level * 32767);
      } else {
        reinterpret_cast<float*>(frame->data[0])[i] = static_cast<float>(level);
      }
    }
    EncodeFrame(encoder.get(), frame.get(), addPacket);
  }
  return packets;
}

// Correlates the samples with a sine and a cosine, so the phase of the tone doesn't matter. A pure
// sine of amplitude A over n samples gives sums of A * n / 2 and 0 and a power of A * A * n / 2,
// hence a result of 1. Silence or a count of 0 returns 0 before the division.
double ToneShare(const int16_t* samples, size_t count, int sampleRate, int hertz) {
  double sine = 0;
  double cosine = 0;
  double power = 0;
  for (size_t i = 0; i < count; ++i) {
    const double angle = 2 * std::numbers::pi * hertz * static_cast<double>(i) / sampleRate;
    sine += samples[i] * std::sin(angle);
    cosine += samples[i] * std::cos(angle);
    power += static_cast<double>(samples[i]) * samples[i];
  }
  if (power == 0) return 0;
  return 2 * (sine * sine + cosine * cosine) / (static_cast<double>(count) * power);
}

}  // namespace test_support
