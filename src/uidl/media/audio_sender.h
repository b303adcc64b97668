// The device's side of sound: sends each frame to the client in one datagram.
#pragma once

#include <map>

#include "uidl/media/av_message.h"
#include "uidl/media/frame_types.h"
#include "uidl/media/statistics.h"

namespace uidl {

// Keeps the latest frames, so that they can be resent when the client requests them. Reliable
// frames are kept until the client has acknowledged them.
class AudioSender {
 public:
  explicit AudioSender(ServerStatistics& statistics) : statistics_(statistics) {}

  void MakeReliable() { isReliable_ = true; }

  SoundBufferLimit& bufferLimit() { return bufferLimit_; }
  // Adds a frame to the messages in `out`. Returns 0, or AV_ER_BUFFER_TOO_SMALL while too many
  // reliable frames aren't acknowledged.
  int AddFrame(std::span<const uint8_t> data, std::span<const uint8_t> info, Outbox& out);
  void OnResendRequest(const AvMessage& message, Outbox& out);
  void OnFrameAcknowledged(const AvMessage& message, Outbox& out);

  // Forgets all sent frames. The next frame gets this number and belongs to a new epoch.
  void StartEpoch(uint32_t epoch, uint32_t nextNumber);
  uint32_t streamEpoch() const { return epoch_; }
  uint32_t nextFrameNumber() const { return nextNumber_; }

 private:
  ServerStatistics& statistics_;
  bool isReliable_ = false;
  SoundBufferLimit bufferLimit_;
  std::map<uint32_t, std::string, WrappingLess> sentFrames_;
  uint32_t epoch_ = 0;
  uint32_t nextNumber_ = 0;
};

}  // namespace uidl
