// One device of a connection, from the connect until the page disconnects.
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

// Carries out the page's requests to one device. Its thread, "conn_task", carries them out in order
// and is the only thread that waits for the device. No other thread waits for this one.
//
// After Disconnect, the device can't reach the connection any more. The thread still carries out
// the requests that must not be lost, for example to stop the camera's motors. Then it closes the
// device and ends.
//
// All functions may be called from any thread, and have no effect after Disconnect. Only Call,
// HangUp and SendAudioPacket wait for the device.
class Device : public std::enable_shared_from_this<Device> {
 public:
  Device(Target target, const Environment& environment, FrameIntake& frames,
         DecodeThread& decodeThread);

  // Starts the thread, which connects to the device. If earlier connections to the same device are
  // still closing, the thread first gives them a moment to finish.
  void StartConnecting();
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
  // Pauses or continues the playback when the free space for frames has changed.
  void UpdateThrottling();

  void CtrlPTZ(int action, int channel, bool start, int param1, int param2);
  void SendData(std::string_view data);
  void PullAlarmmsg(int type, int channel, long ticket);
  void OperateDeviceFile(int operation, int argument, std::string_view name);

  // Send speech to the device. These functions wait for the device and return the connector's
  // result, or -1 if the device isn't connected.
  int Call(int channel);
  int HangUp();
  int SendAudioPacket(const TalkPacket& packet);

  // Runs a task on the decode thread. If earlier requests still have to change the view, the task
  // waits for them. Set "namesDownloadFile" if the task sets the file name that a download may be
  // waiting for.
  void PostToPlayer(DecodeThread::Task task, bool namesDownloadFile = false);

  // Returns whether device_link was needed after the first device library had failed.
  bool UsesFallbackLibrary() const { return usesFallbackLibrary_; }

 private:
  // How a request affects what the connection shows.
  enum class ViewEffect {
    kNone,
    kUsesView,
    kChangesView,
    // The request shows something else. Earlier requests that only change the view needn't be
    // carried out.
    kOpensView,
  };
  struct Request {
    std::function<void()> run;
    ViewEffect viewEffect = ViewEffect::kNone;
    // If true, the request is carried out even after the page has disconnected.
    bool runsAfterDisconnect = false;
    // The result of DecodeThread::HoldFrames, or 0. Released when the request has been carried out.
    int frameHold = 0;
  };

  struct Search {
    int start;
    int end;
    int channel;
    int nextStart = start;  // the time from which the search continues
    std::vector<Recording> found{};
  };

  void QueueRequest(Request request);
  void RunThread();
  std::optional<Request> WaitForNextRequest();
  bool IsFirstRequestObsolete() const;
  bool HasNewRequestOrDisconnect();
  // Returns whether the thread still has to use the device. False once the page has disconnected
  // and no request is left.
  bool IsStillNeeded();
  void WaitUntil(base::Clock::time_point time);
  void WaitUntilClosed(base::milliseconds timeout);
  void CancelOperation();
  void Close();

  // --- Only called on "conn_task"

  bool Connect();
  int TryConnect(bool useToken);
  void LogConnectStep(const char* step, int result) const;
  void OpenConnector(DeviceLibrary library);
  void CloseConnector();

  void DoOpenChannel(int channel, int stream);
  void CloseLiveChannel();
  int RequestLiveChannel(bool open);
  void DoSearchRec();
  bool SearchNextPart(Search& search);
  void DoStartPlayback(int start, int end, int channel);
  void DoStartDownload(int start, int end, int channel, base::Clock::time_point requestTime);
  void StartPendingDownload();
  bool StartDevicePlayback(StreamMode mode, int start, int end, int channel);
  void DoStopPlayback();
  void StopDevicePlayback();
  void PauseOrContinuePlayback();
  void DoSendData(const std::string& data);
  void DestroyVcon(void* vcon);
  void DoOperateDeviceFile(const std::string& request);

  bool SwitchStream(StreamMode mode, int channel = -1,
                    base::Clock::time_point requestTime = base::Clock::now());
  void ReturnToLiveVideo();
  void ReleaseFrameHold();
  void ReportStatus(Status status);

  // Calls an operation of the connector. Only one operation runs at a time.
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
  // The connection's frame buffer and decode thread, which must not be used after Disconnect.
  FrameIntake& frames_;
  DecodeThread& decodeThread_;
  std::atomic<bool> usesFallbackLibrary_ = false;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::deque<Request> requests_;
  // The request that is being carried out. At first, this is the connect.
  std::optional<Request> running_ = Request{.run = {}, .viewEffect = ViewEffect::kChangesView};
  // Starts the download. Set while a download is waiting for the name of its file.
  std::function<void()> pendingDownload_;
  base::Clock::time_point downloadStartTime_;
  bool isDisconnectRequested_ = false;
  base::Clock::time_point disconnectTime_;
  // "conn_task" also reads this flag without locking mutex_.
  std::atomic<bool> isCancelled_ = false;
  bool isClosed_ = false;
  // Guarded by mutex_ as well. Only "conn_task" changes eventForwarder_ and connector_, so this
  // thread can read them without the lock.
  std::shared_ptr<DeviceEventForwarder> eventForwarder_;
  std::unique_ptr<DED2UManager> connector_;

  std::mutex connectorMutex_;  // locked while the connector carries out an operation
  // Locked while the connector is being cancelled, so that it isn't destroyed during this time.
  std::mutex cancelMutex_;
  std::atomic<bool> isConnected_ = false;

  // Only used by "conn_task":
  int frameHold_ = 0;  // released when the current request has been carried out
  // Data channels that are waiting for an answer, the oldest first.
  std::deque<void*> answerVcons_;
  void* fileVcon_ = nullptr;
  std::deque<Search> searches_;  // the first element is the running search
  struct Channel {
    int channel;
    int stream;
  };
  std::optional<Channel> liveChannel_;  // the live video that is open on the device
  std::optional<Channel> pausedLiveChannel_;
  // kPlayback or kDownload while a recording is being played or downloaded.
  StreamMode playbackMode_ = StreamMode::kNothing;
  bool isDevicePlaying_ = false;
  bool isPausedByPage_ = false;
  bool isDevicePaused_ = false;
  // The time from which the device can send other video.
  base::Clock::time_point deviceReadyTime_;
};

}  // namespace connection
