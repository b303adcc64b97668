// Tests SoupSession, the base class of all protocols that use SOUP, with a simulated transfer.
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
  void TrySend(std::span<const uint8_t> message) override { triedMessage = base::AsText(message); }
  void Close() override {}

  std::function<void(const std::string& message)> onMessage;
  std::string triedMessage;
};

class Session final : public SoupSession {
 public:
  explicit Session(ProtocolSink& sink) : SoupSession(sink) { ConnectToServer("", 0, ""); }
  ~Session() override { Close(); }

  const char* ProtoName() const override { return "test"; }
  int ConnectToServer(const std::string& ip, uint16_t port, const std::string& id) override {
    return ConnectThrough(transfer, ip, port, id);
  }
  void ReceiveMessage(const std::string& xml) {
    constexpr size_t kHeaderSize = 8;  // size of the header that precedes a message on TCP
    OnPack(base::AsBytes(test_devices::MakeSoupMessage(xml)).subspan(kHeaderSize));
  }

  const std::shared_ptr<FakeTransfer> transfer = std::make_shared<FakeTransfer>();
};

struct IgnoringSink : ProtocolSink {};

std::string MakeAlarmAnswer(int ticket, const std::string& status) {
  return "<SOUP version=\"1.1\"><AlarmMsg cmd=\"pull\" ticket=\"" + std::to_string(ticket) +
         "\" status=\"" + status + "\" /></SOUP>";
}

// The device still answers an earlier request, whose caller has stopped waiting.
TEST(SoupSession, AnAlarmRequestAcceptsOnlyTheAnswerWithItsTicket) {
  IgnoringSink sink;
  Session session(sink);
  session.transfer->onMessage = [&](const std::string&) {
    session.ReceiveMessage(MakeAlarmAnswer(1, "failed"));
    session.ReceiveMessage(MakeAlarmAnswer(2, "success"));
    session.ReceiveMessage(MakeAlarmAnswer(3, "failed"));
  };
  EXPECT_EQ(session.PullAlarmMsg("img", 0, 2), 0);
}

// The rates are sent on the receive thread, which must not wait for other threads.
TEST(SoupSession, DataRatesAreSentWhileAnotherThreadIsSending) {
  IgnoringSink sink;
  Session session(sink);
  std::promise<void> isSending, mayReturn;
  session.transfer->onMessage = [&](const std::string&) {
    isSending.set_value();
    mayReturn.get_future().wait();
  };
  std::thread sender([&] { session.SendData(base::AsBytes("data")); });
  isSending.get_future().wait();
  session.ExchangeBandwidth();
  EXPECT_NE(session.transfer->triedMessage.find("<bandwidth "), std::string::npos);
  mayReturn.set_value();
  sender.join();
}

// The call is answered and ended before VoP2PCall has read the answer.
TEST(SoupSession, HangingUpDoesntRemoveTheAnswerToTheCall) {
  IgnoringSink sink;
  Session session(sink);
  session.transfer->onMessage = [&](const std::string& message) {
    if (message.find("hangup") != message.npos) return;
    session.ReceiveMessage("<SOUP version=\"1.1\"><VoP2P cmd=\"answer\" status=\"ok\" /></SOUP>");
    EXPECT_EQ(session.VoP2PHangup(), 0);
  };
  EXPECT_EQ(session.VoP2PCall(0), 0);
  EXPECT_EQ(session.VoP2PHangup(), -1);
}

}  // namespace
}  // namespace device_link
