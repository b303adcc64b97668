#include "connection/device_line.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/bytes.h"
#include "base/log.h"

namespace connection {
namespace {

constexpr uint32_t kUnusedFrameType = 3;

int32_t ReadInt(std::span<const uint8_t> data, size_t offset) {
  return static_cast<int32_t>(base::ReadLittle32(&data[offset]));
}

// Removes the marker that some recorders put before each picture. In a recorded file, the marker
// would be an error.
std::span<const uint8_t> WithoutMarker(std::span<const uint8_t> picture) {
  constexpr std::array<uint8_t, 8> kMarker = {0, 0, 0, 1, 9, 0x10, 0, 0};
  if (picture.size() < kMarker.size() + 2 || !std::ranges::equal(picture.first(8), kMarker)) {
    return picture;
  }
  // An access unit delimiter can look like the marker. It can be removed too, but then the last two
  // zeros belong to the next unit and must stay.
  const bool isDelimiter = picture[8] == 1 || (picture[8] == 0 && picture[9] == 1);
  return picture.subspan(isDelimiter ? kMarker.size() - 2 : kMarker.size());
}

}  // namespace

DeviceLine::DeviceLine(FrameIntake& frames, DecodeThread& decode,
                       std::function<void(void* vcon)> answered)
    : frames_(frames), decode_(decode), answered_(std::move(answered)) {}

void DeviceLine::Cut() {
  const std::lock_guard lock(mutex_);
  cut_ = true;
}

void DeviceLine::Leave() {
  *isLeft_ = true;
  Cut();
}

void DeviceLine::Report(DecodeThread::Task news) {
  const std::shared_lock lock(mutex_);
  if (!cut_) PostNews(std::move(news));
}

void DeviceLine::PostNews(DecodeThread::Task news) {
  decode_.PostNews(std::move(news), isLeft_);
}

void DeviceLine::OnDisconnect(int reason) {
  base::pluginLog(base::kLogResult, "RECONNECT: OnDisconnect status ret=%d", reason);
  Report([reason](Player& player) { player.ReportLoss(reason); });
}

void DeviceLine::OnRecvFrame(const DeviceFrame& frame) {
  const std::shared_lock lock(mutex_);
  if (cut_ || frame.type == kUnusedFrameType) return;
  if (frame.type == kDeviceInformation) {
    TakeInformation(frame.data);
  } else {
    frames_.WriteLive(frame);
  }
}

void DeviceLine::OnRecvRecFrame(const DeviceFrame& frame) {
  DeviceFrame bare = frame;
  bare.data = WithoutMarker(frame.data);
  const std::shared_lock lock(mutex_);
  if (cut_) return;
  if (frame.type == kDeviceInformation) {
    TakeInformation(frame.data);
  } else {
    frames_.WriteRecording(bare);
  }
}

void DeviceLine::OnVconRecv(void* vcon, std::string_view data) {
  const std::shared_lock lock(mutex_);
  if (cut_) return;
  if (vcon && vcon == fileVcon_) {
    PostNews([data = std::string(data)](Player& player) {
      player.Report(&Events::OnVconFileData, std::string_view(data));
    });
  } else if (!vcon) {
    ReportAnswer(vcon, std::string(data));
  } else if (auto answer = answers_.Add(vcon, data, base::Clock::now())) {
    ReportAnswer(vcon, std::move(*answer));
  }
}

void DeviceLine::OnVconClosed(void* vcon) {
  const std::shared_lock lock(mutex_);
  if (cut_) return;
  if (auto answer = answers_.End(vcon)) ReportAnswer(vcon, std::move(*answer));
}

void DeviceLine::ReportUnfinishedAnswers() {
  const std::shared_lock lock(mutex_);
  if (cut_) return;
  for (auto& [vcon, text] : answers_.TakeUnfinished(base::Clock::now())) {
    ReportAnswer(vcon, std::move(text));
  }
}

void DeviceLine::ReportAnswer(void* vcon, std::string answer) {
  PostNews([answer = std::move(answer)](Player& player) {
    player.Report(&Events::OnVconData, std::string_view(answer));
  });
  answered_(vcon);
}

void DeviceLine::OnRecvAlarmMsg(const AlarmPicture& piece, size_t total) {
  constexpr size_t kLargest = 10'000'000;
  const std::shared_lock lock(mutex_);
  if (cut_ || total > kLargest) return;
  const std::lock_guard alarmLock(alarmMutex_);
  if (alarmTotal_ != total || alarm_.ticket != piece.ticket) {
    alarm_ = piece;
    alarmTotal_ = total;
  } else {
    alarm_.data.insert(alarm_.data.end(), piece.data.begin(), piece.data.end());
  }
  if (alarm_.data.size() < total) return;
  alarm_.data.resize(total);
  alarmTotal_ = 0;
  PostNews([alarm = std::move(alarm_)](Player& player) {
    player.Report(&Events::OnPullAlarmmsg, alarm);
  });
}

// Passes the lens circle of a camera on to the player. The device information of a camera with one
// fisheye lens contains, in little-endian order:
//    0  u32  0                       12  i32  y of the circle
//    8  i32  x of the circle         16  i32  radius of the circle; 0: the device doesn't know it
//                                    56  i32  mount; 0: on a wall
// Cameras with two lenses send different information, which isn't used.
void DeviceLine::TakeInformation(std::span<const uint8_t> record) {
  constexpr size_t kSize = 64;
  constexpr int kFisheye = 0;
  if (record.size() < kSize || ReadInt(record, 0) != kFisheye) return;
  const media::LensCircle circle{
      .x = ReadInt(record, 8), .y = ReadInt(record, 12), .radius = ReadInt(record, 16)};
  const bool onWall = ReadInt(record, 56) == 0;
  decode_.Post([circle, onWall](Player& player) { player.SetDeviceLens(circle, onWall); });
}

}  // namespace connection
