#include "uidl/media/video_sender.h"

#include <algorithm>

#include "base/bytes.h"

namespace uidl {

int VideoSender::Add(std::span<const uint8_t> data, std::span<const uint8_t> info,
                     Clock::time_point now, Outbox& out) {
  if (resends_ && (bytes_ >= limit_ || data.size() >= limit_)) return AV_ER_TOO_BIG;
  if (data.size() + info.size() > kLargestVideo || info.size() > UINT16_MAX) return AV_ER_TOO_BIG;
  std::string frame(data.begin(), data.end());
  frame.append(info.begin(), info.end());
  AvHead head{.group = kMedia,
              .type = AV_PKT_VIDEO,
              .number = next_++,
              .frameSize = static_cast<uint32_t>(data.size()),
              .infoSize = static_cast<uint16_t>(info.size()),
              .timeLow = static_cast<uint16_t>(resends_ ? AvClock() : 0),
              .tag = epoch_};
  std::vector<Block> blocks;
  for (size_t at = 0; at < frame.size(); at += kBlockSize, ++head.position) {
    const std::string_view payload = std::string_view(frame).substr(at, kBlockSize);
    head.length = static_cast<uint16_t>(payload.size());
    out.push_back(WriteAvMessage(head, payload));
    if (resends_) blocks.push_back({out.back(), now});
  }
  statistics_.now().video_bytes_sent += frame.size();
  if (!resends_) return 0;
  frames_[head.number] = std::move(blocks);
  bytes_ += frame.size();
  return 0;
}

void VideoSender::OnRequest(const AvMessage& message, Clock::time_point now, Outbox& out) {
  constexpr size_t kCountAt = 8;
  constexpr size_t kPositionsAt = 10;
  if (message.tag != epoch_ || message.payload.size() < kPositionsAt) return;
  ++statistics_.now().resend_requests;
  const uint32_t number = message.Word(0);
  const auto frame = frames_.find(number);
  if (frame == frames_.end()) {
    out.push_back(
        WriteAvMessage({.group = kMedia, .type = AV_PKT_VIDEO_LOST, .tag = epoch_}, {number}));
    return;
  }
  const auto positions = message.payload.subspan(kPositionsAt);
  const size_t count = std::min<size_t>(base::ReadLittle16(&message.payload[kCountAt]),
                                        positions.size() / sizeof(uint16_t));
  if (count == 0) {
    for (Block& block : frame->second) Resend(block, now, out);
  }
  for (size_t i = 0; i < count; ++i) {
    const uint16_t position = base::ReadLittle16(&positions[i * sizeof(uint16_t)]);
    if (position < frame->second.size()) Resend(frame->second[position], now, out);
  }
}

// Resends a block, unless it was sent so recently that it may still arrive.
void VideoSender::Resend(Block& block, Clock::time_point now, Outbox& out) {
  if (now - block.sent <= patience_.time()) return;
  block.sent = now;
  SetType(block.message, AV_PKT_VIDEO_RESENT);
  SetTimeLow(block.message, static_cast<uint16_t>(AvClock()));
  out.push_back(block.message);
  statistics_.now().video_bytes_resent += block.message.size() - kAvHeadSize;
}

void VideoSender::OnDone(const AvMessage& message, Outbox& out) {
  constexpr uint16_t kMeasuringVersion = 7;
  if (message.tag != epoch_) return;
  if (message.version >= kMeasuringVersion && message.timeLow != 0) {
    const auto roundTrip = static_cast<uint16_t>(AvClock() - message.timeLow);
    statistics_.AddRoundTrip(roundTrip);
    patience_.OnRoundTrip(roundTrip);
  }
  const uint32_t number = message.Word(0);
  out.push_back(WriteAvMessage({.group = kMedia, .type = AV_PKT_VIDEO_DONE_ACK, .tag = epoch_},
                               {number, message.Word(4)}));
  const auto frame = frames_.find(number);
  if (frame == frames_.end()) {
    ++statistics_.now().late_frames_done;
    return;
  }
  for (const Block& block : frame->second) bytes_ -= block.message.size() - kAvHeadSize;
  frames_.erase(frame);
}

void VideoSender::Reset(uint32_t epoch, uint32_t next) {
  epoch_ = epoch;
  next_ = next;
  frames_.clear();
  bytes_ = 0;
}

}  // namespace uidl
