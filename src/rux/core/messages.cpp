#include "rux/core/messages.h"

#include "base/bytes.h"
#include "rux/core/options.h"

namespace rux {

std::string Frame(std::string_view message) {
  std::string frame;
  frame.reserve(kLengthSize + message.size());
  base::AppendBig32(frame, static_cast<uint32_t>(message.size()));
  return frame += message;
}

void Messages::Append(std::string_view bytes) {
  if (taken_ > bytes_.size() / 2) {
    bytes_.erase(0, taken_);
    taken_ = 0;
  }
  bytes_ += bytes;
}

std::optional<std::string_view> Messages::Take() {
  const std::string_view left = std::string_view(bytes_).substr(taken_);
  if (left.size() < kLengthSize || IsBroken()) return std::nullopt;
  const size_t length = base::ReadBig32(base::AsBytes(left).data());
  if (left.size() - kLengthSize < length) return std::nullopt;
  taken_ += kLengthSize + length;
  return left.substr(kLengthSize, length);
}

bool Messages::IsBroken() const {
  const std::string_view left = std::string_view(bytes_).substr(taken_);
  return left.size() >= kLengthSize &&
         base::ReadBig32(base::AsBytes(left).data()) > kLongestMessage;
}

}  // namespace rux
