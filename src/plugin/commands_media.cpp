// Handles the web page's commands that save snapshots, record video to files, send custom data to a
// device, and turn the sound on or off.
#include "media/audio_output.h"
#include "plugin/commands.h"

namespace {

void CapturePicture(DemoInstance& plugin, const PageArguments& arguments) {
  constexpr bool kFullSize = true;
  plugin.connections().CaptureImage(arguments.GetText("filename"), kFullSize,
                                    arguments.GetConnectionHandle("conn"));
}

void StartRecord(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.connections().StartRecord(arguments.GetText("filename"),
                                   arguments.GetConnectionHandle("conn"));
}

void StopRecord(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.connections().StopRecord(arguments.GetConnectionHandle("conn"));
}

void SendData(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.connections().SendData(arguments.GetText("data"), arguments.GetConnectionHandle("conn"));
}

// Returns the connection that the command names. If it names none, returns the connection in the
// selected window, or 0.
long GetAudioConnection(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.GetConnectionHandle("conn");
  return conn > 0 ? conn : plugin.GetSelectedConn();
}

void OpenAudio(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = GetAudioConnection(plugin, arguments);
  if (conn <= 0) return;
  plugin.pageContexts().SetModuleAllowAudio(conn, true);
  plugin.SetAudibleConnection(conn);
}

void CloseAudio(DemoInstance& plugin, const PageArguments& arguments) {
  KE_OpenAL::SharedInstance().clearQueue();
  const long conn = GetAudioConnection(plugin, arguments);
  if (conn <= 0) return;
  plugin.pageContexts().SetModuleAllowAudio(conn, false);
  plugin.SetAudibleConnection(0);
}

constexpr Command kCommands[] = {
    {"capturepicture", CapturePicture}, {"startrecord", StartRecord},
    {"stoprecord", StopRecord},         {"senddata", SendData},
    {"openaudio", OpenAudio},           {"closeaudio", CloseAudio},
};

}  // namespace

std::span<const Command> MediaCommands() {
  return kCommands;
}
