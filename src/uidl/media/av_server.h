// The device's end of a media channel: lets a client in and sends it video and sound.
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
    // Called with no lock held. Empty: everybody may come in.
    std::function<bool(const std::string& account, const std::string& password)> check;
    uint32_t serviceType = 0;
    bool resends = false;  // if the client wants it
    // Whatever else happens, as DIDIZ2_SERVER_ codes with their values. Called with no lock held.
    std::function<void(int code, int value)> onStatus;
  };

  AvServer(std::shared_ptr<Session> session, uint8_t channel, Options options);
  ~AvServer() override { Close(); }

  // Until a client is logged in.
  int WaitForClient(Clock::time_point deadline);
  void AbortWait();
  int abortedWith() const override;
  bool hasClient() const;
  bool resends() const;
  // Whether the client understands reports of statistics, and reliable sound.
  bool hasNewClient() const;

  int SendVideo(std::span<const uint8_t> data, std::span<const uint8_t> info);
  int SendSound(std::span<const uint8_t> data, std::span<const uint8_t> info);
  int MakeSoundReliable();

  // Has the client drop what it has, and go on with new frames. 0 once it has heard so. Until then
  // frames are refused; also after the deadline, since the client would drop them.
  int Reset(AvKind kind, Clock::time_point deadline);
  int BeginReset(AvKind kind);
  bool IsResetting() const;
  // Nobody waits for it any more: another one may begin.
  void GiveUpReset();
  // How often the client has dropped its pictures.
  uint32_t cleans() const { return cleans_; }

  // Pauses after so many datagrams of a frame, where it resends.
  void SetPause(uint16_t datagrams, milliseconds pause);
  void SetResendLimit(size_t bytes);
  size_t resendLimit() const;
  size_t resendBytes() const;
  size_t resendFrames() const;

  // 0 or AV_ER_BAD_ARGUMENT.
  int StartAdaptation(const Adaptation::Settings& settings);
  int StopAdaptation();
  int quality() const;
  int SetQuality(int level);

  // For a canal: sound that it was given, and what it has dropped before that was sent.
  void CountSound(size_t bytes);
  void CountDropped(AvKind kind, size_t bytes);

 private:
  News Handle(const AvMessage& message, std::span<const uint8_t> datagram, Outbox& out) override;
  News HandleInnerIOCtrl(uint32_t type, const AvMessage& message) override;
  void RepeatRequests(Clock::time_point now) override;
  SoundSlots& soundSlots() override { return sound_.slots(); }

  // With mutex_ held:
  News HandleLogin(const AvMessage& message);
  void LetIn(const AvLogin& login, bool isRight);
  void Answer(const AvLogin& login, bool isAccepted);
  void HandleResetAnswer(const AvMessage& message);
  News CleanVideo(const AvMessage& message);
  int CheckClient() const;
  bool MustWait(AvKind kind);  // for the client to hear of a reset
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
  std::deque<uint32_t> serials_;  // of the last log-ins
  uint16_t clientVersion_ = 0;
  bool resends_;
  bool knowsResets_ = false;
  uint8_t lastInner_ = 0;
  Request reset_;
  AvKind resetKind_ = kVideo;
  bool isResetLate_ = false;
  uint16_t pauseEvery_ = 0;  // so many datagrams; 0: after each
  milliseconds pause_{0};
  Adaptation adaptation_;
  VideoSender video_{server_, sendInterval()};
  AudioSender sound_{server_};
};

}  // namespace uidl
