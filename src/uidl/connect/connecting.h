// The way to a device: everything that looks for it and opens roads.
#pragma once

#include <functional>
#include <optional>

#include "uidl/connect.h"
#include "uidl/connect/lan_search.h"
#include "uidl/connect/network_check.h"
#include "uidl/connect/port_search.h"
#include "uidl/connect/rendezvous.h"
#include "uidl/connect/tcp_relay.h"
#include "uidl/connect/verdict.h"

namespace uidl {

// The id as devices have it; "" for a text that is none.
std::string ReadUid(const std::string& text);

// Goes on for as long as its session is held, since a better road may follow. Any thread may call.
class Connecting final : public Member {
 public:
  struct Options {
    std::string uid;
    Limits limits;
    Manners manners;
    bool onlyLooks = false;  // whether the device is there, without a session
    int lateResult = 0;      // once the time is over; 0: what was missing
  };
  // Called once, on the kit's thread: 0 once there is a road, or why there is none.
  using Done = std::function<void(int result)>;

  static std::shared_ptr<Connecting> Start(const std::shared_ptr<Kit>& kit, const Options& options,
                                           std::shared_ptr<void> slot, Done done = nullptr);
  // Closes the session. Nothing is called any more.
  void End();

  // Has it give up: the result is UIDL_ER_STOPPED.
  void Stop();
  // The result, also when *stop becomes true before.
  int Wait(const std::atomic<bool>& stop);
  const std::shared_ptr<Link>& link() const { return link_; }
  // Reports a failure to the device's servers.
  void ReportError(int code, std::string_view name, std::string_view data);

  bool Takes(const Message&) const override { return false; }
  void OnMessage(const Message&, const Peer&) override {}
  Clock::time_point OnTime(Clock::time_point now) override;

 private:
  Connecting(const std::shared_ptr<Kit>& kit, const Options& options, std::shared_ptr<void> slot,
             Done done);

  Findings Look(Clock::time_point now) const;
  bool MayAskMasters() const;
  // What takes longer and is to be tried only where it is needed.
  void TryFurther(Clock::time_point now);
  int WhatIsMissing() const;
  void Decide(int result);

  const std::shared_ptr<Kit> kit_;
  const Options options_;
  const Clock::time_point start_ = Clock::now();
  const std::shared_ptr<const Masters> masters_;
  const std::shared_ptr<Link> link_;
  std::atomic<bool> isStopped_ = false;

  // Used by the kit's thread alone:
  Done done_;
  Clock::time_point nextSearch_;
  Clock::time_point nextCopy_;  // of the last search

  std::optional<NetworkCheck> network_;
  std::optional<TcpRelay> tcp_;
  PortSearch ports_;
  Joined<LanSearch> lan_;
  Joined<Rendezvous> servers_;

  std::mutex mutex_;
  std::condition_variable decided_;
  int result_ = kUndecided;  // guarded by mutex_
};

}  // namespace uidl
