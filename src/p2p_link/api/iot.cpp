#include "iot.h"

#include <cstdlib>

#include "base/nat_type.h"
#include "base/socket.h"
#include "base/text_format.h"
#include "base/thread.h"
#include "p2p_link/api/iot_link.h"
#include "p2p_link/link/message.h"
#include "p2p_link/log.h"

using namespace p2p_link;

namespace {

using base::TextOrEmpty;

constexpr std::chrono::seconds kDefaultTimeout{10};

// True after the application has called IOT_GetLinkHdrSize. Before that, it can't send messages,
// because it doesn't know how many bytes it must leave free before each message.
std::atomic<bool> isHeaderSizeKnown = false;

// Runs a task that waits for threads of the library. Inside a callback, runs the task in the
// background, because the callback may be running on one of these threads.
void RunOutsideCallback(std::function<void()> task) {
  if (isInCallback) {
    base::RunInBackground(std::move(task));
  } else {
    task();
  }
}

// Changes the options of this client or device. They apply to links that are connected later.
template <class Change>
int ChangeOptions(const iot_t* handle, Change change) {
  const std::shared_ptr<iot_t> iot = instances().Find(handle);
  if (!iot) return kFailed;
  iot->library->ChangeOptions(change);
  return kOk;
}

}  // namespace

const char* IOT_GetVersion() {
  return "1.2.3.2";
}

const char* IOT_Strerror(int32_t code) {
  return ResultText(code);
}

int IOT_GetLastError() {
  return kOk;
}

int IOT_SetLog(uint32_t level, const char* folder) {
  if (level > 6) {
    linkLog(base::kLogError, "invalid level :%u", level);
    return kFailed;
  }
  ConfigureLinkLog(static_cast<int>(level), TextOrEmpty(folder));
  return kOk;
}

iot_t* IOT_Init(const char*, int32_t port, const iot_init_info_t* info, const iot_link_ops_t* ops) {
  if (!info || !ops) return nullptr;
  StartLinkLog();
  base::IgnoreBrokenPipes();
  base::ReplaceClosedStandardStreams();
  const auto iot = std::make_shared<iot_t>(*info, *ops);
  instances().AddAndGetAddress(iot);
  if (!iot->device) return iot.get();
  if (iot->device->Listen(static_cast<uint16_t>(port))) {
    iot->device->RegisterWithGateway();
    return iot.get();
  }
  iot_t* failed = iot.get();
  IOT_Deinit(&failed);
  return nullptr;
}

int IOT_Deinit(iot_t** handle) {
  if (!handle || !*handle) return kFailed;
  const std::shared_ptr<iot_t> iot = instances().Remove(std::exchange(*handle, nullptr));
  if (!iot) return kOk;
  const std::vector<std::shared_ptr<iot_link_t>> links = iot->links.RemoveAll();
  for (const auto& link : links) link->BeginClose();
  for (const auto& link : links) link->StopCallbacks();
  iot->callbackGate.CloseAndWaitForCallbacks();
  iot->library->lanSearch().StopReportingDevices();
  RunOutsideCallback([iot, links] {
    for (const auto& link : links) link->Close();
    iot->StopThreads();
  });
  return kOk;
}

// --- Links

iot_link_t* IOT_LINK_Create(iot_t* handle, void* user) {
  const std::shared_ptr<iot_t> iot = instances().Find(handle);
  if (!iot) return nullptr;
  const auto link = std::make_shared<iot_link_t>(iot, user);
  return iot->AddLink(link) ? link.get() : nullptr;
}

int IOT_LINK_Connect(iot_link_t* handle, const char* uid, const char* address, int32_t timeout) {
  const std::shared_ptr<iot_link_t> link = FindLink(handle);
  if (!link || (!uid && !address)) return kBadArguments;
  if (link->iot->device) return kFailed;  // a device can't connect, it only accepts links
  const std::string to = TextOrEmpty(address);
  const size_t colon = to.find(':');
  int port = colon == to.npos ? 0 : std::atoi(to.c_str() + colon + 1);
  if (port < 0 || port > UINT16_MAX) port = 0;
  if (TextOrEmpty(uid).empty() && port == 0) {
    linkLog(base::kLogError, "invalid connect args: uid:%s svraddr:%s", "", to.c_str());
    return kFailed;
  }
  const base::milliseconds limit = timeout > 0 ? base::milliseconds(timeout) : kDefaultTimeout;
  return link->Connect(TextOrEmpty(uid), to.substr(0, colon), static_cast<uint16_t>(port), limit);
}

int IOT_GetLinkHdrSize() {
  isHeaderSizeKnown = true;
  return Packet::kHeaderSize;
}

