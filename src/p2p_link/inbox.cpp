#include "p2p_link/inbox.h"

#include <algorithm>
#include <utility>

#include "p2p_link/log.h"

namespace p2p_link {
namespace {

constexpr size_t kLargest = 16 << 20;
constexpr size_t kMostWaiting = 32 << 20;
constexpr size_t kMostKept = 8 << 20;  // the device has to wait when this is reached
constexpr std::chrono::seconds kLongestLiveDelay{2};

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
  // If the number is lower than the last one, the device has started to count from the beginning.
  if (*frame.number == channel->lastNumber + 1 || *frame.number < channel->lastNumber) {
    channel->lastNumber = *frame.number;
    return true;
  }
  channel->state = State::kClosed;
  vlnkLog(base::kLogDetail, "force I frame(channel=%u)", frame.channel);
  return false;
}

// --- Inbox

void Inbox::Put(Bytes message) {
  {
    const std::lock_guard lock(mutex_);
    for (bool isStart = true; !ended_ && !message.empty(); isStart = false) {
      const bool isReply = IsReply(message);
      const size_t size = isReply ? ReplySize(message) : FrameSize(message);
      const Bytes taken = message.first(std::min(size ? size : message.size(), message.size()));
      message = message.subspan(taken.size());
      if (size == 0) {
        if (isStart) GoOn(taken);
      } else if (size == taken.size()) {
        AddWhole({taken.begin(), taken.end()});
      } else {
        Begin({{taken.begin(), taken.end()}, size, isReply});
      }
    }
  }
  changed_.notify_all();
}

void Inbox::Begin(Partial partial) {
  std::erase_if(partials_, [&](const Partial& each) { return each.isReply == partial.isReply; });
  if (partial.total <= kLargest) {
    partials_.push_back(std::move(partial));
    return;
  }
  vlnkLog(base::kLogError, "a message of %zu bytes is too large", partial.total);
  // Pass on the first part of a reply, because a thread may be waiting for it.
  if (partial.isReply) AddWhole(std::move(partial.bytes));
}

void Inbox::GoOn(Bytes piece) {
  if (partials_.empty()) return;
  auto& [bytes, total, isReply] = partials_.back();
  bytes.insert(bytes.end(), piece.begin(), piece.end());
  if (bytes.size() < total) return;
  // If the fragments are larger than the announced size, they belong to different messages.
  if (bytes.size() == total) AddWhole(std::move(bytes));
  partials_.pop_back();
}

void Inbox::AddWhole(std::vector<uint8_t> whole) {
  if (IsReply(whole)) return Add({.message = std::move(whole)});
  const std::optional<Frame> frame = ReadFrame(whole);
  DropLateLiveFrames();
  // Empty frames are dropped, but only after the filter has seen their numbers.
  if (!frame || !gate_.Lets(*frame) || frame->data.empty()) return;
  const bool isKept = frame->kind == kRecorded;
  if (!isKept && waitingBytes_ + whole.size() > kMostWaiting) {
    gate_.Lose(*frame);
    vlnkLog(base::kLogTrace, "no room for %zu bytes", whole.size());
    return;
  }
  Add({.message = std::move(whole), .isKept = isKept});
}

// Drops all live frames in the queue if the first one has waited for too long. Otherwise, if a
// callback is slower than the camera, the video and the replies would be delayed more and more. The
// video continues with the next key frame.
void Inbox::DropLateLiveFrames() {
  if (items_.empty() || items_.front().isKept) return;
  if (base::Clock::now() - items_.front().arrival <= kLongestLiveDelay) return;
  const size_t dropped = std::erase_if(items_, [this](const Item& item) {
    if (item.isKept) return false;
    gate_.Lose(*ReadFrame(item.message));
    waitingBytes_ -= item.size();
    return true;
  });
  vlnkLog(base::kLogTrace, "the callback is too slow: %zu live frames are dropped", dropped);
}

void Inbox::Add(Item item) {
  waitingBytes_ += item.size();
  if (item.isKept) keptBytes_ += item.size();
  items_.push_back(std::move(item));
}

bool Inbox::HasRoom() {
  const std::lock_guard lock(mutex_);
  return keptBytes_ < kMostKept;
}

void Inbox::Post(std::function<void()> task) {
  {
    const std::lock_guard lock(mutex_);
    if (ended_) return;
    Add({.task = std::move(task)});
  }
  changed_.notify_all();
}

void Inbox::AwaitKeyFrame(uint32_t kind, uint32_t channel) {
  const std::lock_guard lock(mutex_);
  gate_.Close(kind, channel);
}

std::optional<std::vector<uint8_t>> Inbox::Take() {
  while (true) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return ended_ || !items_.empty(); });
    if (items_.empty()) return std::nullopt;
    Item item = std::move(items_.front());
    items_.pop_front();
    waitingBytes_ -= item.size();
    if (item.isKept) keptBytes_ -= item.size();
    lock.unlock();
    if (!item.task) return std::move(item.message);
    item.task();
  }
}

void Inbox::Reset() {
  const std::lock_guard lock(mutex_);
  partials_.clear();
  gate_ = {};
  items_.clear();
  waitingBytes_ = 0;
  keptBytes_ = 0;
  ended_ = false;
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
    items_.clear();
  }
  changed_.notify_all();
}

}  // namespace p2p_link
