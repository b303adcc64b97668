// Splits the bytes that arrive on a channel into messages. Each message is preceded by its length
// as a big-endian u32.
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
  // Removes the next complete message and returns it, or returns nullopt if there is none. The
  // message is valid until the buffer is used again. Call this until it returns nullopt, because
  // only then is the memory of the messages freed.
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

  // Returns the size of the next message, including its length prefix.
  size_t NextMessageSize() const;
  void FreeMemoryOfReadMessages();
  void Reallocate(size_t capacity);

  std::string bytes_;
  size_t readBytes_ = 0;
};

}  // namespace rux
