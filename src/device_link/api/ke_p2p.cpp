// Implements the functions of ke_p2p.h that initialise the library, and that create, connect and
// close connections.
#include "ke_p2p.h"

#include <map>
#include <mutex>
#include <utility>
#include <vector>

#include "base/log.h"
#include "base/never_destroyed_singleton.h"
#include "base/socket.h"
#include "base/text_format.h"
#include "device_link/api/session_registry.h"
#include "device_link/client_info.h"
#include "device_link/protocol/protocol.h"
#include "discovery/lan_search.h"
#include "rdt.h"
#include "uidl.h"

using base::deviceLog;
using base::kLogDetail;
using base::kLogResult;
using base::TextOrEmpty;
using device_link::ClientInfo;
using device_link::FindSession;

namespace {

constexpr size_t kMaxConnections = 256;

struct Library {
  std::mutex initMutex;  // locked while the uidl library is initialised or shut down
  // True from ke_p2p_init_roza to ke_p2p_exit. Guarded by initMutex.
  bool uidlInitialised = false;

  std::mutex mutex;
  // Guarded by mutex:
  bool initialised = false;
  P2PCallBack callbacks{};
  std::map<P2PHandle, std::shared_ptr<P2PSession>> sessions;
  // The number of ke_p2p_exit calls that are running. There can be several, because callbacks of
  // different connections can call ke_p2p_exit at the same time.
  int runningExits = 0;
  // Closed connections whose callbacks may still be running.
  std::vector<std::weak_ptr<P2PSession>> closingSessions;
  std::string relayHost;
  uint16_t relayPort = 0;
};

// Returns the library's data. It is never destroyed, because threads of open connections may use it
// until the process ends.
Library& GetLibrary() {
  return base::NeverDestroyedSingleton<Library>();
}

P2PCallBack GetCallbacks() {
  Library& library = GetLibrary();
  const std::lock_guard lock(library.mutex);
  return library.callbacks;
}

// Passes the events of all connections to the application's callbacks. Reads the callbacks again
// for each event, because ke_p2p_init and ke_p2p_exit can change them while connections exist.
class ApplicationEvents final : public SessionEvents {
  void OnConnect(P2PSession& session, const char* method) override {
    CallIfSet(&P2PCallBack::OnConnect, session.handle(), method);
  }
  void OnDisconnect(P2PSession& session, int reason) override {
    CallIfSet(&P2PCallBack::OnDisconnect, session.handle(), reason);
  }
  void OnFrame(P2PSession& session, const device_link::DeviceFrame& frame) override {
    const auto type = static_cast<unsigned short>(frame.type);
    const int length = static_cast<int>(frame.data.size());
    char* codec = frame.codec.empty() ? nullptr : const_cast<char*>(frame.codec.c_str());
    CallIfSet(&P2PCallBack::OnRecvFrame, session.handle(), 0, type, MutableData(frame.data),
              length);
    CallIfSet(&P2PCallBack::OnRecvFrameEx, session.handle(), type, MutableData(frame.data), length,
              frame.timeMs, frame.width, frame.height, frame.sampleRate, frame.sampleWidth,
              frame.channels, codec);
  }
  void OnLoginResult(P2PSession& session, int result) override {
    CallIfSet(&P2PCallBack::OnLoginResult, session.handle(), result);
  }
  void OnPtzResult(P2PSession& session, int result) override {
    CallIfSet(&P2PCallBack::OnPtzResult, session.handle(), result);
  }
  void OnVconRecv(VCON_HANDLE& vcon, std::span<const uint8_t> data) override {
    const int length = static_cast<int>(data.size());
    if (GetCallbacks().OnVconRecv) {
      const auto session = reinterpret_cast<P2PHandle>(vcon.session);
      CallIfSet(&P2PCallBack::OnVconRecv, session, MutableData(data), length);
    } else {
      CallIfSet(&P2PCallBack::OnVconRecv2, &vcon, MutableData(data), length);
    }
  }
  void OnOpenChannel(P2PSession& session, int channel, int stream, const char* text) override {
    CallIfSet(&P2PCallBack::OnOpenChannel, session.handle(), channel, stream, text);
  }
  void OnRecvAlarmMsg(P2PSession& session, const P2PAlarmMsgData& message) override {
    P2PAlarmMsgData copy = message;
    CallIfSet(&P2PCallBack::OnRecvAlarmMsg, session.handle(), &copy);
  }

