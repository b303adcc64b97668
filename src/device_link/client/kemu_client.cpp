#include "device_link/client/kemu_client.h"

#include <arpa/inet.h>
#include <strings.h>

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/log.h"
#include "base/socket.h"

namespace device_link {
namespace {

using base::Clock;

// How long a relay waits for a better link.
constexpr std::chrono::seconds kRelayDelay{3};

// Ids of this length belong to the UIDL kit, which reaches the device by itself.
constexpr size_t kUidlIdLength = 20;

}  // namespace

std::unique_ptr<IClient> CreateClient(ProtocolSink& sink) {
  static RetrieveAddrInfo addresses;
  static YoraStatistics statistics(addresses);
  return std::make_unique<KemuClient>(sink, Protocol::CreateProtocolIns, addresses, statistics);
}

int KemuClient::Connect(const std::string& host, const std::string& devid, uint16_t port) {
  {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return !connecting_; });
    if (closed_) return -1;
    if (current_) return 0;
    connecting_ = true;
  }
  report_.Connecting(devid);
  const Target target{host, devid, port};
  const std::shared_ptr<Protocol> winner = StartRace(target) ? WaitForWinner() : nullptr;
  base::deviceLog(base::kLogResult, "[MILESTONE][%s/%s:%u] client[%p]  [%s] Connect %s",
                  devid.c_str(), host.c_str(), port, static_cast<void*>(this),
                  winner ? winner->ProtoName() : "-", winner ? "success" : "failed");

  const std::lock_guard lock(mutex_);
  connecting_ = false;
  changed_.notify_all();
  if (winner) {
    report_.Connected(winner->ProtoName());
    return 0;
  }
  report_.Failed(holeFailure_ == STATUS_DEVICE_OFFLINE);
  return holeFailure_ != 0 ? -holeFailure_ : -1;
}

bool KemuClient::StartRace(const Target& target) {
  EndRace();  // of an earlier connect
  decltype(protocols_) protocols;
  for (int type = 0; type < Protocol::kTypes; ++type) {
    protocols[type] = newProtocol_(static_cast<Method>(type), *this);
  }
  const bool isUidl = target.id.size() == kUidlIdLength;
  {
    const std::lock_guard lock(mutex_);
    if (closed_) return false;
    raceIsOver_ = false;
    protocols_.swap(protocols);
    results_.fill(isUidl ? Result::kFailed : Result::kPending);
    results_[Protocol::kSoupOverTcp] = Result::kPending;
    holeFailure_ = 0;
  }
  connectors_.emplace_back(&KemuClient::LocalConnector, this, target);
  if (!isUidl) {
    connectors_.emplace_back(&KemuClient::YoraHoleConnector, this, target);
    connectors_.emplace_back(&KemuClient::YoraTurnConnector, this, target);
  }
  return true;
}

