// Turns the sound of devices into samples.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "media/ffmpeg_handles.h"
#include "media/frame.h"

namespace media {

// One stream, one thread.
class SoundDecoder {
 public:
  static constexpr int kSampleRate = 8000;  // of the loudspeaker, and of most devices

  explicit SoundDecoder(int sampleRate = kSampleRate);

  // The frame's sound: one channel at that sample rate, good until the next call. Empty when the
  // frame can't be decoded.
  std::span<const int16_t> Decode(const MediaFrame& frame);

  // The next frame belongs to another stream.
  void ResetForNewStream();

 private:
  void DecodeG711(const MediaFrame& frame);
  bool OpenAacDecoder();
  void LogFirstError(const char* failure, int error);
  void DecodeAac(const MediaFrame& frame);
  void Resample(const AVFrame& sound);

  const int sampleRate_;
  std::vector<int16_t> samples_;
  FfmpegHandle<AVCodecContext> aacDecoder_;
  bool hasLoggedError_ = false;  // the log says that this stream has failed
  const FfmpegHandle<SwrContext> resampler_;
  const FfmpegHandle<AVPacket> packet_;
  const FfmpegHandle<AVFrame> decoded_;
  const FfmpegHandle<AVFrame> resampled_;
};

}  // namespace media
