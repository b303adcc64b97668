// Sends sound from a device to a client. Each frame is sent in one datagram.
#pragma once

#include <map>

#include "uidl/media/av_message.h"
#include "uidl/media/frame_types.h"
#include "uidl/media/statistics.h"

namespace uidl {

// Stores the latest frames, so that it can resend the frames that the client requests. Frames of
// reliable sound are stored until the client has acknowledged them.
class AudioSender {
 public:
  explicit AudioSender(ServerStatistics& statistics) : statistics_(statistics) {}

  void KeepSoundUntilAcknowledged() { isReliable_ = true; }

  SoundBufferLimit& bufferLimit() { return bufferLimit_; }
  // Adds a message that contains the frame to `out`. Returns 0, or AV_ER_BUFFER_TOO_SMALL if the
  // sound is reliable and too many frames are still unacknowledged.
  int SendFrame(std::span<const uint8_t> data, std::span<const uint8_t> info, Outbox& out);
  void ResendRequestedFrames(const AvMessage& request, Outbox& out);
  void ForgetAcknowledgedFrame(const AvMessage& acknowledgement, Outbox& out);

  // Begins a new epoch (see av_message.h): forgets all sent frames, and numbers the next frames
  // from nextNumber on.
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
