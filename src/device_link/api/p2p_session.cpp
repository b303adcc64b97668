#include "device_link/api/p2p_session.h"

#include <algorithm>
#include <deque>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/log.h"
#include "base/never_destroyed_singleton.h"
#include "base/thread.h"

using base::deviceLog;
using base::kLogDetail;
using base::kLogResult;
using device_link::DeviceFrame;
using device_link::LoginResult;
using device_link::Protocol;

namespace {

constexpr int kMaxVcons = 32;
constexpr std::chrono::seconds kLossReportTimeout{3};

const char* AlarmTypeName(int type) {
  using device_link::kAlarmTypes;
  return type >= 0 && type < static_cast<int>(std::size(kAlarmTypes)) ? kAlarmTypes[type] : "alarm";
}

// Returns the header that precedes the sound data in the application's callback:
//
//    0  u32  size of the sound data in bytes, divided by 320
//    4  u32  size of the sound data in bytes
//    8  u64  time in microseconds
//   16  u32  time in seconds
//   20       name of the codec, 5 bytes
//   28  u32  sample rate
//   32  u32  sample width
std::string MakeSoundHeader(const DeviceFrame& frame) {
  std::string head;
  const uint64_t microseconds = frame.timeMs * 1000;
  base::AppendLittleEndian32(head, frame.data.size() / 320);
  base::AppendLittleEndian32(head, frame.data.size());
  base::AppendLittleEndian32(head, static_cast<uint32_t>(microseconds));
  base::AppendLittleEndian32(head, static_cast<uint32_t>(microseconds >> 32));
  base::AppendLittleEndian32(head, static_cast<uint32_t>(frame.timeMs / 1000));
  head += frame.codec.substr(0, 4);
  head.resize(28);
  base::AppendLittleEndian32(head, frame.sampleRate);
  base::AppendLittleEndian32(head, frame.sampleWidth);
  return head;
}

}  // namespace

unsigned long MakeUniqueHandle() {
  static std::atomic<unsigned long> last = 0;
  return ++last;
}

VCON_HANDLE& MakeVconHandle() {
  struct Handles {
    std::mutex mutex;
    std::deque<VCON_HANDLE> all;  // guarded by mutex
  };
  auto& handles = base::NeverDestroyedSingleton<Handles>();
  const std::lock_guard lock(handles.mutex);
  return handles.all.emplace_back();
}

// Creates a session that is deleted on a background thread. The destructor closes the client, which
// can take a long time and must not delay the thread that releases the last pointer.
std::shared_ptr<P2PSession> P2PSession::Create(SessionEvents& events,
                                               const ClientFactory& createClient) {
  return {new P2PSession(events, createClient),
          [](P2PSession* session) { base::RunInBackground([session] { delete session; }); }};
}

int P2PSession::Connect(const std::string& id, const std::string& address, uint16_t port,
                        const char* methodNameForOnConnect) {
  if (eventsGate_.IsCurrentThreadInCallback()) {
    deviceLog(kLogResult,
              "ke_p2p_connect3 return[%#lx]: ERR: called from the connection's callback", handle_);
    return -1;
  }
  std::shared_ptr<Protocol> winner;
  {
    std::unique_lock lock(mutex_);
    // Wait until the loss of the previous connection is reported. The wait is limited, because the
    // callback that reports the loss may itself be waiting for this call.
    const bool isLossReported = stateChanged_.wait_for(lock, kLossReportTimeout, [&] {
      return isClosing_ ||
             (!isReportingLoss_ && (state_ != State::kConnected || GetConnectedProtocol()));
    });
    if (!isLossReported && state_ == State::kConnected) state_ = State::kIdle;
    stateChanged_.wait(lock, [&] { return !isConnecting_ || isClosing_; });
    if (isClosing_) return -1;
    if (state_ == State::kConnected) winner = GetConnectedProtocol();
    isConnecting_ = true;
    isLoggedIn_ = false;
    // Another device must not receive the password.
    const std::tuple target(id, address, port);
    if (!winner && target != target_) {
      target_ = target;
      lastLogin_ = {};
    }
  }
  int result = 0;
  if (!winner) {
    result = client_->Connect(address, id, port);
    winner = client_->GetConnectedProtocol();
  }
  deviceLog(kLogResult, "ke_p2p_connect3 return[%#lx]: [%s/%s:%u] Connect %s, holeRet:%d", handle_,
            id.c_str(), address.c_str(), port, winner ? "success!" : "failed", -result);
  if (winner) recordsOverVcon_ = winner->ProtoName() != std::string_view("websocket");
  eventsGate_.RunIfOpen([&] {
    if (winner) {
      events_.OnConnect(*this,
                        methodNameForOnConnect ? methodNameForOnConnect : winner->ProtoName());
    } else {
      events_.OnDisconnect(*this, kP2PConnectFailed);
    }
  });

  bool isLost = false;
  {
    // If the device has disconnected in the meantime, OnClose hasn't reported this. The code below
    // does.
    const std::lock_guard lock(mutex_);
    isConnecting_ = false;
    stateChanged_.notify_all();
    if (isClosing_) return -1;
    isLost = winner && GetConnectedProtocol() != winner;
    state_ = winner ? State::kConnected : State::kIdle;
  }
  if (isLost) ReportLostConnection();
  return winner && !isLost ? 0 : std::min(result, -1);
}

