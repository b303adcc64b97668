#include "device_link/client/kemu_client.h"

#include <arpa/inet.h>
#include <strings.h>

#include <algorithm>
#include <chrono>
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

// How long an established relay connection has to wait, in case a direct connection succeeds.
constexpr std::chrono::seconds kRelayDelay{3};

// The length of a UID. The uidl library finds devices with such ids by itself.
constexpr size_t kUidlIdLength = 20;

}  // namespace

// Creates a client. The objects that all clients share are never destroyed, because threads of
// clients may run until the process ends.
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
    changed_.wait(lock, [&] { return !connecting_ || closed_; });
    if (closed_) return -1;
    if (current_) return 0;
    connecting_ = true;
    name_ = target.name();
  }
  report_.Connecting(devid);
  const std::shared_ptr<Protocol> winner = StartRace(target) ? WaitForWinner() : nullptr;
  base::deviceLog(base::kLogResult, "[MILESTONE][%s] client[%p]  [%s] Connect %s",
                  target.name().c_str(), static_cast<void*>(this),
                  winner ? winner->ProtoName() : "-", winner ? "success" : "failed");

  const std::lock_guard lock(mutex_);
  connecting_ = false;
  changed_.notify_all();
  if (winner) {
    report_.Connected(winner->ProtoName());
    return 0;
  }
  report_.Failed(isOffline_);
  return holeFailure_ != 0 ? -holeFailure_ : -1;
}

bool KemuClient::StartRace(const Target& target) {
  EndRace();  // closes the protocols of the previous Connect
  decltype(protocols_) protocols;
  for (int type = 0; type < Protocol::kTypes; ++type) {
    protocols[type] = newProtocol_(static_cast<Method>(type), *this);
  }
  const bool isUidl = target.id.size() == kUidlIdLength;
  {
    const std::lock_guard lock(mutex_);
    if (closed_) return false;
    raceIsOver_ = false;
    isOffline_ = false;
    pictures_ = 0;
    protocols_.swap(protocols);
    results_.fill(isUidl ? Result::kFailed : Result::kPending);
    results_[Protocol::kSoupOverTcp] = Result::kPending;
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

// Starts a thread that runs a connector, which tries the given methods. If the system can't start
// another thread, marks the methods as failed.
void KemuClient::StartConnector(const char* name, void (KemuClient::*connector)(const Target&),
                                const Target& target, std::initializer_list<Method> methods) {
  std::thread thread;
  const auto run = [=, this, methods = std::vector(methods)] {
    (this->*connector)(target);
    GiveUp(methods);
  };
  if (base::StartThread(thread, name, run)) {
    connectors_.push_back(std::move(thread));
  } else {
    GiveUp(methods);
  }
}

// Waits until a connection can be used, and returns its protocol. Returns null if all methods have
// failed or the client is closed.
std::shared_ptr<Protocol> KemuClient::WaitForWinner() {
  const auto relaysFrom = Clock::now() + kRelayDelay;
  std::shared_ptr<Protocol> winner;
  std::unique_lock lock(mutex_);
  while (!closed_ && std::ranges::count(results_, Result::kFailed) < Protocol::kTypes) {
    const bool isLate = Clock::now() >= relaysFrom;
    if (const auto method = Winner(isLate || results_[Protocol::kHole] == Result::kFailed)) {
      winner = current_ = protocols_[*method];
      connectedAt_ = Clock::now();
      break;
    }
    if (isLate) {
      changed_.wait(lock);
    } else {
      changed_.wait_until(lock, relaysFrom);
    }
  }
  raceIsOver_ = true;
  return winner;
}

std::optional<KemuClient::Method> KemuClient::Winner(bool relaysMayWin) const {
  for (const Method direct : {Protocol::kBubble, Protocol::kHole, Protocol::kSoupOverTcp}) {
    if (results_[direct] == Result::kConnected) return direct;
  }
  for (const Method relay : {Protocol::kTurn, Protocol::kSoupOverWebSocket}) {
    if (relaysMayWin && results_[relay] == Result::kConnected) return relay;
  }
  return std::nullopt;
}

// Closes all protocols of the previous Connect and waits until its connector threads have ended.
void KemuClient::EndRace() {
  decltype(protocols_) protocols;
  {
    const std::lock_guard lock(mutex_);
    protocols = protocols_;
  }
  for (const auto& protocol : protocols) {
    if (protocol) protocol->Close();
  }
  for (std::thread& connector : connectors_) connector.join();
  connectors_.clear();
}

void KemuClient::Stop() {
  const std::lock_guard lock(mutex_);
  closed_ = true;
  raceIsOver_ = true;
  current_ = nullptr;
  changed_.notify_all();
}

void KemuClient::Close() {
  Stop();
  {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return !connecting_; });
  }
  report_.Closed();
  const std::lock_guard ending(ending_);
  EndRace();
}

