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

// Some recorders put a unit of their own in front of a picture. In a file it would be an error.
std::span<const uint8_t> WithoutMarker(std::span<const uint8_t> picture) {
  constexpr std::array<uint8_t, 8> kMarker = {0, 0, 0, 1, 9, 0x10, 0, 0};
  if (picture.size() < kMarker.size() + 2 || !std::ranges::equal(picture.first(8), kMarker)) {
    return picture;
  }
  // A delimiter is as good as that unit, but its last two zeros begin the next one.
  const bool isDelimiter = picture[8] == 1 || (picture[8] == 0 && picture[9] == 1);
  return picture.subspan(isDelimiter ? kMarker.size() - 2 : kMarker.size());
}

// Only answers in JSON tell whether there is more to come.
bool IsWhole(std::string_view answer) {
  const size_t begin = std::min(answer.find_first_not_of(" \t\r\n"), answer.size());
  if (begin == answer.size() || (answer[begin] != '{' && answer[begin] != '[')) return true;
  int open = 0;
  bool isInText = false;
  for (size_t i = begin; i < answer.size(); ++i) {
    const char c = answer[i];
    if (c == '\0') return true;
    if (c == '"') isInText = !isInText;
    if (isInText) {
      if (c == '\\') ++i;
    } else if (c == '{' || c == '[') {
      ++open;
    } else if ((c == '}' || c == ']') && --open == 0) {
      return true;
    }
  }
  return false;
}

}  // namespace

DeviceLine::DeviceLine(FrameIntake& frames, DecodeThread& decode,
                       std::function<void(void* vcon)> answered)
    : frames_(frames), decode_(decode), answered_(std::move(answered)) {}

void DeviceLine::Cut() {
  const std::lock_guard lock(mutex_);
  cut_ = true;
}

void DeviceLine::Post(DecodeThread::Task task) {
  Use([&](FrameIntake&, DecodeThread& decode) { decode.Post(std::move(task)); });
}

void DeviceLine::OnDisconnect(int reason) {
  base::pluginLog(base::kLogResult, "RECONNECT: OnDisconnect status ret=%d", reason);
  Post([reason](Player& player) { player.ReportLoss(reason); });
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
  const bool isAboutFile = vcon && vcon == fileVcon_;
  std::optional<std::string> whole(data);
  if (vcon && !isAboutFile) whole = JoinAnswer(vcon, data);
  if (!whole) return;
  decode_.Post([data = std::move(*whole), isAboutFile](Player& player) {
    player.Report(isAboutFile ? &Events::OnVconFileData : &Events::OnVconData,
                  std::string_view(data));
  });
  if (!isAboutFile) answered_(vcon);
}

// Nothing until the answer's last piece is there. An empty one says that no more comes.
std::optional<std::string> DeviceLine::JoinAnswer(void* vcon, std::string_view piece) {
  constexpr size_t kLongest = 1'000'000;
  const std::lock_guard lock(answersMutex_);
  std::string& answer = answers_[vcon];
  answer += piece;
  if (!piece.empty() && !IsWhole(answer) && answer.size() < kLongest) return std::nullopt;
  return std::move(answers_.extract(vcon).mapped());
}

void DeviceLine::ForgetAnswer(void* vcon) {
  const std::lock_guard lock(answersMutex_);
  answers_.erase(vcon);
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
  decode_.Post([alarm = std::move(alarm_)](Player& player) {
    player.Report(&Events::OnPullAlarmmsg, alarm);
  });
}

// The record of a camera with one fisheye lens, in little-endian order:
//    0  u32  0       12  i32  circle, y         56  i32  mount, 0 on a wall
//    8  i32  circle, x       16  i32  circle, radius; 0: the device doesn't know
// Cameras with two lenses send another one, which isn't used.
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
