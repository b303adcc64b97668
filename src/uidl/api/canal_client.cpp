// The exported functions of canal.h that only clients use.
#include <map>

#include "base/bytes.h"
#include "base/never_destroyed_singleton.h"
#include "canal.h"
#include "uidl/api/canals.h"

namespace uidl {
namespace {

// The types of the messages that start and stop the video and the sound of a camera.
enum CameraIOCtrl : uint32_t {
  kStartVideo = 511,
  kStopVideo = 767,
  kStartSound = 768,
  kStopSound = 769,
};

CanalClient::FrameHandler MakeVideoHandler(DIDIZ2_VideoCb callback, const AvEntryPointer& entry) {
  if (!callback) return nullptr;
  return [callback, weak = std::weak_ptr(entry)](const CanalClient::Frame& frame) {
    const auto entry = weak.lock();
    if (!entry) return;
    const bool hasFrame = frame.result >= 0;
    callback(entry->index, frame.result,
             hasFrame ? reinterpret_cast<const char*>(frame.data.data()) : nullptr,
             static_cast<int>(frame.data.size()), static_cast<int>(frame.size),
             hasFrame ? frame.info.data() : nullptr, static_cast<int>(frame.info.size()),
             frame.number, entry->user);
  };
}

CanalClient::FrameHandler MakeSoundHandler(DIDIZ2_AudioCb callback, const AvEntryPointer& entry) {
  if (!callback) return nullptr;
  return [callback, weak = std::weak_ptr(entry)](const CanalClient::Frame& frame) {
    const auto entry = weak.lock();
    if (!entry) return;
    const bool hasFrame = frame.result >= 0;
    callback(entry->index, frame.result,
             hasFrame ? reinterpret_cast<const char*>(frame.data.data()) : nullptr,
             static_cast<int>(frame.data.size()), hasFrame ? frame.info.data() : nullptr,
             frame.number, entry->user);
  };
}

AvChannel::IOCtrlHandler MakeIOCtrlHandler(DIDIZ2_IoCtrlCb callback, const AvEntryPointer& entry) {
  if (!callback) return nullptr;
  return [callback, weak = std::weak_ptr(entry)](uint32_t type, std::span<const uint8_t> data) {
    const auto entry = weak.lock();
    if (!entry) return;
    const auto* bytes = data.empty() ? nullptr : reinterpret_cast<const char*>(data.data());
    callback(entry->index, type, bytes, static_cast<int>(data.size()), entry->user);
  };
}

struct ClientOptions {
  std::string account;
  std::string password;
  bool wantsLostVideoResent = true;
  int timeoutS = 0;
  AV_StatusCb onStatus = nullptr;
  AV_CanalStatusCb onCanalStatus = nullptr;
  void* user = nullptr;
};

int OpenClient(int sid, uint8_t channel, const ClientOptions& options,
               const PrepareEntry& prepare = {}) {
  return OpenAvClient(sid, channel, [&](const AvEntryPointer& entry) {
    entry->onStatus = options.onStatus;
    entry->onCanalStatus = options.onCanalStatus;
    entry->user = options.user;
    entry->canalClient = std::make_shared<CanalClient>(entry->client, MakeCanalCallbacks(entry),
                                                       TimeoutOrDefault(options.timeoutS));
    if (prepare) prepare(entry);
  });
}

// Opens a canal and starts to log in, without waiting for the device's answer. Returns the AV
// index, or a negative error code.
int StartClient(int sid, uint8_t channel, const ClientOptions& options,
                const PrepareEntry& prepare = {}) {
  const int index = OpenClient(sid, channel, options, prepare);
  if (index < 0) return index;
  const auto entry = FindAvEntry(index).entry;
  const int error = entry ? entry->client->BeginLogIn(options.account, options.password,
                                                      options.wantsLostVideoResent)
                          : static_cast<int>(AV_ER_CLIENT_ABORTED);
  if (error == 0) return StartCanal(index);
  avClientStop(index);
  return error;
}

// ---- connecting

struct CanalConnect {
  int sid;
  std::string uid;
  uint8_t channel;
  ClientOptions client;

