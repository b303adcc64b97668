// Splits the bytes that arrive on a channel into messages. On a channel, each message follows its
// length, which is a big-endian u32.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace rux {

constexpr size_t kLengthSize = 4;

std::string Frame(std::string_view message);

class Messages {
 public:
  void Append(std::string_view bytes);
  // Returns the next complete message, or nullopt if none is left. The message is valid until the
  // next call. Call this until it returns nullopt, because that frees the memory of the messages.
  std::optional<std::string_view> Take();
  // Returns whether the next message is longer than kMaxMessageSize.
  bool IsBroken() const;

  size_t waiting() const { return bytes_.size() - taken_; }
  // Returns how many bytes of memory the unread bytes occupy.
  size_t room() const { return bytes_.capacity() > kUsual ? bytes_.capacity() : waiting(); }
  void Clear();

 private:
  // Memory up to this size is kept, so that it needn't be allocated again for every message.
  static constexpr size_t kUsual = 256 << 10;

  // Returns the size of the next message, including the length before it.
  size_t NextSize() const;
  void DropTaken();
  void Move(size_t room);

  std::string bytes_;
  size_t taken_ = 0;
};

}  // namespace rux
