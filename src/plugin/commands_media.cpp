// The page commands for snapshots, recordings, the data channel and sound.
#include "media/audio_output.h"
#include "plugin/commands.h"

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

// Returns the connection that the command names. If it names none, returns the connection in the
// selected window, or 0.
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

constexpr Command kCommands[] = {
    {"capturepicture", CapturePicture}, {"startrecord", StartRecord},
    {"stoprecord", StopRecord},         {"senddata", SendData},
    {"openaudio", OpenAudio},           {"closeaudio", CloseAudio},
};

}  // namespace

std::span<const Command> MediaCommands() {
  return kCommands;
}