bool P2PSession::HasLostConnection() {
  const std::lock_guard lock(mutex_);
  return state_ == State::kLost && !isConnecting_;
}

void P2PSession::OnClose(Protocol*) {
  eventsGate_.RunIfOpen([&] { NotifyReceiversOfDisconnect(); });
  ReportLostConnection();
}

// Notifies the application that the connection was lost. Does this only once for each connection,
// and not at all if the application has already connected again.
void P2PSession::ReportLostConnection() {
  PostCallback({}, [this](auto) {
    {
      const std::lock_guard lock(mutex_);
      if (state_ != State::kConnected || isConnecting_ || GetConnectedProtocol()) return;
      state_ = State::kLost;
      isReportingLoss_ = true;
    }
    events_.OnDisconnect(*this, kP2PClosedByPeer);
    const std::lock_guard lock(mutex_);
    isReportingLoss_ = false;
    stateChanged_.notify_all();
  });
}

void P2PSession::PostCallback(std::span<const uint8_t> data, Callback callback) {
  callbackThread_.Post(data, [this, callback = std::move(callback)](auto copy) {
    eventsGate_.RunIfOpen([&] {
      // Keep the session in memory until the callback has returned, even if the callback closes the
      // session. Otherwise, ke_p2p_exit couldn't find the session and wait for the callback.
      const auto self = weak_from_this().lock();
      callback(copy);
    });
  });
}

void P2PSession::Close(const std::vector<std::shared_ptr<P2PSession>>& sessions) {
  std::vector<std::shared_ptr<P2PSession>> open;
  for (const auto& session : sessions) {
    const std::lock_guard lock(session->mutex_);
    if (!std::exchange(session->isClosing_, true)) open.push_back(session);
    session->stateChanged_.notify_all();
  }
  // Close the clients on background threads, because this can take a long time and must not delay
  // the caller.
  base::RunInBackground([open] {
    for (const auto& session : open) session->client_->BeginClose();
    for (const auto& session : open) {
      base::RunInBackground([session] {
        session->NotifyReceiversOfDisconnect();
        session->client_->Close();
      });
    }
  });
  for (const auto& session : sessions) session->eventsGate_.CloseAndWaitForCallbacks();
  for (const auto& session : open) {
    std::unique_lock lock(session->mutex_);
    const bool isLost = session->state_ == State::kLost;
    lock.unlock();
    if (!isLost) session->events_.OnDisconnect(*session, kP2PClosedHere);
  }
}

int P2PSession::Login(const std::string& user, const std::string& password) {
  const auto protocol = GetProtocolForBlockingRequest();
  if (!protocol) return -1;
  const LoginResult answer = protocol->CheckUser(user, password);
  const int result = answer == LoginResult::kAccepted  ? kP2PLoginAccepted
                     : answer == LoginResult::kRefused ? kP2PLoginRefused
                                                       : kP2PLoginTimeout;
  {
    const std::lock_guard lock(mutex_);
    isLoggedIn_ = result == kP2PLoginAccepted;
    if (isLoggedIn_) lastLogin_ = {user, password};
  }
  eventsGate_.RunIfOpen([&] { events_.OnLoginResult(*this, result); });
  return answer == LoginResult::kLost ? kDisconnectedDuringLogin : result;
}

int P2PSession::ConnectWithToken(const std::string& id, const std::string& address, uint16_t port,
                                 const std::string& token) {
  constexpr int kConnectFailed = -2;
  const auto login = base::VerifyDecode(token);
  if (!login) {
    deviceLog(kLogResult, "DevivOdevu Connect failed:parse verify string error");
    return kP2PLoginRefused;
  }
  if (Connect(id, address, port) != 0) return kConnectFailed;
  int result = Login(login->user, login->password);
  if (result == kP2PLoginTimeout) {
    deviceLog(kLogResult, "DevivOdevu:Login again!!!");
    result = Login(login->user, login->password);
  }
  return result < 0 ? kConnectFailed : result;
}

bool P2PSession::IsLoggedIn() {
  const std::lock_guard lock(mutex_);
  return isLoggedIn_;
}

base::Login P2PSession::lastLogin() {
  const std::lock_guard lock(mutex_);
  return lastLogin_;
}

