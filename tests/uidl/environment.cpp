// These tests knock at ports that they guess. Those of other programs, such as other tests, are left
// out of that where the system allows it.
#include <gtest/gtest.h>

#include "../discovery/own_network.h"

namespace {

class OwnNetwork final : public testing::Environment {
  void SetUp() override { EnterOwnNetwork(); }
};

[[maybe_unused]] const testing::Environment* const environment =
    testing::AddGlobalTestEnvironment(new OwnNetwork);

}  // namespace
