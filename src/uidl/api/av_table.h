// The table of open media channels. Applications know each media channel by its AV index (av.h).
#pragma once

#include <functional>

#include "av.h"
#include "uidl/api/module.h"
#include "uidl/media/canal_client.h"
#include "uidl/media/canal_server.h"

namespace uidl {

// One side of a media channel: either a client or a device's server. Any thread may use it.
struct AvEntry {
  AvEntry(int sid, uint8_t channel, std::shared_ptr<Link> session)
      : sid(sid), channel(channel), session(std::move(session)) {}

  AvChannel& avChannel() const { return client ? static_cast<AvChannel&>(*client) : *server; }
  void ReportCanalStatus(int code) const;
  void ReportStatus(int code, int value, const UIDL_SessionInfo* info = nullptr) const;

  const int sid;
  const uint8_t channel;
  const std::shared_ptr<Link> session;
  std::atomic<int> index = -1;
  // Why the session has ended: AV_ER_SESSION_GONE or AV_ER_UIDL_SHUT_DOWN. 0 while it is open.
  std::atomic<int> endError = 0;
  // If set, avSendIOCtrl returns without waiting until the peer has confirmed the message.
  std::atomic<bool> sendsIOCtrlInBackground = false;
  std::atomic<AV_CanalStatusCb> onCanalStatus = nullptr;
  std::atomic<AV_StatusCb> onStatus = nullptr;
  std::atomic<void*> user = nullptr;

  // Either client or server is set. Both stay unchanged once the AV index is known.
  std::shared_ptr<AvClient> client;
  std::shared_ptr<AvServer> server;
  // Set if this media channel belongs to a canal (canal.h), which sends and receives on its own
  // thread.
  std::shared_ptr<CanalClient> canalClient;
  std::shared_ptr<CanalServer> canalServer;
  std::shared_ptr<CanalThread> canal() const {
    if (canalClient) return canalClient;
    return canalServer;
  }
  // Set for the first canal that a device opens for a client. Only this one
  // is counted in viewerCount.
  bool countsAsViewer = false;
};
using AvEntryPointer = std::shared_ptr<AvEntry>;
// Sets up a new entry before its AV index is known to anybody.
using PrepareEntry = std::function<void(const AvEntryPointer& entry)>;

// All open media channels of the process. The table exists from avInitialize to avDeInitialize.
class AvTable {
 public:
  explicit AvTable(int size) : entries_(size) {}

  // Returns the table of the process, or null before avInitialize and after avDeInitialize.
  static std::shared_ptr<AvTable> Get();

  // Opens a media channel on a session's channel and returns its AV index, or a negative error
  // code. prepare has to set the client or the server of the new entry.
  int OpenChannel(int sid, uint8_t channel, const PrepareEntry& prepare);
  // Closes the media channel with this AV index. Calls that wait for data on it return.
  void CloseChannel(int index);
  void CloseAll();

  const base::Handles<AvEntry>& entries() const { return entries_; }
  // The number of clients with a canal to this device. A client with several canals counts once.
  int viewerCount() const { return viewerCount_; }
  // Returns whether this process has ever opened the device's side of a media channel.
  bool hasOpenedServer() const { return hasOpenedServer_; }
  AvEntryPointer FindEntry(int sid, uint8_t channel) const;

 private:
  static void OnSessionClosed(int sid, uint8_t channel, int reason);

  base::Handles<AvEntry> entries_;
  std::atomic<int> viewerCount_ = 0;
  std::atomic<bool> hasOpenedServer_ = false;
  std::mutex openMutex_;  // locked while a media channel is opened
};

// OpenAvClient and OpenAvServer open one side of a media channel on a session's channel. They
// return its AV index, or a negative error code.
int OpenAvClient(int sid, uint8_t channel, const PrepareEntry& prepare = {});
int OpenAvServer(int sid, uint8_t channel, AvServer::Options options,
                 const PrepareEntry& prepare = {});
// Makes the options of a server that asks checkPassword about each log-in. If checkPassword is
// null, every log-in is accepted.
AvServer::Options MakeServerOptions(AV_PasswordCb checkPassword, uint32_t serviceType,
                                    bool resends);

// Returns 0 if the table can have this AV index, otherwise an error code.
int CheckAvIndex(const AvTable* table, int index);
// The result of looking up an AV index: the media channel, or null and an error code.
struct AvEntryOrError {
  AvEntryPointer entry;
  int error;
};
// Returns the media channel with this AV index. If the index isn't in use,
// the error is errorIfFree.
AvEntryOrError FindAvEntry(int index, int errorIfFree = AV_ER_SESSION_INVALID);

// RunWithAvClient and RunWithAvServer call a function with the client or server of an AV
// index, and return the function's result. They return AV_ER_NOT_SUPPORTED if the media
// channel is of the opposite kind.
template <class Call>
int RunWithAvClient(int index, Call call, int errorIfFree = AV_ER_SESSION_INVALID) {
  const auto [entry, error] = FindAvEntry(index, errorIfFree);
  if (!entry) return error;
  return entry->client ? call(*entry->client) : static_cast<int>(AV_ER_NOT_SUPPORTED);
}
template <class Call>
int RunWithAvServer(int index, Call call, int errorIfFree = AV_ER_SESSION_INVALID) {
  const auto [entry, error] = FindAvEntry(index, errorIfFree);
  if (!entry) return error;
  return entry->server ? call(*entry->server) : static_cast<int>(AV_ER_NOT_SUPPORTED);
}

// Returns the caller's buffer as a span. The span is empty if data is null or size isn't positive.
inline std::span<uint8_t> AsBuffer(void* data, int size) {
  return {static_cast<uint8_t*>(data), data && size > 0 ? size_t(size) : 0};
}

}  // namespace uidl
