// The device's end of a media channel: accepts a client's log-in and sends it video and sound.
#pragma once

#include <string>

#include "uidl/media/adaptation.h"
#include "uidl/media/audio_sender.h"
#include "uidl/media/av_channel.h"
#include "uidl/media/video_sender.h"

namespace uidl {

class AvServer final : public AvChannel {
 public:
  struct Options {
    // Returns whether a client may log in with this account and password. If the function is empty,
    // every client may. Called without any lock held.
    std::function<bool(const std::string& account, const std::string& password)> check;
    uint32_t serviceType = 0;
    bool resends = false;  // whether to resend lost video to clients that ask for it
    // Receives all other events: a DIDIZ2_SERVER_ code of canal.h and its value. Called without any
    // lock held.
    std::function<void(int code, int value)> onStatus;
  };

  AvServer(std::shared_ptr<Session> session, uint8_t channel, Options options);
  ~AvServer() override { Close(); }

  // Waits until a client has logged in. Returns 0 then.
  int WaitForClient(Clock::time_point deadline);
  void AbortWait();
  int abortedWith() const override;
  bool hasClient() const;
  // Returns whether lost video is resent to the client.
  bool resends() const;
  // Returns whether the client accepts the device's statistics and understands reliable sound.
  bool hasNewClient() const;

  // Returns 0 or an AV_ER_ code. While the quality is adapted, it returns the quality level or
  // AV_ER_DASA_CLEAN once a second.
  int SendVideo(std::span<const uint8_t> data, std::span<const uint8_t> info);
  int SendSound(std::span<const uint8_t> data, std::span<const uint8_t> info);
  int MakeSoundReliable();

  // Makes the client drop its unread frames and continue with new ones. Waits for the client's
  // confirmation, and returns 0 then. Until it arrives, new frames are refused, even after the
  // deadline, because the client would drop them.
  int Reset(AvKind kind, Clock::time_point deadline);
  // Does the same as ResetClientBuffers, but without waiting for the confirmation.
  int BeginReset(AvKind kind);
  bool IsResetting() const;
  // Allows another reset to begin, although the client hasn't confirmed the current one.
  void GiveUpReset();
  // Returns how often the client has asked to clear the video buffers.
  uint32_t cleans() const { return cleans_; }

  // Makes SendVideo pause each time it has sent this many datagrams of a frame. This has an effect
  // only if lost video is resent.
  void SetPause(uint16_t datagrams, milliseconds pause);
  void SetResendLimit(size_t bytes);
  size_t resendLimit() const;
  size_t resendBytes() const;
  size_t resendFrames() const;

  // Starts to adapt the picture quality to the connection. Returns 0 or AV_ER_BAD_ARGUMENT.
  int StartAdaptation(const Adaptation::Settings& settings);
  int StopAdaptation();
  int quality() const;
  int SetQuality(int level);

  // A canal calls these to complete the statistics: for each sound frame from its application, and
  // for each frame that it has dropped instead of sending it.
  void CountSound(size_t bytes);
  void CountDropped(AvKind kind, size_t bytes);

 private:
  News Handle(const AvMessage& message, std::span<const uint8_t> datagram, Outbox& out) override;
  News HandleInnerIOCtrl(uint32_t type, const AvMessage& message) override;
  void RepeatRequests(Clock::time_point now) override;
  SoundSlots& soundSlots() override { return sound_.slots(); }

  // Must be called with mutex_ locked. The returned function checks the password and answers the
  // client.
  News HandleLogin(const AvMessage& message);
  // These two must be called without the lock.
  void LetIn(const AvLogin& login, bool isRight);
  void Answer(const AvLogin& login, bool isAccepted);

  // The following functions must be called with mutex_ locked:
  void HandleResetAnswer(const AvMessage& message);
  News CleanVideo(const AvMessage& message);
  // Returns 0 if a client is logged in and the channel is open.
  int CheckClient() const;
  // Returns whether the client hasn't confirmed a reset of this kind yet. Repeats the request if
  // needed.
  bool MustWait(AvKind kind);
  int AddVideo(std::span<const uint8_t> data, std::span<const uint8_t> info, Outbox& out,
               News& news);
  int Adapt(News& news);
  News Tell(int code, int value) const;

  bool HasSoundInVideo() const;
  int SendWithPauses(Outbox out);

  const Options options_;
  std::atomic<uint32_t> cleans_ = 0;

  // Guarded by mutex_:
  bool isLoggedIn_ = false;
  bool isAborted_ = false;
  std::deque<uint32_t> serials_;  // serial numbers of the latest log-in requests
  uint16_t clientVersion_ = 0;
  bool resends_;
  bool knowsResets_ = false;
  uint8_t lastInner_ = 0;
  Request reset_;
  AvKind resetKind_ = kVideo;
  bool isResetLate_ = false;
  uint16_t pauseEvery_ = 0;  // 0 has the same effect as 1
  milliseconds pause_{0};
  Adaptation adaptation_;
  VideoSender video_{server_, sendInterval()};
  AudioSender sound_{server_};
};

}  // namespace uidl
