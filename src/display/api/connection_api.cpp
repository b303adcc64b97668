// The exported functions that control device connections, and the callbacks that report events of
// the connections to applications.
#include "base/log.h"
#include "display/api/window_lookup.h"
#include "display/connector_manager.h"
#include "media/audio_output.h"

namespace {

// Passes all events to the callbacks that an application has set. Callbacks that are null aren't
// called.
class CallbackDelivery : public Delivery {
 public:
  explicit CallbackDelivery(const GLES_Callback& callbacks) : callbacks_(callbacks) {}

  void OnPicture(long conn, int window, const connection::Picture& picture) override {
    Delivery::OnPicture(conn, window, picture);
    CallIfSet(callbacks_.onRawFrame, ManagerHandle(), picture.rgba.get(),
              4 * picture.width * picture.height, picture.width, picture.height, conn,
              callbacks_.user);
  }
  bool NeedsPicturesOfHiddenVideo() const override { return callbacks_.onRawFrame != nullptr; }

  void OnFirstFrame(long conn, const connection::Picture& picture) override {
    CallIfSet(callbacks_.onFirstFrame, ManagerHandle(), picture.wallMode, picture.width,
              picture.height, conn, callbacks_.user);
  }
  void OnConnected(long conn) override {
    CallIfSet(callbacks_.onConnected, ManagerHandle(), conn, callbacks_.user);
  }
  void OnDisconnected(long conn, int error) override {
    CallIfSet(callbacks_.onDisconnected, ManagerHandle(), conn, error, callbacks_.user);
  }
  void OnSearchRecData(long conn, const connection::Recording& found, bool last) override {
    CallIfSet(callbacks_.onSearchRecData, ManagerHandle(), static_cast<int>(found.start),
              static_cast<int>(found.end), static_cast<int>(found.type), conn, last,
              callbacks_.user);
  }
  void OnPlaybackTimeUpdate(long conn, uint64_t ms, long seconds) override {
    CallIfSet(callbacks_.onPlaybackUpdateTime, ManagerHandle(), ms, seconds, conn, callbacks_.user);
  }
  void OnLoadDownProgressUpdate(long conn, uint64_t ms, long progress) override {
    CallIfSet(callbacks_.onLoadDownProgressUpdate, ManagerHandle(), ms, progress, conn,
              callbacks_.user);
  }
  void OnVconData(long conn, std::string_view data) override {
    CallIfSet(callbacks_.onVconData, ManagerHandle(), data.data(), static_cast<int>(data.size()),
              conn, callbacks_.user);
  }
  void OnAudioData(long conn, std::span<const int16_t> pcm) override {
    CallIfSet(callbacks_.onAudioData, conn, reinterpret_cast<const char*>(pcm.data()),
              static_cast<int>(pcm.size_bytes()), callbacks_.user);
  }
  void OnFisheyeNotify(long conn, int installMode) override {
    CallIfSet(callbacks_.onFisheyeNotify, conn, installMode, callbacks_.user);
  }

 private:
  template <typename... Parameters, typename... Arguments>
  static void CallIfSet(void (*handler)(Parameters...), Arguments... arguments) {
    if (handler) handler(arguments...);
  }

  const GLES_Callback callbacks_;
};

}  // namespace

GLES_ConnectorManager* GLES_V2_CreateConnectorManager(void*, GLES_Callback* callbacks) {
  return new GLES_ConnectorManager(
      std::make_unique<CallbackDelivery>(callbacks ? *callbacks : GLES_Callback{}));
}

void GLES_V2_DestroyConnectorManager(GLES_ConnectorManager* manager) {
  delete manager;
}

long GLES_V2_CreateConnector(GLES_ConnectorManager* manager) {
  return manager ? manager->connections.CreateConnector() : 0;
}

void GLES_V2_DestroyConnector(GLES_ConnectorManager* manager, long conn) {
  if (!manager) return;
  if (manager->connections.IsVideoRequested(conn)) manager->CloseVideo(conn);
  manager->connections.DestroyConnector(conn);
}

void GLES_V2_ConnectDevice(GLES_ConnectorManager* manager, long conn, const char* connstr,
                           const char* verify) {
  if (manager) manager->connections.Connect(TextOrEmpty(connstr), TextOrEmpty(verify), conn);
}

void GLES_V2_DisconnectDevice(GLES_ConnectorManager* manager, long conn) {
  if (manager) manager->connections.Disconnect(conn);
}

