#include "uidl/connect/connecting.h"

#include <algorithm>
#include <cctype>

#include "uidl.h"

namespace uidl {
namespace {

constexpr milliseconds kChance{1500};  // of the better roads, before others are tried or none
constexpr milliseconds kSearchPeriod{100};
constexpr int kLongestDelayMs = 50;  // of the second copy of a search

}  // namespace

std::string ReadUid(const std::string& text) {
  std::string uid = text.substr(0, kUidLength);
  const auto isSound = [](unsigned char c) { return c < 0x80 && std::isalnum(c); };
  if (uid.size() < kUidLength || !std::ranges::all_of(uid, isSound)) return {};
  std::ranges::transform(uid, uid.begin(), [](unsigned char c) { return std::toupper(c); });
  return uid;
}

Connecting::Connecting(const std::shared_ptr<Kit>& kit, const std::string& uid,
                       const Limits& limits, std::shared_ptr<void> slot)
    : kit_(kit),
      limits_(limits),
      masters_(FindMasters(kit->options())),
      link_(Link::Begin(kit, Role::kClient, uid, Link::NewId(), {.silence = limits.silence},
                        std::move(slot))),
      ports_(kit),
      lan_(kit, link_),
      servers_(kit, masters_, ports_, *lan_, link_, limits.p2p) {}

Connecting::~Connecting() {
  link_->Close();
}

int Connecting::Run(const std::atomic<bool>& stop) {
  const int result = FindRoad(stop);
  servers_->SetResult(result);
  if (result == 0 && tcp_ && !tcp_->Carries(*link_)) tcp_->Stop();
  return result;
}

int Connecting::FindRoad(const std::atomic<bool>& stop) {
  const auto start = Clock::now();
  const auto isTimeLeft = [&](Clock::time_point now) {
    return limits_.all == milliseconds(0) || now < start + limits_.all;
  };
  for (auto next = start; isTimeLeft(next); next += kSearchPeriod) {
    const bool searches = next < start + limits_.lan;
    const milliseconds delay(base::RandomNumber() % (kLongestDelayMs + 1));
    if (searches) lan_->Search();
    if (link_->WaitForRoad(next + delay, stop)) break;
    if (searches) lan_->Search();
    if (link_->WaitForRoad(next + kSearchPeriod, stop)) break;
    if (stop) return UIDL_ER_STOPPED;
    if (next < start + kChance) continue;
    const int failure = servers_->failure();
    if (failure != 0 && (failure != UIDL_ER_NO_MASTERS || !searches)) return failure;
    const bool mayAsk = masters_->areKnown && !masters_->addresses.empty();
    if (mayAsk && !tcp_) tcp_.emplace(kit_, masters_, link_);
  }
  if (link_->status() == kConnected) return 0;
  return link_->refusal() != 0 ? link_->refusal() : servers_->WhatIsMissing();
}

Connected Connect(const std::string& text, const Limits& limits, const std::atomic<bool>& stop) {
  const std::string uid = ReadUid(text);
  if (uid.empty()) return {UIDL_ER_INVALID_UID, nullptr};
  const std::shared_ptr<Kit> kit = Kit::Get();
  if (!kit) return {UIDL_ER_NO_SOCKET, nullptr};
  std::shared_ptr<void> slot = kit->TakeSlot();
  if (!slot) return {UIDL_ER_NO_FREE_SESSION, nullptr};
  const auto connecting = std::make_shared<Connecting>(kit, uid, limits, std::move(slot));
  const int result = connecting->Run(stop);
  if (result != 0) return {result, nullptr};
  return {0, std::shared_ptr<Session>(connecting, connecting->link().get())};
}

}  // namespace uidl