int IOT_LINK_Send(iot_link_t* handle, void* payload, uint64_t size, uint64_t prior) {
  if (!isHeaderSizeKnown) {
    linkLog(base::kLogError, "IOT_LINK_GetHdrSize_should_called_first");
    return kFailed;
  }
  const std::shared_ptr<iot_link_t> link = FindLink(handle);
  if (!link || !payload || size > INT32_MAX) return kFailed;
  switch (link->Send({static_cast<uint8_t*>(payload), size}, prior == 1)) {
    case SendResult::kSent:
      return static_cast<int>(size);
    case SendResult::kBufferFull:
      return 0;
    case SendResult::kNotConnected:
      break;
  }
  return kFailed;
}

int IOT_LINK_Close(iot_link_t** handle) {
  if (!handle || !*handle) return kFailed;
  const std::shared_ptr<iot_link_t> link = FindLink(std::exchange(*handle, nullptr));
  if (!link) return kFailed;
  link->iot->links.Remove(link.get());
  link->BeginClose();
  link->StopCallbacks();
  RunOutsideCallback([link] { link->Close(); });
  return kOk;
}

int IOT_LINK_GetConnInfo(iot_link_t* handle, iot_conn_info_t* info) {
  const std::shared_ptr<iot_link_t> link = FindLink(handle);
  if (!link || !info) return kFailed;
  *info = link->connectionInfo();
  return kOk;
}

int IOT_LINK_SetShellHooks(iot_t* handle, void** hooks) {
  const std::shared_ptr<iot_t> iot = instances().Find(handle);
  if (!iot || !hooks) return kFailed;
  iot->dataHook = reinterpret_cast<DataCallback>(hooks[0]);
  return kOk;
}

// --- Devices on the local network

int IOT_SearchDeviceStart(iot_t* handle, iot_found_device_t found, void* user) {
  const std::shared_ptr<iot_t> iot = instances().Find(handle);
  if (!iot || !found || iot->device) return kBadArguments;
  const bool isStarted = iot->library->lanSearch().StartReportingDevices(
      [=](const std::string& uid) { RunCallback(found, uid.c_str(), user); });
  return isStarted ? kOk : kFailed;
}

int IOT_SearchDeviceStop(iot_t* handle) {
  const std::shared_ptr<iot_t> iot = instances().Find(handle);
  if (!iot) return kBadArguments;
  iot->library->lanSearch().StopReportingDevices();
  return kOk;
}

// --- Options

int IOT_SetLinkType(iot_t* handle, int32_t type) {
  const std::shared_ptr<iot_t> iot = instances().Find(handle);
  if (!iot) return kFailed;
  iot->library->SetAllowedLinkType(type);
  return kOk;
}

int IOT_SetForceTcp(iot_t* handle, int32_t on) {
  linkLog(base::kLogResult, "forcetcp:%d", on);
  return ChangeOptions(handle, [&](LinkOptions& options) { options.forceTcp = on != 0; });
}

int IOT_SetHole(iot_t* handle, int32_t) {
  return ChangeOptions(handle, [](LinkOptions&) {});
}

int IOT_SetClientInfo(iot_t* handle, const iot_client_info_t* info) {
  const std::shared_ptr<iot_t> iot = instances().Find(handle);
  if (!iot || !info) return kFailed;
  iot->library->SetClientInfo(*info);
  return kOk;
}

int IOT_SetP2PSvr(iot_t* handle, const char* address) {
  if (!instances().Find(handle) || TextOrEmpty(address).empty()) return kFailed;
  linkLog(base::kLogResult, "can't set yet!set by ngw!!");
  return kOk;
}

int IOT_SetTurnSvr(iot_t* handle, const char* address) {
  const std::shared_ptr<iot_t> iot = instances().Find(handle);
  // Only clients can choose a relay. Devices use the relay that the P2P server offers.
  if (!iot || TextOrEmpty(address).empty() || iot->device) return kFailed;
  iot->library->SetRelayServer(address);
  return kOk;
}

int IOT_SetNgw(iot_t* handle, const char* address) {
  const std::shared_ptr<iot_t> iot = instances().Find(handle);
  if (!iot || TextOrEmpty(address).empty()) return kFailed;
  iot->library->SetGateway(address);
  if (iot->device) iot->device->RegisterWithGateway();
  return kOk;
}

int IOT_SetPingPong(iot_t* handle, int32_t on) {
  return ChangeOptions(handle, [&](LinkOptions& options) { options.usesKeepAlive = on != 0; });
}

int IOT_SetBandwithStatInterval(iot_t* handle, int32_t seconds) {
  return ChangeOptions(handle, [&](LinkOptions& options) {
    if (seconds > 0) options.statisticsInterval = std::chrono::seconds(seconds);
  });
}

int IOT_UpdatePeerInfo(iot_t* handle, const iot_init_info_t* info) {
  const std::shared_ptr<iot_t> iot = instances().Find(handle);
  if (!iot || !info) return kFailed;
  if (iot->device) {
    iot->device->SetDeviceInfo(*info);
    iot->device->RegisterWithGateway();
  }
  return kOk;
}

// --- Routers

int GetNatType(const char* server) {
  return server ? base::GetNatType(server) : base::kNatUnknown;
}

const char* GetNatTypeStr(int type) {
  return base::GetNatTypeStr(type);
}
