// Smart pointers for FFmpeg's objects, and the texts of its error codes.
#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavcodec/bsf.h>
#include <libavformat/avformat.h>
#include <libswresample/swresample.h>
}

#include <memory>
#include <string>

namespace media {

struct FfmpegDeleter {
  void operator()(AVBSFContext* filter) const { av_bsf_free(&filter); }
  void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
  void operator()(AVCodecParserContext* parser) const { av_parser_close(parser); }
  void operator()(AVFormatContext* input) const { avformat_close_input(&input); }
  void operator()(AVFrame* frame) const { av_frame_free(&frame); }
  void operator()(AVPacket* packet) const { av_packet_free(&packet); }
  void operator()(SwrContext* resampler) const { swr_free(&resampler); }
};
template <class T>
using FfmpegHandle = std::unique_ptr<T, FfmpegDeleter>;

struct OutputFileDeleter {
  void operator()(AVFormatContext* file) const {
    avio_closep(&file->pb);
    avformat_free_context(file);
  }
};
using OutputFileHandle = std::unique_ptr<AVFormatContext, OutputFileDeleter>;

// Decoders refuse pictures with more pixels than this. Without this limit, a few bytes from a
// device could announce a picture that takes gigabytes of memory.
constexpr int64_t kMaxPicturePixels = 8192 * 8192;

inline std::string GetFfmpegErrorText(int error) {
  char text[AV_ERROR_MAX_STRING_SIZE] = "";
  av_strerror(error, text, sizeof text);
  return text;
}

}  // namespace media
