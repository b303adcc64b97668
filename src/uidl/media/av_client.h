// The client's end of a media channel: logs in to the device and gets its video and sound.
#pragma once

#include <optional>
#include <string>

#include "uidl/media/av_channel.h"
#include "uidl/media/video_receiver.h"

namespace uidl {

class AvClient final : public AvChannel {
 public:
  AvClient(std::shared_ptr<Session> session, uint8_t channel, std::stop_token stop = {});
  ~AvClient() override { Close(); }

  // Asks the device, unless told otherwise, to send again what gets lost. There is always time for
  // one answer.
  int LogIn(const std::string& account, const std::string& password, Clock::time_point deadline,
            bool wantsResending = true);
  void AbortLogIn();
  int abortedWith() const override;
  // The same without waiting. Repeat has to be called until there is an answer.
  int BeginLogIn(const std::string& account, const std::string& password, bool wantsResending);
  std::optional<AvLoginAnswer> answer() const;
  // 0, or why the device hasn't let this client in.
  static int ReadResult(const AvLoginAnswer& answer);

  // These don't wait. They are as in VideoReceiver and AudioReceiver, and return status(), too.
  int ReadVideo(FrameRoom& room);
  int DropVideo();
  int ReadSound(FrameRoom& room);
  int CountSounds();
  size_t unreadVideo() const;    // bytes
  uint32_t framesAhead() const;  // that are known of behind the next one

  // Drops what wasn't read yet.
  void CleanLocalVideo();
  void CleanSound();
  // And has the device go on with new frames. 0 once it has heard so.
  int CleanVideo(Clock::time_point deadline);
  int BeginCleanVideo();
  bool IsCleaningVideo() const;

  void SetSoundLostCondition(uint32_t frames);

  // Whether the device understands reports of statistics, and reliable sound.
  bool hasNewDevice() const;

 private:
  News Handle(const AvMessage& message, std::span<const uint8_t> datagram, Outbox& out) override;
  News HandleInnerIOCtrl(uint32_t type, const AvMessage& message) override;
  void RepeatRequests(Clock::time_point now) override;
  SoundSlots& soundSlots() override { return sound_.slots(); }

  // With mutex_ held:
  void HandleMedia(const AvMessage& message, Outbox& out);
  void HandleLoginAnswer(const AvMessage& message, Outbox& out);
  void HandleReset(const AvMessage& message, Outbox& out);
  void KeepTime();
  template <class Function>
  int Read(Function function);

  // Guarded by mutex_:
  Request login_;
  uint32_t serial_ = 0;  // the log-in's
  std::optional<AvLoginAnswer> answer_;
  uint16_t deviceVersion_ = 0;
  Request clean_;
  uint8_t lastClean_ = 0;
  AudioReceiver sound_{client_, sendInterval()};
  VideoReceiver video_{client_, sound_, sendInterval()};
};

}  // namespace uidl
