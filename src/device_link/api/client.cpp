// Implements device_client.h. Connecting and closing take time, so they run on background threads,
// which report the result to the application's sink.
#include <algorithm>
#include <cstring>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/gate.h"
#include "base/text_format.h"
#include "base/thread.h"
#include "device_client.h"
#include "device_link/api/callback_thread.h"
#include "device_link/client/client.h"

namespace {

using device_link::DeviceFrame;
using device_link::LoginResult;
using device_link::Protocol;

constexpr size_t kMaxTextLength = 63;

std::string TruncatedText(const char* text) {
  return base::TextOrEmpty(text).substr(0, kMaxTextLength);
}

// Removes "const", because IClientSink passes text as char* although sinks only read it.
char* MutableText(const std::string& text) {
  return const_cast<char*>(text.c_str());
}

Protocol::REMOTE_PTZ_CMD ToProtocolCommand(IClient::REMOTE_PTZ_CMD command) {
  if (command == IClient::PTZ_PRESET_GO) return Protocol::kPresetGo;
  if (command == IClient::PTZ_PRESET_CLEAR) return Protocol::kPresetClear;
  const int number = command;
  return number >= 0 && number <= Protocol::kPresetSet
             ? static_cast<Protocol::REMOTE_PTZ_CMD>(number)
             : Protocol::kNone;
}

device_link::RecordRange MakeRange(const char* channels, int count, long start, long end,
                                   int type) {
  device_link::RecordRange range{
      .start = static_cast<int>(start), .end = static_cast<int>(end), .type = type};
  if (channels && count > 0) range.channels.assign(channels, channels + count);
  return range;
}

// Joins a thread that is about to end. If this is the calling thread, detaches it instead, because
// a thread can't join itself. This happens when the application's sink calls the client.
void JoinOrDetach(std::thread thread) {
  if (!thread.joinable()) return;
  thread.get_id() == std::this_thread::get_id() ? thread.detach() : thread.join();
}

class Client final : public IClient, private device_link::ClientSink {
 public:
  ~Client() override;

  int Connect(char* host, char* devid, unsigned int port) override;
  int Disconnect() override { return Client::Close(); }
  int Close() override;
  int Connect2(char*, const char*, unsigned int, unsigned int, int, int) override { return -1; }
  int GetConnectStatus() override;
  int CheckUser(char* user, char* password) override;
  int OpenChannel(int channel, int stream) override;
  void CloseChannel() override;
  void setSink(IClientSink* sink) override;
  void ptzCtrl(int channel, REMOTE_PTZ_CMD command, bool start, char param1, char param2) override;
  int getChannelCount() override;
  int startMotionDetection() override;
  int stopMotionDetection() override;
  int getStreamDes(IClient::_tagStreamDes& description) override;
  int VconCreate(const char* application) override;
  int VconSend(int vcon, const void* data, unsigned long length) override;
  int VconDestroy(int vcon) override;
  const char* ProtoName() override;
  const char* ConnectStepStr(const char* method) override;
  bool UsedWebsocket() override { return Client::ProtoName() == std::string_view("websocket"); }
  int VoP2PCall(int talkChannel) override;
  int VoP2PHangup() override;
  int VoP2PTalkSend(void* data, unsigned long length, unsigned long long timeMs, const char* codec,
                    int sampleRate, int sampleWidth, int channels, float compression) override;
  int PullAlarmMsg(const char* type, int channel, long ticket) override;
  int SendData(void* data, unsigned long length) override;
  int FetchRecLists(char* channels, int count, long start, long end, int type, int, int) override;
  void Replay(const char* command, char* channels, int count, int start, int end,
              int type) override;
  int SetTcptServer(const char* host, unsigned short port) override;
  int GetTcptServer(char* host, int size, unsigned short* port) override;

 private:
  enum State { kConnected, kConnecting, kDisconnected, kClosing };
  struct Receiver {
    IClientSink* const sink;
    base::Gate gate;  // closed when the application sets another sink
  };

