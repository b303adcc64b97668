// The exported functions that control device connections, and the callbacks that report events of
// the connections to applications.
#include "base/log.h"
#include "display/api/arguments.h"
#include "display/connector_manager.h"
#include "media/audio_output.h"

namespace {

// Reports all events to the callbacks of an application. Callbacks that are null aren't called.
class CallbackDelivery : public Delivery {
 public:
  explicit CallbackDelivery(const GLES_Callback& page) : page_(page) {}

  void OnPicture(long conn, int window, const connection::Picture& picture) override {
    Delivery::OnPicture(conn, window, picture);
    Tell(page_.onRawFrame, Handle(), picture.rgba.get(), 4 * picture.width * picture.height,
         picture.width, picture.height, conn, page_.user);
  }
  bool TakesUnseenPictures() const override { return page_.onRawFrame != nullptr; }

  void OnFirstFrame(long conn, const connection::Picture& picture) override {
    Tell(page_.onFirstFrame, Handle(), picture.wallMode, picture.width, picture.height, conn,
         page_.user);
  }
  void OnConnected(long conn) override { Tell(page_.onConnected, Handle(), conn, page_.user); }
  void OnDisconnected(long conn, int error) override {
    Tell(page_.onDisconnected, Handle(), conn, error, page_.user);
  }
  void OnSearchRecData(long conn, const connection::Recording& found, bool last) override {
    Tell(page_.onSearchRecData, Handle(), static_cast<int>(found.start),
         static_cast<int>(found.end), static_cast<int>(found.type), conn, last, page_.user);
  }
  void OnPlaybackTimeUpdate(long conn, uint64_t ms, long seconds) override {
    Tell(page_.onPlaybackUpdateTime, Handle(), ms, seconds, conn, page_.user);
  }
  void OnLoadDownProgressUpdate(long conn, uint64_t ms, long progress) override {
    Tell(page_.onLoadDownProgressUpdate, Handle(), ms, progress, conn, page_.user);
  }
  void OnVconData(long conn, std::string_view data) override {
    Tell(page_.onVconData, Handle(), data.data(), static_cast<int>(data.size()), conn, page_.user);
  }
  void OnAudioData(long conn, std::span<const int16_t> pcm) override {
    Tell(page_.onAudioData, conn, reinterpret_cast<const char*>(pcm.data()),
         static_cast<int>(pcm.size_bytes()), page_.user);
  }
  void OnFisheyeNotify(long conn, int installMode) override {
    Tell(page_.onFisheyeNotify, conn, installMode, page_.user);
  }

 private:
  template <typename... Parameters, typename... Arguments>
  static void Tell(void (*handler)(Parameters...), Arguments... arguments) {
    if (handler) handler(arguments...);
  }

  const GLES_Callback page_;
};

}  // namespace

GLES_ConnectorManager* GLES_V2_CreateConnectorManager(void*, GLES_Callback* callbacks) {
  return new GLES_ConnectorManager(
      std::make_unique<CallbackDelivery>(callbacks ? *callbacks : GLES_Callback{}));
}

void GLES_V2_DestroyConnectorManager(GLES_ConnectorManager* holder) {
  delete holder;
}

long GLES_V2_CreateConnector(GLES_ConnectorManager* holder) {
  return holder ? holder->connections.CreateConnector() : 0;
}

void GLES_V2_DestroyConnector(GLES_ConnectorManager* holder, long conn) {
  if (!holder) return;
  if (holder->connections.IsShowing(conn)) holder->CloseVideo(conn);
  holder->connections.DestroyConnector(conn);
}

void GLES_V2_ConnectDevice(GLES_ConnectorManager* holder, long conn, const char* connstr,
                           const char* verify) {
  if (holder) holder->connections.Connect(Text(connstr), Text(verify), conn);
}

void GLES_V2_DisconnectDevice(GLES_ConnectorManager* holder, long conn) {
  if (holder) holder->connections.Disconnect(conn);
}

