// Receives the video of a device, and stores the frames until the application reads them.
#pragma once

#include <map>
#include <vector>

#include "uidl/media/audio_receiver.h"
#include "uidl/media/frame_acknowledgements.h"
#include "uidl/media/frame_types.h"
#include "uidl/media/statistics.h"

namespace uidl {

// Puts frames together from their blocks, and returns them in order. If the device resends lost
// video, requests missing blocks from it. Otherwise, frames may be incomplete or missing.
class VideoReceiver {
 public:
  // Sound frames that arrive inside the video stream are passed to `sound`.
  VideoReceiver(ClientStatistics& statistics, AudioReceiver& sound, milliseconds responseTimeout)
      : statistics_(statistics), sound_(sound), responseTimeout_(responseTimeout) {}

  // Called when the device has answered the log-in and announced what it can do. If it resends lost
  // video, this function acknowledges the frames that have already arrived.
  void SetDeviceAbilities(bool resendsVideo, bool sendsSoundInVideo, Clock::time_point now,
                          Outbox& out);

  // Stores a block of a frame, or drops it if the buffer already contains maxUnreadBytes of video.
  void ReceiveBlock(const AvMessage& message, size_t maxUnreadBytes, Clock::time_point now,
                    Outbox& out);
  // Called when the device has confirmed the acknowledgement of a frame. The acknowledgement isn't
  // repeated after that.
  void StopRepeatingAcknowledgement(const AvMessage& confirmation);
  // Called when the device has answered that it can't resend a frame. Marks this frame as lost.
  void MarkFrameAsLost(const AvMessage& lossReport);

  // Copies the next frame into the buffers and returns the length of its data, or an AV_ER_ code. A
  // frame that doesn't fit into the buffers can be read again with larger ones.
  int ReadFrame(FrameBuffers& buffers, Clock::time_point now, Outbox& out);
  // Drops the next frame. Returns 0 if it was complete, otherwise an AV_ER_ code.
  int DropNextFrame(Clock::time_point now, Outbox& out);
  // Must be called whenever sound is read. Drops old video if the application hasn't read video for
  // 5 seconds. Otherwise, a full buffer would also stop the sound inside the video stream.
  void FreeSpaceForSound(Clock::time_point now, Outbox& out);

  // Drops all frames and begins a new epoch (see av_message.h). If isNextNumberKnown is true, the
  // device's next frame has the number nextFrameNumber(). Otherwise, it can have any number.
  void StartEpoch(uint32_t epoch, bool isNextNumberKnown);
  uint32_t streamEpoch() const { return epoch_; }
  uint32_t nextFrameNumber() const { return nextNumber_; }
  size_t unreadBytes() const { return unreadBytes_; }
  // Returns the number of unread frames, including frames that are still incomplete or missing.
  uint32_t unreadFrames() const { return endNumber_ - nextNumber_; }

 private:
  struct Frame {
    uint32_t size = 0;
    uint16_t infoSize = 0;
    std::map<uint16_t, std::vector<uint8_t>> blocks;
    Clock::time_point requestedAt;  // when its missing blocks were last requested
    bool isForwardedSound = false;  // true after a sound frame was passed to the AudioReceiver
    bool isLost = false;            // true if the device can't resend this frame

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

  bool StoreBlockIfNew(const AvMessage& message);
  void ForwardSoundToAudioReceiver();
  void RepeatRequestsIfDue(Clock::time_point now, Outbox& out);
  void RequestMissingBlocks(Clock::time_point now, Outbox& out);
  // Requests the missing blocks of a frame, or the complete frame if none of its blocks has
  // arrived. Returns the number of requested blocks, or 1 for a complete frame.
  size_t RequestMissingBlocksOfFrame(uint32_t frameNumber, const Frame& frame, Outbox& out);
  int GetNextFrameError();
  size_t CountReceivedBlocks(uint32_t frameNumber) const;
  void FreeBlocks(Frame& frame);
  void AdvanceToNextFrame();

  ClientStatistics& statistics_;
  AudioReceiver& sound_;
  ResponseTimeout responseTimeout_;
  bool resends_ = false;
  bool sendsSoundInVideo_ = false;

  Frames frames_;           // the next frame to be read, and later frames
  size_t unreadBytes_ = 0;  // in frames_
  size_t maxUnreadBytes_ = 0;
  size_t blockCount_ = 0;  // in frames_
  uint32_t epoch_ = 0;
  // If true, reading continues with the frame of the next block that arrives, whatever its number
  // is.
  bool acceptsAnyNumber_ = false;
  // The number of the next frame to be read.
  uint32_t nextNumber_ = 0;
  // The highest frame number that has arrived, plus 1.
  uint32_t endNumber_ = 0;
  // The next frame to be checked for sound, because sound can arrive inside the video stream.
  uint32_t soundCheckedUpTo_ = 0;
  // How many sound frames there were before nextNumber_. The frame numbers that the application
  // gets count only video frames.
  uint32_t soundFrameCount_ = 0;
  // True if the application has read so slowly that new frames are ignored (see kMaxFramesAhead).
  // Always false if the device resends lost video.
  bool isTooFarBehind_ = false;
  Clock::time_point lastReadTime_;

  FrameAcknowledgements acknowledgements_{AV_PKT_VIDEO_DONE};
  Clock::time_point nextRepeatTime_;
  Clock::time_point lastBlockTime_ = Clock::now();
};

}  // namespace uidl
