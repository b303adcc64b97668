// The exported functions for devices. They log the device in, accept clients, and report the
// device's state.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <thread>

#include "base/never_destroyed_singleton.h"
#include "base/text_format.h"
#include "uidl/api/module.h"
#include "uidl/api/wake_up.h"
#include "uidl_device.h"

namespace uidl {
namespace {

constexpr milliseconds kPollInterval{10};

struct Process {
  std::atomic<void (*)(uint32_t info)> onInfo = nullptr;
  std::mutex mutex;
  std::optional<Login::Mac> mac;  // guarded by mutex
};

Process& process() {
  return base::NeverDestroyedSingleton<Process>();
}

// Returns the device with this id, and creates it if necessary. A process can have only one device,
// so a device with another id is replaced. If the old device still has an active log-in, it isn't
// replaced, and the function returns null.
std::shared_ptr<Device> FindOrCreateDevice(Module& module, const std::string& uid) {
  const Preferences& preferences = Preferences::Get();
  const ConnectOptions connectOptions = preferences.connectOptions();
  // Declared before the lock, so that its destructor runs after unlocking. The destructor waits for
  // callbacks, which may lock the same mutex.
  std::shared_ptr<Device> earlier;
  const std::lock_guard lock(module.mutex);
  if (module.device && module.device->acceptor().uid() == uid) return module.device;
  if (module.device && module.device->HasActiveLogin()) return nullptr;
  const SessionAcceptor::Options options{
      .uid = uid,
      .name = preferences.deviceName(),
      .sessions = {.usesLan = preferences.timeouts().lan != milliseconds(0),
                   .countsPrivateAddressesAsP2p = connectOptions.countsPrivateAddressesAsP2p,
                   .sendsProbes = connectOptions.sendsProbes}};
  earlier = std::exchange(module.device, std::make_shared<Device>(module.endpoint, options));
  return module.device;
}

// Starts to log in the device whose id is "text". Returns 0 or an error code. onState is called
// before this function returns, and again on the endpoint's thread whenever the state changes.
int StartLogin(std::shared_ptr<Module> module, const char* text,
               std::function<void(int state, int error)> onState) {
  constexpr int kMostWrongIds = 3;
  const std::string uid = NormalizeUid(base::TextOrEmpty(text));
  if (module->invalidUidCount >= kMostWrongIds) return UIDL_ER_INVALID_UID;
  if (uid.empty()) {
    ++module->invalidUidCount;
    return UIDL_ER_INVALID_UID;
  }
  const Preferences& preferences = Preferences::Get();
  Login::Options options{.uid = uid,
                         .usesOnlyTcp = preferences.usesOnlyTcpRelays,
                         .requiresAdvanceMode = preferences.requiresAdvanceMode,
                         .networkCheckTimeout = milliseconds(preferences.networkCheckTimeoutMs)};
  {
    const std::lock_guard lock(process().mutex);
    options.mac = process().mac;
  }
  if (!module->endpoint->ListenForSearches()) return UIDL_ER_NO_SOCKET;
  const std::shared_ptr<Device> device = FindOrCreateDevice(*module, uid);
  if (!device || device->HasActiveLogin()) return UIDL_ER_LOGIN_RUNS;
  // Release the module before the callback, because the callback may call UIDL_DeInitialize. That
  // function waits until all references to the module are released.
  const std::weak_ptr<Module> running = std::exchange(module, nullptr);
  onState(UIDL_LOGIN_STARTED, 0);
  if (running.expired()) return UIDL_ER_NOT_INITIALIZED;
  const auto onStateHere = [weak = std::weak_ptr(device), onState = std::move(onState)](int state,
                                                                                        int error) {
    const auto device = weak.lock();
    if (device && state == UIDL_LOGIN_SERVER_REACHED) device->acceptor().SetLoggedIn(true);
    onState(state, error);
  };
  const auto onInfo = [](uint32_t info) {
    if (const auto callback = process().onInfo.load()) callback(info);
  };
  const bool begins = device->StartLogin(options, {.onState = onStateHere,
                                                   .onInfo = onInfo,
                                                   .onLoginSent = OnLoginSent,
                                                   .onSleepAcknowledged = OnSleepAcknowledged});
  return begins ? 0 : UIDL_ER_LOGIN_RUNS;
}

// The new session of a client. Call entry->ReportRouteChanges() before the application gets the
// session's number.
struct AcceptedClient {
  int result;  // the session's number, or a negative error code
  std::shared_ptr<SessionEntry> entry;
};

AcceptedClient AddClientSession(Module& module, std::shared_ptr<Link> link) {
  const auto entry = std::make_shared<SessionEntry>(link);
  const int sid = module.sessions.AddWithLowestFreeId(entry);
  if (sid < 0) return {UIDL_ER_NO_FREE_SESSION, nullptr};
  entry->SetSessionNumber(sid);
  link->SetTimeout(Preferences::Get().timeouts().session);
  return {sid, entry};
}

AcceptedClient WaitForClient(Module& module, int timeoutMs) {
  constexpr milliseconds kTurn{100};  // how often to check whether the device was replaced
  const auto deadline =
      timeoutMs > 0 ? Clock::now() + milliseconds(timeoutMs) : Clock::time_point::max();
  while (!module.isEnding && Clock::now() < deadline) {
    if (module.mustStopListening) return {UIDL_ER_LISTEN_ENDED, nullptr};
    const auto device = module.GetDevice();
    const auto turn = std::min(deadline, Clock::now() + kTurn);
    // Wait until a session number is free. An evicted session keeps its number until the
    // application closes it.
    if (!device || module.sessions.IsFull()) {
      std::this_thread::sleep_for(kPollInterval);
    } else if (auto link = device->acceptor().AcceptSession(turn, module.mustStopListening)) {
      return AddClientSession(module, std::move(link));
    }
  }
  return {UIDL_ER_TIMED_OUT, nullptr};
}

}  // namespace
}  // namespace uidl

