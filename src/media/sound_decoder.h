// Decodes the sound that devices send.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "media/ffmpeg_handles.h"
#include "media/frame.h"

namespace media {

// Decodes one stream at a time. Only one thread may use a SoundDecoder.
class SoundDecoder {
 public:
  static constexpr int kSampleRate = 8000;  // the rate of the sound output and of most devices

  explicit SoundDecoder(int outputSampleRate = kSampleRate);

  // Returns the frame's sound as one channel, at the sample rate that was given to the constructor.
  // The samples are valid until the next call. Returns no samples if the frame can't be decoded.
  std::span<const int16_t> Decode(const MediaFrame& frame);

  // Must be called when the next frame belongs to another stream.
  void ResetForNewStream();

 private:
  void DecodeG711(const MediaFrame& frame);
  bool OpenAacDecoder();
  void LogFirstError(const char* failure, int ffmpegError);
  void DecodeAac(const MediaFrame& frame);
  void Resample(const AVFrame& sound);

  const int sampleRate_;
  std::vector<int16_t> samples_;
  FfmpegHandle<AVCodecContext> aacDecoder_;
  bool hasLoggedError_ = false;  // so that only the first error of a stream is logged
  const FfmpegHandle<SwrContext> resampler_;
  const FfmpegHandle<AVPacket> packet_;
  const FfmpegHandle<AVFrame> decoded_;
  const FfmpegHandle<AVFrame> resampled_;
};

}  // namespace media
