#include "uidl/media/adaptation.h"

#include <gtest/gtest.h>

#include <vector>

namespace uidl {
namespace {

// The buffer has 10000 bytes, and 100 are sent each second. 4 is the least quality.
TEST(Adaptation, FollowsWhatWaitsInTheBuffer) {
  constexpr int kMustClean = -1;
  const struct {
    std::vector<uint32_t> waiting;  // at the end of each second
    std::vector<int> levels;
  } cases[] = {
      // Three good seconds improve it, at most every five.
      {{0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, {4, 4, 4, 3, 3, 3, 3, 3, 3, 2}},
      {{0, 0, 0, 0, 150, 100}, {4, 4, 4, 3, 4, 4}},
      {{0, 0, 0, 0, 500}, {4, 4, 4, 3, kMustClean}},  // more than was sent in three seconds
      {{0, 5000}, {4, kMustClean}},                   // half the buffer
  };
  for (const auto& [waiting, levels] : cases) {
    Adaptation adaptation;
    adaptation.Start({});
    ServerStatistics statistics;
    uint32_t clock = 1000000;
    statistics.IsOver(clock);
    for (size_t i = 0; i < waiting.size(); ++i) {
      clock += 1000;
      statistics.now().video_bytes = 100;
      statistics.now().end = clock;
      statistics.now().resend_buffer_bytes = waiting[i];
      statistics.BeginNext(clock);
      const bool mustClean = adaptation.OnSecond(statistics.records(), waiting[i], 10000, clock);
      EXPECT_EQ(mustClean ? kMustClean : adaptation.level(), levels[i]) << i;
      EXPECT_TRUE(!mustClean || adaptation.level() == Adaptation::kLeastQuality);
    }
  }
}

}  // namespace
}  // namespace uidl
