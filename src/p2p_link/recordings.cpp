// Record search and playback.
#include <algorithm>
#include <array>

#include "base/bytes.h"
#include "p2p_link/log.h"
#include "p2p_link/sessions.h"

using namespace p2p_link;

namespace {

constexpr uint32_t kPageSize = 100;
constexpr size_t kRecordSize = 20;

enum Operation : uint32_t { kSearch = 1, kStop = 2, kPlay = 3, kPause = 4, kContinue = 5 };

// One bit a channel.
using ChannelSet = std::array<uint32_t, 4>;

struct Selection {
  ChannelSet channels{};
  uint32_t from = 0;
  uint32_t to = 0;
  uint32_t type = 0;
};

std::optional<ChannelSet> MakeChannelSet(const uint8_t* channels, uint32_t count) {
  constexpr uint32_t kLimit = 128;  // of the channels' count and of each of them
  if (!channels || count >= kLimit) return std::nullopt;
  ChannelSet set{};
  for (const uint8_t channel : std::span(channels, count)) {
    if (channel >= kLimit) return std::nullopt;
    set[channel / 32] |= 1u << channel % 32;
  }
  return set;
}

// 0 operation; 4 open type; 8 channels; 24 type; 28 zero; 32 from; 36 to; for a search, 40 one;
// 44 number of the page's first record; 48 the most that it may have
std::string MakePayload(Operation operation, const Selection& selection = {},
                        uint32_t openType = 0) {
  const ChannelSet& set = selection.channels;
  constexpr size_t kSize = 52;
  return Field(Words({operation, openType, set[0], set[1], set[2], set[3], selection.type, 0,
                      selection.from, selection.to}),
               kSize);
}

}  // namespace

// --- Search

struct replay_search_context_s {
  const std::shared_ptr<proc_context_t> session;
  const Selection selection;
  uint32_t next = 0;  // number of the first record that isn't fetched yet
  uint32_t last = 0;  // records of the last page
  uint32_t total = 0;
  std::vector<uint32_t> page;  // a replay_page_t
};

namespace {

// The reply:  40 number of the first record; 44 records; 48 total; behind the payload the records
bool TakePage(replay_search_context_t& search, const Answer& answer) {
  const std::optional<Reply> reply = ReadReply(answer.reply);
  if (answer.result != 0 || !reply) return false;
  const uint32_t count = reply->Number(44);
  if (reply->data.size() / kRecordSize < count) return false;

  search.page = {count};
  for (size_t record = 0; record < count; ++record) {
    for (size_t field = 0; field < 4; ++field) {
      search.page.push_back(base::ReadLittle32(&reply->data[kRecordSize * record + 4 * field]));
    }
    search.page.push_back(0);
  }
  search.next += count;
  search.last = count;
  search.total = reply->Number(48);
  return true;
}

}  // namespace

replay_search_context_t* vlnk_rec_find_file_start(proc_context_t* handle, uint32_t count,
                                                  const uint8_t* channels, uint64_t from,
                                                  uint64_t to, uint8_t type) {
  const std::shared_ptr<proc_context_t> session = sessions().Find(handle);
  const std::optional<ChannelSet> set = MakeChannelSet(channels, count);
  if (!session || !set || !session->BeginSearch()) return nullptr;
  return new replay_search_context_t{
      session, {*set, static_cast<uint32_t>(from), static_cast<uint32_t>(to), type}};
}

replay_page_t* vlnk_rec_find_file_next(replay_search_context_t* search) {
  if (!search || (search->total != 0 && search->next >= search->total)) return nullptr;
  // Devices expect the total without the last page here.
  const uint32_t count =
      search->total == 0 ? kPageSize : std::min(kPageSize, search->total - search->last);
  std::string request = MakePayload(kSearch, search->selection);
  request.replace(40, 12, Words({1, search->next, count}));

  constexpr std::chrono::seconds kLimit{30};
  const Answer answer = search->session->Ask(kRecordings, kLimit, request);
  vlnkLog(base::kLogResult, "vlnk_rec_find_file_next(search_handle=%p) --> rc=%d",
          static_cast<void*>(search), answer.result);
  if (!TakePage(*search, answer)) return nullptr;
  return reinterpret_cast<replay_page_t*>(search->page.data());
}

uint32_t vlnk_rec_find_file_count(replay_search_context_t* search) {
  return search ? search->total : 0;
}

int vlnk_rec_find_file_stop(replay_search_context_t* search) {
  if (search) search->session->EndSearch();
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

struct replay_play_context_s {
  const std::shared_ptr<proc_context_t> session;
};

namespace {

int Control(replay_play_context_t* playback, Operation operation) {
  return playback ? playback->session->Tell(kRecordings, MakePayload(operation)) : kBadCall;
}

}  // namespace

replay_play_context_t* vlnk_rec_play_start(proc_context_t* handle, uint32_t count,
                                           const uint8_t* channels, uint64_t from, uint64_t to,
                                           uint32_t type) {
  return vlnk_rec_play_start2(handle, count, channels, from, to, type, 0);
}

replay_play_context_t* vlnk_rec_play_start2(proc_context_t* handle, uint32_t count,
                                            const uint8_t* channels, uint64_t from, uint64_t to,
                                            uint32_t type, uint32_t openType) {
  const std::shared_ptr<proc_context_t> session = sessions().Find(handle);
  const std::optional<ChannelSet> set = MakeChannelSet(channels, count);
  if (!session || !set || count == 0) return nullptr;

  for (const uint8_t channel : std::span(channels, count))
    session->AwaitKeyFrame(kRecorded, channel);
  const Selection selection{*set, static_cast<uint32_t>(from), static_cast<uint32_t>(to), type};
  const int result = session->Tell(kRecordings, MakePayload(kPlay, selection, openType));
  vlnkLog(base::kLogResult,
          "vlnk_rec_play_start(p2p_handle=%p, chn_cnt=%u, chn[0]=%d, start_time=%u, end_time=%u, "
          "type=%u, open_type=%u) --> rc=%d",
          static_cast<void*>(handle), count, channels[0], selection.from, selection.to, type,
          openType, result);
  return result == kSuccess ? new replay_play_context_t{session} : nullptr;
}

int vlnk_rec_play_pause(replay_play_context_t* playback) {
  return Control(playback, kPause);
}

int vlnk_rec_play_continue(replay_play_context_t* playback) {
  return Control(playback, kContinue);
}

int vlnk_rec_play_stop(replay_play_context_t* playback) {
  const int result = Control(playback, kStop);
  delete playback;
  return result;
}
