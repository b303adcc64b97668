/*
 * Turns AAC and G.711 frames into 16-bit samples of one channel at a fixed output rate. Decode
 * empties samples_, lets one of two paths fill it, and returns a view of it, which is why the
 * result lasts only until the next call. AAC sound goes through a decoder that is opened when
 * first needed and then through Resample. G.711 sound takes that last step only if the output rate
 * isn't 8000.
 */
#include "media/sound_decoder.h"

#include <utility>

#include "base/log.h"
#include "g711.h"

namespace media {

SoundDecoder::SoundDecoder(int outputSampleRate)
    : sampleRate_(outputSampleRate),
      resampler_(swr_alloc()),
      packet_(av_packet_alloc()),
      decoded_(av_frame_alloc()),
      resampled_(av_frame_alloc()) {}

std::span<const int16_t> SoundDecoder::Decode(const MediaFrame& frame) {
  samples_.clear();
  if (frame.codec == Codec::kAac) {
    DecodeAac(frame);
  } else {
    DecodeG711(frame);
  }
  return samples_;
}

void SoundDecoder::DecodeG711(const MediaFrame& frame) {
  constexpr int kG711Rate = 8000;
  // G.711 stores each sample in one byte, so the number of bytes is also the number of samples.
  const auto count = static_cast<int>(frame.data.size());
  if (count == 0) return;
  // Decode sends every codec except AAC here, and whatever isn't A-law is expanded as mu-law.
  const auto expand = frame.codec == Codec::kAlaw ? batch_alaw2linear : batch_ulaw2linear;
  if (sampleRate_ == kG711Rate) {
    samples_.resize(count);
    expand(samples_.data(), frame.data.data(), count);
    return;
  }
  // Releases the buffer of the previous frame and resets the fields, so it must come before they
  // are set. av_frame_get_buffer expects a frame without buffers.
  av_frame_unref(decoded_.get());
  decoded_->format = AV_SAMPLE_FMT_S16;
  decoded_->sample_rate = kG711Rate;
  decoded_->nb_samples = count;
  av_channel_layout_default(&decoded_->ch_layout, 1);
  if (av_frame_get_buffer(decoded_.get(), 0) < 0) return;
  expand(reinterpret_cast<int16_t*>(decoded_->data[0]), frame.data.data(), count);
  Resample(*decoded_);
}

bool SoundDecoder::OpenAacDecoder() {
  av_log_set_level(AV_LOG_PANIC);  // otherwise FFmpeg logs a line for every damaged frame
  const AVCodec* const decoder = avcodec_find_decoder(AV_CODEC_ID_AAC);
  aacDecoder_.reset(avcodec_alloc_context3(decoder));
  if (!aacDecoder_) return false;
  // This format applies to frames without an ADTS header. Other frames state their own format.
  aacDecoder_->sample_rate = 8000;
  av_channel_layout_default(&aacDecoder_->ch_layout, 1);
  const int result = avcodec_open2(aacDecoder_.get(), decoder, nullptr);
  if (result == 0) return true;
  LogFirstError("the AAC decoder doesn't open", result);
  // Without a context, the next AAC frame tries to open the decoder again.
  aacDecoder_.reset();
  return false;
}

// Logs only the first error of a stream, since the other frames usually fail for the same reason.
void SoundDecoder::LogFirstError(const char* failure, int ffmpegError) {
  if (std::exchange(hasLoggedError_, true)) return;
  base::pluginLog(base::kLogResult, "[VUDerev Audio] %s: %s", failure,
                  GetFfmpegErrorText(ffmpegError).c_str());
}

void SoundDecoder::ResetForNewStream() {
  // The resampler can stay, because Resample configures it again when the sound's format changes.
  aacDecoder_.reset();
  hasLoggedError_ = false;
}

void SoundDecoder::DecodeAac(const MediaFrame& frame) {
  if (!aacDecoder_ && !OpenAacDecoder()) return;
  // The packet only borrows the bytes. As it has no reference-counted buffer, FFmpeg copies what
  // it has to keep.
  packet_->data = const_cast<uint8_t*>(frame.data.data());
  packet_->size = static_cast<int>(frame.data.size());
  if (const int sent = avcodec_send_packet(aacDecoder_.get(), packet_.get()); sent < 0) {
    return LogFirstError("a frame of AAC sound can't be decoded", sent);
  }
  while (avcodec_receive_frame(aacDecoder_.get(), decoded_.get()) == 0) Resample(*decoded_);
}

// Converts decoded sound to the rate sampleRate_ and appends it to samples_.
void SoundDecoder::Resample(const AVFrame& sound) {
  // Without a buffer in the output frame, swr_convert_frame allocates one that is large enough.
  av_frame_unref(resampled_.get());
  resampled_->format = AV_SAMPLE_FMT_S16;
  resampled_->sample_rate = sampleRate_;
  av_channel_layout_default(&resampled_->ch_layout, 1);

  int result = swr_convert_frame(resampler_.get(), resampled_.get(), &sound);
  // The resampler is set up for the first frame's format. If a later frame has another rate,
  // sample format or channel layout, closing the resampler lets the second call set it up again.
  if (result == AVERROR_INPUT_CHANGED) {
    swr_close(resampler_.get());
    result = swr_convert_frame(resampler_.get(), resampled_.get(), &sound);
  }
  if (result < 0) return;
  const auto* const samples = reinterpret_cast<const int16_t*>(resampled_->data[0]);
  samples_.insert(samples_.end(), samples, samples + resampled_->nb_samples);
}

}  // namespace media
