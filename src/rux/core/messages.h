// Makes messages of a channel's bytes again. On a channel each message is its length, a big-endian
// u32, and its bytes.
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
  // The next one that is complete, good until the next call. The last call gives back the room of
  // those before.
  std::optional<std::string_view> Take();
  // What comes next is too long for a message.
  bool IsBroken() const;

  size_t waiting() const { return bytes_.size() - taken_; }
  // What that takes.
  size_t room() const { return bytes_.capacity() > kUsual ? bytes_.capacity() : waiting(); }
  void Clear();

 private:
  // Room that stays, so that not every message has to make it anew.
  static constexpr size_t kUsual = 256 << 10;

  size_t NextSize() const;  // with its length
  void DropTaken();
  void Move(size_t room);

  std::string bytes_;
  size_t taken_ = 0;
};

}  // namespace rux
