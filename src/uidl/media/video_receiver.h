// The client's side of video: keeps received frames until the application reads them.
#pragma once

#include <map>
#include <vector>

#include "uidl/media/audio_receiver.h"
#include "uidl/media/frame_acknowledgements.h"
#include "uidl/media/frame_types.h"
#include "uidl/media/statistics.h"

namespace uidl {

// Puts frames together from their blocks, and returns them in order. If the device resends lost
// video, missing blocks are requested from it. Otherwise, frames may be incomplete or missing.
class VideoReceiver {
 public:
  // Sound frames that arrive inside the video stream are passed to `sound`.
  VideoReceiver(ClientStatistics& statistics, AudioReceiver& sound, milliseconds responseTimeout)
      : statistics_(statistics), sound_(sound), responseTimeout_(responseTimeout) {}

  // Sets what the device can do, as its answer to the log-in says. Some frames may have arrived
  // before that answer.
  void SetDeviceAbilities(bool resendsVideo, bool sendsSoundInVideo, Clock::time_point now,
                          Outbox& out);

  // Stores a block of a frame, or drops it if maxUnreadBytes are already waiting to be read.
  void OnBlock(const AvMessage& message, size_t maxUnreadBytes, Clock::time_point now, Outbox& out);
  // Handles the device's confirmation that it has received the acknowledgement of a frame.
  void OnAcknowledgementConfirmed(const AvMessage& message);
  // Handles the device's answer that it can't resend a requested frame.
  void OnFrameLost(const AvMessage& message);

  // Copies the next frame into the buffers and returns the length of its data, or an AV_ER_ code. A
  // frame that doesn't fit into the buffers can be read again with larger ones.
  int ReadFrame(FrameBuffers& buffers, Clock::time_point now, Outbox& out);
  // Drops the next frame. Returns 0 if it was complete, otherwise an AV_ER_ code.
  int DropFrame(Clock::time_point now, Outbox& out);
  // Must be called whenever sound is read. If the application reads only sound and no video any
  // more, this drops old video, so that sound inside the video stream still finds free space.
  void FreeSpaceForSound(Clock::time_point now, Outbox& out);

  // Drops all frames, because the stream is reset and counts a new epoch (av_message.h). The device
  // then continues with nextFrameNumber() if isNextNumberKnown, otherwise with any number.
  void StartEpoch(uint32_t epoch, bool isNextNumberKnown);
  uint32_t streamEpoch() const { return epoch_; }
  uint32_t nextFrameNumber() const { return nextNumber_; }
  size_t unreadBytes() const { return unreadBytes_; }
  // Returns how many frames the device has sent that weren't read yet, including frames that are
  // incomplete or missing.
  uint32_t unreadFrames() const { return endNumber_ - nextNumber_; }

 private:
  struct Frame {
    uint32_t size = 0;
    uint16_t infoSize = 0;
    std::map<uint16_t, std::vector<uint8_t>> blocks;
    Clock::time_point requestedAt;  // when the missing blocks were last requested
    bool isForwardedSound = false;  // whether this was a sound frame that sound_ has received
    bool isLost = false;            // the device can't resend it any more

    size_t ExpectedBlockCount() const;
    bool IsComplete() const { return !blocks.empty() && blocks.size() == ExpectedBlockCount(); }
    // Copies the frame's bytes from this offset on. Missing blocks are filled with zeros. Returns
    // the number of bytes that weren't missing.
    size_t CopyBytes(size_t offset, std::span<uint8_t> to) const;
  };
  using Frames = std::map<uint32_t, Frame, WrappingLess>;
  // How far the number of a new frame may be ahead of the next frame to be read. Frames that are
  // further ahead are ignored.
  static constexpr uint32_t kMaxFramesAhead = 2000;

  bool StoreBlock(const AvMessage& message);
  void ForwardSound();
  void RepeatRequestsIfDue(Clock::time_point now, Outbox& out);
  void RequestMissingBlocks(Clock::time_point now, Outbox& out);
  size_t RequestBlocks(uint32_t frameNumber, const Frame& frame, Outbox& out);
  int CheckNextFrame();
  size_t CountBlocks(uint32_t frameNumber) const;
  void FreeBlocks(Frame& frame);
  void AdvanceToNextFrame();

  ClientStatistics& statistics_;
  AudioReceiver& sound_;
  ResponseTimeout responseTimeout_;
  bool resends_ = false;
  bool sendsSoundInVideo_ = false;

  Frames frames_;           // the next frame to be read, and later ones
  size_t unreadBytes_ = 0;  // in frames_
  size_t maxUnreadBytes_ = 0;
  size_t blockCount_ = 0;  // in frames_
  uint32_t epoch_ = 0;
  // Whether the next block that arrives may have any frame number, which is then the next to be
  // read.
  bool acceptsAnyNumber_ = false;
  // The number of the next frame to be read.
  uint32_t nextNumber_ = 0;
  // The number after the newest frame of which a block has arrived.
  uint32_t endNumber_ = 0;
  // All frames before this number were searched for sound.
  uint32_t soundCheckedUpTo_ = 0;
  // How many sound frames the video stream had before nextNumber_. They aren't counted in the frame
  // numbers that the application gets.
  uint32_t soundFrameCount_ = 0;
  // Whether the application has read so slowly that new frames are too far ahead to be kept. This
  // happens only with devices that don't resend.
  bool isTooFarBehind_ = false;
  Clock::time_point lastReadTime_;

  FrameAcknowledgements acknowledgements_{AV_PKT_VIDEO_DONE};
  Clock::time_point nextRepeatTime_;
  Clock::time_point lastBlockTime_ = Clock::now();
};

}  // namespace uidl
