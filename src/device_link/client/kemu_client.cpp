#include "device_link/client/kemu_client.h"

#include <arpa/inet.h>
#include <strings.h>

#include <algorithm>
#include <chrono>
#include <iterator>
#include <utility>

#include "base/log.h"
#include "base/nat_type.h"
#include "base/settings.h"
#include "base/socket.h"
#include "base/thread.h"
#include "device_link/cloud/hole_and_relay.h"

namespace device_link {
namespace {

using base::Clock;

// How long Connect waits for a direct connection before it uses a relay.
constexpr std::chrono::seconds kRelayDelay{3};

// The length of a UID. Only the uidl library can find devices with such ids.
constexpr size_t kUidlIdLength = 20;

// All connection methods, beginning with the one that Connect prefers.
constexpr Protocol::_enProtocolType kMethodsByPreference[] = {
    Protocol::kBubble, Protocol::kHole, Protocol::kSoupOverTcp, Protocol::kTurn,
    Protocol::kSoupOverWebSocket};
static_assert(std::size(kMethodsByPreference) == Protocol::kTypeCount);

bool IsRelay(Protocol::_enProtocolType method) {
  return method == Protocol::kTurn || method == Protocol::kSoupOverWebSocket;
}

}  // namespace

// Creates a client. All clients share "addresses" and "statistics". These objects are never
// destroyed, because threads of clients may use them until the process ends.
std::unique_ptr<DeviceClient> CreateDeviceClient(ClientSink& sink) {
  static RetrieveAddrInfo& addresses = RetrieveAddrInfo::singleton();
  static YoraStatistics& statistics = *new YoraStatistics(addresses);
  return std::make_unique<KemuClient>(sink, Protocol::CreateProtocolIns, addresses, statistics);
}

const char* ConnectStepStr(const std::string& method) {
  for (const auto& [name, step] :
       {std::pair{"BUBBLE", "BubbleNotYet"}, {"HOLE", "HoleBegin"}, {"TURN", "TurnBegin"}}) {
    if (strcasecmp(name, method.c_str()) == 0) return step;
  }
  base::deviceLog(base::kLogResult, "ConnectStatusStr calls with invalid proto:%s", method.c_str());
  return nullptr;
}

int KemuClient::Connect(const std::string& host, const std::string& devid, uint16_t port) {
  const Target target{host, devid, port};
  {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return !isConnecting_ || isClosed_; });
    if (isClosed_) return -1;
    if (connectedProtocol_) return 0;
    isConnecting_ = true;
    deviceName_ = target.nameForLog();
  }
  report_.ReportConnecting(devid);
  const std::shared_ptr<Protocol> winner =
      StartAllConnectors(target) ? WaitForConnectedProtocol() : nullptr;
  base::deviceLog(base::kLogResult, "[MILESTONE][%s] client[%p]  [%s] Connect %s",
                  target.nameForLog().c_str(), static_cast<void*>(this),
                  winner ? winner->ProtoName() : "-", winner ? "success" : "failed");

  const std::lock_guard lock(mutex_);
  isConnecting_ = false;
  changed_.notify_all();
  if (winner) {
    report_.ReportConnected(winner->ProtoName());
    return 0;
  }
  report_.ReportConnectFailure(isDeviceOffline_);
  return holeFailure_ != 0 ? -holeFailure_ : -1;
}

bool KemuClient::StartAllConnectors(const Target& target) {
  CloseAllConnections();  // closes what the previous call of Connect has opened
  decltype(protocols_) protocols;
  for (int type = 0; type < Protocol::kTypeCount; ++type) {
    protocols[type] = createProtocol_(static_cast<Method>(type), *this);
  }
  const bool isUidl = target.id.size() == kUidlIdLength;
  {
    const std::lock_guard lock(mutex_);
    if (isClosed_) return false;
    stopAttempts_ = false;
    isDeviceOffline_ = false;
    loggedFrames_ = 0;
    protocols_.swap(protocols);
    results_.fill(Result::kFailed);  // StartConnector changes this for the methods that are tried
    holeFailure_ = 0;
  }
  StartConnector("connect local", &KemuClient::LocalConnector, target,
                 {Protocol::kBubble, Protocol::kSoupOverTcp});
  if (!isUidl) {
    StartConnector("connect hole", &KemuClient::YoraHoleConnector, target, {Protocol::kHole});
    StartConnector("connect turn", &KemuClient::YoraTurnConnector, target,
                   {Protocol::kTurn, Protocol::kSoupOverWebSocket});
  }
  return true;
}

