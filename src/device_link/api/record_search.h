// Searches for recordings that are stored on a device. Most connections open a vcon, a data channel
// to the program on the device that stores the recordings. Connections over a WebSocket relay use
// the protocol's own search command instead.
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

// The name of the program on the device that stores the recordings.
inline constexpr char kRecordProgram[] = "spook";

// Converts the arguments of an exported function to a range. "channels" points to the channel
// numbers. The times are in seconds since 1970. Returns nullopt if "channels" is null or contains a
// number above 127.
std::optional<RecordRange> ConvertToRecordRange(const char* channels, int channelCount,
                                                int startTime, int endTime, int recordTypes);

}  // namespace device_link

// One search for recordings. Only one thread may use it.
struct PlaybackSearchTask {
 public:
  PlaybackSearchTask(const std::shared_ptr<P2PSession>& session, device_link::RecordRange range);

  // Fetches the list of all recordings in the range. Returns false if the device can't be reached.
  bool FetchAllRecords();
  // Fetches the recordings of one more day. Over a WebSocket relay, the first call fetches the
  // recordings of all days. Returns false if the device can't be reached.
  bool FetchRecordsOfNextDay();
  // Returns where the next day's search begins, in seconds since 1970. Returns the end of the range
  // if there is nothing left to search.
  int nextFetchStart() const { return nextFetchStart_; }
  // Returns how many recordings were found, or -1 if the device sent no list.
  int recordCount() const { return recordCount_; }
  // Returns the next page of recordings, which is valid until the next call. After the last
  // recording, the page is empty.
  FileRecords* NextPage();

 private:
  using Record = std::remove_extent_t<decltype(FileRecords::entry)>;

  static std::vector<Record> ReadRecords(std::string_view text);
  bool FetchRecordsOfDay(P2PSession& session, time_t start, time_t end);
  bool FetchRecordsOfAllDays(P2PSession& session);
  std::string MakeSearchRequest(const base::Login& login, time_t from, time_t to,
                                int firstIndex) const;
  std::optional<std::string> SendSearchRequest(P2PSession& session, time_t from, time_t to,
                                               int firstIndex);

  const std::weak_ptr<P2PSession> session_;
  const device_link::RecordRange range_;

  int nextFetchStart_;
  int recordCount_ = -1;  // how many recordings were found, or -1 if the device sent no list
  bool hasTimedOut_ = false;
  std::vector<Record> records_;
  size_t returnedRecords_ = 0;  // how many of records_ were returned by NextPage
  FileRecords page_{};
};
