/*
 * Runs FFmpeg's parser over a key frame and reads the picture size from the fields it fills in,
 * without opening a decoder. Both public functions parse anew and differ only in which fields they
 * read.
 */
#include "media/picture_size.h"

#include <vector>

#include "media/ffmpeg_handles.h"

namespace media {
namespace {

FfmpegHandle<AVCodecParserContext> ParseKeyFrame(Codec codec, std::span<const uint8_t> keyFrame) {
  FfmpegHandle<AVCodecParserContext> parser(av_parser_init(GetCodecTraits(codec).ffmpegId));
  const FfmpegHandle<AVCodecContext> context(avcodec_alloc_context3(nullptr));
  // The input is a whole access unit, so the parser needn't look for the start of the next one.
  parser->flags |= PARSER_FLAG_COMPLETE_FRAMES;
  context->log_level_offset = AV_LOG_TRACE;  // don't log errors about missing parameter sets

  // Parsers may read past the end of their input, so zero bytes follow the frame. The size passed
  // below excludes them.
  std::vector<uint8_t> padded(keyFrame.begin(), keyFrame.end());
  padded.resize(keyFrame.size() + AV_INPUT_BUFFER_PADDING_SIZE);
  uint8_t* out;
  int outSize;
  av_parser_parse2(parser.get(), context.get(), &out, &outSize, padded.data(),
                   static_cast<int>(keyFrame.size()), AV_NOPTS_VALUE, AV_NOPTS_VALUE, 0);
  return parser;
}

std::optional<PictureSize> MakePictureSize(int width, int height) {
  if (width <= 0 || height <= 0) return std::nullopt;
  return PictureSize{width, height};
}

}  // namespace

std::optional<PictureSize> GetWidthHeight(Codec codec, std::span<const uint8_t> keyFrame) {
  const FfmpegHandle<AVCodecParserContext> parser = ParseKeyFrame(codec, keyFrame);
  return MakePictureSize(parser->coded_width, parser->coded_height);
}

std::optional<PictureSize> GetShownSize(Codec codec, std::span<const uint8_t> keyFrame) {
  const FfmpegHandle<AVCodecParserContext> parser = ParseKeyFrame(codec, keyFrame);
  return MakePictureSize(parser->width, parser->height);
}

}  // namespace media
