// Sends the page's requests to the device of a connection.
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "connection/connect_plan.h"
#include "connection/decode_thread.h"
#include "connection/device_event_forwarder.h"
#include "connection/environment.h"
#include "connection/frame_intake.h"

namespace connection {

// Carries out the page's requests to one device. The functions only queue a request, which the
// thread "conn_task" then sends. Only Call, HangUp and SendAudioPacket wait for the device.
//
// All functions are thread-safe, and have no effect after Disconnect.
class Device : public std::enable_shared_from_this<Device> {
 public:
  Device(Target target, const Environment& environment, FrameIntake& frames,
         DecodeThread& decodeThread);

  // Starts the thread "conn_task", which connects to the device.
  void StartConnecting();
  // Ignores everything that the device sends from now on, and disconnects in the background.
  void Disconnect();

  void OpenChannel(int channel, int stream);
  void CloseChannel();
  void PauseLiveVideo();
  void ResumeLiveVideo();

  void SearchRec(int start, int end, int channel);
  void StartPlayback(int start, int end, int channel);
  void DownloadStartPlayback(int start, int end, int channel);
  void StopPlayback();  // stops a playback or a download
  void SetPlaybackPaused(bool paused);
  // Freezes or continues the video that the page has requested most recently.
  void SetPictureFrozen(bool frozen);
  // Pauses the playback on the device if too many frames are unread. Otherwise, continues it. Must
  // be called when the result of FrameIntake::ShouldDevicePause has changed.
  void PausePlaybackWhileBufferFull();
  // Must be called when a stream has shown its first picture.
  void OnFirstPicture();

  void CtrlPTZ(int action, int channel, bool start, int speedOrPreset, int extraParameter);
  void SendData(std::string_view data);
  void PullAlarmmsg(int type, int channel, long ticket);
  void OperateDeviceFile(int operation, int argument, std::string_view name);

  // These functions control a voice call and send speech to the device. They wait for the device,
  // and return the connector's result, or -1 if the device isn't connected.
  int Call(int channel);
  int HangUp();
  int SendAudioPacket(const DeviceFrame& sound);

  // Runs a task on the decode thread, after all earlier requests that change the video. If
  // "startsPendingDownload" is true, a download that is waiting for its file name starts after the
  // task.
  void PostToPlayer(DecodeThread::Task task, bool startsPendingDownload = false);

  // Returns true if device_link is used because the first device library couldn't connect.
  bool UsesFallbackLibrary() const { return usesFallbackLibrary_; }

 private:
  // How a request affects the video that the connection receives: live video, a playback or a
  // download.
  enum class VideoEffect {
    kNone,
    // The request concerns the video that earlier requests open, for example to record it. So it
    // must be carried out after these requests.
    kUsesVideo,
    kChangesVideo,
    // The request starts a new video stream. Earlier requests to open or change video are skipped
    // if they are still queued.
    kOpensVideo,
  };
  struct Request {
    std::function<void()> run;
    VideoEffect videoEffect = VideoEffect::kNone;
    int playedChannel = -1;  // the channel whose recordings the request plays, or -1
    // If true, the request is carried out even after the page has disconnected.
    bool runsAfterDisconnect = false;
    // The id of the pause that this request ends, or 0; see DecodeThread::PauseProcessing.
    int processingPauseId = 0;
  };

  struct Search {
    int start;
    int end;
    int channel;
    int nextStart = start;  // where the next part of the search starts
    std::vector<Recording> found{};
  };

  void QueueRequest(Request request);
  int StopShowingOldVideo(int playedChannel);
  void FreezeNewStreamIfRequested();
  void ProcessRequests();
  std::optional<Request> WaitForNextRequest();
  bool IsFirstRequestObsolete() const;
  bool HasNewRequestOrDisconnect();
  // Returns false when the page has disconnected and no request is left in the queue.
  bool IsDeviceStillNeeded();
  void WaitUntilTimeOrDisconnect(base::Clock::time_point time);
  void WaitUntilClosed(base::milliseconds timeout);
  void InterruptCurrentRequest();
  void Close();

  // --- The functions below are called only on the thread "conn_task".

  bool Connect();
  int TryConnect(bool useToken);
  void LogConnectStep(const char* step, int result) const;
  void OpenConnector(DeviceLibrary library);
  void CloseConnector();

