// Pictures, recordings, the data channel, sound and device search.
#include <algorithm>

#include "media/audio_output.h"
#include "plugin/commands.h"
#include "plugin/page_events.h"
#include "plugin/search_device.h"
#include "uidl_devices/roza.h"

namespace {

void CapturePicture(DemoInstance& plugin, const PageArguments& arguments) {
  constexpr bool kFullSize = true;
  plugin.connections().CaptureImage(arguments.Text("filename"), kFullSize,
                                    arguments.Handle("conn"));
}

void StartRecord(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.connections().StartRecord(arguments.Text("filename"), arguments.Handle("conn"));
}

void StopRecord(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.connections().StopRecord(arguments.Handle("conn"));
}

void SendData(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.connections().SendData(arguments.Text("data"), arguments.Handle("conn"));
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
  KE_OpenAL::SharedInstance().clearQueue();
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
