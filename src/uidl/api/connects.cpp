// The exported functions that connect to devices by their ids.
#include <algorithm>
#include <utility>

#include "base/text_format.h"
#include "uidl/api/module.h"

namespace uidl {
namespace {

// An application passes this number as "sid" if it hasn't reserved a session. The function that
// connects then reserves one.
constexpr int kReserveSession = -64;
constexpr std::chrono::seconds kBackgroundTimeout{65};

// Who has reserved a session: a function that connects, or the application with UIDL_Get_SessionID.
enum class Owner { kConnect, kCaller };

// Reserves a free session. Returns its number, or a negative error code.
int ReserveSession(Module& module, Owner owner) {
  std::shared_ptr<void> slot = module.endpoint->ReserveSessionSlot();
  if (!slot) return UIDL_ER_NO_FREE_SESSION;
  const auto entry = std::make_shared<SessionEntry>(std::move(slot), owner == Owner::kConnect);
  const int sid = module.sessions.AddWithLowestFreeId(entry);
  if (sid < 0) return UIDL_ER_NO_FREE_SESSION;
  entry->SetSessionNumber(sid);
  return sid;
}

ConnectAttempt::Options MakeOptions(const std::string& uid) {
  const Preferences& preferences = Preferences::Get();
  return {.uid = uid,
          .timeouts = preferences.timeouts(),
          .connectOptions = preferences.connectOptions()};
}

// Returns 0 if the application has reserved this session and hasn't used it to connect yet.
// Otherwise returns an error code.
int CheckReservedSession(int sid) {
  const auto module = GetModule();
  if (!module) return UIDL_ER_NOT_INITIALIZED;
  const auto entry = module->sessions.Get(sid);
  return entry && !entry->link() ? 0 : UIDL_ER_INVALID_SESSION;
}

// Connects to the device whose id is "text", and waits for the result. Returns the session's number
// or a negative error code. If sid is negative, reserves a session first.
int ConnectAndWait(const char* text, int sid) {
  auto module = GetModule();
  if (!module) return UIDL_ER_NOT_INITIALIZED;
  const std::string uid = NormalizeUid(base::TextOrEmpty(text));
  if (uid.empty() || !MayCurrentThreadBlock()) {
    module = nullptr;
    if (sid >= 0) UIDL_Session_Close(sid);
    return uid.empty() ? UIDL_ER_INVALID_UID : UIDL_ER_STOPPED;
  }
  // If the application hasn't reserved a session (sid is negative), wait until no other call
  // without a reserved session is connecting. The mutex is recursive, because closing a session
  // runs the application's close callback, which may call this function again.
  static std::recursive_mutex connectMutex;
  std::unique_lock oneAtATime(connectMutex, std::defer_lock);
  if (sid < 0) {
    oneAtATime.lock();
    sid = ReserveSession(*module, Owner::kConnect);
    if (sid < 0) return sid;
  }
  const auto entry = module->sessions.Get(sid);
  if (!entry || !entry->StartConnecting(module->endpoint, MakeOptions(uid), nullptr)) {
    return UIDL_ER_INVALID_SESSION;
  }
  const std::shared_ptr<ConnectAttempt> connectAttempt = entry->connectAttempt();
  const int result =
      connectAttempt ? connectAttempt->WaitForResult(module->isEnding) : UIDL_ER_INVALID_SESSION;
  if (result == 0) return sid;
  const bool isEnding = module->isEnding;
  CloseSession(std::move(module), sid, entry);
  return isEnding ? UIDL_ER_NOT_INITIALIZED : result;
}

int ConnectInBackground(const char* text, int sid, UIDL_ConnectCb callback, void* user) {
  enum { kStarted = 0, kConnectedNow = 2, kFailed = -1 };
  auto module = GetModule();
  if (!module) return UIDL_ER_NOT_INITIALIZED;
  const std::string uid = NormalizeUid(base::TextOrEmpty(text));
  if (uid.empty()) return UIDL_ER_INVALID_UID;
  if (sid < 0) sid = ReserveSession(*module, Owner::kConnect);
  if (sid < 0) return sid;
  const auto entry = module->sessions.Get(sid);
  if (!entry || entry->link()) return UIDL_ER_INVALID_SESSION;
  const std::shared_ptr<Endpoint> endpoint = module->endpoint;
  // Release the module before the callback, because the callback may call UIDL_DeInitialize. That
  // function waits until all references to the module are released.
  const std::weak_ptr<Module> weak = std::exchange(module, nullptr);
  if (callback) callback(kStarted, 0, user);
  ConnectAttempt::Options options = MakeOptions(uid);
  options.timeouts.total = kBackgroundTimeout;
  options.timeoutResult = UIDL_ER_TIMED_OUT;
  const auto done = [weak, weakEntry = std::weak_ptr(entry), sid, callback, user](int result) {
    if (callback) callback(result == 0 ? kConnectedNow : kFailed, result, user);
    if (result != 0) CloseSession(weak.lock(), sid, weakEntry.lock());
  };
  return entry->StartConnecting(endpoint, options, done) ? sid : UIDL_ER_INVALID_SESSION;
}

}  // namespace
}  // namespace uidl

