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
  QueueRequest({.run = [=, this] {
    searches_.push_back({start, end, channel});
    if (searches_.size() == 1) DoSearchRec();
  }});
}

// Carries out the searches one after another, each in several parts. Other requests can be carried
// out between two parts.
void Device::DoSearchRec() {
  do {
    if (!SearchNextPart(searches_.front())) searches_.pop_front();
    if (searches_.empty()) return;
  } while (!HasNewRequestOrDisconnect());
  QueueRequest({.run = [this] { DoSearchRec(); }});
}

// Searches the next part of the time range. Returns false if it was the last part.
bool Device::SearchNextPart(Search& search) {
  const auto report = [this](const Recording& recording, bool last) {
    eventForwarder_->PostReport(
        [=](Player& player) { player.SendEvent(&Events::OnSearchRecData, recording, last); });
  };
  const int start = search.nextStart;
  const std::optional<int> next = CallConnector([&](auto& device) {
    return device.findFiles(search.channel, start, search.end, [&](const Recording& recording) {
      // A recording that continues over midnight is in the lists of both days. Report it only once.
      const bool isOld = static_cast<int>(recording.start) < start;
      if (isOld && std::ranges::count(search.found, recording) > 0) return;
      search.found.push_back(recording);
      report(recording, false);
    });
  });
  search.nextStart = next.value_or(search.end);
  if (search.nextStart < search.end) return true;
  pluginLog(base::kLogResult, "doSearchRec,chn:%d, count =%zu  StartTime : %d--EndTime: %d%s",
            search.channel, search.found.size(), search.start, search.end,
            next ? "" : ": the device doesn't answer");
  if (next) report({}, true);
  return false;
}

// --- Playback and download

void Device::StartPlayback(int start, int end, int channel) {
  QueueRequest({.run = [=, this] { DoStartPlayback(start, end, channel); },
                .videoEffect = VideoEffect::kOpensVideo,
                .playedChannel = channel});
}

void Device::DownloadStartPlayback(int start, int end, int channel) {
  QueueRequest(
      {.run = [=, this,
               requestTime = Clock::now()] { PrepareDownload(start, end, channel, requestTime); },
       .videoEffect = VideoEffect::kChangesVideo});
}

void Device::StopPlayback() {
  QueueRequest({.run = [this] { DoStopPlayback(); }, .videoEffect = VideoEffect::kChangesVideo});
}

void Device::SetPlaybackPaused(bool paused) {
  QueueRequest({.run = [=, this] {
    isPausedByPage_ = paused;
    SendPauseStateToDevice();
  }});
}

void Device::PausePlaybackWhileBufferFull() {
  QueueRequest({.run = [this] { SendPauseStateToDevice(); }});
}

void Device::OnFirstPicture() {
  // Without the lock, a thread that is about to wait would miss the notification.
  const std::lock_guard lock(mutex_);
  changed_.notify_all();
}

void Device::DoStartPlayback(int start, int end, int channel) {
  CloseLiveChannel();
  DoStopPlayback();
  WaitUntilTimeOrDisconnect(deviceReadyTime_);
  SwitchStream(StreamMode::kPlayback);
  if (StartDevicePlayback(StreamMode::kPlayback, start, end, channel))
    firstPictureDeadline_ = Clock::now() + delays_.forFirstPicture;
}

// Prepares a download. It starts when the page has sent the name of the file, which can happen
// before or after the download request.
void Device::PrepareDownload(int start, int end, int channel, Clock::time_point requestTime) {
  if (playbackMode_ == StreamMode::kDownload) {
    // Another download is running. Stop it without returning to live video. Otherwise, the file
    // name that the page has already sent for the new download would be lost.
    eventForwarder_->RunUnlessStopped([](FrameIntake& frames, DecodeThread&) {
      frames.AcceptOnlyFramesOf(StreamMode::kNothing);
    });
    StopDevicePlayback();
  } else {
    DoStopPlayback();
  }
  WaitUntilTimeOrDisconnect(deviceReadyTime_);
  playbackMode_ = StreamMode::kDownload;
  const bool isNamed = SwitchStream(StreamMode::kDownload, -1, requestTime);
  {
    const std::lock_guard lock(mutex_);
    if (isDisconnectRequested_) return;
    downloadStartTime_ = Clock::now() + delays_.forDownloadPath;
    pendingDownload_ = [=, this] {
      if (StartDevicePlayback(StreamMode::kDownload, start, end, channel))
        ReportStatus(NET_STATUS_CONNECTED);
    };
  }
  if (isNamed) StartPendingDownload();
}

void Device::StartPendingDownload() {
  std::unique_lock lock(mutex_);
  const auto download = std::exchange(pendingDownload_, nullptr);
  lock.unlock();
  if (download) download();
}

bool Device::StartDevicePlayback(StreamMode mode, int start, int end, int channel) {
  pluginLog(base::kLogResult,
            mode == StreamMode::kDownload
                ? "ke_p2p_rec_PlaybackStart, NET_PLAY_LOADDOWN StartTime:%d; mChannelNo:%d"
                : "KEConnect::DoStartPlayback  StartTime = %d; mChannelNo:%d",
            start, channel);
  if (!CallConnector([&](auto& device) { return device.playBackStart(channel, start, end); })) {
    pluginLog(base::kLogResult, "[connection] no playback of channel %d", channel);
    playbackMode_ = StreamMode::kNothing;
    ReturnToLiveVideo();
    return false;
  }
  playbackMode_ = mode;
  isDevicePlaying_ = true;
  isPausedByPage_ = false;
  isDevicePaused_ = false;
  // Some devices start a playback in the paused state. They also ignore the first request to
  // continue if it arrives too early, so send it twice.
  for (int i = 0; i < 2; ++i) CallConnector([](auto& device) { return device.playBackContinue(); });
  return true;
}