int P2PSession::OpenChannel(int channel, int stream) {
  const auto protocol = GetProtocolForBlockingRequest();
  if (!protocol || !IsLoggedIn() || channel < 0 || stream < 0) return -1;
  {
    const std::lock_guard lock(mutex_);
    openStream_ = {channel, stream};
  }
  frameGate_.Open();  // the first frame may arrive before the device's answer
  return protocol->OpenChannel(channel, stream, true);
}

int P2PSession::CloseChannel() {
  frameGate_.CloseAndWaitForCallbacks();
  std::optional<std::pair<int, int>> opened;
  {
    const std::lock_guard lock(mutex_);
    opened.swap(openStream_);
  }
  const auto protocol = GetProtocolForBlockingRequest();
  if (!protocol || !opened) return 0;
  if (protocol->OpenChannel(opened->first, opened->second, false) == 0) return 0;
  const std::lock_guard lock(mutex_);
  // Closing has failed. Remember the stream, so that the application can try again.
  if (!openStream_) openStream_ = opened;
  return 0;
}

int P2PSession::PtzCtrl(int channel, Protocol::REMOTE_PTZ_CMD command, bool start,
                        int8_t speedOrPreset, int8_t presetOption) {
  const auto protocol = GetProtocolForBlockingRequest();
  if (!protocol) return -1;
  protocol->PtzCtrl(channel, command, start, speedOrPreset, presetOption);
  eventsGate_.RunIfOpen([&] { events_.OnPtzResult(*this, 0); });
  return 0;
}

int P2PSession::PullAlarmMsg(int type, int channel, long ticket) {
  const auto protocol = GetProtocolForBlockingRequest();
  return protocol ? protocol->PullAlarmMsg(AlarmTypeName(type), channel, ticket) : -1;
}

int P2PSession::SendData(std::span<const uint8_t> data) {
  const auto protocol = GetProtocolForBlockingRequest();
  if (!protocol) return -1;
  frameGate_.Open();
  return protocol->SendData(data);
}

void P2PSession::OnStream(const DeviceFrame& frame) {
  auto deliverFrame = [this, frameCopy = frame](std::span<const uint8_t> data) mutable {
    frameCopy.data = data;
    frameGate_.RunIfOpen([&] { events_.OnFrame(*this, frameCopy); });
  };
  const bool isSound = frame.type == device_link::kSound;
  const std::string sound = isSound ? MakeSoundHeader(frame).append(base::AsText(frame.data)) : "";
  const std::span<const uint8_t> data = isSound ? base::AsBytes(sound) : frame.data;
  bool isDelivered = false;
  eventsGate_.RunIfOpen([&] {  // after Close, events_ may not exist any more
    isDelivered = events_.HandlesFramesWithoutBlocking();
    if (isDelivered) deliverFrame(data);
  });
  if (!isDelivered) PostCallback(data, deliverFrame);
}

// Slow callbacks of the application can't delay the answer if the vcon has its own connection and
// its own receiver. In this case, the callback thread doesn't need a longer queue.
std::shared_ptr<Protocol> P2PSession::GetProtocolForVconRequest(bool vconHasReceiver) {
  auto protocol = GetConnectedProtocol();
  const bool isIndependent =
      vconHasReceiver && protocol && protocol->UsesSeparateConnectionForEachVcon();
  return isIndependent ? protocol : GetProtocolForBlockingRequest();
}

VCON_HANDLE* P2PSession::CreateVcon(const std::string& program, VconReceiver receiver) {
  const auto protocol = GetProtocolForVconRequest(receiver != nullptr);
  if (!protocol) return nullptr;
  const auto vcon = std::make_shared<Vcon>();
  vcon->receiver = std::move(receiver);
  {
    const std::lock_guard lock(mutex_);
    if (std::ranges::count_if(vcons_, [](const auto& one) { return one->isOpen.load(); }) >=
        kMaxVcons) {
      deviceLog(kLogResult, "P2P AllocVcon err:full max=%d", kMaxVcons);
      return nullptr;
    }
    int id = base::RandomNumber();
    while (FindVcon(id)) id = base::RandomNumber();
    vcon->handle = {id, reinterpret_cast<P2PSession*>(handle_)};
    // Add the vcon before VconCreate is called, because data may arrive before VconCreate returns.
    vcons_.push_back(vcon);
  }
  if (protocol->VconCreate(vcon->handle.id, program) == 0) return &vcon->handle;
  {
    const std::lock_guard lock(mutex_);
    std::erase(vcons_, vcon);
  }
  // Wait until a running receiver has returned. Without a receiver, don't wait: this function may
  // have been called by the callback that gets the vcon's data.
  if (vcon->receiver) vcon->deliveryGate.CloseAndWaitForCallbacks();
  return nullptr;
}

