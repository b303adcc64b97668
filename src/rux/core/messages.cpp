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

// Room for what is usual stays, so that not every message has to make it anew.
void Messages::DropTaken() {
  constexpr size_t kUsual = 256 << 10;
  if (taken_ == 0 || bytes_.capacity() <= kUsual) return;
  bytes_ = std::string(bytes_, taken_);
  taken_ = 0;
}

void Messages::Clear() {
  std::string().swap(bytes_);  // an assignment would keep the room
  taken_ = 0;
}

std::optional<std::string_view> Messages::Take() {
  const std::string_view left = std::string_view(bytes_).substr(taken_);
  const size_t length = left.size() < kLengthSize ? 0 : base::ReadBig32(base::AsBytes(left).data());
  if (left.size() < kLengthSize + length || IsBroken()) {
    DropTaken();
    return std::nullopt;
  }
  taken_ += kLengthSize + length;
  return left.substr(kLengthSize, length);
}

bool Messages::IsBroken() const {
  const std::string_view left = std::string_view(bytes_).substr(taken_);
  return left.size() >= kLengthSize &&
         base::ReadBig32(base::AsBytes(left).data()) > kLongestMessage;
}

}  // namespace rux
