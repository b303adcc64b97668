// Devices and their video: each function hands a request on and, where a window is named, makes
// that window ready for what comes.
#include "display/holder.h"
#include "display/render_state.h"

namespace {

// The window of the holder's render state; null for none.
WindowInUse FindWindow(GLES_ConnectorManager* holder, int window) {
  return FindWindow(holder->delivery.RenderState(), window);
}

// Back to the plain view without a picture.
void EmptyWindow(GLES_ConnectorManager* holder, int window) {
  const auto view = FindWindow(holder, window);
  if (!view) return;
  holder->delivery.RenderState()->queue.CloseWindow(window);
  view->CloseVideoLoading();
  view->ClearAnimation();
  view->SwitchMode(0, false);
  view->ClearPicture();
}

// The window gets a fresh view without a picture, and its loading ring, and takes pictures from now
// on. The one that the connection leaves would keep its last picture for ever.
void AwaitVideo(GLES_ConnectorManager* holder, int window, long conn) {
  if (const int former = holder->manager->GetScreenIndex(conn); former != window) {
    EmptyWindow(holder, former);
  }
  const auto view = FindWindow(holder, window);
  if (!view) return;
  view->ResetPosition();
  view->ConnectVideoLoading();
  GlQueue& queue = holder->delivery.RenderState()->queue;
  queue.OpenWindow(window);
  queue.ShowPicture(window, {});
}

bool IsConnection(GLES_ConnectorManager* holder, long conn) {
  constexpr int kNoConnection = -2;
  return holder && holder->manager->GetChannel(conn) != kNoConnection;
}

// Pages may name a window one above the layout's last, and any that is to be seen: a maximised one,
// or one of a later page.
bool LayoutTakes(GLES_ConnectorManager* holder, int window) {
  if (window < 0 || window >= kWindowCount) return false;
  const GLES_STRUCT* state = holder->delivery.RenderState();
  return !state || window <= WindowsInLayout(state->layout) ||
         window <= WindowsInLayout(state->UpcomingLayout()) || state->WindowRect(window);
}

}  // namespace

GLES_ConnectorManager* GLES_V2_CreateConnectorManager(void*, GLES_Callback* callbacks) {
  return new GLES_ConnectorManager(*callbacks);
}

void GLES_V2_DestroyConnectorManager(GLES_ConnectorManager* holder) {
  delete holder;
}

long GLES_V2_CreateConnector(GLES_ConnectorManager* holder) {
  return holder ? holder->manager->CreateConnector() : 0;
}

void GLES_V2_DestroyConnector(GLES_ConnectorManager* holder, long conn) {
  if (holder) holder->manager->DestroyConnector(conn);
}

void GLES_V2_ConnectDevice(GLES_ConnectorManager* holder, long conn, const char* connstr,
                           const char* verify) {
  if (holder) holder->manager->Connect(connstr, verify, conn);
}

void GLES_V2_DisconnectDevice(GLES_ConnectorManager* holder, long conn) {
  if (holder) holder->manager->Disconnect(conn);
}

long GLES_V2_ConnectVideo(GLES_ConnectorManager* holder, const char* connstr, const char* verify,
                          int channel, int stream, int window) {
  if (!holder || !LayoutTakes(holder, window)) return 0;
  const long conn = holder->manager->CreateConnector();
  holder->manager->Connect(connstr, verify, conn);
  GLES_V2_OpenVideo(holder, channel, stream, window, conn);
  return conn;
}

// The window that counts is the connection's own: another device may be in the one named.
void GLES_V2_DisconnectVideo(GLES_ConnectorManager* holder, int, int, int, long conn) {
  if (!holder) return;
  const auto view = FindWindow(holder, holder->manager->GetScreenIndex(conn));
  holder->manager->CloseChannel(conn);
  holder->manager->Disconnect(conn);
  if (view) view->CloseVideoLoading();
}

void GLES_V2_OpenVideo(GLES_ConnectorManager* holder, int channel, int stream, int window,
                       long conn) {
  if (!IsConnection(holder, conn) || !LayoutTakes(holder, window)) return;
  AwaitVideo(holder, window, conn);
  holder->manager->OpenChannel(stream, channel, window, conn);
}

void GLES_V2_CloseVideo(GLES_ConnectorManager* holder, int, int, long conn) {
  if (!holder) return;
  const int window = holder->manager->GetScreenIndex(conn);
  holder->manager->CloseChannel(conn);
  EmptyWindow(holder, window);
}

