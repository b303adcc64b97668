#include "connection/device_event_forwarder.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/bytes.h"
#include "base/log.h"

namespace connection {
namespace {

constexpr uint32_t kUnusedFrameType = 3;

int32_t ReadInt(std::span<const uint8_t> data, size_t offset) {
  return static_cast<int32_t>(base::ReadLittleEndian32(&data[offset]));
}

// Removes the 8-byte marker that some recorders put before each picture. The marker isn't valid
// video data, so it must not get into recorded files.
std::span<const uint8_t> RemoveRecorderMarker(std::span<const uint8_t> picture) {
  constexpr std::array<uint8_t, 8> kMarker = {0, 0, 0, 1, 9, 0x10, 0, 0};
  if (picture.size() < kMarker.size() + 2 || !std::ranges::equal(picture.first(8), kMarker)) {
    return picture;
  }
  // Normal video can begin with the same 8 bytes as the marker: an access unit delimiter has 6
  // bytes, and the next start code begins with two zeros. The delimiter can be removed, but the
  // zeros must stay.
  const bool isDelimiter = picture[8] == 1 || (picture[8] == 0 && picture[9] == 1);
  return picture.subspan(isDelimiter ? kMarker.size() - 2 : kMarker.size());
}

}  // namespace

DeviceEventForwarder::DeviceEventForwarder(FrameIntake& frames, DecodeThread& decodeThread,
                                           std::function<void(void* vcon)> onAnswer)
    : frames_(frames), decodeThread_(decodeThread), onAnswer_(std::move(onAnswer)) {}

void DeviceEventForwarder::StopForwardingEvents() {
  const std::lock_guard lock(mutex_);
  isStopped_ = true;
}

void DeviceEventForwarder::StopAndCancelReports() {
  *reportsCancelled_ = true;
  StopForwardingEvents();
}

void DeviceEventForwarder::PostReport(DecodeThread::Task report) {
  const std::shared_lock lock(mutex_);
  if (!isStopped_) PostReportUnderLock(std::move(report));
}

void DeviceEventForwarder::PostReportUnderLock(DecodeThread::Task report) {
  decodeThread_.PostReport(std::move(report), reportsCancelled_);
}

void DeviceEventForwarder::OnDisconnect(int reason) {
  base::pluginLog(base::kLogResult, "RECONNECT: OnDisconnect status ret=%d", reason);
  PostReport([reason](Player& player) { player.ReportConnectionLoss(reason); });
}

void DeviceEventForwarder::OnRecvFrame(const DeviceFrame& frame) {
  const std::shared_lock lock(mutex_);
  if (isStopped_ || frame.type == kUnusedFrameType) return;
  if (frame.type == kDeviceInformation) {
    ForwardLensCircle(frame.data);
  } else {
    frames_.WriteLiveFrame(frame);
  }
}

void DeviceEventForwarder::OnRecvRecFrame(const DeviceFrame& frame) {
  DeviceFrame frameWithoutMarker = frame;
  frameWithoutMarker.data = RemoveRecorderMarker(frame.data);
  const std::shared_lock lock(mutex_);
  if (isStopped_) return;
  if (frame.type == kDeviceInformation) {
    ForwardLensCircle(frame.data);
  } else {
    frames_.WriteRecordedFrame(frameWithoutMarker);
  }
}

void DeviceEventForwarder::OnVconRecv(void* vcon, std::string_view data) {
  const std::shared_lock lock(mutex_);
  if (isStopped_) return;
  if (vcon && vcon == fileVcon_) {
    PostReportUnderLock([data = std::string(data)](Player& player) {
      player.SendEvent(&Events::OnVconFileData, std::string_view(data));
    });
  } else if (!vcon) {
    ReportDeviceAnswer(vcon, std::string(data));
  } else if (auto answer = answers_.JoinAnswerFragment(vcon, data, base::Clock::now())) {
    ReportDeviceAnswer(vcon, std::move(*answer));
  }
}

void DeviceEventForwarder::OnVconClosed(void* vcon) {
  const std::shared_lock lock(mutex_);
  if (isStopped_) return;
  if (auto answer = answers_.TakePartialAnswer(vcon)) ReportDeviceAnswer(vcon, std::move(*answer));
}

void DeviceEventForwarder::ReportOverduePartialAnswers() {
  const std::shared_lock lock(mutex_);
  if (isStopped_) return;
  for (auto& [vcon, text] : answers_.TakeOverduePartialAnswers(base::Clock::now())) {
    ReportDeviceAnswer(vcon, std::move(text));
  }
}

void DeviceEventForwarder::ReportDeviceAnswer(void* dataChannel, std::string answer) {
  PostReportUnderLock([answer = std::move(answer)](Player& player) {
    player.SendEvent(&Events::OnVconData, std::string_view(answer));
  });
  onAnswer_(dataChannel);
}

void DeviceEventForwarder::OnRecvAlarmMsg(const AlarmPicture& fragment, size_t totalSize) {
  constexpr size_t kMaxSize = 10'000'000;
  const std::shared_lock lock(mutex_);
  if (isStopped_ || totalSize > kMaxSize) return;
  const std::lock_guard alarmLock(alarmMutex_);
  if (alarmTotalSize_ != totalSize || partialAlarm_.ticket != fragment.ticket) {
    partialAlarm_ = fragment;
    alarmTotalSize_ = totalSize;
  } else {
    partialAlarm_.data.insert(partialAlarm_.data.end(), fragment.data.begin(), fragment.data.end());
  }
  if (partialAlarm_.data.size() < totalSize) return;
  partialAlarm_.data.resize(totalSize);
  alarmTotalSize_ = 0;
  PostReportUnderLock([alarm = std::move(partialAlarm_)](Player& player) {
    player.SendEvent(&Events::OnPullAlarmmsg, alarm);
  });
}

// Reads where the round image of a fisheye lens lies in the camera's picture, and passes this
// circle to the player. Ignores cameras with two lenses. The device information contains these
// little-endian numbers, by byte offset:
//    0  i32  0 for a camera with one fisheye lens
//    8  i32  x of the circle's centre
//   12  i32  y of the circle's centre
//   16  i32  radius of the circle, or 0 if the device doesn't know the circle
//   56  i32  0 if the camera is mounted on a wall
void DeviceEventForwarder::ForwardLensCircle(std::span<const uint8_t> deviceInformation) {
  constexpr size_t kRecordSize = 64;
  constexpr int kSingleFisheye = 0;
  if (deviceInformation.size() < kRecordSize || ReadInt(deviceInformation, 0) != kSingleFisheye)
    return;
  const media::LensCircle circle{.x = ReadInt(deviceInformation, 8),
                                 .y = ReadInt(deviceInformation, 12),
                                 .radius = ReadInt(deviceInformation, 16)};
  const bool onWall = ReadInt(deviceInformation, 56) == 0;
  decodeThread_.PostTask(
      [circle, onWall](Player& player) { player.SetDeviceLensCircle(circle, onWall); });
}

}  // namespace connection