  void ReportStatus(int code, int value, int index) const {
    if (!client.onStatus) return;
    UIDL_SessionInfo info{};
    info.mode = UIDL_MODE_NONE;
    info.uid[uid.copy(info.uid, sizeof info.uid - 1)] = '\0';
    if (index >= 0) UIDL_Session_Check(sid, &info);
    client.onStatus(code, value, index, channel, &info, client.user);
  }
};

struct CanalConnects {
  std::mutex mutex;
  // Guarded by mutex:
  std::map<uintptr_t, CanalConnect> running;
  uintptr_t next = 1;
};

CanalConnects& connects() {
  return base::NeverDestroyedSingleton<CanalConnects>();
}

std::optional<CanalConnect> FindConnect(void* number, bool removes) {
  const std::lock_guard lock(connects().mutex);
  const auto found = connects().running.find(reinterpret_cast<uintptr_t>(number));
  if (found == connects().running.end()) return std::nullopt;
  CanalConnect connect = found->second;
  if (removes) connects().running.erase(found);
  return connect;
}

void OnConnectState(int state, int error, void* number) {
  enum { kConnected = 2, kFailed = -1 };
  const auto connect = FindConnect(number, state == kConnected || state == kFailed);
  if (!connect) return;
  if (state == kFailed) return connect->ReportStatus(DIDIZ2_CLIENT_NO_CONNECTION, error, -1);
  if (state != kConnected) return connect->ReportStatus(state, error, -1);
  const int index = StartClient(connect->sid, connect->channel, connect->client);
  if (index >= 0) return connect->ReportStatus(DIDIZ2_CLIENT_CONNECTED, 0, index);
  UIDL_Session_Close(connect->sid);
  connect->ReportStatus(DIDIZ2_CLIENT_NO_CONNECTION, index, -1);
}

// Sends a message that starts or stops the video or the sound of a camera.
int SendCameraRequest(CanalClient& client, CameraIOCtrl type, int camera) {
  const uint32_t request[] = {static_cast<uint32_t>(camera), 0};
  return client.QueueIOCtrl(type, base::AsBytes(request, sizeof request));
}

int StartCameraStream(CanalClient& client, CameraIOCtrl type, int camera) {
  constexpr uint16_t kNoPause = 0;
  const int error = client.QueueIOCtrl(kSendDelay, base::AsBytes(&kNoPause, sizeof kNoPause));
  return error != 0 ? error : SendCameraRequest(client, type, camera);
}

bool HasText(const char* text) {
  return text && *text;
}

}  // namespace
}  // namespace uidl

using namespace uidl;

int DIDIZ2_ClientConnectByUID(const char* uid, const char* account, const char* password,
                              int timeout_s, int channel, AV_CanalStatusCb canal_status,
                              AV_StatusCb status, void* user) {
  const bool isComplete = HasText(uid) && HasText(account) && HasText(password);
  if (!isComplete || channel < 0 || channel >= static_cast<int>(Link::kChannelCount)) {
    return AV_ER_BAD_ARGUMENT;
  }
  const int sid = UIDL_Get_SessionID();
  if (sid < 0) return sid;
  uintptr_t number;
  {
    const std::lock_guard lock(connects().mutex);
    number = connects().next++;
    connects().running.emplace(
        number, CanalConnect{sid,
                             uid,
                             static_cast<uint8_t>(channel),
                             {account, password, true, timeout_s, status, canal_status, user}});
  }
  void* const context = reinterpret_cast<void*>(number);
  const int result = UIDL_Connect_ByUID_ParallelNB(uid, sid, OnConnectState, context);
  if (result >= 0) return 0;
  FindConnect(context, true);
  UIDL_Session_Close(sid);
  return result;
}

int DIDIZ2_ClientConnect(int sid, const char* account, const char* password, int timeout_s,
                         int* service_type, int channel, int* resend,
                         AV_CanalStatusCb canal_status) {
  const bool isComplete = HasText(account) && HasText(password);
  if (!isComplete || channel < 0 || channel >= static_cast<int>(Link::kChannelCount)) {
    return AV_ER_BAD_ARGUMENT;
  }
  if (!MayCurrentThreadBlock()) return UIDL_ER_STOPPED;
  const int index = OpenClient(sid, static_cast<uint8_t>(channel),
                               {.timeoutS = timeout_s, .onCanalStatus = canal_status});
  if (index < 0) return index;
  const auto entry = FindAvEntry(index).entry;
  if (!entry) return AV_ER_CLIENT_ABORTED;
  const int error =
      entry->client->LogIn(account, password, Clock::now() + std::chrono::seconds(timeout_s));
  if (error != 0) {
    avClientStop(index);
    return error;
  }
  const AvLoginAnswer answer = *entry->client->loginAnswer();
  if (service_type) *service_type = static_cast<int>(answer.serviceType);
  if (resend) *resend = answer.resends;
  return StartCanal(index);
}

int DIDIZ2_ClientDisconnect(int canal) {
  return avClientStop(canal);
}

int DIDIZ2_ClientDisconnectAndCloseUIDL(int canal) {
  return DIDIZ2_ServerStopCanal(canal);
}

int DIDIZ2_ClientStop() {
  return DIDIZ2_ServerStop();
}

int DIDIZ2_ClientExit(int sid, uint8_t channel) {
  return avClientExit(sid, channel);
}

