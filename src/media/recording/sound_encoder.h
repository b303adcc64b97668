// The sound of a recording, encoded to AAC or MP3.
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
  // Takes each packet, with its times in samples. The first ones may lie before the beginning.
  using PacketHandler = std::function<void(AVPacket&)>;

  // Null when the encoder doesn't open. "begin" is the time of the first sample.
  static std::unique_ptr<SoundEncoder> Open(AVCodecID codec, int sampleRate, int channels,
                                            int64_t beginTime, PacketHandler handlePacket);

  const AVCodecContext& context() const { return *context_; }

  // Samples of one channel, which all channels of the packets have.
  void Encode(std::span<const int16_t> samples);
  void EncodeSilence(int64_t samples);
  void Finish();

 private:
  SoundEncoder(FfmpegHandle<AVCodecContext> context, int64_t beginTime, PacketHandler handlePacket)
      : context_(std::move(context)),
        handlePacket_(std::move(handlePacket)),
        nextFrameTime_(beginTime) {}
  void EncodeFrame(std::span<const int16_t> samples);
  void WritePackets();

  const FfmpegHandle<AVCodecContext> context_;
  const FfmpegHandle<AVPacket> packet_{av_packet_alloc()};
  const PacketHandler handlePacket_;
  int64_t nextFrameTime_;                // of the next frame
  std::vector<int16_t> waitingSamples_;  // for the next frame
};

}  // namespace media
