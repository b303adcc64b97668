#include "device_link/api/record_search.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <future>
#include <tuple>
#include <utility>

#include "base/bytes.h"
#include "base/http_response.h"
#include "base/log.h"
#include "base/settings.h"
#include "base/text_format.h"
#include "base/xml.h"
#include "device_link/api/session_registry.h"
#include "device_link/bubble/bubble_packet.h"

using base::deviceLog;
using base::Format;
using base::kLogDetail;
using base::kLogResult;
using device_link::RecordRange;

namespace {

constexpr std::chrono::seconds kAnswerTimeout{20};
constexpr size_t kMaxAnswerSize = 64 * 1024;  // a page of results has about 10 KB
constexpr int kPageSize = std::extent_v<decltype(FileRecords::entry)>;
// A search covers at most the last year of its time range. Devices search one day (UTC) at a time,
// so a search of all days since 1970 would take hours.
constexpr int64_t kSecondsPerDay = 24 * 60 * 60;
constexpr int64_t kMaxDays = 366;
// The search of a day ends after this many recordings, no matter how many the device reports.
constexpr int kMaxRecordsPerDay = 200'000;

// Returns the XML document from the device's answer. Returns nullopt if the document is still
// incomplete, and an empty string if the device answers with an HTTP error.
std::optional<std::string> ExtractDocument(std::string_view received) {
  const auto answer = base::ParseHttpHeaders(received);
  if (!answer) return std::nullopt;
  if (answer->status != 200) return "";
  const std::string_view document = received.substr(answer->bodyStart);
  const auto has = [&](std::string_view text) { return document.find(text) != document.npos; };
  // A list is complete when its closing tag has arrived, because the Content-Length of lists may be
  // wrong. Error messages can lack a closing tag, but their Content-Length is right.
  const bool isError = has("<kemu") && !has("session_index") && answer->IsBodyComplete(received);
  if (has("</kemu>") || isError) return std::string(document);
  return std::nullopt;
}

}  // namespace

PlaybackSearchTask::PlaybackSearchTask(const std::shared_ptr<P2PSession>& session,
                                       RecordRange range)
    : session_(session),
      range_(std::move(range)),
      nextFetchStart_(std::max<int64_t>(range_.start, range_.end - kMaxDays * kSecondsPerDay)) {}

bool PlaybackSearchTask::FetchAllRecords() {
  do {
    if (!FetchRecordsOfNextDay()) return false;
  } while (nextFetchStart_ < range_.end);
  return true;
}

bool PlaybackSearchTask::FetchRecordsOfNextDay() {
  const auto session = session_.lock();
  const int64_t start = std::exchange(nextFetchStart_, range_.end);
  if (!session->recordsOverVcon()) return FetchRecordsOfAllDays(*session);
  const int64_t nextDay = (start / kSecondsPerDay + 1) * kSecondsPerDay;
  if (!FetchRecordsOfDay(*session, start, std::min<int64_t>(range_.end, nextDay - 1))) return false;
  if (hasTimedOut_) {
    recordCount_ = -1;
  } else {
    nextFetchStart_ = std::min<int64_t>(range_.end, nextDay);
  }
  return true;
}

FileRecords* PlaybackSearchTask::NextPage() {
  page_.count = static_cast<int>(std::min<size_t>(records_.size() - returnedRecords_, kPageSize));
  std::copy_n(records_.begin() + returnedRecords_, page_.count, page_.entry);
  returnedRecords_ += page_.count;
  return &page_;
}

// Reads a list of recordings. Each recording has the form
// <s>number|unknown|channel|type|start|end</s>.
std::vector<PlaybackSearchTask::Record> PlaybackSearchTask::ReadRecords(std::string_view text) {
  constexpr std::string_view kStart = "<s>";
  constexpr size_t kMaxElementLength = 128;
  std::vector<Record> records;
  for (size_t at = text.find(kStart); at != text.npos; at = text.find(kStart, at + 1)) {
    const std::string element(text.substr(at, kMaxElementLength));
    Record record{};
    if (std::sscanf(element.c_str(), "<s>%*d|%*d|%d|%d|%ld|%ld", &record.ch, &record.type,
                    &record.start, &record.end) == 4) {
      records.push_back(record);
    }
  }
  return records;
}