int P2PSession::SendOverVcon(const VCON_HANDLE* handle, std::span<const uint8_t> data) {
  const auto vcon = FindVcon(handle);
  if (!vcon || !vcon->isOpen) return -1;
  const auto protocol = GetProtocolForVconRequest(vcon->receiver != nullptr);
  return protocol ? protocol->VconSend(vcon->handle.id, data) : -1;
}

int P2PSession::DestroyVcon(const VCON_HANDLE* handle) {
  const auto vcon = FindVcon(handle);
  if (!vcon) return -1;
  {
    const std::lock_guard lock(mutex_);
    std::erase(vcons_, vcon);
  }
  vcon->deliveryGate.CloseAndWaitForCallbacks();
  if (!vcon->isOpen.exchange(false)) return -1;
  const auto protocol = GetProtocolForVconRequest(vcon->receiver != nullptr);
  return protocol ? protocol->VconDestroy(vcon->handle.id) : -1;
}

std::shared_ptr<P2PSession::Vcon> P2PSession::FindVcon(const VCON_HANDLE* handle) {
  const std::lock_guard lock(mutex_);
  const auto found =
      std::ranges::find_if(vcons_, [&](const auto& one) { return &one->handle == handle; });
  return found == vcons_.end() ? nullptr : *found;
}

std::shared_ptr<P2PSession::Vcon> P2PSession::FindVcon(int id) {
  const auto found =
      std::ranges::find_if(vcons_, [&](const auto& one) { return one->handle.id == id; });
  return found == vcons_.end() ? nullptr : *found;
}

void P2PSession::OnVconRecv(int id, std::span<const uint8_t> data) {
  std::unique_lock lock(mutex_);
  const std::shared_ptr<Vcon> vcon = FindVcon(id);
  lock.unlock();
  if (!vcon || !vcon->isOpen) return;
  if (vcon->receiver) {
    eventsGate_.RunIfOpen([&] {
      const std::lock_guard turn(vcon->receiverMutex);
      vcon->deliveryGate.RunIfOpen([&] {
        if (vcon->isOpen) vcon->receiver(data);
      });
    });
  } else if (data.empty()) {
    deviceLog(kLogDetail, "vcon[%d] closed by the device", id);
    PostCallback({}, [this, vcon](auto) {
      vcon->deliveryGate.RunIfOpen([&] { events_.OnVconClosed(vcon->handle); });
    });
  } else if (!vconCallbackEnabled_) {
    deviceLog(kLogDetail, "not use onVconRecv");
  } else {
    PostCallback(data, [this, vcon](auto copy) {
      vcon->deliveryGate.RunIfOpen([&] { events_.OnVconRecv(vcon->handle, copy); });
    });
  }
}

void P2PSession::NotifyReceiversOfDisconnect() {
  std::vector<std::shared_ptr<Vcon>> vcons;
  {
    const std::lock_guard lock(mutex_);
    vcons = vcons_;
  }
  for (const auto& vcon : vcons) {
    const std::lock_guard turn(vcon->receiverMutex);
    vcon->deliveryGate.RunIfOpen([&] {
      if (vcon->isOpen.exchange(false) && vcon->receiver) vcon->receiver({});
    });
  }
  const std::lock_guard lock(recordListMutex_);
  if (recordListReceiver_) recordListReceiver_({}, -1);
}

void P2PSession::SetRecordListReceiver(RecordListReceiver receiver) {
  const std::lock_guard lock(recordListMutex_);
  recordListReceiver_ = std::move(receiver);
}

void P2PSession::SetReplayReceiver(ReplayReceiver receiver) {
  const std::lock_guard lock(mutex_);
  replayReceiver_.swap(receiver);  // the previous receiver is destroyed after mutex_ is unlocked
}

void P2PSession::OnFetchRecLists(std::string_view list, int total) {
  eventsGate_.RunIfOpen([&] {
    const std::lock_guard lock(recordListMutex_);
    if (recordListReceiver_) recordListReceiver_(list, total);
  });
}

void P2PSession::OnReplayData(const DeviceFrame& frame) {
  std::unique_lock lock(mutex_);
  // Call a copy of the receiver, because the receiver may replace replayReceiver_ while it runs.
  const auto receiver = replayReceiver_;
  lock.unlock();
  if (receiver) eventsGate_.RunIfOpen([&] { receiver(frame); });
}

void P2PSession::OnStreamReqOpen(int channel, int stream, const char* description) {
  PostCallback({}, [=, this, text = std::string(description)](auto) {
    events_.OnOpenChannel(*this, channel, stream, text.c_str());
  });
}

void P2PSession::OnRecvAlarmMsgImg(const P2PAlarmMsgData& message) {
  PostCallback(base::AsBytes(message.data, message.cur_length),
               [this, messageCopy = message](auto data) mutable {
                 if (messageCopy.data) messageCopy.data = data.data();
                 events_.OnRecvAlarmMsg(*this, messageCopy);
               });
}
