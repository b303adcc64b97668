#include "device_link/api/session.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/log.h"

using base::deviceLog;
using base::kLogDetail;
using base::kLogResult;
using device_link::DeviceFrame;
using device_link::LoginResult;
using device_link::Protocol;

namespace {

constexpr size_t kMaxVcons = 32;

// The application's callbacks take what they only read as if they could write it.
void* Data(std::span<const uint8_t> bytes) {
  return const_cast<uint8_t*>(bytes.data());
}

// What stands in front of the samples that the application gets:
//    0  u32  bytes / 320
//    4  u32  bytes
//    8  u64  microseconds
//   16  u32  seconds
//   20       codec's name, 5 bytes
//   28  u32  sample rate
//   32  u32  sample width
std::string SoundHead(const DeviceFrame& frame) {
  std::string head;
  const uint64_t microseconds = frame.timeMs * 1000;
  base::AppendLittle32(head, frame.data.size() / 320);
  base::AppendLittle32(head, frame.data.size());
  base::AppendLittle32(head, static_cast<uint32_t>(microseconds));
  base::AppendLittle32(head, static_cast<uint32_t>(microseconds >> 32));
  base::AppendLittle32(head, static_cast<uint32_t>(frame.timeMs / 1000));
  head += frame.codec.substr(0, 4);
  head.resize(28);
  base::AppendLittle32(head, frame.sampleRate);
  base::AppendLittle32(head, frame.sampleWidth);
  return head;
}

}  // namespace

P2PSession::P2PSession(const P2PCallBack& callbacks, const NewClient& newClient)
    : callbacks_(callbacks), client_(newClient(*this)) {}

P2PSession::~P2PSession() = default;

std::shared_ptr<Protocol> P2PSession::Connected() {
  return client_->Current();
}

int P2PSession::Connect(const std::string& id, const std::string& address, uint16_t port) {
  {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return !connecting_; });
    if (closing_) return -1;
    if (state_ == State::kConnected) return 0;
    connecting_ = true;
    login_.reset();
    vcons_.clear();
  }
  const int result = client_->Connect(address, id, port);
  const std::shared_ptr<Protocol> winner = Connected();
  deviceLog(kLogResult, "ke_p2p_connect3 return[%p]: [%s/%s:%u] Connect %s, holeRet:%d",
            static_cast<void*>(this), id.c_str(), address.c_str(), port,
            winner ? "success!" : "failed", -result);
  if (winner) {
    recordsOverVcon_ = winner->ProtoName() != std::string_view("websocket");
    if (callbacks_.OnConnect) callbacks_.OnConnect(handle(), winner->ProtoName());
  } else if (callbacks_.OnDisconnect) {
    callbacks_.OnDisconnect(handle(), kP2PConnectFailed);
  }

  bool isLost = false;
  {
    // A device that has left by now is reported here, a later loss by OnClose.
    const std::lock_guard lock(mutex_);
    connecting_ = false;
    isLost = winner && !closing_ && Connected() != winner;
    state_ = isLost ? State::kLost : winner ? State::kConnected : State::kIdle;
    changed_.notify_all();
  }
  if (isLost) ReportLoss();
  return winner && !isLost ? 0 : std::min(result, -1);
}

void P2PSession::OnClose(Protocol*) {
  {
    const std::lock_guard lock(mutex_);
    if (state_ != State::kConnected || closing_) return;
    state_ = State::kLost;
  }
  ReportLoss();
}

void P2PSession::ReportLoss() {
  TellReceiversOfTheEnd();
  if (callbacks_.OnDisconnect) callbacks_.OnDisconnect(handle(), kP2PClosedByPeer);
}

void P2PSession::Close() {
  {
    const std::lock_guard lock(mutex_);
    closing_ = true;
  }
  client_->Close();
  bool isLost = false;
  {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return !connecting_; });
    isLost = state_ == State::kLost;
  }
  TellReceiversOfTheEnd();
  if (!isLost && callbacks_.OnDisconnect) callbacks_.OnDisconnect(handle(), kP2PClosedHere);
}