  void RunConnect(const std::string& host, const std::string& id, uint16_t port);
  void RunClose();
  void ReportStatus(int status, int argument = 0);
  // Returns the protocol of the connected device, or null if the device isn't connected. Use it to
  // send a request and wait for the answer. While the caller keeps the pointer, slow callbacks of
  // the application don't delay the answer.
  std::shared_ptr<Protocol> GetProtocolForBlockingRequest() {
    return callbackThread_.GetDeviceForBlockingRequest(client_->GetConnectedProtocol());
  }
  // Calls a function with the protocol of the connected device and returns its result. Returns -1
  // if the device isn't connected.
  template <class Call>
  int CallProtocol(const Call& call) {
    const auto protocol = GetProtocolForBlockingRequest();
    return protocol ? call(*protocol) : -1;
  }
  // CallSink calls the application's sink on the calling thread, PostToSink on the callback thread.
  void CallSink(const std::function<void(IClientSink&)>& call);
  void PostToSink(std::span<const uint8_t> data,
                  std::function<void(IClientSink&, void* data)> call);

  void OnHolePunchFailed(device_link::_enStatusEventCode why) override { ReportStatus(why); }
  void OnClose(Protocol*) override;
  void OnStream(const DeviceFrame& frame) override;
  void OnVconRecv(int vcon, std::span<const uint8_t> data) override;
  void OnStreamReqOpen(int channel, int stream, const char* description) override;
  void OnRecvAlarmMsgImg(const P2PAlarmMsgData& message) override;
  void OnFetchRecLists(std::string_view list, int total) override;
  void OnReplayData(const DeviceFrame& frame) override;
  void OnMotionDetectionSignal(bool motion) override;
  void OnConnectRefuse() override;

  IClientSink emptySink_;

  std::mutex mutex_;
  // Guarded by mutex_:
  State state_ = kDisconnected;
  bool isConnectReported_ = false;     // the sink was notified that the device is connected
  bool isDisconnectReported_ = false;  // the sink was notified that the client is closed
  std::shared_ptr<Receiver> receiver_ = std::make_shared<Receiver>(&emptySink_);
  // Channel and stream of the live video, or -1 if there is none.
  int channel_ = -1;
  int stream_ = -1;
  std::string relayHost_;
  unsigned short relayPort_ = 0;
  std::thread connectThread_;
  std::thread closeThread_;

