// The page commands that connect, disconnect, and show live video in the windows.
#include "base/text_format.h"
#include "plugin/commands.h"

long DemoInstance::handleConnect(const PageArguments& arguments, int window) {
  long conn = pool_.TakeFree();
  if (conn == 0) {
    conn = connections().CreateConnector();
    if (conn != 0) pool_.AddInUse(conn);
  }

  PostEvent(base::Format(R"({"cmd":"OnBeforeConnect", "conn":"%lu", "winIndex":%d, "usrdata":%d})",
                         conn, window, arguments.Integer("ctx")));
  Console(base::Format("GLES_V2_CreateConnector:%lu", conn));
  if (conn == 0) return 0;
  contexts_.Add({conn, window, arguments.Byte("installmode")});

  connections().Connect(arguments.Text("connstr"), arguments.Text("verify"), conn);
  Console("GLES_V2_ConnectDevice.");
  return conn;
}

void DemoInstance::OpenVideo(const LiveVideo& video, long conn) {
  ShowIn(video.window, conn, *this, [&] { return video_->OpenVideo(video, conn); });
}

namespace {

// Returns the window in which a command opens video. Only -1 means the selected window.
int WindowToOpen(DemoInstance& plugin, const PageArguments& arguments) {
  const int window = arguments.Integer("winindex");
  return window == -1 ? plugin.windows().Selected() : window;
}

void Connect(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.handleConnect(arguments, -1);
}

void ConnectVideo(DemoInstance& plugin, const PageArguments& arguments) {
  const int window = WindowToOpen(plugin, arguments);
  if (window < 0) {
    plugin.HandleError("Invalid win index", 1);
    return;
  }
  const long conn = plugin.handleConnect(arguments, window);
  plugin.video().OpenVideo({.channel = arguments.Integer("channel"),
                            .stream = arguments.Integer("streamid"),
                            .window = window},
                           conn);
}

void OpenVideo(DemoInstance& plugin, const PageArguments& arguments) {
  const int window = WindowToOpen(plugin, arguments);
  const int channel = arguments.Byte("channel");
  const int stream = arguments.Byte("stream");
  const long conn = arguments.Handle("conn");
  plugin.Console("GLES_V2_OpenVideo..");
  plugin.OpenVideo({channel, stream, window}, conn);
  plugin.Console(base::Format("GLES_V2_OpenVideo channel:%d, stream:%d, index:%d, conn:%lu",
                              channel, stream, window, conn));
}

void CloseVideo(DemoInstance& plugin, const PageArguments& arguments) {
  if (plugin.IsMaximised()) plugin.windows().FindWindow(0)->ClearAnimation();
  plugin.video().CloseVideo(arguments.Handle("conn"));
  plugin.Console("GLES_V2_CloseVideo.");
}

// Disconnects from the device, but keeps the handle in use. Only the command "disconnect" frees the
// handle.
void DisconnectVideo(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.video().DisconnectVideo(arguments.Handle("conn"));
}

void Disconnect(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.Handle("conn");
  plugin.video().DisconnectVideo(conn);
  plugin.connections().WaitForNews(conn);  // the next connect may use the same handle
  plugin.Console("GLES_V2_DisconnectDevice.");
  if (!plugin.pool().Release(conn)) plugin.connections().DestroyConnector(conn);
  plugin.contexts().FreeModuleCtx(conn);
}

void ChangeStreamMode(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.Handle("conn");
  int window = arguments.Integer("winindex");
  if (window < 0) window = plugin.contexts().GetModuleWinIndex(conn);
  if (window < 0) return;
  const LiveVideo video{arguments.Byte("channel"), arguments.Byte("streamid"), window};
  ShowIn(window, conn, plugin, [&] { return plugin.video().ChangeStreamVideo(video, conn); });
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
