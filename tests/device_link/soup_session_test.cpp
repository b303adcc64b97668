// What all sessions in the device protocol do, over a transfer that does what the test says.
#include "device_link/protocol/soup_session.h"

#include <gtest/gtest.h>

#include <functional>
#include <future>
#include <memory>
#include <string>
#include <thread>

#include "base/bytes.h"
#include "test_devices/camera.h"

namespace device_link {
namespace {

class FakeTransfer final : public Transfer {
 public:
  int Connect(const std::string&, uint16_t, const std::string&) override { return 0; }
  int SendData(std::span<const uint8_t> message) override {
    if (onMessage) onMessage(std::string(base::AsText(message)));
    return 0;
  }
  void TrySend(std::span<const uint8_t> message) override { tried = base::AsText(message); }
  void Close() override {}

  std::function<void(const std::string& message)> onMessage;
  std::string tried;
};

class Session final : public SoupSession {
 public:
  explicit Session(ProtocolSink& sink) : SoupSession(sink) { ConnectToServer("", 0, ""); }
  ~Session() override { Close(); }

  const char* ProtoName() const override { return "test"; }
  int ConnectToServer(const std::string& ip, uint16_t port, const std::string& id) override {
    return ConnectOver(transfer, ip, port, id);
  }
  void Hear(const std::string& xml) {
    constexpr size_t kHead = 8;  // of the message on TCP
    OnPack(base::AsBytes(test_devices::SoupMessage(xml)).subspan(kHead));
  }

  const std::shared_ptr<FakeTransfer> transfer = std::make_shared<FakeTransfer>();
};

struct Nobody : ProtocolSink {};

std::string AlarmAnswer(int ticket, const std::string& status) {
  return "<SOUP version=\"1.1\"><AlarmMsg cmd=\"pull\" ticket=\"" + std::to_string(ticket) +
         "\" status=\"" + status + "\" /></SOUP>";
}

// The device still answers somebody who has given up.
TEST(SoupSession, AnAlarmsAnswerIsTheOneWithItsTicket) {
  Nobody nobody;
  Session session(nobody);
  session.transfer->onMessage = [&](const std::string&) {
    session.Hear(AlarmAnswer(1, "failed"));
    session.Hear(AlarmAnswer(2, "success"));
    session.Hear(AlarmAnswer(3, "failed"));
  };
  EXPECT_EQ(session.PullAlarmMsg("img", 0, 2), 0);
}

// The thread that receives tells it.
TEST(SoupSession, TheRateIsToldWithoutWaitingForWhoSends) {
  Nobody nobody;
  Session session(nobody);
  std::promise<void> begins, ends;
  session.transfer->onMessage = [&](const std::string&) {
    begins.set_value();
    ends.get_future().wait();
  };
  std::thread sender([&] { session.SendData(base::AsBytes("data")); });
  begins.get_future().wait();
  session.ExchangeBandwidth();
  EXPECT_NE(session.transfer->tried.find("<bandwidth "), std::string::npos);
  ends.set_value();
  sender.join();
}

// The answer has come, but the caller hasn't looked yet.
TEST(SoupSession, AHangUpLeavesTheCallItsAnswer) {
  Nobody nobody;
  Session session(nobody);
  session.transfer->onMessage = [&](const std::string& message) {
    if (message.find("hangup") != message.npos) return;
    session.Hear("<SOUP version=\"1.1\"><VoP2P cmd=\"answer\" status=\"ok\" /></SOUP>");
    EXPECT_EQ(session.VoP2PHangup(), 0);
  };
  EXPECT_EQ(session.VoP2PCall(0), 0);
  EXPECT_EQ(session.VoP2PHangup(), -1);
}

}  // namespace
}  // namespace device_link
