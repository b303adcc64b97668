#include "device_link/transfer/tcp.h"

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "transfer_peers.h"

namespace device_link {
namespace {

std::string MakeHeader(std::string_view magic, size_t length) {
  std::string head(magic);
  base::AppendBigEndian32(head, static_cast<uint32_t>(length));
  return head;
}

TEST(TcpTransfer, AcceptsMessagesUpToFourMegabytes) {
  constexpr size_t kLongest = 4 << 20;
  const std::string good =
      MakeHeader("LTCP", 0) + MakeHeader("LTCP", kLongest) + std::string(kLongest, 'm');
  for (const std::string& bad :
       {MakeHeader("LTCP", kLongest + 1), MakeHeader("ltcp", 4) + "data"}) {
    test_devices::TcpServer server(0, [&](test_devices::Link& link) {
      return std::make_unique<GreetingSession>(link, good + bad, false);
    });
    Receiver receiver;
    const auto transfer = std::make_unique<TransferTcp>(receiver);
    ASSERT_EQ(transfer->Connect("127.0.0.1", server.port(), ""), 0);
    EXPECT_EQ(receiver.WaitForDisconnect(),
              (std::vector<std::string>{"", std::string(kLongest, 'm')}));
    EXPECT_EQ(transfer->SendData({}), -1);
    transfer->Close();
    EXPECT_EQ(receiver.CountDisconnects(), 1);
    EXPECT_EQ(transfer->Connect("127.0.0.1", server.port(), ""), -1);
  }
}

TEST(TcpTransfer, BothSidesCanCloseAtTheSameTime) {
  test_devices::TcpServer server(0, [&](test_devices::Link& link) {
    return std::make_unique<GreetingSession>(link, MakeHeader("LTCP", 4) + "data", true);
  });
  const uint8_t message[] = {1, 2, 3};
  for (int i = 0; i < 1000; ++i) {
    Receiver receiver;
    const auto transfer = std::make_unique<TransferTcp>(receiver);
    ASSERT_EQ(transfer->Connect("127.0.0.1", server.port(), ""), 0);
    transfer->SendData(message);
    transfer->Close();
    EXPECT_LE(receiver.CountDisconnects(), 1);
  }
}

}  // namespace
}  // namespace device_link
