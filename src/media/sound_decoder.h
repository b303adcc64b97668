// Turns the sound of devices into samples for the loudspeaker.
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
  static constexpr int kSampleRate = 8000;

  SoundDecoder();

  // The frame's sound: one channel at kSampleRate, good until the next call. Empty when the frame
  // can't be decoded.
  std::span<const int16_t> Decode(const MediaFrame& frame);

 private:
  bool Open();
  void DecodeAac(const MediaFrame& frame);
  void Resample(const AVFrame& sound);

  std::vector<int16_t> samples_;
  FfmpegHandle<AVCodecContext> aac_;
  const FfmpegHandle<SwrContext> resampler_;
  const FfmpegHandle<AVPacket> packet_;
  const FfmpegHandle<AVFrame> decoded_;
  const FfmpegHandle<AVFrame> resampled_;
};

}  // namespace media