int DIDIZ2_CreateChannelForReceive(int sid, uint8_t channel, int resend, int timeout_s,
                                   AV_StatusCb status, AV_CanalStatusCb canal_status,
                                   DIDIZ2_IoCtrlCb io_ctrl, DIDIZ2_VideoCb video,
                                   DIDIZ2_AudioCb audio) {
  const ClientOptions options{.wantsLostVideoResent = resend != 0,
                              .timeoutS = timeout_s,
                              .onStatus = status,
                              .onCanalStatus = canal_status};
  return StartClient(sid, channel, options, [&](const AvEntryPointer& entry) {
    entry->client->SetIOCtrlHandler(MakeIOCtrlHandler(io_ctrl, entry));
    entry->canalClient->SetVideoHandler(MakeVideoHandler(video, entry));
    entry->canalClient->SetSoundHandler(MakeSoundHandler(audio, entry));
  });
}

int DIDIZ2_ReleaseChannelForReceive(int canal) {
  return avClientStop(canal);
}

int DIDIZ2_RegClientStatusCB(int canal, AV_StatusCb callback) {
  return avSetServerStatusCB(canal, callback);
}

int DIDIZ2_RegRecvIoCtrlCB(int canal, DIDIZ2_IoCtrlCb callback) {
  const auto [entry, error] = FindAvEntry(canal);
  if (entry) entry->avChannel().SetIOCtrlHandler(MakeIOCtrlHandler(callback, entry));
  return error;
}

int DIDIZ2_RegRecvMetaCB(int canal, DIDIZ2_VideoCb callback) {
  return RunWithCanalClient(canal, [&](CanalClient& client, const AvEntryPointer& entry) {
    client.SetMetaDataHandler(MakeVideoHandler(callback, entry));
    return 0;
  });
}

int DIDIZ2_RegUserData(int canal, void* user) {
  const auto [entry, error] = FindAvEntry(canal);
  if (entry) entry->user = user;
  return error;
}

int DIDIZ2_StartRecvFrame(int canal, int camera, DIDIZ2_VideoCb callback) {
  return RunWithCanalClient(canal, [&](CanalClient& client, const AvEntryPointer& entry) {
    client.SetVideoHandler(MakeVideoHandler(callback, entry));
    return StartCameraStream(client, kStartVideo, camera);
  });
}

int DIDIZ2_StopRecvFrame(int canal, int camera) {
  return RunWithCanalClient(canal, [&](CanalClient& client, const AvEntryPointer&) {
    client.SetVideoHandler(nullptr);
    return SendCameraRequest(client, kStopVideo, camera);
  });
}

int DIDIZ2_StartRecvAudio(int canal, int camera, DIDIZ2_AudioCb callback) {
  return RunWithCanalClient(canal, [&](CanalClient& client, const AvEntryPointer& entry) {
    client.SetSoundHandler(MakeSoundHandler(callback, entry));
    return StartCameraStream(client, kStartSound, camera);
  });
}

int DIDIZ2_StopRecvAudio(int canal, int camera) {
  return RunWithCanalClient(canal, [&](CanalClient& client, const AvEntryPointer&) {
    client.SetSoundHandler(nullptr);
    return SendCameraRequest(client, kStopSound, camera);
  });
}

int DIDIZ2_ClientSetAVTimeSync(int canal, uint32_t is_on) {
  if (is_on > 1) return AV_ER_BAD_ARGUMENT;
  return RunWithCanalClient(canal, [&](CanalClient& client, const AvEntryPointer&) {
    client.SetAudioVideoSync(is_on != 0);
    return 0;
  });
}

int DIDIZ2_ClientCleanBuf(int canal, int timeout_s, int is_blocking) {
  const int error = DIDIZ2_ClientCleanVideoBuf(canal, timeout_s, is_blocking);
  return error != 0 ? error : DIDIZ2_ClientCleanAudioBuf(canal);
}

int DIDIZ2_ClientCleanVideoBuf(int canal, int timeout_s, int is_blocking) {
  return RunWithCanalClient(canal, [&](CanalClient& client, const AvEntryPointer&) {
    return is_blocking ? client.ClearVideoBuffers(TimeoutOrDefault(timeout_s))
                       : client.ClearLocalVideoBuffer();
  });
}

int DIDIZ2_ClientCleanAudioBuf(int canal) {
  return avClientCleanAudioBuf(canal);
}

int DIDIZ2_ClientCheckAndCleanBuf(int canal, int frames) {
  return RunWithCanalClient(canal, [&](CanalClient& client, const AvEntryPointer&) {
    client.SetAutoClearThreshold(static_cast<uint32_t>(std::max(frames, 0)));
    return 0;
  });
}

int DIDIZ2_GetStatisticalClientData(int canal, AV_ClientStatistics* statistics) {
  if (!statistics) return AV_ER_BAD_ARGUMENT;
  const auto [entry, error] = FindAvEntry(canal);
  if (entry) *statistics = entry->avChannel().clientStatistics();
  return error;
}
