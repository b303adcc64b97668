#include "uidl/media/audio_sender.h"

namespace uidl {

int AudioSender::Add(std::span<const uint8_t> data, std::span<const uint8_t> info, Outbox& out) {
  if (frames_.size() >= slots_.count()) {
    if (isReliable_) return AV_ER_BUFFER_TOO_SMALL;
    frames_.erase(frames_.begin());
  }
  std::string frame(info.begin(), info.end());
  frame.append(data.begin(), data.end());
  const AvHead head{.group = kMedia,
                    .type = isReliable_ ? AV_PKT_AUDIO2 : AV_PKT_AUDIO,
                    .number = next_++,
                    .frameSize = static_cast<uint32_t>(frame.size()),
                    .infoSize = static_cast<uint16_t>(info.size()),
                    .length = static_cast<uint16_t>(data.size()),
                    .tag = epoch_};
  out.push_back(WriteAvMessage(head, frame));
  frames_[head.number] = out.back();
  statistics_.now().audio_bytes_sent += frame.size();
  return 0;
}

void AudioSender::OnRequest(const AvMessage& message, Outbox& out) {
  if (message.tag != epoch_) return;
  for (size_t at = 0; at + sizeof(uint32_t) <= message.length; at += sizeof(uint32_t)) {
    const uint32_t number = message.Word(at);
    const auto frame = frames_.find(number);
    if (frame != frames_.end()) {
      SetType(frame->second, isReliable_ ? AV_PKT_AUDIO2_RESENT : AV_PKT_AUDIO_RESENT);
      out.push_back(frame->second);
      statistics_.now().audio_bytes_resent += frame->second.size() - kAvHeadSize;
    } else if (isReliable_ && Earlier()(number, next_)) {
      out.push_back(
          WriteAvMessage({.group = kMedia, .type = AV_PKT_AUDIO_LOST, .tag = epoch_}, {number}));
    }
  }
}

void AudioSender::OnDone(const AvMessage& message, Outbox& out) {
  if (message.tag != epoch_) return;
  const AvHead head{.group = kMedia, .type = AV_PKT_AUDIO_DONE_ACK, .tag = epoch_};
  out.push_back(WriteAvMessage(head, {message.Word(0), message.Word(4)}));
  frames_.erase(message.Word(0));
  ++statistics_.now().audio_frames_done;
}

void AudioSender::Reset(uint32_t epoch, uint32_t next) {
  epoch_ = epoch;
  next_ = next;
  frames_.clear();
}

}  // namespace uidl