// Makes the best method the current one; null when all have failed.
std::shared_ptr<Protocol> KemuClient::WaitForWinner() {
  const auto relaysFrom = Clock::now() + kRelayDelay;
  std::shared_ptr<Protocol> winner;
  std::unique_lock lock(mutex_);
  while (!closed_ && std::ranges::count(results_, Result::kFailed) < Protocol::kTypes) {
    const bool isLate = Clock::now() >= relaysFrom;
    if (const auto method = Winner(isLate || results_[Protocol::kHole] == Result::kFailed)) {
      winner = current_ = protocols_[*method];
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

// Closes what the last race left and waits for its threads.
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

void KemuClient::Close() {
  {
    std::unique_lock lock(mutex_);
    if (std::exchange(closed_, true)) return;
    raceIsOver_ = true;
    current_ = nullptr;
    changed_.notify_all();
    changed_.wait(lock, [&] { return !connecting_; });
  }
  report_.Closed();
  EndRace();
}

void KemuClient::LocalConnector(const Target& target) {
  ConnectLocally(target);
  GiveUp({Protocol::kBubble, Protocol::kSoupOverTcp});
}

int KemuClient::ConnectLocally(const Target& target) {
  if (target.id.size() == kUidlIdLength) return Try(Protocol::kSoupOverTcp, "", 0, target);
  if (!target.host.empty() && target.port != 0) {
    if (const auto address = base::ResolveIpv4(target.host, target.port)) {
      if (Try(Protocol::kBubble, *address, target) == 0) return 0;
      if (Try(Protocol::kSoupOverTcp, *address, target) == 0) return 0;
    }
  }
  if (target.id.empty()) return -1;
  if (const auto address = addresses_.GetLocalTcpAddr(target.id, raceIsOver_)) {
    return Try(Protocol::kSoupOverTcp, *address, target);
  }
  if (const auto address = addresses_.GetBubbleAddr(target.id, raceIsOver_)) {
    return Try(Protocol::kBubble, *address, target);
  }
  return -1;
}

void KemuClient::YoraHoleConnector(const Target& target) {
  int failure = STATUS_CLOUD_ADDR_FAILED;
  const auto server =
      target.id.empty() ? std::nullopt : addresses_.GetYoraAddr(target.id, raceIsOver_);
  if (server) {
    protocols_[Protocol::kHole]->setYoraServer(*server);
    switch (Try(Protocol::kHole, "", 0, target)) {
      case -2:
        failure = STATUS_HOLE_TIMEOUT;
        break;
      case -3:
        failure = STATUS_HOLE_NO_PUNCH;
        break;
      case -4:
        failure = STATUS_DEVICE_OFFLINE;
        break;
      case -6:
        failure = STATUS_HOLE_NOT_READY;
        break;
      default:
        failure = 0;
    }
  }
  {
    const std::lock_guard lock(mutex_);
    holeFailure_ = failure;
  }
  GiveUp({Protocol::kHole});
}

void KemuClient::YoraTurnConnector(const Target& target) {
  if (!target.id.empty() && ConnectByWebSocket(target) != 0) ConnectByRelay(target);
  GiveUp({Protocol::kTurn, Protocol::kSoupOverWebSocket});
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
  if (proxy) return Try(Protocol::kSoupOverWebSocket, *proxy, target);
  base::deviceLog(base::kLogResult,
                  "Resovle WebsocketTurnServer Err! No relay is set, or its name is unknown");
  return -1;
}

int KemuClient::ConnectByRelay(const Target& target) {
  {
    const std::lock_guard lock(mutex_);
    if (holeFailure_ == STATUS_DEVICE_OFFLINE) return -1;
  }
  const auto server = addresses_.GetYoraAddr(target.id, raceIsOver_);
  if (!server) return -1;
  protocols_[Protocol::kTurn]->setYoraServer(*server);
  return Try(Protocol::kTurn, target.host, target.port, target);
}

int KemuClient::Try(Method method, const std::string& ip, uint16_t port, const Target& target) {
  if (raceIsOver_) return -1;
  Protocol& protocol = *protocols_[method];
  base::deviceLog(base::kLogDetail, "[MILESTONE][%s] client[%p] start %s Connect, svrInfo[%s:%u]",
                  target.id.c_str(), static_cast<void*>(this), protocol.ProtoName(), ip.c_str(),
                  port);
  const int result = protocol.ConnectToServer(ip, port, target.id);
  if (result != 0) return result;
  const std::lock_guard lock(mutex_);
  // It has failed already when the device left at once.
  if (results_[method] == Result::kPending) results_[method] = Result::kConnected;
  changed_.notify_all();
  return 0;
}

int KemuClient::Try(Method method, const sockaddr_in& address, const Target& target) {
  return Try(method, base::AddressText(address), ntohs(address.sin_port), target);
}

// No attempt at these methods is left.
void KemuClient::GiveUp(std::initializer_list<Method> methods) {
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

const char* KemuClient::ConnectStepStr(const std::string& proto) {
  const std::lock_guard lock(mutex_);
  for (const auto& [name, method] : {std::pair{"BUBBLE", Protocol::kBubble},
                                     {"HOLE", Protocol::kHole},
                                     {"TURN", Protocol::kTurn}}) {
    if (strcasecmp(name, proto.c_str()) == 0 && protocols_[method]) {
      return protocols_[method]->ConnectStepStr();
    }
  }
  return nullptr;
}

void KemuClient::SetTcptServer(const std::string& host, uint16_t port) {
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
  report_.AddReceived(frame.data.size());
  ExchangeBandwidth();
  sink_.OnStream(frame);
}

void KemuClient::OnVconRecv(int vcon, std::span<const uint8_t> data) {
  sink_.OnVconRecv(vcon, data);
  ExchangeBandwidth();
}

// Once a second while something comes.
void KemuClient::ExchangeBandwidth() {
  const uint32_t now = base::clock_ms();
  uint32_t last = lastExchange_;
  if (now - last <= 1000 || !lastExchange_.compare_exchange_strong(last, now)) return;
  if (const auto protocol = Current()) protocol->ExchangeBandwidth();
}

void KemuClient::OnStreamReqOpen(int channel, int stream, const char* description) {
  sink_.OnStreamReqOpen(channel, stream, description);
}
void KemuClient::OnRecvAlarmMsgImg(const P2PAlarmMsgData& message) {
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
