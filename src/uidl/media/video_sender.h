// The device's side of video: sends each frame to the client in blocks.
#pragma once

#include <map>
#include <vector>

#include "uidl/media/av_message.h"
#include "uidl/media/frame_order.h"
#include "uidl/media/statistics.h"

namespace uidl {

// Splits frames into blocks, and sends each block in one datagram. If the client wants lost video
// to be resent, each frame is kept until the client has acknowledged it.
class VideoSender {
 public:
  VideoSender(ServerStatistics& statistics, milliseconds patience)
      : statistics_(statistics), patience_(patience) {}

  void SetResending(bool isOn) { resends_ = isOn; }

  // Adds the messages of a frame to `out`. Returns 0, or AV_ER_TOO_BIG if the frame is too large or
  // if too many bytes are still kept.
  int Add(std::span<const uint8_t> data, std::span<const uint8_t> info, Clock::time_point now,
          Outbox& out);
  void OnRequest(const AvMessage& message, Clock::time_point now, Outbox& out);
  void OnDone(const AvMessage& message, Outbox& out);

  // Forgets all sent frames. The next frame gets this number and belongs to a new epoch.
  void Reset(uint32_t epoch, uint32_t next);
  uint32_t epoch() const { return epoch_; }
  uint32_t next() const { return next_; }

  void SetLimit(size_t bytes) { limit_ = bytes; }
  size_t limit() const { return limit_; }
  size_t bytes() const { return bytes_; }
  size_t frames() const { return frames_.size(); }

 private:
  struct Block {
    std::string message;
    Clock::time_point sent;
  };

  void Resend(Block& block, Clock::time_point now, Outbox& out);

  ServerStatistics& statistics_;
  Patience patience_;
  bool resends_ = false;
  std::map<uint32_t, std::vector<Block>> frames_;  // not acknowledged yet
  size_t bytes_ = 0;
  size_t limit_ = 256 * 1024;
  uint32_t epoch_ = 0;
  uint32_t next_ = 0;
};

}  // namespace uidl