void GLES_V2_ChangeStreamVideo(GLES_ConnectorManager* holder, int channel, int, int newStream,
                               int window, long conn) {
  if (!IsConnection(holder, conn) || window < 0 || window >= kWindowCount) return;
  // In its own window the last picture stays until the new stream has one.
  if (holder->manager->GetScreenIndex(conn) != window) AwaitVideo(holder, window, conn);
  holder->manager->OpenChannel(newStream, channel, window, conn);
}

void GLES_V2_SearchRecrod(GLES_ConnectorManager* holder, int start, int end, int channel,
                          long conn) {
  if (holder) holder->manager->SearchRec(start, end, channel, conn);
}

void GLES_V2_StartPlayback(GLES_ConnectorManager* holder, int start, int end, int channel,
                           int window, long conn) {
  if (!IsConnection(holder, conn) || window < 0 || window >= kWindowCount) return;
  AwaitVideo(holder, window, conn);
  holder->manager->StartPlayback(start, end, channel, window, conn);
}

void GLES_V2_StopPlayback(GLES_ConnectorManager* holder, int, int window, long conn) {
  if (!holder || window < 0 || window >= kWindowCount) return;
  holder->manager->StopPlayback(conn);
  // Another device may be there by now.
  const long shown = holder->manager->GetShownIn(window);
  if (shown == 0 || shown == conn) EmptyWindow(holder, window);
}

void GLES_V2_PausePlayback(GLES_ConnectorManager* holder, int, long conn) {
  if (holder) holder->manager->PausePlayback(conn);
}

void GLES_V2_ContinuePlayback(GLES_ConnectorManager* holder, int, long conn) {
  if (holder) holder->manager->ResumePlayback(conn);
}

void GLES_V2_PausePlaybackEx(GLES_ConnectorManager* holder, int, int, long conn) {
  if (holder) holder->manager->DecoderPause(conn);
}

void GLES_V2_ContinuePlaybackEx(GLES_ConnectorManager* holder, long conn) {
  if (holder) holder->manager->DecoderResume(conn);
}

void GLES_V2_StartDownloadPlayback(GLES_ConnectorManager* holder, int channel, long conn,
                                   long start, long end) {
  if (!holder) return;
  holder->manager->DownloadStartPlayback(static_cast<int>(start), static_cast<int>(end), channel,
                                         conn);
}

void GLES_V2_StopDownloadPlayback(GLES_ConnectorManager* holder, int, long conn) {
  if (holder) holder->manager->DownloadStopPlayback(conn);
}

// A download always runs through: there is nothing to pause.
void GLES_V2_PauseDownloadPlayback(GLES_ConnectorManager*, int, long) {}
void GLES_V2_ContinueDownloadPlayback(GLES_ConnectorManager*, int, long) {}

void GLES_V2_CapturePicture(GLES_ConnectorManager* holder, long conn, const char* path) {
  if (holder) holder->manager->CaptureImage(path, true, conn);
}

void GLES_V2_StartRecord(GLES_ConnectorManager* holder, long conn, const char* path) {
  if (holder) holder->manager->StartRecord(path, conn);
}

void GLES_V2_StopRecord(GLES_ConnectorManager* holder, long conn) {
  if (holder) holder->manager->StopRecord(conn);
}

void GLES_V2_(GLES_ConnectorManager* holder, long conn) {
  GLES_V2_StopRecord(holder, conn);
}

void GLES_V2_SendData(GLES_ConnectorManager* holder, const char* data, int length, long conn, int) {
  if (holder) holder->manager->SendData({data, static_cast<size_t>(length)}, conn);
}

void GLES_V2_EnableAudio(GLES_ConnectorManager*, ...) {}

int GLES_V2_PtzCtrl(ConnectManager2** manager, int channel, int command, long conn) {
  if (!manager) return -1;
  (*manager)->PtzCtrl(command, channel, conn);
  return 0;
}

int GLES_V2_PtzCtrl2(ConnectManager2** manager, int channel, int command, int param1, int param2,
                     long conn) {
  if (!manager) return -1;
  (*manager)->PtzCtrl2(command, channel, param1, param2, conn);
  return 0;
}

int GLES_V2_StopPtz(ConnectManager2** manager, int channel, long conn) {
  if (!manager) return -1;
  (*manager)->StopPTZ(channel, conn);
  return 0;
}

void GLES_V2_UpdateCircle(ConnectManager2** manager, int radius, int x, int y, long conn) {
  if (manager) (*manager)->UpdateCircleCenter(radius, x, y, conn);
}