  void DoOpenChannel(int channel, int stream);
  void CloseLiveChannel();
  int OpenOrCloseLiveChannel(bool open);
  void DoSearchRec();
  bool SearchNextPart(Search& search);
  void DoStartPlayback(int start, int end, int channel);
  void PrepareDownload(int start, int end, int channel, base::Clock::time_point requestTime);
  void StartPendingDownload();
  bool StartDevicePlayback(StreamMode mode, int start, int end, int channel);
  void DoStopPlayback();
  void StopDevicePlayback();
  void SendPauseStateToDevice();
  void DoSendData(const std::string& data);
  void DestroyVcon(void* dataChannel);
  void SendFileRequest(const std::string& request);

  bool SwitchStream(StreamMode mode, int channel = -1,
                    base::Clock::time_point requestTime = base::Clock::now());
  void ReturnToLiveVideo();
  void EndProcessingPause();
  void ReportStatus(Status status);

  // Calls the operation with the connector. If another thread is using the connector, waits for it.
  template <class Operation>
  auto CallConnector(Operation operation) {
    const std::lock_guard lock(connectorMutex_);
    return operation(*connector_);
  }
  template <class Operation>
  int CallConnectorIfConnected(Operation operation);

  const Target target_;
  const ConnectorFactory makeConnector_;
  const RequestDelays delays_;
  // The connection's frame buffer and decode thread. They must not be used after Disconnect,
  // because the connection may already be destroyed.
  FrameIntake& frames_;
  DecodeThread& decodeThread_;
  std::atomic<bool> usesFallbackLibrary_ = false;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::deque<Request> requests_;
  // The request that is being carried out. At first, this represents the attempt to connect.
  std::optional<Request> running_ = Request{.run = {}, .videoEffect = VideoEffect::kChangesVideo};
  // Starts the download that is waiting for the name of its file. Empty if no download is waiting.
  std::function<void()> pendingDownload_;
  // At this time, the download starts even if the page hasn't sent a file name.
  base::Clock::time_point downloadStartTime_;
  int playedChannel_ = -1;  // the playedChannel of the newest request that changes the video
  // Whether SetPictureFrozen has frozen the most recently requested video.
  bool isPictureFrozen_ = false;
  bool isDisconnectRequested_ = false;
  base::Clock::time_point disconnectTime_;
  // Set by InterruptCurrentRequest to skip the remaining requests. The thread "conn_task" also
  // reads this flag without locking mutex_.
  std::atomic<bool> isCancelled_ = false;
  bool isClosed_ = false;
  // The following two members are also guarded by mutex_. Only the thread "conn_task" changes them,
  // so this thread may read them without locking.
  std::shared_ptr<DeviceEventForwarder> eventForwarder_;
  std::unique_ptr<DED2UManager> connector_;

  std::mutex connectorMutex_;  // locked while the connector carries out an operation
  // Locked during DED2UManager::Cancel, so that the connector isn't destroyed in the meantime.
  std::mutex cancelMutex_;
  std::atomic<bool> isConnected_ = false;

  // Used only by the thread "conn_task":

  // The id of the pause that the current request ends, or 0; see Request::processingPauseId.
  int processingPauseId_ = 0;
  // Data channels that are waiting for an answer, the oldest first.
  std::deque<void*> answerVcons_;
  void* fileVcon_ = nullptr;     // the data channel for OperateDeviceFile, or null
  std::deque<Search> searches_;  // the first element is the running search
  struct Channel {
    int channel;
    int stream;
  };
  std::optional<Channel> liveChannel_;        // the live video that is open on the device
  std::optional<Channel> pausedLiveChannel_;  // the live video that ResumeLiveVideo opens again
  // kPlayback or kDownload while a recording is being played or downloaded, otherwise kNothing.
  StreamMode playbackMode_ = StreamMode::kNothing;
  bool isDevicePlaying_ = false;
  bool isPausedByPage_ = false;
  bool isDevicePaused_ = false;
  // Until this time, the next seek waits for the first picture of the current playback.
  base::Clock::time_point firstPictureDeadline_;
  // When the device can open other video. Devices need a short pause after video was closed.
  base::Clock::time_point deviceReadyTime_;
};

}  // namespace connection