using namespace uidl;

int UIDL_Get_SessionID() {
  const auto module = GetModule();
  return module ? ReserveSession(*module, Owner::kCaller) : UIDL_ER_NOT_INITIALIZED;
}

int UIDL_Connect_ByUID(const char* uid) {
  return ConnectAndWait(uid, -1);
}

int UIDL_Connect_ByUID_Parallel(const char* uid, int sid) {
  if (sid == kReserveSession) return ConnectAndWait(uid, -1);
  const int error = CheckReservedSession(sid);
  return error != 0 ? error : ConnectAndWait(uid, sid);
}

int UIDL_Connect_UDP(const char* uid, int sid) {
  return ConnectAndWait(uid, sid);
}

int UIDL_Connect_ByUIDNB(const char* uid, UIDL_ConnectCb callback, void* user) {
  return ConnectInBackground(uid, -1, callback, user);
}

int UIDL_Connect_ByUID_ParallelNB(const char* uid, int sid, UIDL_ConnectCb callback, void* user) {
  if (sid == kReserveSession) return ConnectInBackground(uid, -1, callback, user);
  const int error = CheckReservedSession(sid);
  return error != 0 ? error : ConnectInBackground(uid, sid, callback, user);
}

int UIDL_Connect_UDPNB(const char* uid, int sid, UIDL_ConnectCb callback, void* user) {
  return ConnectInBackground(uid, sid, callback, user);
}

void UIDL_Connect_Stop() {
  const auto module = GetModule();
  if (!module) return;
  for (const auto& entry : module->sessions.GetAll()) {
    if (entry && entry->isReservedByLibrary()) entry->StopConnecting();
  }
}

int UIDL_Connect_Stop_BySID(int sid) {
  const auto module = GetModule();
  if (!module) return UIDL_ER_NOT_INITIALIZED;
  if (sid < 0 || static_cast<size_t>(sid) >= module->sessions.capacity()) {
    return UIDL_ER_INVALID_SESSION;
  }
  if (const auto entry = module->sessions.Get(sid)) entry->StopConnecting();
  return 0;
}

int UIDL_Check_Device_On_Line(const char* text, int timeoutMs,
                              void (*callback)(int result, void* user), void* user) {
  const auto module = GetModule();
  if (!module) return UIDL_ER_NOT_INITIALIZED;
  const std::string uid = NormalizeUid(base::TextOrEmpty(text));
  if (uid.empty()) return UIDL_ER_INVALID_UID;
  const int sid = ReserveSession(*module, Owner::kConnect);
  if (sid < 0) return sid;
  ConnectAttempt::Options options = MakeOptions(uid);
  options.onlyChecksPresence = true;
  options.timeouts.total = milliseconds(std::max(timeoutMs, 0));
  options.timeoutResult = UIDL_ER_TIMED_OUT;
  const auto entry = module->sessions.Get(sid);
  const auto done = [weak = std::weak_ptr(module), weakEntry = std::weak_ptr(entry), sid, callback,
                     user](int result) {
    if (callback) callback(result, user);
    CloseSession(weak.lock(), sid, weakEntry.lock());
  };
  return entry && entry->StartConnecting(module->endpoint, options, done) ? 0 : UIDL_ER_NO_MEMORY;
}

void UIDL_SendErrorCode(int sid, int code, const char* name, const void* data, int length) {
  if (code >= 0 || !Preferences::Get().reportsErrors) return;
  const auto module = GetModule();
  const auto entry = module ? module->sessions.Get(sid) : nullptr;
  if (!entry) return;
  const std::string_view text = name ? name : "";
  const std::string_view more(static_cast<const char*>(data), data ? std::max(length, 0) : 0);
  if (const auto connectAttempt = entry->connectAttempt())
    return connectAttempt->ReportErrorToServers(code, text, more);
  // A session without a connection attempt was opened by a client, so this process is the device.
  const auto device = module->GetDevice();
  const auto login = device ? device->login() : nullptr;
  if (login) login->ReportErrorToServers(code, text, more);
}