using namespace uidl;

int UIDL_Device_Login(const char* uid, const char*, const char*) {
  struct Outcome {
    std::atomic<int> state = 0;
    std::atomic<int> error = 0;
  };
  const auto module = GetModule();
  if (!module) return UIDL_ER_NOT_INITIALIZED;
  if (!MayCurrentThreadBlock()) return UIDL_ER_STOPPED;
  const auto outcome = std::make_shared<Outcome>();
  const int result = StartLogin(module, uid, [outcome](int state, int error) {
    outcome->error = error;
    outcome->state = state;
  });
  if (result != 0) return result;
  while (!module->isEnding) {
    const int state = outcome->state;
    if (state == UIDL_LOGIN_FAILED) return outcome->error;
    if (state >= UIDL_LOGIN_SERVER_REACHED) return 0;
    std::this_thread::sleep_for(kPollInterval);
  }
  return UIDL_ER_NOT_INITIALIZED;
}

int UIDL_Device_LoginNB(const char* uid, const char*, const char*, UIDL_LoginCb callback,
                        void* user) {
  auto module = GetModule();
  const auto report = [callback, user](int state, int error) {
    if (callback) callback(state, error, user);
  };
  const int result = module ? StartLogin(std::move(module), uid, report) : UIDL_ER_NOT_INITIALIZED;
  if (result != 0) report(UIDL_LOGIN_FAILED, result);
  return result;
}

int UIDL_Get_Login_Info(uint32_t* info) {
  const auto module = GetModule();
  if (!module) return UIDL_ER_NOT_INITIALIZED;
  const auto device = module->GetDevice();
  const auto login = device ? device->login() : nullptr;
  if (info) *info = login ? login->loginInfoFlags() : 0;
  return login ? login->unansweredLoginCount() : 0;
}

void UIDL_Get_Login_Info_ByCallBackFn(void (*callback)(uint32_t info)) {
  if (callback) process().onInfo = callback;
}

int UIDL_SetMACAddr(const char* address, uint32_t guard) {
  constexpr int kWrongGuard = 9999;
  constexpr size_t kLength = 17;
  if (guard != UIDL_GUARD) return kWrongGuard;
  if (!address || std::strlen(address) > kLength) return UIDL_ER_INVALID_ARGUMENT;
  Login::Mac mac{};
  std::sscanf(address, "%2hhx%*1c%2hhx%*1c%2hhx%*1c%2hhx%*1c%2hhx%*1c%2hhx", &mac[0], &mac[1],
              &mac[2], &mac[3], &mac[4], &mac[5]);
  const std::lock_guard lock(process().mutex);
  process().mac = mac;
  return 0;
}

