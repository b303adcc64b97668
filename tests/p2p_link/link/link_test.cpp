// Tests links to a device whose address is known.
#include <gtest/gtest.h>

#include <future>

#include "base/bytes.h"
#include "base/settings.h"
#include "base/udp.h"
#include "link_listener.h"
#include "test_devices/link_device.h"
#include "test_devices/wire.h"

namespace {

using namespace std::chrono_literals;
using test_devices::LinkClient;
using test_devices::LinkDevice;

constexpr uint32_t kPing = 17;
constexpr uint32_t kPong = 18;
constexpr uint32_t kOpen = 20;
constexpr uint32_t kClose = 22;
constexpr char kLocalhost[] = "127.0.0.1";

void Echo(LinkClient& client, std::string_view message) {
  client.Send(message);
}

std::string Pattern(size_t size) {
  std::string text(size, '\0');
  for (size_t i = 0; i < size; ++i) text[i] = static_cast<char>(i * 31 + i / 251);
  return text;
}

// Sets the kind of link that is allowed. Must be created before any thread reads the settings.
struct LinkTypeSetting {
  explicit LinkTypeSetting(int linkType) {
    base::Settings settings;
    settings.linkType = linkType;
    base::SetSettings(settings);
  }
  ~LinkTypeSetting() { base::SetSettings({}); }
};

// The parameter is the setting linkType: 0 connects over TCP, and 1 over UDP.
class DirectLink : public testing::TestWithParam<int> {
 protected:
  int Connect() { return link->Connect("", kLocalhost, device.port(), 5s); }
  bool Send(std::string_view message) { return link->Send(base::AsBytes(message), false); }

