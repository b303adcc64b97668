// Decodes H.264 and HEVC video.
#pragma once

#include <optional>

#include "media/ffmpeg_handles.h"
#include "media/frame.h"

namespace media {

// Decodes one stream at a time. Only one thread may use a VideoDecoder.
class VideoDecoder {
 public:
  // Additional threads make decoding faster, but each of them delays the pictures by one frame.
  explicit VideoDecoder(int threads = 1);

  // Decodes a frame. Returns the picture that the frame completes, or null if it completes none.
  // The picture is valid until the next call.
  //
  // Show the picture at its "best_effort_timestamp", not at the frame's timestamp: with B frames,
  // the returned picture can belong to an earlier frame.
  const AVFrame* Decode(const MediaFrame& frame);

  // After the last frame, the decoder can still contain several pictures. Returns the next of these
  // pictures, or null if none is left. After that, decoding can continue only at a key frame.
  const AVFrame* DecodeRemainingPicture();

  // Returns the maximum number of pictures that are sent before a B frame but shown after it.
  // Returns 0 if the stream has no B frames, or if no key frame has been decoded yet.
  int GetReorderDepth() const { return context_ ? context_->has_b_frames : 0; }

  // Must be called when the next frame belongs to another stream. Decoding begins again at the next
  // key frame.
  void ResetForNewStream();

 private:
  bool OpenDecoder(Codec codec);
  void LogFirstError(const char* failure, int ffmpegError);

  const int threads_;
  FfmpegHandle<AVCodecContext> context_;
  Codec codec_ = Codec::kH264;   // the codec that context_ decodes
  bool hasLoggedError_ = false;  // so that only the first error of a stream is logged
  const FfmpegHandle<AVPacket> packet_;
  FfmpegHandle<AVFrame> picture_;
  FfmpegHandle<AVFrame> newestPicture_;
};

}  // namespace media
