#include "uidl_devices/recordings.h"

#include <algorithm>
#include <ctime>

#include "base/bytes.h"
#include "base/log.h"

namespace uidl {
namespace {

using base::pluginLog;
using base::ReadLittle32;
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

// u16 year, u8 month, day, weekday, hour, minute, second; the device has no time zone.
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

// What a search for a type of recordings asks for, and what it keeps.
struct EventTypes {
  uint8_t toCount;
  uint8_t toList;
  int kept;  // -1: all, -2: none
};
EventTypes FindEventTypes(uint8_t type) {
  switch (type) {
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

// 0 u32 channel, 4 u32 page, 8 and 16 the times, 24 u8 type, 26 u8 the same
std::optional<IOCtrl> RecordSearch::Ask(uint8_t channel, uint32_t page, uint8_t type,
                                        int attempts) {
  const std::shared_ptr<DeviceChannel> control = device_->anyChannel();
  if (!control) return std::nullopt;
  std::string request;
  base::AppendLittle32(request, channel);
  base::AppendLittle32(request, page);
  AppendTime(request, selection_.start);
  AppendTime(request, selection_.end);
  request += {static_cast<char>(type), 0, static_cast<char>(type), 0};
  auto answer = control->Ask(IOTYPE_USER_IPCAM_LISTEVENT_REQ, request, kAnswerLimit, attempts);
  if (answer.error != 0) {
    pluginLog(base::kLogResult, "avSendIOCtrl IOTYPE_USER_IPCAM_LISTEVENT_REQ fail! ret = %d",
              answer.error);
    // The device may have the question although nothing has confirmed that.
    answer.message = control->Next(Clock::now() + kAnswerLimit);
  }
  return answer.message;
}

int RecordSearch::Count() {
  constexpr int kAttempts = 3;
  const std::lock_guard lock(mutex_);
  int total = 0;
  for (const uint8_t channel : selection_.channels) {
    const auto answer = Ask(channel, 0, FindEventTypes(selection_.type).toCount, kAttempts);
    if (!answer || answer->type != IOTYPE_USER_IPCAM_LISTEVENT_RESP || answer->data.size() < 20) {
      continue;
    }
    total += static_cast<int>(ReadLittle32(&answer->data[16]));
  }
  cursor_ = 0;
  pluginLog(base::kLogDetail, "total is %d", total);
  return total;
}

roza_rec_file_list* RecordSearch::Next() {
  const std::lock_guard lock(mutex_);
  if (cursor_ == selection_.channels.size()) {
    pluginLog(base::kLogDetail, "search complete");
    return nullptr;
  }
  const auto answer =
      Ask(selection_.channels[cursor_], page_, FindEventTypes(selection_.type).toList);
  if (!answer) return nullptr;
  files_.count = 0;  // after another message, the page is asked for again
  if (answer->type == IOTYPE_USER_IPCAM_LISTEVENT_RESP) Read(*answer);
  return &files_;
}

// 12 u32 events here, 16 u32 in all, 24 the events: their time, 8 u8 type
void RecordSearch::Read(const IOCtrl& answer) {
  constexpr size_t kHead = 24;
  constexpr size_t kEventSize = 12;
  constexpr uint32_t kPerPage = 10;
  const auto& data = answer.data;
  if (data.size() < kHead) return;
  const int kept = FindEventTypes(selection_.type).kept;
  const size_t count = std::min<size_t>(
      {ReadLittle32(&data[12]), (data.size() - kHead) / kEventSize, std::size(files_.files)});
  for (size_t i = 0; i < count; ++i) {
    const uint8_t* event = &data[kHead + i * kEventSize];
    const int type = event[kTimeSize];
    if (kept != -1 && type != kept) continue;
    tm time = ReadTime(event);
    const auto start = static_cast<uint32_t>(timegm(&time));
    time.tm_hour = 23;
    time.tm_min = time.tm_sec = 59;
    files_.files[files_.count++] = {.channel = selection_.channels[cursor_],
                                    .type = static_cast<uint8_t>(type == 1 ? 2 : 1),
                                    .start = start,
                                    .end = static_cast<uint32_t>(timegm(&time))};
  }
  const uint32_t total = ReadLittle32(&data[16]);
  if (total < kPerPage * page_) {
    ++cursor_;
    page_ = 0;
  } else {
    ++page_;
  }
}

// --- Playback

namespace {

void Command(DeviceChannel& control, int channel, uint32_t command) {
  constexpr seconds kLimit{5};
  std::string request;
  base::AppendLittle32(request, channel);
  base::AppendLittle32(request, command);
  request.resize(24);
  const int error = control.Tell(IOTYPE_USER_IPCAM_RECORD_PLAYCONTROL, request, kLimit);
  if (error != 0) {
    pluginLog(base::kLogResult, "avSendIOCtrl:IOTYPE_USER_IPCAM_RECORD_PLAYCONTROL fail[%d]",
              error);
  }
}

// The session's channel on which the device plays; negative if it doesn't.
// 0 u32 channel, 4 u32 command, 12 the time; the answer: 0 u32 command, 4 u32 the session's channel,
// 12 u8 1: somebody else plays
int AskToPlay(DeviceChannel& control, int channel, long time) {
  constexpr int kAttempts = 5;
  constexpr int kNone = -1;
  std::string request;
  for (const uint32_t word : {uint32_t(channel), uint32_t{AVIOCTRL_RECORD_PLAY_START}, 0u}) {
    base::AppendLittle32(request, word);
  }
  AppendTime(request, time);
  request.resize(24);
  for (int i = 0; i < kAttempts; ++i) {
    const auto answer = control.Ask(IOTYPE_USER_IPCAM_RECORD_PLAYCONTROL, request, kAnswerLimit);
    if (answer.error != 0 || !answer.message) {
      pluginLog(base::kLogResult, "AVIOCTRL_RECORD_PLAY_START fail:%d;", answer.error);
      return kNone;
    }
    const auto& [type, data] = *answer.message;
    if (type != IOTYPE_USER_IPCAM_RECORD_PLAYCONTROL_RESP || data.size() < 8) continue;
    const bool isBusy = data.size() > 12 && data[12] == 1;
    if (isBusy) pluginLog(base::kLogResult, "mean someone  in the playback");
    if (isBusy || ReadLittle32(data.data()) != AVIOCTRL_RECORD_PLAY_START) return kNone;
    return data[4];
  }
  return kNone;
}

}  // namespace

Playback::~Playback() {
  for (Channel& channel : channels_) {
    Command(*channel.control, channel.number, AVIOCTRL_RECORD_PLAY_STOP);
    channel.reader.reset();
    channel.client->Close();
  }
}

Playback::Started Playback::Start(const OnlineDevice& device, int channel, long time) {
  const std::shared_ptr<DeviceChannel> control = device.anyChannel();
  const int playing = control ? AskToPlay(*control, channel, time) : -1;
  if (playing < 0) return Started::kRefused;
  const auto client = std::make_shared<AvClient>(device.session(), playing);
  if (client->LogIn(account_.user, account_.password, Clock::now() + loginLimit_) != 0) {
    Command(*control, channel, AVIOCTRL_RECORD_PLAY_STOP);
    return Started::kNotLoggedIn;
  }
  auto reader = std::make_unique<MediaReader>(
      client, MediaSource::kRecording,
      [channel, onFrame = onFrame_](const MediaFrame& frame) { onFrame(channel, frame); });
  channels_.push_back({channel, control, client, std::move(reader)});
  return Started::kPlays;
}

void Playback::Pause() {
  for (const Channel& channel : channels_) {
    Command(*channel.control, channel.number, AVIOCTRL_RECORD_PLAY_PAUSE);
  }
}

}  // namespace uidl
