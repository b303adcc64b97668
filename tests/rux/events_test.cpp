// Tests applications that close, destroy or wait for an endpoint or a stream inside one of its
// events.
#include <gmock/gmock.h>

#include <future>

#include "test_rux/test_endpoint.h"

namespace rux {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

class EventsTest : public testing::TestWithParam<Version> {};

INSTANTIATE_TEST_SUITE_P(Versions, EventsTest, testing::Values(Version::kOne, Version::kTwo),
                         VersionName);

// Runs an action inside the event that reports the first connected stream.
class OneTimeActor : public IRuxTcpSink {
 public:
  using Action = std::function<void(IRivaRoz& endpoint, IRuxTcp& stream)>;

  OneTimeActor(Version version, Action action)
      : endpoint_(*(version == Version::kOne ? CreateRivaRoz() : RUX2::CreateRivaRoz())),
        action_(std::move(action)) {
    endpoint_.SetSink(this);
    EXPECT_TRUE(endpoint_.Create(localhost, 0));
  }

  void OnStreamConnect(IRuxTcp* stream, int) override {
    if (auto action = std::exchange(action_, nullptr)) {
      const auto actionDone = actionDone_;  // the test may destroy this object after set_value
      action(endpoint_, *stream);
      actionDone->set_value();
    }
  }

  void Connect(const sockaddr_in& to) {
    endpoint_.Connect(localhost, ntohs(to.sin_port), 0, 0, 0, 50, nullptr, nullptr, nullptr);
  }
  bool WaitForAction() {
    return actionDone_->get_future().wait_for(seconds(60)) == std::future_status::ready;
  }
  IRivaRoz& endpoint() { return endpoint_; }

  char localhost[10] = "127.0.0.1";

