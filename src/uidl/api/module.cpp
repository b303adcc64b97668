// Starts and shuts down the library, and stores the settings of the process.
#include "uidl/api/module.h"

#include <cstring>
#include <future>

#include "base/never_destroyed_singleton.h"
#include "uidl/wire/scrambler.h"

namespace uidl {
namespace {

struct Process {
  std::mutex startMutex;  // prevents two threads from starting the library at the same time

  std::mutex mutex;
  // Guarded by mutex:
  std::shared_ptr<Module> module;
  std::future<void> moduleIsGone;
};

Process& process() {
  return base::NeverDestroyedSingleton<Process>();
}

int StartModule(Endpoint::Options options) {
  const std::lock_guard starts(process().startMutex);
  if (GetModule()) return UIDL_ER_ALREADY_INITIALIZED;
  const int sessions = Preferences::Get().maxSessions;
  options.maxSessions = sessions;
  std::shared_ptr<Endpoint> endpoint = Endpoint::GetShared(options);
  // If the plug-in has already started the shared endpoint, GetShared ignores these options. If
  // that endpoint has other options, for example another port, start a separate endpoint for the
  // application.
  if (endpoint && endpoint->options() != options) endpoint = Endpoint::Start(options);
  if (!endpoint) return UIDL_ER_NO_SOCKET;
  if (const int port = Preferences::Get().searchPort; port >= 0) endpoint->SetLanSearchPort(port);
  endpoint->SetAdditionalMasterServers(Preferences::Get().customMasterServers());
  const auto gone = std::make_shared<std::promise<void>>();
  const std::lock_guard lock(process().mutex);
  process().moduleIsGone = gone->get_future();
  process().module = {new Module(endpoint, sessions), [gone](Module* ended) {
                        delete ended;
                        gone->set_value();
                      }};
  return 0;
}

// Copies "length" bytes from "in" to "out", and applies "transform" to the first "limit" bytes of
// the copy.
int CopyAndTransform(void (*transform)(std::span<char>), const void* in, void* out, uint16_t length,
                     uint16_t limit) {
  SetScramblerKey(base::settings().uidlKey);
  std::memmove(out, in, length);
  transform({static_cast<char*>(out), std::min(length, limit)});
  return length;
}

}  // namespace

void Module::CloseSessions() {
  constexpr int kLibraryShutsDown = 1;
  for (const auto& session : sessions.GetAll()) {
    if (session) session->CloseSessionIfOpen(kLibraryShutsDown);
  }
}

std::shared_ptr<Module> GetModule() {
  const std::lock_guard lock(process().mutex);
  return process().module;
}

Preferences& Preferences::Get() {
  return base::NeverDestroyedSingleton<Preferences>();
}

ConnectTimeouts Preferences::timeouts() const {
  ConnectTimeouts limits{.session = std::chrono::seconds(sessionTimeoutSeconds.load())};
  if (const int ms = lanTimeoutMs; ms >= 0) limits.lan = milliseconds(ms);
  if (const int ms = p2pTimeoutMs; ms >= 0) limits.p2p = limits.p2pBeforeRelay = milliseconds(ms);
  return limits;
}

ConnectOptions Preferences::connectOptions() const {
  return {.requestsRelaysWhilePunching = connectionOptions[0] != 0,
          .sendsProbes = connectionOptions[1] == 0,
          .usesOneServerAtATime = connectionOptions[2] != 0,
          .countsPrivateAddressesAsP2p = connectionOptions[3] != 0,
          .usesOnlyTcpRelays = usesOnlyTcpRelays,
          .wakesDevices = wakesDevices,
          .requiresAdvanceMode = requiresAdvanceMode};
}

void Preferences::ResetTemporarySettings() {
  lanTimeoutMs = -1;
  p2pTimeoutMs = -1;
  networkCheckTimeoutMs = 10000;
  usesOnlyTcpRelays = false;
  wakesDevices = false;
}

std::string Preferences::deviceName() const {
  const std::lock_guard lock(mutex_);
  return deviceName_;
}

void Preferences::SetDeviceName(std::string name) {
  const std::lock_guard lock(mutex_);
  deviceName_ = std::move(name);
}

std::vector<std::string> Preferences::customMasterServers() const {
  const std::lock_guard lock(mutex_);
  return customMasters_;
}

void Preferences::SetCustomMasterServers(std::vector<std::string> hostNames) {
  const std::lock_guard lock(mutex_);
  customMasters_ = std::move(hostNames);
}

}  // namespace uidl

using namespace uidl;

int UIDL_Initialize() {
  return UIDL_Initialize2(0);
}

int UIDL_Initialize2(uint16_t port) {
  return StartModule({.port = port});
}

int UIDL_Initialize_Internal(uint16_t port, const char* master1, const char* master2,
                             const char* master3, const char* master4, void*, uint32_t guard) {
  constexpr int kWrongGuard = 99999;
  if (guard != UIDL_GUARD) return kWrongGuard;
  if (GetModule()) return UIDL_ER_ALREADY_INITIALIZED;
  if (!master1 && !master2) return UIDL_ER_NO_MASTER_NAMES;
  Endpoint::Options options{.port = port, .masters = {}, .fallbackMasters = {}};
  for (const char* master : {master1, master2, master3, master4}) {
    if (master) options.masters.emplace_back(master);
  }
  return StartModule(std::move(options));
}