// Starts a thread that runs the connector, which tries the given methods. If the thread can't be
// started, marks the methods as failed.
void KemuClient::StartConnector(const char* name, void (KemuClient::*connector)(const Target&),
                                const Target& target, std::initializer_list<Method> methods) {
  {
    const std::lock_guard lock(mutex_);
    for (const Method method : methods) results_[method] = Result::kPending;
  }
  std::thread thread;
  const auto run = [=, this, methods = std::vector(methods)] {
    (this->*connector)(target);
    MarkPendingMethodsAsFailed(methods);
  };
  if (base::StartThread(thread, name, run)) {
    connectorThreads_.push_back(std::move(thread));
  } else {
    MarkPendingMethodsAsFailed(methods);
  }
}

// Waits until a connection can be used, and returns its protocol. Returns null if all methods have
// failed or the client is closed.
std::shared_ptr<Protocol> KemuClient::WaitForConnectedProtocol() {
  const auto relaysAllowedFrom = Clock::now() + kRelayDelay;
  std::shared_ptr<Protocol> winner;
  std::unique_lock lock(mutex_);
  while (!isClosed_ && std::ranges::count(results_, Result::kFailed) < Protocol::kTypeCount) {
    const bool relayDelayIsOver = Clock::now() >= relaysAllowedFrom;
    if (const auto method =
            FindBestMethod(relayDelayIsOver || results_[Protocol::kHole] == Result::kFailed)) {
      winner = connectedProtocol_ = protocols_[*method];
      connectedAt_ = Clock::now();
      break;
    }
    if (relayDelayIsOver) {
      changed_.wait(lock);
    } else {
      changed_.wait_until(lock, relaysAllowedFrom);
    }
  }
  stopAttempts_ = true;
  return winner;
}

std::optional<KemuClient::Method> KemuClient::FindBestMethod(bool relaysAllowed) const {
  for (const Method method : kMethodsByPreference) {
    if (results_[method] == Result::kConnected && (relaysAllowed || !IsRelay(method)))
      return method;
  }
  return std::nullopt;
}

// Closes all protocols that the last call of Connect has created, and waits until the connector
// threads have ended.
void KemuClient::CloseAllConnections() {
  decltype(protocols_) protocols;
  {
    const std::lock_guard lock(mutex_);
    protocols = protocols_;
  }
  for (const auto& protocol : protocols) {
    if (protocol) protocol->Close();
  }
  for (std::thread& connector : connectorThreads_) connector.join();
  connectorThreads_.clear();
}

void KemuClient::BeginClose() {
  const std::lock_guard lock(mutex_);
  isClosed_ = true;
  stopAttempts_ = true;
  connectedProtocol_ = nullptr;
  changed_.notify_all();
}

void KemuClient::Close() {
  BeginClose();
  {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return !isConnecting_; });
  }
  report_.ReportClosed();
  const std::lock_guard ending(closeMutex_);
  CloseAllConnections();
}

void KemuClient::LocalConnector(const Target& target) {
  if (target.id.size() == kUidlIdLength) {
    TryConnectionMethod(Protocol::kSoupOverTcp, "", 0, target);
    return;
  }
  if (!target.host.empty() && target.port != 0) {
    if (const auto address = base::ResolveIpv4(target.host, target.port, &stopAttempts_)) {
      if (TryConnectionMethod(Protocol::kBubble, *address, target) == 0) return;
      if (TryConnectionMethod(Protocol::kSoupOverTcp, *address, target) == 0) return;
    } else if (!stopAttempts_) {
      base::deviceLog(base::kLogResult, "[MILESTONE][%s] client[%p] Resolve error [%s:%u]",
                      target.nameForLog().c_str(), static_cast<void*>(this), target.host.c_str(),
                      target.port);
    }
  }
  if (target.id.empty()) return;
  if (const auto soup = addresses_.GetLocalTcpAddr(target.id, stopAttempts_)) {
    TryConnectionMethod(Protocol::kSoupOverTcp, *soup, target);
  } else if (const auto bubble =
                 addresses_.GetBubbleAddr(target.id, stopAttempts_, isDeviceOffline_)) {
    TryConnectionMethod(Protocol::kBubble, *bubble, target);
  }
}

