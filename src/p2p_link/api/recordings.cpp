// The functions of vlnk.h that search and play the recordings of a device.
#include "p2p_link/recordings.h"

#include <algorithm>

#include "p2p_link/api/client_sessions.h"
#include "p2p_link/log.h"

using namespace p2p_link;

struct replay_search_context_s : RecordSearch {
  using RecordSearch::RecordSearch;
};

struct find_file_context_s {
  const std::shared_ptr<ClientSession> session;
};

struct replay_play_context_s {
  const std::unique_ptr<Playback> playback;
};

replay_search_context_t* vlnk_rec_find_file_start(proc_context_t* handle, uint32_t count,
                                                  const uint8_t* channels, uint64_t from,
                                                  uint64_t to, uint8_t type) {
  const std::shared_ptr<proc_context_t> session = sessions().FindSession(handle);
  const auto selection = MakeRecordingSelection({channels, count}, static_cast<uint32_t>(from),
                                                static_cast<uint32_t>(to), type);
  if (!session || !selection || !session->TryBeginRecordSearch()) return nullptr;
  const auto search = new replay_search_context_t(session, *selection);
  vlnkLog(base::kLogResult,
          "vlnk_rec_find_file_start(p2p_handle=%p, chn_cnt=%u, start_time=%u, end_time=%u, "
          "type=%u) --> search_handle=%p",
          static_cast<void*>(handle), count, selection->from, selection->to, selection->type,
          static_cast<void*>(search));
  return search;
}

replay_page_t* vlnk_rec_find_file_next(replay_search_context_t* search) {
  return search ? search->FetchNextPage() : nullptr;
}

uint32_t vlnk_rec_find_file_count(replay_search_context_t* search) {
  return search ? search->totalRecords() : 0;
}

int vlnk_rec_find_file_stop(replay_search_context_t* search) {
  vlnkLog(base::kLogResult, "vlnk_rec_find_file_stop(search_handle=%p) --> rc=0",
          static_cast<void*>(search));
  if (search) search->session().EndRecordSearch();
  delete search;
  return kSuccess;
}

// --- Search with a condition in the device's own format

find_file_context_t* vlnk_find_file(proc_context_t* handle, const void* condition,
                                    int32_t timeout) {
  const std::shared_ptr<proc_context_t> session = sessions().FindSession(handle);
  if (!session || !condition) return nullptr;
  const int result =
      StartFileSearch(*session, {static_cast<const char*>(condition), VLNK_FIND_RECORD_SIZE},
                      std::chrono::seconds(timeout));
  return result >= 0 ? new find_file_context_t{session} : nullptr;
}

int vlnk_find_next_file(find_file_context_t* search, void* record, int32_t timeout) {
  if (!search || !record) return kInvalidCall;
  const auto found = FindNextFile(*search->session, std::chrono::seconds(timeout));
  if (!found) return kInvalidCall;
  std::ranges::copy(*found, static_cast<char*>(record));
  return kSuccess;
}

int vlnk_find_stop(find_file_context_t* search, int32_t timeout) {
  if (!search) return kInvalidCall;
  const bool isAnswered = StopFileSearch(*search->session, std::chrono::seconds(timeout));
  delete search;
  return isAnswered ? kSuccess : kInvalidCall;
}

// --- Playback

replay_play_context_t* vlnk_rec_play_start(proc_context_t* handle, uint32_t count,
                                           const uint8_t* channels, uint64_t from, uint64_t to,
                                           uint32_t type) {
  return vlnk_rec_play_start2(handle, count, channels, from, to, type, 0);
}

replay_play_context_t* vlnk_rec_play_start2(proc_context_t* handle, uint32_t count,
                                            const uint8_t* channels, uint64_t from, uint64_t to,
                                            uint32_t type, uint32_t openType) {
  const std::shared_ptr<proc_context_t> session = sessions().FindSession(handle);
  const auto selection = MakeRecordingSelection({channels, count}, static_cast<uint32_t>(from),
                                                static_cast<uint32_t>(to), type);
  if (!session || !selection || count == 0) return nullptr;
  auto started = Playback::Start(session, *selection, openType);
  const auto playback = started ? new replay_play_context_t{std::move(started)} : nullptr;
  vlnkLog(
      base::kLogResult,
      "vlnk_rec_play_start(2)(p2p_handle=%p, chn_cnt=%u, chn[0]=%d, start_time=%u, end_time=%u, "
      "type=%u, open_type=%u) --> context=%p",
      static_cast<void*>(handle), count, channels[0], selection->from, selection->to, type,
      openType, static_cast<void*>(playback));
  return playback;
}

int vlnk_rec_play_pause(replay_play_context_t* playback) {
  return playback ? playback->playback->Pause() : kInvalidCall;
}

int vlnk_rec_play_continue(replay_play_context_t* playback) {
  return playback ? playback->playback->Resume() : kInvalidCall;
}

int vlnk_rec_play_seek(replay_play_context_t*, uint64_t) {
  return kSuccess;
}

int vlnk_rec_play_stop(replay_play_context_t* playback) {
  if (!playback) return kInvalidCall;
  // Ignore the result. Stop fails only if the connection is lost, and then the playback has ended
  // anyway.
  playback->playback->Stop();
  delete playback;
  return kSuccess;
}
