#include "p2p_link/link/client_link.h"

#include <algorithm>
#include <utility>

#include "base/bytes.h"
#include "base/text_format.h"
#include "base/thread.h"
#include "p2p_link/cloud_log/connect_record.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

using base::Clock;
using base::kLogResult;
using namespace std::chrono_literals;

constexpr auto kOpenTimeout = 3s;
constexpr auto kCloseTimeout = 1s;
constexpr auto kLossReportTimeout = 10s;

uint32_t ClockSeconds() {
  return base::clock_ms() / 1000;
}

void LogConnectReport(const std::string& uid, const ConnectReport& report) {
  const std::string link = base::Format("sid:%d uid:%s", report.session, uid.c_str());
  const auto ms = [](base::milliseconds time) { return static_cast<int>(time.count()); };
  linkLog(kLogResult, "%s ecode:%d ip:%d hole:%d turn:%d type:%s", link.c_str(), report.result,
          report.direct.result, report.holePunching.result, report.relay.result,
          LinkTypeName(report.type));
  linkLog(kLogResult,
          "%s total:%d total_ip:%d total_hole:%d total_turn:%d resolve:%d connect_p2p:%d "
          "open_link:%d",
          link.c_str(), ms(report.total), ms(report.direct.duration),
          ms(report.holePunching.duration), ms(report.relay.duration), ms(report.queryGateway),
          ms(report.connectServer), ms(report.openLink));
  linkLog(kLogResult, "%s search_ip:%d connect_ip:%d", link.c_str(), ms(report.lanSearch),
          ms(report.connectDevice));
  linkLog(kLogResult, "%s request_turn:%d connect_turn:%d login_turn:%d", link.c_str(),
          ms(report.requestRelay), ms(report.connectRelay), ms(report.logIntoRelay));
}

}  // namespace

std::unique_ptr<Link> CreateClientLink(LinkSink& sink, std::shared_ptr<LinkLibrary> library) {
  if (!library) library = std::make_shared<LinkLibrary>();
  return std::make_unique<ClientLink>(sink, std::move(library));
}

// --- Connecting

bool ClientLink::TryBeginConnect() {
  std::unique_lock lock(mutex_);
  if (stop_ || isConnecting_) return false;
  if (thread_.joinable()) {
    if (!isConnectionLost_ || std::this_thread::get_id() == threadId_) return false;
    // The link's previous thread may still be telling the sink that the connection was lost. Wait
    // only for a limited time, because two such callbacks could be waiting for each other.
    stateChanged_.wait_for(lock, kLossReportTimeout,
                           [this] { return isLossReported_ || !isConnectionLost_ || stop_; });
    if (!isLossReported_ || stop_ || isConnecting_) return false;
  }
  isConnecting_ = true;
  isConnectionLost_ = isLossReported_ = false;
  stateChanged_.notify_all();
  std::thread previousThread = std::move(thread_);
  lock.unlock();
  if (previousThread.joinable()) previousThread.join();
  earlyPackets_.clear();
  keepAlive_.reset();
  isClosedByPeer_ = false;
  channel_.SetReceivingPaused(false);
  return true;
}

int ClientLink::Connect(const std::string& uid, const std::string& host, uint16_t port,
                        base::milliseconds relayLoginTimeout) {
  if (!TryBeginConnect()) return kFailed;
  const auto start = Clock::now();
  const LinkOptions options = library_->options();
  ConnectReport report = ConnectLink({uid, host, port, relayLoginTimeout}, options);
  report.total = TimeSince(start);
  // If Close() has cancelled the attempt, the result code wrongly blames the device or a server.
  if (stop_ && report.result != kOk) report.result = kFailed;
  LogConnectReport(uid, report);
  if (!uid.empty())
    library_->cloudLog().QueueRecord(MakeConnectRecord(uid, report, options.clientInfo));
  if (report.result == kOk && options.usesKeepAlive) {
    keepAlive_.emplace(uid, 0, Clock::now(),
                       [this](const Packet& packet) { return channel_.Send(packet); });
  }

  const std::lock_guard lock(mutex_);
  report_ = report;
  if (report.result == kOk) {
    traffic_.RestartByteCounters(Clock::now());
    const bool isServed = base::StartThread(thread_, "link", [this] { RunPacketLoop(); });
    threadId_ = thread_.get_id();
    // If the application has called Close in the meantime, the link isn't open. The thread that was
    // just started then only sends the close message to the device.
    isOpen_ = isServed && !stop_;
  }
  isConnecting_ = false;
  stateChanged_.notify_all();
  const bool hasNoCode = report.result == kLinkNotOpened || (report.result == kOk && !isOpen_);
  return hasNoCode ? kFailed : report.result;
}

ConnectReport ClientLink::ConnectLink(const Destination& destination, const LinkOptions& options) {
  ConnectReport report;
  const RouteResult route =
      ConnectByBestRoute(channel_, destination, options, library_->lanSearch(), report);
  report.result = route.result;
  report.type = route.type;
  report.session = channel_.sessionId();
  if (route.result != kOk) {
    channel_.Disconnect();
  } else if (OpenLink(report)) {
    channel_.CloseOtherConnections();
  } else {
    report.result = kLinkNotOpened;
    SendCloseMessage();  // the device may have opened the link although no answer has arrived
  }
  return report;
}

