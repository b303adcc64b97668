// Sends video from a device to a client.
#pragma once

#include <map>
#include <vector>

#include "uidl/media/av_message.h"
#include "uidl/media/frame_types.h"
#include "uidl/media/statistics.h"

namespace uidl {

// Splits each frame into blocks and sends each block in one datagram. If lost video is to be
// resent, stores the frames until the client has acknowledged them.
class VideoSender {
 public:
  VideoSender(ServerStatistics& statistics, milliseconds responseTimeout)
      : statistics_(statistics), responseTimeout_(responseTimeout) {}

  void SetVideoResending(bool isOn) { resends_ = isOn; }

  // Adds the messages that contain the frame to `out`. Returns 0, or AV_ER_TOO_BIG if the frame is
  // too large or the buffer of unacknowledged frames is full.
  int SendFrame(std::span<const uint8_t> data, std::span<const uint8_t> info, Clock::time_point now,
                Outbox& out);
  void ResendRequestedBlocks(const AvMessage& request, Clock::time_point now, Outbox& out);
  void ForgetAcknowledgedFrame(const AvMessage& acknowledgement, Outbox& out);

  // Begins a new epoch (see av_message.h): forgets all sent frames, and numbers the next frames
  // from nextNumber on.
  void StartEpoch(uint32_t epoch, uint32_t nextNumber);
  uint32_t streamEpoch() const { return epoch_; }
  uint32_t nextFrameNumber() const { return nextNumber_; }

  void SetBufferLimit(size_t bytes) { bufferLimit_ = bytes; }
  size_t bufferLimit() const { return bufferLimit_; }
  size_t bufferedBytes() const { return bufferedBytes_; }
  size_t bufferedFrames() const { return sentFrames_.size(); }

 private:
  struct Block {
    std::string message;
    Clock::time_point sent;
  };

  void ResendBlock(Block& block, Clock::time_point now, Outbox& out);

  ServerStatistics& statistics_;
  ResponseTimeout responseTimeout_;
  bool resends_ = false;
  std::map<uint32_t, std::vector<Block>> sentFrames_;  // not acknowledged yet
  size_t bufferedBytes_ = 0;
  size_t bufferLimit_ = 256 * 1024;
  uint32_t epoch_ = 0;
  uint32_t nextNumber_ = 0;
};

}  // namespace uidl
