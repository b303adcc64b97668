#include "p2p_link/link/congestion_window.h"

#include <algorithm>

namespace p2p_link {
namespace {

constexpr double kInitialFragments = 128;
constexpr double kMinFragments = 64;

}  // namespace

CongestionWindow::CongestionWindow(size_t maxFragments)
    : upperLimit_(static_cast<double>(maxFragments)),
      maxInFlight_(std::min(kInitialFragments, upperLimit_)) {}

void CongestionWindow::OnFragmentSent(Time now) {
  if (now < sample_.end) ++sample_.sentCount;
}

void CongestionWindow::OnFragmentLost(Time sentAt) {
  if (sentAt >= sample_.start && sentAt < sample_.end) ++sample_.lostCount;
}

// Raises the limit if it has been reached. At first, the limit doubles in each round trip. After it
// has been lowered for the first time, it grows more slowly.
void CongestionWindow::OnFragmentAcknowledged() {
  if (isLimitReached_)
    maxInFlight_ = std::min(upperLimit_, maxInFlight_ + (hasLostTooMuch_ ? 1.0 / 16 : 1));
}

void CongestionWindow::LowerFragmentLimitAfterLosses(Time now, base::milliseconds lossTimeout,
                                                     bool hasLongRoundTrips) {
  if (now < sample_.end + lossTimeout) return;
  // If a datagram with acknowledgements is lost, many fragments count as lost although they have
  // arrived. So some losses are always tolerated.
  constexpr size_t kChanceLosses = 16;
  const size_t toleratedLosses = kChanceLosses + sample_.sentCount / (hasLongRoundTrips ? 5 : 2);
  // If all fragments were lost, the connection was interrupted. This doesn't mean that the network
  // is overloaded.
  const bool isInterrupted = sample_.lostCount >= sample_.sentCount;
  if (!isInterrupted && sample_.lostCount > toleratedLosses) {
    const auto arrivedCount = static_cast<double>(sample_.sentCount - sample_.lostCount);
    maxInFlight_ =
        std::clamp(arrivedCount * 3 / 4, std::min(kMinFragments, upperLimit_), upperLimit_);
    hasLostTooMuch_ = true;
  }
  sample_ = {.start = now, .end = now + lossTimeout};
}

}  // namespace p2p_link
