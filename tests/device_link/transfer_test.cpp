#include "device_link/transfer/tcp.h"

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "transfer_ends.h"

namespace device_link {
namespace {

std::string Head(std::string_view magic, size_t length) {
  std::string head(magic);
  base::AppendBig32(head, static_cast<uint32_t>(length));
  return head;
}

TEST(TcpTransfer, AcceptsMessagesUpToFourMegabytes) {
  constexpr size_t kLongest = 4 << 20;
  const std::string good = Head("LTCP", 0) + Head("LTCP", kLongest) + std::string(kLongest, 'm');
  for (const std::string& bad : {Head("LTCP", kLongest + 1), Head("ltcp", 4) + "data"}) {
    test_devices::TcpServer server(0, [&](test_devices::Link& link) {
      return std::make_unique<Greeter>(link, good + bad, false);
    });
    Receiver receiver;
    const auto transfer = std::make_unique<TransferTcp>(receiver);
    ASSERT_EQ(transfer->Connect("127.0.0.1", server.port(), ""), 0);
    EXPECT_EQ(receiver.WaitForEnd(), (std::vector<std::string>{"", std::string(kLongest, 'm')}));
    EXPECT_EQ(transfer->SendData({}), -1);
    transfer->Close();
    EXPECT_EQ(receiver.ends(), 1);
    EXPECT_EQ(transfer->Connect("127.0.0.1", server.port(), ""), -1);
  }
}

TEST(TcpTransfer, BothSidesCanCloseAtTheSameTime) {
  test_devices::TcpServer server(0, [&](test_devices::Link& link) {
    return std::make_unique<Greeter>(link, Head("LTCP", 4) + "data", true);
  });
  const uint8_t message[] = {1, 2, 3};
  for (int i = 0; i < 1000; ++i) {
    Receiver receiver;
    const auto transfer = std::make_unique<TransferTcp>(receiver);
    ASSERT_EQ(transfer->Connect("127.0.0.1", server.port(), ""), 0);
    transfer->SendData(message);
    transfer->Close();
    EXPECT_LE(receiver.ends(), 1);
  }
}

}  // namespace
}  // namespace device_link
