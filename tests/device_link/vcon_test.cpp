#include "device_link/bubble/vcon.h"

#include <gtest/gtest.h>

#include <future>

#include "base/bytes.h"
#include "base/socket.h"
#include "test_devices/tcp_server.h"

namespace device_link {
namespace {

// Answers the first message and ends the link.
class ShortSession final : public test_devices::Session {
 public:
  explicit ShortSession(test_devices::Link& link) : Session(link) {}

 private:
  size_t OnMessage(std::string_view received) override {
    link_.Send("answer");
    link_.Close();
    return received.size();
  }
};

class Listener final : public ProtocolSink {
 public:
  void OnVconRecv(int, std::span<const uint8_t> data) override {
    received_.append(data.begin(), data.end());
    if (data.empty()) ended_.set_value(received_);
  }
  std::string WaitForEnd() { return ended_.get_future().get(); }

 private:
  std::string received_;
  std::promise<std::string> ended_;
};

TEST(BubbleVcon, ChannelThatTheDeviceClosesIsReportedAndTakesNothingMore) {
  test_devices::TcpServer server(
      0, [](test_devices::Link& link) { return std::make_unique<ShortSession>(link); });
  const sockaddr_in address = *base::ResolveIpv4("127.0.0.1", server.port());
  Listener listener;
  VconOverBubble vcons(listener);
  const int vcon = vcons.VconCreate("clock", address);
  ASSERT_GE(vcon, 0);
  EXPECT_EQ(vcons.VconSend(vcon, base::AsBytes("question")), 0);
  EXPECT_EQ(listener.WaitForEnd(), "answer");

  const int other = vcons.VconCreate("clock", address);
  EXPECT_NE(other, vcon);
  EXPECT_EQ(vcons.VconDestroy(vcon), 0);
  EXPECT_EQ(vcons.VconSend(vcon, base::AsBytes("question")), -1);
  EXPECT_EQ(vcons.VconDestroy(vcon), 0);
  vcons.Close();
  EXPECT_EQ(vcons.VconSend(other, base::AsBytes("question")), -1);
  EXPECT_EQ(vcons.VconCreate("late", address), -1);
}

}  // namespace
}  // namespace device_link
