// Search, playback and download of a device's recordings. Times are seconds since 1970.
#include "plugin/commands.h"

namespace {

void SearchRecord(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.Handle("conn");
  if (conn <= 0) return;
  GLES_V2_SearchRecrod(plugin.holder(), arguments.Integer("starttime"),
                       arguments.Integer("endtime"), arguments.Integer("channel"), conn);
}

// The page's "ctx" stands for the window too.
void ConnectAndSearchRecord(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = plugin.handleConnect(arguments, arguments.Integer("ctx"));
  GLES_V2_SearchRecrod(plugin.holder(), arguments.Integer("starttime"),
                       arguments.Integer("endtime"), arguments.Byte("channel"), conn);
}

void Play(DemoInstance& plugin, const PageArguments& arguments, int window, long conn) {
  GLES_V2_StartPlayback(plugin.holder(), arguments.Integer("starttime"),
                        arguments.Integer("endtime"), arguments.Integer("channel"), window, conn);
}

void StartPlayback(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.Handle("conn");
  if (conn <= 0) return;
  const int window = WindowOrSelected(plugin, arguments.Integer("winIndex"));
  plugin.contexts().SetModuleWinIndex(conn, window);
  Play(plugin, arguments, window, conn);
}

void ConnectAndPlayback(DemoInstance& plugin, const PageArguments& arguments) {
  const int window = plugin.SelectedWindow();
  Play(plugin, arguments, window, plugin.handleConnect(arguments, window));
}

void StopPlayback(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.Handle("conn");
  if (conn <= 0) return;
  GLES_V2_StopPlayback(plugin.holder(), arguments.Integer("channel"),
                       plugin.contexts().GetModuleWinIndex(conn), conn);
}

void PausePlayback(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.Handle("conn");
  if (conn <= 0) return;
  GLES_V2_PausePlaybackEx(plugin.holder(), arguments.Integer("channel"),
                          arguments.Integer("winIndex"), conn);
}

void ContinuePlayback(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.Handle("conn");
  if (conn > 0) GLES_V2_ContinuePlaybackEx(plugin.holder(), conn);
}

void StartDownload(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.Handle("conn");
  if (conn <= 0) return;
  GLES_V2_StartDownloadPlayback(plugin.holder(), arguments.Integer("channel"), conn,
                                arguments.Integer("starttime"), arguments.Integer("endtime"));
}

template <void (*Function)(GLES_ConnectorManager*, int channel, long conn)>
void OnDownload(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.Handle("conn");
  if (conn > 0) Function(plugin.holder(), arguments.Integer("channel"), conn);
}

constexpr Command kCommands[] = {
    {"searchrecord", SearchRecord},
    {"connectandsearchrecord", ConnectAndSearchRecord},
    {"startplayback", StartPlayback},
    {"startdownloadplayback", StartDownload},
    {"stopdownloadplayback", OnDownload<GLES_V2_StopDownloadPlayback>},
    {"continuedownloadplayback", OnDownload<GLES_V2_ContinueDownloadPlayback>},
    {"pausedownloadplayback", OnDownload<GLES_V2_PauseDownloadPlayback>},
    {"connectandplayback", ConnectAndPlayback},
    {"stopplayback", StopPlayback},
    {"pauseplayback", PausePlayback},
    {"continueplayback", ContinuePlayback},
};

}  // namespace

std::span<const Command> RecordingCommands() {
  return kCommands;
}
