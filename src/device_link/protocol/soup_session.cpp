#include "device_link/protocol/soup_session.h"

#include <utility>

#include "base/bytes.h"
#include "base/log.h"

namespace device_link {

using std::chrono::seconds;

int SoupSession::ConnectThrough(std::shared_ptr<Transfer> transfer, const std::string& ip,
                                uint16_t port, const std::string& id) {
  std::shared_ptr<Transfer> previous = transfer;
  {
    const std::lock_guard lock(mutex_);
    if (isClosed_) return -1;
    transfer_.swap(previous);
    isDisconnected_ = false;
  }
  return transfer->Connect(ip, port, id);
}

void SoupSession::CloseOnNetworkChange() {
  const std::lock_guard lock(mutex_);
  if (isClosed_ || networkListener_) return;
  networkListener_ = NetworkChangeListener::Create([this] { DropConnection(); });
}

void SoupSession::DropConnection() {
  if (const auto transfer = CurrentTransfer()) transfer->Close();
  OnDisconnect();
}

void SoupSession::SetYoraId(const std::string& id) {
  const std::lock_guard lock(mutex_);
  yoraId_ = id;
}

void SoupSession::Close() {
  std::shared_ptr<NetworkChangeListener> networkListener;
  {
    const std::lock_guard lock(mutex_);
    isClosed_ = true;
    isDisconnected_ = true;
    networkListener = networkListener_;
  }
  if (networkListener) networkListener->Close();
  answered_.notify_all();
  if (const auto transfer = CurrentTransfer()) transfer->Close();
}

void SoupSession::OnDisconnect() {
  {
    const std::lock_guard lock(mutex_);
    if (std::exchange(isDisconnected_, true)) return;
  }
  answered_.notify_all();
  sink_.OnClose(this);
}

std::shared_ptr<Transfer> SoupSession::CurrentTransfer() {
  const std::lock_guard lock(mutex_);
  return transfer_;
}

int SoupSession::Send(const std::string& message) {
  return SendData(base::AsBytes(message));
}

int SoupSession::SendData(std::span<const uint8_t> data) {
  const auto transfer = CurrentTransfer();
  return transfer && data.data() ? transfer->SendData(data) : -1;
}

// Sends a message and waits for the answer. Returns nullopt if no answer arrives in time or if the
// connection ends.
template <class Answer>
std::optional<Answer> SoupSession::SendRequest(const std::string& message,
                                               PendingRequest<Answer>& request, seconds timeout,
                                               long ticket) {
  const std::lock_guard requestLock(request.requestMutex);
  {
    const std::lock_guard lock(mutex_);
    request.answer.reset();
    request.ticket = ticket;
  }
  if (Send(message) != 0) return std::nullopt;
  std::unique_lock lock(mutex_);
  answered_.wait_for(lock, timeout, [&] { return request.answer || isDisconnected_; });
  return request.answer;
}

template <class Answer>
void SoupSession::SetAnswer(PendingRequest<Answer>& request, const Answer& answer) {
  {
    const std::lock_guard lock(mutex_);
    request.answer = answer;
  }
  answered_.notify_all();
}

LoginResult SoupSession::CheckUser(const std::string& user, const std::string& password) {
  std::unique_lock lock(mutex_);
  const std::string message = SOUP::MakeLoginMessage(user, password, yoraId_);
  lock.unlock();
  const auto error = SendRequest(message, loginRequest_, seconds(10));
  if (error) return *error == 0 ? LoginResult::kAccepted : LoginResult::kRefused;
  lock.lock();
  return isDisconnected_ ? LoginResult::kLost : LoginResult::kNoAnswer;
}

void SoupSession::OnLoginResult(int error) {
  SetAnswer(loginRequest_, error);
}

int SoupSession::getChannelCount() {
  return SendRequest(SOUP::MakeChannelCountRequest(), channelCountRequest_, seconds(5))
      .value_or(-1);
}

void SoupSession::OnChannelCount(int count) {
  SetAnswer(channelCountRequest_, count);
}

std::optional<_tagStreamDes> SoupSession::getStreamDes() {
  return SendRequest(SOUP::MakeStreamListRequest(), streamListRequest_, seconds(5));
}

void SoupSession::OnStreamDescription(const _tagStreamDes& description) {
  SetAnswer(streamListRequest_, description);
}

int SoupSession::OpenChannel(int channel, int stream, bool open) {
  {
    const std::lock_guard lock(mutex_);
    lastChannel_ = channel;
    lastStream_ = stream;
  }
  hasOpenStream_ = open;
  return Send(SOUP::MakeOpenOrCloseStreamMessage(channel, stream, open));
}

void SoupSession::OnStreamReqOpen(const char* description, int) {
  if (!description) return;
  std::unique_lock lock(mutex_);
  const int channel = lastChannel_;
  const int stream = lastStream_;
  lock.unlock();
  sink_.OnStreamReqOpen(channel, stream, description);
}

int SoupSession::PtzCtrl(int channel, REMOTE_PTZ_CMD command, bool start, int8_t speedOrPreset,
                         int8_t presetOption) {
  const std::string message =
      SOUP::MakePtzCommandMessage(channel, command, start, speedOrPreset, presetOption);
  return message.empty() ? 0 : Send(message);
}

int SoupSession::VconCreate(int vcon, const std::string& program) {
  return Send(SOUP::MakeVconCreateMessage(vcon, program));
}

// Splits long data into several messages, because devices accept only messages of up to one
// megabyte, or up to 664 KB over reliable UDP. Other threads can send messages in between.
int SoupSession::VconSend(int vcon, std::span<const uint8_t> data) {
  constexpr size_t kMaxChunkSize = 500'000;
  if (!data.data()) return -1;
  for (; data.size() > kMaxChunkSize; data = data.subspan(kMaxChunkSize)) {
    if (Send(SOUP::MakeVconDataMessage(vcon, data.first(kMaxChunkSize))) != 0) return -1;
  }
  return Send(SOUP::MakeVconDataMessage(vcon, data));
}

int SoupSession::VconDestroy(int vcon) {
  return Send(SOUP::MakeVconDestroyMessage(vcon));
}

void SoupSession::OnVconRecv(int vcon, std::span<const uint8_t> data) {
  sink_.OnVconRecv(vcon, data);
}

int SoupSession::VoP2PCall(int talkChannel) {
  {
    const std::lock_guard lock(mutex_);
    hasCallAnswer_ = false;
  }
  return SendRequest(SOUP::MakeVoiceCallMessage(talkChannel), callRequest_, seconds(10))
      .value_or(-1);
}

void SoupSession::OnVoiceCallAnswer(std::string_view status) {
  base::deviceLog(base::kLogDetail, "VoP2P Answered:%s....", std::string(status).c_str());
  {
    const std::lock_guard lock(mutex_);
    hasCallAnswer_ = true;
  }
  SetAnswer(callRequest_, status == "failed" ? -1 : status == "busy" ? -2 : 0);
}

int SoupSession::VoP2PHangup() {
  {
    const std::lock_guard lock(mutex_);
    if (!std::exchange(hasCallAnswer_, false)) return -1;
  }
  return Send(SOUP::MakeHangUpMessage());
}

int SoupSession::VoP2PTalkSend(const DeviceFrame& sound) {
  {
    const std::lock_guard lock(mutex_);
    if (!hasCallAnswer_ || !sound.data.data()) return -1;
  }
  return Send(SOUP::MakeVoiceDataMessage(sound));
}

void SoupSession::OnVoiceCallSound(const DeviceFrame& sound) {
  sink_.OnStream(sound);
}

int SoupSession::PullAlarmMsg(const char* type, int channel, long ticket) {
  const std::string message = SOUP::MakeAlarmPictureRequest(type, channel, ticket);
  return SendRequest(message, alarmRequest_, seconds(10), ticket).value_or(-1);
}

void SoupSession::OnAlarmRequestAnswer(long ticket, std::string_view status) {
  {
    const std::lock_guard lock(mutex_);
    if (ticket != alarmRequest_.ticket) return;
  }
  SetAnswer(alarmRequest_, status == "success" ? 0 : status == "failed" ? -2 : -1);
}

void SoupSession::OnAlarmMsgData(const P2PAlarmMsgData& message) {
  constexpr int kSmallImage = 2;
  constexpr int kLargeImage = 4;
  if (message.type >= kSmallImage && message.type <= kLargeImage) sink_.OnRecvAlarmMsgImg(message);
}

void SoupSession::ExchangeBandwidth() {
  if (const auto transfer = CurrentTransfer()) {
    transfer->TrySend(base::AsBytes(SOUP::MakeDataRateMessage(transfer->GetAvgFlowData())));
  }
}

void SoupSession::OnPack(std::span<const uint8_t> message) {
  if (const auto frame = SOUP::ReadMediaFrame(message)) {
    sink_.OnStream(*frame);
  } else {
    SOUP::DataProc(message, *this);
  }
  hangDetector_.RestartTimeout();
}

bool SoupSession::ShouldKeepWaitingForData() {
  if (!hasOpenStream_) hangDetector_.RestartTimeout();
  return hangDetector_.IsDeviceResponding([this] {
    if (const auto transfer = CurrentTransfer()) {
      transfer->TrySend(base::AsBytes(SOUP::MakeChannelCountRequest()));
    }
  });
}

}  // namespace device_link