long GLES_V2_ConnectVideo(GLES_ConnectorManager* holder, const char* connstr, const char* verify,
                          int channel, int stream, int window) {
  if (!holder || !holder->TakesVideo(window)) return 0;
  const long conn = holder->connections.CreateConnector();
  holder->connections.Connect(Text(connstr), Text(verify), conn);
  holder->OpenVideo({channel, stream, window}, conn);
  return conn;
}

// Ignores the window number that the caller passes, because another device may be shown there. The
// connection's own window is used instead.
void GLES_V2_DisconnectVideo(GLES_ConnectorManager* holder, int, int, int, long conn) {
  if (holder) holder->DisconnectVideo(conn);
}

void GLES_V2_OpenVideo(GLES_ConnectorManager* holder, int channel, int stream, int window,
                       long conn) {
  if (holder) holder->OpenVideo({channel, stream, window}, conn);
}

void GLES_V2_CloseVideo(GLES_ConnectorManager* holder, int, int, long conn) {
  if (holder) holder->CloseVideo(conn);
}

void GLES_V2_ChangeStreamVideo(GLES_ConnectorManager* holder, int channel, int, int newStream,
                               int window, long conn) {
  if (holder) holder->ChangeStreamVideo({channel, newStream, window}, conn);
}

void GLES_V2_SearchRecrod(GLES_ConnectorManager* holder, int start, int end, int channel,
                          long conn) {
  if (holder) holder->connections.SearchRec(start, end, channel, conn);
}

void GLES_V2_StartPlayback(GLES_ConnectorManager* holder, int start, int end, int channel,
                           int window, long conn) {
  if (holder) holder->StartPlayback({start, end, channel, window}, conn);
}

void GLES_V2_StopPlayback(GLES_ConnectorManager* holder, int, int window, long conn) {
  if (holder) holder->StopPlayback(window, conn);
}

void GLES_V2_PausePlayback(GLES_ConnectorManager* holder, int, long conn) {
  if (holder) holder->connections.PausePlayback(conn);
}

void GLES_V2_ContinuePlayback(GLES_ConnectorManager* holder, int, long conn) {
  if (holder) holder->connections.ResumePlayback(conn);
}

void GLES_V2_PausePlaybackEx(GLES_ConnectorManager* holder, int, int, long conn) {
  if (holder) holder->connections.DecoderPause(conn);
}

void GLES_V2_ContinuePlaybackEx(GLES_ConnectorManager* holder, long conn) {
  if (holder) holder->connections.DecoderResume(conn);
}

void GLES_V2_StartDownloadPlayback(GLES_ConnectorManager* holder, int channel, long conn,
                                   long start, long end) {
  if (!holder) return;
  holder->connections.DownloadStartPlayback(static_cast<int>(start), static_cast<int>(end), channel,
                                            conn);
}

void GLES_V2_StopDownloadPlayback(GLES_ConnectorManager* holder, int, long conn) {
  if (holder) holder->connections.DownloadStopPlayback(conn);
}

// These two functions do nothing, because a download can't be paused.
void GLES_V2_PauseDownloadPlayback(GLES_ConnectorManager*, int, long) {}
void GLES_V2_ContinueDownloadPlayback(GLES_ConnectorManager*, int, long) {}

void GLES_V2_CapturePicture(GLES_ConnectorManager* holder, long conn, const char* path) {
  if (holder) holder->connections.CaptureImage(Text(path), true, conn);
}

void GLES_V2_StartRecord(GLES_ConnectorManager* holder, long conn, const char* path) {
  if (holder) holder->connections.StartRecord(Text(path), conn);
}

void GLES_V2_StopRecord(GLES_ConnectorManager* holder, long conn) {
  if (holder) holder->connections.StopRecord(conn);
}

void GLES_V2_(GLES_ConnectorManager* holder, long conn) {
  GLES_V2_StopRecord(holder, conn);
}

void GLES_V2_SendData(GLES_ConnectorManager* holder, const char* data, int length, long conn, int) {
  if (!holder || length < 0 || (!data && length > 0)) return;
  holder->connections.SendData({data, static_cast<size_t>(length)}, conn);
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
