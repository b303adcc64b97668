/*
 * Cuts 16-bit samples into frames of the size that the encoder asks for, and hands each finished
 * packet to the PacketHandler. Sound and silence both pass through waitingSamples_, so they keep
 * the order of the calls. FinishEncoding must come last, because the encoder accepts no more
 * frames after it.
 */
#include "media/recording/sound_encoder.h"

#include <algorithm>
#include <utility>

namespace media {

std::unique_ptr<SoundEncoder> SoundEncoder::Open(AVCodecID codec, int sampleRate, int channels,
                                                 int64_t beginTime, PacketHandler handlePacket) {
  const AVCodec* const encoder = avcodec_find_encoder(codec);
  // avcodec_alloc_context3 accepts a null encoder, so both results can be checked together
  // afterwards.
  FfmpegHandle<AVCodecContext> context(avcodec_alloc_context3(encoder));
  if (!encoder || !context) return nullptr;
  context->sample_rate = sampleRate;
  context->sample_fmt = AV_SAMPLE_FMT_FLTP;
  // One tick is one sample, so frame and packet times count samples.
  context->time_base = {1, sampleRate};
  context->bit_rate = 64'000;
  // Don't log that AAC allows only a lower bit rate at this sample rate.
  context->log_level_offset = AV_LOG_TRACE;
  av_channel_layout_default(&context->ch_layout, channels);
  AVDictionary* options = nullptr;
  // Makes MP3 packets independent of each other, because the first packets may be left out.
  av_dict_set(&options, "reservoir", "0", 0);
  const int result = avcodec_open2(context.get(), encoder, &options);
  // avcodec_open2 leaves options that it didn't use in the dictionary, so this is needed on
  // success and on failure.
  av_dict_free(&options);
  if (result < 0) return nullptr;
  return std::unique_ptr<SoundEncoder>(
      new SoundEncoder(std::move(context), beginTime, std::move(handlePacket)));
}

void SoundEncoder::Encode(std::span<const int16_t> samples) {
  waitingSamples_.insert(waitingSamples_.end(), samples.begin(), samples.end());
  const size_t frameSize = context_->frame_size;
  size_t done = 0;
  // With a frame size of 1024, 2500 waiting samples give two frames, and 452 samples stay for the
  // next call.
  for (; waitingSamples_.size() - done >= frameSize; done += frameSize)
    EncodeFrame({waitingSamples_.data() + done, frameSize});
  waitingSamples_.erase(waitingSamples_.begin(), waitingSamples_.begin() + done);
}

void SoundEncoder::EncodeSilence(int64_t samples) {
  const std::vector<int16_t> silence(context_->frame_size);
  for (int64_t done = 0; done < samples; done += silence.size())
    Encode(std::span(silence).first(std::min<int64_t>(samples - done, silence.size())));
}

void SoundEncoder::FinishEncoding() {
  // Only the last frame may be shorter than frame_size, so the rest must wait until now.
  if (!waitingSamples_.empty()) EncodeFrame(waitingSamples_);
  avcodec_send_frame(context_.get(), nullptr);
  HandleFinishedPackets();
}

void SoundEncoder::EncodeFrame(std::span<const int16_t> samples) {
  const FfmpegHandle<AVFrame> frame(av_frame_alloc());
  frame->format = context_->sample_fmt;
  frame->sample_rate = context_->sample_rate;
  frame->nb_samples = static_cast<int>(samples.size());
  frame->pts = nextFrameTime_;
  // Advances even if the frame fails below, so that later sound keeps its place in the file.
  nextFrameTime_ += samples.size();
  if (av_channel_layout_copy(&frame->ch_layout, &context_->ch_layout) < 0 ||
      av_frame_get_buffer(frame.get(), 0) < 0)
    return;
  for (int channel = 0; channel < context_->ch_layout.nb_channels; ++channel) {
    // The format is planar, so each channel has its own buffer. Dividing by 32768 maps -16384 to
    // -0.5.
    std::ranges::transform(samples, reinterpret_cast<float*>(frame->extended_data[channel]),
                           [](int16_t sample) { return sample / 32768.f; });
  }
  if (avcodec_send_frame(context_.get(), frame.get()) == 0) HandleFinishedPackets();
}

void SoundEncoder::HandleFinishedPackets() {
  while (avcodec_receive_packet(context_.get(), packet_.get()) == 0) handlePacket_(*packet_);
}

}  // namespace media
