#include "media/frame_joiner.h"

#include <algorithm>
#include <array>

namespace media {
namespace {

// Returns whether a NAL unit contains no picture but describes the next one, such as a parameter
// set or a delimiter. The first byte of the unit contains its type.
bool StandsBeforePictures(Codec codec, uint8_t head) {
  if (codec == Codec::kH264) {
    const int kind = head & 0x1f;
    return kind >= 6 && kind <= 9;
  }
  const int kind = head >> 1 & 0x3f;
  return (kind >= 32 && kind <= 35) || kind == 39;
}

bool HasNoPicture(const MediaFrame& frame) {
  constexpr std::array<uint8_t, 3> kStart = {0, 0, 1};
  auto unit = std::ranges::search(frame.data, kStart);
  if (unit.empty()) return false;
  while (!unit.empty()) {
    const std::span<const uint8_t> rest(unit.end(), frame.data.end());
    if (rest.empty() || !StandsBeforePictures(frame.codec, rest[0])) return false;
    unit = std::ranges::search(rest, kStart);
  }
  return true;
}

}  // namespace

std::optional<MediaFrame> FrameJoiner::Join(const MediaFrame& frame) {
  constexpr size_t kMost = 64 * 1024;
  if (!frame.IsVideo()) return frame;
  if (!waits_) {
    data_.clear();
    isKeyFrame_ = false;
  }
  waits_ = data_.size() + frame.data.size() <= kMost && HasNoPicture(frame);
  if (!waits_ && data_.empty()) return frame;

  data_.insert(data_.end(), frame.data.begin(), frame.data.end());
  isKeyFrame_ = isKeyFrame_ || frame.type == FrameType::kKeyFrame;
  if (waits_) return std::nullopt;
  MediaFrame whole = frame;
  whole.type = isKeyFrame_ ? FrameType::kKeyFrame : frame.type;
  whole.data = data_;
  return whole;
}

}  // namespace media