  // Removes "const", because the callbacks receive data as void* although they only read it.
  static void* MutableData(std::span<const uint8_t> bytes) {
    return const_cast<uint8_t*>(bytes.data());
  }

  template <class Slot, class... Arguments>
  static void CallIfSet(Slot P2PCallBack::*slot, Arguments... arguments) {
    const P2PCallBack callbacks = GetCallbacks();
    if (callbacks.*slot) (callbacks.*slot)(arguments...);
  }
};

// Returns the connection with this handle, or null if it doesn't exist or was closed.
std::shared_ptr<P2PSession> FindOpenSession(P2PHandle handle) {
  Library& library = GetLibrary();
  const std::lock_guard lock(library.mutex);
  const auto found = library.sessions.find(handle);
  return found == library.sessions.end() ? nullptr : found->second;
}

// Removes a connection from the list of open connections and returns it. Also returns a connection
// that is already being closed, so that the caller can wait for its callbacks. Returns null if the
// connection no longer exists.
std::shared_ptr<P2PSession> RemoveSession(P2PHandle handle) {
  Library& library = GetLibrary();
  const std::lock_guard lock(library.mutex);
  if (const auto found = library.sessions.extract(handle)) {
    std::erase_if(library.closingSessions, [](const auto& one) { return one.expired(); });
    library.closingSessions.push_back(found.mapped());
    return found.mapped();
  }
  for (const auto& one : library.closingSessions) {
    auto session = one.lock();
    if (session && session->handle() == handle) return session;
  }
  return nullptr;
}

// Initialises the libraries of uidl.h and rdt.h. They connect to devices with 20-character ids, and
// applications may also use them directly.
void InitialiseUidl() {
  const int result = UIDL_Initialize2(0);
  deviceLog(kLogResult, "UIDL_Initialize2:%d RDT_Initialize:%d(max_ch)", result, RDT_Initialize());
  constexpr uint32_t kSessionTimeout = 15;  // seconds
  UIDL_Setup_Session_Alive_Timeout(kSessionTimeout);
}

bool IsInitialised(const char* callingFunction) {
  Library& library = GetLibrary();
  const std::lock_guard lock(library.mutex);
  if (!library.initialised) deviceLog(kLogResult, "%s err: P2PSDKClient not init", callingFunction);
  return library.initialised;
}

}  // namespace

namespace device_link {

std::shared_ptr<P2PSession> FindSession(P2PHandle handle, const char* callingFunction) {
  if (!IsInitialised(callingFunction)) return nullptr;
  auto session = FindOpenSession(handle);
  if (!session) {
    deviceLog(kLogResult, "[p2p_session:%#lx] %s err:session already closed!", handle,
              callingFunction);
  }
  return session;
}

std::vector<std::shared_ptr<P2PSession>> GetAllSessions() {
  Library& library = GetLibrary();
  const std::lock_guard lock(library.mutex);
  std::vector<std::shared_ptr<P2PSession>> sessions;
  for (const auto& [handle, session] : library.sessions) sessions.push_back(session);
  return sessions;
}

std::shared_ptr<P2PSession> FindSessionOfVcon(const VCON_HANDLE* vcon) {
  for (const auto& session : GetAllSessions()) {
    if (session->HasVcon(vcon)) return session;
  }
  return nullptr;
}

}  // namespace device_link

