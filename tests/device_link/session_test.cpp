// Tests P2PSession with a client and a device that the test controls.
#include "device_link/api/p2p_session.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <future>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "application.h"
#include "base/bytes.h"
#include "idle_protocol.h"

namespace device_link {
namespace {

// The name of a program on FakeDevice. When a client opens a vcon to this program, the device sends
// a greeting, but then refuses the vcon.
constexpr char kRefusedProgram[] = "refused";

// A device that connects immediately. When a vcon is opened, the device sends a greeting over it,
// even before VconCreate has returned.
class FakeDevice final : public IdleProtocol {
 public:
  explicit FakeDevice(ProtocolSink& sink) : IdleProtocol("fake"), sink_(sink) {}
  ~FakeDevice() override {
    // The greeters use sink_ through this object, so they must end first. Destroying a joinable
    // std::thread would also end the program.
    for (std::thread& greeter : greeters_) greeter.join();
  }

  LoginResult CheckUser(const std::string&, const std::string&) override {
    // Counts down and lets logins through once the count is used up. With ignoredLogins = 1, the
    // first login finds 1 > 0 and gets no answer; the second finds 0 > 0 false and is accepted.
    return ignoredLogins-- > 0 ? LoginResult::kNoAnswer : LoginResult::kAccepted;
  }
  int OpenChannel(int, int, bool open) override {
    if (open) return 0;
    ++closeRequests;
    return closeRequests == 1 ? -1 : 0;
  }
  int VconCreate(int vcon, const std::string& program) override {
    // The lambda copies the program name, because the caller's string may be gone when the thread
    // runs.
    greeters_.emplace_back(
        [=, this] { sink_.OnVconRecv(vcon, base::AsBytes("hello from " + program)); });
    // The 50 ms give the greeting time to arrive before the refusal, so that a receiver can be
    // busy when VconCreate fails.
    std::this_thread::sleep_for(std::chrono::milliseconds(program == kRefusedProgram ? 50 : 0));
    return program == kRefusedProgram ? -1 : 0;
  }
  int VconDestroy(int vcon) override {
    destroyedVcons.push_back(vcon);
    return 0;
  }

  int ignoredLogins = 0;  // how many logins the device ignores before it answers one
  std::vector<int> destroyedVcons;
  int closeRequests = 0;  // how many requests to close a stream have arrived; the first one fails

 private:
  ProtocolSink& sink_;
  std::vector<std::thread> greeters_;
};

// A client whose Connect succeeds at once with a new FakeDevice; a null device_ means that there
// is no connection. If losesDevice is set, a thread drops the device right after Connect, in a
// race with the caller. Only LoseDevice reports the end to the sink; BeginClose and Close drop the
// device silently.
class FakeClient final : public DeviceClient {
 public:
  FakeClient(ClientSink& sink, bool losesDevice) : sink_(sink), losesDevice_(losesDevice) {}
  ~FakeClient() override { Close(); }

  int Connect(const std::string&, const std::string&, uint16_t) override {
    // The thread of an earlier Connect must end first: otherwise it could remove the new device,
    // and assigning to a joinable std::thread ends the program.
    if (lossThread_.joinable()) lossThread_.join();
    {
      const std::lock_guard lock(mutex_);
      device_ = std::make_shared<FakeDevice>(sink_);
    }
    if (losesDevice_) lossThread_ = std::thread([this] { LoseDevice(); });
    return 0;
  }
  // Runs on lossThread_, or on a test's own thread to lose the device at a chosen moment. The lock
  // is released before OnClose, so that the sink can call methods that lock mutex_, such as
  // GetConnectedProtocol, without a deadlock.
  void LoseDevice() {
    {
      const std::lock_guard lock(mutex_);
      device_ = nullptr;
    }
    sink_.OnClose(nullptr);
  }
  void BeginClose() override {
    const std::lock_guard lock(mutex_);
    device_ = nullptr;
  }
  void Close() override {
    // Joins before locking: LoseDevice needs mutex_, so joining while holding it could wait
    // forever.
    if (lossThread_.joinable()) lossThread_.join();
    const std::lock_guard lock(mutex_);
    device_ = nullptr;
  }
  std::shared_ptr<Protocol> GetConnectedProtocol() override {
    const std::lock_guard lock(mutex_);
    // The caller shares ownership, so a device that it holds stays alive after the client has
    // dropped it.
    return device_;
  }
  void SetTcptServer(const std::string&, uint16_t) override {}

 private:
  ClientSink& sink_;
  const bool losesDevice_;
  std::thread lossThread_;
  std::mutex mutex_;
  std::shared_ptr<Protocol> device_;  // guarded by mutex_
};

P2PSession::ClientFactory MakeClientFactory(bool losesDevice) {
  return [=](ClientSink& sink) { return std::make_unique<FakeClient>(sink, losesDevice); };
}

// Records the events of the connection and the data of its vcons.
class Listener final : public SessionEvents {
 public:
  std::vector<std::string> Events() {
    const std::lock_guard lock(mutex_);
    return events_;
  }
  bool WaitForEvent(const std::string& event) {
    std::unique_lock lock(mutex_);
    // Searches all events recorded so far, so an event that came before this call counts too.
    // Returns false after 30 s.
    return added_.wait_for(lock, std::chrono::seconds(30),
                           [&] { return std::ranges::find(events_, event) != events_.end(); });
  }

