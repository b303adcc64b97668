// Smart pointers for FFmpeg's objects, and helpers to encode with FFmpeg in tests.
#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <memory>
#include <stdexcept>
#include <string>

namespace test_support {

struct FfmpegDeleter {
  void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
  void operator()(AVFrame* frame) const { av_frame_free(&frame); }
  void operator()(AVPacket* packet) const { av_packet_free(&packet); }
};
template <class T>
using FfmpegHandle = std::unique_ptr<T, FfmpegDeleter>;

inline void ThrowIfFailed(int result, const std::string& action) {
  if (result < 0) throw std::runtime_error("FFmpeg can't " + action);
}

inline FfmpegHandle<AVCodecContext> NewCodecContext(const AVCodec* codec) {
  if (!codec) throw std::runtime_error("FFmpeg lacks a codec that the tests need");
  FfmpegHandle<AVCodecContext> context(avcodec_alloc_context3(codec));
  context->thread_count = 1;
  context->log_level_offset = AV_LOG_VERBOSE - AV_LOG_WARNING;  // log only warnings and errors
  return context;
}

// Encodes a frame and calls "onPacket" with each packet that is ready. A null frame ends the
// stream.
template <class OnPacket>
void EncodeFrame(AVCodecContext* encoder, const AVFrame* frame, OnPacket onPacket) {
  ThrowIfFailed(avcodec_send_frame(encoder, frame), "encode");
  const FfmpegHandle<AVPacket> packet(av_packet_alloc());
  while (avcodec_receive_packet(encoder, packet.get()) == 0) onPacket(*packet);
}

}  // namespace test_support
