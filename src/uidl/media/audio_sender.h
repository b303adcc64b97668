// The device's side of sound: sends each frame to the client in one datagram.
#pragma once

#include <map>

#include "uidl/media/av_message.h"
#include "uidl/media/frame_order.h"
#include "uidl/media/statistics.h"

namespace uidl {

// Keeps the latest frames, so that they can be resent when the client requests them. Reliable
// frames are kept until the client has acknowledged them.
class AudioSender {
 public:
  explicit AudioSender(ServerStatistics& statistics) : statistics_(statistics) {}

  void MakeReliable() { isReliable_ = true; }

  SoundSlots& slots() { return slots_; }
  // Adds a frame to the messages in `out`. Returns 0, or AV_ER_BUFFER_TOO_SMALL while too many
  // reliable frames aren't acknowledged.
  int Add(std::span<const uint8_t> data, std::span<const uint8_t> info, Outbox& out);
  void OnRequest(const AvMessage& message, Outbox& out);
  void OnDone(const AvMessage& message, Outbox& out);

  // Forgets all sent frames. The next frame gets this number and belongs to a new epoch.
  void Reset(uint32_t epoch, uint32_t next);
  uint32_t epoch() const { return epoch_; }
  uint32_t next() const { return next_; }

 private:
  ServerStatistics& statistics_;
  bool isReliable_ = false;
  SoundSlots slots_;
  std::map<uint32_t, std::string, Earlier> frames_;
  uint32_t epoch_ = 0;
  uint32_t next_ = 0;
};

}  // namespace uidl
