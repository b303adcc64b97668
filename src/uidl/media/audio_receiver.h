// The client's side of sound: keeps received frames until the application reads them.
#pragma once

#include <map>
#include <vector>

#include "uidl/media/frame_acknowledgements.h"
#include "uidl/media/frame_types.h"
#include "uidl/media/statistics.h"

namespace uidl {

// A device sends sound in one of three ways:
// - Unreliable sound: lost frames are requested again, but are given up after a while.
// - Reliable sound: the device keeps each frame until the client has acknowledged it.
// - Sound inside the video stream, which resends lost frames itself.
class AudioReceiver {
 public:
  // Requests are repeated when the device hasn't answered them in this time.
  AudioReceiver(ClientStatistics& statistics, milliseconds responseTimeout)
      : statistics_(statistics), responseTimeout_(responseTimeout) {}

  void OnSoundFrame(const AvMessage& message, Clock::time_point now, Outbox& out);
  // Handles the device's confirmation that it has received the acknowledgement of a frame.
  void OnAcknowledgementConfirmed(const AvMessage& message);
  // Handles the device's answer that it can't resend a requested frame.
  void OnFrameLost(const AvMessage& message);
  // Adds a sound frame that arrived inside the video stream.
  void AddFrameFromVideo(std::vector<uint8_t> info, std::vector<uint8_t> data);

  // Copies the next frame into the buffers and returns its length. Returns 0 if the frame is
  // missing but will be resent, or an AV_ER_ code. A frame that is larger than the data buffer is
  // dropped.
  int ReadFrame(FrameBuffers& buffers, Clock::time_point now, Outbox& out);
  size_t frameCount() const { return frames_.size(); }

  void DropFrames();
  // Drops all frames, because the device has reset its sound and counts a new epoch (av_message.h).
  void StartEpoch(uint32_t epoch);
  uint32_t streamEpoch() const { return epoch_; }
  uint32_t nextFrameNumber() const { return nextNumber_; }

  SoundBufferLimit& bufferLimit() { return bufferLimit_; }
  void SetLossThreshold(uint32_t laterFrames) { lossThreshold_ = laterFrames; }

 private:
  struct Frame {
    std::vector<uint8_t> info;
    std::vector<uint8_t> data;
  };

  bool FreeSlotFor(uint32_t frameNumber);
  void RequestMissingFrames(Outbox& out);
  void RequestFrames(const std::vector<uint32_t>& frameNumbers, Outbox& out);
  int HandleMissingFrame(FrameBuffers& buffers, Clock::time_point now, Outbox& out);

  ClientStatistics& statistics_;
  const milliseconds responseTimeout_;
  std::map<uint32_t, Frame, WrappingLess> frames_;
  SoundBufferLimit bufferLimit_;
  // A missing frame is given up once frames have arrived that are this much later.
  uint32_t lossThreshold_ = 25;
  uint32_t epoch_ = 0;
  uint32_t nextNumber_ = 0;
  uint32_t newestNumber_ = 0;
  uint32_t receivedCount_ = 0;
  bool isReliable_ = false;
  bool isInsideVideo_ = false;

  FrameAcknowledgements acknowledgements_{AV_PKT_AUDIO_DONE};
  // When the next frame was found missing or was last requested. 0 if the frame isn't missing.
  Clock::time_point missingSince_;
};

}  // namespace uidl
