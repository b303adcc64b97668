#include "plugin/page_events.h"

#include <mutex>

#include "base/json_text.h"
#include "base/log.h"
#include "base/text_codec.h"
#include "base/text_format.h"
#include "media/audio_output.h"
#include "plugin/instance.h"
#include "uidl.h"

using base::Format;
using base::pluginLog;
using base::ToJsonString;

namespace {

// Returns the playback time in seconds. Devices send it in milliseconds, in seconds, or in both.
int PlaybackSeconds(uint64_t ms, long seconds) {
  constexpr long kSurelySeconds = 90000;
  if (seconds > kSurelySeconds || ms / 1000 == 0) return static_cast<int>(seconds);
  return static_cast<int>(ms / 1000);
}

std::mutex receiverMutex;
DemoInstance* gvCtx = nullptr;  // guarded by receiverMutex

}  // namespace

int PageEvents::GetWindow(long conn) const {
  return plugin_.pageContexts().GetModuleWinIndex(conn);
}

void PageEvents::OnConnected(long conn) {
  plugin_.PostEvent(
      Format(R"({"cmd":"OnConnected","error":0,"handle":"%lu","conn":"%lu", "usrdata":%d})",
             ManagerHandle(), conn, GetWindow(conn)));
}

void PageEvents::OnDisconnected(long conn, int error) {
  plugin_.PostEvent(
      Format(R"({"cmd":"OnDisconnected","error":%d,"handle":"%lu","conn":"%lu", "usrdata":%d})",
             error, ManagerHandle(), conn, GetWindow(conn)));
}

void PageEvents::OnFirstFrame(long conn, const connection::Picture& picture) {
  const auto context = plugin_.pageContexts().GetPModule_ctx(conn);
  if (!context) return;
  plugin_.PostEvent(Format(R"({"cmd":"OnFirstFrame", "handle":"%lu", "wallmode":%d, "conn":"%lu", )"
                           R"("usrdata":%d, "videowidth":%d, "videoheight":%d})",
                           ManagerHandle(), picture.wallMode, conn, context->window, picture.width,
                           picture.height));
}

void PageEvents::OnSearchRecData(long conn, const connection::Recording& found, bool last) {
  plugin_.PostEvent(Format(
      R"({"cmd":"OnSearchRecData", "handle":"%lu", "starttime":%d, "endtime":%d, "type":%d, )"
      R"("conn":"%lu", "theend":%d, "usrdata":%d})",
      ManagerHandle(), static_cast<int>(found.start), static_cast<int>(found.end), found.type, conn,
      last, GetWindow(conn)));
}

void PageEvents::OnPlaybackTimeUpdate(long conn, uint64_t ms, long seconds) {
  plugin_.PostEvent(Format(
      R"({"cmd":"OnPlaybackUpdateTime", "handle":"%lu", "time":%d, "conn":"%lu", "usrdata":%d})",
      ManagerHandle(), PlaybackSeconds(ms, seconds), conn, GetWindow(conn)));
}

void PageEvents::OnLoadDownProgressUpdate(long conn, uint64_t ms, long progress) {
  const int number = static_cast<int>(progress != 0 ? progress : ms / 1000);
  plugin_.PostEvent(
      Format(R"({"cmd":"OnDownLoadProgressUpdate", "handle":"%lu", "progressnum":%d, )"
             R"("conn":"%lu", "usrdata":%d})",
             ManagerHandle(), number, conn, GetWindow(conn)));
}

void PageEvents::OnVconData(long conn, std::string_view data) {
  std::string text(data.substr(0, data.find('\0')));
  if (!base::IsJson(text)) text = ToJsonString(text);
  plugin_.PostEvent(R"({"cmd":"OnVconData", "handle":")" + std::to_string(ManagerHandle()) +
                    R"(", "buf":)" + text +
                    Format(R"(, "len":%d,"conn":"%lu", "usrdata":%d})",
                           static_cast<int>(data.size()), conn, GetWindow(conn)));
}

void PageEvents::OnAudioData(long conn, std::span<const int16_t> pcm) {
  if (plugin_.AllowPlayAudio(conn)) KE_OpenAL::SharedInstance().openAudio(pcm);
}

// Sends no event to the page. Instead, switches the window to the layout kHemisphere. The page's
// connect command has specified how the camera is mounted.
void PageEvents::OnFisheyeNotify(long conn, int) {
  const auto context = plugin_.pageContexts().GetPModule_ctx(conn);
  if (!context) return;
  plugin_.renderState().SetInstallMode(context->installMode, context->window);
  if (const auto window = plugin_.renderState().FindWindow(context->window)) {
    window->SwitchMode(kHemisphere, false);
  }
}

std::string MakeDeviceFoundEvent(const LanSearchInfo2& device) {
  return Format(R"({"cmd":"OnSearchDevice", "uid":%s, "port":"%d", "ip":%s, "DeviceName":%s})",
                ToJsonString(device.uid).c_str(), device.port, ToJsonString(device.ip).c_str(),
                ToJsonString(device.device_name).c_str());
}

void CkeckDeviceOnline(char* uid, unsigned status, unsigned channels, int) {
  pluginLog(base::kLogDetail, "CkeckDeviceOnline uid suid=%s status=%u channel_total=%u", uid,
            status, channels);
  std::lock_guard lock(receiverMutex);
  if (!gvCtx) return;
  gvCtx->PostEvent(Format(R"({"cmd":"OnRozagetchannelnumber", "count":%u, "id":%s})", channels,
                          ToJsonString(uid).c_str()));
}

void SetOnlineCheckReceiver(DemoInstance* instance) {
  std::lock_guard lock(receiverMutex);
  if (!gvCtx) gvCtx = instance;
}

void RemoveOnlineCheckReceiver(DemoInstance* instance) {
  std::lock_guard lock(receiverMutex);
  if (gvCtx == instance) gvCtx = nullptr;
}

void DemoInstance::PostEvent(const std::string& event) {
  // The event can contain text from a device in any encoding, but browsers accept only UTF-8.
  const std::string text = base::ToValidUtf8(event);
  WriteToConsole(text);
  PostMessage(pp::Var(text));
}

void DemoInstance::HandleError(const char* message, int code) {
  PostEvent(Format(R"({"cmd":"OnError", "err_code":"%u", "err_msg":%s})", code,
                   ToJsonString(message).c_str()));
}