void KemuClient::LocalConnector(const Target& target) {
  if (target.id.size() == kUidlIdLength) {
    Try(Protocol::kSoupOverTcp, "", 0, target);
    return;
  }
  if (!target.host.empty() && target.port != 0) {
    if (const auto address = base::ResolveIpv4(target.host, target.port, &raceIsOver_)) {
      if (Try(Protocol::kBubble, *address, target) == 0) return;
      if (Try(Protocol::kSoupOverTcp, *address, target) == 0) return;
    } else if (!raceIsOver_) {
      base::deviceLog(base::kLogResult, "[MILESTONE][%s] client[%p] Resolve error [%s:%u]",
                      target.name().c_str(), static_cast<void*>(this), target.host.c_str(),
                      target.port);
    }
  }
  if (target.id.empty()) return;
  if (const auto soup = addresses_.GetLocalTcpAddr(target.id, raceIsOver_)) {
    Try(Protocol::kSoupOverTcp, *soup, target);
  } else if (const auto bubble = addresses_.GetBubbleAddr(target.id, raceIsOver_, isOffline_)) {
    Try(Protocol::kBubble, *bubble, target);
  }
}

// Returns false if hole punching can't succeed. A symmetric router uses a different port for each
// peer. Its packets are dropped if the peer's router accepts only packets from known ports, as
// port-restricted and symmetric routers do.
bool KemuClient::holePunchNeeded(int ours, int theirs) {
  return !(ours == base::kNatSymmetric && theirs >= base::kNatPortRestricted) &&
         !(theirs == base::kNatSymmetric && ours >= base::kNatPortRestricted);
}

void KemuClient::YoraHoleConnector(const Target& target) {
  if (target.id.empty()) return HoleFailed(STATUS_CLOUD_ADDR_FAILED);
  int ours = base::kNatUnknown;
  int theirs = base::kNatUnknown;
  addresses_.GetNatType(target.id, &ours, &theirs);
  if (!holePunchNeeded(ours, theirs)) {
    base::deviceLog(base::kLogDetail, "Don't need HolePunch.....!");
    return;
  }
  const auto server = addresses_.GetYoraAddr(target.id, raceIsOver_);
  if (!server) return HoleFailed(STATUS_CLOUD_ADDR_FAILED);
  protocols_[Protocol::kHole]->setYoraServer(*server);
  switch (Try(Protocol::kHole, "", 0, target)) {
    case cloud::kNoServerAnswer:
      return HoleFailed(STATUS_HOLE_TIMEOUT);
    case cloud::kNoPunch:
      return HoleFailed(STATUS_HOLE_NO_PUNCH);
    case cloud::kDeviceOffline:
      return HoleFailed(STATUS_DEVICE_OFFLINE);
    case cloud::kDeviceNotReady:
      return HoleFailed(STATUS_HOLE_NOT_READY);
  }
}

