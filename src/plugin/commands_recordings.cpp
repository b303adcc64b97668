// Handles the web page's commands that search, play and download the recordings on a device. Times
// are in seconds since 1970.
#include "plugin/commands.h"

namespace {

void SearchRecordings(DemoInstance& plugin, const PageArguments& arguments, int channel,
                      long conn) {
  plugin.connections().SearchRec(arguments.GetInteger("starttime"), arguments.GetInteger("endtime"),
                                 channel, conn);
}

void SearchRecord(DemoInstance& plugin, const PageArguments& arguments) {
  SearchRecordings(plugin, arguments, arguments.GetInteger("channel"),
                   arguments.GetConnectionHandle("conn"));
}

// Connects to a device and searches for its recordings. No window shows the connection yet, so its
// events contain the page's argument "ctx" in place of a window number.
void ConnectAndSearchRecord(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = plugin.handleConnect(arguments, arguments.GetInteger("ctx"));
  SearchRecordings(plugin, arguments, arguments.GetByteChannel("channel"), conn);
}

bool PlayRecording(DemoInstance& plugin, const PageArguments& arguments, int window, long conn) {
  return plugin.videoManager().StartPlayback({.start = arguments.GetInteger("starttime"),
                                              .end = arguments.GetInteger("endtime"),
                                              .channel = arguments.GetInteger("channel"),
                                              .window = window},
                                             conn);
}

void StartPlayback(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.GetConnectionHandle("conn");
  const int window = GetWindowOrSelected(plugin, arguments.GetInteger("winIndex"));
  OpenVideoInWindow(window, conn, plugin,
                    [&] { return PlayRecording(plugin, arguments, window, conn); });
}

void ConnectAndPlayback(DemoInstance& plugin, const PageArguments& arguments) {
  const int window = plugin.renderState().SelectedWindow();
  PlayRecording(plugin, arguments, window, plugin.handleConnect(arguments, window));
}

void StopPlayback(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.GetConnectionHandle("conn");
  if (conn > 0)
    plugin.videoManager().StopPlayback(plugin.pageContexts().GetModuleWinIndex(conn), conn);
}

// Freezes the picture. The device continues to send video.
void PausePlayback(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.connections().DecoderPause(arguments.GetConnectionHandle("conn"));
}

void ContinuePlayback(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.connections().DecoderResume(arguments.GetConnectionHandle("conn"));
}

void StartDownload(DemoInstance& plugin, const PageArguments& arguments) {
  // If live video of this connection is still waiting to be opened, cancel it. Opening it later
  // would end the download.
  plugin.videoManager().CancelWaitingVideo(arguments.GetConnectionHandle("conn"));
  plugin.connections().DownloadStartPlayback(
      arguments.GetInteger("starttime"), arguments.GetInteger("endtime"),
      arguments.GetInteger("channel"), arguments.GetConnectionHandle("conn"));
}

void StopDownload(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.connections().DownloadStopPlayback(arguments.GetConnectionHandle("conn"));
}

// Ignores the commands that pause and continue a download, because a download can't be paused.
void IgnoreDownloadCommand(DemoInstance&, const PageArguments&) {}

constexpr Command kCommands[] = {
    {"searchrecord", SearchRecord},
    {"connectandsearchrecord", ConnectAndSearchRecord},
    {"startplayback", StartPlayback},
    {"startdownloadplayback", StartDownload},
    {"stopdownloadplayback", StopDownload},
    {"continuedownloadplayback", IgnoreDownloadCommand},
    {"pausedownloadplayback", IgnoreDownloadCommand},
    {"connectandplayback", ConnectAndPlayback},
    {"stopplayback", StopPlayback},
    {"pauseplayback", PausePlayback},
    {"continueplayback", ContinuePlayback},
};

}  // namespace

std::span<const Command> RecordingCommands() {
  return kCommands;
}
