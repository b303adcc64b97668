// Turns H.264 and HEVC frames into pictures.
#pragma once

#include <optional>

#include "media/ffmpeg_handles.h"
#include "media/frame.h"

namespace media {

// One stream, one thread.
class VideoDecoder {
 public:
  VideoDecoder();

  // The picture that the frame completes, good until the next call; null if it completes none. A
  // key frame of another codec starts afresh, a picture of another size needs nothing.
  const AVFrame* Decode(const MediaFrame& frame);

  // The next frame belongs to another stream: its decoding begins at a key frame.
  void Reopen() { context_.reset(); }

 private:
  bool Open(Codec codec);

  FfmpegHandle<AVCodecContext> context_;
  Codec codec_ = Codec::kH264;  // of context_
  const FfmpegHandle<AVPacket> packet_;
  FfmpegHandle<AVFrame> picture_;
  FfmpegHandle<AVFrame> newest_;
};

}  // namespace media
