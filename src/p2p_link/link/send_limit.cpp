#include "p2p_link/link/send_limit.h"

#include <algorithm>

namespace p2p_link {
namespace {

constexpr double kFirst = 128;
constexpr double kLeast = 64;

}  // namespace

SendLimit::SendLimit(size_t most)
    : most_(static_cast<double>(most)), pieces_(std::min(kFirst, most_)) {}

void SendLimit::OnSent(Time now) {
  if (now < sample_.end) ++sample_.sent;
}

void SendLimit::OnLost(Time sent) {
  if (sent >= sample_.start && sent < sample_.end) ++sample_.lost;
}

// Doubles the limit in each round trip. Once the path has been overloaded, the limit grows more
// slowly.
void SendLimit::OnConfirmed() {
  if (isReached_) pieces_ = std::min(most_, pieces_ + (isNarrow_ ? 1.0 / 16 : 1));
}

void SendLimit::Update(Time now, base::milliseconds patience, bool isDelayed) {
  if (now < sample_.end + patience) return;
  // If a datagram with acknowledgements is lost, many fragments count as lost, although they have
  // arrived. So a few losses are always tolerated.
  constexpr size_t kChance = 16;
  const size_t usual = kChance + sample_.sent / (isDelayed ? 5 : 2);
  // If everything was lost, the path was interrupted and not overloaded.
  const bool isInterrupted = sample_.lost >= sample_.sent;
  if (!isInterrupted && sample_.lost > usual) {
    const auto through = static_cast<double>(sample_.sent - sample_.lost);
    pieces_ = std::clamp(through * 3 / 4, std::min(kLeast, most_), most_);
    isNarrow_ = true;
  }
  sample_ = {.start = now, .end = now + patience};
}

}  // namespace p2p_link
