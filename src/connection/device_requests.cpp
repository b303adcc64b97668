// The requests to a device that concern recordings, the camera's motors, speech, alarms and data
// channels.
#include <algorithm>
#include <utility>

#include "base/bytes.h"
#include "base/log.h"
#include "connection/device.h"

using base::Clock;
using base::pluginLog;

namespace connection {

// --- Record search

void Device::SearchRec(int start, int end, int channel) {
  Queue({.run = [=, this] {
    searches_.push_back({start, end, channel});
    if (searches_.size() == 1) DoSearchRec();
  }});
}

// Carries out the searches one after another, each in several parts. Other requests can be carried
// out between two parts.
void Device::DoSearchRec() {
  do {
    if (!SearchOn(searches_.front())) searches_.pop_front();
    if (searches_.empty()) return;
  } while (!HasNews());
  Queue({.run = [this] { DoSearchRec(); }});
}

// Searches the next part of the time range. Returns false if it was the last part.
bool Device::SearchOn(Search& search) {
  const auto report = [this](const Recording& recording, bool last) {
    line_->Report(
        [=](Player& player) { player.Report(&Events::OnSearchRecData, recording, last); });
  };
  const int start = search.next;
  const std::optional<int> next = Ask([&](auto& device) {
    return device.findFiles(search.channel, start, search.end, [&](const Recording& recording) {
      // A recording that continues over midnight is in the lists of both days. Report it only once.
      const bool isOld = static_cast<int>(recording.start) < start;
      if (isOld && std::ranges::count(search.found, recording) > 0) return;
      search.found.push_back(recording);
      report(recording, false);
    });
  });
  search.next = next.value_or(search.end);
  if (search.next < search.end) return true;
  pluginLog(base::kLogResult, "doSearchRec,chn:%d, count =%zu  StartTime : %d--EndTime: %d%s",
            search.channel, search.found.size(), search.start, search.end,
            next ? "" : ": the device doesn't answer");
  if (next) report({}, true);
  return false;
}

// --- Playback and download

void Device::StartPlayback(int start, int end, int channel) {
  Queue({.run = [=, this] { DoStartPlayback(start, end, channel); }, .view = View::kOpens});
}

void Device::DownloadStartPlayback(int start, int end, int channel) {
  Queue({.run = [=, this, asked = Clock::now()] { DoStartDownload(start, end, channel, asked); },
         .view = View::kChanges});
}

void Device::StopPlayback() {
  Queue({.run = [this] { DoStopPlayback(); }, .view = View::kChanges});
}

void Device::PausePlayback(bool on) {
  Queue({.run = [=, this] {
    pausedByPage_ = on;
    ThrottlePlayback();
  }});
}

void Device::Throttle() {
  Queue({.run = [this] { ThrottlePlayback(); }});
}

void Device::DoStartPlayback(int start, int end, int channel) {
  CloseLive();
  DoStopPlayback();
  WaitUntil(deviceIsReady_);
  Show(Mode::kPlayback);
  Play(Mode::kPlayback, start, end, channel);
}

// Prepares a download. The page may send the name of the file before or after the download request.
// The device starts to send when the name is known, so that the file contains the complete
// download.
void Device::DoStartDownload(int start, int end, int channel, Clock::time_point asked) {
  if (playing_ == Mode::kDownload) {
    // Don't return to live video in between, because that would discard the name of the next file.
    line_->Use([](FrameIntake& frames, DecodeThread&) { frames.Accept(Mode::kNothing); });
    EndPlayback();
  } else {
    DoStopPlayback();
  }
  WaitUntil(deviceIsReady_);
  playing_ = Mode::kDownload;
  const bool isNamed = Show(Mode::kDownload, -1, asked);
  {
    const std::lock_guard lock(mutex_);
    if (hasLeft_) return;
    downloadDue_ = Clock::now() + waits_.forDownloadPath;
    download_ = [=, this] {
      if (Play(Mode::kDownload, start, end, channel)) Report(NET_STATUS_CONNECTED);
    };
  }
  if (isNamed) BeginDownload();
}

void Device::BeginDownload() {
  std::unique_lock lock(mutex_);
  const auto download = std::exchange(download_, nullptr);
  lock.unlock();
  if (download) download();
}

bool Device::Play(Mode mode, int start, int end, int channel) {
  pluginLog(base::kLogResult,
            mode == Mode::kDownload
                ? "ke_p2p_rec_PlaybackStart, NET_PLAY_LOADDOWN StartTime:%d; mChannelNo:%d"
                : "KEConnect::DoStartPlayback  StartTime = %d; mChannelNo:%d",
            start, channel);
  if (!Ask([&](auto& device) { return device.playBackStart(channel, start, end); })) {
    pluginLog(base::kLogResult, "[connection] no playback of channel %d", channel);
    playing_ = Mode::kNothing;
    ShowLiveAgain();
    return false;
  }
  playing_ = mode;
  deviceIsPlaying_ = true;
  pausedByPage_ = false;
  deviceIsPaused_ = false;
  // Some devices start paused, and ignore the first request if it arrives too early.
  for (int i = 0; i < 2; ++i) Ask([](auto& device) { return device.playBackContinue(); });
  return true;
}

void Device::DoStopPlayback() {
  if (playing_ == Mode::kNothing) return;
  {
    const std::lock_guard lock(mutex_);
    download_ = nullptr;
  }
  const Mode stopped = std::exchange(playing_, Mode::kNothing);
  ShowLiveAgain();
  EndPlayback();
  if (stopped == Mode::kPlayback) Report(NET_STATUS_CHANNELCLOSE);
}

// Stops the playback on the device. Must be called after the connection has stopped accepting the
// frames. Otherwise, a thread of the device library may still be waiting for free space.
void Device::EndPlayback() {
  if (!std::exchange(deviceIsPlaying_, false)) return;
  Ask([](auto& device) { device.playBackStop(); });
  deviceIsReady_ = Clock::now() + waits_.afterStoppingPlayback;
}

// Pauses or continues the playback on the device. It is paused if the page has paused it, or if
// there is too little free space for frames.
void Device::ThrottlePlayback() {
  if (!deviceIsPlaying_) return;
  bool pause = pausedByPage_;
  line_->Use([&](FrameIntake& frames, DecodeThread&) { pause = pause || frames.IsAhead(); });
  if (pause == deviceIsPaused_) return;
  const int result =
      Ask([&](auto& device) { return pause ? device.playBackPause() : device.playBackContinue(); });
  if (result == 0) deviceIsPaused_ = pause;
}

// --- Motors, talk and alarms

void Device::CtrlPTZ(int action, int channel, bool start, int param1, int param2) {
  if (start) {
    pluginLog(base::kLogDetail, "VURUD CtrlPTZ, cmd:%d, channelNo:%d", action, channel);
  } else {
    pluginLog(base::kLogDetail, "VURUD StopPTZ , channelNo:%d", channel);
  }
  Queue({.run =
             [=, this] {
               Ask([&](auto& device) {
                 return device.ptzCtrl(channel, action, start, param1, param2);
               });
             },
         .isOwed = true});
}

void Device::PullAlarmmsg(int type, int channel, long ticket) {
  Queue({.run = [=, this] {
    Ask([&](auto& device) { return device.pullAlarm(type, channel, ticket); });
  }});
}

template <class Operation>
int Device::AskDirectly(Operation operation) {
  if (!isConnected_) return -1;
  const std::lock_guard lock(operations_);
  return connector_ ? operation(*connector_) : -1;
}

int Device::Call(int channel) {
  pluginLog(base::kLogDetail, "VURUD Call channelNo:%d", channel);
  return AskDirectly([&](auto& device) { return device.call(channel); });
}

int Device::HangUp() {
  pluginLog(base::kLogDetail, "VURUD HangUp");
  return AskDirectly([](auto& device) { return device.hangup(); });
}

int Device::SendAudioPacket(const TalkPacket& packet) {
  return AskDirectly([&](auto& device) { return device.talkSend(packet); });
}

// --- Data channels

void Device::SendData(std::string_view data) {
  Queue({.run = [this, data = std::string(data)] { DoSendData(data); }, .isOwed = true});
}

void Device::DoSendData(const std::string& data) {
  // Devices support only a few channels, and playing recordings needs some of them.
  constexpr size_t kMostAwaited = 16;
  if (vcons_.size() >= kMostAwaited) DestroyVcon(vcons_.front());
  int result = -1;
  void* const vcon = Ask([](auto& device) { return device.vconCreate("RemoteSetup"); });
  if (vcon) {
    vcons_.push_back(vcon);
    result = Ask([&](auto& device) { return device.vconSend(vcon, data); });
  }
  if (result == 0) return;
  pluginLog(base::kLogResult, "[connection] the device doesn't take data: %d", result);
  DestroyVcon(vcon);
}

// Closes a data channel. Each data channel is used for one request and its answer.
void Device::DestroyVcon(void* vcon) {
  if (std::erase(vcons_, vcon) == 0) return;
  Ask([&](auto& device) { device.vconDestroy(vcon); });
  line_->ForgetAnswer(vcon);
}

// Sends a file request to the device. Its format, in big-endian order:
//    0  u32  operation
//    4  u32  argument
//    8       name, padded with zeros to 256 bytes
void Device::OperateDeviceFile(int operation, int argument, std::string_view name) {
  constexpr size_t kNameSize = 256;
  std::string request;
  base::AppendBig32(request, operation);
  base::AppendBig32(request, argument);
  request += name.substr(0, kNameSize);
  request.resize(8 + kNameSize);
  Queue({.run = [this, request = std::move(request)] { DoOperateDeviceFile(request); },
         .isOwed = true});
}

void Device::DoOperateDeviceFile(const std::string& request) {
  if (!fileVcon_) {
    fileVcon_ = Ask([](auto& device) { return device.vconCreate("ke_trans_file"); });
    line_->SetFileVcon(fileVcon_);
  }
  if (fileVcon_) Ask([&](auto& device) { return device.vconSend(fileVcon_, request); });
}

}  // namespace connection
