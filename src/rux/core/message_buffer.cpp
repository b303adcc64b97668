#include "rux/core/message_buffer.h"

#include "base/bytes.h"
#include "rux/core/options.h"

namespace rux {

std::string AddLengthPrefix(std::string_view message) {
  std::string frame;
  frame.reserve(kLengthPrefixSize + message.size());
  base::AppendBigEndian32(frame, static_cast<uint32_t>(message.size()));
  return frame += message;
}

void MessageBuffer::Append(std::string_view bytes) {
  if (readBytes_ > bytes_.size() / 2) {
    bytes_.erase(0, readBytes_);
    readBytes_ = 0;
  }
  // For the last part of a long message, allocate exactly the memory that the message needs.
  // Otherwise the string would double its capacity, and half of it would stay unused.
  const size_t end = readBytes_ + NextMessageSize();
  const size_t needed = bytes_.size() + bytes.size();
  if (bytes_.capacity() < needed && needed <= end && end < 2 * bytes_.capacity())
    Reallocate(end - readBytes_);
  bytes_ += bytes;
}

void MessageBuffer::FreeMemoryOfReadMessages() {
  if (readBytes_ > 0 && bytes_.capacity() > kKeptCapacity) Reallocate(0);
}

// Moves the unread bytes into a new string with the given capacity. This frees the memory of the
// old string.
void MessageBuffer::Reallocate(size_t capacity) {
  std::string bytes;
  bytes.reserve(capacity);
  bytes.append(bytes_, readBytes_);
  bytes_.swap(bytes);
  readBytes_ = 0;
}

void MessageBuffer::Clear() {
  std::string().swap(bytes_);  // clear() would keep the memory
  readBytes_ = 0;
}

size_t MessageBuffer::NextMessageSize() const {
  if (unreadBytes() < kLengthPrefixSize) return kLengthPrefixSize;
  return kLengthPrefixSize + base::ReadBigEndian32(base::AsBytes(bytes_).data() + readBytes_);
}

std::optional<std::string_view> MessageBuffer::TakeMessage() {
  const size_t size = NextMessageSize();
  if (unreadBytes() < size || IsNextMessageTooLong()) {
    FreeMemoryOfReadMessages();
    return std::nullopt;
  }
  readBytes_ += size;
  return std::string_view(bytes_).substr(readBytes_ - size + kLengthPrefixSize,
                                         size - kLengthPrefixSize);
}

bool MessageBuffer::IsNextMessageTooLong() const {
  return NextMessageSize() > kLengthPrefixSize + kMaxMessageSize;
}

}  // namespace rux
