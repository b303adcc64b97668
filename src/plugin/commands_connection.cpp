// Connect, disconnect, and live video in the windows.
#include "base/text_format.h"
#include "plugin/commands.h"

long DemoInstance::handleConnect(const PageArguments& arguments, int window) {
  long conn = pool_.TakeFree();
  if (conn == 0) {
    conn = GLES_V2_CreateConnector(holder_);
    if (conn != 0) pool_.AddInUse(conn);
  }

  PostEvent(base::Format(R"({"cmd":"OnBeforeConnect", "conn":"%lu", "winIndex":%d, "usrdata":%d})",
                         conn, window, arguments.Integer("ctx")));
  Console(base::Format("GLES_V2_CreateConnector:%lu", conn));
  if (conn == 0) return 0;
  contexts_.Add({conn, window, arguments.Byte("installmode")});

  GLES_V2_ConnectDevice(holder_, conn, arguments.Text("connstr").c_str(),
                        arguments.Text("verify").c_str());
  Console("GLES_V2_ConnectDevice.");
  return conn;
}

namespace {

constexpr int kSelectedWindow = -1;

void Connect(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.handleConnect(arguments, -1);
}

void ConnectVideo(DemoInstance& plugin, const PageArguments& arguments) {
  int window = arguments.Integer("winindex");
  if (window == kSelectedWindow) window = plugin.SelectedWindow();
  if (window < 0) {
    plugin.HandleError("Invalid win index", 1);
    return;
  }
  const long conn = plugin.handleConnect(arguments, window);
  GLES_V2_OpenVideo(plugin.holder(), arguments.Integer("channel"), arguments.Integer("streamid"),
                    window, conn);
}

void OpenVideo(DemoInstance& plugin, const PageArguments& arguments) {
  int window = arguments.Integer("winindex");
  if (window == kSelectedWindow) window = plugin.SelectedWindow();
  const int channel = arguments.Byte("channel");
  const int stream = arguments.Byte("stream");
  const long conn = arguments.Handle("conn");
  plugin.Console("GLES_V2_OpenVideo..");
  plugin.contexts().SetModuleWinIndex(conn, window);
  GLES_V2_OpenVideo(plugin.holder(), channel, stream, window, conn);
  plugin.Console(base::Format("GLES_V2_OpenVideo channel:%d, stream:%d, index:%d, conn:%lu",
                              channel, stream, window, conn));
}

void CloseVideo(DemoInstance& plugin, const PageArguments& arguments) {
  if (plugin.IsMaximised()) GLES_V2_CleanAnimation(plugin.GetGLESHandle(), 0);
  GLES_V2_CloseVideo(plugin.holder(), arguments.Integer("channel"), arguments.Integer("stream"),
                     arguments.Handle("conn"));
  plugin.Console("GLES_V2_CloseVideo.");
}

// The handle stays in use: only a disconnect gives it back.
void DisconnectVideo(DemoInstance& plugin, const PageArguments& arguments) {
  GLES_V2_DisconnectVideo(plugin.holder(), arguments.Byte("channel"), arguments.Byte("stream"),
                          WindowOrSelected(plugin, arguments.Integer("winindex")),
                          arguments.Handle("conn"));
}

void Disconnect(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.Handle("conn");
  GLES_V2_DisconnectVideo(plugin.holder(), arguments.Integer("channel"),
                          arguments.Integer("stream"), plugin.contexts().GetModuleWinIndex(conn),
                          conn);
  plugin.Console("GLES_V2_DisconnectDevice.");
  if (!plugin.pool().Release(conn)) GLES_V2_DestroyConnector(plugin.holder(), conn);
  plugin.contexts().FreeModuleCtx(conn);
}

void ChangeStreamMode(DemoInstance& plugin, const PageArguments& arguments) {
  const long conn = arguments.Handle("conn");
  if (conn <= 0) return;
  int window = arguments.Integer("winindex");
  if (window < 0) window = plugin.contexts().GetModuleWinIndex(conn);
  if (window < 0) return;
  plugin.contexts().SetModuleWinIndex(conn, window);
  GLES_V2_ChangeStreamVideo(plugin.holder(), arguments.Byte("channel"),
                            arguments.Byte("oldstreamid"), arguments.Byte("streamid"), window,
                            conn);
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
