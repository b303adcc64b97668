// Handles the web page's commands that connect to devices, disconnect from them, and show their
// live video in the windows.
#include "base/text_format.h"
#include "plugin/commands.h"

long DemoInstance::handleConnect(const PageArguments& arguments, int window) {
  long conn = connectionPool_.AcquireFreeHandle();
  if (conn == 0) {
    conn = connections().CreateConnector();
    if (conn != 0) connectionPool_.AddHandleInUse(conn);
  }

  PostEvent(base::Format(R"({"cmd":"OnBeforeConnect", "conn":"%lu", "winIndex":%d, "usrdata":%d})",
                         conn, window, arguments.GetInteger("ctx")));
  WriteToConsole(base::Format("GLES_V2_CreateConnector:%lu", conn));
  if (conn == 0) return 0;
  pageContexts_.Add({conn, window, arguments.GetByte("installmode")});

  connections().Connect(arguments.GetText("connstr"), arguments.GetText("verify"), conn);
  WriteToConsole("GLES_V2_ConnectDevice.");
  return conn;
}

void DemoInstance::OpenVideo(const LiveVideo& video, long conn) {
  OpenVideoInWindow(video.window, conn, *this,
                    [&] { return videoManager_->OpenVideo(video, conn); });
}

namespace {

// Returns the number of the window in which a command opens video. If the argument "winindex" is
// -1, this is the selected window. Other negative numbers are invalid, and are returned unchanged.
int GetWindowToOpen(DemoInstance& plugin, const PageArguments& arguments) {
  const int window = arguments.GetInteger("winindex");
  return window == -1 ? plugin.renderState().SelectedWindow() : window;
}

void Connect(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.handleConnect(arguments, -1);
}

void ConnectVideo(DemoInstance& plugin, const PageArguments& arguments) {
  const int window = GetWindowToOpen(plugin, arguments);
  if (window < 0) {
    plugin.HandleError("Invalid win index", 1);
    return;
  }
  const long conn = plugin.handleConnect(arguments, window);
  plugin.videoManager().OpenVideo({.channel = arguments.GetInteger("channel"),
                                   .stream = arguments.GetInteger("streamid"),
                                   .window = window},
                                  conn);
}

void OpenVideo(DemoInstance& plugin, const PageArguments& arguments) {
  const int window = GetWindowToOpen(plugin, arguments);
  const int channel = arguments.GetByte("channel");
  const int stream = arguments.GetByte("stream");
  const long conn = arguments.GetConnectionHandle("conn");
  plugin.WriteToConsole("GLES_V2_OpenVideo..");
  plugin.OpenVideo({channel, stream, window}, conn);
  plugin.WriteToConsole(base::Format("GLES_V2_OpenVideo channel:%d, stream:%d, index:%d, conn:%lu",
                                     channel, stream, window, conn));
}

void CloseVideo(DemoInstance& plugin, const PageArguments& arguments) {
  if (plugin.HasMaximisedWindow()) plugin.renderState().FindWindow(0)->ClearAnimation();
  plugin.videoManager().CloseVideo(arguments.GetConnectionHandle("conn"));
  plugin.WriteToConsole("GLES_V2_CloseVideo.");
}

// Disconnects from the device, but the page keeps the connection's handle. Only the command
// "disconnect" frees the handle for new connections.
void DisconnectVideo(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.videoManager().DisconnectVideo(arguments.GetConnectionHandle("conn"));
}

void Disconnect(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.GetConnectionHandle("conn");
  plugin.videoManager().DisconnectVideo(conn);
  // A new connection can get the same handle immediately, and the page would think that late events
  // of the old device belong to it. So wait until no more events arrive. There are two exceptions:
  // the events about a short recording that was deleted, and about a requested snapshot. The main
  // thread doesn't wait for them, because finishing a file can take long.
  plugin.connections().WaitForRunningEventHandler(conn);
  plugin.WriteToConsole("GLES_V2_DisconnectDevice.");
  if (!plugin.connectionPool().ReleaseHandle(conn)) plugin.connections().DestroyConnector(conn);
  plugin.pageContexts().FreeModuleCtx(conn);
}

void ChangeStreamMode(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.GetConnectionHandle("conn");
  int window = arguments.GetInteger("winindex");
  if (window < 0) window = plugin.pageContexts().GetModuleWinIndex(conn);
  if (window < 0) return;
  const LiveVideo video{arguments.GetByte("channel"), arguments.GetByte("streamid"), window};
  OpenVideoInWindow(window, conn, plugin,
                    [&] { return plugin.videoManager().ChangeStream(video, conn); });
}

constexpr Command kCommands[] = {
    {"connect", Connect},
    {"connectvideo", ConnectVideo},
    {"disconnectvideo", DisconnectVideo},
    {"openvideo", OpenVideo},
    {"closevideo", CloseVideo},
    {"disconnect", Disconnect},
    {"changestreammode", ChangeStreamMode},
};

}  // namespace

std::span<const Command> ConnectionCommands() {
  return kCommands;
}
