// Decodes H.264 and HEVC video.
#pragma once

#include <optional>

#include "media/ffmpeg_handles.h"
#include "media/frame.h"

namespace media {

// Decodes one stream. Only one thread may use a VideoDecoder.
class VideoDecoder {
 public:
  // Additional threads make decoding faster, but each of them delays the pictures by one frame.
  explicit VideoDecoder(int threads = 1);

  // Decodes a frame. Returns the picture that the frame completes, or null if it completes none.
  // The picture is valid until the next call.
  //
  // The picture should be shown at the time in its "best_effort_timestamp". That is correct whether
  // the frames' timestamps say when to show a picture or when it was sent. A stream may change its
  // codec and its picture size at any key frame.
  const AVFrame* Decode(const MediaFrame& frame);

  // Returns the next picture that the decoder still holds after the last frame. Call this until it
  // returns null. After that, the decoder continues only at a key frame.
  const AVFrame* FlushNextPicture();

  // Returns how many pictures, at most, precede a picture in the stream although they are shown
  // after it. This is 0 for streams without B frames, and before the first key frame.
  int GetReorderDepth() const { return context_ ? context_->has_b_frames : 0; }

  // Must be called when the next frame belongs to another stream. Decoding begins at its next key
  // frame.
  void ResetForNewStream();

 private:
  bool Open(Codec codec);
  void LogFirstError(const char* failure, int error);

  const int threads_;
  FfmpegHandle<AVCodecContext> context_;
  Codec codec_ = Codec::kH264;   // the codec that context_ decodes
  bool hasLoggedError_ = false;  // an error of the current stream has been logged
  const FfmpegHandle<AVPacket> packet_;
  FfmpegHandle<AVFrame> picture_;
  FfmpegHandle<AVFrame> newestPicture_;
};

}  // namespace media
