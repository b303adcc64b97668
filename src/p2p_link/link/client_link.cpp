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

constexpr auto kOpenLimit = 3s;
constexpr auto kGoodbyeLimit = 1s;
constexpr auto kTellLimit = 10s;

uint32_t ClockSeconds() {
  return base::clock_ms() / 1000;
}

void Log(const std::string& uid, const ConnectReport& report) {
  const std::string link = base::Format("sid:%d uid:%s", report.session, uid.c_str());
  const auto ms = [](base::milliseconds time) { return static_cast<int>(time.count()); };
  linkLog(kLogResult, "%s ecode:%d ip:%d hole:%d turn:%d type:%s", link.c_str(), report.result,
          report.direct.result, report.hole.result, report.relay.result, KindName(report.type));
  linkLog(kLogResult,
          "%s total:%d total_ip:%d total_hole:%d total_turn:%d resolve:%d connect_p2p:%d "
          "open_link:%d",
          link.c_str(), ms(report.total), ms(report.direct.time), ms(report.hole.time),
          ms(report.relay.time), ms(report.askGateway), ms(report.connectServer), ms(report.open));
  linkLog(kLogResult, "%s search_ip:%d connect_ip:%d", link.c_str(), ms(report.search),
          ms(report.connectDevice));
  linkLog(kLogResult, "%s request_turn:%d connect_turn:%d login_turn:%d", link.c_str(),
          ms(report.requestRelay), ms(report.connectRelay), ms(report.logIntoRelay));
}

}  // namespace

std::unique_ptr<Link> CreateLink(LinkSink& sink, std::shared_ptr<LinkLibrary> library) {
  if (!library) library = std::make_shared<LinkLibrary>();
  return std::make_unique<ClientLink>(sink, std::move(library));
}

// --- Connecting

bool ClientLink::BeginConnect() {
  std::unique_lock lock(mutex_);
  if (stop_ || isConnecting_) return false;
  if (thread_.joinable()) {
    if (!isLost_ || std::this_thread::get_id() == threadId_) return false;
    // The previous thread may still be reporting the loss to the sink. The waiting time is limited,
    // because two callbacks that connect each other's links would otherwise wait forever.
    changed_.wait_for(lock, kTellLimit, [this] { return isTold_ || !isLost_ || stop_; });
    if (!isTold_ || stop_ || isConnecting_) return false;
  }
  isConnecting_ = true;
  isLost_ = isTold_ = false;
  changed_.notify_all();
  std::thread before = std::move(thread_);
  lock.unlock();
  if (before.joinable()) before.join();
  early_.clear();
  keepAlive_.reset();
  isClosedByPeer_ = false;
  channel_.HoldMessages(false);
  return true;
}

int ClientLink::Connect(const std::string& uid, const std::string& host, uint16_t port,
                        base::milliseconds relayLoginLimit) {
  if (!BeginConnect()) return kFailed;
  const auto start = Clock::now();
  const LinkOptions options = library_->options();
  ConnectReport report = Reach({uid, host, port, relayLoginLimit}, options);
  report.total = Since(start);
  // If Close() has interrupted a step, the step's result code wrongly blames the device or a
  // server.
  if (stop_ && report.result != kOk) report.result = kFailed;
  Log(uid, report);
  if (!uid.empty()) library_->cloudLog().Upload(MakeConnectRecord(uid, report, options.client));
  if (report.result == kOk && options.keepsAlive) {
    keepAlive_.emplace(uid, 0, Clock::now(),
                       [this](const Packet& packet) { return channel_.Send(packet); });
  }

  const std::lock_guard lock(mutex_);
  report_ = report;
  if (report.result == kOk) {
    traffic_.Start(Clock::now());
    const bool isServed = base::StartThread(thread_, "link", [this] { Run(); });
    threadId_ = thread_.get_id();
    // If the link has been closed meanwhile, the thread only sends the close message.
    isOpen_ = isServed && !stop_;
  }
  isConnecting_ = false;
  changed_.notify_all();
  const bool hasNoCode = report.result == kNotOpened || (report.result == kOk && !isOpen_);
  return hasNoCode ? kFailed : report.result;
}

ConnectReport ClientLink::Reach(const Destination& destination, const LinkOptions& options) {
  ConnectReport report;
  const Route route = FindRoute(channel_, destination, options, library_->lanSearch(), report);
  report.result = route.result;
  report.type = route.type;
  report.session = channel_.session();
  if (route.result != kOk) {
    channel_.Disconnect();
  } else if (Open(report)) {
    channel_.KeepCurrent();
  } else {
    report.result = kNotOpened;
    SayGoodbye();  // in case the device has opened the link
  }
  return report;
}

