/*
 * Turns sound frames into numbered messages and stores a copy of each for resending. The client's
 * requests and acknowledgements then look up these copies by number, and are ignored if their tag
 * belongs to another epoch. Whether the sound is reliable decides if a full store refuses new
 * frames or drops the oldest.
 */
#include "uidl/media/audio_sender.h"

namespace uidl {

int AudioSender::SendFrame(std::span<const uint8_t> data, std::span<const uint8_t> info,
                           Outbox& out) {
  if (sentFrames_.size() >= bufferLimit_.maxFrames()) {
    // No number has been used yet, so the caller can try the same frame again later without
    // leaving a gap.
    if (isReliable_) return AV_ER_BUFFER_TOO_SMALL;
    sentFrames_.erase(sentFrames_.begin());
  }
  // The info must come first, because AudioReceiver splits the payload at infoSize.
  std::string frame(info.begin(), info.end());
  frame.append(data.begin(), data.end());
  const AvHeader head{.group = kMedia,
                      .type = isReliable_ ? AV_PKT_AUDIO2 : AV_PKT_AUDIO,
                      .number = nextNumber_++,
                      .frameSize = static_cast<uint32_t>(frame.size()),
                      .infoSize = static_cast<uint16_t>(info.size()),
                      .length = static_cast<uint16_t>(data.size()),
                      .tag = epoch_};
  out.push_back(MakeAvMessage(head, frame));
  sentFrames_[head.number] = out.back();
  statistics_.currentSecond().audio_bytes_sent += frame.size();
  return 0;
}

void AudioSender::ResendRequestedFrames(const AvMessage& request, Outbox& out) {
  if (request.tag != epoch_) return;
  // An incomplete number at the end is ignored: 10 bytes give two numbers.
  for (size_t at = 0; at + sizeof(uint32_t) <= request.length; at += sizeof(uint32_t)) {
    const uint32_t number = request.ReadPayloadWord(at);
    const auto frame = sentFrames_.find(number);
    if (frame != sentFrames_.end()) {
      SetTypeField(frame->second, isReliable_ ? AV_PKT_AUDIO2_RESENT : AV_PKT_AUDIO_RESENT);
      out.push_back(frame->second);
      statistics_.currentSecond().audio_bytes_resent += frame->second.size() - kAvHeaderSize;
    } else if (isReliable_ && WrappingLess()(number, nextNumber_)) {
      // The client may also request a frame that hasn't been sent yet. Reporting that one as lost
      // could make the client skip it.
      out.push_back(
          MakeAvMessage({.group = kMedia, .type = AV_PKT_AUDIO_LOST, .tag = epoch_}, {number}));
    }
  }
}

void AudioSender::ForgetAcknowledgedFrame(const AvMessage& acknowledgement, Outbox& out) {
  if (acknowledgement.tag != epoch_) return;
  const AvHeader head{.group = kMedia, .type = AV_PKT_AUDIO_DONE_ACK, .tag = epoch_};
  // Confirm even if the frame is already gone, because the client repeats its acknowledgement when
  // a confirmation gets lost.
  out.push_back(MakeAvMessage(
      head, {acknowledgement.ReadPayloadWord(0), acknowledgement.ReadPayloadWord(4)}));
  sentFrames_.erase(acknowledgement.ReadPayloadWord(0));
  ++statistics_.currentSecond().audio_frames_done;
}

void AudioSender::StartEpoch(uint32_t epoch, uint32_t nextNumber) {
  epoch_ = epoch;
  nextNumber_ = nextNumber;
  sentFrames_.clear();
}

}  // namespace uidl
