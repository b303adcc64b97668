// The client's side of video: keeps received frames until the application reads them.
#pragma once

#include <map>
#include <vector>

#include "uidl/media/audio_receiver.h"
#include "uidl/media/confirmations.h"
#include "uidl/media/frame_order.h"
#include "uidl/media/statistics.h"

namespace uidl {

// Puts frames together from their blocks, and returns them in order. If the device resends lost
// video, missing blocks are requested from it. Otherwise, frames may be incomplete or missing.
class VideoReceiver {
 public:
  // Sound frames that arrive inside the video stream are passed to `sound`.
  VideoReceiver(ClientStatistics& statistics, AudioReceiver& sound, milliseconds patience)
      : statistics_(statistics), sound_(sound), patience_(patience) {}

  // Sets what the device can do, as its answer to the log-in says. Some frames may have arrived
  // before that answer.
  void SetDevice(bool resends, bool sendsSound, Clock::time_point now, Outbox& out);

  // Stores a block of a frame, or drops it if maxUnreadBytes are already waiting to be read.
  void OnBlock(const AvMessage& message, size_t most, Clock::time_point now, Outbox& out);
  // Handles the device's confirmation that it has received the acknowledgement of a frame.
  void OnDoneConfirmed(const AvMessage& message);
  // Handles the device's answer that it can't resend a requested frame.
  void OnLost(const AvMessage& message);

  // Copies the next frame into the buffers and returns the length of its data, or an AV_ER_ code. A
  // frame that doesn't fit into the buffers can be read again with larger ones.
  int Read(FrameRoom& room, Clock::time_point now, Outbox& out);
  // Drops the next frame. Returns 0 if it was complete, otherwise an AV_ER_ code.
  int Drop(Clock::time_point now, Outbox& out);
  // Must be called whenever sound is read. If the application reads only sound and no video any
  // more, this drops old video, so that sound inside the video stream still finds free space.
  void LetSoundPass(Clock::time_point now, Outbox& out);

  // Drops all frames, because the stream is reset and counts a new epoch (av_message.h). The device
  // then continues with nextFrameNumber() if isNextNumberKnown, otherwise with any number.
  void Reset(uint32_t epoch, bool isCertain);
  uint32_t epoch() const { return epoch_; }
  uint32_t next() const { return next_; }
  size_t bytes() const { return bytes_; }
  // Returns how many frames the device has sent that weren't read yet, including frames that are
  // incomplete or missing.
  uint32_t ahead() const { return newest_ - next_; }

 private:
  struct Frame {
    uint32_t size = 0;
    uint16_t infoSize = 0;
    std::map<uint16_t, std::vector<uint8_t>> blocks;
    Clock::time_point asked;  // when the missing blocks were last requested
    bool isSound = false;     // whether this was a sound frame that sound_ has received
    bool isLost = false;      // the device can't resend it any more

    size_t FullCount() const;
    bool IsWhole() const { return !blocks.empty() && blocks.size() == FullCount(); }
    // Copies the frame's bytes from this offset on. Missing blocks are filled with zeros. Returns
    // the number of bytes that weren't missing.
    size_t Copy(size_t offset, std::span<uint8_t> to) const;
  };
  using Frames = std::map<uint32_t, Frame, Earlier>;
  // How far the number of a new frame may be ahead of the next frame to be read. Frames that are
  // further ahead are ignored.
  static constexpr uint32_t kFarthest = 2000;

  bool Store(const AvMessage& message);
  void PassSoundOn();
  void Repeat(Clock::time_point now, Outbox& out);
  void AskForMissing(Clock::time_point now, Outbox& out);
  size_t Ask(uint32_t number, const Frame& frame, Outbox& out);
  int CheckNext();
  size_t CountBlocks(uint32_t number) const;
  void Release(Frame& frame);
  void GoOn();

  ClientStatistics& statistics_;
  AudioReceiver& sound_;
  Patience patience_;
  bool resends_ = false;
  bool sendsSound_ = false;

  Frames frames_;     // the next frame to be read, and later ones
  size_t bytes_ = 0;  // in frames_
  size_t most_ = 0;
  size_t blocks_ = 0;  // in frames_
  uint32_t epoch_ = 0;
  // Whether the next block that arrives may have any frame number, which is then the next to be
  // read.
  bool takesAny_ = false;
  // The number of the next frame to be read.
  uint32_t next_ = 0;
  // The number after the newest frame of which a block has arrived.
  uint32_t newest_ = 0;
  // All frames before this number were searched for sound.
  uint32_t nextSound_ = 0;
  // How many sound frames the video stream had before nextNumber_. They aren't counted in the frame
  // numbers that the application gets.
  uint32_t soundsRead_ = 0;
  // Whether the application has read so slowly that new frames are too far ahead to be kept. This
  // happens only with devices that don't resend.
  bool isLeftBehind_ = false;
  Clock::time_point lastRead_;

  Confirmations done_{AV_PKT_VIDEO_DONE};
  Clock::time_point nextRepeat_;
  Clock::time_point lastBlock_ = Clock::now();
};

}  // namespace uidl
