#include "media/sound_decoder.h"

#include "base/log.h"
#include "media/g711.h"

namespace media {

SoundDecoder::SoundDecoder()
    : resampler_(swr_alloc()),
      packet_(av_packet_alloc()),
      decoded_(av_frame_alloc()),
      resampled_(av_frame_alloc()) {}

std::span<const int16_t> SoundDecoder::Decode(const MediaFrame& frame) {
  if (frame.codec == Codec::kAac) {
    samples_.clear();
    DecodeAac(frame);
  } else {
    ExpandG711(frame, samples_);
  }
  return samples_;
}

bool SoundDecoder::Open() {
  const AVCodec* const decoder = avcodec_find_decoder(AV_CODEC_ID_AAC);
  aac_.reset(avcodec_alloc_context3(decoder));
  if (!aac_) return false;
  // For frames without a header; others say it themselves.
  aac_->sample_rate = kSampleRate;
  av_channel_layout_default(&aac_->ch_layout, 1);
  if (avcodec_open2(aac_.get(), decoder, nullptr) == 0) return true;
  base::pluginLog(base::kLogResult, "[VUDerev Audio] the AAC decoder doesn't open");
  aac_.reset();
  return false;
}

void SoundDecoder::DecodeAac(const MediaFrame& frame) {
  if (!aac_ && !Open()) return;
  packet_->data = const_cast<uint8_t*>(frame.data.data());
  packet_->size = static_cast<int>(frame.data.size());
  if (avcodec_send_packet(aac_.get(), packet_.get()) < 0) return;
  while (avcodec_receive_frame(aac_.get(), decoded_.get()) == 0) Resample(*decoded_);
}

// Keeps its state from frame to frame: each would lose its last samples otherwise.
void SoundDecoder::Resample(const AVFrame& sound) {
  av_frame_unref(resampled_.get());
  resampled_->format = AV_SAMPLE_FMT_S16;
  resampled_->sample_rate = kSampleRate;
  av_channel_layout_default(&resampled_->ch_layout, 1);

  int result = swr_convert_frame(resampler_.get(), resampled_.get(), &sound);
  if (result == AVERROR_INPUT_CHANGED) {
    swr_close(resampler_.get());
    result = swr_convert_frame(resampler_.get(), resampled_.get(), &sound);
  }
  if (result < 0) return;
  const auto* const samples = reinterpret_cast<const int16_t*>(resampled_->data[0]);
  samples_.insert(samples_.end(), samples, samples + resampled_->nb_samples);
}

}  // namespace media
