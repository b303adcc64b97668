#include "p2p_link/inbox.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "p2p_link/log.h"

namespace p2p_link {
namespace {

constexpr size_t kMaxMessageSize = 16 << 20;
constexpr size_t kMaxQueuedBytes = 32 << 20;
// If the queued replies and recorded frames reach this size, the device must stop sending.
constexpr size_t kMaxRequiredBytes = 8 << 20;
constexpr std::chrono::seconds kMaxLiveDelay{2};
// Live and recorded frames take turns. Live frames get long turns, because recordings can wait. But
// when a recorded frame has waited for a second, live frames get short turns, too. Otherwise, a
// playback would fall further and further behind if the callbacks are a little too slow.
constexpr base::milliseconds kShortTurnLength{20};
constexpr base::milliseconds kLongTurnLength{100};
constexpr std::chrono::seconds kLateRecordedFrameAge{1};

}  // namespace

// --- KeyFrameFilter

KeyFrameFilter::Channel* KeyFrameFilter::FindChannel(uint32_t frameKind, uint32_t channel) {
  auto& channels = frameKind == kLive ? live_ : recorded_;
  return channel < channels.size() ? &channels[channel] : nullptr;
}

void KeyFrameFilter::DropUntilKeyFrame(uint32_t frameKind, uint32_t channel) {
  if (Channel* found = FindChannel(frameKind, channel)) found->state = State::kBlocked;
}

void KeyFrameFilter::OnFrameLost(const Frame& frame) {
  if (!frame.IsVideo()) return;
  if (Channel* found = FindChannel(frame.kind, frame.channel)) found->state = State::kFrameLost;
}

bool KeyFrameFilter::AcceptsFrame(const Frame& frame) {
  Channel* channel = FindChannel(frame.kind, frame.channel);
  if (!channel || !frame.IsVideo()) return true;
  if (frame.type == kKeyFrame) {
    *channel = {State::kOpen, frame.sequenceNumber.value_or(0)};
    return true;
  }
  if (!frame.sequenceNumber) return channel->state != State::kFrameLost;
  if (channel->state != State::kOpen) return false;
  // If the number is lower than the previous one, the device has started to count from the
  // beginning again.
  if (*frame.sequenceNumber == channel->lastNumber + 1 ||
      *frame.sequenceNumber < channel->lastNumber) {
    channel->lastNumber = *frame.sequenceNumber;
    return true;
  }
  channel->state = State::kBlocked;
  vlnkLog(base::kLogDetail, "force I frame(channel=%u)", frame.channel);
  return false;
}

// --- Inbox

void Inbox::AddRepliesAndFrames(Bytes message) {
  {
    const std::lock_guard lock(mutex_);
    for (bool isStart = true; !hasStopped_ && !message.empty(); isStart = false) {
      const bool isReply = IsReply(message);
      const size_t size = isReply ? GetReplySize(message) : GetFrameSize(message);
      const Bytes part = message.first(std::min(size ? size : message.size(), message.size()));
      message = message.subspan(part.size());
      if (size == 0) {
        if (isStart) ContinuePartialMessage(part);
      } else if (size == part.size()) {
        AddCompleteMessage({part.begin(), part.end()});
      } else {
        StorePartialMessage({{part.begin(), part.end()}, size, isReply});
      }
    }
  }
  changed_.notify_all();
}

void Inbox::StorePartialMessage(PartialMessage partial) {
  std::erase_if(partialMessages_,
                [&](const PartialMessage& each) { return each.isReply == partial.isReply; });
  if (partial.totalSize <= kMaxMessageSize) {
    partialMessages_.push_back(std::move(partial));
    return;
  }
  vlnkLog(base::kLogError, "a message of %zu bytes is too large", partial.totalSize);
  // Pass on the first part of a reply that is too large, because a thread may be waiting for this
  // reply.
  if (partial.isReply) AddCompleteMessage(std::move(partial.bytes));
}

void Inbox::ContinuePartialMessage(Bytes fragment) {
  if (partialMessages_.empty()) return;
  auto& [bytes, total, isReply] = partialMessages_.back();
  bytes.insert(bytes.end(), fragment.begin(), fragment.end());
  if (bytes.size() < total) return;
  // If there is more data than announced, the parts belong to different messages and are dropped.
  if (bytes.size() == total) AddCompleteMessage(std::move(bytes));
  partialMessages_.pop_back();
}

void Inbox::AddCompleteMessage(std::vector<uint8_t> message) {
  if (IsReply(message)) {
    // Keep the replies about live streams in order with the frames of these streams.
    const std::optional<Reply> reply = ReadReply(message);
    const bool isStreamReply = reply && reply->command == kStream + 1;
    return AddToQueue(isStreamReply ? liveQueue_ : mainQueue_, {.message = std::move(message)});
  }
  const std::optional<Frame> frame = ReadFrame(message);
  DropLateLiveFrames();
  // Drop empty frames only after the filter has checked their sequence numbers. Otherwise, the
  // filter would notice a gap and drop the following frames, too.
  if (!frame || !keyFrameFilter_.AcceptsFrame(*frame) || frame->data.empty()) return;
  const bool isRecorded = frame->kind == kRecorded;
  const bool isInformation = !isRecorded && frame->type == kDeviceInformation;
  if (isInformation && IsInformationAlreadyQueued(*frame)) return;
  // Information about the device must not be lost, because some devices send it only once.
  const bool isRequired = isRecorded || isInformation;
  if (!isRequired && queuedBytes_ + message.size() > kMaxQueuedBytes) {
    keyFrameFilter_.OnFrameLost(*frame);
    vlnkLog(base::kLogTrace, "no room for %zu bytes", message.size());
    return;
  }
  AddToQueue(isRecorded ? mainQueue_ : liveQueue_,
             {.message = std::move(message), .isRequired = isRequired, .isRecorded = isRecorded});
}

// Returns whether the newest queued information about the same camera has the same content. Some
// devices send their information with every picture, and the application needs it only once per
// stream.
bool Inbox::IsInformationAlreadyQueued(const Frame& information) const {
  for (const Item& item : liveQueue_ | std::views::reverse) {
    const std::optional<Frame> queued = ReadFrame(item.message);
    // An item that isn't a frame is the reply to opening or closing a stream. After this reply, the
    // application needs the information again.
    if (!queued) return false;
    if (queued->type == kDeviceInformation && queued->channel == information.channel)
      return std::ranges::equal(queued->data, information.data);
  }
  return false;
}

// Drops all queued live video and sound if the oldest frame is too old. Otherwise, the video would
// lag further and further behind if a callback is slower than the camera.
void Inbox::DropLateLiveFrames() {
  // While the application is busy with a recorded frame, live frames aren't the cause of the delay.
  if (isRecordedTurn_) return;
  const auto oldest = std::ranges::find(liveQueue_, false, &Item::isRequired);
  if (oldest == liveQueue_.end() || base::Clock::now() - oldest->arrival <= kMaxLiveDelay) return;
  const size_t dropped = std::erase_if(liveQueue_, [this](const Item& item) {
    if (item.isRequired) return false;
    keyFrameFilter_.OnFrameLost(*ReadFrame(item.message));
    queuedBytes_ -= item.memorySize();
    return true;
  });
  vlnkLog(base::kLogTrace, "the callback is too slow: %zu live frames are dropped", dropped);
}

void Inbox::AddToQueue(std::deque<Item>& queue, Item item) {
  queuedBytes_ += item.memorySize();
  if (item.isRequired) requiredBytes_ += item.memorySize();
  queue.push_back(std::move(item));
}

bool Inbox::HasFreeSpace() {
  const std::lock_guard lock(mutex_);
  return requiredBytes_ < kMaxRequiredBytes;
}

void Inbox::PostTask(std::function<void()> task) {
  {
    const std::lock_guard lock(mutex_);
    if (hasStopped_) return;
    AddToQueue(mainQueue_, {.task = std::move(task)});
  }
  changed_.notify_all();
}

void Inbox::SkipToNextKeyFrame(uint32_t frameKind, uint32_t channel) {
  const std::lock_guard lock(mutex_);
  keyFrameFilter_.DropUntilKeyFrame(frameKind, channel);
}

std::deque<Inbox::Item>& Inbox::ChooseQueue() {
  if (mainQueue_.empty() || !mainQueue_.front().isRecorded) {
    isRecordedTurn_ = false;
    const bool isLiveNext =
        mainQueue_.empty() ||
        (!liveQueue_.empty() && liveQueue_.front().arrival < mainQueue_.front().arrival);
    return isLiveNext ? liveQueue_ : mainQueue_;
  }
  const auto now = base::Clock::now();
  if (liveQueue_.empty() || now >= turnEnd_) {
    isRecordedTurn_ = liveQueue_.empty() || !isRecordedTurn_;
    const bool isRecordedFrameLate = now - mainQueue_.front().arrival >= kLateRecordedFrameAge;
    turnEnd_ = now + (isRecordedTurn_ || isRecordedFrameLate ? kShortTurnLength : kLongTurnLength);
  }
  return isRecordedTurn_ ? mainQueue_ : liveQueue_;
}

std::optional<std::vector<uint8_t>> Inbox::WaitForMessage() {
  while (true) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return hasStopped_ || !liveQueue_.empty() || !mainQueue_.empty(); });
    std::deque<Item>& queue = ChooseQueue();
    if (queue.empty()) return std::nullopt;
    Item item = std::move(queue.front());
    queue.pop_front();
    queuedBytes_ -= item.memorySize();
    if (item.isRequired) requiredBytes_ -= item.memorySize();
    lock.unlock();
    if (!item.task) return std::move(item.message);
    item.task();
  }
}

void Inbox::Reset() {
  const std::lock_guard lock(mutex_);
  partialMessages_.clear();
  keyFrameFilter_ = {};
  liveQueue_.clear();
  mainQueue_.clear();
  queuedBytes_ = 0;
  requiredBytes_ = 0;
  hasStopped_ = false;
}

void Inbox::StopAcceptingMessages() {
  {
    const std::lock_guard lock(mutex_);
    hasStopped_ = true;
  }
  changed_.notify_all();
}

void Inbox::StopAndClear() {
  {
    const std::lock_guard lock(mutex_);
    hasStopped_ = true;
    liveQueue_.clear();
    mainQueue_.clear();
  }
  changed_.notify_all();
}

}  // namespace p2p_link
