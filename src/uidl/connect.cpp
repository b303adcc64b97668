// Finds the road to a device.
#include <algorithm>
#include <cctype>
#include <optional>

#include "uidl/error_codes.h"
#include "uidl/rendezvous.h"
#include "uidl/tcp_relay.h"

namespace uidl {
namespace {

using std::chrono::seconds;

constexpr seconds kLimit{10};
constexpr seconds kLanLimit{5};
constexpr milliseconds kChance{1500};  // of the better roads, before others are tried or none
constexpr milliseconds kSearchPeriod{100};
constexpr int kLongestDelayMs = 50;  // of the second copy of a search

// The id as devices have it; "" for a text that is none.
std::string ReadUid(const std::string& text) {
  std::string uid = text.substr(0, kUidLength);
  const auto isSound = [](unsigned char c) { return c < 0x80 && std::isalnum(c); };
  if (uid.size() < kUidLength || !std::ranges::all_of(uid, isSound)) return {};
  std::ranges::transform(uid, uid.begin(), [](unsigned char c) { return std::toupper(c); });
  return uid;
}

// The session, and those who go on looking for a better road for it.
struct SearchForRoad {
  SearchForRoad(const std::shared_ptr<Kit>& kit, const std::string& uid)
      : kit(kit), ports(kit), link(kit, uid), servers(kit, masters, ports, link) {}

  int Run(const std::atomic<bool>& stop);

  const std::shared_ptr<Kit> kit;
  const std::shared_ptr<const Masters> masters = FindMasters();
  // These outlive the link, which closes the session through them.
  std::optional<TcpRelay> tcp;
  PortSearch ports;
  Link link;
  Rendezvous servers;
};

int SearchForRoad::Run(const std::atomic<bool>& stop) {
  const auto start = Clock::now();
  for (auto next = start; next < start + kLimit; next += kSearchPeriod) {
    const bool searches = next < start + kLanLimit;
    const milliseconds delay(base::RandomNumber() % (kLongestDelayMs + 1));
    if (searches) link.SearchLan();
    if (link.WaitForRoad(next + delay, stop)) break;
    if (searches) link.SearchLan();
    if (link.WaitForRoad(next + kSearchPeriod, stop)) break;
    if (stop) return kStopped;
    if (next < start + kChance) continue;
    const int failure = servers.failure();
    if (failure != 0 && (failure != kNoMasters || !searches)) return failure;
    const bool mayAsk = masters->areKnown && !masters->addresses.empty();
    if (mayAsk && !tcp) tcp.emplace(kit, masters, link.uid(), link.id());
  }
  if (link.status() == kConnected) {
    if (tcp && !link.Uses(*tcp)) tcp->Stop();
    return 0;
  }
  return link.isRefused() ? kNoFreeSession : servers.WhatIsMissing();
}

}  // namespace

Connected Connect(const std::string& text, const std::atomic<bool>& stop) {
  const std::string uid = ReadUid(text);
  if (uid.empty()) return {kInvalidUid, nullptr};
  const std::shared_ptr<Kit> kit = Kit::Get();
  if (!kit) return {kNoSocket, nullptr};

  const auto road = std::make_shared<SearchForRoad>(kit, uid);
  const int result = road->Run(stop);
  road->servers.SetResult(result);
  if (result != 0) return {result, nullptr};
  return {0, std::shared_ptr<Session>(road, &road->link)};
}

}  // namespace uidl
