#include "uidl/media/av_server.h"

#include <algorithm>
#include <utility>

#include "base/bytes.h"
#include "canal.h"
#include "uidl/kit.h"

namespace uidl {
namespace {

constexpr uint16_t kSerialVersion = 4;
constexpr uint16_t kReliableSoundVersion = 5;
constexpr uint16_t kSoundInVideoVersion = 8;

}  // namespace

AvServer::AvServer(std::shared_ptr<Session> session, uint8_t channel, Options options)
    : AvChannel(std::move(session), channel, {}),
      options_(std::move(options)),
      resends_(options_.resends) {
  if (options_.check) session_->AwaitPassword();
}

// ---- log-in

int AvServer::WaitForClient(Clock::time_point deadline) {
  // If this side closes the session, there may be no notification. So check the status regularly.
  constexpr milliseconds kLook{100};
  const auto isOver = [this] { return isLoggedIn_ || isAborted_ || status() != 0; };
  Lock lock(mutex_);
  while (!isOver() && Clock::now() < deadline) {
    changed_.wait_until(lock, std::min<Clock::time_point>(deadline, Clock::now() + kLook), isOver);
  }
  if (isLoggedIn_) return 0;
  if (const int error = status(); error != 0) return error;
  return isAborted_ ? AV_ER_SERVER_ABORTED : AV_ER_TIMED_OUT;
}

void AvServer::AbortWait() {
  {
    const std::lock_guard lock(mutex_);
    isAborted_ = true;
  }
  changed_.notify_all();
}

int AvServer::abortedWith() const {
  const std::lock_guard lock(mutex_);
  return isAborted_ ? AV_ER_SERVER_ABORTED : 0;
}

bool AvServer::hasClient() const {
  const std::lock_guard lock(mutex_);
  return isLoggedIn_;
}

bool AvServer::resends() const {
  const std::lock_guard lock(mutex_);
  return resends_;
}

bool AvServer::hasNewClient() const {
  const std::lock_guard lock(mutex_);
  return clientVersion_ >= kReliableSoundVersion;
}

int AvServer::CheckClient() const {
  if (const int error = status(); error != 0) return error;
  return isLoggedIn_ ? 0 : AV_ER_PEER_NOT_LOGGED_IN;
}

AvChannel::News AvServer::Handle(const AvMessage& message, std::span<const uint8_t> datagram,
                                 Outbox& out) {
  if (message.group != kControl) return nullptr;
  if (message.type == AV_PKT_LOGIN) return HandleLogin(message);
  if (!isLoggedIn_) return nullptr;
  switch (message.type) {
    case AV_PKT_IOCTRL:
      return HandleIOCtrl(message, datagram, out);
    case AV_PKT_IOCTRL_ACK:
      HandleIOCtrlAnswer(message);
      return nullptr;
    case AV_PKT_INNER_IOCTRL: {
      if (message.length < sizeof(uint32_t)) return nullptr;
      out.push_back(WriteIOCtrlAnswer(datagram, AV_PKT_INNER_IOCTRL_ACK));
      const auto number = static_cast<uint8_t>(message.number);
      if (static_cast<int8_t>(number - lastInner_) <= 0) return nullptr;
      lastInner_ = number;
      return HandleInnerIOCtrl(message.Word(0), message);
    }
    case AV_PKT_VIDEO_RESEND_REQ:
      video_.OnRequest(message, Clock::now(), out);
      return nullptr;
    case AV_PKT_VIDEO_DONE:
      video_.OnDone(message, out);
      return nullptr;
    case AV_PKT_AUDIO_RESEND_REQ:
    case AV_PKT_AUDIO_RESEND_REQ2:
      sound_.OnRequest(message, out);
      return nullptr;
    case AV_PKT_AUDIO_DONE:
      sound_.OnDone(message, out);
      return nullptr;
    case AV_PKT_RESET_ACK:
      HandleResetAnswer(message);
      return nullptr;
    default:
      return nullptr;
  }
}

// Clients repeat the log-in request until they get an answer. The requests of newer clients have a
// serial number, so that a repeated request is answered without checking the password again.
AvChannel::News AvServer::HandleLogin(const AvMessage& message) {
  constexpr size_t kMostSerials = 16;
  const auto login = ReadLogin(message);
  if (!login) return nullptr;
  const bool hasSerial = login->version >= kSerialVersion;
  if (hasSerial) {
    const auto known = std::ranges::find(serials_, login->serial);
    if (known != serials_.end()) {
      if (login->serial != serials_.back()) return nullptr;  // a late request of an earlier client
      return [this, login] { Answer(*login, hasClient()); };
    }
  }
  const std::string names = login->account + '\0' + login->password;
  // If the password can't be checked now, wait for the client to repeat its request.
  if (options_.check && !session_->MayTryPassword(names)) return nullptr;
  if (hasSerial) {
    serials_.push_back(login->serial);
    if (serials_.size() > kMostSerials) serials_.pop_front();
  }
  return [this, login, names] {
    const auto ask = [&] { return options_.check(login->account, login->password); };
    const bool isRight = !options_.check || session_->CheckPassword(names, channel_, ask);
    LetIn(*login, isRight);
    Answer(*login, isRight);
    changed_.notify_all();
  };
}

void AvServer::LetIn(const AvLogin& login, bool isRight) {
  const std::lock_guard lock(mutex_);
  isLoggedIn_ = isRight;
  clientVersion_ = login.version;
  knowsResets_ = login.knowsResets;
  resends_ = options_.resends && login.wantsResending;
  video_.SetResending(resends_);
  if (login.version < kSerialVersion) return;
  // A new client starts with frame number 0 and message number 1, whatever was sent to an earlier
  // client.
  video_.Reset(0, 0);
  sound_.Reset(0, 0);
  reset_.End();
  lastInner_ = 0;
  ForgetReceived();
}

void AvServer::Answer(const AvLogin& login, bool isAccepted) {
  const AvLoginAnswer answer{.serial = login.serial,
                             .serviceType = options_.serviceType,
                             .result = isAccepted ? kAccepted : kBadAccount,
                             .resends = options_.resends && login.wantsResending};
  Send({WriteLoginAnswer(answer, login.version)});
}

AvChannel::News AvServer::HandleInnerIOCtrl(uint32_t type, const AvMessage& message) {
  constexpr uint16_t kLongestPause = 500;
  const auto data = message.payload.first(message.length).subspan(sizeof type);
  switch (type) {
    case kClientStatistics:
      client_.Take(data);
      return nullptr;
    case kSendDelay:
      if (data.size() < sizeof(uint16_t)) return nullptr;
      pause_ = milliseconds(std::min(base::ReadLittle16(data.data()), kLongestPause));
      return nullptr;
    case kCleanVideo:
      return CleanVideo(message);
    default:
      return nullptr;
  }
}

AvChannel::News AvServer::CleanVideo(const AvMessage& message) {
  constexpr uint16_t kEpochVersion = 4;
  constexpr uint16_t kLastUncertainVersion = 5;
  if (!resends_) return nullptr;
  const bool knowsEpochs = message.version >= kEpochVersion;
  const uint32_t epoch = knowsEpochs ? std::max(video_.epoch(), message.Word(4)) : video_.epoch();
  const bool isCertain = message.version > kLastUncertainVersion;
  video_.Reset(epoch, isCertain ? message.Word(8) : knowsEpochs ? video_.next() : 0);
  ++cleans_;
  return Tell(DIDIZ2_SERVER_RESET_DONE, 0);
}

AvChannel::News AvServer::Tell(int code, int value) const {
  if (!options_.onStatus) return nullptr;
  return [this, code, value] { options_.onStatus(code, value); };
}

// ---- frames

int AvServer::SendVideo(std::span<const uint8_t> data, std::span<const uint8_t> info) {
  Outbox out;
  News news;
  int result;
  {
    const std::lock_guard lock(mutex_);
    result = AddVideo(data, info, out, news);
  }
  const int error = SendWithPauses(std::move(out));
  if (news) news();
  return error != 0 ? error : result;
}

int AvServer::AddVideo(std::span<const uint8_t> data, std::span<const uint8_t> info, Outbox& out,
                       News& news) {
  if (const int error = CheckClient(); error != 0) return error;
  if (MustWait(kVideo)) return AV_ER_CLEAN_PENDING;
  if (const int error = video_.Add(data, info, Clock::now(), out); error != 0) return error;
  // End a second of the statistics only after a frame was accepted. The quality is adapted at the
  // end of each second, which refused frames would skip.
  const uint32_t clock = AvClock();
  const bool isNextSecond = server_.IsOver(clock);
  if (isNextSecond) {
    server_.now().end = clock;
    server_.now().resend_buffer_bytes = static_cast<uint32_t>(video_.bytes());
    server_.BeginNext(clock);
  }
  server_.now().video_bytes += data.size();
  ++server_.now().video_frames;
  return isNextSecond && resends_ && adaptation_.isOn() ? Adapt(news) : 0;
}

int AvServer::Adapt(News& news) {
  const int before = adaptation_.level();
  const bool mustClean =
      adaptation_.OnSecond(server_.records(), video_.bytes(), video_.limit(), AvClock());
  const int level = adaptation_.level();
  if (mustClean || level != before) news = Tell(DIDIZ2_SERVER_QUALITY, level);
  return mustClean ? AV_ER_DASA_CLEAN : level;
}

int AvServer::SendSound(std::span<const uint8_t> data, std::span<const uint8_t> info) {
  if (data.size() + info.size() > kLargestSound) return AV_ER_TOO_BIG;
  if (HasSoundInVideo()) {
    std::string tagged;
    base::AppendLittle32(tagged, kSoundTag);
    base::AppendLittle32(tagged, static_cast<uint32_t>(info.size()));
    tagged.append(info.begin(), info.end());
    return SendVideo(data, base::AsBytes(tagged));
  }
  Outbox out;
  {
    const std::lock_guard lock(mutex_);
    if (const int error = CheckClient(); error != 0) return error;
    if (MustWait(kAudio)) return AV_ER_CLEAN_PENDING;
    if (const int error = sound_.Add(data, info, out); error != 0) return error;
  }
  return Send(out);
}

bool AvServer::HasSoundInVideo() const {
  const std::lock_guard lock(mutex_);
  return resends_ && clientVersion_ >= kSoundInVideoVersion;
}

int AvServer::MakeSoundReliable() {
  const std::lock_guard lock(mutex_);
  if (!isLoggedIn_) return AV_ER_PEER_NOT_LOGGED_IN;
  if (clientVersion_ < kReliableSoundVersion) return AV_ER_LITE_MODE;
  sound_.MakeReliable();
  return 0;
}

int AvServer::SendWithPauses(Outbox out) {
  Lock lock(mutex_);
  while (MayWait() && resends_ && pause_ != milliseconds(0)) {
    const size_t most = std::max<size_t>(pauseEvery_, 1);
    if (out.size() < most) break;
    const auto rest = out.begin() + static_cast<ptrdiff_t>(most);
    lock.unlock();
    const int error = Send({std::make_move_iterator(out.begin()), std::make_move_iterator(rest)});
    if (error != 0) return error;
    out.erase(out.begin(), rest);
    lock.lock();
    changed_.wait_for(lock, pause_, [this] { return status() != 0; });
  }
  lock.unlock();
  return Send(out);
}

void AvServer::SetPause(uint16_t datagrams, milliseconds pause) {
  const std::lock_guard lock(mutex_);
  pauseEvery_ = datagrams;
  pause_ = pause;
}

void AvServer::SetResendLimit(size_t bytes) {
  const std::lock_guard lock(mutex_);
  video_.SetLimit(bytes);
}

size_t AvServer::resendLimit() const {
  const std::lock_guard lock(mutex_);
  return video_.limit();
}

size_t AvServer::resendBytes() const {
  const std::lock_guard lock(mutex_);
  return video_.bytes();
}

size_t AvServer::resendFrames() const {
  const std::lock_guard lock(mutex_);
  return video_.frames();
}

void AvServer::CountSound(size_t bytes) {
  const std::lock_guard lock(mutex_);
  server_.now().audio_bytes += bytes;
  ++server_.now().audio_frames;
}

void AvServer::CountDropped(AvKind kind, size_t bytes) {
  const std::lock_guard lock(mutex_);
  (kind == kVideo ? server_.now().video_bytes_dropped : server_.now().audio_bytes_dropped) += bytes;
}

// ---- resets

int AvServer::Reset(AvKind kind, Clock::time_point deadline) {
  if (const int error = BeginReset(kind); error != 0) return error;
  Lock lock(mutex_);
  const int result = Await(lock, reset_, deadline);
  isResetLate_ = reset_.isOpen();
  return result;
}

int AvServer::BeginReset(AvKind kind) {
  const std::lock_guard lock(mutex_);
  if (!knowsResets_) return AV_ER_NOT_SUPPORTED;
  if (const int error = CheckClient(); error != 0) return error;
  if (reset_.isOpen() && !isResetLate_) return AV_ER_CLEAN_PENDING;
  if (reset_.isOpen() && kind != resetKind_) kind = kVideoAndAudio;
  const bool hasVideo = kind != kAudio;
  const bool hasSound = kind != kVideo;
  if (hasVideo) video_.Reset(video_.epoch() + 1, video_.next());
  if (hasSound) sound_.Reset(sound_.epoch() + 1, sound_.next());
  resetKind_ = kind;
  isResetLate_ = false;
  reset_ = {.message = WriteAvMessage({.type = AV_PKT_RESET}, {kind, hasVideo ? video_.epoch() : 0,
                                                               hasSound ? sound_.epoch() : 0}),
            .period = sendInterval()};
  SendIfDue(reset_, Clock::now());
  return 0;
}

void AvServer::HandleResetAnswer(const AvMessage& message) {
  const uint32_t kind = message.Word(0);
  const bool hasVideo = kind != kAudio;
  const bool hasSound = kind != kVideo;
  if (!reset_.isOpen() || kind != resetKind_ || message.length < 20) return;
  if (hasVideo && message.Word(4) != video_.epoch()) return;
  if (hasSound && message.Word(8) != sound_.epoch()) return;
  if (hasVideo) video_.Reset(video_.epoch(), message.Word(12));
  if (hasSound) sound_.Reset(sound_.epoch(), message.Word(16));
  reset_.End();
}

bool AvServer::IsResetting() const {
  const std::lock_guard lock(mutex_);
  return reset_.isOpen();
}

void AvServer::GiveUpReset() {
  const std::lock_guard lock(mutex_);
  isResetLate_ = true;
}

bool AvServer::MustWait(AvKind kind) {
  const bool concerns = resetKind_ == kind || resetKind_ == kVideoAndAudio;
  if (!reset_.isOpen() || !concerns) return false;
  SendIfDue(reset_, Clock::now());
  return true;
}

void AvServer::RepeatRequests(Clock::time_point now) {
  AvChannel::RepeatRequests(now);
  SendIfDue(reset_, now);
}

// ---- adaptation

int AvServer::StartAdaptation(const Adaptation::Settings& settings) {
  const std::lock_guard lock(mutex_);
  if (!resends_ || !settings.AreValid()) return AV_ER_BAD_ARGUMENT;
  adaptation_.Start(settings);
  return 0;
}

int AvServer::StopAdaptation() {
  const std::lock_guard lock(mutex_);
  adaptation_ = {};
  return 0;
}

int AvServer::quality() const {
  const std::lock_guard lock(mutex_);
  return resends_ && adaptation_.isOn() ? adaptation_.level() : AV_ER_BAD_ARGUMENT;
}

int AvServer::SetQuality(int level) {
  const std::lock_guard lock(mutex_);
  const bool isRight =
      resends_ && adaptation_.isOn() && level >= 0 && level <= Adaptation::kLeastQuality;
  if (!isRight) return AV_ER_BAD_ARGUMENT;
  adaptation_.SetLevel(level);
  return 0;
}

}  // namespace uidl
