#include "uidl_devices/recordings.h"

#include <algorithm>
#include <ctime>

#include "base/bytes.h"
#include "base/log.h"

namespace uidl {
namespace {

using base::pluginLog;
using base::ReadLittleEndian32;
using std::chrono::seconds;

enum : uint32_t {
  IOTYPE_USER_IPCAM_LISTEVENT_REQ = 0x0318,
  IOTYPE_USER_IPCAM_LISTEVENT_RESP = 0x0319,
  IOTYPE_USER_IPCAM_RECORD_PLAYCONTROL = 0x031A,
  IOTYPE_USER_IPCAM_RECORD_PLAYCONTROL_RESP = 0x031B,
};
enum : uint32_t {
  AVIOCTRL_RECORD_PLAY_PAUSE = 0,
  AVIOCTRL_RECORD_PLAY_STOP = 1,
  AVIOCTRL_RECORD_PLAY_START = 16,
};

constexpr seconds kAnswerLimit{25};

// The size of a time in a message. Its fields are u16 year, u8 month, u8 day, u8 weekday, u8 hour,
// u8 minute and u8 second, in UTC.
constexpr size_t kTimeSize = 8;

void AppendTime(std::string& to, time_t time) {
  tm parts{};
  gmtime_r(&time, &parts);
  const int year = parts.tm_year + 1900;
  for (const int byte : {year & 0xFF, year >> 8, parts.tm_mon + 1, parts.tm_mday, 0, parts.tm_hour,
                         parts.tm_min, parts.tm_sec}) {
    to += static_cast<char>(byte);
  }
}

tm ReadTime(const uint8_t* from) {
  tm parts{};
  parts.tm_year = (from[0] | from[1] << 8) - 1900;
  parts.tm_mon = from[2] - 1;
  parts.tm_mday = from[3];
  parts.tm_hour = from[5];
  parts.tm_min = from[6];
  parts.tm_sec = from[7];
  return parts;
}

// The types of recordings that a search needs, as the device numbers them: the application's type 1
// is 0 for the device, type 2 is 1, and 15 stands for all types.
struct DeviceTypes {
  uint8_t countedType;  // the device is asked how many recordings of this type it has
  uint8_t listedType;   // the device is asked for a list of the recordings of this type
  // The application gets only recordings of this type, because the device's list can also contain
  // other types. -1 stands for all types, -2 for none.
  int keptType;
};
DeviceTypes FindDeviceTypes(uint8_t applicationType) {
  switch (applicationType) {
    case 15:
      return {1, 15, -1};
    case 1:
      return {0, 0, 0};
    case 2:
      return {1, 1, 1};
    default:
      return {1, 1, -2};
  }
}

}  // namespace

// --- Search

// Requests a page of recordings. Fields of the message, by byte offset:
//    0  u32 channel
//    4  u32 number of the page
//    8  time of the start
//   16  time of the end
//   24  u8 type of the recordings
//   26  u8 type of the recordings again
std::optional<IOCtrl> RecordSearch::RequestRecordings(uint8_t channel, uint32_t page, uint8_t type,
                                                      int maxAttempts) {
  const std::shared_ptr<DeviceChannel> control = device_->anyChannel();
  if (!control) return std::nullopt;
  std::string request;
  base::AppendLittleEndian32(request, channel);
  base::AppendLittleEndian32(request, page);
  AppendTime(request, filter_.start);
  AppendTime(request, filter_.end);
  request += {static_cast<char>(type), 0, static_cast<char>(type), 0};
  auto answer =
      control->SendRequest(IOTYPE_USER_IPCAM_LISTEVENT_REQ, request, kAnswerLimit, maxAttempts);
  if (answer.error != 0) {
    pluginLog(base::kLogResult, "avSendIOCtrl IOTYPE_USER_IPCAM_LISTEVENT_REQ fail! ret = %d",
              answer.error);
    // Wait for the answer nevertheless: the device may have received the request, although its
    // confirmation was lost.
    answer.message = control->ReceiveMessage(Clock::now() + kAnswerLimit);
  }
  return answer.message;
}

int RecordSearch::CountRecordings() {
  constexpr int kAttempts = 3;
  const std::lock_guard lock(mutex_);
  int total = 0;
  for (const uint8_t channel : filter_.channels) {
    const auto answer =
        RequestRecordings(channel, 0, FindDeviceTypes(filter_.type).countedType, kAttempts);
    if (!answer || answer->type != IOTYPE_USER_IPCAM_LISTEVENT_RESP || answer->data.size() < 20) {
      continue;
    }
    total += static_cast<int>(ReadLittleEndian32(&answer->data[16]));
  }
  channelIndex_ = 0;
  pluginLog(base::kLogDetail, "total is %d", total);
  return total;
}

roza_rec_file_list* RecordSearch::RequestNextRecordings() {
  const std::lock_guard lock(mutex_);
  if (channelIndex_ == filter_.channels.size()) {
    pluginLog(base::kLogDetail, "search complete");
    return nullptr;
  }
  const auto answer = RequestRecordings(filter_.channels[channelIndex_], page_,
                                        FindDeviceTypes(filter_.type).listedType);
  if (!answer) return nullptr;
  // If the answer isn't a list of recordings, return an empty page. The next call then requests
  // this page again.
  files_.count = 0;
  if (answer->type == IOTYPE_USER_IPCAM_LISTEVENT_RESP) ReadRecordings(*answer);
  return &files_;
}

// Reads a page of recordings. Fields of the message, by byte offset:
//   12  u32 number of recordings on this page
//   16  u32 number of recordings on all pages
//   24  the recordings, 12 bytes each: the time at offset 0, the type (u8) at offset 8
void RecordSearch::ReadRecordings(const IOCtrl& answer) {
  constexpr size_t kHead = 24;
  constexpr size_t kRecordingSize = 12;
  constexpr uint32_t kPerPage = 10;
  const auto& data = answer.data;
  if (data.size() < kHead) return;
  const int kept = FindDeviceTypes(filter_.type).keptType;
  const size_t count =
      std::min<size_t>({ReadLittleEndian32(&data[12]), (data.size() - kHead) / kRecordingSize,
                        std::size(files_.files)});
  for (size_t i = 0; i < count; ++i) {
    const uint8_t* recording = &data[kHead + i * kRecordingSize];
    const int type = recording[kTimeSize];
    if (kept != -1 && type != kept) continue;
    tm time = ReadTime(recording);
    const auto start = static_cast<uint32_t>(timegm(&time));
    time.tm_hour = 23;
    time.tm_min = time.tm_sec = 59;
    files_.files[files_.count++] = {.channel = filter_.channels[channelIndex_],
                                    .type = static_cast<uint8_t>(type == 1 ? 2 : 1),
                                    .start = start,
                                    .end = static_cast<uint32_t>(timegm(&time))};
  }
  const uint32_t total = ReadLittleEndian32(&data[16]);
  if (total < kPerPage * page_) {
    ++channelIndex_;
    page_ = 0;
  } else {
    ++page_;
  }
}

// --- Playback

namespace {

void SendPlayCommand(DeviceChannel& control, int channel, uint32_t command) {
  constexpr seconds kLimit{5};
  std::string request;
  base::AppendLittleEndian32(request, channel);
  base::AppendLittleEndian32(request, command);
  request.resize(24);
  const int error = control.SendMessage(IOTYPE_USER_IPCAM_RECORD_PLAYCONTROL, request, kLimit);
  if (error != 0) {
    pluginLog(base::kLogResult, "avSendIOCtrl:IOTYPE_USER_IPCAM_RECORD_PLAYCONTROL fail[%d]",
              error);
  }
}

// Requests a playback. Returns the session's channel on which the device sends the recording, or -1
// if the device refuses. Fields of the request, by byte offset:
//    0  u32 channel of the device
//    4  u32 command
//   12  time of the start
// Fields of the answer:
//    0  u32 command
//    4  u32 channel of the session
//   12  u8: 1 if another client is playing a recording
int RequestPlayback(DeviceChannel& control, int channel, long time) {
  constexpr int kAttempts = 5;
  constexpr int kNone = -1;
  std::string request;
  for (const uint32_t word : {uint32_t(channel), uint32_t{AVIOCTRL_RECORD_PLAY_START}, 0u}) {
    base::AppendLittleEndian32(request, word);
  }
  AppendTime(request, time);
  request.resize(24);
  for (int i = 0; i < kAttempts; ++i) {
    const auto answer =
        control.SendRequest(IOTYPE_USER_IPCAM_RECORD_PLAYCONTROL, request, kAnswerLimit);
    if (answer.error != 0 || !answer.message) {
      pluginLog(base::kLogResult, "AVIOCTRL_RECORD_PLAY_START fail:%d;", answer.error);
      return kNone;
    }
    const auto& [type, data] = *answer.message;
    if (type != IOTYPE_USER_IPCAM_RECORD_PLAYCONTROL_RESP || data.size() < 8) continue;
    const bool isBusy = data.size() > 12 && data[12] == 1;
    if (isBusy) pluginLog(base::kLogResult, "mean someone  in the playback");
    if (isBusy || ReadLittleEndian32(data.data()) != AVIOCTRL_RECORD_PLAY_START) return kNone;
    return data[4];
  }
  return kNone;
}

}  // namespace

Playback::~Playback() {
  for (Channel& channel : channels_) {
    SendPlayCommand(*channel.control, channel.number, AVIOCTRL_RECORD_PLAY_STOP);
    channel.reader.reset();
    channel.client->Close();
  }
}

Playback::StartResult Playback::StartPlaying(const OnlineDevice& device, int channel,
                                             long startTime) {
  const std::shared_ptr<DeviceChannel> control = device.anyChannel();
  const int playChannel = control ? RequestPlayback(*control, channel, startTime) : -1;
  if (playChannel < 0) return StartResult::kRefused;
  const auto client = std::make_shared<AvClient>(device.session(), playChannel);
  if (client->LogIn(account_.user, account_.password, Clock::now() + loginTimeout_) != 0) {
    SendPlayCommand(*control, channel, AVIOCTRL_RECORD_PLAY_STOP);
    return StartResult::kLoginFailed;
  }
  auto reader = std::make_unique<MediaReader>(
      client, MediaSource::kRecording,
      [channel, onFrame = onFrame_](const MediaFrame& frame) { onFrame(channel, frame); });
  channels_.push_back({channel, control, client, std::move(reader)});
  return StartResult::kPlaying;
}

void Playback::TogglePause() {
  for (const Channel& channel : channels_) {
    SendPlayCommand(*channel.control, channel.number, AVIOCTRL_RECORD_PLAY_PAUSE);
  }
}

}  // namespace uidl
