#include "uidl/media/av_client.h"

#include <algorithm>
#include <utility>

#include "base/bytes.h"

namespace uidl {
namespace {

constexpr uint16_t kReliableSoundVersion = 5;
constexpr uint16_t kSoundInVideoVersion = 8;

}  // namespace

AvClient::AvClient(std::shared_ptr<Session> session, uint8_t channel, std::stop_token stop)
    : AvChannel(std::move(session), channel, std::move(stop)) {}

int AvClient::LogIn(const std::string& account, const std::string& password,
                    Clock::time_point deadline, bool wantsResending) {
  if (const int error = BeginLogIn(account, password, wantsResending); error != 0) return error;
  Lock lock(mutex_);
  const int error = Await(lock, login_, std::max(deadline, Clock::now() + sendInterval()));
  login_ = {};
  if (error != 0) return error;
  return answer_ ? ReadResult(*answer_) : AV_ER_CLIENT_ABORTED;
}

int AvClient::BeginLogIn(const std::string& account, const std::string& password,
                         bool wantsResending) {
  const size_t fieldSize = session_->HasOldDevice() ? kOldLoginField : kLoginField;
  if (std::max(account.size(), password.size()) >= fieldSize) return AV_ER_ACCOUNT_TOO_LONG;
  if (const int error = status(); error != 0) return error;
  if (const int error = Open(); error != 0) return error;
  // The device recognises a repeated log-in request by its serial number, which is never 0.
  const std::lock_guard lock(mutex_);
  serial_ = base::RandomNumber() + 1u;
  answer_.reset();
  login_ = {.message = WriteLogin({serial_, account, password, wantsResending}, fieldSize),
            .period = sendInterval(),
            .abortedWith = login_.abortedWith};
  return SendIfDue(login_, Clock::now());
}

void AvClient::AbortLogIn() {
  {
    const std::lock_guard lock(mutex_);
    login_.abortedWith = AV_ER_CLIENT_ABORTED;
  }
  changed_.notify_all();
}

int AvClient::abortedWith() const {
  const std::lock_guard lock(mutex_);
  return login_.abortedWith;
}

std::optional<AvLoginAnswer> AvClient::answer() const {
  const std::lock_guard lock(mutex_);
  return answer_;
}

int AvClient::ReadResult(const AvLoginAnswer& answer) {
  if (answer.result == kAccepted) return 0;
  return answer.result == kBadAccount ? AV_ER_BAD_ACCOUNT : AV_ER_LOGIN_REFUSED;
}

AvChannel::News AvClient::Handle(const AvMessage& message, std::span<const uint8_t> datagram,
                                 Outbox& out) {
  KeepTime();
  if (message.group == kMedia) {
    HandleMedia(message, out);
    return nullptr;
  }
  if (message.group != kControl) return nullptr;
  switch (message.type) {
    case AV_PKT_LOGIN_RESP:
    case AV_PKT_LOGIN_RESP2:
      HandleLoginAnswer(message, out);
      return nullptr;
    case AV_PKT_IOCTRL:
      return HandleIOCtrl(message, datagram, out);
    case AV_PKT_IOCTRL_ACK:
      HandleIOCtrlAnswer(message);
      return nullptr;
    case AV_PKT_INNER_IOCTRL_ACK:
      if (message.number == lastClean_) clean_.End();
      return nullptr;
    case AV_PKT_RESET:
      HandleReset(message, out);
      return nullptr;
    default:
      return nullptr;
  }
}

void AvClient::HandleLoginAnswer(const AvMessage& message, Outbox& out) {
  const auto answer = ReadLoginAnswer(message);
  if (!answer || !login_.isOpen()) return;
  // Ignore a late answer to an earlier client of this channel.
  if (answer->serial != 0 && answer->serial != serial_) return;
  answer_ = answer;
  login_.End();
  deviceVersion_ = message.version;
  video_.SetDevice(answer->resends, answer->resends && message.version >= kSoundInVideoVersion,
                   Clock::now(), out);
}

void AvClient::HandleMedia(const AvMessage& message, Outbox& out) {
  const Clock::time_point now = Clock::now();
  switch (message.type) {
    case AV_PKT_VIDEO:
    case AV_PKT_VIDEO_RESENT:
      return video_.OnBlock(message, unreadLimit, now, out);
    case AV_PKT_VIDEO_DONE_ACK:
      return video_.OnDoneConfirmed(message);
    case AV_PKT_VIDEO_LOST:
      return video_.OnLost(message);
    case AV_PKT_AUDIO:
    case AV_PKT_AUDIO_RESENT:
    case AV_PKT_AUDIO2:
    case AV_PKT_AUDIO2_RESENT:
      return sound_.OnFrame(message, now, out);
    case AV_PKT_AUDIO_DONE_ACK:
      return sound_.OnDoneConfirmed(message);
    case AV_PKT_AUDIO_LOST:
      return sound_.OnLost(message);
    default:
      return;
  }
}

// Handles the device's request to reset video or sound. The answer contains the numbers of the
// frames with which the device must continue.
void AvClient::HandleReset(const AvMessage& message, Outbox& out) {
  const uint32_t kind = message.Word(0);
  const uint32_t videoEpoch = message.Word(4);
  const uint32_t soundEpoch = message.Word(8);
  if (message.length < 12 || kind > kVideoAndAudio) return;
  if (kind != kAudio && videoEpoch > video_.epoch()) video_.Reset(videoEpoch, true);
  if (kind != kVideo && soundEpoch > sound_.epoch()) sound_.Reset(soundEpoch);
  out.push_back(WriteAvMessage({.type = AV_PKT_RESET_ACK}, {kind, video_.epoch(), sound_.epoch(),
                                                            video_.next(), sound_.next()}));
}

AvChannel::News AvClient::HandleInnerIOCtrl(uint32_t type, const AvMessage& message) {
  if (type == kServerStatistics) {
    server_.Take(message.payload.first(message.length).subspan(sizeof type));
  }
  return nullptr;
}

void AvClient::RepeatRequests(Clock::time_point now) {
  AvChannel::RepeatRequests(now);
  SendIfDue(login_, now);
  SendIfDue(clean_, now);
}

void AvClient::KeepTime() {
  const uint32_t clock = AvClock();
  if (client_.IsOver(clock)) client_.BeginNext(clock);
}

template <class Function>
int AvClient::Read(Function function) {
  if (const int error = status(); error != 0) return error;
  Outbox out;
  int result;
  {
    const std::lock_guard lock(mutex_);
    KeepTime();
    const Clock::time_point now = Clock::now();
    SendIfDue(clean_, now);
    result = function(now, out);
  }
  Send(out);
  return result;
}

int AvClient::ReadVideo(FrameRoom& room) {
  return Read([&](Clock::time_point now, Outbox& out) { return video_.Read(room, now, out); });
}

int AvClient::DropVideo() {
  return Read([&](Clock::time_point now, Outbox& out) { return video_.Drop(now, out); });
}

int AvClient::ReadSound(FrameRoom& room) {
  return Read([&](Clock::time_point now, Outbox& out) {
    video_.LetSoundPass(now, out);
    return sound_.Read(room, now, out);
  });
}

int AvClient::CountSounds() {
  return Read([&](Clock::time_point now, Outbox& out) {
    video_.LetSoundPass(now, out);
    return static_cast<int>(sound_.ready());
  });
}

size_t AvClient::unreadVideo() const {
  const std::lock_guard lock(mutex_);
  return video_.bytes();
}

uint32_t AvClient::framesAhead() const {
  const std::lock_guard lock(mutex_);
  return video_.ahead();
}

void AvClient::CleanLocalVideo() {
  int result;
  do {
    result = DropVideo();
  } while (result == 0 || result == AV_ER_FRAME_INCOMPLETE || result == AV_ER_LOSED_THIS_FRAME);
}

void AvClient::CleanSound() {
  const std::lock_guard lock(mutex_);
  sound_.Clean();
}

int AvClient::CleanVideo(Clock::time_point deadline) {
  if (const int error = BeginCleanVideo(); error != 0) return error;
  Lock lock(mutex_);
  return Await(lock, clean_, deadline);
}

int AvClient::BeginCleanVideo() {
  constexpr uint32_t kLastWithoutEpochs = 0x02010002;
  // Newer devices continue with the frame number in the request. Older ones may continue with any.
  constexpr uint16_t kLastUncertainVersion = 5;
  if (const int error = status(); error != 0) return error;
  const std::lock_guard lock(mutex_);
  if (clean_.isOpen()) return AV_ER_CLEAN_PENDING;
  if (!answer_ || !answer_->resends) {
    video_.Reset(video_.epoch(), false);
    return 0;
  }
  const uint32_t epoch = video_.epoch() + (session_->peerVersion() > kLastWithoutEpochs ? 1 : 0);
  video_.Reset(epoch, deviceVersion_ > kLastUncertainVersion);
  std::string data;
  base::AppendLittle32(data, epoch);
  base::AppendLittle32(data, video_.next());
  clean_ = {
      .message = WriteIOCtrl(AV_PKT_INNER_IOCTRL, ++lastClean_, kCleanVideo, base::AsBytes(data)),
      .period = sendInterval() / 2,
      .hasClock = true};
  SendIfDue(clean_, Clock::now());
  return 0;
}

bool AvClient::IsCleaningVideo() const {
  const std::lock_guard lock(mutex_);
  return clean_.isOpen();
}

void AvClient::SetSoundLostCondition(uint32_t frames) {
  const std::lock_guard lock(mutex_);
  sound_.SetLostCondition(frames);
}

bool AvClient::hasNewDevice() const {
  const std::lock_guard lock(mutex_);
  return deviceVersion_ >= kReliableSoundVersion;
}

}  // namespace uidl
