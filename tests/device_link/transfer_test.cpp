#include "device_link/transfer/tcp.h"

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "transfer_peers.h"

namespace device_link {
namespace {

std::string MakeHeader(std::string_view magic, size_t length) {
  std::string header(magic);
  base::AppendBigEndian32(header, static_cast<uint32_t>(length));
  return header;
}

TEST(TcpTransfer, AcceptsMessagesUpToFourMegabytes) {
  constexpr size_t kMaxLength = 4 << 20;
  const std::string validMessages =
      MakeHeader("LTCP", 0) + MakeHeader("LTCP", kMaxLength) + std::string(kMaxLength, 'm');
  for (const std::string& invalidMessage :
       {MakeHeader("LTCP", kMaxLength + 1), MakeHeader("ltcp", 4) + "data"}) {
    test_devices::TcpServer server(0, [&](test_devices::Link& link) {
      return std::make_unique<GreetingSession>(link, validMessages + invalidMessage, false);
    });
    Receiver receiver;
    const auto transfer = std::make_unique<TransferTcp>(receiver);
    ASSERT_EQ(transfer->Connect("127.0.0.1", server.port(), ""), 0);
    EXPECT_EQ(receiver.WaitForDisconnect(),
              (std::vector<std::string>{"", std::string(kMaxLength, 'm')}));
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
