#include "p2p_link/inbox.h"

#include <utility>

#include "p2p_link/log.h"

namespace p2p_link {
namespace {

constexpr size_t kLargestFrame = 16 << 20;
constexpr size_t kMostWaiting = 32 << 20;

}  // namespace

// --- KeyFrameGate

KeyFrameGate::Channel* KeyFrameGate::Find(uint32_t kind, uint32_t channel) {
  auto& channels = kind == kLive ? live_ : recorded_;
  return channel < channels.size() ? &channels[channel] : nullptr;
}

void KeyFrameGate::Close(uint32_t kind, uint32_t channel) {
  if (Channel* found = Find(kind, channel)) found->state = State::kClosed;
}

void KeyFrameGate::Lose(const Frame& frame) {
  if (!frame.IsVideo()) return;
  if (Channel* found = Find(frame.kind, frame.channel)) found->state = State::kLost;
}

bool KeyFrameGate::Lets(const Frame& frame) {
  Channel* channel = Find(frame.kind, frame.channel);
  if (!channel || !frame.IsVideo()) return true;
  if (frame.type == kKeyFrame) {
    *channel = {State::kOpen, frame.number.value_or(0)};
    return true;
  }
  if (!frame.number) return channel->state != State::kLost;
  if (channel->state != State::kOpen) return false;
  // A number below the last one: the device counts anew.
  if (*frame.number == channel->lastNumber + 1 || *frame.number < channel->lastNumber) {
    channel->lastNumber = *frame.number;
    return true;
  }
  channel->state = State::kClosed;
  vlnkLog(base::kLogTrace, "force I frame(channel=%u)", frame.channel);
  return false;
}

// --- Inbox

void Inbox::Put(Bytes message) {
  {
    const std::lock_guard lock(mutex_);
    if (ended_) return;
    std::vector<uint8_t> whole = Assemble(message);
    if (whole.empty()) return;
    const std::optional<Frame> frame = ReadFrame(whole);
    if (frame && (frame->data.empty() || !gate_.Lets(*frame))) return;
    if (waitingBytes_ + whole.size() > kMostWaiting) {
      if (frame) gate_.Lose(*frame);
      vlnkLog(base::kLogTrace, "no room for %zu bytes", whole.size());
      return;
    }
    waitingBytes_ += whole.size();
    messages_.push_back(std::move(whole));
  }
  changed_.notify_all();
}

// A reply is always whole, and may come between the pieces of a frame.
std::vector<uint8_t> Inbox::Assemble(Bytes message) {
  if (IsReply(message)) return {message.begin(), message.end()};
  const size_t total = FrameSize(message);
  const bool isFirst = total != 0;
  if (isFirst) {
    partial_.clear();
    partialTotal_ = total;
    if (total > kLargestFrame) {
      vlnkLog(base::kLogResult, "a frame of %zu bytes is too large", total);
      return {};
    }
  } else if (partial_.empty()) {
    return {};
  }

  partial_.insert(partial_.end(), message.begin(), message.end());
  if (partial_.size() < partialTotal_) return {};
  std::vector<uint8_t> whole = std::exchange(partial_, {});
  // Pieces that don't add up belong to different frames.
  if (whole.size() > partialTotal_ && !isFirst) return {};
  return whole;
}

void Inbox::AwaitKeyFrame(uint32_t kind, uint32_t channel) {
  const std::lock_guard lock(mutex_);
  gate_.Close(kind, channel);
}

std::optional<std::vector<uint8_t>> Inbox::Take() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return ended_ || !messages_.empty(); });
  if (messages_.empty()) return std::nullopt;
  std::vector<uint8_t> message = std::move(messages_.front());
  messages_.pop_front();
  waitingBytes_ -= message.size();
  return message;
}

void Inbox::End() {
  {
    const std::lock_guard lock(mutex_);
    ended_ = true;
  }
  changed_.notify_all();
}

void Inbox::Abandon() {
  {
    const std::lock_guard lock(mutex_);
    ended_ = true;
    messages_.clear();
  }
  changed_.notify_all();
}

}  // namespace p2p_link
