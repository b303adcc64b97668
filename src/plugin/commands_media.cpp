// Pictures, recordings, the data channel, sound and device search.
#include <algorithm>

#include "plugin/commands.h"
#include "plugin/page_events.h"
#include "plugin/search_device.h"
#include "uidl_devices/roza.h"

namespace {

void CapturePicture(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.Handle("conn");
  if (conn <= 0) return;
  GLES_V2_CapturePicture(plugin.holder(), conn, arguments.Text("filename").c_str());
}

void StartRecord(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.Handle("conn");
  if (conn <= 0) return;
  GLES_V2_StartRecord(plugin.holder(), conn, arguments.Text("filename").c_str());
}

void StopRecord(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.Handle("conn");
  if (conn > 0) GLES_V2_StopRecord(plugin.holder(), conn);
}

void SendData(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.Handle("conn");
  if (conn <= 0) return;
  const std::string data = arguments.Text("data");
  GLES_V2_SendData(plugin.holder(), data.data(), static_cast<int>(data.size()), conn,
                   arguments.Integer("type"));
}

// The connection named, or the one in the selected window; 0 for none.
long AudioConnection(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.Handle("conn");
  return conn > 0 ? conn : plugin.GetSelectedConn();
}

void OpenAudio(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = AudioConnection(plugin, arguments);
  if (conn <= 0) return;
  plugin.contexts().SetModuleAllowAudio(conn, true);
  plugin.SetAudioConnection(conn);
}

void CloseAudio(DemoInstance& plugin, const PageArguments& arguments) {
  GLES_V2_StopAudio();
  const long conn = AudioConnection(plugin, arguments);
  if (conn <= 0) return;
  plugin.contexts().SetModuleAllowAudio(conn, false);
  plugin.SetAudioConnection(0);
}

void SearchDevice(DemoInstance& plugin, const PageArguments&) {
  SearchDevices(plugin);
}

template <size_t Size>
void CopyText(char (&to)[Size], const std::string& text) {
  std::copy_n(text.c_str(), std::min(text.size(), Size - 1), to);
}

void GetChannelNumber(DemoInstance& plugin, const PageArguments& arguments) {
  _roza_device_login_s device{};
  CopyText(device.uid, arguments.Text("uid"));
  CopyText(device.user, arguments.Text("user"));
  CopyText(device.pwd, arguments.Text("pwd"));
  SetOnlineCheckReceiver(&plugin);
  roza_online(&device);
}

constexpr Command kCommands[] = {
    {"capturepicture", CapturePicture}, {"startrecord", StartRecord},
    {"stoprecord", StopRecord},         {"senddata", SendData},
    {"SearchDevice", SearchDevice},     {"roza_get_channel_number", GetChannelNumber},
    {"openaudio", OpenAudio},           {"closeaudio", CloseAudio},
};

}  // namespace

std::span<const Command> MediaCommands() {
  return kCommands;
}
