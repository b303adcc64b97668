// Some of these tests send datagrams to guessed ports. Where the system allows it, they run in a
// network of their own, so that they don't disturb other programs.
#include <gtest/gtest.h>

#include "../discovery/own_network.h"

namespace {

class OwnNetwork final : public testing::Environment {
  void SetUp() override { EnterOwnNetwork(); }
};

[[maybe_unused]] const testing::Environment* const environment =
    testing::AddGlobalTestEnvironment(new OwnNetwork);

}  // namespace