std::string PlaybackSearchTask::MakeSearchRequest(const base::Login& login, time_t from, time_t to,
                                                  int firstIndex) const {
  std::string channels;
  const std::vector<uint32_t> mask = device_link::bubble::MakeChannelsext(range_.channels);
  for (size_t i = 0; i < mask.size(); ++i) {
    channels += i == 0 ? "channels" : Format("channelsext%zu", i);
    channels += Format("=\"%u\" ", mask[i]);
  }
  const auto utc = [](time_t seconds) {
    tm broken{};
    gmtime_r(&seconds, &broken);
    return broken;
  };
  const tm start = utc(from);
  const tm end = utc(to);
  const std::string body =
      Format(R"(<kemu ver="" squ="0" dir=""><recsearch usr="%s" pwd="%s" %s types="%d" )"
             R"(date="%d-%02d-%02d" begin="%02d:%02d:%02d" end="%02d:%02d:%02d" )"
             R"(session_index="%d" session_count="%d" /></kemu>)",
             base::EscapeXml(login.user).c_str(), base::EscapeXml(login.password).c_str(),
             channels.c_str(), range_.type, start.tm_year + 1900, start.tm_mon + 1, start.tm_mday,
             start.tm_hour, start.tm_min, start.tm_sec, end.tm_hour, end.tm_min, end.tm_sec,
             firstIndex, kPageSize);
  return Format(
             "POST /cgi-bin/gw.cgi HTTP/1.1\r\nConnection: close\r\nContent-Length: %zu\r\n"
             "Host:%s:8088\r\n\r\n",
             body.size(), base::settings().recordSearchHost.c_str()) +
         body;
}

// Adds the recordings of one day to records_. Returns false if the device can't be reached.
bool PlaybackSearchTask::FetchRecordsOfDay(P2PSession& session, time_t start, time_t end) {
  // A recording that continues past midnight is in the lists of both days, but must be counted only
  // once.
  const auto isAlreadyListed = [&](const Record& record) {
    return record.start < start && std::ranges::any_of(records_, [&](const Record& one) {
             return std::tie(one.ch, one.type, one.start, one.end) ==
                    std::tie(record.ch, record.type, record.start, record.end);
           });
  };
  int receivedRecords = 0;
  int announcedRecords = 0;
  int recordsOnPage = 0;
  do {
    const auto page = SendSearchRequest(session, start, end, receivedRecords);
    if (!page) return false;
    if (page->empty()) {
      deviceLog(kLogResult, "search task: the device gave no list");
      return true;
    }
    constexpr std::string_view kTotal = "session_total=\"";
    const size_t at = page->find(kTotal);
    announcedRecords = at == page->npos ? 0 : std::atoi(&(*page)[at + kTotal.size()]);
    announcedRecords = std::clamp(announcedRecords, 0, kMaxRecordsPerDay);
    if (at == page->npos) deviceLog(kLogResult, "search task occurs error:\"%s\"", page->c_str());
    std::vector<Record> records = ReadRecords(*page);
    recordsOnPage = static_cast<int>(records.size());
    deviceLog(kLogDetail, "Search Got :%zu files, total:%d", records.size(), announcedRecords);
    if (receivedRecords == 0) recordCount_ = std::max(recordCount_, 0) + announcedRecords;
    receivedRecords += recordsOnPage;
    recordCount_ -= static_cast<int>(std::erase_if(records, isAlreadyListed));
    records_.insert(records_.end(), records.begin(), records.end());
  } while (recordsOnPage > 0 && receivedRecords < announcedRecords);
  return true;
}

