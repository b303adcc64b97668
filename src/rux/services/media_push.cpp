#include "rux/services/media_push.h"

#include <algorithm>

#include "base/bytes.h"
#include "rux/core/options.h"

namespace rux {
namespace {

enum Kind { kAudio, kKeyFrame, kVideo, kOtherData };

constexpr size_t kFrameHead = 5;

constexpr base::milliseconds kLongestWait{1000};

std::string Compose(uint32_t source, std::string_view data, int kind, int tag) {
  std::string frame;
  frame.reserve(kFrameHead + data.size());
  base::AppendBig32(frame, source);
  frame += static_cast<char>(tag << 2 | kind);
  return frame += data;
}

}  // namespace

CMediaPush::CMediaPush(Carrier& stream, Version version, OnLeft onLeft)
    : stream_(stream),
      version_(version),
      onLeft_(std::move(onLeft)),
      mostAudioFrames_(version == Version::kOne ? 200 : 500) {}

void CMediaPush::SendFrame(unsigned source, unsigned char* data, int length, int kind, int tag) {
  constexpr int kLongest = kLongestMessage - kFrameHead;
  if (!stream_.IsConnected() || kind < kAudio || kind > kOtherData) return;
  if (length > kLongest || (!data && length > 0)) return;
  const std::string_view bytes(reinterpret_cast<const char*>(data), std::max(length, 0));
  {
    const std::lock_guard lock(mutex_);
    if (kind == kKeyFrame) {
      hasKeyFrame_ = true;
      wantKeyFrames_.erase(source);
    }
    if (kind == kVideo && (!hasKeyFrame_ || wantKeyFrames_.contains(source))) return;
    Frames& frames = kind == kOtherData ? data_ : kind == kAudio ? audio_ : video_;
    auto& queue = frames.bySource[source];
    if (kind == kKeyFrame) queue.clear();  // a key frame replaces all earlier video frames
    queue.push_back({base::Clock::now(), kind == kKeyFrame, Compose(source, bytes, kind, tag)});
    if (kind == kAudio && queue.size() > mostAudioFrames_ + 1) queue.pop_front();
  }
  SendFrames();
}

int CMediaPush::SetAudioFrameMaxCount(int count) {
  constexpr int kLeast = 50;
  const std::lock_guard lock(mutex_);
  mostAudioFrames_ = std::max(count, kLeast);
  return static_cast<int>(mostAudioFrames_);
}

int CMediaPush::SendFrames() {
  std::unique_lock lock(mutex_);
  LeaveOutLateFrames();
  if (version_ == Version::kTwo) {
    SendInTurns();
    return 0;
  }
  const std::optional<int> left = SendInOrder();
  const auto audioFrames = static_cast<int>(audio_.Count());
  lock.unlock();
  if (left && onLeft_) onLeft_(*left, audioFrames);
  return 0;
}

void CMediaPush::Reset() {
  const std::lock_guard lock(mutex_);
  data_ = audio_ = video_ = {};
  wantKeyFrames_.clear();
  hasKeyFrame_ = false;
}

void CMediaPush::Clear() {
  const std::lock_guard lock(mutex_);
  data_ = audio_ = video_ = {};
}

size_t CMediaPush::Frames::Count() const {
  size_t count = 0;
  for (const auto& [source, frames] : bySource) count += frames.size();
  return count;
}

Time CMediaPush::Frames::Oldest() const {
  Time oldest = Time::max();
  for (const auto& [source, frames] : bySource) {
    if (!frames.empty()) oldest = std::min(oldest, frames.front().since);
  }
  return oldest;
}

// Discards audio and video frames that have waited too long. Key frames are kept, because otherwise
// a very slow connection would never show a picture.
void CMediaPush::LeaveOutLateFrames() {
  const Time latest = base::Clock::now() - kLongestWait;
  for (auto& [source, frames] : audio_.bySource) {
    while (!frames.empty() && frames.front().since < latest) frames.pop_front();
  }
  for (auto& [source, frames] : video_.bySource) {
    const auto first = std::ranges::find(frames, false, &Frame::isKey);
    if (first == frames.end() || first->since >= latest) continue;
    frames.erase(first, frames.end());  // later frames can't be decoded without the late frame
    wantKeyFrames_.insert(source);
  }
}

// Sends the oldest frame of a queue. Returns false if the stream has no free space.
bool CMediaPush::Send(Queue& frames) {
  if (frames.empty()) return true;
  if (!stream_.HasRoom() || !stream_.SendData(frames.front().bytes)) return false;
  frames.pop_front();
  return true;
}

bool CMediaPush::SendAll(Frames& frames) {
  for (auto& [source, queue] : frames.bySource) {
    while (!queue.empty()) {
      if (!Send(queue)) return false;
    }
  }
  return true;
}

// Sends one frame of each source. Returns false if the stream has no free space. The next call then
// continues with the source that is due.
bool CMediaPush::SendTurn(Frames& frames) {
  auto at = frames.next ? frames.bySource.lower_bound(*frames.next) : frames.bySource.begin();
  for (; at != frames.bySource.end(); ++at) {
    if (!Send(at->second)) {
      frames.next = at->first;
      return false;
    }
  }
  frames.next.reset();
  return true;
}

// Sends all data, then all audio and then all video. If the stream has no free space left, returns
// 0 for remaining audio frames and 1 for remaining video frames. Otherwise returns nullopt.
std::optional<int> CMediaPush::SendInOrder() {
  if (!stream_.IsConnected() || !SendAll(data_)) return std::nullopt;
  if (!SendAll(audio_)) return 0;
  if (!SendAll(video_)) return 1;
  return std::nullopt;
}

void CMediaPush::SendInTurns() {
  while (stream_.IsConnected() && data_.Count() > 0) {
    if (!SendTurn(data_)) return;
  }
  while (stream_.IsConnected() && audio_.Count() + video_.Count() > 0) {
    do {
      if (!SendTurn(audio_)) return;
    } while (audio_.Oldest() < video_.Oldest());  // several audio frames can belong to one picture
    if (!SendTurn(video_)) return;
  }
}

}  // namespace rux
