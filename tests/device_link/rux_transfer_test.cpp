// Tests TransferRux, which exchanges messages with a device over a RUX stream, with both versions
// of RUX.
#include "device_link/transfer/rux.h"

#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "test_rux/test_endpoint.h"
#include "transfer_peers.h"

namespace device_link {
namespace {

using rux::Version;

// Both ends take their RUX version from GetParam(), so each test body runs once per version.
// transfer_ refers to receiver_ and is declared last, so it's destroyed first.
class RuxTransferTest : public testing::TestWithParam<Version> {
 protected:
  void SetUp() override {
    // sin_port is in network byte order, so ntohs is needed. A failed ASSERT in SetUp keeps the
    // test body from running without a connection.
    ASSERT_EQ(transfer_.Connect("127.0.0.1", ntohs(device_.address().sin_port), ""), 0);
  }

  rux::TestEndpoint device_{GetParam()};
  Receiver receiver_;
  TransferRux transfer_{receiver_, base::UdpSocket(), GetParam()};
};

INSTANTIATE_TEST_SUITE_P(Versions, RuxTransferTest, testing::Values(Version::kOne, Version::kTwo),
                         rux::VersionName);

// The send buffer is small, but in version 2 it grows with the speed.
TEST_P(RuxTransferTest, SendsMegabytesInSeconds) {
  const size_t messageCount = GetParam() == Version::kOne ? 100 : 10'000;
  const std::string message(1000, 'm');
  for (size_t i = 0; i < messageCount; ++i) {
    ASSERT_EQ(transfer_.SendData(base::AsBytes(message)), 0);
  }
  EXPECT_EQ(device_.WaitForData(messageCount).size(), messageCount);
}

TEST_P(RuxTransferTest, IgnoresStreamsFromOtherHosts) {
  rux::TestEndpoint unknownHost(GetParam());
  IRuxTcp* const stream = device_.WaitForStream();
  // The device's stream knows the address that the client sends from, which lets the unknown host
  // aim at the client's own port.
  const sockaddr_in client = *reinterpret_cast<sockaddr_in*>(stream->GetRemoteAddr());
  unknownHost.Connect(client);
  // The foreign stream has to break before the device sends. The checks below then show that the
  // first stream outlived the attempt.
  unknownHost.WaitForBroken();
  EXPECT_TRUE(rux::Send(stream, "from the device"));
  device_->Dettach();
  EXPECT_THAT(receiver_.WaitForDisconnect(), testing::ElementsAre("from the device"));
  EXPECT_EQ(transfer_.SendData(base::AsBytes("late")), -1);
}

TEST_P(RuxTransferTest, ADeviceThatStopsRespondingIsLost) {
  constexpr std::chrono::seconds kTimeout{3};
  std::atomic<bool> isAlive = true;
  base::UdpSocket clientSocket, deviceSocket;
  // This thread relays datagrams between the transfer and device_. Stopping it silences the device
  // without closing a stream, as if the device had vanished.
  std::thread forwardThread([&, device = device_.address()] {
    sockaddr_in client{};
    while (isAlive) {
      // Each Receive waits at most about 1 ms, so that one thread can serve both directions and
      // soon notices a change of isAlive.
      const auto getDeadline = [] { return base::Clock::now() + base::milliseconds(1); };
      if (const auto datagram = clientSocket.Receive(getDeadline())) {
        client = datagram->from;
        deviceSocket.Send(datagram->data, device);
      }
      if (const auto datagram = deviceSocket.Receive(getDeadline()))
        clientSocket.Send(datagram->data, client);
    }
  });
  Receiver receiver;
  TransferRux transfer(receiver, base::UdpSocket(), GetParam(), {}, kTimeout);
  EXPECT_EQ(transfer.Connect("127.0.0.1", clientSocket.port(), ""), 0);
  EXPECT_EQ(transfer.SendData(base::AsBytes("hello")), 0);
  // The pause is one second longer than kTimeout, 4 s in all, so a transfer that took missing data
  // for a lost device would have disconnected by now.
  std::this_thread::sleep_for(kTimeout + std::chrono::seconds(1));
  EXPECT_EQ(receiver.CountDisconnects(), 0) << "the device has nothing to send, but still responds";
  isAlive = false;
  // The relay has ended before the clock starts, so no late datagram can postpone the loss.
  forwardThread.join();
  const auto start = base::Clock::now();
  receiver.WaitForDisconnect();
  EXPECT_LT(base::Clock::now() - start, std::chrono::seconds(8))
      << "the RUX library itself times out after 10 s";
}

// The peer listens on all addresses of this machine, and answers from the address that the system
// chooses.
TEST_P(RuxTransferTest, RejectsAnAnswerFromAnotherAddress) {
  rux::TestEndpoint peer(GetParam());
  peer->Create(nullptr, 0);
  TransferRux transfer(receiver_, base::UdpSocket(), GetParam());
  testing::internal::CaptureStderr();
  EXPECT_EQ(transfer.Connect("127.0.0.2", ntohs(peer.address().sin_port), ""), -1);
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              testing::ContainsRegex(GetParam() == Version::kOne
                                         ? "RUXTcp.*OnStreamConnect: dummy <127.0.0.2"
                                         : "RUX2Tcp.*OnStreamConnect: dummy <127.0.0.2"));
  // Waits up to 1000 * 10 ms = 10 s for the second attempt.
  for (int i = 0; i < 1000 && peer.connectedCount() < 2; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_GT(peer.connectedCount(), 1u) << "the client tries again";
  EXPECT_EQ(transfer.SendData(base::AsBytes("hello")), -1);
}

}  // namespace
}  // namespace device_link
