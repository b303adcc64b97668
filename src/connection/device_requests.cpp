// Recordings of the device, its data channel and its motors.
#include <utility>

#include "base/log.h"
#include "connection/connection.h"

using base::Clock;

namespace connection {

// --- Record search

void KEConnect::SearchRec(int start, int end, int channel) {
  Queue(Kind::kDevice, [=, this] { DoSearchRec(start, end, channel); });
}

void KEConnect::DoSearchRec(int start, int end, int channel) {
  if (!connected_) return;
  const auto report = [this](const Recording& recording, bool last) {
    decode_.Post([=](Player& player) { player.Report(&Events::OnSearchRecData, recording, last); });
  };
  const auto isListed = Await([&] {
    return connector_->findFiles(channel, start, end,
                                 [&](const Recording& recording) { report(recording, false); });
  });
  if (isListed.value_or(false)) report({}, true);
}

// --- Playback and download

void KEConnect::StartPlayback(int start, int end, int channel) {
  Queue(Kind::kOpening, [=, this] { DoStartPlayback(Mode::kPlayback, start, end, channel); });
}

void KEConnect::DownloadStartPlayback(int start, int end, int channel) {
  Queue(Kind::kView, [=, this] { DoStartPlayback(Mode::kDownload, start, end, channel); });
}

void KEConnect::StopPlayback() {
  Queue(Kind::kView, [this] { DoStopPlayback(); });
}

void KEConnect::PausePlayback(bool on) {
  Queue(Kind::kMinor, [=, this] {
    pausedByPage_ = on;
    ThrottlePlayback();
  });
}

void KEConnect::DoStartPlayback(Mode mode, int start, int end, int channel) {
  const bool isDownload = mode == Mode::kDownload;
  if (!isDownload) CloseLive();
  DoStopPlayback();
  if (!connected_) return;
  WaitUntil(deviceIsReady_);
  Show(mode);
  if (isDownload) WaitForDownloadPath();

  const auto isPlaying = Await([&] { return connector_->playBackStart(channel, start, end); });
  if (!isPlaying.value_or(false)) {
    base::pluginLog(base::kLogResult, "[connection] no playback of channel %d", channel);
    ShowLiveAgain();
    return;
  }
  playing_ = mode;
  pausedByPage_ = false;
  deviceIsPaused_ = false;
  if (isDownload) Report(NET_STATUS_CONNECTED);
  // Devices may begin paused, and the first request can come too early for them.
  connector_->playBackContinue();
  connector_->playBackContinue();
}

// The page names the file of a download after it has asked for it. The device waits for that, so
// that the file has the download from its beginning.
void KEConnect::WaitForDownloadPath() {
  const Clock::time_point deadline = Clock::now() + environment_.waits.forDownloadPath;
  while (true) {
    bool isNamed = false;
    decode_.Do([&](Player& player) { isNamed = player.IsRecording(); });
    if (isNamed) return;

    std::unique_lock lock(mutex_);
    const bool hasCommand = changed_.wait_until(lock, deadline, [&] {
      return stopping_ || (!commands_.empty() && commands_.front().kind != Kind::kDevice);
    });
    if (!hasCommand || stopping_ || commands_.front().kind != Kind::kMinor) return;
    const Command command = std::move(commands_.front());
    commands_.pop_front();
    lock.unlock();
    command.run();
  }
}

void KEConnect::DoStopPlayback() {
  if (playing_ == Mode::kNothing) return;
  const Mode stopped = std::exchange(playing_, Mode::kNothing);
  ShowLiveAgain();  // first: a thread of the device library may wait for room for a frame
  connector_->playBackStop();
  deviceIsReady_ = Clock::now() + environment_.waits.afterStoppingPlayback;
  if (stopped == Mode::kPlayback) Report(NET_STATUS_CHANNELCLOSE);
}

// Pauses or continues the device, as the page and the room for frames require.
void KEConnect::ThrottlePlayback() {
  if (playing_ == Mode::kNothing) return;
  const bool pause = pausedByPage_ || frames_.IsAhead();
  if (pause == deviceIsPaused_) return;
  const int result = pause ? connector_->playBackPause() : connector_->playBackContinue();
  if (result == 0) deviceIsPaused_ = pause;
}

// --- Motors, data channel, talk and alarms

void KEConnect::CtrlPTZ(int action, int channel, bool start, int param1, int param2) {
  Queue(Kind::kDevice, [=, this] {
    if (connected_) connector_->ptzCtrl(channel, action, start, param1, param2);
  });
}

void KEConnect::Call(int channel) {
  Queue(Kind::kDevice, [=, this] {
    if (connected_) connector_->call(channel);
  });
}

void KEConnect::HangUp() {
  Queue(Kind::kDevice, [this] {
    if (connected_) connector_->hangup();
  });
}

void KEConnect::SendAudioPacket(TalkPacket packet) {
  Queue(Kind::kDevice, [this, packet = std::move(packet)] {
    if (connected_) connector_->talkSend(packet);
  });
}

void KEConnect::PullAlarmmsg(int type, int channel, long ticket) {
  Queue(Kind::kDevice, [=, this] {
    if (connected_) connector_->pullAlarm(type, channel, ticket);
  });
}

void KEConnect::SendData(std::string_view data) {
  Queue(Kind::kDevice, [this, data = std::string(data)] { DoSendData(data); });
}

void KEConnect::DoSendData(const std::string& data) {
  if (!connected_) return;
  void* vcon = connector_->vconCreate("RemoteSetup");
  if (vcon) vcons_.insert(vcon);
  const int result = vcon ? connector_->vconSend(vcon, data) : -1;
  if (result == 0) return;
  base::pluginLog(base::kLogResult, "[connection] the device doesn't take data: %d", result);
  DestroyVcon(vcon, connectorNumber_);
}

// Each data channel serves one request and its answer. The connector may have changed since.
void KEConnect::DestroyVcon(void* vcon, int connector) {
  if (connector == connectorNumber_ && vcons_.erase(vcon) > 0) connector_->vconDestroy(vcon);
}

}  // namespace connection
