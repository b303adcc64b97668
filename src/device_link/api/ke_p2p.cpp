// The library's start, and the life of its connections.
#include "device_link/api/ke_p2p.h"

#include <csignal>
#include <map>
#include <mutex>

#include "base/log.h"
#include "base/verify_token.h"
#include "device_link/api/session.h"
#include "device_link/client/client_info.h"

using base::deviceLog;
using base::kLogDetail;
using base::kLogResult;
using device_link::ClientInfo;
using device_link::FindSession;

namespace {

constexpr char kVersion[] = "0.9.17";
constexpr size_t kMaxConnections = 256;

struct Library {
  std::mutex mutex;
  // Guarded by mutex:
  bool initialised = false;
  P2PCallBack callbacks{};
  std::map<P2PHandle, std::shared_ptr<P2PSession>> sessions;
  std::string relayHost;
  uint16_t relayPort = 0;
};

// Lives as long as the process: connections that are still open at its end have threads.
Library& TheLibrary() {
  static Library& library = *new Library;
  return library;
}

std::string Text(const char* text) {
  return text ? text : "";
}

// Takes a connection off the list; null when it isn't there (any more).
std::shared_ptr<P2PSession> TakeSession(P2PHandle handle) {
  Library& library = TheLibrary();
  const std::lock_guard lock(library.mutex);
  const auto found = library.sessions.extract(handle);
  return found ? found.mapped() : nullptr;
}

}  // namespace

namespace device_link {

std::shared_ptr<P2PSession> FindSession(P2PHandle handle) {
  Library& library = TheLibrary();
  const std::lock_guard lock(library.mutex);
  const auto found = library.sessions.find(handle);
  return library.initialised && found != library.sessions.end() ? found->second : nullptr;
}

std::vector<std::shared_ptr<P2PSession>> Sessions() {
  Library& library = TheLibrary();
  const std::lock_guard lock(library.mutex);
  std::vector<std::shared_ptr<P2PSession>> sessions;
  for (const auto& [handle, session] : library.sessions) sessions.push_back(session);
  return sessions;
}

std::shared_ptr<P2PSession> FindSessionOf(const VCON_HANDLE* vcon) {
  for (const auto& session : Sessions()) {
    if (session->HasVcon(vcon)) return session;
  }
  return nullptr;
}

}  // namespace device_link

int ke_p2p_init(P2PCallBack* table) {
  Library& library = TheLibrary();
  const std::lock_guard lock(library.mutex);
  if (library.initialised || !table) {
    deviceLog(kLogResult, "P2PSDKClient Init ERR:%s",
              library.initialised ? "already init" : "invalid callback");
    return -1;
  }
  deviceLog(base::kLogStart, "P2PSDKClient Init!! version=\"%s\"", kVersion);
  library.callbacks = *table;
  // A handler that does nothing, rather than SIG_IGN, ends with the programs that the process runs.
  struct sigaction action {};
  action.sa_handler = [](int) {};
  sigaction(SIGPIPE, &action, nullptr);
  ClientInfo::SetClientInfo(kVersion, ClientInfo::kLibraryVersion);
  library.initialised = true;
  return 0;
}

int ke_p2p_init_roza() {
  return 0;  // the kit starts when it is needed
}

int ke_p2p_exit() {
  for (const auto& session : device_link::Sessions()) ke_p2p_close(session->handle());
  Library& library = TheLibrary();
  const std::lock_guard lock(library.mutex);
  library.callbacks = {};
  library.initialised = false;
  deviceLog(kLogResult, "p2pSDK]] realease SDK resource_ okay!");
  return 0;
}

void ke_p2p_set_debug_level(int level) {
  deviceLog.SetThreshold(level);
}

const char* ke_p2p_GetVersion() {
  return kVersion;
}

P2PHandle ke_p2p_create_p2phandle(void*, void*) {
  Library& library = TheLibrary();
  const std::lock_guard lock(library.mutex);
  if (!library.initialised || library.sessions.size() >= kMaxConnections) {
    deviceLog(kLogResult, "p2p_create_p2phandle err: %s",
              library.initialised ? "too many connections" : "P2PSDKClient not init");
    return 0;
  }
  const auto session = std::make_shared<P2PSession>(library.callbacks);
  if (!library.relayHost.empty()) {
    session->client().SetTcptServer(library.relayHost, library.relayPort);
  }
  library.sessions[session->handle()] = session;
  return session->handle();
}

P2PHandle ke_p2p_connect(const char* id, int) {
  constexpr uint16_t kPort = 80;
  const P2PHandle handle = id ? ke_p2p_create_p2phandle(nullptr, nullptr) : 0;
  if (handle == 0 || ke_p2p_connect3(handle, id, nullptr, kPort) == 0) return handle;
  TakeSession(handle);
  return 0;
}

int ke_p2p_connect3(P2PHandle handle, const char* id, const char* address, unsigned short port) {
  const auto session = FindSession(handle);
  if (!session || (!id && !address)) {
    deviceLog(kLogResult, "ke_p2p_connect3 return: ERR: %s",
              session ? "neither id nor address" : "P2PSDKClient not init/unknown p2p_handle");
    return -1;
  }
  return session->Connect(Text(id), Text(address), port);
}

int ke_p2p_connect2(P2PHandle handle, const char* id, const char* address, unsigned short port,
                    const char* verify) {
  if (!id || !verify) return -1;
  const auto login = base::VerifyDecode(verify);
  if (!login) {
    deviceLog(kLogResult, "DevivOdevu Connect failed:parse verify string error");
    return 2;
  }
  constexpr int kConnectFailed = -2;
  if (ke_p2p_connect3(handle, id, address, port) != 0) return kConnectFailed;
  constexpr int kTimeOut = 1;
  int result = ke_p2p_login(handle, login->user.c_str(), login->password.c_str());
  if (result == kTimeOut) {
    deviceLog(kLogResult, "DevivOdevu:Login again!!!");
    result = ke_p2p_login(handle, login->user.c_str(), login->password.c_str());
  }
  return result < 0 ? kConnectFailed : result;
}

int ke_p2p_login(P2PHandle handle, const char* user, const char* password) {
  const auto session = FindSession(handle);
  return session ? session->Login(Text(user), Text(password)) : -1;
}

const char* ke_p2p_GetConnectProto(P2PHandle handle) {
  const auto session = FindSession(handle);
  if (!session) return nullptr;
  const auto protocol = session->Connected();
  return protocol ? protocol->ProtoName() : "BadProtoName";
}

const char* ke_p2p_GetConnectStepStr(P2PHandle handle, const char* method) {
  const auto session = FindSession(handle);
  return session && method ? session->client().ConnectStepStr(method) : nullptr;
}

void ke_p2p_close(P2PHandle handle) {
  const auto session = TakeSession(handle);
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
  Library& library = TheLibrary();
  const std::lock_guard lock(library.mutex);
  library.relayHost = host;
  library.relayPort = port;
  return 0;
}

int ke_p2p_reset_transfer() {
  deviceLog(kLogDetail, "P2P Reset Transfer");
  return device_link::Protocol::ResetTransfer();
}

int ke_p2p_check_roza_dev_online(const char*, int, void (*)(int, void*), void*) {
  deviceLog(kLogResult, "ke_p2p_check_roza_dev_online: not available");
  return -1;
}

int ke_p2p_set_roza_log_path(const char* uidlPath, int, const char* rdtPath, int) {
  return uidlPath && rdtPath ? 0 : -1;
}

int ke_p2p_search_device(void (*callback)(SearchDeviceResult*, void*), void* user) {
  return search_device(callback, user);
}
