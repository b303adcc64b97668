// Splits the bytes that arrive on a channel into messages. On a channel, each message follows its
// length, which is a big-endian u32.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace rux {

constexpr size_t kLengthPrefixSize = 4;

std::string AddLengthPrefix(std::string_view message);

class MessageBuffer {
 public:
  void Append(std::string_view bytes);
  // Returns the next complete message, or nullopt if none is left. The message is valid until the
  // next call. Call this until it returns nullopt, because that frees the memory of the messages.
  std::optional<std::string_view> TakeMessage();
  // Returns whether the next message is longer than kMaxMessageSize.
  bool IsNextMessageTooLong() const;

  size_t unreadBytes() const { return bytes_.size() - readBytes_; }
  // Returns how many bytes of memory the unread bytes occupy.
  size_t memoryUsed() const {
    return bytes_.capacity() > kKeptCapacity ? bytes_.capacity() : unreadBytes();
  }
  void Clear();

 private:
  // Memory up to this size is kept, so that it needn't be allocated again for every message.
  static constexpr size_t kKeptCapacity = 256 << 10;

  // Returns the size of the next message, including the length before it.
  size_t NextMessageSize() const;
  void ReleaseReadMessages();
  void Reallocate(size_t capacity);

  std::string bytes_;
  size_t readBytes_ = 0;
};

}  // namespace rux
