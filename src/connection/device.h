// One device, from the connect until the page goes on.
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

// Carries out the connection's requests in order on a thread of its own, "conn_task". It alone waits
// for the device, for as long as that takes, and nobody waits for it. When the page goes on, the
// connection leaves the device: that then no longer reaches it, does what it still owes (motors are
// to stop), closes in the background and is gone.
//
// Any thread may call it; once the connection has left, nothing has an effect. Only Call, HangUp and
// SendAudioPacket wait.
class Device : public std::enable_shared_from_this<Device> {
 public:
  Device(Target target, const Environment& environment, FrameIntake& frames, DecodeThread& decode);

  // Connects, once those who have left the same device have closed, or a moment later.
  void Start();
  void Leave();

  void OpenChannel(int channel, int stream);
  void CloseChannel();
  void PauseLive();
  void ResumeLive();

  void SearchRec(int start, int end, int channel);
  void StartPlayback(int start, int end, int channel);
  void DownloadStartPlayback(int start, int end, int channel);
  void StopPlayback();  // or the download
  void PausePlayback(bool on);
  void Throttle();  // the room for frames has changed

  void CtrlPTZ(int action, int channel, bool start, int param1, int param2);
  void SendData(std::string_view data);
  void PullAlarmmsg(int type, int channel, long ticket);
  void OperateDeviceFile(int operation, int argument, std::string_view name);

  // The connector's results; -1 when not connected.
  int Call(int channel);
  int HangUp();
  int SendAudioPacket(const TalkPacket& packet);

  // Does something with the player: at once, unless that would change the order of what is seen. A
  // download waits until its file has been named.
  void Do(DecodeThread::Task task, bool namesFile = false);

  bool HasFallenBack() const { return hasFallenBack_; }  // to the other device library

 private:
  // What a request has to do with the picture.
  enum class View {
    kNone,
    kUses,
    kChanges,
    kOpens,  // shows something else: what was asked for just before is no longer wanted
  };
  struct Request {
    std::function<void()> run;
    View view = View::kNone;
    bool isOwed = false;  // also when the page has left
    int hold = 0;         // of the frames, until the request has been carried out
  };

  struct Search {
    int start;
    int end;
    int channel;
    int next = start;  // of what is still to be asked for
    std::vector<Recording> found{};
  };

  void Queue(Request request);
  void Run();
  std::optional<Request> Next();
  bool IsFirstSuperseded() const;
  bool HasNews();
  bool IsWanted();  // somebody still waits for what the device does
  void WaitUntil(base::Clock::time_point time);
  void WaitForEnd(base::milliseconds limit);
  void Cancel();
  void End();

  // --- On "conn_task"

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

  // A request to the device; only one is under way at a time.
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
  FrameIntake& frames_;  // of the connection: not to be used once it has left
  DecodeThread& decode_;
  std::atomic<bool> hasFallenBack_ = false;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::deque<Request> requests_;
  std::optional<Request> running_ =
      Request{.run = {}, .view = View::kChanges};  // first, the connect
  std::function<void()> download_;                 // whose file has no name yet
  base::Clock::time_point downloadDue_;
  bool hasLeft_ = false;
  base::Clock::time_point leftAt_;
  std::atomic<bool> isCancelled_ = false;  // the thread reads it without the lock, too
  bool hasEnded_ = false;
  // Changed by "conn_task" alone, which therefore needs no lock to read them:
  std::shared_ptr<DeviceLine> line_;
  std::unique_ptr<DED2UManager> connector_;

  std::mutex operations_;  // held while the connector works
  std::mutex cancelling_;  // held while it is cancelled: it stays until then
  std::atomic<bool> isConnected_ = false;

  // Of "conn_task" alone:
  int hold_ = 0;             // the frames' hold that ends with the request being carried out
  std::deque<void*> vcons_;  // data channels that await their answers, the oldest first
  void* fileVcon_ = nullptr;
  std::deque<Search> searches_;  // the first one is under way
  struct Channel {
    int channel;
    int stream;
  };
  std::optional<Channel> live_;  // as opened at the device
  std::optional<Channel> pausedLive_;
  Mode playing_ = Mode::kNothing;  // playback or download
  bool deviceIsPlaying_ = false;
  bool pausedByPage_ = false;
  bool deviceIsPaused_ = false;
  base::Clock::time_point deviceIsReady_;  // to send another stream
};

}  // namespace connection
