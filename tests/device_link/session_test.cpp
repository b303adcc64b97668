// One connection of the API over a client that does what the test says.
#include "device_link/api/session.h"

#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "application.h"
#include "base/bytes.h"
#include "idle_protocol.h"

namespace device_link {
namespace {

// A device that is there at once, and whose applications greet whoever opens a channel to them
// before the channel's id is known.
class FakeDevice final : public IdleProtocol {
 public:
  explicit FakeDevice(ProtocolSink& sink) : IdleProtocol("fake"), sink_(sink) {}
  ~FakeDevice() override {
    for (std::thread& greeter : greeters_) greeter.join();
  }

  int VconCreate(const std::string& app) override {
    const int id = ++lastId_;
    greeters_.emplace_back([=, this] { sink_.OnVconRecv(id, base::AsBytes("hello from " + app)); });
    std::this_thread::yield();
    return id;
  }
  int VconDestroy(int) override { return 0; }

 private:
  ProtocolSink& sink_;
  int lastId_ = 0;
  std::vector<std::thread> greeters_;
};

class FakeClient final : public IClient {
 public:
  FakeClient(ProtocolSink& sink, bool losesDevice) : sink_(sink), losesDevice_(losesDevice) {}
  ~FakeClient() override { Close(); }

  int Connect(const std::string&, const std::string&, uint16_t) override {
    if (loser_.joinable()) loser_.join();
    {
      const std::lock_guard lock(mutex_);
      current_ = std::make_shared<FakeDevice>(sink_);
    }
    if (losesDevice_) loser_ = std::thread([this] { Lose(); });
    return 0;
  }
  void Lose() {
    {
      const std::lock_guard lock(mutex_);
      current_ = nullptr;
    }
    sink_.OnClose(nullptr);
  }
  void Close() override {
    if (loser_.joinable()) loser_.join();
    const std::lock_guard lock(mutex_);
    current_ = nullptr;
  }
  std::shared_ptr<Protocol> Current() override {
    const std::lock_guard lock(mutex_);
    return current_;
  }
  const char* ConnectStepStr(const std::string&) override { return ""; }
  void SetTcptServer(const std::string&, uint16_t) override {}

 private:
  ProtocolSink& sink_;
  const bool losesDevice_;
  std::thread loser_;
  std::mutex mutex_;
  std::shared_ptr<Protocol> current_;  // guarded by mutex_
};

P2PSession::NewClient NewFakeClient(bool losesDevice) {
  return [=](ProtocolSink& sink) { return std::make_unique<FakeClient>(sink, losesDevice); };
}

TEST(Session, DeviceThatLeavesAtOnceHangsNothingAndIsReportedOnce) {
  for (int i = 0; i < 200; ++i) {
    Application application;
    P2PSession session(application.callbacks(), NewFakeClient(true));
    session.Connect("", "device", 80);
    session.Connect("", "device", 80);
    session.Close();
    bool connected = false;
    for (const std::string& event : application.Events()) {
      if (event == "connect fake" || event == "disconnect 3") {
        EXPECT_FALSE(connected);
      }
      if (event == "disconnect 5") {
        EXPECT_TRUE(connected);
      }
      connected = event == "connect fake";
    }
    EXPECT_FALSE(connected);
  }
}

TEST(Session, ChannelsGetWhatTheirApplicationsSay) {
  Application application;
  P2PSession session(application.callbacks(), NewFakeClient(false));
  EXPECT_EQ(session.CreateVcon("early"), nullptr);
  session.Connect("", "device", 80);
  EXPECT_TRUE(session.CreateVcon("clock"));
  EXPECT_TRUE(application.WaitForEvent("vcon hello from clock"));

  std::promise<std::string> received;
  std::promise<void> ended;
  const VCON_HANDLE* vcon = session.CreateVcon("records", [&](std::span<const uint8_t> data) {
    data.empty() ? ended.set_value() : received.set_value({data.begin(), data.end()});
  });
  EXPECT_EQ(received.get_future().get(), "hello from records");
  const VCON_HANDLE* destroyed =
      session.CreateVcon("gone", [](std::span<const uint8_t> data) { EXPECT_FALSE(data.empty()); });
  EXPECT_EQ(session.DestroyVcon(destroyed), 0);
  EXPECT_EQ(session.DestroyVcon(destroyed), -1);
  EXPECT_TRUE(session.HasVcon(vcon));

  for (int used = 2; used < 32; ++used) EXPECT_TRUE(session.CreateVcon("more"));
  EXPECT_FALSE(session.CreateVcon("too many"));
  static_cast<FakeClient&>(session.client()).Lose();
  ended.get_future().get();
  EXPECT_EQ(session.CreateVcon("late"), nullptr);
}

}  // namespace
}  // namespace device_link
