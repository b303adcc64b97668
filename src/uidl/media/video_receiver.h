// Pictures on their way to a client's application.
#pragma once

#include <map>
#include <vector>

#include "uidl/media/audio_receiver.h"
#include "uidl/media/confirmations.h"
#include "uidl/media/frame_order.h"
#include "uidl/media/statistics.h"

namespace uidl {

// Puts frames together from their blocks and hands them out in order. A device that resends is asked
// for what is missing; of any other, frames may be incomplete or lost.
class VideoReceiver {
 public:
  // Sound that comes among the pictures goes to its own receiver.
  VideoReceiver(ClientStatistics& statistics, AudioReceiver& sound, milliseconds patience)
      : statistics_(statistics), sound_(sound), patience_(patience) {}

  // Frames may have come before this is known.
  void SetDevice(bool resends, bool sendsSound, Clock::time_point now, Outbox& out);

  // With the most bytes that may wait.
  void OnBlock(const AvMessage& message, size_t most, Clock::time_point now, Outbox& out);
  void OnDoneConfirmed(const AvMessage& message);
  void OnLost(const AvMessage& message);

  // The length of the next frame's data, or an AV_ER_ code. A frame for which there isn't enough
  // room stays.
  int Read(FrameRoom& room, Clock::time_point now, Outbox& out);
  // 0: a whole frame.
  int Drop(Clock::time_point now, Outbox& out);
  // For somebody who reads sound that comes among the pictures. If nobody reads those any more, they
  // give way before there is no room left.
  void LetSoundPass(Clock::time_point now, Outbox& out);

  // The device begins anew, with the next frame or, if that isn't certain, with any.
  void Reset(uint32_t epoch, bool isCertain);
  uint32_t epoch() const { return epoch_; }
  uint32_t next() const { return next_; }
  size_t bytes() const { return bytes_; }
  // How many frames behind the next one are known of.
  uint32_t ahead() const { return newest_ - next_; }

 private:
  struct Frame {
    uint32_t size = 0;
    uint16_t infoSize = 0;
    std::map<uint16_t, std::vector<uint8_t>> blocks;
    Clock::time_point asked;  // for what is missing
    bool isSound = false;     // which has been passed on
    bool isLost = false;      // the device doesn't have it any more

    size_t FullCount() const;
    bool IsWhole() const { return !blocks.empty() && blocks.size() == FullCount(); }
    // What is missing reads as zeros. Returns how much isn't.
    size_t Copy(size_t offset, std::span<uint8_t> to) const;
  };
  using Frames = std::map<uint32_t, Frame, Earlier>;
  static constexpr uint32_t kFarthest = 2000;  // frames ahead that are taken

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

  Frames frames_;  // from the next one on
  size_t bytes_ = 0;
  size_t most_ = 0;  // bytes that may wait
  size_t blocks_ = 0;
  uint32_t epoch_ = 0;
  bool takesAny_ = false;    // as the next frame
  uint32_t next_ = 0;        // to be read
  uint32_t newest_ = 0;      // behind the last one of which something came
  uint32_t nextSound_ = 0;   // up to here, sound was passed on
  uint32_t soundsRead_ = 0;  // that came among the pictures; they don't count
  // The device has gone on without resending, and what comes lies too far ahead.
  bool isLeftBehind_ = false;
  Clock::time_point lastRead_;

  Confirmations done_{AV_PKT_VIDEO_DONE};
  Clock::time_point nextRepeat_;
  Clock::time_point lastBlock_ = Clock::now();
};

}  // namespace uidl