int UIDL_DeInitialize() {
  std::shared_ptr<Module> module;
  std::future<void> moduleIsGone;
  {
    const std::lock_guard lock(process().mutex);
    module.swap(process().module);
    moduleIsGone = std::move(process().moduleIsGone);
  }
  if (!module) return UIDL_ER_NOT_INITIALIZED;
  module->isEnding = true;
  module->CloseSessions();
  Preferences::Get().ResetTemporarySettings();
  module.reset();
  if (MayCurrentThreadBlock()) moduleIsGone.wait();
  return 0;
}

void UIDL_Get_Version(uint32_t* version) {
  if (version) *version = kLibraryVersion;
}

void UIDL_Set_Log_Path(const char*, int) {}

void UIDL_DebugMode() {
  LoadTimeoutSetting();
}

void UIDL_Set_Max_Session_Number(int count) {
  if (count > 0) Preferences::Get().maxSessions = count;
}

void UIDL_Setup_LANConnection_Timeout(int ms) {
  Preferences::Get().lanTimeoutMs = ms;
}

void UIDL_Setup_P2PConnection_Timeout(int ms) {
  Preferences::Get().p2pTimeoutMs = ms;
}

void UIDL_Setup_DetectNetwork_Timeout(int ms) {
  Preferences::Get().networkCheckTimeoutMs = ms;
}

uint32_t UIDL_Setup_Session_Alive_Timeout(uint32_t seconds) {
  const uint32_t inForce = std::max<uint32_t>(seconds, 1);
  Preferences::Get().sessionTimeoutSeconds = inForce;
  const auto module = GetModule();
  if (!module) return inForce;
  for (const auto& entry : module->sessions.GetAll()) {
    const auto link = entry ? entry->link() : nullptr;
    if (link) link->SetTimeout(std::chrono::seconds(inForce));
  }
  return inForce;
}

void UIDL_TCPRelayOnly_TurnOn() {
  Preferences::Get().usesOnlyTcpRelays = true;
}

int UIDL_Set_Connection_Option(const uint8_t option[4]) {
  if (!option) return UIDL_ER_INVALID_ARGUMENT;
  for (size_t i = 0; i < 4; ++i) {
    if (option[i] > 1) return UIDL_ER_INVALID_ARGUMENT;
    Preferences::Get().connectionOptions[i] = option[i];
  }
  return 0;
}

void UIDL_Set_Device_Name(const char* name) {
  constexpr size_t kLongest = 128;
  if (!name) return;
  Preferences::Get().SetDeviceName({name, strnlen(name, kLongest)});
  const auto module = GetModule();
  const auto device = module ? module->GetDevice() : nullptr;
  if (device) device->acceptor().SetDeviceName(Preferences::Get().deviceName());
}

void UIDL_Set_Anvance_Mode(uint32_t guard, uint8_t mode) {
  if (guard == UIDL_GUARD) Preferences::Get().requiresAdvanceMode = mode != 0;
}

int UIDL_IsLiteMode(uint32_t guard) {
  const auto module = GetModule();
  return guard != UIDL_GUARD || (module && module->endpoint->isLiteMode());
}

int UIDL_Add_MasterServer(const char* name1, const char* name2, const char* name3,
                          const char* name4) {
  const auto module = GetModule();
  if (!module) return UIDL_ER_NOT_INITIALIZED;
  if (!name1 || !*name1) return UIDL_ER_NO_NAME;
  std::vector<std::string> masters = Preferences::Get().customMasterServers();
  const char* names[] = {name1, name2, name3, name4};
  for (size_t i = 0; i < masters.size(); ++i) {
    if (names[i]) masters[i] = names[i];
  }
  Preferences::Get().SetCustomMasterServers(masters);
  module->endpoint->SetAdditionalMasterServers(std::move(masters));
  return 0;
}

int UIDL_Get_Nat_Type(uint32_t guard) {
  constexpr int kWrongGuard = 99999;
  if (guard != UIDL_GUARD) return kWrongGuard;
  const auto module = GetModule();
  return module ? module->endpoint->publicAddresses().routerType() : kUnknownRouter;
}

void UIDL_Setup_ErrorUpload(int isOn) {
  Preferences::Get().reportsErrors = isOn != 0;
}

int UIDL_ReInitSocket(int port) {
  const auto module = GetModule();
  if (!module) return UIDL_ER_NO_SOCKET;
  Preferences::Get().usesOnlyTcpRelays = false;
  return module->endpoint->ReopenSocket(port) ? 0 : UIDL_ER_NO_SOCKET;
}

int Luffy(const void* in, void* out, uint16_t length, uint16_t limit, uint32_t guard) {
  return guard == UIDL_GUARD ? CopyAndTransform(Scramble, in, out, length, limit) : 0;
}

int Zoro(const void* in, void* out, uint16_t length, uint16_t limit, uint32_t guard) {
  return guard == UIDL_GUARD ? CopyAndTransform(Unscramble, in, out, length, limit) : 0;
}
