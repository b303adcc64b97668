// Finds the road to a device.
#include <algorithm>
#include <cctype>

#include "uidl/error_codes.h"
#include "uidl/link.h"

namespace uidl {
namespace {

constexpr std::chrono::seconds kLanLimit{5};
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

}  // namespace

Connected Connect(const std::string& text, const std::atomic<bool>& stop) {
  const std::string uid = ReadUid(text);
  if (uid.empty()) return {kInvalidUid, nullptr};
  const std::shared_ptr<Kit> kit = Kit::Get();
  if (!kit) return {kNoSocket, nullptr};

  const auto link = std::make_shared<Link>(kit, uid);
  const auto end = Clock::now() + kLanLimit;
  for (auto next = Clock::now(); next < end; next += kSearchPeriod) {
    link->SearchLan();
    const milliseconds delay(base::RandomNumber() % (kLongestDelayMs + 1));
    if (link->WaitForRoad(next + delay, stop)) break;
    link->SearchLan();
    if (link->WaitForRoad(next + kSearchPeriod, stop)) break;
    if (stop) return {kStopped, nullptr};
  }
  if (link->status() == kConnected) return {0, link};
  return {link->isRefused() ? kNoFreeSession : kNoAnswer, nullptr};
}

}  // namespace uidl
