#include "device_link/bubble/vcon.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <latch>

#include "base/bytes.h"
#include "base/socket.h"
#include "test_devices/tcp_server.h"

namespace device_link {
namespace {

// Answers the first message and closes the connection.
class ShortSession final : public test_devices::Session {
 public:
  explicit ShortSession(test_devices::Link& link) : Session(link) {}

 private:
  size_t ConsumeMessage(std::string_view received) override {
    link_.Send("answer");
    link_.Close();
    return received.size();
  }
};

class DataRecorder {
 public:
  void OnVconRecv(std::span<const uint8_t> data) {
    received_.append(data.begin(), data.end());
    if (data.empty()) ended_.set_value(received_);
  }
  std::string WaitForEnd() { return ended_.get_future().get(); }

 private:
  std::string received_;
  std::promise<std::string> ended_;
};

TEST(BubbleVcon, AVconThatTheDeviceClosesIsReportedAndRejectsData) {
  test_devices::TcpServer server(
      0, [](test_devices::Link& link) { return std::make_unique<ShortSession>(link); });
  const sockaddr_in address = *base::ResolveIpv4("127.0.0.1", server.port());
  DataRecorder listener;
  VconOverBubble vcons([&](int vcon, std::span<const uint8_t> data) {
    if (vcon == 1) listener.OnVconRecv(data);
  });
  ASSERT_EQ(vcons.VconCreate(1, "clock", address), 0);
  EXPECT_EQ(vcons.VconSend(1, base::AsBytes("question")), 0);
  EXPECT_EQ(listener.WaitForEnd(), "answer");

  EXPECT_EQ(vcons.VconSend(1, base::AsBytes("question")), -1);
  EXPECT_EQ(vcons.VconCreate(2, "clock", address), 0);
  EXPECT_EQ(vcons.VconDestroy(1), 0);
  EXPECT_EQ(vcons.VconSend(1, base::AsBytes("question")), -1);
  EXPECT_EQ(vcons.VconDestroy(1), 0);
  vcons.Close();
  EXPECT_EQ(vcons.VconSend(2, base::AsBytes("question")), -1);
  EXPECT_EQ(vcons.VconCreate(3, "late", address), -1);
}

TEST(BubbleVcon, AVconCanBeDestroyedInItsCallback) {
  test_devices::TcpServer server(
      0, [](test_devices::Link& link) { return std::make_unique<ShortSession>(link); });
  const sockaddr_in address = *base::ResolveIpv4("127.0.0.1", server.port());
  std::atomic<int> calls = 0;
  std::latch destroyed(1);
  VconOverBubble vcons([&](int vcon, std::span<const uint8_t>) {
    ++calls;
    EXPECT_EQ(vcons.VconDestroy(vcon), 0);
    destroyed.count_down();
  });
  ASSERT_EQ(vcons.VconCreate(1, "clock", address), 0);
  EXPECT_EQ(vcons.VconSend(1, base::AsBytes("question")), 0);
  destroyed.wait();
  EXPECT_EQ(vcons.VconSend(1, base::AsBytes("question")), -1);
  vcons.Close();
  EXPECT_EQ(calls, 1);
}

TEST(BubbleVcon, ClosedVconsDontCountTowardsTheLimit) {
  test_devices::TcpServer server(
      0, [](test_devices::Link& link) { return std::make_unique<ShortSession>(link); });
  const sockaddr_in address = *base::ResolveIpv4("127.0.0.1", server.port());
  constexpr int kMaxVcons = 100;
  std::latch closedVcons(kMaxVcons / 2);
  VconOverBubble vcons([&](int, std::span<const uint8_t> data) {
    if (data.empty()) closedVcons.count_down();
  });
  for (int vcon = 0; vcon < kMaxVcons; ++vcon) {
    ASSERT_EQ(vcons.VconCreate(vcon, "clock", address), 0);
  }
  EXPECT_EQ(vcons.VconCreate(kMaxVcons, "too many", address), -1);
  for (int vcon = 0; vcon < kMaxVcons / 2; ++vcon) vcons.VconSend(vcon, base::AsBytes("question"));
  closedVcons.wait();
  for (int vcon = kMaxVcons; vcon < kMaxVcons + kMaxVcons / 4; ++vcon) {
    EXPECT_EQ(vcons.VconCreate(vcon, "clock", address), 0);
  }
}

}  // namespace
}  // namespace device_link
