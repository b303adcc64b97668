#include "p2p_link/recordings.h"

#include <algorithm>
#include <span>

#include "base/bytes.h"
#include "p2p_link/client_sessions.h"
#include "p2p_link/log.h"

using namespace p2p_link;

namespace {

constexpr uint32_t kPageSize = 100;

enum Operation : uint32_t { kSearch = 1, kStop = 2, kPlay = 3, kPause = 4, kContinue = 5 };

// 0 operation; 4 open type; 8 channels; 24 type; 28 zero; 32 from; 36 to; for a search, 40 one;
// 44 number of the page's first record; 48 the most that it may have
std::string MakePayload(Operation operation, const Selection& selection = {},
                        uint32_t openType = 0) {
  const auto& set = selection.channels;
  constexpr size_t kSize = 52;
  return Field(Words({operation, openType, set[0], set[1], set[2], set[3], selection.type, 0,
                      selection.from, selection.to}),
               kSize);
}

}  // namespace

// --- Search

std::optional<Selection> p2p_link::Select(std::span<const uint8_t> channels, uint32_t from,
                                          uint32_t to, uint32_t type) {
  constexpr uint32_t kLimit = 128;  // of the channels' count and of each of them
  const bool isMissing = !channels.data() && !channels.empty();
  if (isMissing || channels.size() >= kLimit) {
    vlnkLog(base::kLogError, "invalid channel count %zu", channels.size());
    return std::nullopt;
  }
  Selection selection{.from = from, .to = to, .type = type};
  for (const uint8_t channel : channels) {
    if (channel >= kLimit) {
      vlnkLog(base::kLogError, "channel number error %d", channel);
      return std::nullopt;
    }
    selection.channels[channel / 32] |= 1u << channel % 32;
  }
  return selection;
}

// The reply:  40 number of the first record; 44 records; 48 total; behind the payload the records
bool replay_search_context_s::TakePage(const Answer& answer) {
  const std::optional<Reply> reply = ReadReply(answer.reply);
  if (answer.result != 0 || !reply) return false;
  const uint32_t count = std::min(reply->Number(44), kPageSize);
  if (reply->data.size() / kRecordSize < count) return false;
  total_ = reply->Number(48);
  // A device may go on elsewhere than it was asked to.
  if (const uint32_t first = reply->Number(40); first > next_ && first < total_) next_ = first;

  page_ = {count};
  for (size_t record = 0; record < count; ++record) {
    for (size_t field = 0; field < 4; ++field) {
      page_.push_back(base::ReadLittle32(&reply->data[kRecordSize * record + 4 * field]));
    }
    page_.push_back(0);
  }
  next_ = total_ == 0 ? 0 : next_ + count;  // without a total nobody knows where a next page begins
  last_ = count;
  return true;
}

replay_page_t* replay_search_context_s::Next(std::stop_token stop) {
  if (total_ != 0 && next_ >= total_) return nullptr;
  // Devices expect the total without the last page here.
  const uint32_t count = total_ == 0 ? kPageSize : std::min(kPageSize, total_ - last_);
  std::string request = MakePayload(kSearch, selection_);
  request.replace(40, 12, Words({1, next_, count}));

  constexpr std::chrono::seconds kLimit{30};
  const Answer answer = session_->Ask(kRecordings, kLimit, request, {}, stop);
  vlnkLog(base::kLogResult, "vlnk_rec_find_file_next(search_handle=%p) --> rc=%d",
          static_cast<void*>(this), answer.result);
  if (!TakePage(answer)) return nullptr;
  auto* const page = reinterpret_cast<replay_page_t*>(page_.data());
  for (const replay_record& record : std::span(page->records, page->count)) {
    vlnkLog(base::kLogTrace, "replay_record(channel=%u, begin_time=%u, end_time=%u, type=%u)",
            record.channel, record.begin_time, record.end_time, record.type);
  }
  return page;
}

replay_search_context_t* vlnk_rec_find_file_start(proc_context_t* handle, uint32_t count,
                                                  const uint8_t* channels, uint64_t from,
                                                  uint64_t to, uint8_t type) {
  const std::shared_ptr<proc_context_t> session = sessions().Find(handle);
  const auto selection =
      Select({channels, count}, static_cast<uint32_t>(from), static_cast<uint32_t>(to), type);
  if (!session || !selection || !session->BeginSearch()) return nullptr;
  const auto search = new replay_search_context_t(session, *selection);
  vlnkLog(base::kLogResult,
          "vlnk_rec_find_file_start(p2p_handle=%p, chn_cnt=%u, start_time=%u, end_time=%u, "
          "type=%u) --> search_handle=%p",
          static_cast<void*>(handle), count, selection->from, selection->to, selection->type,
          static_cast<void*>(search));
  return search;
}

replay_page_t* vlnk_rec_find_file_next(replay_search_context_t* search) {
  return search ? search->Next() : nullptr;
}

uint32_t vlnk_rec_find_file_count(replay_search_context_t* search) {
  return search ? search->total() : 0;
}