int ke_p2p_init(P2PCallBack* table) {
  Library& library = GetLibrary();
  const std::lock_guard start(library.initMutex);
  const std::lock_guard lock(library.mutex);
  if (library.initialised || !table) {
    deviceLog(kLogResult, "P2PSDKClient Init ERR:%s",
              library.initialised ? "already init" : "invalid callback");
    return -1;
  }
  deviceLog(base::kLogStart, "P2PSDKClient Init!! version=\"%s\"", device_link::kLibraryVersion);
  library.callbacks = *table;
  base::IgnoreBrokenPipes();
  base::ReplaceClosedStandardStreams();
  InitialiseUidl();
  UIDL_Setup_LANConnection_Timeout(5000);
  UIDL_Setup_P2PConnection_Timeout(10000);
  library.initialised = true;
  return 0;
}

int ke_p2p_init_roza() {
  Library& library = GetLibrary();
  const std::lock_guard start(library.initMutex);
  if (std::exchange(library.uidlInitialised, true)) return 1;
  InitialiseUidl();
  return 0;
}

int ke_p2p_exit() {
  Library& library = GetLibrary();
  std::vector<std::shared_ptr<P2PSession>> sessions;
  {
    const std::lock_guard lock(library.mutex);
    ++library.runningExits;
    for (const auto& [handle, session] : library.sessions) sessions.push_back(session);
    library.sessions.clear();
    for (const auto& one : library.closingSessions) {
      if (auto session = one.lock()) sessions.push_back(session);
    }
    library.closingSessions.assign(sessions.begin(), sessions.end());
  }
  P2PSession::Close(sessions);
  const std::lock_guard start(library.initMutex);
  {
    const std::lock_guard lock(library.mutex);
    if (--library.runningExits > 0) return 0;  // the last running ke_p2p_exit frees the library
    library.callbacks = {};
    library.initialised = false;
  }
  RDT_DeInitialize();
  UIDL_DeInitialize();
  library.uidlInitialised = false;
  deviceLog(kLogResult, "p2pSDK]] realease SDK resource_ okay!");
  return 0;
}

void ke_p2p_set_debug_level(int level) {
  for (base::Log* const log : {&deviceLog, &base::pluginLog}) log->SetLogLevel(level);
  base::SetConsoleLogLevel(level);
}

const char* ke_p2p_GetVersion() {
  return device_link::kLibraryVersion;
}

P2PHandle ke_p2p_create_p2phandle(void*, void*) {
  auto& application = base::NeverDestroyedSingleton<ApplicationEvents>();
  IsInitialised("p2p_create_p2phandle");
  const auto session = P2PSession::Create(application);
  Library& library = GetLibrary();
  std::vector<std::shared_ptr<P2PSession>> lostSessions;  // destroyed after the mutex is unlocked
  const std::lock_guard lock(library.mutex);
  // A running ke_p2p_exit wouldn't close the new connection.
  if (library.runningExits > 0) return 0;
  if (library.sessions.size() >= kMaxConnections) {
    // Free the slots of lost connections. Applications don't have to close a connection that the
    // device has closed.
    std::erase_if(library.sessions, [&](const auto& one) {
      if (!one.second->HasLostConnection()) return false;
      lostSessions.push_back(one.second);
      return true;
    });
  }
  if (library.sessions.size() >= kMaxConnections) {
    deviceLog(kLogResult, "p2p_create_p2phandle err: too many connections");
    return 0;
  }
  if (!library.relayHost.empty()) {
    session->client().SetTcptServer(library.relayHost, library.relayPort);
  }
  library.sessions[session->handle()] = session;
  return session->handle();
}

P2PHandle ke_p2p_connect(const char* id, int) {
  constexpr uint16_t kPort = 80;
  const P2PHandle handle = id ? ke_p2p_create_p2phandle(nullptr, nullptr) : 0;
  const auto session = FindOpenSession(handle);
  if (!session) return 0;
  if (session->Connect(id, "", kPort, "(what method?NOT IMP)success") == 0) return handle;
  RemoveSession(handle);
  return 0;
}

int ke_p2p_connect3(P2PHandle handle, const char* id, const char* address, unsigned short port) {
  if (!id && !address) {
    deviceLog(kLogResult, "ke_p2p_connect3 return: ERR: neither id nor address");
    return -1;
  }
  const auto session = FindSession(handle, "p2p_connect3");
  return session ? session->Connect(TextOrEmpty(id), TextOrEmpty(address), port) : -1;
}

