// The device's end of a media channel: accepts a client's log-in and sends it video and sound.
#pragma once

#include <string>

#include "uidl/media/audio_sender.h"
#include "uidl/media/av_channel.h"
#include "uidl/media/quality_adaptation.h"
#include "uidl/media/video_sender.h"

namespace uidl {

class AvServer final : public AvChannel {
 public:
  struct Options {
    // Returns whether a client may log in with this account and password. If no function is set,
    // every client may log in. Called on the endpoint's thread while no mutex is locked. It must
    // return soon, because all sessions wait for it.
    std::function<bool(const std::string& account, const std::string& password)> checkPassword;
    uint32_t serviceType = 0;
    bool canResend = false;  // whether to resend lost video to clients that ask for it
    // Called for each event of the channel while no mutex is locked. `code` is a DIDIZ2_SERVER_
    // code of canal.h, which also describes `value`.
    std::function<void(int code, int value)> onStatus;
  };

  AvServer(std::shared_ptr<Session> session, uint8_t channel, Options options);
  ~AvServer() override { Close(); }

  // Waits until a client has logged in. Returns 0, or an AV_ER_ code if no client has logged in
  // before the deadline.
  int WaitForClientLogin(Clock::time_point deadline);
  void AbortWaitForClientLogin();
  int abortError() const override;
  bool hasLoggedInClient() const;
  // Returns whether lost video is resent to the client.
  bool resendsLostFrames() const;
  // Returns whether the client accepts the device's statistics. Clients do so if they are new
  // enough to support reliable sound (see AudioReceiver).
  bool clientAcceptsStatistics() const;

  // These functions send a frame. They return 0 or an AV_ER_ code.
  //
  // While the quality adaptation is on, one call per second returns a recommendation instead of 0:
  // a quality level, or AV_ER_DASA_CLEAN if the application should call ResetClientBuffers.
  int SendVideo(std::span<const uint8_t> data, std::span<const uint8_t> info);
  int SendSound(std::span<const uint8_t> data, std::span<const uint8_t> info);
  // From now on, stores each sound frame until the client has acknowledged it, so that no sound is
  // lost. Fails if the client doesn't support this.
  int KeepSoundUntilAcknowledged();

  // Makes the client drop its unread frames, and waits for its confirmation. Until the client has
  // confirmed, even after the deadline, new frames of this kind are refused with
  // AV_ER_CLEAN_PENDING.
  int ResetClientBuffers(MediaKind kind, Clock::time_point deadline);
  // Asks the client to drop its unread frames, but doesn't wait for its confirmation.
  int BeginClientBufferReset(MediaKind kind);
  bool IsResettingClientBuffers() const;
  // Allows another reset to begin although the client hasn't confirmed the current one.
  void AbandonClientBufferReset();
  // Returns how many times the client has asked the device to clear the resend buffer.
  uint32_t videoClearRequestCount() const { return videoClearRequestCount_; }

  // Slows down SendVideo: after every `datagramsBetweenPauses` datagrams of a frame, it waits for
  // the time `pause`. This has no effect if lost video isn't resent.
  void SetSendPause(uint16_t datagramsBetweenPauses, milliseconds pause);
  void SetResendBufferLimit(size_t bytes);
  size_t resendBufferLimit() const;
  size_t bytesInResendBuffer() const;
  size_t framesInResendBuffer() const;

  // Starts to adapt the picture quality to the speed of the connection. Returns 0 or
  // AV_ER_BAD_ARGUMENT.
  int StartQualityAdaptation(const QualityAdaptation::Settings& settings);
  int StopQualityAdaptation();
  int qualityLevel() const;
  int SetQualityLevel(int level);

  // Called by a canal for each sound frame that it gets from the application.
  void AddSoundFrameToStatistics(size_t bytes);
  // Called by a canal for each frame that it drops or can't send.
  void AddDroppedFrameToStatistics(MediaKind kind, size_t bytes);

 private:
  DeferredCall HandleMessage(const AvMessage& message, std::span<const uint8_t> datagram,
                             Outbox& out) override;
  DeferredCall ExecuteInternalIOCtrl(uint32_t type, const AvMessage& message) override;
  void SendDueRequests(Clock::time_point now) override;
  SoundBufferLimit& soundBufferLimit() override { return sound_.bufferLimit(); }

  // Must be called with mutex_ locked. Returns a function that checks the password and answers the
  // client.
  DeferredCall PrepareLoginCheck(const AvMessage& request);
  // These two functions must be called while mutex_ is unlocked.
  void ApplyLogin(const AvLoginRequest& login, bool isAccepted);
  void AnswerLogin(const AvLoginRequest& login, bool isAccepted);

  // The following functions must be called with mutex_ locked:
  void CompleteClientBufferReset(const AvMessage& answer);
  DeferredCall ClearResendBuffer(const AvMessage& request);
  // Returns 0 if a client is logged in and the channel is open, otherwise an AV_ER_ code.
  int GetSendError() const;
  // Returns true while a request to drop the client's frames of this kind is still unconfirmed.
  // Also repeats the request when it is due.
  bool RepeatPendingBufferReset(MediaKind kind);
  // These two functions may change the quality level. They then set reportNewLevel to a function
  // that reports the new level to the application.
  int AddVideoFrame(std::span<const uint8_t> data, std::span<const uint8_t> info, Outbox& out,
                    DeferredCall& reportNewLevel);
  int UpdateQualityLevel(DeferredCall& reportNewLevel);
  DeferredCall MakeStatusReport(int code, int value) const;

  bool SendsSoundInVideoStream() const;
  int SendWithPauses(Outbox outbox);

  const Options options_;
  std::atomic<uint32_t> videoClearRequestCount_ = 0;

  // Guarded by mutex_:
  bool isLoggedIn_ = false;
  bool isAborted_ = false;
  std::deque<uint32_t> recentLoginSerials_;  // serial numbers of the latest log-in requests
  uint16_t clientVersion_ = 0;
  bool resendsLostFrames_;
  bool clientSupportsReset_ = false;
  uint8_t lastInternalIOCtrl_ = 0;
  Request resetRequest_;
  MediaKind resetKind_ = kVideo;
  bool isResetAbandoned_ = false;
  uint16_t datagramsBetweenPauses_ = 0;  // 0 counts as 1
  milliseconds pause_{0};
  QualityAdaptation adaptation_;
  VideoSender video_{serverStatistics_, responseTimeout()};
  AudioSender sound_{serverStatistics_};
};

}  // namespace uidl
