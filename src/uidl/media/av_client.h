// The client's end of a media channel: logs in to the device and receives its video and sound.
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

  // Logs in and waits for the device's answer. Even if the deadline has already passed, it waits
  // long enough for one answer. With wantsResending, the device is asked to resend lost video.
  int LogIn(const std::string& account, const std::string& password, Clock::time_point deadline,
            bool wantsResending = true);
  void AbortLogIn();
  int abortError() const override;
  // Sends the log-in request without waiting. The caller must call RepeatUnansweredRequests
  // regularly until loginAnswer() returns the device's answer.
  int BeginLogIn(const std::string& account, const std::string& password, bool wantsResending);
  std::optional<AvLoginAnswer> loginAnswer() const;
  // Returns 0 if the device has accepted the log-in, or an AV_ER_ code for the reason of its
  // refusal.
  static int LoginError(const AvLoginAnswer& answer);

  // The following functions don't wait. They return what the function of the same purpose in
  // VideoReceiver or AudioReceiver returns, or an error from status().
  int ReadVideo(FrameBuffers& buffers);
  int DropVideoFrame();
  int ReadSound(FrameBuffers& buffers);
  int CountSoundFrames();
  size_t unreadVideoBytes() const;
  // Returns how many video frames the device has sent that weren't read yet, including frames that
  // are incomplete or missing.
  uint32_t unreadVideoFrames() const;

  // These two functions drop the unread video or sound, without notifying the device.
  void ClearLocalVideoBuffer();
  void ClearSoundBuffer();
  // Drops the unread video. A device that resends lost video is asked to drop its own buffer, too,
  // and to continue with new frames. Waits until the device has received this request.
  int ClearVideoBuffers(Clock::time_point deadline);
  // Does the same as ClearVideoBuffers, but without waiting for the device.
  int BeginClearingVideoBuffers();
  // Returns whether the device hasn't confirmed the request yet.
  bool IsClearingVideoBuffers() const;

  void SetSoundLossThreshold(uint32_t laterFrames);

  // Returns whether the device accepts the client's statistics and can send reliable sound.
  bool deviceAcceptsStatistics() const;

 private:
  Notification HandleMessage(const AvMessage& message, std::span<const uint8_t> datagram,
                             Outbox& out) override;
  Notification HandleInternalIOCtrl(uint32_t type, const AvMessage& message) override;
  void SendDueRequests(Clock::time_point now) override;
  SoundBufferLimit& soundBufferLimit() override { return sound_.bufferLimit(); }

  // The following functions must be called with mutex_ locked:
  void HandleMedia(const AvMessage& message, Outbox& out);
  void HandleLoginAnswer(const AvMessage& message, Outbox& out);
  void HandleReset(const AvMessage& message, Outbox& out);
  // Begins the next second of the statistics if the current one is over.
  void AdvanceStatistics();

  // Locks mutex_, calls function(now, out), and then sends the messages that it has added to `out`.
  // Returns the function's result.
  template <class Function>
  int CallWithLock(Function function);

  // Guarded by mutex_:
  Request loginRequest_;
  uint32_t loginSerial_ = 0;
  std::optional<AvLoginAnswer> loginAnswer_;
  uint16_t deviceVersion_ = 0;
  Request clearRequest_;
  uint8_t lastClearNumber_ = 0;
  AudioReceiver sound_{clientStatistics_, responseTimeout()};
  VideoReceiver video_{clientStatistics_, sound_, responseTimeout()};
};

}  // namespace uidl
