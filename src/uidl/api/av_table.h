// The table of open media channels. A media channel carries video, sound and messages over one
// channel of a session. Applications refer to it by a number, its AV index (av.h).
#pragma once

#include <functional>

#include "av.h"
#include "uidl/api/module.h"
#include "uidl/media/canal_client.h"
#include "uidl/media/canal_server.h"

namespace uidl {

// This process's end of a media channel: an AvClient if the process is the client, or an AvServer
// if it is the device. All functions are thread-safe.
struct AvEntry {
  AvEntry(int sid, uint8_t channel, std::shared_ptr<Link> session)
      : sid(sid), channel(channel), session(std::move(session)) {}

  AvChannel& avChannel() const { return client ? static_cast<AvChannel&>(*client) : *server; }
  void ReportChannelEnd(int reason) const;
  void ReportStatus(int code, int value, const UIDL_SessionInfo* info = nullptr) const;

  const int sid;
  const uint8_t channel;
  const std::shared_ptr<Link> session;
  std::atomic<int> index = -1;
  // 0 while the session is open. Afterwards the reason for its end: AV_ER_SESSION_GONE or
  // AV_ER_UIDL_SHUT_DOWN.
  std::atomic<int> endError = 0;
  // If true, avSendIOCtrl returns without waiting until the peer has confirmed the message.
  std::atomic<bool> sendsIOCtrlInBackground = false;
  std::atomic<AV_CanalStatusCb> onCanalStatus = nullptr;
  std::atomic<AV_StatusCb> onStatus = nullptr;
  std::atomic<void*> user = nullptr;

  // One of these two is set, depending on whether this process is the client or the device. They
  // don't change after the entry has got its AV index.
  std::shared_ptr<AvClient> client;
  std::shared_ptr<AvServer> server;
  // If the media channel belongs to a canal (canal.h), one of these two is set. A canal sends and
  // receives on its own thread.
  std::shared_ptr<CanalClient> canalClient;
  std::shared_ptr<CanalServer> canalServer;
  std::shared_ptr<CanalThread> canal() const {
    if (canalClient) return canalClient;
    return canalServer;
  }
  // True for the first canal that a device opens for a client. Only this canal counts in
  // viewerCount(), so that a client with several canals is counted once.
  bool countsAsViewer = false;
};
using AvEntryPointer = std::shared_ptr<AvEntry>;
// A function that sets up a new AvEntry. It is called before the entry gets its AV index.
using PrepareEntry = std::function<void(const AvEntryPointer& entry)>;

// All open media channels of the process. The table exists from avInitialize to avDeInitialize.
class AvTable {
 public:
  explicit AvTable(int size) : entries_(size) {}

  // Returns the table of the process, or null before avInitialize and after avDeInitialize.
  static std::shared_ptr<AvTable> Get();

  // Opens a media channel, which transmits video and sound over the given channel of a session.
  // Returns the AV index, or a negative error code. "prepare" must set the client or the server of
  // the new entry.
  int OpenChannel(int sid, uint8_t channel, const PrepareEntry& prepare);
  // Closes the media channel with this AV index. Functions that are waiting for its data return.
  void CloseChannel(int index);
  void CloseAll();

  const base::Handles<AvEntry>& entries() const { return entries_; }
  // Returns the number of clients that have a canal to this device.
  int viewerCount() const { return viewerCount_; }
  // Returns whether this process has ever opened a media channel as a device.
  bool hasOpenedAvServer() const { return hasOpenedAvServer_; }
  AvEntryPointer FindEntry(int sid, uint8_t channel) const;

 private:
  static void OnSessionClosed(int sid, uint8_t channel, int reason);

  base::Handles<AvEntry> entries_;
  std::atomic<int> viewerCount_ = 0;
  std::atomic<bool> hasOpenedAvServer_ = false;
  // Prevents two threads from opening the same channel of a session at the same time.
  std::mutex openMutex_;
};

// These functions open a media channel, which transmits video and sound over the given channel of a
// session. Clients call OpenAvClient, and devices call OpenAvServer. Both return the AV index, or a
// negative error code.
int OpenAvClient(int sid, uint8_t channel, const PrepareEntry& prepare = {});
int OpenAvServer(int sid, uint8_t channel, AvServer::Options options,
                 const PrepareEntry& prepare = {});
// Makes options for OpenAvServer. checkPassword decides whether a client may log in. If it is null,
// every client may.
AvServer::Options MakeServerOptions(AV_PasswordCb checkPassword, uint32_t serviceType,
                                    bool canResendVideo);

// Returns 0 if the AV index is within the table's range, whether it is in use or not. Otherwise
// returns an error code.
int CheckAvIndex(const AvTable* table, int index);
// The result of looking up an AV index: the media channel, or null and an error code.
struct AvEntryOrError {
  AvEntryPointer entry;
  int error;
};
// Returns the media channel with this AV index. If the index isn't in use, the result contains
// errorIfNotFound.
AvEntryOrError FindAvEntry(int index, int errorIfNotFound = AV_ER_SESSION_INVALID);

// RunWithAvClient runs "call" with the AvClient that has this AV index, RunWithAvServer with the
// AvServer. Both return the result of "call". If the index belongs to an AvServer, RunWithAvClient
// returns AV_ER_NOT_SUPPORTED, and vice versa.
template <class Call>
int RunWithAvClient(int index, Call call, int errorIfNotFound = AV_ER_SESSION_INVALID) {
  const auto [entry, error] = FindAvEntry(index, errorIfNotFound);
  if (!entry) return error;
  return entry->client ? call(*entry->client) : static_cast<int>(AV_ER_NOT_SUPPORTED);
}
template <class Call>
int RunWithAvServer(int index, Call call, int errorIfNotFound = AV_ER_SESSION_INVALID) {
  const auto [entry, error] = FindAvEntry(index, errorIfNotFound);
  if (!entry) return error;
  return entry->server ? call(*entry->server) : static_cast<int>(AV_ER_NOT_SUPPORTED);
}

// Returns the caller's buffer as a span. The span is empty if data is null or size isn't positive.
inline std::span<uint8_t> AsBuffer(void* data, int size) {
  return {static_cast<uint8_t*>(data), data && size > 0 ? size_t(size) : 0};
}

}  // namespace uidl