// Returns false if hole punching can't succeed. This is the case if one of the two routers is
// symmetric, and the other is symmetric or port-restricted (see nat_type.h).
bool KemuClient::holePunchNeeded(int clientNatType, int deviceNatType) {
  return !(clientNatType == base::kNatSymmetric && deviceNatType >= base::kNatPortRestricted) &&
         !(deviceNatType == base::kNatSymmetric && clientNatType >= base::kNatPortRestricted);
}

void KemuClient::YoraHoleConnector(const Target& target) {
  if (target.id.empty()) return ReportHolePunchFailure(STATUS_CLOUD_ADDR_FAILED);
  int clientNatType = base::kNatUnknown;
  int deviceNatType = base::kNatUnknown;
  addresses_.GetNatType(target.id, &clientNatType, &deviceNatType);
  if (!holePunchNeeded(clientNatType, deviceNatType)) {
    base::deviceLog(base::kLogDetail, "Don't need HolePunch.....!");
    return;
  }
  const auto server = addresses_.GetYoraAddr(target.id, stopAttempts_);
  if (!server) return ReportHolePunchFailure(STATUS_CLOUD_ADDR_FAILED);
  protocols_[Protocol::kHole]->setYoraServer(*server);
  switch (TryConnectionMethod(Protocol::kHole, "", 0, target)) {
    case cloud::kNoServerAnswer:
      return ReportHolePunchFailure(STATUS_HOLE_TIMEOUT);
    case cloud::kNoPunch:
      return ReportHolePunchFailure(STATUS_HOLE_NO_PUNCH);
    case cloud::kDeviceOffline:
      return ReportHolePunchFailure(STATUS_DEVICE_OFFLINE);
    case cloud::kDeviceNotReady:
      return ReportHolePunchFailure(STATUS_HOLE_NOT_READY);
  }
}

void KemuClient::ReportHolePunchFailure(_enStatusEventCode reason) {
  if (stopAttempts_) return;  // the attempt was stopped, so it hasn't really failed
  isDeviceOffline_ = reason == STATUS_DEVICE_OFFLINE;
  {
    const std::lock_guard lock(mutex_);
    holeFailure_ = reason;
  }
  sink_.OnHolePunchFailed(reason);
}

void KemuClient::YoraTurnConnector(const Target& target) {
  if (!target.id.empty() && ConnectByWebSocket(target) != 0) ConnectByRelay(target);
}

int KemuClient::ConnectByWebSocket(const Target& target) {
  std::string host;
  uint16_t port = 0;
  {
    const std::lock_guard lock(mutex_);
    host = relayHost_;
    port = relayPort_;
  }
  if (!host.empty() && port != 0)
    return TryConnectionMethod(Protocol::kSoupOverWebSocket, host, port, target);
  const auto proxy = addresses_.GetTcptProxy(target.id, stopAttempts_);
  if (proxy) {
    return TryConnectionMethod(Protocol::kSoupOverWebSocket, *proxy,
                               base::settings().relayProxyPort, target);
  }
  base::deviceLog(base::kLogResult,
                  "Resovle WebsocketTurnServer Err! No relay is set, or its name is unknown");
  return -1;
}

int KemuClient::ConnectByRelay(const Target& target) {
  if (isDeviceOffline_) return -1;
  const auto server = addresses_.GetYoraAddr(target.id, stopAttempts_);
  if (!server) return -1;
  protocols_[Protocol::kTurn]->setYoraServer(*server);
  return TryConnectionMethod(Protocol::kTurn, target.host, target.port, target);
}

int KemuClient::TryConnectionMethod(Method method, const std::string& ip, uint16_t port,
                                    const Target& target) {
  if (stopAttempts_) return -1;
  Protocol& protocol = *protocols_[method];
  base::deviceLog(base::kLogDetail, "[MILESTONE][%s] client[%p] start %s Connect, svrInfo[%s:%u]",
                  target.nameForLog().c_str(), static_cast<void*>(this), protocol.ProtoName(),
                  ip.c_str(), port);
  const int result = protocol.ConnectToServer(ip, port, target.id);
  if (result != 0) return result;
  const std::lock_guard lock(mutex_);
  // If the device has already disconnected, the result is kFailed and must not change.
  if (results_[method] == Result::kPending) results_[method] = Result::kConnected;
  changed_.notify_all();
  return 0;
}

