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
                    Clock::time_point deadline, bool wantsLostVideoResent) {
  if (const int error = BeginLogIn(account, password, wantsLostVideoResent); error != 0)
    return error;
  Lock lock(mutex_);
  const int error =
      SendUntilAnswered(lock, loginRequest_, std::max(deadline, Clock::now() + responseTimeout()));
  loginRequest_ = {};
  if (error != 0) return error;
  return loginAnswer_ ? LoginError(*loginAnswer_) : AV_ER_CLIENT_ABORTED;
}

int AvClient::BeginLogIn(const std::string& account, const std::string& password,
                         bool wantsLostVideoResent) {
  const size_t fieldSize = session_->HasOldDevice() ? kOldLoginFieldSize : kLoginFieldSize;
  if (std::max(account.size(), password.size()) >= fieldSize) return AV_ER_ACCOUNT_TOO_LONG;
  if (const int error = status(); error != 0) return error;
  if (const int error = StartReceiving(); error != 0) return error;
  // The device recognises a repeated log-in request by its serial number, which is never 0.
  const std::lock_guard lock(mutex_);
  loginSerial_ = base::RandomNumber() + 1u;
  loginAnswer_.reset();
  loginRequest_ = {.message = MakeLoginRequest(
                       {loginSerial_, account, password, wantsLostVideoResent}, fieldSize),
                   .repeatInterval = responseTimeout(),
                   .abortError = loginRequest_.abortError};
  return SendRequestIfDue(loginRequest_, Clock::now());
}

void AvClient::AbortLogIn() {
  {
    const std::lock_guard lock(mutex_);
    loginRequest_.abortError = AV_ER_CLIENT_ABORTED;
  }
  changed_.notify_all();
}

int AvClient::abortError() const {
  const std::lock_guard lock(mutex_);
  return loginRequest_.abortError;
}

std::optional<AvLoginAnswer> AvClient::loginAnswer() const {
  const std::lock_guard lock(mutex_);
  return loginAnswer_;
}

int AvClient::LoginError(const AvLoginAnswer& answer) {
  if (answer.result == kAccepted) return 0;
  return answer.result == kBadAccount ? AV_ER_BAD_ACCOUNT : AV_ER_LOGIN_REFUSED;
}

AvChannel::DeferredCall AvClient::HandleMessage(const AvMessage& message,
                                                std::span<const uint8_t> datagram, Outbox& out) {
  StartStatisticsRecordIfDue();
  if (message.group == kMedia) {
    HandleMediaMessage(message, out);
    return nullptr;
  }
  if (message.group != kControl) return nullptr;
  switch (message.type) {
    case AV_PKT_LOGIN_RESP:
    case AV_PKT_LOGIN_RESP2:
      StoreLoginAnswer(message, out);
      return nullptr;
    case AV_PKT_IOCTRL:
      return HandleReceivedIOCtrl(message, datagram, out);
    case AV_PKT_IOCTRL_ACK:
      CompleteSentIOCtrl(message);
      return nullptr;
    case AV_PKT_INNER_IOCTRL_ACK:
      if (message.number == lastClearNumber_) clearRequest_.Clear();
      return nullptr;
    case AV_PKT_RESET:
      ResetStreams(message, out);
      return nullptr;
    default:
      return nullptr;
  }
}

void AvClient::StoreLoginAnswer(const AvMessage& message, Outbox& out) {
  const auto answer = ReadLoginAnswer(message);
  if (!answer || !loginRequest_.isPending()) return;
  // Ignore a late answer to an earlier log-in on this channel.
  if (answer->serial != 0 && answer->serial != loginSerial_) return;
  loginAnswer_ = answer;
  loginRequest_.Clear();
  deviceVersion_ = message.version;
  video_.SetDeviceAbilities(answer->resends,
                            answer->resends && message.version >= kSoundInVideoVersion,
                            Clock::now(), out);
}

void AvClient::HandleMediaMessage(const AvMessage& message, Outbox& out) {
  const Clock::time_point now = Clock::now();
  switch (message.type) {
    case AV_PKT_VIDEO:
    case AV_PKT_VIDEO_RESENT:
      return video_.ReceiveBlock(message, maxUnreadBytes, now, out);
    case AV_PKT_VIDEO_DONE_ACK:
      return video_.StopRepeatingAcknowledgement(message);
    case AV_PKT_VIDEO_LOST:
      return video_.MarkFrameAsLost(message);
    case AV_PKT_AUDIO:
    case AV_PKT_AUDIO_RESENT:
    case AV_PKT_AUDIO2:
    case AV_PKT_AUDIO2_RESENT:
      return sound_.ReceiveFrame(message, now, out);
    case AV_PKT_AUDIO_DONE_ACK:
      return sound_.StopRepeatingAcknowledgement(message);
    case AV_PKT_AUDIO_LOST:
      return sound_.SkipLostFrame(message);
    default:
      return;
  }
}