int UIDL_Listen(int timeoutMs) {
  auto module = GetModule();
  if (!module) return UIDL_ER_NOT_INITIALIZED;
  if (!MayCurrentThreadBlock()) return UIDL_ER_STOPPED;
  if (module->isListening.exchange(true)) return UIDL_ER_LISTEN_RUNS;
  module->mustStopListening = false;
  auto device = module->GetDevice();
  const bool canAccept = module->endpoint->HasFreeSessionSlot() ||
                         (device && device->acceptor().waitingSessionCount() > 0);
  device = nullptr;
  const AcceptedClient client = canAccept ? WaitForClient(*module, timeoutMs)
                                          : AcceptedClient{UIDL_ER_NO_FREE_SESSION, nullptr};
  module->isListening = false;
  // Release the module before the callback, because the callback may call UIDL_DeInitialize. That
  // function waits until all references to the module are released.
  module = nullptr;
  if (client.entry) client.entry->ReportRouteChanges();
  return client.result;
}

void UIDL_Listen_Exit() {
  const auto module = GetModule();
  if (!module) return;
  module->mustStopListening = true;
  if (const auto device = module->GetDevice()) device->acceptor().WakeWaitingThreads();
}

int UIDL_Accept(int* sid) {
  if (!sid) return UIDL_ER_INVALID_ARGUMENT;
  auto module = GetModule();
  if (!module) return UIDL_ER_NOT_INITIALIZED;
  auto device = module->GetDevice();
  auto link = device && !module->sessions.IsFull() ? device->acceptor().AcceptSession() : nullptr;
  device = nullptr;
  const AcceptedClient client =
      link ? AddClientSession(*module, std::move(link)) : AcceptedClient{-1, nullptr};
  *sid = client.result;
  if (!client.entry) return module->endpoint->HasFreeSessionSlot() ? 0 : UIDL_ER_NO_FREE_SESSION;
  // Release the module before the callback, because the callback may call UIDL_DeInitialize. That
  // function waits until all references to the module are released.
  module = nullptr;
  client.entry->ReportRouteChanges();
  return 0;
}

int UIDL_Get_Device_Status(UIDL_DeviceStatus* status) {
  enum { kNotInitialized, kNoLogin, kLoginRuns, kLoggedIn, kClientConnects, kHasClients };
  constexpr int kFailed = -2;
  if (!status) return UIDL_ER_INVALID_ARGUMENT;
  *status = {};
  const auto module = GetModule();
  if (!module) return 0;
  status->state = kNoLogin;
  const auto device = module->GetDevice();
  if (!device) return 0;
  if (const auto login = device->login()) {
    const int state = login->state();
    status->state = state == UIDL_LOGIN_FAILED         ? kFailed
                    : state == UIDL_LOGIN_ACKNOWLEDGED ? kLoggedIn
                                                       : kLoginRuns;
    status->error = login->error();
  }
  status->waiting = static_cast<int>(device->acceptor().waitingSessionCount());
  status->used = status->waiting;
  for (const auto& entry : module->sessions.GetAll()) {
    const auto link = entry ? entry->link() : nullptr;
    if (link && link->role() == Role::kDevice) ++status->used;
  }
  if (status->used > 0) status->state = kHasClients;
  if (device->acceptor().halfOpenSessionCount() > 0) status->state = kClientConnects;
  return 0;
}

void UIDL_ConnModeChange_CallBack(void (*callback)(int sid, int path, int value, void* reserved)) {
  if (callback) SessionEntry::SetRouteCallback(callback);
}

void PrintRecentClosedRandomID() {
  const auto module = GetModule();
  const auto device = module ? module->GetDevice() : nullptr;
  if (!device) return;
  for (const RandomId& id : device->acceptor().recentlyClosedIds()) {
    std::printf("randomID[%d], mac[%d], ver[%d]\n", static_cast<int>(id.first),
                static_cast<int>(id.second), 0);
  }
}
