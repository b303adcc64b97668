// Finds the picture quality that a line can carry, from how much of what was sent has to wait there.
#pragma once

#include <functional>

#include "uidl/media/statistics.h"

namespace uidl {

class Adaptation {
 public:
  static constexpr int kLeastQuality = 4;

  struct Settings {
    int window = 3;        // s that are looked at
    int usage = 50;        // % of the buffer from which on it is to be cleaned
    int leastSeconds = 5;  // between two steps to a better level
    int goodSeconds = 3;   // before one
    int ratio = 50;        // %: the buffer may grow by the frames' bytes divided by this
    int level = kLeastQuality;

    bool AreValid() const;
  };

  void Start(const Settings& settings);
  void Stop() { isOn_ = false; }
  bool isOn() const { return isOn_; }
  // 0 the best, 4 the least.
  int level() const { return settings_.level; }
  void SetLevel(int level) { settings_.level = level; }

  // To be called once a second with what waits then, and how much may. True when all of that had
  // better be dropped.
  bool OnSecond(const AV_ServerStatistics& statistics, uint64_t waiting, uint64_t limit,
                uint32_t now);

 private:
  int FindLevel(const AV_ServerSecond& before, uint64_t waiting);
  bool IsGoodForLong();

  Settings settings_;
  bool isOn_ = false;
  int good_ = 0;  // seconds
  uint32_t changed_ = 0;
};

}  // namespace uidl
