#include "uidl/connect/connecting.h"

#include <algorithm>
#include <cctype>
#include <utility>

#include "base/text_format.h"
#include "uidl.h"

namespace uidl {
namespace {

using std::chrono::seconds;

// During this time, no TCP relay is tried, and errors of the servers don't end the attempt.
constexpr milliseconds kChance{1500};
// If the device is online, UDP relays get this time before a TCP relay is tried.
constexpr seconds kDatagramChance{5};
constexpr milliseconds kSearchPeriod{100};
constexpr int kLongestDelayMs = 50;  // the longest time between a search and its repetition
constexpr seconds kNetworkLimit{10};
constexpr milliseconds kLook{10};  // how often to check whether the caller wants to stop

}  // namespace

std::string ReadUid(const std::string& text) {
  const std::string uid = text.substr(0, kUidLength);
  const auto isSound = [](unsigned char c) { return c < 0x80 && std::isalnum(c); };
  if (uid.size() < kUidLength || !std::ranges::all_of(uid, isSound)) return {};
  return base::UpperCase(uid);
}

std::shared_ptr<Connecting> Connecting::Start(const std::shared_ptr<Kit>& kit,
                                              const Options& options, std::shared_ptr<void> slot,
                                              Done done) {
  const std::shared_ptr<Connecting> connecting(
      new Connecting(kit, options, std::move(slot), std::move(done)));
  kit->Join(connecting);
  return connecting;
}

Connecting::Connecting(const std::shared_ptr<Kit>& kit, const Options& options,
                       std::shared_ptr<void> slot, Done done)
    : kit_(kit),
      options_(options),
      masters_(FindMasters(kit)),
      link_(Link::Begin(kit, Role::kClient, options.uid, Link::NewId(),
                        {.silence = options.limits.silence,
                         .usesLan = options.limits.lan != milliseconds(0),
                         .callsAllP2p = options.manners.callsAllP2p,
                         .sendsProbes = options.manners.sendsProbes},
                        std::move(slot))),
      done_(done ? std::move(done) : [](int) {}),
      ports_(kit),
      lan_(kit, link_, options.onlyLooks),
      servers_(kit, link_, masters_,
               Rendezvous::Options{options.limits, options.manners, options.onlyLooks}, ports_,
               *lan_) {
  link_->SetOpener(*this);
}

void Connecting::End() {
  kit_->Leave(*this);
  link_->Close();
  {
    const std::lock_guard lock(mutex_);
    if (result_ == kUndecided) result_ = UIDL_ER_STOPPED;
  }
  decided_.notify_all();
}

void Connecting::Stop() {
  isStopped_ = true;
  kit_->WakeAt(*this, Clock::now());
}

int Connecting::Wait(const std::atomic<bool>& stop) {
  std::unique_lock lock(mutex_);
  while (!decided_.wait_for(lock, kLook, [&] { return result_ != kUndecided; })) {
    if (stop && !isStopped_) Stop();
  }
  return result_;
}

void Connecting::ReportError(int code, std::string_view name, std::string_view data) {
  const Message report = MakeErrorReport(kToServer, link_->uid(), code, name, data);
  if (!link_->SendToTcpRelay(report)) servers_->Tell(report);
}

Clock::time_point Connecting::OnTime(Clock::time_point now) {
  if (!done_) return Clock::time_point::max();
  const int result = Judge(Look(now));
  if (result != kUndecided) {
    Decide(result);
    return Clock::time_point::max();
  }
  TryFurther(now);
  const bool searches = now < start_ + options_.limits.lan;
  if (now >= nextSearch_) {
    nextSearch_ = now + kSearchPeriod;
    nextCopy_ = now + milliseconds(1 + base::RandomNumber() % kLongestDelayMs);
    if (searches) lan_->Search();
  } else if (now >= nextCopy_) {
    nextCopy_ = Clock::time_point::max();
    if (searches) lan_->Search();
  }
  return std::min(nextSearch_, nextCopy_);
}

Findings Connecting::Look(Clock::time_point now) const {
  const Limits& limits = options_.limits;
  const auto elapsed = now - start_;
  const bool hasHadTime = elapsed >= kChance;
  const bool haveWaysFailed = !MayAskMasters() || (tcp_ && tcp_->hasFailed());
  const bool isOver =
      options_.manners.usesOnlyTcpRelays ? masters_->areKnown() : hasHadTime && servers_->isStuck();
  const int missing = WhatIsMissing();
  return {
      .isStopped = isStopped_,
      .session = link_->status(),
      .onlyLooks = options_.onlyLooks,
      .isThere = lan_->hasFoundDevice() || servers_->knowsDevice() || (tcp_ && tcp_->knowsDevice()),
      .refusal = link_->refusal(),
      .isLate = limits.all != milliseconds(0) && elapsed >= limits.all,
      .lateResult = options_.lateResult != 0 ? options_.lateResult : missing,
      .hasHadTime = hasHadTime,
      .tcpFailure = tcp_ ? tcp_->failure() : 0,
      .isTcpDenied = tcp_ && tcp_->isDenied(),
      .hasServers = servers_->HasServers(),
      .datagramFailure = servers_->failure(),
      .isHopeless = elapsed >= limits.lan && haveWaysFailed && isOver,
      .missing = missing,
  };
}

bool Connecting::MayAskMasters() const {
  return masters_->areKnown() && !masters_->addresses().empty();
}

void Connecting::TryFurther(Clock::time_point now) {
  const Manners& manners = options_.manners;
  if (!manners.usesOnlyTcpRelays) {
    if (now - start_ < kChance) return;
    if (!network_ && servers_->WhatIsMissing() == UIDL_ER_SERVERS_SILENT) {
      network_.emplace(kit_->options().networkHosts, kit_->options().networkPort, kNetworkLimit);
    }
    if (servers_->knowsDevice() && !servers_->HasAskedRelaysFor(kDatagramChance)) return;
  }
  if (tcp_ || !MayAskMasters()) return;
  tcp_.emplace(kit_, masters_, link_,
               TcpRelayOptions{.onlyLooks = options_.onlyLooks,
                               .wakesDevices = manners.wakesDevices && !options_.onlyLooks,
                               .needsAdvance = manners.needsAdvance});
}

int Connecting::WhatIsMissing() const {
  const int overTcp = tcp_ ? tcp_->WhatIsMissing() : UIDL_ER_TCP_MASTERS_SILENT;
  if (tcp_ && (options_.manners.usesOnlyTcpRelays || tcp_->knowsDevice())) return overTcp;
  const int missing = servers_->WhatIsMissing();
  if (missing != UIDL_ER_SERVERS_SILENT) return missing;
  // No server has answered over UDP. If a server has answered over TCP, that result says more.
  if (overTcp != UIDL_ER_TCP_MASTERS_SILENT) return overTcp;
  switch (network_ ? network_->state() : NetworkCheck::kUndecided) {
    case NetworkCheck::kReachable:
      return UIDL_ER_MASTERS_SILENT;
    case NetworkCheck::kUnreachable:
      return UIDL_ER_NO_NETWORK;
    case NetworkCheck::kUndecided:
      break;
  }
  return missing;
}

void Connecting::Decide(int result) {
  const bool isOver = result != 0 || options_.onlyLooks;
  const Message report = servers_->SetResult(result);
  if (tcp_ && !options_.onlyLooks) tcp_->Report(report);
  if (tcp_ && (isOver || !tcp_->Carries(*link_))) tcp_->Stop();
  const Done done = std::exchange(done_, nullptr);
  {
    const std::lock_guard lock(mutex_);
    result_ = result;
  }
  decided_.notify_all();
  done(result);
}

Connected Connect(const std::string& text, const Limits& limits, const std::atomic<bool>& stop) {
  const std::string uid = ReadUid(text);
  if (uid.empty()) return {UIDL_ER_INVALID_UID, nullptr};
  const std::shared_ptr<Kit> kit = Kit::Get();
  if (!kit) return {UIDL_ER_NO_SOCKET, nullptr};
  std::shared_ptr<void> slot = kit->TakeSlot();
  if (!slot) return {UIDL_ER_NO_FREE_SESSION, nullptr};
  const auto connecting = Connecting::Start(kit, {uid, limits, {}}, std::move(slot));
  const std::shared_ptr<Session> session(connecting->link().get(),
                                         [connecting](Session*) { connecting->End(); });
  const int result = connecting->Wait(stop);
  return {result, result == 0 ? session : nullptr};
}

}  // namespace uidl
