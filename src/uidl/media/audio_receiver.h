// Sound on its way to a client's application.
#pragma once

#include <map>
#include <vector>

#include "uidl/media/confirmations.h"
#include "uidl/media/frame_order.h"
#include "uidl/media/statistics.h"

namespace uidl {

// Sound comes in one of three ways: frames may get lost, or the device sends them until they are
// confirmed (it is reliable then), or they come among the pictures, which is safe, too.
class AudioReceiver {
 public:
  // An answer of the device may take so long.
  AudioReceiver(ClientStatistics& statistics, milliseconds patience)
      : statistics_(statistics), patience_(patience) {}

  void OnFrame(const AvMessage& message, Clock::time_point now, Outbox& out);
  void OnDoneConfirmed(const AvMessage& message);
  void OnLost(const AvMessage& message);
  // One that came among the pictures.
  void Add(std::vector<uint8_t> info, std::vector<uint8_t> data);

  // The length of the next frame; 0 when it is missing, but will come; or an AV_ER_ code. A frame
  // for which there isn't enough room is lost.
  int Read(FrameRoom& room, Clock::time_point now, Outbox& out);
  size_t ready() const { return frames_.size(); }

  void Clean();
  // The device begins anew.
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
  uint32_t lostCondition_ = 25;  // so many later ones, and a missing frame is given up
  uint32_t epoch_ = 0;
  uint32_t next_ = 0;
  uint32_t newest_ = 0;
  uint32_t received_ = 0;
  bool isReliable_ = false;
  bool isAmongPictures_ = false;

  Confirmations done_{AV_PKT_AUDIO_DONE};
  Clock::time_point missed_;  // when the next frame was, or was asked for; 0: it isn't missing
};

}  // namespace uidl
