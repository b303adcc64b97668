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
  // For the last part of a long message, allocate exactly the memory that the message needs.
  // Otherwise the string would double its capacity, and half of it would stay unused.
  const size_t end = taken_ + NextSize();
  const size_t needed = bytes_.size() + bytes.size();
  if (bytes_.capacity() < needed && needed <= end && end < 2 * bytes_.capacity())
    Move(end - taken_);
  bytes_ += bytes;
}

void Messages::DropTaken() {
  if (taken_ > 0 && bytes_.capacity() > kUsual) Move(0);
}

// Moves the unread bytes into a new string with this capacity.
void Messages::Move(size_t room) {
  std::string bytes;
  bytes.reserve(room);
  bytes.append(bytes_, taken_);
  bytes_.swap(bytes);
  taken_ = 0;
}

void Messages::Clear() {
  std::string().swap(bytes_);  // clear() would keep the memory
  taken_ = 0;
}

size_t Messages::NextSize() const {
  if (waiting() < kLengthSize) return kLengthSize;
  return kLengthSize + base::ReadBig32(base::AsBytes(bytes_).data() + taken_);
}

std::optional<std::string_view> Messages::Take() {
  const size_t size = NextSize();
  if (waiting() < size || IsBroken()) {
    DropTaken();
    return std::nullopt;
  }
  taken_ += size;
  return std::string_view(bytes_).substr(taken_ - size + kLengthSize, size - kLengthSize);
}

bool Messages::IsBroken() const {
  return NextSize() > kLengthSize + kLongestMessage;
}

}  // namespace rux