int P2PSession::Login(const std::string& user, const std::string& password) {
  const auto protocol = Connected();
  if (!protocol) return -1;
  const LoginResult answer = protocol->CheckUser(user, password);
  const int result = answer == LoginResult::kAccepted ? 0 : answer == LoginResult::kRefused ? 2 : 1;
  {
    const std::lock_guard lock(mutex_);
    login_.reset();
    if (result == 0) login_ = {user, password};
  }
  if (callbacks_.OnLoginResult) callbacks_.OnLoginResult(handle(), result);
  return result;
}

std::optional<base::Login> P2PSession::login() {
  const std::lock_guard lock(mutex_);
  return login_;
}

int P2PSession::OpenChannel(int channel, int stream) {
  const auto protocol = Connected();
  if (!protocol || !login() || channel < 0 || stream < 0) return -1;
  {
    const std::lock_guard lock(mutex_);
    opened_ = {channel, stream};
  }
  {
    const std::lock_guard lock(frameDelivery_);
    streaming_ = true;  // the first frame may come before the answer
  }
  return protocol->OpenChannel(channel, stream, true);
}

int P2PSession::CloseChannel() {
  {
    const std::lock_guard lock(frameDelivery_);
    streaming_ = false;
  }
  std::optional<std::pair<int, int>> opened;
  {
    const std::lock_guard lock(mutex_);
    opened.swap(opened_);
  }
  const auto protocol = Connected();
  if (protocol && opened) protocol->OpenChannel(opened->first, opened->second, false);
  return 0;
}

int P2PSession::PtzCtrl(int channel, Protocol::REMOTE_PTZ_CMD command, bool start, int8_t param1,
                        int8_t param2) {
  const auto protocol = Connected();
  if (!protocol) return -1;
  protocol->PtzCtrl(channel, command, start, param1, param2);
  if (callbacks_.OnPtzResult) callbacks_.OnPtzResult(handle(), 0);
  return 0;
}

int P2PSession::SendData(std::span<const uint8_t> data) {
  const auto protocol = Connected();
  if (!protocol) return -1;
  {
    const std::lock_guard lock(frameDelivery_);
    streaming_ = true;
  }
  return protocol->SendData(data);
}

void P2PSession::OnStream(const DeviceFrame& frame) {
  const std::lock_guard lock(frameDelivery_);
  if (!streaming_) return;
  void* data = Data(frame.data);
  int length = static_cast<int>(frame.data.size());
  if (frame.type == device_link::kAudioFrame) {
    sound_ = SoundHead(frame);
    sound_.append(frame.data.begin(), frame.data.end());
    data = sound_.data();
    length = static_cast<int>(sound_.size());
  }
  const auto type = static_cast<unsigned short>(frame.type);
  if (callbacks_.OnRecvFrame) callbacks_.OnRecvFrame(handle(), 0, type, data, length);
  if (callbacks_.OnRecvFrameEx) {
    char* codec = frame.codec.empty() ? nullptr : const_cast<char*>(frame.codec.c_str());
    callbacks_.OnRecvFrameEx(handle(), type, data, length, frame.timeMs, frame.width, frame.height,
                             frame.sampleRate, frame.sampleWidth, frame.channels, codec);
  }
}

VCON_HANDLE* P2PSession::CreateVcon(const std::string& app, VconReceiver receiver) {
  const auto protocol = Connected();
  if (!protocol) return nullptr;
  {
    const std::lock_guard lock(mutex_);
    if (vcons_.size() + vconsBeingMade_ >= kMaxVcons) {
      deviceLog(kLogResult, "P2P AllocVcon err:full max=%zu", kMaxVcons);
      return nullptr;
    }
    ++vconsBeingMade_;
  }
  const int id = protocol->VconCreate(app);
  const auto vcon = std::make_shared<Vcon>();
  vcon->handle = {id, this};
  vcon->receiver = std::move(receiver);

  const std::lock_guard lock(mutex_);
  --vconsBeingMade_;
  changed_.notify_all();
  if (id < 0) return nullptr;
  vcons_.push_back(vcon);
  return &vcon->handle;
}

