// Encodes the sound of a recording to AAC or MP3.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "media/ffmpeg_handles.h"

namespace media {

class SoundEncoder {
 public:
  // Called for each encoded packet. The packet's times are measured in samples. The first packets
  // can begin before "beginTime", because encoders put some silence before the first sample.
  using PacketHandler = std::function<void(AVPacket&)>;

  // Returns null if the encoder can't be opened. "beginTime" is the time of its first sample.
  static std::unique_ptr<SoundEncoder> Open(AVCodecID codec, int sampleRate, int channels,
                                            int64_t beginTime, PacketHandler handlePacket);

  const AVCodecContext& context() const { return *context_; }

  // Encodes samples of one channel. If the encoder has more channels, all of them get the same
  // samples.
  void Encode(std::span<const int16_t> samples);
  void EncodeSilence(int64_t samples);
  // Encodes the remaining samples, and passes all packets that are still in the encoder to the
  // PacketHandler.
  void FinishEncoding();

 private:
  SoundEncoder(FfmpegHandle<AVCodecContext> context, int64_t beginTime, PacketHandler handlePacket)
      : context_(std::move(context)),
        handlePacket_(std::move(handlePacket)),
        nextFrameTime_(beginTime) {}
  void EncodeFrame(std::span<const int16_t> samples);
  void HandleFinishedPackets();

  const FfmpegHandle<AVCodecContext> context_;
  const FfmpegHandle<AVPacket> packet_{av_packet_alloc()};
  const PacketHandler handlePacket_;
  int64_t nextFrameTime_;                // measured in samples
  std::vector<int16_t> waitingSamples_;  // samples that don't fill a frame yet
};

}  // namespace media
