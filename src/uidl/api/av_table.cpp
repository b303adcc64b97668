#include "uidl/api/av_table.h"

#include <utility>

#include "base/undying.h"

namespace uidl {
namespace {

struct Process {
  std::mutex mutex;
  std::shared_ptr<AvTable> table;  // guarded by mutex
};

Process& process() {
  return base::Undying<Process>();
}

// Returns whether a master has switched this process to lite mode, in which
// there are no media channels.
bool IsLite() {
  return UIDL_IsLiteMode(UIDL_GUARD) != 0;
}

}  // namespace

void AvEntry::TellOfCanal(int code) const {
  const auto callback = onCanalStatus.load();
  UIDL_SessionInfo info;
  const bool isConnected = callback && UIDL_Session_Check(sid, &info) == 0;
  if (callback) callback(index, code, channel, isConnected ? &info : nullptr, user);
}

void AvEntry::Tell(int code, int value, const UIDL_SessionInfo* info) const {
  if (const auto callback = onStatus.load()) callback(code, value, index, channel, info, user);
}

std::shared_ptr<AvTable> AvTable::Get() {
  const std::lock_guard lock(process().mutex);
  return process().table;
}

int AvTable::Open(int sid, uint8_t channel, const Prepare& make) {
  const auto module = GetModule();
  if (!module) return UIDL_ER_NOT_INITIALIZED;
  if (channel >= Link::kChannels) return AV_ER_BAD_ARGUMENT;
  AvEntryPointer entry;  // destroyed after the lock is released
  const std::lock_guard lock(opens_);
  if (Find(sid, channel)) return AV_ER_CHANNEL_TAKEN;
  if (entries_.IsFull()) return AV_ER_NO_FREE_CHANNEL;
  const auto session = module->sessions.Get(sid);
  const std::shared_ptr<Link> link = session ? session->link() : nullptr;
  const int status = link ? link->status() : kInvalidSession;
  if (status != kConnected) return status;

  entry = std::make_shared<AvEntry>(sid, channel, link);
  session->SetReceive(channel, nullptr);
  make(entry);
  entry->av().Open();
  const int index = entries_.Add(entry);
  entry->index = index;
  if (entry->server) isDevice_ = true;
  if (entry->isFirstOfClient) ++viewers_;
  session->SetClose(channel, OnSessionClosed);
  return index;
}

void AvTable::Close(int index) {
  const AvEntryPointer entry = entries_.Remove(index);
  if (!entry) return;
  if (entry->isFirstOfClient) --viewers_;
  if (const auto canal = entry->canal()) canal->Stop();
  const auto module = GetModule();
  const auto session = module ? module->sessions.Get(entry->sid) : nullptr;
  if (session && session->link() == entry->session) session->SetClose(entry->channel, nullptr);
  entry->av().Close();
}

void AvTable::CloseAll() {
  const size_t count = entries_.All().size();
  for (size_t i = 0; i < count; ++i) Close(static_cast<int>(i));
}

AvEntryPointer AvTable::Find(int sid, uint8_t channel) const {
  for (const auto& entry : entries_.All()) {
    if (entry && entry->end == 0 && entry->sid == sid && entry->channel == channel) return entry;
  }
  return nullptr;
}

void AvTable::OnSessionClosed(int sid, uint8_t channel, int reason) {
  constexpr int kKitEnds = 1;
  const auto table = Get();
  const auto entry = table ? table->Find(sid, channel) : nullptr;
  if (!entry) return;
  entry->end = reason == kKitEnds ? AV_ER_UIDL_SHUT_DOWN : AV_ER_SESSION_GONE;
  entry->av().Wake();
  entry->TellOfCanal(AV_ER_SESSION_GONE);
}

int OpenAvClient(int sid, uint8_t channel, const Prepare& prepare) {
  const auto table = AvTable::Get();
  if (!table) return AV_ER_NOT_STARTED;
  if (IsLite()) return AV_ER_LITE_MODE;
  if (sid < 0) return AV_ER_BAD_ARGUMENT;
  return table->Open(sid, channel, [&](const AvEntryPointer& entry) {
    entry->client = std::make_shared<AvClient>(entry->session, channel);
    if (prepare) prepare(entry);
  });
}

int OpenAvServer(int sid, uint8_t channel, AvServer::Options options, const Prepare& prepare) {
  const auto table = AvTable::Get();
  if (!table) return AV_ER_NOT_STARTED;
  if (IsLite()) return AV_ER_LITE_MODE;
  if (sid < 0) return AV_ER_BAD_ARGUMENT;
  const int index = table->Open(sid, channel, [&](const AvEntryPointer& entry) {
    options.onStatus = [weak = std::weak_ptr(entry)](int code, int value) {
      if (const auto entry = weak.lock()) entry->Tell(code, value);
    };
    entry->server = std::make_shared<AvServer>(entry->session, channel, std::move(options));
    if (prepare) prepare(entry);
  });
  switch (index) {  // a server has its own error codes for sessions that aren't connected
    case kInvalidSession:
      return AV_ER_SESSION_INVALID;
    case kClosedByRemote:
      return AV_ER_SESSION_CLOSE_BY_REMOTE;
    case kRemoteTimeout:
      return AV_ER_REMOTE_TIMEOUT_DISCONNECT;
    default:
      return index;
  }
}

AvServer::Options AskPasswordCb(AV_PasswordCb check, uint32_t serviceType, bool resends) {
  AvServer::Options options{.check = {}, .serviceType = serviceType, .resends = resends};
  if (check) {
    options.check = [check](const std::string& account, const std::string& password) {
      return check(account.c_str(), password.c_str()) != 0;
    };
  }
  return options;
}

int CheckAvIndex(const AvTable* table, int index) {
  if (!table) return AV_ER_NOT_STARTED;
  if (IsLite()) return AV_ER_LITE_MODE;
  const bool isInTable = index >= 0 && static_cast<size_t>(index) < table->entries().size();
  return isInTable ? 0 : AV_ER_BAD_ARGUMENT;
}

FoundAv FindAv(int index, int ifFree) {
  const auto table = AvTable::Get();
  if (const int error = CheckAvIndex(table.get(), index); error != 0) return {nullptr, error};
  const auto entry = table->entries().Get(index);
  if (!entry) return {nullptr, ifFree};
  if (const int end = entry->end; end != 0) return {nullptr, end};
  return {entry, 0};
}

}  // namespace uidl

using namespace uidl;

int avInitialize(int count) {
  if (IsLite()) return AV_ER_LITE_MODE;
  const std::lock_guard lock(process().mutex);
  if (!process().table) process().table = std::make_shared<AvTable>(std::max(count, 1));
  return static_cast<int>(process().table->entries().size());
}

int avDeInitialize() {
  std::shared_ptr<AvTable> table;
  {
    const std::lock_guard lock(process().mutex);
    table.swap(process().table);
  }
  if (!table) return AV_ER_NOT_STARTED;
  table->CloseAll();
  return 0;
}
