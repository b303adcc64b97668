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

  // Logs in and waits for the device's answer. Waits at least as long as an answer normally takes,
  // even if the deadline has already passed. If "wantsLostVideoResent" is true, asks the device to
  // resend lost video.
  int LogIn(const std::string& account, const std::string& password, Clock::time_point deadline,
            bool wantsLostVideoResent = true);
  void AbortLogIn();
  int abortError() const override;
  // Sends the log-in request without waiting for the answer. The caller must then call
  // RepeatUnansweredRequests regularly until loginAnswer() returns the answer.
  int BeginLogIn(const std::string& account, const std::string& password,
                 bool wantsLostVideoResent);
  std::optional<AvLoginAnswer> loginAnswer() const;
  // Returns 0 if the device has accepted the log-in, otherwise an AV_ER_ code that says why it was
  // refused.
  static int LoginError(const AvLoginAnswer& answer);

  // These functions read or drop the next frame without waiting for it. Reading returns the length
  // of the frame's data, dropping returns 0. On failure, they return an AV_ER_ code, for example
  // AV_ER_FRAME_NOT_READY if the frame hasn't arrived yet.
  int ReadVideo(FrameBuffers& buffers);
  int DropNextVideoFrame();
  int ReadSound(FrameBuffers& buffers);
  // Returns the number of unread sound frames, or an AV_ER_ code if the channel is closed.
  int CountUnreadSoundFrames();
  size_t unreadVideoBytes() const;
  // Returns the number of unread video frames, including frames that are still incomplete or
  // missing.
  uint32_t unreadVideoFrames() const;

  // These functions drop the unread video and the unread sound, without notifying the device.
  void ClearLocalVideoBuffer();
  void ClearLocalSoundBuffer();
  // Drops the unread video. If the device resends lost video, also makes the device drop its old
  // frames, and waits for its confirmation.
  int ClearVideoBuffers(Clock::time_point deadline);
  // Drops the unread video. If the device resends lost video, also asks it to drop its old frames,
  // but doesn't wait for the answer.
  int BeginClearingVideoBuffers();
  // Returns whether a request to clear the device's video buffer is still waiting for its
  // confirmation.
  bool IsClearingVideoBuffers() const;

  // Sets how long the client waits for a missing sound frame, as a number of later sound frames.
  void SetSoundLossThreshold(uint32_t laterFrames);

  // Returns whether the device accepts the client's statistics. Devices do so if they are new
  // enough to support reliable sound (see AudioReceiver).
  bool deviceAcceptsStatistics() const;

 private:
  DeferredCall HandleMessage(const AvMessage& message, std::span<const uint8_t> datagram,
                             Outbox& out) override;
  DeferredCall ExecuteInternalIOCtrl(uint32_t type, const AvMessage& message) override;
  void SendDueRequests(Clock::time_point now) override;
  SoundBufferLimit& soundBufferLimit() override { return sound_.bufferLimit(); }

  // The following functions must be called with mutex_ locked:
  void HandleMediaMessage(const AvMessage& message, Outbox& out);
  void StoreLoginAnswer(const AvMessage& message, Outbox& out);
  void ResetStreams(const AvMessage& request, Outbox& out);
  // Begins the next second of the statistics if the current one is over.
  void StartStatisticsRecordIfDue();

  // Locks mutex_ and calls function(now, out). Then sends the messages that the function has added
  // to `out`. Returns the function's result, or an AV_ER_ code if the channel is closed.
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