int ke_p2p_connect2(P2PHandle handle, const char* id, const char* address, unsigned short port,
                    const char* verify) {
  if (!id || !verify) return -1;
  constexpr int kConnectFailed = -2;
  const auto session = FindSession(handle, "p2p_connect2");
  return session ? session->ConnectWithToken(id, TextOrEmpty(address), port, verify)
                 : kConnectFailed;
}

int ke_p2p_login(P2PHandle handle, const char* user, const char* password) {
  const auto session = FindSession(handle, "p2p_login");
  const int result = session ? session->Login(TextOrEmpty(user), TextOrEmpty(password)) : -1;
  return result == P2PSession::kDisconnectedDuringLogin ? kP2PLoginTimeout : result;
}

const char* ke_p2p_GetConnectProto(P2PHandle handle) {
  IsInitialised("GetConnectProto");
  const auto session = FindOpenSession(handle);
  if (!session) return nullptr;
  const auto protocol = session->GetConnectedProtocol();
  return protocol ? protocol->ProtoName() : "BadProtoName";
}

const char* ke_p2p_GetConnectStepStr(P2PHandle handle, const char* method) {
  IsInitialised("GetConnectStepStr");
  return FindOpenSession(handle) && method ? device_link::ConnectStepStr(method) : nullptr;
}

void ke_p2p_close(P2PHandle handle) {
  const auto session = RemoveSession(handle);
  if (!session) {
    deviceLog(kLogResult, "ke_p2p_close return[%#lx]:closed already!", handle);
    return;
  }
  session->Close();
  deviceLog(kLogResult, "ke_p2p_close return[%#lx]: success!", handle);
}

int ke_p2p_set_clienttype(int) {
  deviceLog(kLogResult, "ERR: ke_p2P_set_clienttype is gone!!");
  return 0;
}
int ke_p2p_set_clientinfo_type(const char* text) {
  return ClientInfo::SetClientInfo(text, ClientInfo::kClientType);
}
int ke_p2p_set_clientinfo_imei(const char* text) {
  return ClientInfo::SetClientInfo(text, ClientInfo::kImei);
}
int ke_p2p_set_clientinfo_isp(const char* text) {
  return ClientInfo::SetClientInfo(text, ClientInfo::kIsp);
}
int ke_p2p_set_clientinfo_bundleid(const char* text) {
  return ClientInfo::SetClientInfo(text, ClientInfo::kBundleId);
}
int ke_p2p_set_clientinfo_version(const char* text) {
  return ClientInfo::SetClientInfo(text, ClientInfo::kVersion);
}

int ke_p2p_set_tcpt_server(const char* host, unsigned short port) {
  if (!host) return -1;
  Library& library = GetLibrary();
  const std::lock_guard lock(library.mutex);
  library.relayHost = host;
  library.relayPort = port;
  return 0;
}

int ke_p2p_reset_transfer() {
  deviceLog(kLogDetail, "P2P Reset Transfer");
  return device_link::Protocol::ResetTransfer();
}

int ke_p2p_check_roza_dev_online(const char* uid, int timeout, void (*callback)(int, void*),
                                 void* user) {
  if (!uid || !callback || !IsInitialised("check_roza_dev_online")) return -1;
  deviceLog(kLogResult, "ke_p2p_check_roza_dev_online :%s, %d", uid, timeout);
  return UIDL_Check_Device_On_Line(uid, timeout, callback, user);
}

int ke_p2p_set_roza_log_path(const char* uidlPath, int uidlSize, const char* rdtPath, int rdtSize) {
  if (!uidlPath || !rdtPath) return -1;
  UIDL_Set_Log_Path(uidlPath, uidlSize);
  RDT_Set_Log_Path(rdtPath, rdtSize);
  return 0;
}

int ke_p2p_search_device(void (*callback)(SearchDeviceResult*, void*), void* user) {
  return search_device(callback, user);
}