  const LinkTypeSetting linkTypeSetting{GetParam()};
  std::promise<std::string> pongPayload;
  LinkDevice device{Echo, [this](LinkClient&, uint32_t command, std::string_view payload) {
                      if (command == kPong) pongPayload.set_value(std::string(payload));
                    }};
  LinkListener listener;
  std::unique_ptr<p2p_link::Link> link = p2p_link::CreateClientLink(listener);
};

INSTANTIATE_TEST_SUITE_P(Ways, DirectLink, testing::Values(0, 1),
                         [](const auto& info) { return info.param == 0 ? "Tcp" : "Udp"; });

TEST_P(DirectLink, TransmitsMessagesOfAnySizeInBothDirections) {
  ASSERT_EQ(Connect(), 0);
  EXPECT_EQ(link->linkTypeName(), GetParam() == 0 ? "IpTcp" : "IpUdp");
  for (const size_t size : {1u, 93u, 94u, 446u, 10'208u}) {
    ASSERT_TRUE(Send(Pattern(size)));
    EXPECT_EQ(listener.WaitForMessage(), Pattern(size)) << size;
  }
  // Longer messages arrive at the device in several parts, because devices accept at most 10,240
  // bytes. Devices can send longer messages.
  ASSERT_TRUE(Send(Pattern(600'000)));
  std::string echo;
  while (echo.size() < 600'000) echo += listener.WaitForMessage();
  EXPECT_TRUE(echo == Pattern(600'000));
  device.ForEachLink([](LinkClient& client) { client.Send(Pattern(113'698)); });
  EXPECT_TRUE(listener.WaitForMessage() == Pattern(113'698));
}

TEST_P(DirectLink, ReportsBandwidthStatistics) {
  const auto expectTraffic = [&](int size) {
    ASSERT_EQ(Connect(), 0);
    ASSERT_TRUE(Send(Pattern(size)));
    const iot_bandwidth_stat_t traffic = listener.WaitForTraffic(size);
    EXPECT_EQ(traffic.rx_total, size);
    EXPECT_EQ(traffic.tx_total, size);
    EXPECT_GT(traffic.rx_max, 1'000);
    EXPECT_LE(traffic.rx_avg, size);
    EXPECT_LE(traffic.rx_min, traffic.rx_max);
  };
  expectTraffic(100'000);
  device.DropConnections();
  listener.WaitForClose();
  expectTraffic(200'000);
}

TEST_P(DirectLink, AnswersPings) {
  ASSERT_EQ(Connect(), 0);
  device.ForEachLink(
      [](LinkClient& client) { client.SendPacket(kPing, 41, std::string(96, '\0')); });
  EXPECT_EQ(pongPayload.get_future().get(), test_devices::LittleEndian(42) + std::string(64, '\0'));
}

TEST_P(DirectLink, ReportsWhenTheDeviceClosesOrLosesTheLink) {
  ASSERT_EQ(Connect(), 0);
  device.ForEachLink([](LinkClient& client) { client.SendPacket(22, 0, {}); });
  EXPECT_EQ(listener.WaitForClose(), -101);
  EXPECT_FALSE(Send("too late"));
  EXPECT_EQ(Connect(), 0) << "the same link can connect again";
  ASSERT_TRUE(Send("hello"));
  EXPECT_EQ(listener.WaitForMessage(), "hello");

  LinkListener secondListener;
  link = p2p_link::CreateClientLink(secondListener);
  ASSERT_EQ(Connect(), 0);
  device.DropConnections();
  EXPECT_EQ(secondListener.WaitForClose(), -100);
}

TEST_P(DirectLink, NotifiesTheDeviceWhenClosed) {
  ASSERT_EQ(Connect(), 0);
  ASSERT_TRUE(device.WaitForLinks(1, 10s));
  link->Close();
  EXPECT_TRUE(device.WaitForLinks(0, 10s));
  EXPECT_EQ(Connect(), -1);
}

TEST_P(DirectLink, FailsWithoutADevice) {
  uint16_t port = 0;
  { port = LinkDevice(Echo).port(); }
  EXPECT_EQ(link->Connect("", kLocalhost, port, 5s), -332);
  EXPECT_EQ(link->Connect("", "", 0, 5s), -1);
}

// The client closes the link while it waits for the device's answer. The device may have opened the
// link already, so it must be notified.
TEST_P(DirectLink, NotifiesTheDeviceWhenClosedBeforeTheLinkIsOpen) {
  std::promise<void> openReceived;
  std::promise<void> closeReceived;
  LinkDevice slowDevice({}, {}, [&](LinkClient&, std::string_view packet) {
    const uint32_t command = test_devices::ReadLittle32(packet, 4);
    if (command == kOpen) openReceived.set_value();
    if (command == kClose) closeReceived.set_value();
    return true;
  });
  const auto result = std::async(
      std::launch::async, [&] { return link->Connect("", kLocalhost, slowDevice.port(), 5s); });
  openReceived.get_future().wait();
  link->Close();
  EXPECT_EQ(closeReceived.get_future().wait_for(10s), std::future_status::ready);
}

TEST_P(DirectLink, StopsConnectingWhenClosed) {
  base::UdpSocket silentDevice;
  const auto result = std::async(
      std::launch::async, [&] { return link->Connect("", kLocalhost, silentDevice.port(), 5s); });
  const auto start = base::Clock::now();
  link->Close();
  EXPECT_LT(base::Clock::now() - start, 2s);
  EXPECT_NE(result.wait_for(10s), std::future_status::timeout);
}

// The senders wait for free space in the send queue, but a device that has vanished never
// acknowledges any data.
TEST(UdpLink, CloseReleasesWaitingSenders) {
  const LinkTypeSetting linkTypeSetting(1);
  LinkListener listener;
  LinkDevice device(Echo);
  const auto link = p2p_link::CreateClientLink(listener);
  ASSERT_EQ(link->Connect("", kLocalhost, device.port(), 5s), 0);
  device.LoseEveryNthDatagram(1);
  const auto sender = std::async(std::launch::async, [&] {
    while (link->Send(base::AsBytes(Pattern(100'000)), false)) {
    }
  });
  EXPECT_EQ(sender.wait_for(500ms), std::future_status::timeout);
  link->Close();
  EXPECT_EQ(sender.wait_for(1s), std::future_status::ready);
}

TEST(UdpLink, DeliversAllMessagesDespitePacketLoss) {
  const LinkTypeSetting linkTypeSetting(1);
  LinkListener listener;
  LinkDevice device(Echo);
  const auto link = p2p_link::CreateClientLink(listener);
  device.LoseEveryNthDatagram(5);
  ASSERT_EQ(link->Connect("", kLocalhost, device.port(), 5s), 0);
  for (int i = 0; i < 20; ++i) {
    ASSERT_TRUE(link->Send(base::AsBytes(Pattern(10'000 + i)), false));
  }
  for (int i = 0; i < 20; ++i) EXPECT_TRUE(listener.WaitForMessage() == Pattern(10'000 + i)) << i;
}

}  // namespace
