#include "connection/connectors/device_link_connector.h"

#include <array>

#include "base/bytes.h"
#include "device_link/api/record_search.h"

namespace connection {
namespace {

using device_link::Protocol;

constexpr int kAnyRecordType = 15;

// The protocol's commands for the page's PTZ actions. The index is the action, and action 0 stops
// the motors.
constexpr std::array kPtzCommands = {
    Protocol::kNone,   Protocol::kAuto,      Protocol::kUp,       Protocol::kDown,
    Protocol::kLeft,   Protocol::kRight,     Protocol::kIrisOpen, Protocol::kIrisClose,
    Protocol::kZoomIn, Protocol::kZoomOut,   Protocol::kFocusFar, Protocol::kFocusNear,
    Protocol::kAux1,   Protocol::kPresetSet, Protocol::kPresetGo, Protocol::kPresetClear};

device_link::RecordRange MakeRecordRange(int channel, int start, int end) {
  return {.channels = {static_cast<uint8_t>(channel)},
          .start = start,
          .end = end,
          .type = kAnyRecordType};
}

void OnPlaybackFrame(void* data, int size, int type, int, int, const char* codec, int, int, int,
                     int, unsigned long long ms, unsigned seconds, void* user) {
  static_cast<DeviceEvents*>(user)->OnRecvRecFrame(
      {.data = {static_cast<const uint8_t*>(data), static_cast<size_t>(size)},
       .type = static_cast<uint32_t>(type),
       .timeMs = ms,
       .seconds = seconds,
       .codec = codec});
}

}  // namespace

RUV2OVonnector::RUV2OVonnector(std::shared_ptr<DeviceEvents> events)
    : events_(std::move(events)), session_(P2PSession::Create(*this)) {}

RUV2OVonnector::~RUV2OVonnector() {
  playBackStop();
  session_->Close();
  // session_->Close() only starts to close the connection. Wait until the device is disconnected.
  session_->client().Close();
}

// Reports that the connection to the device was lost. Reports nothing if the plug-in itself has
// closed the connection.
void RUV2OVonnector::OnDisconnect(P2PSession&, int reason) {
  if (reason != kP2PClosedHere) events_->OnDisconnect(reason);
}

void RUV2OVonnector::OnFrame(P2PSession&, const DeviceFrame& frame) {
  events_->OnRecvFrame(frame);
}

void RUV2OVonnector::OnVconRecv(VCON_HANDLE& vcon, std::span<const uint8_t> data) {
  events_->OnVconRecv(&vcon, base::AsText(data));
}

void RUV2OVonnector::OnVconClosed(VCON_HANDLE& vcon) {
  events_->OnVconClosed(&vcon);
}

void RUV2OVonnector::OnRecvAlarmMsg(P2PSession&, const P2PAlarmMsgData& message) {
  if (!message.data || message.cur_length <= 0 || message.length <= 0) return;
  const auto* data = static_cast<const uint8_t*>(message.data);
  events_->OnRecvAlarmMsg({.type = message.type,
                           .channel = message.chn,
                           .ticket = message.ticket,
                           .source = message.src,
                           .codec = message.enc,
                           .width = message.width,
                           .height = message.height,
                           .data = {data, data + message.cur_length}},
                          message.length);
}

int RUV2OVonnector::connect2(const std::string& id, const std::string& address, uint16_t port,
                             const std::string& token) {
  return session_->ConnectWithToken(id, address, port, token);
}

int RUV2OVonnector::connect3(const std::string& id, const std::string& address, uint16_t port) {
  return session_->Connect(id, address, port);
}

int RUV2OVonnector::loginP2P(const std::string& user, const std::string& password) {
  return session_->Login(user, password);
}

int RUV2OVonnector::openChannel(int channel, int stream, bool open) {
  return open ? session_->OpenChannel(channel, stream) : session_->CloseChannel();
}

int RUV2OVonnector::ptzCtrl(int channel, int action, bool start, int speedOrPreset,
                            int extraParameter) {
  if (action < 0 || action >= static_cast<int>(kPtzCommands.size())) return -1;
  return session_->PtzCtrl(channel, kPtzCommands[action], start, static_cast<int8_t>(speedOrPreset),
                           static_cast<int8_t>(extraParameter));
}

void* RUV2OVonnector::vconCreate(const char* application) {
  return session_->CreateVcon(application);
}

int RUV2OVonnector::vconSend(void* vcon, std::string_view data) {
  return session_->SendOverVcon(static_cast<VCON_HANDLE*>(vcon), base::AsBytes(data));
}

void RUV2OVonnector::vconDestroy(void* vcon) {
  session_->DestroyVcon(static_cast<VCON_HANDLE*>(vcon));
}

int RUV2OVonnector::call(int channel) {
  const auto protocol = session_->GetProtocolForBlockingRequest();
  return protocol ? protocol->VoP2PCall(channel) : -1;
}

int RUV2OVonnector::hangup() {
  const auto protocol = session_->GetProtocolForBlockingRequest();
  return protocol ? protocol->VoP2PHangup() : -1;
}

int RUV2OVonnector::talkSend(const DeviceFrame& sound) {
  const auto protocol = session_->GetProtocolForBlockingRequest();
  return protocol ? protocol->VoP2PTalkSend(sound) : -1;
}

int RUV2OVonnector::pullAlarm(int type, int channel, long ticket) {
  return session_->PullAlarmMsg(type, channel, ticket);
}

std::optional<int> RUV2OVonnector::findFiles(
    int channel, int start, int end, const std::function<void(const Recording&)>& onRecording) {
  PlaybackSearchTask search(session_, MakeRecordRange(channel, start, end));
  if (!search.FetchRecordsOfNextDay()) return std::nullopt;
  for (const FileRecords* page = search.NextPage(); page->count > 0; page = search.NextPage()) {
    for (const auto& record : std::span(page->entry).first(page->count)) {
      onRecording({.start = static_cast<uint32_t>(record.start),
                   .end = static_cast<uint32_t>(record.end),
                   .type = static_cast<uint8_t>(record.type)});
    }
  }
  return search.nextFetchStart();
}

bool RUV2OVonnector::playBackStart(int channel, int start, int end) {
  playback_ = device_link::StartPlayback(*session_, MakeRecordRange(channel, start, end), false,
                                         OnPlaybackFrame, events_.get());
  return playback_ != nullptr;
}

int RUV2OVonnector::playBackPause() {
  return playback_ ? playback_->PausePlayback() : -1;
}

int RUV2OVonnector::playBackContinue() {
  return playback_ ? playback_->Continue() : -1;
}

void RUV2OVonnector::playBackStop() {
  if (playback_) device_link::StopPlayback(*session_, playback_);
  playback_ = nullptr;
}

}  // namespace connection
