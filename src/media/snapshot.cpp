#include "media/snapshot.h"

#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>

#include "base/log.h"
#include "media/ffmpeg_handles.h"
#include "media/output_file.h"
#include "media/picture_convert.h"

namespace media {
namespace {

FfmpegHandle<AVFrame> ToRgb(const Picture& picture, int width, int height) {
  AVFrame from{};
  from.width = picture.width;
  from.height = picture.height;
  from.format = AV_PIX_FMT_RGBA;
  from.data[0] = const_cast<uint8_t*>(picture.rgba.get());
  from.linesize[0] = picture.width * 4;

  FfmpegHandle<AVFrame> rgb(av_frame_alloc());
  rgb->width = width;
  rgb->height = height;
  rgb->format = AV_PIX_FMT_RGB24;
  if (av_frame_get_buffer(rgb.get(), 0) < 0 || !PictureConverter().Convert(from, *rgb)) rgb.reset();
  return rgb;
}

FfmpegHandle<AVPacket> EncodePng(const AVFrame& rgb) {
  const AVCodec* const encoder = avcodec_find_encoder(AV_CODEC_ID_PNG);
  const FfmpegHandle<AVCodecContext> context(avcodec_alloc_context3(encoder));
  FfmpegHandle<AVPacket> png(av_packet_alloc());
  context->width = rgb.width;
  context->height = rgb.height;
  context->pix_fmt = AV_PIX_FMT_RGB24;
  context->time_base = {1, 1};
  context->compression_level = 0;  // no compression, since live video waits for the snapshot
  context->thread_count = 1;
  if (avcodec_open2(context.get(), encoder, nullptr) < 0 ||
      avcodec_send_frame(context.get(), &rgb) < 0 ||
      avcodec_receive_packet(context.get(), png.get()) < 0)
    png.reset();
  return png;
}

}  // namespace

bool WritePNG(const Picture& picture, int width, int height, const std::string& path) {
  base::pluginLog(base::kLogDetail, "WritePNG , filename:%s, w:%d, h:%d", path.c_str(), width,
                  height);
  if (!IsRegularFileOrMissing(path)) return false;
  const FfmpegHandle<AVFrame> rgb = ToRgb(picture, width, height);
  const FfmpegHandle<AVPacket> png = rgb ? EncodePng(*rgb) : nullptr;
  if (!png) return false;

  // Don't replace a file that is write-protected.
  if (access(path.c_str(), W_OK) != 0 && errno != ENOENT) return false;

  // Write to a temporary file first, so that an older picture isn't lost if writing fails. If the
  // path is a symbolic link, replace the file that it refers to, not the link.
  std::error_code error;
  const std::string place = std::filesystem::weakly_canonical(path, error);
  std::string name = GetTemporaryPath(place);
  std::FILE* file = std::fopen(name.c_str(), "wb");
  // If the user may not create files in the folder, overwrite the existing picture.
  if (!file && errno == EACCES) {
    name = place;
    file = std::fopen(name.c_str(), "wb");
  }
  if (!file) return false;
  const size_t size = png->size;
  const bool written = std::fwrite(png->data, 1, size, file) == size;
  if (std::fclose(file) == 0 && written && std::rename(name.c_str(), place.c_str()) == 0)
    return true;
  std::remove(name.c_str());
  return false;
}

}  // namespace media
