// The client's side of sound: keeps received frames until the application reads them.
#pragma once

#include <map>
#include <vector>

#include "uidl/media/confirmations.h"
#include "uidl/media/frame_order.h"
#include "uidl/media/statistics.h"

namespace uidl {

// A device sends sound in one of three ways:
// - Unreliable sound: lost frames are requested again, but are given up after a while.
// - Reliable sound: the device keeps each frame until the client has acknowledged it.
// - Sound inside the video stream, which resends lost frames itself.
class AudioReceiver {
 public:
  // Requests are repeated when the device hasn't answered them in this time.
  AudioReceiver(ClientStatistics& statistics, milliseconds patience)
      : statistics_(statistics), patience_(patience) {}

  void OnFrame(const AvMessage& message, Clock::time_point now, Outbox& out);
  // Handles the device's confirmation that it has received the acknowledgement of a frame.
  void OnDoneConfirmed(const AvMessage& message);
  // Handles the device's answer that it can't resend a requested frame.
  void OnLost(const AvMessage& message);
  // Adds a sound frame that arrived inside the video stream.
  void Add(std::vector<uint8_t> info, std::vector<uint8_t> data);

  // Copies the next frame into the buffers and returns its length. Returns 0 if the frame is
  // missing but will be resent, or an AV_ER_ code. A frame that is larger than the data buffer is
  // dropped.
  int Read(FrameRoom& room, Clock::time_point now, Outbox& out);
  size_t ready() const { return frames_.size(); }

  void Clean();
  // Drops all frames, because the device has reset its sound and counts a new epoch (av_message.h).
  void Reset(uint32_t epoch);
  uint32_t epoch() const { return epoch_; }
  uint32_t next() const { return next_; }

  SoundSlots& slots() { return slots_; }
  void SetLostCondition(uint32_t frames) { lostCondition_ = frames; }

 private:
  struct Frame {
    std::vector<uint8_t> info;
    std::vector<uint8_t> data;
  };

  bool MakeRoom(uint32_t number);
  void AskForMissing(Outbox& out);
  void Ask(const std::vector<uint32_t>& numbers, Outbox& out);
  int Wait(FrameRoom& room, Clock::time_point now, Outbox& out);

  ClientStatistics& statistics_;
  const milliseconds patience_;
  std::map<uint32_t, Frame, Earlier> frames_;
  SoundSlots slots_;
  // A missing frame is given up once frames have arrived that are this much later.
  uint32_t lostCondition_ = 25;
  uint32_t epoch_ = 0;
  uint32_t next_ = 0;
  uint32_t newest_ = 0;
  uint32_t received_ = 0;
  bool isReliable_ = false;
  bool isAmongPictures_ = false;

  Confirmations done_{AV_PKT_AUDIO_DONE};
  // When the next frame was found missing or was last requested. 0 if the frame isn't missing.
  Clock::time_point missed_;
};

}  // namespace uidl