  device_link::CallbackThread callbackThread_;
  const std::unique_ptr<device_link::DeviceClient> client_ = device_link::CreateDeviceClient(*this);
};

Client::~Client() {
  // Join closeThread_ first, because it joins the other threads itself.
  JoinOrDetach(std::move(closeThread_));
  client_->Close();
  JoinOrDetach(std::move(connectThread_));
  callbackThread_.Close();  // must end before the members that callbacks use are destroyed
}

void Client::ReportStatus(int status, int argument) {
  CallSink([=](IClientSink& sink) { sink.OnConnectStatusChange(status, argument); });
}

// Calls the application's sink. If the application replaces the sink at this moment, calls the new
// one. The sink may destroy this client, so no member is used after the call.
void Client::CallSink(const std::function<void(IClientSink&)>& call) {
  for (bool isCalled = false; !isCalled;) {
    std::unique_lock lock(mutex_);
    if (isDisconnectReported_) return;
    const std::shared_ptr<Receiver> receiver = receiver_;
    lock.unlock();
    receiver->gate.RunIfOpen([&] {
      isCalled = true;
      call(*receiver->sink);
    });
  }
}

// Passes data from the device to the sink on the callback thread. Discards the data if the client
// disconnects before the callback thread has reached it.
void Client::PostToSink(std::span<const uint8_t> data,
                        std::function<void(IClientSink&, void*)> call) {
  callbackThread_.Post(data, [this, call = std::move(call)](auto copy) {
    if (GetConnectStatus() != kConnected) return;
    CallSink([&](IClientSink& sink) { call(sink, copy.data()); });
  });
}

void Client::setSink(IClientSink* sink) {
  auto receiver = std::make_shared<Receiver>(sink ? sink : &emptySink_);
  {
    const std::lock_guard lock(mutex_);
    receiver_.swap(receiver);
    isDisconnectReported_ = false;
  }
  receiver->gate.CloseAndWaitForCallbacks();
}

int Client::Connect(char* host, char* devid, unsigned int port) {
  std::thread finished;
  std::unique_lock lock(mutex_);
  const State state = state_;
  if (state == kDisconnected) {
    state_ = kConnecting;
    isConnectReported_ = false;
    finished.swap(connectThread_);
  }
  lock.unlock();
  switch (state) {
    case kConnecting:
      ReportStatus(STATUS_CONNECTING);
      return 0;
    case kConnected:
      ReportStatus(STATUS_CONNECT_SUCCESS, -1);
      return 0;
    case kClosing:
      ReportStatus(STATUS_CONNECT_FAILED, -1);
      return -1;
    case kDisconnected:
      break;
  }
  JoinOrDetach(std::move(finished));
  ReportStatus(STATUS_CONNECTING);
  lock.lock();
  const auto run = [=, this, host = TruncatedText(host), id = TruncatedText(devid)] {
    RunConnect(host, id, static_cast<uint16_t>(port));
  };
  // The thread already exists if the sink, which was called above, has closed the client and
  // connected it again.
  if (!connectThread_.joinable() && base::StartThread(connectThread_, "connect", run)) return 0;
  state_ = kDisconnected;
  lock.unlock();
  ReportStatus(STATUS_CONNECT_FAILED, -1);
  return -1;
}

void Client::RunConnect(const std::string& host, const std::string& id, uint16_t port) {
  client_->Connect(host, id, port);
  const auto winner = client_->GetConnectedProtocol();
  {
    const std::lock_guard lock(mutex_);
    if (state_ == kConnecting) state_ = winner ? kConnected : kDisconnected;
  }
  if (!winner) return ReportStatus(STATUS_CONNECT_FAILED);
  constexpr std::string_view kMethods[] = {"bubble", "hole", "turn", "stcp", "websocket"};
  static_assert(std::size(kMethods) == Protocol::kTypeCount);
  ReportStatus(STATUS_CONNECT_SUCCESS,
               static_cast<int>(std::ranges::find(kMethods, winner->ProtoName()) - kMethods));
  ReportStatus(STATUS_CONNECT_DONE);
  {
    const std::lock_guard lock(mutex_);
    isConnectReported_ = true;
  }
  // The device may have disconnected in the meantime.
  if (client_->GetConnectedProtocol() != winner) OnClose(winner.get());
}

// Reports that the connection was lost, unless the client has already reported this or has
// connected again. If the application doesn't know of the connection yet, RunConnect calls this
// function again later.
void Client::OnClose(Protocol*) {
  callbackThread_.Post({}, [this](auto) {
    {
      const std::lock_guard lock(mutex_);
      if (state_ != kConnected || !isConnectReported_ || client_->GetConnectedProtocol()) return;
      state_ = kDisconnected;
    }
    ReportStatus(STATUS_CLOSED_BY_PEER);
  });
}

int Client::Close() {
  std::unique_lock lock(mutex_);
  const State state = state_;
  if (state != kDisconnected) state_ = kClosing;
  lock.unlock();
  if (state == kDisconnected) {
    ReportStatus(STATUS_DISCONNECT_SUCCESS);
    return 2;
  }
  ReportStatus(STATUS_DISCONNECTING);
  if (state == kClosing) return 3;
  lock.lock();
  std::thread finished = std::move(closeThread_);
  lock.unlock();
  JoinOrDetach(std::move(finished));
  lock.lock();
  return base::StartThread(closeThread_, "disconnect", [this] { RunClose(); }) ? 3 : 4;
}

void Client::RunClose() {
  client_->Close();
  std::thread connecting;
  {
    const std::lock_guard lock(mutex_);
    connecting.swap(connectThread_);
  }
  JoinOrDetach(std::move(connecting));
  callbackThread_.Close();
  {
    const std::lock_guard lock(mutex_);
    state_ = kDisconnected;
  }
  CallSink([this](IClientSink& sink) {
    {
      const std::lock_guard lock(mutex_);
      // Prevents further calls of the sink, because the application may delete it in the following
      // call.
      isDisconnectReported_ = true;
    }
    sink.OnConnectStatusChange(STATUS_DISCONNECT_SUCCESS, 0);
  });
}

int Client::GetConnectStatus() {
  const std::lock_guard lock(mutex_);
  return state_;
}

int Client::CheckUser(char* user, char* password) {
  enum { kAccepted, kRefused, kLost, kNotConnected, kSilent };
  const auto protocol = GetProtocolForBlockingRequest();
  if (!protocol) return kNotConnected;
  switch (protocol->CheckUser(TruncatedText(user), TruncatedText(password))) {
    case LoginResult::kAccepted:
      return kAccepted;
    case LoginResult::kRefused:
      return kRefused;
    case LoginResult::kLost:
      return kLost;
    case LoginResult::kNoAnswer:
      break;
  }
  return kSilent;
}

int Client::OpenChannel(int channel, int stream) {
  {
    const std::lock_guard lock(mutex_);
    channel_ = channel;
    stream_ = stream;
  }
  return CallProtocol([=](Protocol& device) { return device.OpenChannel(channel, stream, true); });
}

void Client::CloseChannel() {
  std::unique_lock lock(mutex_);
  const int channel = std::exchange(channel_, -1);
  const int stream = std::exchange(stream_, -1);
  lock.unlock();
  const auto protocol = GetProtocolForBlockingRequest();
  if (!protocol || channel < 0 || stream < 0) return;
  if (protocol->OpenChannel(channel, stream, false) == 0) return;
  lock.lock();
  if (channel_ >= 0) return;  // another stream was opened in the meantime
  channel_ = channel;         // closing has failed, so the next call tries again
  stream_ = stream;
}

void Client::ptzCtrl(int channel, REMOTE_PTZ_CMD command, bool start, char param1, char param2) {
  CallProtocol([=](Protocol& device) {
    return device.PtzCtrl(channel, ToProtocolCommand(command), start, static_cast<int8_t>(param1),
                          static_cast<int8_t>(param2));
  });
}

int Client::getChannelCount() {
  return CallProtocol([](Protocol& device) { return device.getChannelCount(); });
}

int Client::startMotionDetection() {
  return CallProtocol([](Protocol& device) { return device.startMotionDetection(); });
}

int Client::stopMotionDetection() {
  return CallProtocol([](Protocol& device) { return device.stopMotionDetection(); });
}

int Client::getStreamDes(IClient::_tagStreamDes& description) {
  const auto protocol = GetProtocolForBlockingRequest();
  const auto streams = protocol ? protocol->getStreamDes() : std::nullopt;
  if (!streams) return -1;
  description.count = 0;
  for (const auto& stream : streams->streams) {
    if (description.count == std::size(description.streams)) break;
    auto& entry = description.streams[description.count++];
    std::strncpy(entry.codec, stream.codec.c_str(), sizeof entry.codec - 1);
    entry.codec[sizeof entry.codec - 1] = '\0';
    entry.width = stream.width;
    entry.height = stream.height;
  }
  return 0;
}

int Client::VconCreate(const char* application) {
  const int vcon = base::RandomNumber();
  const std::string name = base::TextOrEmpty(application);
  return CallProtocol([&](Protocol& device) { return device.VconCreate(vcon, name); }) == 0 ? vcon
                                                                                            : -1;
}

int Client::VconSend(int vcon, const void* data, unsigned long length) {
  return CallProtocol(
      [=](Protocol& device) { return device.VconSend(vcon, base::AsBytes(data, length)); });
}

int Client::VconDestroy(int vcon) {
  return CallProtocol([=](Protocol& device) { return device.VconDestroy(vcon); });
}

const char* Client::ProtoName() {
  const auto protocol = GetProtocolForBlockingRequest();
  return protocol ? protocol->ProtoName() : "BadProtoName";
}

const char* Client::ConnectStepStr(const char* method) {
  return method ? device_link::ConnectStepStr(method) : nullptr;
}

int Client::VoP2PCall(int talkChannel) {
  return CallProtocol([=](Protocol& device) { return device.VoP2PCall(talkChannel); });
}

int Client::VoP2PHangup() {
  return CallProtocol([](Protocol& device) { return device.VoP2PHangup(); });
}

int Client::VoP2PTalkSend(void* data, unsigned long length, unsigned long long timeMs,
                          const char* codec, int sampleRate, int sampleWidth, int channels,
                          float compression) {
  const DeviceFrame sound{.data = base::AsBytes(data, length),
                          .timeMs = timeMs,
                          .codec = base::TextOrEmpty(codec),
                          .sampleRate = static_cast<unsigned int>(sampleRate),
                          .sampleWidth = static_cast<unsigned int>(sampleWidth),
                          .channels = static_cast<unsigned int>(channels),
                          .compressionRatio = compression};
  return CallProtocol([&](Protocol& device) { return device.VoP2PTalkSend(sound); });
}

int Client::PullAlarmMsg(const char* type, int channel, long ticket) {
  if (!type) return -1;
  return CallProtocol([=](Protocol& device) { return device.PullAlarmMsg(type, channel, ticket); });
}

int Client::SendData(void* data, unsigned long length) {
  return CallProtocol(
      [=](Protocol& device) { return device.SendData(base::AsBytes(data, length)); });
}

int Client::FetchRecLists(char* channels, int count, long start, long end, int type, int, int) {
  return CallProtocol([=](Protocol& device) {
    return device.FetchRecLists(MakeRange(channels, count, start, end, type));
  });
}

void Client::Replay(const char* command, char* channels, int count, int start, int end, int type) {
  if (!command) return;
  CallProtocol([=](Protocol& device) {
    return device.ControlPlayback(command, MakeRange(channels, count, start, end, type));
  });
}

int Client::SetTcptServer(const char* host, unsigned short port) {
  if (!host) return -1;
  const std::lock_guard lock(mutex_);
  relayHost_ = TruncatedText(host);
  relayPort_ = port;
  client_->SetTcptServer(relayHost_, relayPort_);
  return 0;
}

int Client::GetTcptServer(char* host, int size, unsigned short* port) {
  const std::lock_guard lock(mutex_);
  if (!host || !port || size <= static_cast<int>(relayHost_.size())) return -1;
  std::strcpy(host, relayHost_.c_str());
  *port = relayPort_;
  return 0;
}

void Client::OnStream(const DeviceFrame& frame) {
  PostToSink(frame.data, [frame](IClientSink& sink, void* data) {
    const auto length = static_cast<unsigned int>(frame.data.size());
    char* const codec = frame.codec.empty() ? nullptr : MutableText(frame.codec);
    const bool isSound = frame.type == device_link::kSound;
    if (frame.type == device_link::kKeyFrame) sink.OnIFrame();
    sink.OnStream(data, length, frame.type, frame.timeMs, frame.width, frame.height,
                  frame.sampleRate, frame.sampleWidth, frame.channels, codec);
    sink.OnStreamEx(data, length, frame.type, frame.timeMs, frame.width, frame.height,
                    isSound ? nullptr : codec, frame.sampleRate, frame.sampleWidth, frame.channels,
                    isSound ? codec : nullptr);
  });
}

void Client::OnVconRecv(int vcon, std::span<const uint8_t> data) {
  if (data.empty()) return;
  PostToSink(data, [vcon, length = data.size()](IClientSink& sink, void* bytes) {
    sink.OnVconRecv(vcon, bytes, length);
  });
}

void Client::OnStreamReqOpen(int channel, int stream, const char* description) {
  PostToSink({}, [=, text = std::string(description)](IClientSink& sink, void*) {
    sink.OnStreamReqOpen(channel, stream, text.c_str());
  });
}

void Client::OnRecvAlarmMsgImg(const P2PAlarmMsgData& message) {
  PostToSink(base::AsBytes(message.data, message.cur_length),
             [message](IClientSink& sink, void* data) {
               sink.OnRecvAlarmMsgImg(message.type, message.chn, message.ticket, message.src,
                                      message.enc, message.width, message.height, message.framerate,
                                      message.length, message.cur_length, data);
             });
}

void Client::OnFetchRecLists(std::string_view list, int total) {
  PostToSink({}, [total, text = std::string(list)](IClientSink& sink, void*) {
    sink.OnFetchRecLists(text.c_str(), total);
  });
}

void Client::OnReplayData(const DeviceFrame& frame) {
  PostToSink(frame.data, [frame](IClientSink& sink, void* data) {
    sink.OnReplayData(0, data, static_cast<unsigned int>(frame.data.size()),
                      static_cast<int>(frame.type), frame.timeMs, frame.codec.c_str(),
                      static_cast<int>(frame.width), static_cast<int>(frame.height),
                      static_cast<int>(frame.frameRate), static_cast<int>(frame.sampleRate),
                      static_cast<int>(frame.sampleWidth), static_cast<int>(frame.channels),
                      frame.compressionRatio);
  });
}

void Client::OnMotionDetectionSignal(bool motion) {
  PostToSink({}, [=](IClientSink& sink, void*) { sink.OnMotionDetectionSignal(motion); });
}

// Notifies the sink even while the client is still connecting. PostToSink would discard the
// notification in this case.
void Client::OnConnectRefuse() {
  callbackThread_.Post(
      {}, [this](auto) { CallSink([](IClientSink& sink) { sink.OnConnectRefuse(); }); });
}

}  // namespace

int IClient::ResetTransfer() {
  return Protocol::ResetTransfer();
}

IClient* CreateClient(int flag) {
  return flag == 0 ? new Client : nullptr;
}

// Deletes the client on a background thread, because the destructor waits for the client's threads.
// The application may call this function on one of these threads.
void DestroyClient(IClient* client) {
  if (!client) return;
  client->setSink(nullptr);
  base::RunInBackground([client] { delete client; });
}
