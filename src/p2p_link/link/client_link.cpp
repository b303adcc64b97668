#include "p2p_link/link/client_link.h"

#include <algorithm>
#include <numeric>

#include "base/bytes.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

using base::Clock;
using base::kLogResult;
using namespace std::chrono_literals;

constexpr auto kOpenLimit = 3s;
constexpr auto kGoodbyeLimit = 1s;
constexpr auto kFirstPing = 1s;
constexpr auto kPingInterval = 10s;
constexpr int kMostUnanswered = 6;
constexpr auto kReportInterval = 1s;

uint32_t ClockSeconds() {
  return base::clock_ms() / 1000;
}

}  // namespace

std::unique_ptr<Link> CreateLink(LinkSink& sink) {
  return std::make_unique<ClientLink>(sink);
}

int ClientLink::Connect(const std::string& uid, const std::string& host, uint16_t port,
                        base::milliseconds limit) {
  {
    const std::lock_guard lock(mutex_);
    if (stop_ || isConnecting_ || thread_.joinable()) return kFailed;
    isConnecting_ = true;
  }
  channel_.LimitTo(Clock::now() + limit);
  int result = Reach({uid, host, port});
  const std::lock_guard lock(mutex_);
  if (result == kOk) {
    thread_ = std::thread([this] { Run(); });
    threadId_ = thread_.get_id();
    if (stop_) result = kFailed;  // the thread only says goodbye
  }
  isConnecting_ = false;
  connectingEnded_.notify_all();
  return result;
}

int ClientLink::Reach(const Destination& destination) {
  ConnectReport report;
  const Route route = FindRoute(channel_, destination, report);
  report.session = channel_.session();
  {
    const std::lock_guard lock(mutex_);
    report_ = report;
  }
  const int result = route.result == kOk && !Open(route.type) ? kFailed : route.result;
  linkLog(kLogResult, "uid:%s ecode:%d type:%s", destination.uid.c_str(), result,
          KindName(route.type));
  if (result != kOk) {
    channel_.Disconnect();
    return result;
  }
  channel_.KeepCurrent();
  uid_ = destination.uid;
  const std::lock_guard lock(mutex_);
  kind_ = KindName(route.type);
  return result;
}

bool ClientLink::Open(LinkType type) {
  std::string request;
  base::AppendLittle32(request, channel_.session());
  base::AppendLittle32(request, static_cast<uint32_t>(type));
  channel_.Send({.command = Command::kOpen, .value = ticket_, .payload = base::AsBytes(request)});
  bool isOpen = false;
  return channel_.Await(kOpenLimit, [&](const Packet& packet, auto&) {
    if (isOpen) OnPacket(packet);
    isOpen |= packet.command == Command::kOpened;
    return isOpen;
  });
}

std::string ClientLink::kind() const {
  const std::lock_guard lock(mutex_);
  return kind_;
}

ConnectReport ClientLink::report() const {
  const std::lock_guard lock(mutex_);
  return report_;
}

bool ClientLink::Send(std::span<const uint8_t> message, bool hasPriority) {
  bool isOwnThread = false;
  {
    const std::lock_guard lock(mutex_);
    if (kind_.empty()) return false;
    isOwnThread = std::this_thread::get_id() == threadId_;
  }
  const Packet packet{.command = hasPriority ? Command::kUrgentData : Command::kData,
                      .value = ClockSeconds(),
                      .payload = message};
  // The link's thread makes the room, so it can't wait for it.
  return channel_.Send(packet, !hasPriority && !isOwnThread);
}

void ClientLink::Close() {
  stop_ = true;
  channel_.Wake();
  std::unique_lock lock(mutex_);
  connectingEnded_.wait(lock, [this] { return !isConnecting_; });
  kind_.clear();
  std::thread thread = std::move(thread_);
  lock.unlock();
  if (thread.joinable()) thread.join();
}

void ClientLink::Run() {
  base::NameThread("link");
  Clock::time_point nextPing = Clock::now() + kFirstPing;
  reported_ = Clock::now();
  while (!stop_ && !isClosedByPeer_ && channel_.isConnected() && unanswered_ < kMostUnanswered) {
    channel_.Serve(std::min(nextPing, reported_ + kReportInterval),
                   [this](const Packet& packet, auto&) { OnPacket(packet); });
    const auto now = Clock::now();
    if (now >= nextPing) {
      SendPing();
      nextPing = now + kPingInterval;
    }
    if (now >= reported_ + kReportInterval) ReportBandwidth(now);
  }
  if (stop_) return SayGoodbye();
  channel_.Disconnect();
  sink_.OnClose(isClosedByPeer_ ? kClosedByPeer : kClosed);
}

void ClientLink::OnPacket(const Packet& packet) {
  if (stop_ || packet.isBare) return;
  unanswered_ = 0;
  switch (packet.command) {
    case Command::kData:
    case Command::kUrgentData:
      received_ += packet.payload.size();
      sink_.OnData(packet.payload);
      break;
    case Command::kPing: {
      ticket_ = packet.value + 1;
      std::string answer;
      base::AppendLittle32(answer, ticket_);
      answer.resize(68);
      channel_.Send(
          {.command = Command::kPong, .value = ticket_, .payload = base::AsBytes(answer)});
      break;
    }
    case Command::kPong:
      if (packet.payload.size() >= 4) ticket_ = base::ReadLittle32(packet.payload.data());
      break;
    case Command::kClose:
      isClosedByPeer_ = true;
      break;
    case Command::kUnreadable:
      sink_.OnError(kInvalidData, "InvalidData");
      break;
    default:
      break;
  }
}

void ClientLink::SendPing() {
  std::string payload = TextField(uid_, 32);
  payload.resize(96);
  channel_.Send({.command = Command::kPing, .value = ticket_, .payload = base::AsBytes(payload)});
  ++unanswered_;
}

void ClientLink::ReportBandwidth(Clock::time_point now) {
  const auto ms = std::chrono::duration_cast<base::milliseconds>(now - reported_).count();
  std::ranges::rotate(rates_, rates_.end() - 1);
  rates_[0] = static_cast<uint32_t>(uint64_t{received_} * 1000 / (ms + 1));
  received_ = 0;
  reported_ = now;
  sink_.OnBandwidth(std::accumulate(rates_.begin(), rates_.end(), uint64_t{0}) / rates_.size());
}

// Until the device has heard it, so that it doesn't go on sending.
void ClientLink::SayGoodbye() {
  channel_.Send({.command = Command::kClose, .value = ticket_});
  const auto deadline = Clock::now() + kGoodbyeLimit;
  while (!channel_.IsAllSent() && Clock::now() < deadline) {
    channel_.Serve(deadline, [](auto&&...) {});
  }
  channel_.Disconnect();
}

}  // namespace p2p_link
