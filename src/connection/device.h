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
#include "connection/device_line.h"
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
  Device(Target target, const Environment& environment, FrameIntake& frames, DecodeThread& decode);

  // Starts the thread, which connects to the device. If earlier connections to the same device are
  // still closing, the thread first gives them a moment to finish.
  void Start();
  void Leave();

  void OpenChannel(int channel, int stream);
  void CloseChannel();
  void PauseLive();
  void ResumeLive();

  void SearchRec(int start, int end, int channel);
  void StartPlayback(int start, int end, int channel);
  void DownloadStartPlayback(int start, int end, int channel);
  void StopPlayback();  // stops a playback or a download
  void PausePlayback(bool on);
  // Pauses or continues the playback when the free space for frames has changed.
  void Throttle();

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
  void Do(DecodeThread::Task task, bool namesFile = false);

  // Returns whether device_link was needed after the first device library had failed.
  bool HasFallenBack() const { return hasFallenBack_; }

 private:
  // How a request affects what the connection shows.
  enum class View {
    kNone,
    kUses,
    kChanges,
    // The request shows something else. Earlier requests that only change the view needn't be
    // carried out.
    kOpens,
  };
  struct Request {
    std::function<void()> run;
    View view = View::kNone;
    // If true, the request is carried out even after the page has disconnected.
    bool isOwed = false;
    // The result of DecodeThread::HoldFrames, or 0. Released when the request has been carried out.
    int hold = 0;
  };

  struct Search {
    int start;
    int end;
    int channel;
    int next = start;  // the time from which the search continues
    std::vector<Recording> found{};
  };

  void Queue(Request request);
  void Run();
  std::optional<Request> Next();
  bool IsFirstSuperseded() const;
  bool HasNews();
  // Returns whether the thread still has to use the device. False once the page has disconnected
  // and no request is left.
  bool IsWanted();
  void WaitUntil(base::Clock::time_point time);
  void WaitForEnd(base::milliseconds limit);
  void Cancel();
  void End();

  // --- Only called on "conn_task"

  bool Connect();
  int Reach(bool withToken);
  void LogStep(const char* step, int result) const;
  void OpenConnector(Library library);
  void CloseConnector();

  void DoOpenChannel(int channel, int stream);
  void CloseLive();
  int AskForLive(bool open);
  void DoSearchRec();
  bool SearchOn(Search& search);
  void DoStartPlayback(int start, int end, int channel);
  void DoStartDownload(int start, int end, int channel, base::Clock::time_point asked);
  void BeginDownload();
  bool Play(Mode mode, int start, int end, int channel);
  void DoStopPlayback();
  void EndPlayback();
  void ThrottlePlayback();
  void DoSendData(const std::string& data);
  void DestroyVcon(void* vcon);
  void DoOperateDeviceFile(const std::string& request);

  bool Show(Mode mode, int channel = -1, base::Clock::time_point asked = base::Clock::now());
  void ShowLiveAgain();
  void ReleaseFrames();
  void Report(Status status);

  // Calls an operation of the connector. Only one operation runs at a time.
  template <class Operation>
  auto Ask(Operation operation) {
    const std::lock_guard lock(operations_);
    return operation(*connector_);
  }
  template <class Operation>
  int AskDirectly(Operation operation);

  const Target target_;
  const ConnectorFactory makeConnector_;
  const Waits waits_;
  // The connection's frame buffer and decode thread, which must not be used after Disconnect.
  FrameIntake& frames_;
  DecodeThread& decode_;
  std::atomic<bool> hasFallenBack_ = false;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::deque<Request> requests_;
  // The request that is being carried out. At first, this is the connect.
  std::optional<Request> running_ = Request{.run = {}, .view = View::kChanges};
  // Starts the download. Set while a download is waiting for the name of its file.
  std::function<void()> download_;
  base::Clock::time_point downloadDue_;
  bool hasLeft_ = false;
  base::Clock::time_point leftAt_;
  // "conn_task" also reads this flag without locking mutex_.
  std::atomic<bool> isCancelled_ = false;
  bool hasEnded_ = false;
  // Guarded by mutex_ as well. Only "conn_task" changes eventForwarder_ and connector_, so this
  // thread can read them without the lock.
  std::shared_ptr<DeviceLine> line_;
  std::unique_ptr<DED2UManager> connector_;

  std::mutex operations_;  // locked while the connector carries out an operation
  // Locked while the connector is being cancelled, so that it isn't destroyed during this time.
  std::mutex cancelling_;
  std::atomic<bool> isConnected_ = false;

  // Only used by "conn_task":
  int hold_ = 0;  // released when the current request has been carried out
  // Data channels that are waiting for an answer, the oldest first.
  std::deque<void*> vcons_;
  void* fileVcon_ = nullptr;
  std::deque<Search> searches_;  // the first element is the running search
  struct Channel {
    int channel;
    int stream;
  };
  std::optional<Channel> live_;  // the live video that is open on the device
  std::optional<Channel> pausedLive_;
  // kPlayback or kDownload while a recording is being played or downloaded.
  Mode playing_ = Mode::kNothing;
  bool deviceIsPlaying_ = false;
  bool pausedByPage_ = false;
  bool deviceIsPaused_ = false;
  // The time from which the device can send other video.
  base::Clock::time_point deviceIsReady_;
};

}  // namespace connection
