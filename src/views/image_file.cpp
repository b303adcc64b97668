#include "views/image_file.h"

#include <filesystem>

#include "base/log.h"
#include "media/ffmpeg_handles.h"
#include "media/picture_convert.h"

using media::FfmpegHandle;

namespace {

// Returns the index of the stream that contains the picture, or -1 if there is none. If the file
// contains several pictures, as icon files do, returns the last one.
int FindPictureStream(const AVFormatContext* file) {
  for (int i = static_cast<int>(file->nb_streams) - 1; i >= 0; --i) {
    if (file->streams[i]->codecpar->codec_type == AVMEDIA_TYPE_VIDEO) return i;
  }
  return -1;
}

// Decodes the first picture of a stream into "picture". Returns null on success, else a message
// that says what went wrong.
const char* DecodeFirstPicture(AVFormatContext* file, int stream, AVFrame* picture) {
  const AVCodecParameters* parameters = file->streams[stream]->codecpar;
  const AVCodec* codec = avcodec_find_decoder(parameters->codec_id);
  if (!codec) return "Codec not found.";
  FfmpegHandle<AVCodecContext> decoder(avcodec_alloc_context3(codec));
  avcodec_parameters_to_context(decoder.get(), parameters);
  decoder->max_pixels = media::kMaxPicturePixels;
  decoder->thread_count = 1;  // with more threads, the decoder would delay the first picture
  if (avcodec_open2(decoder.get(), codec, nullptr) < 0) return "Could not open codec.";

  FfmpegHandle<AVPacket> packet(av_packet_alloc());
  while (av_read_frame(file, packet.get()) >= 0) {
    const bool wanted = packet->stream_index == stream;
    const bool sent = wanted && avcodec_send_packet(decoder.get(), packet.get()) >= 0;
    av_packet_unref(packet.get());
    if (!wanted) continue;
    if (!sent) return "Decode Error.";
    avcodec_send_packet(decoder.get(), nullptr);
    return avcodec_receive_frame(decoder.get(), picture) >= 0 ? nullptr : "not got picture!";
  }
  return "not got picture!";
}

}  // namespace

std::optional<ImageFile> LoadImageFile(const std::string& path) {
  const auto fail = [&](const char* reason) {
    base::pluginLog(base::kLogResult, "[logo] %s: %s", path.c_str(), reason);
    return std::nullopt;
  };
  // Accept regular files only. Opening a pipe could block the caller, and so could a path that
  // FFmpeg takes for a network address.
  std::error_code error;
  if (!std::filesystem::is_regular_file(path, error)) return fail("is no file");
  const std::string url = "file:" + path;
  // By default, FFmpeg treats a path that contains "%3d" as a pattern that matches a series of
  // files. This option makes it open exactly this file.
  AVDictionary* options = nullptr;
  av_dict_set(&options, "pattern_type", "none", 0);
  AVFormatContext* opened = nullptr;
  const int result = avformat_open_input(&opened, url.c_str(), nullptr, &options);
  av_dict_free(&options);
  if (result < 0) return fail("can't be opened as a picture");
  const FfmpegHandle<AVFormatContext> file(opened);
  if (avformat_find_stream_info(opened, nullptr) < 0) {
    return fail("Couldn't find stream information.");
  }
  const int stream = FindPictureStream(opened);
  if (stream < 0) return fail("Didn't find a video stream.");

  const FfmpegHandle<AVFrame> picture(av_frame_alloc());
  if (const char* reason = DecodeFirstPicture(opened, stream, picture.get())) return fail(reason);
  ImageFile image{picture->width, picture->height, {}};
  image.rgba.resize(4 * static_cast<size_t>(image.width) * image.height);
  if (!media::PictureConverter().ConvertToRgba(*picture, image.rgba.data())) {
    return fail("its pixel format is unknown");
  }
  return image;
}