// Resets video or sound at the device's request. The answer contains the numbers that the device
// must give to its next frames.
void AvClient::ResetStreams(const AvMessage& request, Outbox& out) {
  const uint32_t kind = request.ReadPayloadWord(0);
  const uint32_t videoEpoch = request.ReadPayloadWord(4);
  const uint32_t soundEpoch = request.ReadPayloadWord(8);
  if (request.length < 12 || kind > kVideoAndAudio) return;
  if (kind != kAudio && videoEpoch > video_.streamEpoch()) video_.StartEpoch(videoEpoch, true);
  if (kind != kVideo && soundEpoch > sound_.streamEpoch()) sound_.StartEpoch(soundEpoch);
  out.push_back(MakeAvMessage({.type = AV_PKT_RESET_ACK},
                              {kind, video_.streamEpoch(), sound_.streamEpoch(),
                               video_.nextFrameNumber(), sound_.nextFrameNumber()}));
}

AvChannel::DeferredCall AvClient::ExecuteInternalIOCtrl(uint32_t type, const AvMessage& message) {
  if (type == kServerStatistics) {
    serverStatistics_.ReadPeerReport(message.payload.first(message.length).subspan(sizeof type));
  }
  return nullptr;
}

void AvClient::SendDueRequests(Clock::time_point now) {
  AvChannel::SendDueRequests(now);
  SendRequestIfDue(loginRequest_, now);
  SendRequestIfDue(clearRequest_, now);
}

void AvClient::StartStatisticsRecordIfDue() {
  const uint32_t clock = GetCurrentTimestampMs();
  if (clientStatistics_.IsCurrentSecondOver(clock)) clientStatistics_.StartNextSecond(clock);
}

template <class Function>
int AvClient::CallWithLock(Function function) {
  if (const int error = status(); error != 0) return error;
  Outbox out;
  int result;
  {
    const std::lock_guard lock(mutex_);
    StartStatisticsRecordIfDue();
    const Clock::time_point now = Clock::now();
    SendRequestIfDue(clearRequest_, now);
    result = function(now, out);
  }
  Send(out);
  return result;
}

int AvClient::ReadVideo(FrameBuffers& buffers) {
  return CallWithLock(
      [&](Clock::time_point now, Outbox& out) { return video_.ReadFrame(buffers, now, out); });
}

int AvClient::DropNextVideoFrame() {
  return CallWithLock(
      [&](Clock::time_point now, Outbox& out) { return video_.DropNextFrame(now, out); });
}

int AvClient::ReadSound(FrameBuffers& buffers) {
  return CallWithLock([&](Clock::time_point now, Outbox& out) {
    video_.FreeSpaceForSound(now, out);
    return sound_.ReadFrame(buffers, now, out);
  });
}

int AvClient::CountUnreadSoundFrames() {
  return CallWithLock([&](Clock::time_point now, Outbox& out) {
    video_.FreeSpaceForSound(now, out);
    return static_cast<int>(sound_.unreadFrameCount());
  });
}

size_t AvClient::unreadVideoBytes() const {
  const std::lock_guard lock(mutex_);
  return video_.unreadBytes();
}

uint32_t AvClient::unreadVideoFrames() const {
  const std::lock_guard lock(mutex_);
  return video_.unreadFrames();
}

void AvClient::ClearLocalVideoBuffer() {
  int result;
  do {
    result = DropNextVideoFrame();
  } while (result == 0 || result == AV_ER_FRAME_INCOMPLETE || result == AV_ER_LOSED_THIS_FRAME);
}

void AvClient::ClearLocalSoundBuffer() {
  const std::lock_guard lock(mutex_);
  sound_.DropUnreadFrames();
}

int AvClient::ClearVideoBuffers(Clock::time_point deadline) {
  if (const int error = BeginClearingVideoBuffers(); error != 0) return error;
  Lock lock(mutex_);
  return SendUntilAnswered(lock, clearRequest_, deadline);
}

int AvClient::BeginClearingVideoBuffers() {
  constexpr uint32_t kLastVersionWithoutEpochs = 0x02010002;
  // Devices up to this protocol version may ignore the frame number in the request to clear the
  // video. Their next frame can then have any number.
  constexpr uint16_t kLastUncertainVersion = 5;
  if (const int error = status(); error != 0) return error;
  const std::lock_guard lock(mutex_);
  if (clearRequest_.isPending()) return AV_ER_CLEAN_PENDING;
  if (!loginAnswer_ || !loginAnswer_->resends) {
    video_.StartEpoch(video_.streamEpoch(), false);
    return 0;
  }
  const uint32_t epoch =
      video_.streamEpoch() + (session_->peerVersion() > kLastVersionWithoutEpochs ? 1 : 0);
  video_.StartEpoch(epoch, deviceVersion_ > kLastUncertainVersion);
  std::string data;
  base::AppendLittleEndian32(data, epoch);
  base::AppendLittleEndian32(data, video_.nextFrameNumber());
  clearRequest_ = {.message = MakeIOCtrlMessage(AV_PKT_INNER_IOCTRL, ++lastClearNumber_,
                                                kCleanVideo, base::AsBytes(data)),
                   .repeatInterval = responseTimeout() / 2,
                   .hasClockTag = true};
  SendRequestIfDue(clearRequest_, Clock::now());
  return 0;
}

bool AvClient::IsClearingVideoBuffers() const {
  const std::lock_guard lock(mutex_);
  return clearRequest_.isPending();
}

void AvClient::SetSoundLossThreshold(uint32_t laterFrames) {
  const std::lock_guard lock(mutex_);
  sound_.SetLossThreshold(laterFrames);
}

bool AvClient::deviceAcceptsStatistics() const {
  const std::lock_guard lock(mutex_);
  return deviceVersion_ >= kReliableSoundVersion;
}

}  // namespace uidl
