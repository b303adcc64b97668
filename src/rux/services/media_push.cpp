#include "rux/services/media_push.h"

#include <algorithm>

#include "base/bytes.h"
#include "rux/core/options.h"

namespace rux {
namespace {

enum Kind { kAudio, kKeyFrame, kVideo, kOtherData };

constexpr size_t kFrameHeaderSize = 5;

constexpr base::milliseconds kMaxWait{1000};

std::string EncodeFrame(uint32_t source, std::string_view data, int kind, int tag) {
  std::string frame;
  frame.reserve(kFrameHeaderSize + data.size());
  base::AppendBigEndian32(frame, source);
  frame += static_cast<char>(tag << 2 | kind);
  return frame += data;
}

}  // namespace

CMediaPush::CMediaPush(StreamOutput& stream, Version version, OnFramesLeft onFramesLeft)
    : stream_(stream),
      version_(version),
      onFramesLeft_(std::move(onFramesLeft)),
      maxAudioFrames_(version == Version::kOne ? 200 : 500) {}

void CMediaPush::SendFrame(unsigned source, unsigned char* data, int length, int kind, int tag) {
  constexpr int kMaxLength = kMaxMessageSize - kFrameHeaderSize;
  if (!stream_.IsConnected() || kind < kAudio || kind > kOtherData) return;
  if (length > kMaxLength || (!data && length > 0)) return;
  const std::string_view bytes(reinterpret_cast<const char*>(data), std::max(length, 0));
  {
    const std::lock_guard lock(mutex_);
    if (kind == kKeyFrame) {
      hasKeyFrame_ = true;
      sourcesNeedingKeyFrame_.erase(source);
    }
    if (kind == kVideo && (!hasKeyFrame_ || sourcesNeedingKeyFrame_.contains(source))) return;
    SourceQueues& queues = kind == kOtherData ? data_ : kind == kAudio ? audio_ : video_;
    auto& queue = queues.bySource[source];
    if (kind == kKeyFrame) queue.clear();  // a key frame replaces all earlier video frames
    queue.push_back({base::Clock::now(), kind == kKeyFrame, EncodeFrame(source, bytes, kind, tag)});
    if (kind == kAudio && queue.size() > maxAudioFrames_ + 1) queue.pop_front();
  }
  SendFrames();
}

int CMediaPush::SetAudioFrameMaxCount(int count) {
  constexpr int kMinCount = 50;
  const std::lock_guard lock(mutex_);
  maxAudioFrames_ = std::max(count, kMinCount);
  return static_cast<int>(maxAudioFrames_);
}

int CMediaPush::SendFrames() {
  std::unique_lock lock(mutex_);
  DiscardLateFrames();
  if (version_ == Version::kTwo) {
    SendAudioAndVideoAlternately();
    return 0;
  }
  const std::optional<int> unsentKind = SendFramesByPriority();
  const auto audioFrames = static_cast<int>(audio_.CountFrames());
  lock.unlock();
  if (unsentKind && onFramesLeft_) onFramesLeft_(*unsentKind, audioFrames);
  return 0;
}

void CMediaPush::Reset() {
  const std::lock_guard lock(mutex_);
  data_ = audio_ = video_ = {};
  sourcesNeedingKeyFrame_.clear();
  hasKeyFrame_ = false;
}

void CMediaPush::DiscardAllFrames() {
  const std::lock_guard lock(mutex_);
  data_ = audio_ = video_ = {};
}

size_t CMediaPush::SourceQueues::CountFrames() const {
  size_t count = 0;
  for (const auto& [source, frames] : bySource) count += frames.size();
  return count;
}

Time CMediaPush::SourceQueues::GetTimeOfOldestFrame() const {
  Time oldest = Time::max();
  for (const auto& [source, frames] : bySource) {
    if (!frames.empty()) oldest = std::min(oldest, frames.front().queuedAt);
  }
  return oldest;
}

// Discards audio and video frames that have waited too long. Key frames are kept, because otherwise
// a very slow connection would never show a picture.
void CMediaPush::DiscardLateFrames() {
  const Time oldestAllowed = base::Clock::now() - kMaxWait;
  for (auto& [source, frames] : audio_.bySource) {
    while (!frames.empty() && frames.front().queuedAt < oldestAllowed) frames.pop_front();
  }
  for (auto& [source, frames] : video_.bySource) {
    const auto firstNonKey = std::ranges::find(frames, false, &Frame::isKeyFrame);
    if (firstNonKey == frames.end() || firstNonKey->queuedAt >= oldestAllowed) continue;
    // Also discard the frames after the late one, because they can't be decoded without it.
    frames.erase(firstNonKey, frames.end());
    sourcesNeedingKeyFrame_.insert(source);
  }
}

// Sends the oldest frame of a queue. Returns false if the stream has no free space.
bool CMediaPush::SendOldestFrame(Queue& queue) {
  if (queue.empty()) return true;
  if (!stream_.CanSendData() || !stream_.SendData(queue.front().data)) return false;
  queue.pop_front();
  return true;
}

bool CMediaPush::SendAllFrames(SourceQueues& queues) {
  for (auto& [source, queue] : queues.bySource) {
    while (!queue.empty()) {
      if (!SendOldestFrame(queue)) return false;
    }
  }
  return true;
}

// Sends one frame of each source. Returns false if the stream has no free space. The next call then
// continues with the source whose frame couldn't be sent.
bool CMediaPush::SendOneFramePerSource(SourceQueues& queues) {
  auto entry =
      queues.nextSource ? queues.bySource.lower_bound(*queues.nextSource) : queues.bySource.begin();
  for (; entry != queues.bySource.end(); ++entry) {
    if (!SendOldestFrame(entry->second)) {
      queues.nextSource = entry->first;
      return false;
    }
  }
  queues.nextSource.reset();
  return true;
}

// Sends all data, then all audio and then all video. Returns 0 if audio frames are left because the
// stream is full, and 1 if only video frames are left. Otherwise returns nullopt.
std::optional<int> CMediaPush::SendFramesByPriority() {
  if (!stream_.IsConnected() || !SendAllFrames(data_)) return std::nullopt;
  if (!SendAllFrames(audio_)) return 0;
  if (!SendAllFrames(video_)) return 1;
  return std::nullopt;
}

void CMediaPush::SendAudioAndVideoAlternately() {
  while (stream_.IsConnected() && data_.CountFrames() > 0) {
    if (!SendOneFramePerSource(data_)) return;
  }
  while (stream_.IsConnected() && audio_.CountFrames() + video_.CountFrames() > 0) {
    // Several audio frames can belong to one picture. So send all audio that is older than the next
    // picture before sending the picture.
    do {
      if (!SendOneFramePerSource(audio_)) return;
    } while (audio_.GetTimeOfOldestFrame() < video_.GetTimeOfOldestFrame());
    if (!SendOneFramePerSource(video_)) return;
  }
}

}  // namespace rux