int KemuClient::TryConnectionMethod(Method method, const sockaddr_in& address,
                                    const Target& target) {
  return TryConnectionMethod(method, base::FormatIpAddress(address), ntohs(address.sin_port),
                             target);
}

// Marks the given methods as failed, except those that have connected. Called when no more attempts
// are made with these methods.
void KemuClient::MarkPendingMethodsAsFailed(const std::vector<Method>& methods) {
  const std::lock_guard lock(mutex_);
  for (const Method method : methods) {
    if (results_[method] == Result::kPending) results_[method] = Result::kFailed;
  }
  changed_.notify_all();
}

std::shared_ptr<Protocol> KemuClient::GetConnectedProtocol() {
  const std::lock_guard lock(mutex_);
  return connectedProtocol_;
}

void KemuClient::SetTcptServer(const std::string& host, uint16_t port) {
  base::deviceLog(base::kLogDetail, "SetTcptServer [%s/%u]", host.c_str(), port);
  const std::lock_guard lock(mutex_);
  relayHost_ = host;
  relayPort_ = port;
}

void KemuClient::OnClose(Protocol* protocol) {
  {
    const std::lock_guard lock(mutex_);
    const auto matches = [&](const auto& one) { return one.get() == protocol; };
    const auto found = std::ranges::find_if(protocols_, matches);
    if (found != protocols_.end()) results_[found - protocols_.begin()] = Result::kFailed;
    changed_.notify_all();
    if (!matches(connectedProtocol_)) return;
    connectedProtocol_ = nullptr;
  }
  base::deviceLog(base::kLogResult, "%p closed by peer", static_cast<void*>(this));
  sink_.OnClose(protocol);
}

void KemuClient::OnStream(const DeviceFrame& frame) {
  constexpr int kMaxLoggedFrames = 10;
  if (frame.type != kSound && loggedFrames_ < kMaxLoggedFrames &&
      loggedFrames_++ < kMaxLoggedFrames) {
    LogVideoFrame(frame);
  }
  report_.CountReceivedBytes(frame.data.size());
  ExchangeBandwidth("AvgRecvBW");
  sink_.OnStream(frame);
}

void KemuClient::LogVideoFrame(const DeviceFrame& frame) {
  std::unique_lock lock(mutex_);
  const std::string name = deviceName_;
  const auto since = std::chrono::duration_cast<base::milliseconds>(Clock::now() - connectedAt_);
  lock.unlock();
  base::deviceLog(base::kLogDetail,
                  "[MILESTONE][%s] client[%p] Recvd Frames type:%u size:%zu time_ela:%ld",
                  name.c_str(), static_cast<void*>(this), frame.type, frame.data.size(),
                  static_cast<long>(since.count()));
}

void KemuClient::OnVconRecv(int vcon, std::span<const uint8_t> data) {
  sink_.OnVconRecv(vcon, data);
  ExchangeBandwidth("AvgRecvBW(v)");
}

// Called whenever data has arrived. At most once a second, sends the measured data rates to the
// device and writes the receive rate to the log.
void KemuClient::ExchangeBandwidth(const char* logLabel) {
  const uint32_t now = base::clock_ms();
  uint32_t last = lastBandwidthExchange_;
  if (now - last <= 1000 || !lastBandwidthExchange_.compare_exchange_strong(last, now)) return;
  const auto protocol = GetConnectedProtocol();
  if (!protocol) return;
  protocol->ExchangeBandwidth();
  base::deviceLog(base::kLogDetail, "%s: %.1f KB/s", logLabel, report_.GetReceiveRateInKBps());
}

void KemuClient::OnStreamReqOpen(int channel, int stream, const char* description) {
  sink_.OnStreamReqOpen(channel, stream, description);
}
void KemuClient::OnRecvAlarmMsgImg(const P2PAlarmMsgData& message) {
  report_.CountReceivedBytes(message.cur_length);
  sink_.OnRecvAlarmMsgImg(message);
}
void KemuClient::OnFetchRecLists(std::string_view list, int total) {
  sink_.OnFetchRecLists(list, total);
}
void KemuClient::OnReplayData(const DeviceFrame& frame) {
  sink_.OnReplayData(frame);
}
void KemuClient::OnMotionDetectionSignal(bool motion) {
  sink_.OnMotionDetectionSignal(motion);
}
void KemuClient::OnConnectRefuse() {
  sink_.OnConnectRefuse();
}

}  // namespace device_link
