// One connection: to one device after the other, showing one thing at a time.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <thread>

#include "connection/connect_plan.h"
#include "connection/decode_thread.h"
#include "connection/device_line.h"
#include "connection/environment.h"
#include "connection/frame_intake.h"

namespace connection {

// Threads:
// - The public operations come from any thread and never wait: they queue a command.
// - "conn_task" carries the commands out, in order. It alone asks the device.
// - "conn_decode" uses the frames and makes all reports (DecodeThread).
// - The device library's threads bring frames and news (DeviceLine).
class KEConnect {
 public:
  KEConnect(long conn, Events& events, const Environment& environment);
  // Does what has been asked for, apart from new connects, and closes the device.
  ~KEConnect();

  void Connect(const std::string& connstr, const std::string& verify, Window window);
  void Disconnect();
  void OpenChannel(int channel, int stream);
  void CloseChannel();
  void PauseLive();
  void ResumeLive();

  void SearchRec(int start, int end, int channel);
  void StartPlayback(int start, int end, int channel);
  void DownloadStartPlayback(int start, int end, int channel);
  void StopPlayback();  // or the download
  void PausePlayback(bool on);

  void CtrlPTZ(int action, int channel, bool start, int param1, int param2);
  void SendData(std::string_view data);
  void Call(int channel);
  void HangUp();
  void SendAudioPacket(TalkPacket packet);
  void PullAlarmmsg(int type, int channel, long ticket);

  void DecoderPause(bool on);
  void CaptureImage(const std::string& path, bool fullSize);
  void RecordFile(const std::string& path);
  void StopRecord();
  void UpdateCircleCenter(const media::LensCircle& circle);

  void Silence() { decode_.Silence(); }
  int GetBitrate() const { return frames_.BytesPerSecond(); }

 private:
  enum class Kind {
    kConnect,
    kDisconnect,
    kOpening,  // shows something else
    kView,     // changes what is shown in another way
    kMinor,    // of no use once the page has left the device
    kDevice,   // asks the device to do something, even if the page doesn't wait for it
  };
  struct Command {
    Kind kind;
    std::function<void()> run;
    int hold = 0;  // of the frames, until the command has been carried out
  };

  void Queue(Kind kind, std::function<void()> run);
  void QueueLocal(DecodeThread::Task task);

  void HandleTaskThread();
  std::optional<Command> NextCommand();
  bool IsDeviceLeft(size_t from) const;
  bool IsFirstSuperseded() const;
  void WaitUntil(base::Clock::time_point time);

  // --- On "conn_task".
  std::optional<int> Await(const std::function<int()>& request);
  void DoConnect(const Target& target, const Window& window);
  std::optional<int> Reach(const Target& target, bool withToken);
  void DoDisconnect();
  void OpenConnector(Library library);
  void CloseConnector();

  void DoOpenChannel(int channel, int stream);
  void CloseLive();

  void DoSearchRec(int start, int end, int channel);
  void DoStartPlayback(Mode mode, int start, int end, int channel);
  void WaitForDownloadPath();
  void DoStopPlayback();
  void ThrottlePlayback();

  void DoSendData(const std::string& data);
  void DestroyVcon(void* vcon, int connector);

  void Show(Mode mode, int channel = -1);
  void ShowLiveAgain();
  void ReleaseFrames();
  void Report(Status status);

  const Environment environment_;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::deque<Command> commands_;
  std::optional<Kind> running_;
  bool stopping_ = false;

  FrameIntake frames_;
  DecodeThread decode_;

  // Of "conn_task" alone:
  int hold_ = 0;  // the frames' hold that ends with the command being carried out
  std::unique_ptr<DED2UManager> connector_;
  std::shared_ptr<DeviceLine> line_;
  int connectorNumber_ = 0;
  bool connected_ = false;
  std::set<void*> vcons_;  // data channels that await their answers

  struct Channel {
    int channel;
    int stream;
  };
  std::optional<Channel> live_;  // as opened at the device
  std::optional<Channel> pausedLive_;
  Mode playing_ = Mode::kNothing;  // playback or download
  bool pausedByPage_ = false;
  bool deviceIsPaused_ = false;
  base::Clock::time_point deviceIsReady_;  // to send another stream

  std::thread task_;
};

}  // namespace connection