int P2PSession::SendVcon(const VCON_HANDLE* handle, std::span<const uint8_t> data) {
  const auto vcon = FindVcon(handle);
  const auto protocol = Connected();
  return vcon && protocol ? protocol->VconSend(vcon->handle.id, data) : -1;
}

int P2PSession::DestroyVcon(const VCON_HANDLE* handle) {
  const auto vcon = FindVcon(handle);
  if (!vcon) return -1;
  {
    const std::lock_guard lock(mutex_);
    std::erase(vcons_, vcon);
  }
  {
    const std::lock_guard delivery(vcon->delivery);
    vcon->open = false;
  }
  const auto protocol = Connected();
  return protocol ? protocol->VconDestroy(vcon->handle.id) : -1;
}

std::shared_ptr<P2PSession::Vcon> P2PSession::FindVcon(const VCON_HANDLE* handle) {
  const std::lock_guard lock(mutex_);
  const auto found =
      std::ranges::find_if(vcons_, [&](const auto& one) { return &one->handle == handle; });
  return found == vcons_.end() ? nullptr : *found;
}

void P2PSession::OnVconRecv(int id, std::span<const uint8_t> data) {
  std::shared_ptr<Vcon> vcon;
  {
    // An application on the device may speak first, before its channel's id is known here.
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] {
      const auto found =
          std::ranges::find_if(vcons_, [&](const auto& one) { return one->handle.id == id; });
      if (found != vcons_.end()) vcon = *found;
      return vcon || vconsBeingMade_ == 0;
    });
  }
  if (!vcon) return;
  const std::lock_guard delivery(vcon->delivery);
  if (!vcon->open) return;
  const int length = static_cast<int>(data.size());
  if (vcon->receiver) {
    vcon->receiver(data);
  } else if (data.empty()) {
    deviceLog(kLogDetail, "vcon[%d] closed by the device", id);
  } else if (!vconCallbackEnabled_) {
    deviceLog(kLogDetail, "not use onVconRecv");
  } else if (callbacks_.OnVconRecv) {
    callbacks_.OnVconRecv(handle(), Data(data), length);
  } else if (callbacks_.OnVconRecv2) {
    callbacks_.OnVconRecv2(&vcon->handle, Data(data), length);
  }
}

void P2PSession::TellReceiversOfTheEnd() {
  std::vector<std::shared_ptr<Vcon>> vcons;
  {
    const std::lock_guard lock(mutex_);
    vcons = vcons_;
  }
  for (const auto& vcon : vcons) {
    const std::lock_guard delivery(vcon->delivery);
    if (vcon->open && vcon->receiver) vcon->receiver({});
  }
  OnFetchRecLists({}, -1);
}

void P2PSession::SetRecordListReceiver(RecordListReceiver receiver) {
  const std::lock_guard lock(recordDelivery_);
  recordListReceiver_ = std::move(receiver);
}

void P2PSession::SetReplayReceiver(ReplayReceiver receiver) {
  const std::lock_guard lock(recordDelivery_);
  replayReceiver_ = std::move(receiver);
}

void P2PSession::OnFetchRecLists(std::string_view list, int total) {
  const std::lock_guard lock(recordDelivery_);
  if (recordListReceiver_) recordListReceiver_(list, total);
}

void P2PSession::OnReplayData(const DeviceFrame& frame) {
  const std::lock_guard lock(recordDelivery_);
  if (replayReceiver_) replayReceiver_(frame);
}

void P2PSession::OnStreamReqOpen(int channel, int stream, const char* description) {
  if (callbacks_.OnOpenChannel) {
    callbacks_.OnOpenChannel(handle(), channel, stream, description);
  }
}

void P2PSession::OnRecvAlarmMsgImg(const P2PAlarmMsgData& message) {
  P2PAlarmMsgData copy = message;
  if (callbacks_.OnRecvAlarmMsg) callbacks_.OnRecvAlarmMsg(handle(), &copy);
}
