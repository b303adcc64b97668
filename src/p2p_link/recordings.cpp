#include "p2p_link/recordings.h"

#include <algorithm>
#include <span>

#include "base/bytes.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

constexpr uint32_t kPageSize = 100;

enum Operation : uint32_t { kSearch = 1, kStop = 2, kPlay = 3, kPause = 4, kContinue = 5 };

// Makes the payload of a request. It consists of these 32-bit numbers, by byte offset:
//    0  operation
//    4  open type
//    8  channels: four numbers with one bit for each channel
//   24  type of the recordings
//   28  always 0
//   32  start time
//   36  end time
// Only searches use the remaining fields:
//   40  always 1
//   44  number of the first record to send
//   48  how many records to send
std::string MakePayload(Operation operation, const RecordingSelection& selection = {},
                        uint32_t openType = 0) {
  const auto& channels = selection.channels;
  constexpr size_t kSize = 52;
  return PadText(PackNumbers({operation, openType, channels[0], channels[1], channels[2],
                              channels[3], selection.type, 0, selection.from, selection.to}),
                 kSize);
}

}  // namespace

// --- Search

std::optional<RecordingSelection> MakeRecordingSelection(std::span<const uint8_t> channels,
                                                         uint32_t startTime, uint32_t endTime,
                                                         uint32_t type) {
  // Both the number of channels and the number of each channel must be lower than this.
  constexpr uint32_t kChannelLimit = 128;
  const bool isMissing = !channels.data() && !channels.empty();
  if (isMissing || channels.size() >= kChannelLimit) {
    vlnkLog(base::kLogError, "invalid channel count %zu", channels.size());
    return std::nullopt;
  }
  RecordingSelection selection{.from = startTime, .to = endTime, .type = type};
  for (const uint8_t channel : channels) {
    if (channel >= kChannelLimit) {
      vlnkLog(base::kLogError, "channel number error %d", channel);
      return std::nullopt;
    }
    selection.channels[channel / 32] |= 1u << channel % 32;
  }
  return selection;
}

// Reads the reply to a search. Its payload has these fields (the number before a field is its
// offset):
//   40 number of the page's first record; 44 how many records the page has;
//   48 how many records there are on all pages
// The page's records follow the payload.
bool RecordSearch::ReadPage(const RequestResult& answer) {
  const std::optional<Reply> reply = ReadReply(answer.reply);
  if (answer.result != 0 || !reply) return false;
  const uint32_t count = std::min(reply->ReadPayloadNumber(44), kPageSize);
  if (reply->data.size() / kRecordSize < count) return false;
  totalRecords_ = reply->ReadPayloadNumber(48);
  // The device can skip records, so the page may begin later than requested.
  if (const uint32_t first = reply->ReadPayloadNumber(40);
      first > nextRecord_ && first < totalRecords_)
    nextRecord_ = first;

  page_ = {count};
  for (size_t record = 0; record < count; ++record) {
    for (size_t field = 0; field < 4; ++field) {
      page_.push_back(base::ReadLittleEndian32(&reply->data[kRecordSize * record + 4 * field]));
    }
    page_.push_back(0);
  }
  // If the device hasn't sent the total number of records, the next call begins with the first page
  // again.
  nextRecord_ = totalRecords_ == 0 ? 0 : nextRecord_ + count;
  lastPageSize_ = count;
  return true;
}

replay_page_t* RecordSearch::FetchNextPage(std::stop_token stop) {
  if (totalRecords_ != 0 && nextRecord_ >= totalRecords_) return nullptr;
  // Until the total number of records is known, request a full page. After that, devices expect the
  // total number minus the size of the previous page, but at most a full page.
  const uint32_t count =
      totalRecords_ == 0 ? kPageSize : std::min(kPageSize, totalRecords_ - lastPageSize_);
  std::string request = MakePayload(kSearch, selection_);
  request.replace(40, 12, PackNumbers({1, nextRecord_, count}));

  constexpr std::chrono::seconds kTimeout{30};
  const RequestResult answer =
      session_->SendRequestAndWait(kRecordings, kTimeout, request, {}, stop);
  vlnkLog(base::kLogResult, "vlnk_rec_find_file_next(search_handle=%p) --> rc=%d",
          static_cast<void*>(this), answer.result);
  if (!ReadPage(answer)) return nullptr;
  auto* const page = reinterpret_cast<replay_page_t*>(page_.data());
  for (const replay_record& record : std::span(page->records, page->count)) {
    vlnkLog(base::kLogTrace, "replay_record(channel=%u, begin_time=%u, end_time=%u, type=%u)",
            record.channel, record.begin_time, record.end_time, record.type);
  }
  return page;
}

// --- Search with a condition in the device's own format

int StartFileSearch(ClientSession& session, std::string_view condition,
                    base::milliseconds timeout) {
  return session.SendRequestAndWait(kFindFile, timeout, condition).result;
}

// Returns the next record of the search that StartFileSearch has started. The device sends the
// parts of a record in a different order than applications expect, so this function rearranges
// them. The reply's payload contains, by byte offset:
//    4  the record's last four bytes
//    8  the four bytes before them
//   12  the beginning of the record
std::optional<std::string> FindNextFile(ClientSession& session, base::milliseconds timeout) {
  const RequestResult answer = session.SendRequestAndWait(kFindNextFile, timeout, PackNumbers({0}));
  const std::optional<Reply> reply = ReadReply(answer.reply);
  constexpr size_t kPayloadSize = 60;
  if (answer.result != 0 || !reply || reply->payload.size() < kPayloadSize) return std::nullopt;
  const Bytes rest = reply->payload.subspan(12, VLNK_FIND_RECORD_SIZE - 8);
  return std::string(rest.begin(), rest.end()) +
         PackNumbers({reply->ReadPayloadNumber(8), reply->ReadPayloadNumber(4)});
}

bool StopFileSearch(ClientSession& session, base::milliseconds timeout) {
  return !session.SendRequestAndWait(kFindStop, timeout, PackNumbers({0})).reply.empty();
}

// --- Playback

std::unique_ptr<Playback> Playback::Start(std::shared_ptr<ClientSession> session,
                                          const RecordingSelection& selection, uint32_t openType) {
  for (uint32_t channel = 0; channel < 32 * selection.channels.size(); ++channel) {
    const bool isPlayed = selection.channels[channel / 32] >> channel % 32 & 1;
    if (isPlayed) session->SkipToNextKeyFrame(kRecorded, channel);
  }
  const int result = session->SendRequest(kRecordings, MakePayload(kPlay, selection, openType));
  if (result != kSuccess) return nullptr;
  return std::unique_ptr<Playback>(new Playback(std::move(session)));
}

int Playback::Pause() {
  return session_->SendRequest(kRecordings, MakePayload(kPause));
}

int Playback::Resume() {
  return session_->SendRequest(kRecordings, MakePayload(kContinue));
}

int Playback::Stop() {
  return session_->SendRequest(kRecordings, MakePayload(kStop));
}

}  // namespace p2p_link