int vlnk_rec_find_file_stop(replay_search_context_t* search) {
  vlnkLog(base::kLogResult, "vlnk_rec_find_file_stop(search_handle=%p) --> rc=0",
          static_cast<void*>(search));
  if (search) search->session().EndSearch();
  delete search;
  return kSuccess;
}

// --- Search by a device's own conditions

struct find_file_context_s {
  const std::shared_ptr<proc_context_t> session;
};

find_file_context_t* vlnk_find_file(proc_context_t* handle, const void* condition,
                                    int32_t timeout) {
  const std::shared_ptr<proc_context_t> session = sessions().Find(handle);
  if (!session || !condition) return nullptr;
  const std::string_view payload(static_cast<const char*>(condition), VLNK_FIND_RECORD_SIZE);
  const Answer answer = session->Ask(kFindFile, std::chrono::seconds(timeout), payload);
  return answer.result >= 0 ? new find_file_context_t{session} : nullptr;
}

// The reply:  4 the record's last number; 8 the one before it; 12 the rest of the record
int vlnk_find_next_file(find_file_context_t* search, void* record, int32_t timeout) {
  if (!search || !record) return kBadCall;
  const Answer answer =
      search->session->Ask(kFindNextFile, std::chrono::seconds(timeout), Words({0}));
  const std::optional<Reply> reply = ReadReply(answer.reply);
  constexpr size_t kPayloadSize = 60;
  if (answer.result != 0 || !reply || reply->payload.size() < kPayloadSize) return kBadCall;
  const Bytes rest = reply->payload.subspan(12, VLNK_FIND_RECORD_SIZE - 8);
  const std::string numbers = Words({reply->Number(8), reply->Number(4)});
  std::ranges::copy(numbers, std::ranges::copy(rest, static_cast<uint8_t*>(record)).out);
  return kSuccess;
}

int vlnk_find_stop(find_file_context_t* search, int32_t timeout) {
  if (!search) return kBadCall;
  const Answer answer = search->session->Ask(kFindStop, std::chrono::seconds(timeout), Words({0}));
  delete search;
  return answer.reply.empty() ? kBadCall : kSuccess;
}

// --- Playback

std::unique_ptr<replay_play_context_s> replay_play_context_s::Start(
    std::shared_ptr<proc_context_t> session, const Selection& selection, uint32_t openType) {
  for (uint32_t channel = 0; channel < 32 * selection.channels.size(); ++channel) {
    const bool isPlayed = selection.channels[channel / 32] >> channel % 32 & 1;
    if (isPlayed) session->AwaitKeyFrame(kRecorded, channel);
  }
  const int result = session->Tell(kRecordings, MakePayload(kPlay, selection, openType));
  if (result != kSuccess) return nullptr;
  return std::unique_ptr<replay_play_context_s>(new replay_play_context_s(std::move(session)));
}

int replay_play_context_s::Pause() {
  return session_->Tell(kRecordings, MakePayload(kPause));
}

int replay_play_context_s::Continue() {
  return session_->Tell(kRecordings, MakePayload(kContinue));
}

int replay_play_context_s::Stop() {
  return session_->Tell(kRecordings, MakePayload(kStop));
}

replay_play_context_t* vlnk_rec_play_start(proc_context_t* handle, uint32_t count,
                                           const uint8_t* channels, uint64_t from, uint64_t to,
                                           uint32_t type) {
  return vlnk_rec_play_start2(handle, count, channels, from, to, type, 0);
}

replay_play_context_t* vlnk_rec_play_start2(proc_context_t* handle, uint32_t count,
                                            const uint8_t* channels, uint64_t from, uint64_t to,
                                            uint32_t type, uint32_t openType) {
  const std::shared_ptr<proc_context_t> session = sessions().Find(handle);
  const auto selection =
      Select({channels, count}, static_cast<uint32_t>(from), static_cast<uint32_t>(to), type);
  if (!session || !selection || count == 0) return nullptr;
  replay_play_context_t* playback =
      replay_play_context_t::Start(session, *selection, openType).release();
  vlnkLog(
      base::kLogResult,
      "vlnk_rec_play_start(2)(p2p_handle=%p, chn_cnt=%u, chn[0]=%d, start_time=%u, end_time=%u, "
      "type=%u, open_type=%u) --> context=%p",
      static_cast<void*>(handle), count, channels[0], selection->from, selection->to, type,
      openType, static_cast<void*>(playback));
  return playback;
}

int vlnk_rec_play_pause(replay_play_context_t* playback) {
  return playback ? playback->Pause() : kBadCall;
}

int vlnk_rec_play_continue(replay_play_context_t* playback) {
  return playback ? playback->Continue() : kBadCall;
}

int vlnk_rec_play_seek(replay_play_context_t*, uint64_t) {
  return kSuccess;
}

int vlnk_rec_play_stop(replay_play_context_t* playback) {
  if (!playback) return kBadCall;
  playback->Stop();  // where the device is gone there is nothing to stop
  delete playback;
  return kSuccess;
}
