#include "uidl/media/av_server.h"

#include <algorithm>
#include <utility>

#include "base/bytes.h"
#include "canal.h"
#include "uidl/endpoint.h"

namespace uidl {
namespace {

constexpr uint16_t kSerialVersion = 4;
constexpr uint16_t kReliableSoundVersion = 5;
constexpr uint16_t kSoundInVideoVersion = 8;

}  // namespace

AvServer::AvServer(std::shared_ptr<Session> session, uint8_t channel, Options options)
    : AvChannel(std::move(session), channel, {}),
      options_(std::move(options)),
      resendsLostFrames_(options_.canResend) {
  if (options_.checkPassword) session_->RequirePassword();
}

// ---- log-in

int AvServer::WaitForClientLogin(Clock::time_point deadline) {
  // If this side closes the session, this thread may not be notified. So check the status
  // regularly.
  constexpr milliseconds kSessionCheckInterval{100};
  const auto isOver = [this] { return isLoggedIn_ || isAborted_ || status() != 0; };
  Lock lock(mutex_);
  while (!isOver() && Clock::now() < deadline) {
    changed_.wait_until(
        lock, std::min<Clock::time_point>(deadline, Clock::now() + kSessionCheckInterval), isOver);
  }
  if (isLoggedIn_) return 0;
  if (const int error = status(); error != 0) return error;
  return isAborted_ ? AV_ER_SERVER_ABORTED : AV_ER_TIMED_OUT;
}

void AvServer::AbortWaitForClientLogin() {
  {
    const std::lock_guard lock(mutex_);
    isAborted_ = true;
  }
  changed_.notify_all();
}

int AvServer::abortError() const {
  const std::lock_guard lock(mutex_);
  return isAborted_ ? AV_ER_SERVER_ABORTED : 0;
}

bool AvServer::hasLoggedInClient() const {
  const std::lock_guard lock(mutex_);
  return isLoggedIn_;
}

bool AvServer::resendsLostFrames() const {
  const std::lock_guard lock(mutex_);
  return resendsLostFrames_;
}

bool AvServer::clientAcceptsStatistics() const {
  const std::lock_guard lock(mutex_);
  return clientVersion_ >= kReliableSoundVersion;
}

int AvServer::GetSendError() const {
  if (const int error = status(); error != 0) return error;
  return isLoggedIn_ ? 0 : AV_ER_PEER_NOT_LOGGED_IN;
}

AvChannel::DeferredCall AvServer::HandleMessage(const AvMessage& message,
                                                std::span<const uint8_t> datagram, Outbox& out) {
  if (message.group != kControl) return nullptr;
  if (message.type == AV_PKT_LOGIN) return PrepareLoginCheck(message);
  if (!isLoggedIn_) return nullptr;
  switch (message.type) {
    case AV_PKT_IOCTRL:
      return HandleReceivedIOCtrl(message, datagram, out);
    case AV_PKT_IOCTRL_ACK:
      CompleteSentIOCtrl(message);
      return nullptr;
    case AV_PKT_INNER_IOCTRL: {
      if (message.length < sizeof(uint32_t)) return nullptr;
      out.push_back(WriteIOCtrlAnswer(datagram, AV_PKT_INNER_IOCTRL_ACK));
      const auto number = static_cast<uint8_t>(message.number);
      if (static_cast<int8_t>(number - lastInternalIOCtrl_) <= 0) return nullptr;
      lastInternalIOCtrl_ = number;
      return ExecuteInternalIOCtrl(message.ReadPayloadWord(0), message);
    }
    case AV_PKT_VIDEO_RESEND_REQ:
      video_.ResendRequestedBlocks(message, Clock::now(), out);
      return nullptr;
    case AV_PKT_VIDEO_DONE:
      video_.ForgetAcknowledgedFrame(message, out);
      return nullptr;
    case AV_PKT_AUDIO_RESEND_REQ:
    case AV_PKT_AUDIO_RESEND_REQ2:
      sound_.ResendRequestedFrames(message, out);
      return nullptr;
    case AV_PKT_AUDIO_DONE:
      sound_.ForgetAcknowledgedFrame(message, out);
      return nullptr;
    case AV_PKT_RESET_ACK:
      CompleteClientBufferReset(message);
      return nullptr;
    default:
      return nullptr;
  }
}

// Clients repeat the log-in request until they get an answer. A repeated request has the same
// serial number, and is answered without checking the password again. Old clients send no serial
// number.
AvChannel::DeferredCall AvServer::PrepareLoginCheck(const AvMessage& request) {
  constexpr size_t kMostSerials = 16;
  const auto login = ReadLoginRequest(request);
  if (!login) return nullptr;
  const bool hasSerial = login->version >= kSerialVersion;
  if (hasSerial) {
    const auto known = std::ranges::find(recentLoginSerials_, login->serial);
    if (known != recentLoginSerials_.end()) {
      // Ignore a late request of an earlier client.
      if (login->serial != recentLoginSerials_.back()) return nullptr;
      return [this, login] { AnswerLogin(*login, hasLoggedInClient()); };
    }
  }
  const std::string credentials = login->account + '\0' + login->password;
  // After several wrong passwords, a client has to wait before its next attempt. Ignore this
  // request, because the client will repeat it.
  if (options_.checkPassword && !session_->MayTryLogin(credentials)) return nullptr;
  if (hasSerial) {
    recentLoginSerials_.push_back(login->serial);
    if (recentLoginSerials_.size() > kMostSerials) recentLoginSerials_.pop_front();
  }
  return [this, login, credentials] {
    const auto ask = [&] { return options_.checkPassword(login->account, login->password); };
    const bool isAccepted =
        !options_.checkPassword || session_->CheckPassword(credentials, channel_, ask);
    ApplyLogin(*login, isAccepted);
    AnswerLogin(*login, isAccepted);
    changed_.notify_all();
  };
}

void AvServer::ApplyLogin(const AvLoginRequest& login, bool isAccepted) {
  const std::lock_guard lock(mutex_);
  isLoggedIn_ = isAccepted;
  clientVersion_ = login.version;
  clientSupportsReset_ = login.supportsReset;
  resendsLostFrames_ = options_.canResend && login.wantsLostVideoResent;
  video_.SetVideoResending(resendsLostFrames_);
  if (login.version < kSerialVersion) return;
  // A new client expects frame numbers from 0 on, and numbers its own messages from 1 on.
  video_.StartEpoch(0, 0);
  sound_.StartEpoch(0, 0);
  resetRequest_.Clear();
  lastInternalIOCtrl_ = 0;
  ForgetLastReceivedMessage();
}

void AvServer::AnswerLogin(const AvLoginRequest& login, bool isAccepted) {
  const AvLoginAnswer answer{.serial = login.serial,
                             .serviceType = options_.serviceType,
                             .result = isAccepted ? kAccepted : kBadAccount,
                             .resends = options_.canResend && login.wantsLostVideoResent};
  Send({MakeLoginAnswer(answer, login.version)});
}

AvChannel::DeferredCall AvServer::ExecuteInternalIOCtrl(uint32_t type, const AvMessage& message) {
  constexpr uint16_t kLongestPause = 500;
  const auto data = message.payload.first(message.length).subspan(sizeof type);
  switch (type) {
    case kClientStatistics:
      clientStatistics_.ReadPeerReport(data);
      return nullptr;
    case kSendDelay:
      if (data.size() < sizeof(uint16_t)) return nullptr;
      pause_ = milliseconds(std::min(base::ReadLittleEndian16(data.data()), kLongestPause));
      return nullptr;
    case kCleanVideo:
      return ClearResendBuffer(message);
    default:
      return nullptr;
  }
}

AvChannel::DeferredCall AvServer::ClearResendBuffer(const AvMessage& request) {
  constexpr uint16_t kEpochVersion = 4;
  constexpr uint16_t kLastVersionIgnoringNextFrame = 5;
  if (!resendsLostFrames_) return nullptr;
  const bool knowsEpochs = request.version >= kEpochVersion;
  const uint32_t epoch = knowsEpochs ? std::max(video_.streamEpoch(), request.ReadPayloadWord(4))
                                     : video_.streamEpoch();
  const bool knowsNextFrame = request.version > kLastVersionIgnoringNextFrame;
  video_.StartEpoch(epoch, knowsNextFrame ? request.ReadPayloadWord(8)
                           : knowsEpochs  ? video_.nextFrameNumber()
                                          : 0);
  ++videoClearRequestCount_;
  return MakeStatusReport(DIDIZ2_SERVER_RESET_DONE, 0);
}

AvChannel::DeferredCall AvServer::MakeStatusReport(int code, int value) const {
  if (!options_.onStatus) return nullptr;
  return [this, code, value] { options_.onStatus(code, value); };
}

// ---- frames

int AvServer::SendVideo(std::span<const uint8_t> data, std::span<const uint8_t> info) {
  Outbox out;
  DeferredCall reportNewLevel;
  int result;
  {
    const std::lock_guard lock(mutex_);
    result = AddVideoFrame(data, info, out, reportNewLevel);
  }
  const int error = SendWithPauses(std::move(out));
  if (reportNewLevel) reportNewLevel();
  return error != 0 ? error : result;
}

int AvServer::AddVideoFrame(std::span<const uint8_t> data, std::span<const uint8_t> info,
                            Outbox& out, DeferredCall& reportNewLevel) {
  if (const int error = GetSendError(); error != 0) return error;
  if (RepeatPendingBufferReset(kVideo)) return AV_ER_CLEAN_PENDING;
  if (const int error = video_.SendFrame(data, info, Clock::now(), out); error != 0) return error;
  // Check the time only after the frame was accepted. The quality adaptation below runs for the
  // first accepted frame of each second.
  const uint32_t clock = GetCurrentTimestampMs();
  const bool isNextSecond = serverStatistics_.IsCurrentSecondOver(clock);
  if (isNextSecond) {
    serverStatistics_.currentSecond().end = clock;
    serverStatistics_.currentSecond().resend_buffer_bytes =
        static_cast<uint32_t>(video_.bufferedBytes());
    serverStatistics_.StartNextSecond(clock);
  }
  serverStatistics_.currentSecond().video_bytes += data.size();
  ++serverStatistics_.currentSecond().video_frames;
  return isNextSecond && resendsLostFrames_ && adaptation_.isAdaptingQuality()
             ? UpdateQualityLevel(reportNewLevel)
             : 0;
}

int AvServer::UpdateQualityLevel(DeferredCall& reportNewLevel) {
  const int before = adaptation_.qualityLevel();
  const bool mustClean =
      adaptation_.UpdateQualityLevel(serverStatistics_.records(), video_.bufferedBytes(),
                                     video_.bufferLimit(), GetCurrentTimestampMs());
  const int level = adaptation_.qualityLevel();
  if (mustClean || level != before) reportNewLevel = MakeStatusReport(DIDIZ2_SERVER_QUALITY, level);
  return mustClean ? AV_ER_DASA_CLEAN : level;
}

int AvServer::SendSound(std::span<const uint8_t> data, std::span<const uint8_t> info) {
  if (data.size() + info.size() > kMaxSoundFrameSize) return AV_ER_TOO_BIG;
  if (SendsSoundInVideoStream()) {
    std::string tagged;
    base::AppendLittleEndian32(tagged, kSoundInVideoTag);
    base::AppendLittleEndian32(tagged, static_cast<uint32_t>(info.size()));
    tagged.append(info.begin(), info.end());
    return SendVideo(data, base::AsBytes(tagged));
  }
  Outbox out;
  {
    const std::lock_guard lock(mutex_);
    if (const int error = GetSendError(); error != 0) return error;
    if (RepeatPendingBufferReset(kAudio)) return AV_ER_CLEAN_PENDING;
    if (const int error = sound_.SendFrame(data, info, out); error != 0) return error;
  }
  return Send(out);
}

bool AvServer::SendsSoundInVideoStream() const {
  const std::lock_guard lock(mutex_);
  return resendsLostFrames_ && clientVersion_ >= kSoundInVideoVersion;
}

int AvServer::KeepSoundUntilAcknowledged() {
  const std::lock_guard lock(mutex_);
  if (!isLoggedIn_) return AV_ER_PEER_NOT_LOGGED_IN;
  if (clientVersion_ < kReliableSoundVersion) return AV_ER_LITE_MODE;
  sound_.KeepSoundUntilAcknowledged();
  return 0;
}

int AvServer::SendWithPauses(Outbox outbox) {
  Lock lock(mutex_);
  while (MayCurrentThreadBlock() && resendsLostFrames_ && pause_ != milliseconds(0)) {
    const size_t most = std::max<size_t>(datagramsBetweenPauses_, 1);
    if (outbox.size() < most) break;
    const auto rest = outbox.begin() + static_cast<ptrdiff_t>(most);
    lock.unlock();
    const int error =
        Send({std::make_move_iterator(outbox.begin()), std::make_move_iterator(rest)});
    if (error != 0) return error;
    outbox.erase(outbox.begin(), rest);
    lock.lock();
    changed_.wait_for(lock, pause_, [this] { return status() != 0; });
  }
  lock.unlock();
  return Send(outbox);
}

void AvServer::SetSendPause(uint16_t datagramsBetweenPauses, milliseconds pause) {
  const std::lock_guard lock(mutex_);
  datagramsBetweenPauses_ = datagramsBetweenPauses;
  pause_ = pause;
}

void AvServer::SetResendBufferLimit(size_t bytes) {
  const std::lock_guard lock(mutex_);
  video_.SetBufferLimit(bytes);
}

size_t AvServer::resendBufferLimit() const {
  const std::lock_guard lock(mutex_);
  return video_.bufferLimit();
}

size_t AvServer::bytesInResendBuffer() const {
  const std::lock_guard lock(mutex_);
  return video_.bufferedBytes();
}

size_t AvServer::framesInResendBuffer() const {
  const std::lock_guard lock(mutex_);
  return video_.bufferedFrames();
}

void AvServer::AddSoundFrameToStatistics(size_t bytes) {
  const std::lock_guard lock(mutex_);
  serverStatistics_.currentSecond().audio_bytes += bytes;
  ++serverStatistics_.currentSecond().audio_frames;
}

void AvServer::AddDroppedFrameToStatistics(MediaKind kind, size_t bytes) {
  const std::lock_guard lock(mutex_);
  (kind == kVideo ? serverStatistics_.currentSecond().video_bytes_dropped
                  : serverStatistics_.currentSecond().audio_bytes_dropped) += bytes;
}

// ---- resets

int AvServer::ResetClientBuffers(MediaKind kind, Clock::time_point deadline) {
  if (const int error = BeginClientBufferReset(kind); error != 0) return error;
  Lock lock(mutex_);
  const int result = SendUntilAnswered(lock, resetRequest_, deadline);
  isResetAbandoned_ = resetRequest_.isPending();
  return result;
}

int AvServer::BeginClientBufferReset(MediaKind kind) {
  const std::lock_guard lock(mutex_);
  if (!clientSupportsReset_) return AV_ER_NOT_SUPPORTED;
  if (const int error = GetSendError(); error != 0) return error;
  if (resetRequest_.isPending() && !isResetAbandoned_) return AV_ER_CLEAN_PENDING;
  if (resetRequest_.isPending() && kind != resetKind_) kind = kVideoAndAudio;
  const bool hasVideo = kind != kAudio;
  const bool hasSound = kind != kVideo;
  if (hasVideo) video_.StartEpoch(video_.streamEpoch() + 1, video_.nextFrameNumber());
  if (hasSound) sound_.StartEpoch(sound_.streamEpoch() + 1, sound_.nextFrameNumber());
  resetKind_ = kind;
  isResetAbandoned_ = false;
  resetRequest_ = {
      .message = MakeAvMessage({.type = AV_PKT_RESET}, {kind, hasVideo ? video_.streamEpoch() : 0,
                                                        hasSound ? sound_.streamEpoch() : 0}),
      .repeatInterval = responseTimeout()};
  SendRequestIfDue(resetRequest_, Clock::now());
  return 0;
}

void AvServer::CompleteClientBufferReset(const AvMessage& answer) {
  const uint32_t kind = answer.ReadPayloadWord(0);
  const bool hasVideo = kind != kAudio;
  const bool hasSound = kind != kVideo;
  if (!resetRequest_.isPending() || kind != resetKind_ || answer.length < 20) return;
  if (hasVideo && answer.ReadPayloadWord(4) != video_.streamEpoch()) return;
  if (hasSound && answer.ReadPayloadWord(8) != sound_.streamEpoch()) return;
  if (hasVideo) video_.StartEpoch(video_.streamEpoch(), answer.ReadPayloadWord(12));
  if (hasSound) sound_.StartEpoch(sound_.streamEpoch(), answer.ReadPayloadWord(16));
  resetRequest_.Clear();
}

bool AvServer::IsResettingClientBuffers() const {
  const std::lock_guard lock(mutex_);
  return resetRequest_.isPending();
}

void AvServer::AbandonClientBufferReset() {
  const std::lock_guard lock(mutex_);
  isResetAbandoned_ = true;
}

bool AvServer::RepeatPendingBufferReset(MediaKind kind) {
  const bool concerns = resetKind_ == kind || resetKind_ == kVideoAndAudio;
  if (!resetRequest_.isPending() || !concerns) return false;
  SendRequestIfDue(resetRequest_, Clock::now());
  return true;
}

void AvServer::SendDueRequests(Clock::time_point now) {
  AvChannel::SendDueRequests(now);
  SendRequestIfDue(resetRequest_, now);
}

// ---- adaptation

int AvServer::StartQualityAdaptation(const QualityAdaptation::Settings& settings) {
  const std::lock_guard lock(mutex_);
  if (!resendsLostFrames_ || !settings.HasValidValues()) return AV_ER_BAD_ARGUMENT;
  adaptation_.StartAdaptingQuality(settings);
  return 0;
}

int AvServer::StopQualityAdaptation() {
  const std::lock_guard lock(mutex_);
  adaptation_ = {};
  return 0;
}

int AvServer::qualityLevel() const {
  const std::lock_guard lock(mutex_);
  return resendsLostFrames_ && adaptation_.isAdaptingQuality() ? adaptation_.qualityLevel()
                                                               : AV_ER_BAD_ARGUMENT;
}

int AvServer::SetQualityLevel(int level) {
  const std::lock_guard lock(mutex_);
  const bool isRight = resendsLostFrames_ && adaptation_.isAdaptingQuality() && level >= 0 &&
                       level <= QualityAdaptation::kLowestQuality;
  if (!isRight) return AV_ER_BAD_ARGUMENT;
  adaptation_.SetQualityLevel(level);
  return 0;
}

}  // namespace uidl
