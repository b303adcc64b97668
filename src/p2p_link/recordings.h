// Record search and playback on a session.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <vector>

#include "p2p_link/client_session.h"

namespace p2p_link {

// What of a device's recordings is asked for.
struct Selection {
  std::array<uint32_t, 4> channels{};  // one bit a channel
  uint32_t from = 0;                   // seconds since 1970
  uint32_t to = 0;
  uint32_t type = 0;
};

// Nothing if a channel can't be asked for.
std::optional<Selection> Select(std::span<const uint8_t> channels, uint32_t from, uint32_t to,
                                uint32_t type);

// Recordings come to the session's events, one playback at a time. Results are those of the client
// interface.
class Playback {
 public:
  // Null if the device can't be asked.
  static std::unique_ptr<Playback> Start(std::shared_ptr<ClientSession> session,
                                         const Selection& selection, uint32_t openType = 0);
  int Pause();
  int Continue();
  int Stop();

 private:
  explicit Playback(std::shared_ptr<ClientSession> session) : session_(std::move(session)) {}

  const std::shared_ptr<ClientSession> session_;
};

// Fetches the list of recordings page by page.
class RecordSearch {
 public:
  RecordSearch(std::shared_ptr<ClientSession> session, const Selection& selection)
      : session_(std::move(session)), selection_(selection) {}

  // Null at the end, and when the page doesn't come; the next call asks for it again then.
  replay_page_t* Next(std::stop_token stop = {});
  uint32_t total() const { return total_; }
  ClientSession& session() { return *session_; }

 private:
  bool TakePage(const Answer& answer);

  const std::shared_ptr<ClientSession> session_;
  const Selection selection_;
  uint32_t next_ = 0;  // number of the first record that isn't fetched yet
  uint32_t last_ = 0;  // records of the last page
  uint32_t total_ = 0;
  std::vector<uint32_t> page_;  // a replay_page_t
};

// Search by a device's own conditions. Calls wait for the device.
int FindFile(ClientSession& session, std::string_view condition, base::milliseconds limit);
// A record of VLNK_FIND_RECORD_SIZE bytes; nothing at the end.
std::optional<std::string> FindNextFile(ClientSession& session, base::milliseconds limit);
bool StopFinding(ClientSession& session, base::milliseconds limit);  // false: no reply

}  // namespace p2p_link
