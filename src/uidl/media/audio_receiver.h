// Receives the sound of a device, and stores the frames until the application reads them.
#pragma once

#include <map>
#include <vector>

#include "uidl/media/frame_acknowledgements.h"
#include "uidl/media/frame_types.h"
#include "uidl/media/statistics.h"

namespace uidl {

// Returns the received frames in order. A device sends sound in one of three ways:
// - Unreliable sound: the client requests lost frames, but stops waiting for them after a while.
// - Reliable sound: the device stores each frame until the client has acknowledged it.
// - Sound inside the video stream: lost frames are resent in the same way as video.
class AudioReceiver {
 public:
  // If the device doesn't answer a request or an acknowledgement within responseTimeout, the
  // message is sent again.
  AudioReceiver(ClientStatistics& statistics, milliseconds responseTimeout)
      : statistics_(statistics), responseTimeout_(responseTimeout) {}

  void ReceiveFrame(const AvMessage& message, Clock::time_point now, Outbox& out);
  // Called when the device has confirmed the acknowledgement of a frame. The acknowledgement isn't
  // repeated after that.
  void StopRepeatingAcknowledgement(const AvMessage& confirmation);
  // Called when the device has answered that it can't resend a frame. Reading then skips this
  // frame.
  void SkipLostFrame(const AvMessage& lossReport);
  // Adds a sound frame that arrived inside the video stream.
  void AddFrameFromVideo(std::vector<uint8_t> info, std::vector<uint8_t> data);

  // Copies the next frame into the buffers and returns the length of its data. Returns 0 if a frame
  // of reliable sound is missing although later frames have arrived. On failure, returns an AV_ER_
  // code. If the data buffer is too small for the frame, the frame is lost.
  int ReadFrame(FrameBuffers& buffers, Clock::time_point now, Outbox& out);
  size_t unreadFrameCount() const { return frames_.size(); }

  void DropUnreadFrames();
  // Called when the device tells the client to drop its unread sound. Drops all frames, and from
  // now on accepts only frames of this new epoch (see av_message.h).
  void StartEpoch(uint32_t epoch);
  uint32_t streamEpoch() const { return epoch_; }
  uint32_t nextFrameNumber() const { return nextNumber_; }

  SoundBufferLimit& bufferLimit() { return bufferLimit_; }
  // Sets how long the client waits for a missing frame, as a number of later frames. Has no effect
  // on reliable sound.
  void SetLossThreshold(uint32_t laterFrames) { lossThreshold_ = laterFrames; }

 private:
  struct Frame {
    std::vector<uint8_t> info;
    std::vector<uint8_t> data;
  };

  bool TryToFreeSlotFor(uint32_t frameNumber);
  void RequestMissingFrames(Outbox& out);
  void RequestFrames(const std::vector<uint32_t>& frameNumbers, Outbox& out);
  int RequestOrSkipMissingFrame(FrameBuffers& buffers, Clock::time_point now, Outbox& out);

  ClientStatistics& statistics_;
  const milliseconds responseTimeout_;
  std::map<uint32_t, Frame, WrappingLess> frames_;
  SoundBufferLimit bufferLimit_;
  // After this many later frames, the client stops waiting for a missing frame. Not used for
  // reliable sound.
  uint32_t lossThreshold_ = 25;
  uint32_t epoch_ = 0;
  uint32_t nextNumber_ = 0;
  uint32_t newestNumber_ = 0;
  uint32_t receivedCount_ = 0;
  bool isReliable_ = false;
  bool isInsideVideo_ = false;

  FrameAcknowledgements acknowledgements_{AV_PKT_AUDIO_DONE};
  // When the next frame was found to be missing, or when it was last requested. 0 if it isn't
  // missing.
  Clock::time_point missingSince_;
};

}  // namespace uidl
