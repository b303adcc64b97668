// The page commands that search, play and download a device's recordings. Times are in seconds
// since 1970.
#include "plugin/commands.h"

namespace {

void Search(DemoInstance& plugin, const PageArguments& arguments, int channel, long conn) {
  plugin.connections().SearchRec(arguments.Integer("starttime"), arguments.Integer("endtime"),
                                 channel, conn);
}

void SearchRecord(DemoInstance& plugin, const PageArguments& arguments) {
  Search(plugin, arguments, arguments.Integer("channel"), arguments.Handle("conn"));
}

// Connects to a device and searches for its recordings. The argument "ctx" is also used as the
// window.
void ConnectAndSearchRecord(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = plugin.handleConnect(arguments, arguments.Integer("ctx"));
  Search(plugin, arguments, arguments.Byte("channel"), conn);
}

bool Play(DemoInstance& plugin, const PageArguments& arguments, int window, long conn) {
  return plugin.video().StartPlayback({.start = arguments.Integer("starttime"),
                                       .end = arguments.Integer("endtime"),
                                       .channel = arguments.Integer("channel"),
                                       .window = window},
                                      conn);
}

void StartPlayback(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.Handle("conn");
  const int window = WindowOrSelected(plugin, arguments.Integer("winIndex"));
  ShowIn(window, conn, plugin, [&] { return Play(plugin, arguments, window, conn); });
}

void ConnectAndPlayback(DemoInstance& plugin, const PageArguments& arguments) {
  const int window = plugin.windows().Selected();
  Play(plugin, arguments, window, plugin.handleConnect(arguments, window));
}

void StopPlayback(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.Handle("conn");
  if (conn > 0) plugin.video().StopPlayback(plugin.contexts().GetModuleWinIndex(conn), conn);
}

// Freezes the picture, but the device continues to send.
void PausePlayback(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.connections().DecoderPause(arguments.Handle("conn"));
}

void ContinuePlayback(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.connections().DecoderResume(arguments.Handle("conn"));
}

void StartDownload(DemoInstance& plugin, const PageArguments& arguments) {
  // Forget live video that is waiting to be opened, because opening it would end the download.
  plugin.video().ForgetWaitingVideo(arguments.Handle("conn"));
  plugin.connections().DownloadStartPlayback(
      arguments.Integer("starttime"), arguments.Integer("endtime"), arguments.Integer("channel"),
      arguments.Handle("conn"));
}

void StopDownload(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.connections().DownloadStopPlayback(arguments.Handle("conn"));
}

// Ignores the commands that pause and continue a download, because a download can't be paused.
void LetDownloadRun(DemoInstance&, const PageArguments&) {}

constexpr Command kCommands[] = {
    {"searchrecord", SearchRecord},
    {"connectandsearchrecord", ConnectAndSearchRecord},
    {"startplayback", StartPlayback},
    {"startdownloadplayback", StartDownload},
    {"stopdownloadplayback", StopDownload},
    {"continuedownloadplayback", LetDownloadRun},
    {"pausedownloadplayback", LetDownloadRun},
    {"connectandplayback", ConnectAndPlayback},
    {"stopplayback", StopPlayback},
    {"pauseplayback", PausePlayback},
    {"continueplayback", ContinuePlayback},
};

}  // namespace

std::span<const Command> RecordingCommands() {
  return kCommands;
}