long GLES_V2_ConnectVideo(GLES_ConnectorManager* manager, const char* connstr, const char* verify,
                          int channel, int stream, int window) {
  if (!manager || !manager->CanOpenVideoIn(window)) return 0;
  const long conn = manager->connections.CreateConnector();
  manager->connections.Connect(TextOrEmpty(connstr), TextOrEmpty(verify), conn);
  manager->OpenVideo({channel, stream, window}, conn);
  return conn;
}

// Ignores the window number that the caller passes, because that window may show another device by
// now. Clears the connection's own window.
void GLES_V2_DisconnectVideo(GLES_ConnectorManager* manager, int, int, int, long conn) {
  if (manager) manager->DisconnectVideo(conn);
}

void GLES_V2_OpenVideo(GLES_ConnectorManager* manager, int channel, int stream, int window,
                       long conn) {
  if (manager) manager->OpenVideo({channel, stream, window}, conn);
}

void GLES_V2_CloseVideo(GLES_ConnectorManager* manager, int, int, long conn) {
  if (manager) manager->CloseVideo(conn);
}

void GLES_V2_ChangeStreamVideo(GLES_ConnectorManager* manager, int channel, int, int newStream,
                               int window, long conn) {
  if (manager) manager->ChangeStream({channel, newStream, window}, conn);
}

void GLES_V2_SearchRecrod(GLES_ConnectorManager* manager, int start, int end, int channel,
                          long conn) {
  if (manager) manager->connections.SearchRec(start, end, channel, conn);
}

void GLES_V2_StartPlayback(GLES_ConnectorManager* manager, int start, int end, int channel,
                           int window, long conn) {
  if (manager) manager->StartPlayback({start, end, channel, window}, conn);
}

void GLES_V2_StopPlayback(GLES_ConnectorManager* manager, int, int window, long conn) {
  if (manager) manager->StopPlayback(window, conn);
}

void GLES_V2_PausePlayback(GLES_ConnectorManager* manager, int, long conn) {
  if (manager) manager->connections.PausePlayback(conn);
}

void GLES_V2_ContinuePlayback(GLES_ConnectorManager* manager, int, long conn) {
  if (manager) manager->connections.ResumePlayback(conn);
}

void GLES_V2_PausePlaybackEx(GLES_ConnectorManager* manager, int, int, long conn) {
  if (manager) manager->connections.DecoderPause(conn);
}

void GLES_V2_ContinuePlaybackEx(GLES_ConnectorManager* manager, long conn) {
  if (manager) manager->connections.DecoderResume(conn);
}

void GLES_V2_StartDownloadPlayback(GLES_ConnectorManager* manager, int channel, long conn,
                                   long start, long end) {
  if (!manager) return;
  manager->connections.DownloadStartPlayback(static_cast<int>(start), static_cast<int>(end),
                                             channel, conn);
}

void GLES_V2_StopDownloadPlayback(GLES_ConnectorManager* manager, int, long conn) {
  if (manager) manager->connections.DownloadStopPlayback(conn);
}

// These two functions do nothing, because a download can't be paused.
void GLES_V2_PauseDownloadPlayback(GLES_ConnectorManager*, int, long) {}
void GLES_V2_ContinueDownloadPlayback(GLES_ConnectorManager*, int, long) {}

void GLES_V2_CapturePicture(GLES_ConnectorManager* manager, long conn, const char* path) {
  if (manager) manager->connections.CaptureImage(TextOrEmpty(path), true, conn);
}

void GLES_V2_StartRecord(GLES_ConnectorManager* manager, long conn, const char* path) {
  if (manager) manager->connections.StartRecord(TextOrEmpty(path), conn);
}

void GLES_V2_StopRecord(GLES_ConnectorManager* manager, long conn) {
  if (manager) manager->connections.StopRecord(conn);
}

void GLES_V2_(GLES_ConnectorManager* manager, long conn) {
  GLES_V2_StopRecord(manager, conn);
}

void GLES_V2_SendData(GLES_ConnectorManager* manager, const char* data, int length, long conn,
                      int) {
  if (!manager || length < 0 || (!data && length > 0)) return;
  manager->connections.SendData({data, static_cast<size_t>(length)}, conn);
}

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

void GLES_V2_EnableAudio(GLES_ConnectorManager*, ...) {}

void GLES_V2_PlayAudio(const char* pcm, int bytes) {
  if (!pcm || bytes <= 0) return;
  KE_OpenAL::SharedInstance().openAudio(
      {reinterpret_cast<const int16_t*>(pcm), bytes / sizeof(int16_t)});
}

void GLES_V2_StopAudio() {
  base::pluginLog(base::kLogDetail, "GLES_V2_StopAudio .");
  KE_OpenAL::SharedInstance().clearQueue();
}
