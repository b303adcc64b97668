// What AV indices stand for.
#pragma once

#include <functional>

#include "av.h"
#include "uidl/api/module.h"
#include "uidl/media/canal_client.h"
#include "uidl/media/canal_server.h"

namespace uidl {

// One end of a media channel, as callers know it. Any thread may call.
struct AvEntry {
  AvEntry(int sid, uint8_t channel, std::shared_ptr<Link> session)
      : sid(sid), channel(channel), session(std::move(session)) {}

  AvChannel& av() const { return client ? static_cast<AvChannel&>(*client) : *server; }
  void TellOfCanal(int code) const;
  void Tell(int code, int value, const UIDL_SessionInfo* info = nullptr) const;

  const int sid;
  const uint8_t channel;
  const std::shared_ptr<Link> session;
  std::atomic<int> index = -1;
  std::atomic<int> end = 0;                     // AV_ER_SESSION_GONE or AV_ER_UIDL_SHUT_DOWN
  std::atomic<bool> sendsInBackground = false;  // messages
  std::atomic<AV_CanalStatusCb> onCanalStatus = nullptr;
  std::atomic<AV_StatusCb> onStatus = nullptr;
  std::atomic<void*> user = nullptr;

  // One of them. Neither changes once the index is known.
  std::shared_ptr<AvClient> client;
  std::shared_ptr<AvServer> server;
  // Its canal, if it has one.
  std::shared_ptr<CanalClient> canalClient;
  std::shared_ptr<CanalServer> canalServer;
  std::shared_ptr<CanalThread> canal() const {
    if (canalClient) return canalClient;
    return canalServer;
  }
  bool isFirstOfClient = false;  // a device's canal, with which a client came
};
using AvEntryPointer = std::shared_ptr<AvEntry>;
// Fills in an entry before its index is known.
using Prepare = std::function<void(const AvEntryPointer& entry)>;

// From avInitialize to avDeInitialize.
class AvTable {
 public:
  explicit AvTable(int size) : entries_(size) {}

  // Null while the module isn't running.
  static std::shared_ptr<AvTable> Get();

  // The index of a new end, which make has put into its entry, or why there is none.
  int Open(int sid, uint8_t channel, const Prepare& make);
  // Calls that wait return.
  void Close(int index);
  void CloseAll();

  const base::Handles<AvEntry>& entries() const { return entries_; }
  // Clients that look at this device, however many canals each has.
  int viewers() const { return viewers_; }
  // There is or was a device's end.
  bool isDevice() const { return isDevice_; }
  AvEntryPointer Find(int sid, uint8_t channel) const;

 private:
  static void OnSessionClosed(int sid, uint8_t channel, int reason);

  base::Handles<AvEntry> entries_;
  std::atomic<int> viewers_ = 0;
  std::atomic<bool> isDevice_ = false;
  std::mutex opens_;  // held by an Open
};

// The index of a new end on a session's channel, or why there is none.
int OpenAvClient(int sid, uint8_t channel, const Prepare& prepare = {});
int OpenAvServer(int sid, uint8_t channel, AvServer::Options options, const Prepare& prepare = {});
// Null: everybody may come in.
AvServer::Options AskPasswordCb(AV_PasswordCb check, uint32_t serviceType, bool resends);

// 0, or why no entry can have this index.
int CheckAvIndex(const AvTable* table, int index);
// The entry, or why it can't be used; ifFree when the index stands for nothing.
struct FoundAv {
  AvEntryPointer entry;
  int error;
};
FoundAv FindAv(int index, int ifFree = AV_ER_SESSION_INVALID);

// Call gets the end, which has to be the right one.
template <class Call>
int WithAvClient(int index, Call call, int ifFree = AV_ER_SESSION_INVALID) {
  const auto [entry, error] = FindAv(index, ifFree);
  if (!entry) return error;
  return entry->client ? call(*entry->client) : static_cast<int>(AV_ER_NOT_SUPPORTED);
}
template <class Call>
int WithAvServer(int index, Call call, int ifFree = AV_ER_SESSION_INVALID) {
  const auto [entry, error] = FindAv(index, ifFree);
  if (!entry) return error;
  return entry->server ? call(*entry->server) : static_cast<int>(AV_ER_NOT_SUPPORTED);
}

// Room that callers give; none for null or a size that can't be.
inline std::span<uint8_t> AsRoom(void* data, int size) {
  return {static_cast<uint8_t*>(data), data && size > 0 ? size_t(size) : 0};
}

}  // namespace uidl
