// The device protocol's messages over RUX.
#include "device_link/transfer/rux.h"

#include <gmock/gmock.h>

#include "test_rux/ends.h"
#include "transfer_ends.h"

namespace device_link {
namespace {

using rux::Version;

class RuxTransferTest : public testing::TestWithParam<Version> {
 protected:
  void SetUp() override {
    ASSERT_EQ(transfer_.Connect("127.0.0.1", ntohs(device_.address().sin_port), ""), 0);
  }

  rux::End device_{GetParam()};
  Receiver receiver_;
  TransferRux transfer_{receiver_, base::UdpSocket(), GetParam()};
};

INSTANTIATE_TEST_SUITE_P(Versions, RuxTransferTest, testing::Values(Version::kOne, Version::kTwo),
                         rux::VersionName);

// Few bytes may be on their way, but in version 2 more and more.
TEST_P(RuxTransferTest, MegabytesGetThroughInSeconds) {
  const size_t messages = GetParam() == Version::kOne ? 100 : 10'000;
  const std::string message(1000, 'm');
  for (size_t i = 0; i < messages; ++i) {
    ASSERT_EQ(transfer_.SendData(base::AsBytes(message)), 0);
  }
  EXPECT_EQ(device_.WaitForData(messages).size(), messages);
}

TEST_P(RuxTransferTest, OnlyTheDeviceThatWasAskedForIsHeard) {
  rux::End stranger(GetParam());
  IRuxTcp* const own = device_.WaitForStream();
  const sockaddr_in client = *reinterpret_cast<sockaddr_in*>(own->GetRemoteAddr());
  stranger.Connect(client);
  stranger.WaitForBroken();
  EXPECT_TRUE(rux::Send(own, "from the device"));
  device_->Dettach();
  EXPECT_THAT(receiver_.WaitForEnd(), testing::ElementsAre("from the device"));
  EXPECT_EQ(transfer_.SendData(base::AsBytes("late")), -1);
}

}  // namespace
}  // namespace device_link
