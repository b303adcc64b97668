#include "plugin/page_events.h"

#include <algorithm>
#include <mutex>

#include "base/json_text.h"
#include "base/log.h"
#include "base/text_codec.h"
#include "base/text_format.h"
#include "plugin/instance.h"
#include "uidl.h"

using base::Format;
using base::JsonString;
using base::pluginLog;

namespace {

DemoInstance& Instance(void* user) {
  return *static_cast<DemoInstance*>(user);
}

int Window(void* user, long conn) {
  return Instance(user).contexts().GetModuleWinIndex(conn);
}

void OnSearchRecData(long handle, int start, int end, int type, long conn, bool last, void* user) {
  Instance(user).PostEvent(Format(
      R"({"cmd":"OnSearchRecData", "handle":"%lu", "starttime":%d, "endtime":%d, "type":%d, )"
      R"("conn":"%lu", "theend":%d, "usrdata":%d})",
      handle, start, end, type, conn, last, Window(user, conn)));
}

void OnConnected(long handle, long conn, void* user) {
  Instance(user).PostEvent(
      Format(R"({"cmd":"OnConnected","error":0,"handle":"%lu","conn":"%lu", "usrdata":%d})", handle,
             conn, Window(user, conn)));
}

void OnDisconnected(long handle, long conn, int error, void* user) {
  Instance(user).PostEvent(
      Format(R"({"cmd":"OnDisconnected","error":%d,"handle":"%lu","conn":"%lu", "usrdata":%d})",
             error, handle, conn, Window(user, conn)));
}

// A device gives its playback time in milliseconds, in seconds, or in both.
int PlaybackSeconds(unsigned long long ms, long seconds) {
  constexpr long kSurelySeconds = 90000;
  if (seconds > kSurelySeconds || ms / 1000 == 0) return static_cast<int>(seconds);
  return static_cast<int>(ms / 1000);
}

void OnPlaybackUpdateTime(long handle, unsigned long long ms, long seconds, long conn, void* user) {
  Instance(user).PostEvent(Format(
      R"({"cmd":"OnPlaybackUpdateTime", "handle":"%lu", "time":%d, "conn":"%lu", "usrdata":%d})",
      handle, PlaybackSeconds(ms, seconds), conn, Window(user, conn)));
}

void OnLoadDownProgressUpdate(long handle, unsigned long long value, long progress, long conn,
                              void* user) {
  const int number = static_cast<int>(progress != 0 ? progress : value / 1000);
  Instance(user).PostEvent(
      Format(R"({"cmd":"OnDownLoadProgressUpdate", "handle":"%lu", "progressnum":%d, )"
             R"("conn":"%lu", "usrdata":%d})",
             handle, number, conn, Window(user, conn)));
}

void OnFirstFrame(long handle, bool wallMode, int width, int height, long conn, void* user) {
  const auto context = Instance(user).contexts().GetPModule_ctx(conn);
  if (!context) return;
  Instance(user).PostEvent(
      Format(R"({"cmd":"OnFirstFrame", "handle":"%lu", "wallmode":%d, "conn":"%lu", )"
             R"("usrdata":%d, "videowidth":%d, "videoheight":%d})",
             handle, wallMode, conn, context->window, width, height));
}

void OnVconData(long handle, const char* data, int length, long conn, void* user) {
  std::string text(data, length);
  text.resize(std::min(text.find('\0'), text.size()));
  if (!base::IsJson(text)) text = JsonString(text);
  Instance(user).PostEvent(
      R"({"cmd":"OnVconData", "handle":")" + std::to_string(handle) + R"(", "buf":)" + text +
      Format(R"(, "len":%d,"conn":"%lu", "usrdata":%d})", length, conn, Window(user, conn)));
}

// No event: the window shows the half sphere, mounted as the page has said when it connected.
void OnFisheyeNotify(long conn, int, void* user) {
  const auto context = Instance(user).contexts().GetPModule_ctx(conn);
  if (!context) return;
  GLES_STRUCT* state = Instance(user).GetGLESHandle();
  GLES_V2_SetInstallMode(state, context->installMode, context->window);
  GLES_V2_SwitchMode(state, 1, context->window, false);
}

void OnAudioData(long conn, const char* pcm, int bytes, void* user) {
  if (Instance(user).AllowPlayAudio(conn)) GLES_V2_PlayAudio(pcm, bytes);
}

std::mutex receiverMutex;
DemoInstance* gvCtx = nullptr;  // guarded by receiverMutex

}  // namespace

GLES_Callback PageCallbacks(DemoInstance* instance) {
  GLES_Callback callbacks{};
  callbacks.user = instance;
  callbacks.onSearchRecData = OnSearchRecData;
  callbacks.onConnected = OnConnected;
  callbacks.onDisconnected = OnDisconnected;
  callbacks.onPlaybackUpdateTime = OnPlaybackUpdateTime;
  callbacks.onLoadDownProgressUpdate = OnLoadDownProgressUpdate;
  callbacks.onFirstFrame = OnFirstFrame;
  callbacks.onVconData = OnVconData;
  callbacks.onFisheyeNotify = OnFisheyeNotify;
  callbacks.onAudioData = OnAudioData;
  return callbacks;
}

std::string SearchDeviceEvent(const LanSearchInfo2& device) {
  return Format(R"({"cmd":"OnSearchDevice", "uid":%s, "port":"%d", "ip":%s, "DeviceName":%s})",
                JsonString(device.uid).c_str(), device.port, JsonString(device.ip).c_str(),
                JsonString(device.device_name).c_str());
}

void CkeckDeviceOnline(char* uid, unsigned status, unsigned channels, int) {
  pluginLog(base::kLogDetail, "CkeckDeviceOnline uid suid=%s status=%u channel_total=%u", uid,
            status, channels);
  std::lock_guard lock(receiverMutex);
  if (!gvCtx) return;
  gvCtx->PostEvent(Format(R"({"cmd":"OnRozagetchannelnumber", "count":%u, "id":%s})", channels,
                          JsonString(uid).c_str()));
}

void SetOnlineCheckReceiver(DemoInstance* instance) {
  std::lock_guard lock(receiverMutex);
  if (!gvCtx) gvCtx = instance;
}

void ForgetOnlineCheckReceiver(DemoInstance* instance) {
  std::lock_guard lock(receiverMutex);
  if (gvCtx == instance) gvCtx = nullptr;
}

void DemoInstance::PostEvent(const std::string& event) {
  const std::string text = base::Utf8(event);  // devices send any bytes, browsers take no others
  Console(text);
  PostMessage(pp::Var(text));
}

void DemoInstance::HandleError(const char* message, int code) {
  PostEvent(Format(R"({"cmd":"OnError", "err_code":"%u", "err_msg":%s})", code,
                   JsonString(message).c_str()));
}
