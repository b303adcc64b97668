// Sound on its way from a device to its client, a datagram for each frame.
#pragma once

#include <map>

#include "uidl/media/av_message.h"
#include "uidl/media/frame_order.h"
#include "uidl/media/statistics.h"

namespace uidl {

// Frames are kept for a while and sent again when the client asks for them. Reliable ones are kept
// until it confirms them.
class AudioSender {
 public:
  explicit AudioSender(ServerStatistics& statistics) : statistics_(statistics) {}

  void MakeReliable() { isReliable_ = true; }

  SoundSlots& slots() { return slots_; }
  // 0, or AV_ER_BUFFER_TOO_SMALL while too many frames aren't confirmed.
  int Add(std::span<const uint8_t> data, std::span<const uint8_t> info, Outbox& out);
  void OnRequest(const AvMessage& message, Outbox& out);
  void OnDone(const AvMessage& message, Outbox& out);

  // Forgets what was sent and goes on with this frame.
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
