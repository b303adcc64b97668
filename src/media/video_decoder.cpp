#include "media/video_decoder.h"

#include <utility>

#include "base/log.h"

namespace media {
namespace {

constexpr char kCantDecode[] = "a frame of the video can't be decoded";

// Removes the padding lines at the bottom of a picture. Some devices don't state how many lines are
// padding, so this function assumes that the real height is a multiple of 10.
const AVFrame* RemovePaddingLines(AVFrame& picture) {
  for (const int height : {picture.width * 9 / 16, picture.width * 3 / 4, 1080}) {
    const int coded = (height + 15) / 16 * 16;
    if (height % 10 == 0 && picture.height == coded) picture.height = height;
  }
  return &picture;
}

}  // namespace

static_assert(MediaFrame::kPadding >= AV_INPUT_BUFFER_PADDING_SIZE);

VideoDecoder::VideoDecoder(int threads)
    : threads_(threads),
      packet_(av_packet_alloc()),
      picture_(av_frame_alloc()),
      newestPicture_(av_frame_alloc()) {
  av_log_set_level(AV_LOG_PANIC);  // otherwise FFmpeg logs a line for every damaged frame
}

bool VideoDecoder::OpenDecoder(Codec codec) {
  const AVCodec* const decoder =
      avcodec_find_decoder(static_cast<AVCodecID>(GetCodecTraits(codec).ffmpegId));
  context_.reset(avcodec_alloc_context3(decoder));
  if (!context_) return false;
  context_->thread_count = threads_;
  context_->max_pixels = kMaxPicturePixels;
  codec_ = codec;
  const int result = avcodec_open2(context_.get(), decoder, nullptr);
  if (result == 0) return true;
  LogFirstError("the video decoder doesn't open", result);
  context_.reset();
  return false;
}

// Logs only the first error of a stream, since the other frames usually fail for the same reason.
void VideoDecoder::LogFirstError(const char* failure, int ffmpegError) {
  if (std::exchange(hasLoggedError_, true)) return;
  base::pluginLog(base::kLogResult, "[VUDerev] %s (%s): %s", failure, GetCodecTraits(codec_).name,
                  GetFfmpegErrorText(ffmpegError).c_str());
}

const AVFrame* VideoDecoder::Decode(const MediaFrame& frame) {
  const bool isOpen = context_ && codec_ == frame.codec;
  if (!isOpen && (frame.type != FrameType::kKeyFrame || !OpenDecoder(frame.codec))) return nullptr;

  // With one thread, let the decoder read the frame's data in place. With several threads, FFmpeg
  // must copy the data, because it decodes after avcodec_send_packet has returned.
  if (threads_ == 1) {
    packet_->buf = av_buffer_create(
        const_cast<uint8_t*>(frame.data.data()), frame.data.size() + MediaFrame::kPadding,
        [](void*, uint8_t*) {}, nullptr, AV_BUFFER_FLAG_READONLY);
  }
  packet_->pts = packet_->dts = static_cast<int64_t>(frame.ms);
  packet_->data = const_cast<uint8_t*>(frame.data.data());
  packet_->size = static_cast<int>(frame.data.size());
  const int sent = avcodec_send_packet(context_.get(), packet_.get());
  av_packet_unref(packet_.get());
  if (sent < 0) {
    LogFirstError(kCantDecode, sent);
    return nullptr;
  }

  bool complete = false;
  int received;
  while ((received = avcodec_receive_frame(context_.get(), picture_.get())) == 0) {
    std::swap(picture_, newestPicture_);
    complete = true;
  }
  if (received != AVERROR(EAGAIN)) LogFirstError(kCantDecode, received);
  return complete ? RemovePaddingLines(*newestPicture_) : nullptr;
}

const AVFrame* VideoDecoder::DecodeRemainingPicture() {
  if (!context_) return nullptr;
  avcodec_send_packet(context_.get(), nullptr);
  if (avcodec_receive_frame(context_.get(), picture_.get()) == 0)
    return RemovePaddingLines(*picture_);
  ResetForNewStream();
  return nullptr;
}

void VideoDecoder::ResetForNewStream() {
  context_.reset();
  av_frame_unref(picture_.get());
  av_frame_unref(newestPicture_.get());
  hasLoggedError_ = false;
}

}  // namespace media
