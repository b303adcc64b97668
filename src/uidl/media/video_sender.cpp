#include "uidl/media/video_sender.h"

#include <algorithm>

#include "base/bytes.h"

namespace uidl {

int VideoSender::SendFrame(std::span<const uint8_t> data, std::span<const uint8_t> info,
                           Clock::time_point now, Outbox& out) {
  if (resends_ && (bufferedBytes_ >= bufferLimit_ || data.size() >= bufferLimit_))
    return AV_ER_TOO_BIG;
  if (data.size() + info.size() > kMaxVideoFrameSize || info.size() > UINT16_MAX)
    return AV_ER_TOO_BIG;
  std::string frame(data.begin(), data.end());
  frame.append(info.begin(), info.end());
  AvHeader head{.group = kMedia,
                .type = AV_PKT_VIDEO,
                .number = nextNumber_++,
                .frameSize = static_cast<uint32_t>(data.size()),
                .infoSize = static_cast<uint16_t>(info.size()),
                .timeLow = static_cast<uint16_t>(resends_ ? GetCurrentTimestampMs() : 0),
                .tag = epoch_};
  std::vector<Block> blocks;
  for (size_t at = 0; at < frame.size(); at += kVideoBlockSize, ++head.blockPosition) {
    const std::string_view payload = std::string_view(frame).substr(at, kVideoBlockSize);
    head.length = static_cast<uint16_t>(payload.size());
    out.push_back(MakeAvMessage(head, payload));
    if (resends_) blocks.push_back({out.back(), now});
  }
  statistics_.currentSecond().video_bytes_sent += frame.size();
  if (!resends_) return 0;
  sentFrames_[head.number] = std::move(blocks);
  bufferedBytes_ += frame.size();
  return 0;
}

void VideoSender::ResendRequestedBlocks(const AvMessage& request, Clock::time_point now,
                                        Outbox& out) {
  constexpr size_t kCountAt = 8;
  constexpr size_t kPositionsAt = 10;
  if (request.tag != epoch_ || request.payload.size() < kPositionsAt) return;
  ++statistics_.currentSecond().resend_requests;
  const uint32_t number = request.ReadPayloadWord(0);
  const auto frame = sentFrames_.find(number);
  if (frame == sentFrames_.end()) {
    out.push_back(
        MakeAvMessage({.group = kMedia, .type = AV_PKT_VIDEO_LOST, .tag = epoch_}, {number}));
    return;
  }
  const auto positions = request.payload.subspan(kPositionsAt);
  const size_t count = std::min<size_t>(base::ReadLittleEndian16(&request.payload[kCountAt]),
                                        positions.size() / sizeof(uint16_t));
  if (count == 0) {
    for (Block& block : frame->second) ResendBlock(block, now, out);
  }
  for (size_t i = 0; i < count; ++i) {
    const uint16_t position = base::ReadLittleEndian16(&positions[i * sizeof(uint16_t)]);
    if (position < frame->second.size()) ResendBlock(frame->second[position], now, out);
  }
}

// Sends a block again, unless it was sent so recently that it may still arrive.
void VideoSender::ResendBlock(Block& block, Clock::time_point now, Outbox& out) {
  if (now - block.sent <= responseTimeout_.timeout()) return;
  block.sent = now;
  SetTypeField(block.message, AV_PKT_VIDEO_RESENT);
  SetTimeField(block.message, static_cast<uint16_t>(GetCurrentTimestampMs()));
  out.push_back(block.message);
  statistics_.currentSecond().video_bytes_resent += block.message.size() - kAvHeaderSize;
}

void VideoSender::ForgetAcknowledgedFrame(const AvMessage& acknowledgement, Outbox& out) {
  constexpr uint16_t kMeasuringVersion = 7;
  if (acknowledgement.tag != epoch_) return;
  if (acknowledgement.version >= kMeasuringVersion && acknowledgement.timeLow != 0) {
    const auto roundTrip = static_cast<uint16_t>(GetCurrentTimestampMs() - acknowledgement.timeLow);
    statistics_.RecordRoundTrip(roundTrip);
    responseTimeout_.AdaptTimeoutToRoundTrip(roundTrip);
  }
  const uint32_t number = acknowledgement.ReadPayloadWord(0);
  out.push_back(MakeAvMessage({.group = kMedia, .type = AV_PKT_VIDEO_DONE_ACK, .tag = epoch_},
                              {number, acknowledgement.ReadPayloadWord(4)}));
  const auto frame = sentFrames_.find(number);
  if (frame == sentFrames_.end()) {
    ++statistics_.currentSecond().late_frames_done;
    return;
  }
  for (const Block& block : frame->second) bufferedBytes_ -= block.message.size() - kAvHeaderSize;
  sentFrames_.erase(frame);
}

void VideoSender::StartEpoch(uint32_t epoch, uint32_t nextNumber) {
  epoch_ = epoch;
  nextNumber_ = nextNumber;
  sentFrames_.clear();
  bufferedBytes_ = 0;
}

}  // namespace uidl
