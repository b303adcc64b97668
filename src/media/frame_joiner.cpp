#include "media/frame_joiner.h"

#include <algorithm>
#include <array>

namespace media {
namespace {

// Returns whether a NAL unit is one that precedes a picture, such as a parameter set or a
// delimiter. "unitHeader" is the unit's first byte, which contains its type.
bool IsUnitBeforePicture(Codec codec, uint8_t unitHeader) {
  if (codec == Codec::kH264) {
    const int kind = unitHeader & 0x1f;
    return kind >= 6 && kind <= 9;
  }
  const int kind = unitHeader >> 1 & 0x3f;
  return (kind >= 32 && kind <= 35) || kind == 39;
}

bool HasNoPicture(const MediaFrame& frame) {
  constexpr std::array<uint8_t, 3> kStart = {0, 0, 1};
  auto unit = std::ranges::search(frame.data, kStart);
  if (unit.empty()) return false;
  while (!unit.empty()) {
    const std::span<const uint8_t> rest(unit.end(), frame.data.end());
    if (rest.empty() || !IsUnitBeforePicture(frame.codec, rest[0])) return false;
    unit = std::ranges::search(rest, kStart);
  }
  return true;
}

}  // namespace

std::optional<MediaFrame> FrameJoiner::JoinWithParameterSets(const MediaFrame& frame) {
  constexpr size_t kMaxSize = 64 * 1024;
  if (!frame.IsVideo()) return frame;
  if (!isWaitingForPicture_) {
    data_.clear();
    isKeyFrame_ = false;
  }
  isWaitingForPicture_ = data_.size() + frame.data.size() <= kMaxSize && HasNoPicture(frame);
  if (!isWaitingForPicture_ && data_.empty()) return frame;

  data_.insert(data_.end(), frame.data.begin(), frame.data.end());
  isKeyFrame_ = isKeyFrame_ || frame.type == FrameType::kKeyFrame;
  if (isWaitingForPicture_) return std::nullopt;
  MediaFrame joined = frame;
  joined.type = isKeyFrame_ ? FrameType::kKeyFrame : frame.type;
  joined.data = data_;
  return joined;
}

}  // namespace media