bool ClientLink::Open(ConnectReport& report) {
  const auto start = Clock::now();
  std::string request;
  base::AppendLittle32(request, channel_.session());
  base::AppendLittle32(request, static_cast<uint32_t>(report.type));
  channel_.Send({.command = Command::kOpen, .payload = base::AsBytes(request)});
  bool isOpen = false;
  channel_.Await(kOpenLimit, [&](const Packet& packet, const sockaddr_in& from) {
    if (isOpen) early_.push_back({packet, {packet.payload.begin(), packet.payload.end()}});
    isOpen |= packet.command == Command::kOpened && !packet.isBare;
    report.device = from;
    return isOpen;
  });
  report.isTcp = channel_.isTcp();
  report.open = Since(start);
  return isOpen;
}

std::string ClientLink::kind() const {
  const std::lock_guard lock(mutex_);
  return isOpen_ ? KindName(report_.type) : "";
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
  traffic_.AddSent(message.size());
  const Packet packet{.command = hasPriority ? Command::kUrgentData : Command::kData,
                      .value = ClockSeconds(),
                      .payload = message};
  // The link's own thread empties the send queue, so that thread must not wait for free space.
  return channel_.Send(packet, !hasPriority && !isOwnThread);
}

SendResult ClientLink::SendInPlace(std::span<uint8_t> message, bool hasPriority) {
  {
    const std::lock_guard lock(mutex_);
    if (!isOpen_) return SendResult::kGone;
  }
  const Packet packet{.command = hasPriority ? Command::kUrgentData : Command::kData,
                      .value = ClockSeconds()};
  const SendResult result = channel_.SendInPlace(packet, message);
  if (result == SendResult::kSent) traffic_.AddSent(message.size());
  return result;
}

void ClientLink::BeginClose() {
  stop_ = true;
  channel_.Wake();
  // Locked so that no thread misses the notification between checking stop_ and waiting.
  const std::lock_guard lock(mutex_);
  changed_.notify_all();
}

void ClientLink::Close() {
  BeginClose();
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return !isConnecting_; });
  isOpen_ = false;
  std::thread thread = std::move(thread_);
  lock.unlock();
  if (thread.joinable()) thread.join();
}

void ClientLink::Run() {
  auto now = Clock::now();
  auto nextReport = now + library_->options().statisticsInterval;
  while (!stop_ && !isClosedByPeer_ && channel_.isConnected() &&
         !(keepAlive_ && keepAlive_->isPeerLost())) {
    const bool hasRoom = sink_.HasRoom();
    channel_.HoldMessages(!hasRoom);
    if (hasRoom) TakeEarlyPackets();
    if (!hasRoom && keepAlive_) keepAlive_->Excuse();
    const auto nextPing = keepAlive_ ? keepAlive_->Update(now) : Clock::time_point::max();
    channel_.Serve(std::min(nextPing, nextReport),
                   [this](const Packet& packet, auto&) { OnPacket(packet); });
    now = Clock::now();
    if (now < nextReport) continue;
    sink_.OnBandwidth(traffic_.Report(now));
    nextReport = now + library_->options().statisticsInterval;
  }
  if (stop_) return SayGoodbye();
  TakeEarlyPackets();
  if (keepAlive_ && keepAlive_->isPeerLost()) keepAlive_->LogLoss();
  channel_.Disconnect(isClosedByPeer_ ? Connection::kClosedByPeer : Connection::kClosed);
  {
    const std::lock_guard lock(mutex_);
    isOpen_ = false;
    isLost_ = true;
  }
  sink_.OnClose(isClosedByPeer_ ? kClosedByPeer : kClosed);
  const std::lock_guard lock(mutex_);
  isTold_ = true;
  changed_.notify_all();
}

void ClientLink::TakeEarlyPackets() {
  for (Early& early : std::exchange(early_, {})) {
    early.packet.payload = early.payload;
    OnPacket(early.packet);
  }
}

void ClientLink::OnPacket(const Packet& packet) {
  if (stop_ || packet.isBare) return;
  if (keepAlive_) keepAlive_->OnPacket(packet);
  switch (packet.command) {
    case Command::kData:
    case Command::kUrgentData:
      traffic_.AddReceived(packet.payload.size());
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

// Sends the close message and waits until the device has received it, at most one second.
// Otherwise, the device might continue to send data.
void ClientLink::SayGoodbye() {
  channel_.Send({.command = Command::kClose, .value = ticket()});
  const auto deadline = Clock::now() + kGoodbyeLimit;
  while (!channel_.IsAllSent() && Clock::now() < deadline) {
    channel_.Serve(deadline, [](auto&&...) {});
  }
  channel_.Disconnect();
}

}  // namespace p2p_link