// Sends a request over a new vcon and returns the device's answer. Returns nullopt if no vcon can
// be opened, and an empty string if the device doesn't send a list.
std::optional<std::string> PlaybackSearchTask::SendSearchRequest(P2PSession& session, time_t from,
                                                                 time_t to, int firstIndex) {
  // While this pointer exists, the receive thread queues data for the application instead of
  // waiting for slow callbacks. Keep the pointer until the receive thread has read the answer.
  const auto device = session.GetProtocolForVconRequest();
  std::promise<std::string> answer;
  auto futureAnswer = answer.get_future();
  std::string received;
  bool isDone = false;
  const VCON_HANDLE* vcon =
      session.CreateVcon(device_link::kRecordProgram, [&](std::span<const uint8_t> data) {
        if (isDone) return;
        received.append(data.begin(), data.end());
        const auto document = ExtractDocument(received);
        isDone = document || data.empty() || received.size() > kMaxAnswerSize;
        if (isDone) answer.set_value(document.value_or(""));
      });
  if (!vcon) {
    deviceLog(kLogResult, "search_task_vcon create failed");
    return std::nullopt;
  }
  // Ask for the login only now, because the session may have connected to another device since the
  // search began. That device must not receive the password of the first one.
  const std::string request = MakeSearchRequest(session.lastLogin(), from, to, firstIndex);
  const bool isAnswered = session.SendOverVcon(vcon, base::AsBytes(request)) == 0 &&
                          futureAnswer.wait_for(kAnswerTimeout) == std::future_status::ready;
  session.DestroyVcon(vcon);
  hasTimedOut_ = !isAnswered;
  return isAnswered ? futureAnswer.get() : "";
}

// Fetches the complete list with the protocol's own search command. Returns false if the device
// can't be reached.
bool PlaybackSearchTask::FetchRecordsOfAllDays(P2PSession& session) {
  const std::lock_guard requestLock(session.recordListRequestMutex);
  std::promise<bool> answer;
  auto futureAnswer = answer.get_future();
  bool isDone = false;
  session.SetRecordListReceiver([&](std::string_view list, int total) {
    if (std::exchange(isDone, true)) return;
    records_ = ReadRecords(list);
    answer.set_value(total >= 0);
  });
  const auto protocol = session.GetProtocolForBlockingRequest();
  const bool isAsked = protocol && protocol->FetchRecLists(range_) == 0;
  const bool isAnswered =
      isAsked && futureAnswer.wait_for(kAnswerTimeout) == std::future_status::ready;
  session.SetRecordListReceiver(nullptr);
  if (!isAnswered) return isAsked;
  recordCount_ = static_cast<int>(records_.size());
  return futureAnswer.get();
}

namespace device_link {

std::optional<RecordRange> ConvertToRecordRange(const char* channels, int channelCount,
                                                int startTime, int endTime, int recordTypes) {
  if (!channels || channelCount < 0) return std::nullopt;
  if (std::any_of(channels, channels + channelCount, [](signed char c) { return c < 0; })) {
    return std::nullopt;
  }
  return RecordRange{.channels = {channels, channels + channelCount},
                     .start = startTime,
                     .end = endTime,
                     .type = recordTypes};
}

}  // namespace device_link

PlaybackSearchTask* ke_p2p_rec_FindFileTaskStart(P2PHandle handle, char* channels, int count,
                                                 int start, int end, int type) {
  const auto session = device_link::FindSession(handle, "p2p_rec_FindFileTaskStart");
  if (!session) return nullptr;
  const auto range = device_link::ConvertToRecordRange(channels, count, start, end, type);
  if (!range) {
    deviceLog(kLogResult, "p2p_rec_FindFileTaskStart err:no channels");
    return nullptr;
  }
  auto task = std::make_unique<PlaybackSearchTask>(session, *range);
  return task->FetchAllRecords() ? task.release() : nullptr;
}

int ke_p2p_rec_FindFileCount(unsigned long task) {
  return task ? reinterpret_cast<PlaybackSearchTask*>(task)->recordCount() : -1;
}

FileRecords* ke_p2p_rec_FindFileNext(unsigned long task) {
  return task ? reinterpret_cast<PlaybackSearchTask*>(task)->NextPage() : nullptr;
}

int ke_p2p_rec_FindFileTaskClose(PlaybackSearchTask** task) {
  if (!task || !*task) return -1;
  delete *task;
  *task = nullptr;
  return 0;
}
