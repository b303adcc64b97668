#include "uidl/api/av_table.h"

#include <utility>

#include "base/never_destroyed_singleton.h"

namespace uidl {
namespace {

struct Process {
  std::mutex mutex;
  std::shared_ptr<AvTable> table;  // guarded by mutex
};

Process& process() {
  return base::NeverDestroyedSingleton<Process>();
}

// Returns whether a master server has put this process into lite mode, in which media channels
// can't be used.
bool IsLite() {
  return UIDL_IsLiteMode(UIDL_GUARD) != 0;
}

}  // namespace

void AvEntry::ReportChannelEnd(int reason) const {
  const auto callback = onCanalStatus.load();
  UIDL_SessionInfo info;
  const bool isConnected = callback && UIDL_Session_Check(sid, &info) == 0;
  if (callback) callback(index, reason, channel, isConnected ? &info : nullptr, user);
}

void AvEntry::ReportStatus(int code, int value, const UIDL_SessionInfo* info) const {
  if (const auto callback = onStatus.load()) callback(code, value, index, channel, info, user);
}

std::shared_ptr<AvTable> AvTable::Get() {
  const std::lock_guard lock(process().mutex);
  return process().table;
}

int AvTable::OpenChannel(int sid, uint8_t channel, const PrepareEntry& prepare) {
  const auto module = GetModule();
  if (!module) return UIDL_ER_NOT_INITIALIZED;
  if (channel >= Link::kChannelCount) return AV_ER_BAD_ARGUMENT;
  // Declared before the lock, so that its destructor runs after unlocking. The destructor waits for
  // callbacks, which may lock the same mutex.
  AvEntryPointer entry;
  const std::lock_guard lock(openMutex_);
  if (FindEntry(sid, channel)) return AV_ER_CHANNEL_TAKEN;
  if (entries_.IsFull()) return AV_ER_NO_FREE_CHANNEL;
  const auto session = module->sessions.Get(sid);
  const std::shared_ptr<Link> link = session ? session->link() : nullptr;
  const int status = link ? link->status() : kInvalidSession;
  if (status != kConnected) return status;

  entry = std::make_shared<AvEntry>(sid, channel, link);
  session->SetReceiveCallback(channel, nullptr);
  prepare(entry);
  entry->avChannel().StartReceiving();
  const int index = entries_.AddWithLowestFreeId(entry);
  entry->index = index;
  if (entry->server) hasOpenedAvServer_ = true;
  if (entry->countsAsViewer) ++viewerCount_;
  session->SetCloseCallback(channel, OnSessionClosed);
  return index;
}

void AvTable::CloseChannel(int index) {
  const AvEntryPointer entry = entries_.Remove(index);
  if (!entry) return;
  if (entry->countsAsViewer) --viewerCount_;
  if (const auto canal = entry->canal()) canal->Stop();
  const auto module = GetModule();
  const auto session = module ? module->sessions.Get(entry->sid) : nullptr;
  if (session && session->link() == entry->session)
    session->SetCloseCallback(entry->channel, nullptr);
  entry->avChannel().Close();
}

void AvTable::CloseAll() {
  const size_t count = entries_.GetAll().size();
  for (size_t i = 0; i < count; ++i) CloseChannel(static_cast<int>(i));
}

AvEntryPointer AvTable::FindEntry(int sid, uint8_t channel) const {
  for (const auto& entry : entries_.GetAll()) {
    if (entry && entry->endError == 0 && entry->sid == sid && entry->channel == channel)
      return entry;
  }
  return nullptr;
}

void AvTable::OnSessionClosed(int sid, uint8_t channel, int reason) {
  constexpr int kLibraryShutsDown = 1;
  const auto table = Get();
  const auto entry = table ? table->FindEntry(sid, channel) : nullptr;
  if (!entry) return;
  entry->endError = reason == kLibraryShutsDown ? AV_ER_UIDL_SHUT_DOWN : AV_ER_SESSION_GONE;
  entry->avChannel().WakeWaitingThreads();
  entry->ReportChannelEnd(AV_ER_SESSION_GONE);
}

int OpenAvClient(int sid, uint8_t channel, const PrepareEntry& prepare) {
  const auto table = AvTable::Get();
  if (!table) return AV_ER_NOT_STARTED;
  if (IsLite()) return AV_ER_LITE_MODE;
  if (sid < 0) return AV_ER_BAD_ARGUMENT;
  return table->OpenChannel(sid, channel, [&](const AvEntryPointer& entry) {
    entry->client = std::make_shared<AvClient>(entry->session, channel);
    if (prepare) prepare(entry);
  });
}

int OpenAvServer(int sid, uint8_t channel, AvServer::Options options, const PrepareEntry& prepare) {
  const auto table = AvTable::Get();
  if (!table) return AV_ER_NOT_STARTED;
  if (IsLite()) return AV_ER_LITE_MODE;
  if (sid < 0) return AV_ER_BAD_ARGUMENT;
  const int index = table->OpenChannel(sid, channel, [&](const AvEntryPointer& entry) {
    options.onStatus = [weak = std::weak_ptr(entry)](int code, int value) {
      if (const auto entry = weak.lock()) entry->ReportStatus(code, value);
    };
    entry->server = std::make_shared<AvServer>(entry->session, channel, std::move(options));
    if (prepare) prepare(entry);
  });
  // If the session isn't connected, "index" is a SessionStatus. Return the matching AV_ER_ code.
  switch (index) {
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

AvServer::Options MakeServerOptions(AV_PasswordCb checkPassword, uint32_t serviceType,
                                    bool canResendVideo) {
  AvServer::Options options{
      .checkPassword = {}, .serviceType = serviceType, .canResend = canResendVideo};
  if (checkPassword) {
    options.checkPassword = [checkPassword](const std::string& account,
                                            const std::string& password) {
      return checkPassword(account.c_str(), password.c_str()) != 0;
    };
  }
  return options;
}

int CheckAvIndex(const AvTable* table, int index) {
  if (!table) return AV_ER_NOT_STARTED;
  if (IsLite()) return AV_ER_LITE_MODE;
  const bool isInTable = index >= 0 && static_cast<size_t>(index) < table->entries().capacity();
  return isInTable ? 0 : AV_ER_BAD_ARGUMENT;
}

AvEntryOrError FindAvEntry(int index, int errorIfNotFound) {
  const auto table = AvTable::Get();
  if (const int error = CheckAvIndex(table.get(), index); error != 0) return {nullptr, error};
  const auto entry = table->entries().Get(index);
  if (!entry) return {nullptr, errorIfNotFound};
  if (const int end = entry->endError; end != 0) return {nullptr, end};
  return {entry, 0};
}

}  // namespace uidl

using namespace uidl;

int avInitialize(int count) {
  if (IsLite()) return AV_ER_LITE_MODE;
  const std::lock_guard lock(process().mutex);
  if (!process().table) process().table = std::make_shared<AvTable>(std::max(count, 1));
  return static_cast<int>(process().table->entries().capacity());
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