 private:
  IRivaRoz& endpoint_;
  Action action_;
  const std::shared_ptr<std::promise<void>> actionDone_ = std::make_shared<std::promise<void>>();
};

TEST_P(EventsTest, CanDestroyTheEndpoint) {
  TestEndpoint server(GetParam());
  OneTimeActor client(GetParam(), [](IRivaRoz& endpoint, IRuxTcp&) { endpoint.Destroy(); });
  client.Connect(server.address());
  EXPECT_TRUE(client.WaitForAction());
  server.WaitForBroken();
}

// The event reports that a stream of the closed endpoint can't connect.
TEST_P(EventsTest, CanDestroyAClosedEndpoint) {
  TestEndpoint server(GetParam());
  OneTimeActor client(GetParam(), [](IRivaRoz& endpoint, IRuxTcp&) { endpoint.Destroy(); });
  client.endpoint().Dettach();
  client.endpoint().SetConnectTimeOut(1);
  client.Connect(server.address());
  EXPECT_TRUE(client.WaitForAction());
}

// When Destroy returns inside an event, no other event may be running or begin. The application can
// then free the objects that its events use.
TEST_P(EventsTest, EndBeforeDestroyReturnsInsideAnEvent) {
  struct Reader : IRuxTcpSink {
    void OnStreamRead(IRuxTcp*, unsigned char* data, int) override {
      ++runningEvents;
      if (isDestroyed) ++lateEvents;
      if (data[0] == 'e') {
        endpoint->Destroy();
        isDestroyed = true;
        otherRunningEvents = runningEvents - 1;
        // The test may destroy this object after set_value, so keep the promise alive.
        return std::shared_ptr(destroyed)->set_value();
      }
      std::this_thread::sleep_for(milliseconds(20));
      --runningEvents;
    }
    IRivaRoz* const endpoint =
        GetParam() == Version::kOne ? CreateRivaRoz() : RUX2::CreateRivaRoz();
    std::atomic<int> runningEvents = 0, lateEvents = 0, otherRunningEvents = -1;
    std::atomic<bool> isDestroyed = false;
    const std::shared_ptr<std::promise<void>> destroyed = std::make_shared<std::promise<void>>();
  } reader;
  reader.endpoint->SetSink(&reader);
  char localhost[] = "127.0.0.1";
  ASSERT_TRUE(reader.endpoint->Create(localhost, 0));
  const auto& address = *reinterpret_cast<sockaddr_in*>(reader.endpoint->GetLocalAddr());
  const sockaddr_in to = LocalhostAddress(ntohs(address.sin_port));
  TestEndpoint client(GetParam());
  constexpr int kStreams = 20;
  for (int i = 1; i <= kStreams; ++i) {
    IRuxTcp* const stream = client.Connect(to);
    for (int message = 0; message < 20; ++message) Send(stream, i == kStreams ? "end" : "data");
  }
  reader.destroyed->get_future().wait();
  client.WaitForBroken();
  EXPECT_EQ(reader.otherRunningEvents, 0);
  EXPECT_EQ(reader.lateEvents, 0);
}

TEST_P(EventsTest, CanCloseTheEndpointWhichCanBeReopenedLater) {
  TestEndpoint server(GetParam());
  std::string localhost = "127.0.0.1";
  OneTimeActor client(GetParam(), [&](IRivaRoz& endpoint, IRuxTcp&) {
    EXPECT_EQ(endpoint.Create(localhost.data(), 0), 0);
    EXPECT_EQ(endpoint.Attach(0), 0);
    EXPECT_TRUE(endpoint.GetLocalAddr()) << "the failed calls above must change nothing";
    EXPECT_EQ(endpoint.Dettach(), 0);
    EXPECT_EQ(endpoint.Create(localhost.data(), 0), 0);
  });
  client.Connect(server.address());
  EXPECT_TRUE(client.WaitForAction());
  EXPECT_EQ(client.endpoint().Create(localhost.data(), 0), 1);
  IRuxTcp* const stream = client.endpoint().Connect(
      localhost.data(), ntohs(server.address().sin_port), 1, 0, 0, 50, nullptr, nullptr, nullptr);
  EXPECT_TRUE(stream->IsConnected());
  client.endpoint().Destroy();
}

TEST_P(EventsTest, CanStartAStreamThatConnectsWhenTheEndpointIsReopened) {
  TestEndpoint server(GetParam());
  std::string localhost = "127.0.0.1";
  IRuxTcp* next = nullptr;
  OneTimeActor client(GetParam(), [&](IRivaRoz& endpoint, IRuxTcp&) {
    endpoint.Dettach();
    next = endpoint.Connect(localhost.data(), ntohs(server.address().sin_port), 0, 0, 0, 50,
                            nullptr, nullptr, nullptr);
    next->AddLife();
  });
  client.Connect(server.address());
  ASSERT_TRUE(client.WaitForAction());
  EXPECT_EQ(client.endpoint().Create(localhost.data(), 0), 1);
  EXPECT_TRUE(next->GetWaitEvent()->Wait(60'000));
  EXPECT_TRUE(next->IsConnected());
  next->ReleaseLife();
  client.endpoint().Destroy();
}

// While an endpoint closes, final events report that its threads have ended and its streams are
// released.
TEST_P(EventsTest, CanCloseOrDestroyTheEndpointInItsFinalEvents) {
  struct Closer : IRuxTcpSink, IRuxUnkownPackSink {
    void OnInteranlThreadExit() override { Act("worker"); }
    void OnThreadExit() override { Act("reader"); }
    void OnStreamFinalRelease(IRuxTcp*) override { Act("stream"); }
    void Act(const std::string& event) {
      if (hasClosed) ++lateEvents;
      if (event != actsOn || hasActed.exchange(true)) return;
      EXPECT_EQ(endpoint->Create(nullptr, 0), 0);
      EXPECT_EQ(endpoint->Attach(0), 0);
      destroys ? endpoint->Destroy() : static_cast<void>(endpoint->Dettach());
      hasClosed = true;
    }
    IRivaRoz* const endpoint =
        GetParam() == Version::kOne ? CreateRivaRoz() : RUX2::CreateRivaRoz();
    std::string actsOn;
    bool destroys = false;
    std::atomic<bool> hasActed = false, hasClosed = false;
    std::atomic<int> lateEvents = 0;
  };
  TestEndpoint server(GetParam());
  char localhost[] = "127.0.0.1";
  for (const char* event : {"worker", "reader", "stream"}) {
    for (const bool destroys : {false, true}) {
      Closer closer;
      closer.actsOn = event;
      closer.destroys = destroys;
      closer.endpoint->SetSink(&closer);
      closer.endpoint->SetUnkownPackSink(&closer);
      ASSERT_TRUE(closer.endpoint->Create(localhost, 0));
      for (int i = 0; i < 3; ++i) {
        closer.endpoint->Connect(localhost, ntohs(server.address().sin_port), 1, 0, 0, 50, nullptr,
                                 nullptr, nullptr);
      }
      closer.endpoint->Dettach();
      EXPECT_TRUE(closer.hasActed);
      EXPECT_EQ(closer.lateEvents, 0) << event;
      if (destroys) continue;
      EXPECT_EQ(closer.endpoint->Create(localhost, 0), 1);
      closer.endpoint->Destroy();
    }
  }
}

TEST_P(EventsTest, OfTwoEndpointsCanDestroyEachOther) {
  std::promise<void> readyPromises[2];
  std::shared_future<void> ready[] = {readyPromises[0].get_future().share(),
                                      readyPromises[1].get_future().share()};
  IRivaRoz* endpoints[2];
  const auto destroyOther = [&](int self) {
    return [&, self](IRivaRoz&, IRuxTcp&) {
      readyPromises[self].set_value();
      ready[1 - self].wait();
      endpoints[1 - self]->Destroy();
    };
  };
  TestEndpoint server(GetParam());
  OneTimeActor first(GetParam(), destroyOther(0)), second(GetParam(), destroyOther(1));
  endpoints[0] = &first.endpoint();
  endpoints[1] = &second.endpoint();
  first.Connect(server.address());
  second.Connect(server.address());
  EXPECT_TRUE(first.WaitForAction());
  EXPECT_TRUE(second.WaitForAction());
}

// The second endpoint closes the first inside an event. While the first endpoint closes, it reports
// its final events, and in one of them it closes the second endpoint. If isClosingAlready is true,
// the main thread is already closing the first endpoint when the second does the same.
TEST_P(EventsTest, OfTwoEndpointsCanCloseEachOtherInFinalEvents) {
  struct First : TestEndpoint {
    using TestEndpoint::TestEndpoint;
    ~First() override { Destroy(); }
    void OnInteranlThreadExit() override {
      IRivaRoz* const second = other.exchange(nullptr);
      if (!second) return;
      isClosing.set_value();
      second->Dettach();
    }
    std::atomic<IRivaRoz*> other = nullptr;
    std::promise<void> isClosing;
  };
  TestEndpoint server(GetParam());
  for (const bool isClosingAlready : {false, true}) {
    First first(GetParam());
    std::promise<void> isInEvent;
    OneTimeActor second(GetParam(), [&](IRivaRoz&, IRuxTcp&) {
      isInEvent.set_value();
      if (isClosingAlready) first.isClosing.get_future().wait();
      first->Dettach();
    });
    first.other = &second.endpoint();
    second.Connect(server.address());
    isInEvent.get_future().wait();
    if (isClosingAlready) first->Dettach();
    EXPECT_TRUE(second.WaitForAction());
    second.endpoint().Destroy();
  }
}

// Forwards all received data to a viewer over the same endpoint.
struct Gateway : TestEndpoint {
  using TestEndpoint::TestEndpoint;
  ~Gateway() override { Destroy(); }
  void OnStreamRead(IRuxTcp*, unsigned char* data, int length) override {
    while (viewer->IsConnected() && !viewer->SendBuff(data, length)) {
      if (waitCount++ == 0) isWaiting.set_value();
      viewer->GetWaitEvent()->Wait(1000);
    }
  }
  void ConnectViewer(const sockaddr_in& to) {
    viewer = Connect(to);
    viewer->EnableAutoAjustBuffs(0);
    viewer->SetFloatDataSize(20'000);
  }
  IRuxTcp* viewer = nullptr;
  std::atomic<int> waitCount = 0;
  std::promise<void> isWaiting;
};

TEST_P(EventsTest, CanWaitForSpaceInAnotherStream) {
  struct Viewer : TestEndpoint {
    using TestEndpoint::TestEndpoint;
    ~Viewer() override { Destroy(); }
    void OnStreamRead(IRuxTcp* stream, unsigned char* data, int length) override {
      std::this_thread::sleep_for(milliseconds(3));
      TestEndpoint::OnStreamRead(stream, data, length);
    }
  } viewer(GetParam());
  TestEndpoint camera(GetParam());
  Gateway gateway(GetParam());
  gateway.ConnectViewer(viewer.address());
  IRuxTcp* const stream = camera.Connect(gateway.address());
  std::vector<std::string> pictures;
  for (int i = 0; i < 200; ++i) {
    pictures.push_back(std::to_string(i) + std::string(5000, 'p'));
    EXPECT_TRUE(SendWhenPossible(stream, pictures.back()));
  }
  EXPECT_THAT(viewer.WaitForData(pictures.size()), testing::ElementsAreArray(pictures));
  EXPECT_LT(gateway.waitCount, 10 * static_cast<int>(pictures.size()))
      << "waiting must not use a whole processor core";
}

// The viewer is no longer reachable, so no space becomes free in the gateway's send buffer. An
// event handler of the gateway waits for this space. It must return when the gateway closes its
// endpoint.
TEST_P(EventsTest, StopWaitingForSpaceWhenTheEndpointCloses) {
  TestEndpoint viewer(GetParam()), camera(GetParam());
  LossyPath path(ntohs(viewer.address().sin_port));
  Gateway gateway(GetParam());
  gateway.ConnectViewer(path.address());
  gateway.viewer->SetTimeOut(0, 0, 600);  // long enough for a busy machine
  path.Cut();
  IRuxTcp* const stream = camera.Connect(gateway.address());
  for (int i = 0; i < 10; ++i) Send(stream, std::string(30'000, 'p'));
  gateway.isWaiting.get_future().wait();
  gateway->Dettach();
}

// An event runs on the thread that also sends the stream's data. No space can become free until the
// event has ended, so Wait must return immediately.
TEST_P(EventsTest, DoNotWaitForSpaceInTheirOwnStream) {
  TestEndpoint server(GetParam());
  OneTimeActor client(GetParam(), [](IRivaRoz&, IRuxTcp& stream) {
    stream.SetFloatDataSize(1000);
    while (Send(&stream, std::string(1000, 'm'))) continue;
    EXPECT_FALSE(stream.GetWaitEvent()->Wait(~0UL));
  });
  client.Connect(server.address());
  EXPECT_TRUE(client.WaitForAction());
  client.endpoint().Destroy();
}

}  // namespace
}  // namespace rux