 private:
  void OnConnect(P2PSession&, const char* method) override {
    Add("connect " + std::string(method));
  }
  void OnDisconnect(P2PSession&, int reason) override {
    Add("disconnect " + std::to_string(reason));
  }
  void OnVconRecv(VCON_HANDLE&, std::span<const uint8_t> data) override {
    Add("vcon " + std::string(base::AsText(data)));
  }

  void Add(std::string event) {
    const std::lock_guard lock(mutex_);
    events_.push_back(std::move(event));
    added_.notify_all();
  }

  std::mutex mutex_;
  std::condition_variable added_;
  std::vector<std::string> events_;  // guarded by mutex_
};

TEST(Session, ImmediateDisconnectIsReportedExactlyOnce) {
  // The loss races with Connect and Close, so many rounds are needed to meet different orders of
  // events.
  for (int i = 0; i < 200; ++i) {
    Listener listener;
    const auto session = P2PSession::Create(listener, MakeClientFactory(true));
    session->Connect("", "device", 80);
    session->Connect("", "device", 80);
    session->Close();
    bool isConnected = false;
    for (const std::string& event : listener.Events()) {
      if (event == "disconnect 3") {
        EXPECT_FALSE(isConnected);
      }
      if (event == "disconnect 5") {
        EXPECT_TRUE(isConnected);
      }
      // True only directly after a connect. A second "disconnect 5" in a row would therefore fail
      // above, and a connect without a later event fails after the loop.
      isConnected = event == "connect fake";
    }
    EXPECT_FALSE(isConnected);
  }
}

TEST(Session, SecondConnectOnlyRequiresANewLogin) {
  Listener listener;
  const auto session = P2PSession::Create(listener, MakeClientFactory(false));
  EXPECT_EQ(session->Connect("", "device", 80), 0);
  const auto protocol = session->GetConnectedProtocol();
  EXPECT_EQ(session->Login("admin", "pw"), 0);
  EXPECT_EQ(session->Connect("", "another device", 80), 0);
  // The protocol is the same object, so the second call kept the connection although it named
  // another device. It's still reported as a connect, which makes two events.
  EXPECT_EQ(session->GetConnectedProtocol(), protocol);
  EXPECT_FALSE(session->IsLoggedIn());
  EXPECT_EQ(std::ranges::count(listener.Events(), "connect fake"), 2);
  session->Close();
}

TEST(Session, VconsReceiveTheDataOfTheirPrograms) {
  Listener listener;
  const auto session = P2PSession::Create(listener, MakeClientFactory(false));
  EXPECT_EQ(session->CreateVcon("early"), nullptr);
  session->Connect("", "device", 80);
  EXPECT_TRUE(session->CreateVcon("clock"));
  EXPECT_TRUE(listener.WaitForEvent("vcon hello from clock"));

  std::promise<std::string> received;
  std::promise<void> ended;
  const VCON_HANDLE* vcon = session->CreateVcon("records", [&](std::span<const uint8_t> data) {
    // Empty data tells the receiver that the connection has ended. Setting a promise twice throws,
    // so this receiver tolerates just one greeting and one end.
    data.empty() ? ended.set_value() : received.set_value({data.begin(), data.end()});
  });
  EXPECT_EQ(received.get_future().get(), "hello from records");
  // This receiver fails the test if it gets empty data: a vcon that the application destroys
  // itself must not be told of an end.
  const VCON_HANDLE* destroyed = session->CreateVcon(
      "gone", [](std::span<const uint8_t> data) { EXPECT_FALSE(data.empty()); });
  EXPECT_EQ(session->DestroyVcon(destroyed), 0);
  EXPECT_EQ(session->DestroyVcon(destroyed), -1);
  EXPECT_TRUE(session->HasVcon(vcon));

  // "clock" and "records" are still open and "gone" has been destroyed, so the loop adds 30 vcons
  // to reach 32. The next one is refused.
  for (int vconCount = 2; vconCount < 32; ++vconCount) EXPECT_TRUE(session->CreateVcon("more"));
  EXPECT_FALSE(session->CreateVcon("too many"));
  static_cast<FakeClient&>(session->client()).LoseDevice();
  ended.get_future().get();
  EXPECT_EQ(session->CreateVcon("late"), nullptr);
  session->DestroyVcon(vcon);
  session->Close();
}

// The caller may delete the data that the receiver uses as soon as CreateVcon returns.
TEST(Session, RefusedVconWaitsForItsReceiver) {
  Listener listener;
  const auto session = P2PSession::Create(listener, MakeClientFactory(false));
  session->Connect("", "device", 80);
  std::atomic<int> begun = 0, ended = 0;
  EXPECT_FALSE(session->CreateVcon(kRefusedProgram, [&](auto) {
    ++begun;
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    ++ended;
  }));
  // The refusal comes after about 50 ms, but the receiver needs 200 ms. If CreateVcon returned
  // without waiting, begun would be 1 and ended still 0.
  EXPECT_EQ(begun, ended);
  session->Close();
}

// The program on the device may send data immediately, and the callback that receives it may wait
// for the thread that opens the vcon.
TEST(Session, RefusedVconDoesNotWaitForCallbacks) {
  struct BlockingEvents final : SessionEvents {
    void OnVconRecv(VCON_HANDLE&, std::span<const uint8_t>) override {
      // Blocks while the test holds the lock around CreateVcon. If CreateVcon waited for this
      // callback, neither thread could go on, and RunWithTimeout would report it.
      const std::lock_guard guard(lock);
    }
    std::mutex lock;
  } events;
  const auto session = P2PSession::Create(events, MakeClientFactory(false));
  session->Connect("", "device", 80);
  RunWithTimeout(std::chrono::seconds(10), "opening a refused vcon", [&] {
    const std::lock_guard guard(events.lock);
    EXPECT_FALSE(session->CreateVcon(kRefusedProgram));
  });
  session->Close();
}

TEST(Session, VconOpenedInOnConnectIsNotifiedOfTheDisconnect) {
  struct Opener final : SessionEvents {
    void OnConnect(P2PSession& session, const char*) override {
      std::promise<void> ended;
      session.CreateVcon("records", [&](std::span<const uint8_t> data) {
        if (data.empty()) ended.set_value();
      });
      // The device is lost while OnConnect is still running, so the new vcon must get its empty
      // data before Connect returns. Connect then fails, as the connection is already gone.
      static_cast<FakeClient&>(session.client()).LoseDevice();
      EXPECT_EQ(ended.get_future().wait_for(std::chrono::seconds(10)), std::future_status::ready);
    }
  } opener;
  const auto session = P2PSession::Create(opener, MakeClientFactory(false));
  EXPECT_EQ(session->Connect("", "device", 80), -1);
  session->Close();
}

TEST(Session, StreamThatIsStillOpenCanBeClosedAgain) {
  Listener listener;
  const auto session = P2PSession::Create(listener, MakeClientFactory(false));
  session->Connect("", "device", 80);
  const auto device = std::static_pointer_cast<FakeDevice>(session->GetConnectedProtocol());
  session->Login("admin", "pw");
  EXPECT_EQ(session->OpenChannel(2, 1), 0);
  // The device refuses the first request, so the stream stays open and the second call sends
  // another one. That one succeeds, so the third call sends nothing and the count stays at 2.
  for (int closeRequests : {1, 2, 2}) {
    session->CloseChannel();
    EXPECT_EQ(device->closeRequests, closeRequests);
  }
  session->Close();
}

TEST(Session, UnansweredLoginIsRepeatedOnce) {
  // The user "admin" and the password "pw", encrypted with a key of zeros.
  constexpr char kToken[] = "tzhNXw0RMePD9O66IDkDTg==";
  constexpr int kNoAnswer = 1;
  Listener listener;
  const auto session = P2PSession::Create(listener, MakeClientFactory(false));
  session->Connect("", "device", 80);
  const auto device = std::static_pointer_cast<FakeDevice>(session->GetConnectedProtocol());
  // With one lost login, the repetition is accepted. With two, both attempts go unanswered and the
  // call gives up.
  for (const auto& [lostLogins, result] : {std::pair{0, 0}, {1, 0}, {2, kNoAnswer}}) {
    device->ignoredLogins = lostLogins;
    EXPECT_EQ(session->ConnectWithToken("", "device", 80, kToken), result) << lostLogins;
  }
  session->Close();
}

// An application may close the vcons of a lost connection after it has connected again.
TEST(Session, VconHandlesOfALostConnectionStayInvalid) {
  Listener listener;
  const auto session = P2PSession::Create(listener, MakeClientFactory(false));
  auto& client = static_cast<FakeClient&>(session->client());
  session->Connect("", "device", 80);
  std::vector<VCON_HANDLE*> oldVcons;
  // Both connections use all 32 vcons, so if handles were mere slot numbers, each old one would
  // now match a new vcon.
  for (int i = 0; i < 32; ++i) oldVcons.push_back(session->CreateVcon("old"));
  client.LoseDevice();
  session->Connect("", "device", 80);
  std::vector<VCON_HANDLE*> newVcons;
  for (int i = 0; i < 32; ++i) newVcons.push_back(session->CreateVcon("new"));
  for (VCON_HANDLE* vcon : oldVcons) {
    EXPECT_EQ(session->SendOverVcon(vcon, {}), -1);
    EXPECT_EQ(session->DestroyVcon(vcon), -1);
  }
  // The device has received no request to destroy a vcon, so the stale handles were rejected
  // before they reached it.
  EXPECT_TRUE(
      std::static_pointer_cast<FakeDevice>(client.GetConnectedProtocol())->destroyedVcons.empty());
  for (VCON_HANDLE* vcon : newVcons) EXPECT_TRUE(session->HasVcon(vcon));
  session->Close();
}

}  // namespace
}  // namespace device_link
