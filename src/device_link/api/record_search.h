// The search for a device's recordings: over a channel to the application that keeps them, day by day
// and page by page, or by the connection's own protocol.
#pragma once

#include <ctime>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "base/verify_token.h"
#include "device_link/api/p2p_session.h"
#include "ke_p2p.h"

namespace device_link {

// The application on the device that keeps the recordings.
inline constexpr char kRecordApplication[] = "spook";

// Nothing unless there is a list of channels with numbers from 0 to 127.
std::optional<RecordRange> MakeRecordRange(const char* channels, int count, int start, int end,
                                           int type);

}  // namespace device_link

// One search, used by one thread.
struct PlaybackSearchTask {
 public:
  PlaybackSearchTask(const std::shared_ptr<P2PSession>& session, device_link::RecordRange range);

  // False when the device can't be asked or is lost.
  bool Start();
  // The same for the next day alone.
  bool FetchNext();
  int next() const { return next_; }  // where the day after that begins, or the end
  // How many records the device has; -1 when it gave no answer.
  int total() const { return total_; }
  // The next ones, good until the next call; an empty page at the end.
  FileRecords* Next();

 private:
  using Record = std::remove_extent_t<decltype(FileRecords::entry)>;

  static std::vector<Record> ReadRecords(std::string_view text);
  bool FetchDay(P2PSession& session, time_t start, time_t end);
  bool FetchList(P2PSession& session);
  std::string MakeRequest(time_t from, time_t to, int index) const;
  std::optional<std::string> Ask(P2PSession& session, const std::string& request);

  const std::weak_ptr<P2PSession> session_;
  const base::Login login_;
  const device_link::RecordRange range_;

  int next_;
  int total_ = -1;  // as the device tells; stays when it gives no list
  bool isSilent_ = false;
  std::vector<Record> records_;
  size_t handedOut_ = 0;  // of them
  FileRecords page_{};
};