void KemuClient::HoleFailed(_enStatusEventCode why) {
  if (raceIsOver_) return;  // connecting was stopped, so this isn't a real failure
  isOffline_ = why == STATUS_DEVICE_OFFLINE;
  {
    const std::lock_guard lock(mutex_);
    holeFailure_ = why;
  }
  sink_.OnHoleFailed(why);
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
  if (!host.empty() && port != 0) return Try(Protocol::kSoupOverWebSocket, host, port, target);
  const auto proxy = addresses_.GetTcptProxy(target.id, raceIsOver_);
  if (proxy) {
    return Try(Protocol::kSoupOverWebSocket, *proxy, base::settings().relayProxyPort, target);
  }
  base::deviceLog(base::kLogResult,
                  "Resovle WebsocketTurnServer Err! No relay is set, or its name is unknown");
  return -1;
}

int KemuClient::ConnectByRelay(const Target& target) {
  if (isOffline_) return -1;
  const auto server = addresses_.GetYoraAddr(target.id, raceIsOver_);
  if (!server) return -1;
  protocols_[Protocol::kTurn]->setYoraServer(*server);
  return Try(Protocol::kTurn, target.host, target.port, target);
}

int KemuClient::Try(Method method, const std::string& ip, uint16_t port, const Target& target) {
  if (raceIsOver_) return -1;
  Protocol& protocol = *protocols_[method];
  base::deviceLog(base::kLogDetail, "[MILESTONE][%s] client[%p] start %s Connect, svrInfo[%s:%u]",
                  target.name().c_str(), static_cast<void*>(this), protocol.ProtoName(), ip.c_str(),
                  port);
  const int result = protocol.ConnectToServer(ip, port, target.id);
  if (result != 0) return result;
  const std::lock_guard lock(mutex_);
  // If the device has already disconnected, the result is kFailed and must not change.
  if (results_[method] == Result::kPending) results_[method] = Result::kConnected;
  changed_.notify_all();
  return 0;
}

int KemuClient::Try(Method method, const sockaddr_in& address, const Target& target) {
  return Try(method, base::AddressText(address), ntohs(address.sin_port), target);
}

// Marks the given methods as failed if they aren't connected. Called after the last attempt.
void KemuClient::GiveUp(const std::vector<Method>& methods) {
  const std::lock_guard lock(mutex_);
  for (const Method method : methods) {
    if (results_[method] == Result::kPending) results_[method] = Result::kFailed;
  }
  changed_.notify_all();
}

std::shared_ptr<Protocol> KemuClient::Current() {
  const std::lock_guard lock(mutex_);
  return current_;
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
    const auto isIt = [&](const auto& one) { return one.get() == protocol; };
    const auto found = std::ranges::find_if(protocols_, isIt);
    if (found != protocols_.end()) results_[found - protocols_.begin()] = Result::kFailed;
    changed_.notify_all();
    if (!isIt(current_)) return;
    current_ = nullptr;
  }
  base::deviceLog(base::kLogResult, "%p closed by peer", static_cast<void*>(this));
  sink_.OnClose(protocol);
}

void KemuClient::OnStream(const DeviceFrame& frame) {
  constexpr int kAnnounced = 10;
  if (frame.type != kSound && pictures_ < kAnnounced && pictures_++ < kAnnounced) {
    LogPicture(frame);
  }
  report_.AddReceived(frame.data.size());
  ExchangeBandwidth("AvgRecvBW");
  sink_.OnStream(frame);
}

void KemuClient::LogPicture(const DeviceFrame& frame) {
  std::unique_lock lock(mutex_);
  const std::string name = name_;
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

// Called when data has arrived. Once a second at most, reports the receive rate to the device and
// writes it to the log.
void KemuClient::ExchangeBandwidth(const char* what) {
  const uint32_t now = base::clock_ms();
  uint32_t last = lastExchange_;
  if (now - last <= 1000 || !lastExchange_.compare_exchange_strong(last, now)) return;
  const auto protocol = Current();
  if (!protocol) return;
  protocol->ExchangeBandwidth();
  base::deviceLog(base::kLogDetail, "%s: %.1f KB/s", what, report_.ReceiveRate());
}

void KemuClient::OnStreamReqOpen(int channel, int stream, const char* description) {
  sink_.OnStreamReqOpen(channel, stream, description);
}
void KemuClient::OnRecvAlarmMsgImg(const P2PAlarmMsgData& message) {
  report_.AddReceived(message.cur_length);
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
