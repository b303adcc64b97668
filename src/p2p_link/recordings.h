// Searches and plays the recordings that are stored on a device.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <vector>

#include "p2p_link/client_session.h"

namespace p2p_link {

// Selects recordings of a device by their channels, time and type.
struct RecordingSelection {
  std::array<uint32_t, 4> channels{};  // one bit for each channel, beginning with channel 0
  uint32_t from = 0;                   // seconds since 1970
  uint32_t to = 0;
  uint32_t type = 0;
};

// Returns nullopt if there are 128 or more channels, or if a channel's number is above 127.
std::optional<RecordingSelection> MakeRecordingSelection(std::span<const uint8_t> channels,
                                                         uint32_t startTime, uint32_t endTime,
                                                         uint32_t type);

// Controls the playback of recordings. ClientEvents::OnFrame receives the frames. A session can
// have only one playback at a time. Functions with an int result return a code from
// client_session.h.
class Playback {
 public:
  // Starts to play the selected recordings. openType is passed to the device unchanged. Returns
  // null if the request can't be sent.
  static std::unique_ptr<Playback> Start(std::shared_ptr<ClientSession> session,
                                         const RecordingSelection& selection,
                                         uint32_t openType = 0);
  int Pause();
  int Resume();
  int Stop();

 private:
  explicit Playback(std::shared_ptr<ClientSession> session) : session_(std::move(session)) {}

  const std::shared_ptr<ClientSession> session_;
};

// Fetches the list of recordings page by page.
class RecordSearch {
 public:
  RecordSearch(std::shared_ptr<ClientSession> session, const RecordingSelection& selection)
      : session_(std::move(session)), selection_(selection) {}

  // Requests the next page and waits for it. Returns null after the last page, or if the device
  // doesn't send the page. In the second case, the next call requests the same page again.
  replay_page_t* FetchNextPage(std::stop_token stop = {});
  uint32_t totalRecords() const { return totalRecords_; }
  ClientSession& session() { return *session_; }

 private:
  bool ReadPage(const RequestResult& answer);

  const std::shared_ptr<ClientSession> session_;
  const RecordingSelection selection_;
  uint32_t nextRecord_ = 0;    // number of the first record that hasn't been fetched yet
  uint32_t lastPageSize_ = 0;  // number of records in the previous page
  uint32_t totalRecords_ = 0;
  std::vector<uint32_t> page_;  // the current page, in the format of replay_page_t
};

// The following functions search for recordings with a condition in the device's own format. They
// wait for the device's reply.
int StartFileSearch(ClientSession& session, std::string_view condition, base::milliseconds timeout);
// Returns the next record, which has VLNK_FIND_RECORD_SIZE bytes. Returns nullopt after the last
// record, and if the device doesn't reply.
std::optional<std::string> FindNextFile(ClientSession& session, base::milliseconds timeout);
// Returns false if the device doesn't reply.
bool StopFileSearch(ClientSession& session, base::milliseconds timeout);

}  // namespace p2p_link