bool ClientLink::OpenLink(ConnectReport& report) {
  const auto start = Clock::now();
  std::string request;
  base::AppendLittleEndian32(request, channel_.sessionId());
  base::AppendLittleEndian32(request, static_cast<uint32_t>(report.type));
  channel_.Send({.command = Command::kOpen, .payload = base::AsBytes(request)});
  bool isOpen = false;
  channel_.WaitForAnswer(kOpenTimeout, [&](const Packet& packet, const sockaddr_in& from) {
    if (isOpen) earlyPackets_.push_back({packet, {packet.payload.begin(), packet.payload.end()}});
    isOpen |= packet.command == Command::kOpened && !packet.isConnectionless;
    report.device = from;
    return isOpen;
  });
  report.isTcp = channel_.isTcp();
  report.openLink = TimeSince(start);
  return isOpen;
}

std::string ClientLink::linkTypeName() const {
  const std::lock_guard lock(mutex_);
  return isOpen_ ? LinkTypeName(report_.type) : "";
}

ConnectReport ClientLink::report() const {
  const std::lock_guard lock(mutex_);
  return report_;
}

// --- The open link

bool ClientLink::Send(std::span<const uint8_t> message, bool hasPriority) {
  bool isOwnThread = false;
  {
    const std::lock_guard lock(mutex_);
    if (!isOpen_) return false;
    isOwnThread = std::this_thread::get_id() == threadId_;
  }
  traffic_.CountSentBytes(message.size());
  const Packet packet{.command = hasPriority ? Command::kUrgentData : Command::kData,
                      .value = ClockSeconds(),
                      .payload = message};
  // The link's own thread empties the send queue, so it must not wait until the queue has space.
  return channel_.Send(packet, !hasPriority && !isOwnThread);
}

SendResult ClientLink::TrySend(std::span<uint8_t> message, bool hasPriority) {
  {
    const std::lock_guard lock(mutex_);
    if (!isOpen_) return SendResult::kNotConnected;
  }
  const Packet packet{.command = hasPriority ? Command::kUrgentData : Command::kData,
                      .value = ClockSeconds()};
  const SendResult result = channel_.TrySend(packet, message);
  if (result == SendResult::kSent) traffic_.CountSentBytes(message.size());
  return result;
}

void ClientLink::BeginClose() {
  stop_ = true;
  channel_.WakeThread();
  // Lock the mutex, so that no thread misses the notification between checking stop_ and starting
  // to wait.
  const std::lock_guard lock(mutex_);
  stateChanged_.notify_all();
}

void ClientLink::Close() {
  BeginClose();
  std::unique_lock lock(mutex_);
  stateChanged_.wait(lock, [this] { return !isConnecting_; });
  isOpen_ = false;
  std::thread thread = std::move(thread_);
  lock.unlock();
  if (thread.joinable()) thread.join();
}

void ClientLink::RunPacketLoop() {
  auto now = Clock::now();
  auto nextReport = now + library_->options().statisticsInterval;
  while (!stop_ && !isClosedByPeer_ && channel_.isConnected() &&
         !(keepAlive_ && keepAlive_->isPeerLost())) {
    const bool hasRoom = sink_.CanAcceptData();
    channel_.SetReceivingPaused(!hasRoom);
    if (hasRoom) HandleEarlyPackets();
    if (!hasRoom && keepAlive_) keepAlive_->ResetUnansweredPings();
    const auto nextPing = keepAlive_ ? keepAlive_->SendDueMessages(now) : Clock::time_point::max();
    channel_.ReceivePackets(std::min(nextPing, nextReport),
                            [this](const Packet& packet, auto&) { OnPacket(packet); });
    now = Clock::now();
    if (now < nextReport) continue;
    sink_.OnBandwidthStatistics(traffic_.FinishStatisticsInterval(now));
    nextReport = now + library_->options().statisticsInterval;
  }
  if (stop_) return SendCloseMessage();
  HandleEarlyPackets();
  if (keepAlive_ && keepAlive_->isPeerLost()) keepAlive_->LogPeerLoss();
  channel_.Disconnect(isClosedByPeer_ ? Connection::kClosedByPeer : Connection::kClosed);
  {
    const std::lock_guard lock(mutex_);
    isOpen_ = false;
    isConnectionLost_ = true;
  }
  sink_.OnClose(isClosedByPeer_ ? kClosedByPeer : kClosed);
  const std::lock_guard lock(mutex_);
  isLossReported_ = true;
  stateChanged_.notify_all();
}

void ClientLink::HandleEarlyPackets() {
  for (EarlyPacket& early : std::exchange(earlyPackets_, {})) {
    early.packet.payload = early.payload;
    OnPacket(early.packet);
  }
}

void ClientLink::OnPacket(const Packet& packet) {
  if (stop_ || packet.isConnectionless) return;
  if (keepAlive_) keepAlive_->OnPacket(packet);
  switch (packet.command) {
    case Command::kData:
    case Command::kUrgentData:
      traffic_.CountReceivedBytes(packet.payload.size());
      sink_.OnData(packet.payload);
      break;
    case Command::kClose:
      isClosedByPeer_ = true;
      break;
    case Command::kUnreadable:
      sink_.OnError(kInvalidData);
      break;
    default:
      break;
  }
}

// Sends the close message and waits up to one second until the device has received it. Without this
// message, the device might continue to send data.
void ClientLink::SendCloseMessage() {
  channel_.Send({.command = Command::kClose, .value = keepAliveTicket()});
  const auto deadline = Clock::now() + kCloseTimeout;
  while (!channel_.HasSentEverything() && Clock::now() < deadline) {
    channel_.ReceivePackets(deadline, [](auto&&...) {});
  }
  channel_.Disconnect();
}

}  // namespace p2p_link
