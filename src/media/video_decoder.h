// Turns H.264 and HEVC frames into pictures.
#pragma once

#include <optional>

#include "media/ffmpeg_handles.h"
#include "media/frame.h"

namespace media {

// One stream, one thread.
class VideoDecoder {
 public:
  // With several threads, pictures come as many frames late.
  explicit VideoDecoder(int threads = 1);

  // The picture that the frame completes, good until the next call; null if it completes none. It is
  // due at its "best_effort_timestamp", whether the frames tell when they are shown or when they were
  // sent. A key frame of another codec starts afresh, a picture of another size needs nothing.
  const AVFrame* Decode(const MediaFrame& frame);

  // After the last frame: the next picture that it still holds. Null when there is none left; it
  // goes on at a key frame then.
  const AVFrame* FlushNextPicture();

  // How many pictures may come before one that is shown earlier; known from the first key frame on.
  int GetReorderDepth() const { return context_ ? context_->has_b_frames : 0; }

  // The next frame belongs to another stream: its decoding begins at a key frame.
  void ResetForNewStream();

 private:
  bool Open(Codec codec);
  void LogFirstError(const char* failure, int error);

  const int threads_;
  FfmpegHandle<AVCodecContext> context_;
  Codec codec_ = Codec::kH264;   // of context_
  bool hasLoggedError_ = false;  // the log says that this stream has failed
  const FfmpegHandle<AVPacket> packet_;
  FfmpegHandle<AVFrame> picture_;
  FfmpegHandle<AVFrame> newestPicture_;
};

}  // namespace media
