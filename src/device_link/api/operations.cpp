// Implements the functions of ke_p2p.h that use a connected device: live video, PTZ, vcons, voice
// calls and alarms.
#include "base/bytes.h"
#include "base/log.h"
#include "base/text_format.h"
#include "device_link/api/session_registry.h"
#include "ke_p2p.h"

using base::deviceLog;
using base::kLogResult;
using device_link::FindSession;
using device_link::FindSessionOfVcon;
using device_link::Protocol;

namespace {

// Returns the protocol of the connected device. Returns null and writes to the log if it isn't
// connected.
std::shared_ptr<Protocol> FindConnectedProtocol(P2PHandle handle, const char* callingFunction) {
  const auto session = FindSession(handle, callingFunction);
  if (!session) return nullptr;
  auto protocol = session->GetProtocolForBlockingRequest();
  if (!protocol) deviceLog(kLogResult, "%s, session not alive", callingFunction);
  return protocol;
}

// Converts an action number of ke_p2p_ptz_ctrl to the protocol's PTZ command.
Protocol::REMOTE_PTZ_CMD map_ptz_acttion(int action) {
  constexpr std::pair<int, Protocol::REMOTE_PTZ_CMD> kActions[] = {
      {0, Protocol::kUp},         {1, Protocol::kDown},       {2, Protocol::kLeft},
      {3, Protocol::kRight},      {8, Protocol::kAuto},       {9, Protocol::kIrisOpen},
      {10, Protocol::kIrisClose}, {11, Protocol::kZoomIn},    {12, Protocol::kZoomOut},
      {13, Protocol::kFocusFar},  {14, Protocol::kFocusNear}, {26, Protocol::kAux1},
      {27, Protocol::kAux2},      {28, Protocol::kPresetSet}, {29, Protocol::kPresetClear},
      {30, Protocol::kPresetGo},
  };
  for (const auto& [number, command] : kActions) {
    if (number == action) return command;
  }
  return Protocol::kNone;
}

}  // namespace

int ke_p2p_open_channel(P2PHandle handle, int channel, int stream, int open) {
  const auto session = FindSession(handle, "p2p_open_channel");
  if (!session || channel < 0 || stream < 0 || (open != 0 && open != 1)) return -1;
  const int result = open ? session->OpenChannel(channel, stream) : session->CloseChannel();
  deviceLog(kLogResult, "client[%#lx]] %s ch%d_%d bOpen(%d) open_ret:%d", handle,
            open ? "openchanel" : "closechanel", channel, stream, open, result);
  return result;
}

int ke_p2p_getChannelCount(P2PHandle handle) {
  const auto protocol = FindConnectedProtocol(handle, "getChannelCount");
  if (!protocol) return -1;
  const int count = protocol->getChannelCount();
  deviceLog(kLogResult, "[client:%#lx]] getChannelCount:%d", handle, count);
  return count;
}

int ke_p2p_ptz_ctrl(P2PHandle handle, int channel, int action, int start, int param1, int param2) {
  const auto session = FindSession(handle, "ptz_ctrl");
  if (!session) return -1;
  const Protocol::REMOTE_PTZ_CMD command = map_ptz_acttion(action);
  deviceLog(kLogResult, "[client:%#lx]] ptz_ctrl, ch:%d, act :%d, bStart:%d", handle, channel,
            command, start);
  return session->PtzCtrl(channel, command, start != 0, static_cast<int8_t>(param1),
                          static_cast<int8_t>(param2));
}

VCON_HANDLE* ke_p2p_vcon_create(P2PHandle handle, const char* application) {
  const auto session = FindSession(handle, "vcon_create");
  if (!session) return nullptr;
  const std::string name = base::TextOrEmpty(application);
  VCON_HANDLE* const vcon = session->CreateVcon(name);
  deviceLog(kLogResult, "[p2p_session:%#lx]] vcon create, app:%s%s", handle, name.c_str(),
            vcon ? "" : ", failed");
  return vcon;
}

int ke_p2p_vcon_send(VCON_HANDLE* vcon, int length, void* data) {
  const auto session = FindSessionOfVcon(vcon);
  return session ? session->SendOverVcon(vcon, base::AsBytes(data, length)) : -1;
}

int ke_p2p_vcon_destroy(VCON_HANDLE* vcon) {
  const auto session = FindSessionOfVcon(vcon);
  if (!session) return -1;
  deviceLog(kLogResult, "vcon destroy:%p p2p:%lx", static_cast<void*>(vcon), session->handle());
  return session->DestroyVcon(vcon);
}

int ke_p2p_vop2p_call(P2PHandle handle, int talkChannel) {
  const auto protocol = FindConnectedProtocol(handle, "vop2p_call");
  return protocol ? protocol->VoP2PCall(talkChannel) : -1;
}

int ke_p2p_vop2p_hangup(P2PHandle handle) {
  const auto protocol = FindConnectedProtocol(handle, "vop2p_hangup");
  return protocol ? protocol->VoP2PHangup() : -1;
}

int ke_p2p_vop2p_talk_send(P2PHandle handle, void* data, unsigned long length,
                           unsigned long long timeMs, const char* codec, int sampleRate,
                           int sampleWidth, int channels, float ratio) {
  const auto protocol = FindConnectedProtocol(handle, "vop2p_talk_send");
  if (!protocol) return -1;
  const device_link::DeviceFrame sound{
      .data = base::AsBytes(data, length),
      .timeMs = timeMs,
      .codec = base::TextOrEmpty(codec),
      .sampleRate = static_cast<unsigned int>(sampleRate),
      .sampleWidth = static_cast<unsigned int>(sampleWidth),
      .channels = static_cast<unsigned int>(channels),
      .compressionRatio = ratio,
  };
  return protocol->VoP2PTalkSend(sound);
}

int ke_p2p_pull_alarmmsg(P2PHandle handle, int type, int channel, long ticket) {
  const auto session = FindSession(handle, "pull_alarmmsg");
  return session ? session->PullAlarmMsg(type, channel, ticket) : -1;
}

int ke_p2p_set_onVconRecv(P2PHandle handle, bool enable) {
  const auto session = FindSession(handle, "p2p_setVonRecv");
  if (!session) return -1;
  session->SetVconCallbackEnabled(enable);
  return 0;
}

int ke_p2p_send_data(P2PHandle handle, void* data, unsigned long length) {
  const auto session = FindSession(handle, "send_data");
  return session ? session->SendData(base::AsBytes(data, length)) : -1;
}