void Device::DoStopPlayback() {
  if (playbackMode_ == StreamMode::kNothing) return;
  {
    const std::lock_guard lock(mutex_);
    pendingDownload_ = nullptr;
  }
  const StreamMode stopped = std::exchange(playbackMode_, StreamMode::kNothing);
  ReturnToLiveVideo();
  StopDevicePlayback();
  if (stopped == StreamMode::kPlayback) ReportStatus(NET_STATUS_CHANNELCLOSE);
}

// Stops the playback on the device. Call FrameIntake::AcceptOnlyFramesOf first. Otherwise,
// playBackStop could wait for a library thread that is itself waiting for free space in the frame
// buffer.
void Device::StopDevicePlayback() {
  if (!std::exchange(isDevicePlaying_, false)) return;
  CallConnector([](auto& device) { device.playBackStop(); });
  deviceReadyTime_ = Clock::now() + delays_.afterStoppingPlayback;
}

// Pauses the playback on the device if the page has paused it, or if too many frames are unread.
// Otherwise, continues the playback.
void Device::SendPauseStateToDevice() {
  if (!isDevicePlaying_) return;
  bool pause = isPausedByPage_;
  eventForwarder_->RunUnlessStopped(
      [&](FrameIntake& frames, DecodeThread&) { pause = pause || frames.ShouldDevicePause(); });
  if (pause == isDevicePaused_) return;
  const int result = CallConnector(
      [&](auto& device) { return pause ? device.playBackPause() : device.playBackContinue(); });
  if (result == 0) isDevicePaused_ = pause;
}

// --- Motors, talk and alarms

void Device::CtrlPTZ(int action, int channel, bool start, int speedOrPreset, int extraParameter) {
  if (start) {
    pluginLog(base::kLogDetail, "VURUD CtrlPTZ, cmd:%d, channelNo:%d", action, channel);
  } else {
    pluginLog(base::kLogDetail, "VURUD StopPTZ , channelNo:%d", channel);
  }
  QueueRequest({.run =
                    [=, this] {
                      CallConnector([&](auto& device) {
                        return device.ptzCtrl(channel, action, start, speedOrPreset,
                                              extraParameter);
                      });
                    },
                .runsAfterDisconnect = true});
}

void Device::PullAlarmmsg(int type, int channel, long ticket) {
  QueueRequest({.run = [=, this] {
    CallConnector([&](auto& device) { return device.pullAlarm(type, channel, ticket); });
  }});
}

template <class Operation>
int Device::CallConnectorIfConnected(Operation operation) {
  if (!isConnected_) return -1;
  const std::lock_guard lock(connectorMutex_);
  return connector_ ? operation(*connector_) : -1;
}

int Device::Call(int channel) {
  pluginLog(base::kLogDetail, "VURUD Call channelNo:%d", channel);
  return CallConnectorIfConnected([&](auto& device) { return device.call(channel); });
}

int Device::HangUp() {
  pluginLog(base::kLogDetail, "VURUD HangUp");
  return CallConnectorIfConnected([](auto& device) { return device.hangup(); });
}

int Device::SendAudioPacket(const DeviceFrame& sound) {
  return CallConnectorIfConnected([&](auto& device) { return device.talkSend(sound); });
}

// --- Data channels

void Device::SendData(std::string_view data) {
  QueueRequest(
      {.run = [this, data = std::string(data)] { DoSendData(data); }, .runsAfterDisconnect = true});
}

void Device::DoSendData(const std::string& data) {
  // Devices support only a few data channels, and playbacks need some of them. So if too many
  // channels are waiting for answers, close the oldest of these channels.
  constexpr size_t kMaxAnswerVcons = 16;
  if (answerVcons_.size() >= kMaxAnswerVcons) DestroyVcon(answerVcons_.front());
  int result = -1;
  void* const vcon = CallConnector([](auto& device) { return device.vconCreate("RemoteSetup"); });
  if (vcon) {
    answerVcons_.push_back(vcon);
    result = CallConnector([&](auto& device) { return device.vconSend(vcon, data); });
  }
  if (result == 0) return;
  pluginLog(base::kLogResult, "[connection] the device doesn't take data: %d", result);
  DestroyVcon(vcon);
}

// Closes a data channel that DoSendData has opened. Each of these channels is used for only one
// request and its answer.
void Device::DestroyVcon(void* dataChannel) {
  if (std::erase(answerVcons_, dataChannel) == 0) return;
  CallConnector([&](auto& device) { device.vconDestroy(dataChannel); });
  eventForwarder_->DiscardPartialAnswer(dataChannel);
}

// Sends a request about a file on the device. Its format, with big-endian numbers:
//    0  u32  operation
//    4  u32  argument
//    8       name, padded with zeros to 256 bytes
void Device::OperateDeviceFile(int operation, int argument, std::string_view name) {
  constexpr size_t kNameSize = 256;
  std::string request;
  base::AppendBigEndian32(request, operation);
  base::AppendBigEndian32(request, argument);
  request += name.substr(0, kNameSize);
  request.resize(8 + kNameSize);
  QueueRequest({.run = [this, request = std::move(request)] { SendFileRequest(request); },
                .runsAfterDisconnect = true});
}

void Device::SendFileRequest(const std::string& request) {
  if (!fileVcon_) {
    fileVcon_ = CallConnector([](auto& device) { return device.vconCreate("ke_trans_file"); });
    eventForwarder_->SetFileDataChannel(fileVcon_);
  }
  if (fileVcon_) CallConnector([&](auto& device) { return device.vconSend(fileVcon_, request); });
}

}  // namespace connection
