// Tests the functions of endpoints and streams as applications use them.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <malloc.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <map>
#include <queue>
#include <set>

#include "rux/endpoint/stream.h"
#include "test_rux/test_endpoint.h"

namespace rux {
namespace {

using std::chrono::microseconds;
using std::chrono::milliseconds;
using std::chrono::seconds;

// The parameter selects the version of the protocol, and each TEST_P runs once for each version.
class ApplicationTest : public testing::TestWithParam<Version> {};

INSTANTIATE_TEST_SUITE_P(Versions, ApplicationTest, testing::Values(Version::kOne, Version::kTwo),
                         VersionName);

// Waits for a condition that no event reports. Returns false if it isn't true within half a minute.
bool BecomesTrue(const std::function<bool()>& condition) {
  // The condition is called by the test's thread about every 5 ms. If it reads data that other
  // threads change, it must do its own locking or read atomic values.
  const auto end = base::Clock::now() + seconds(30);
  while (!condition()) {
    if (base::Clock::now() >= end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  return true;
}

// Inside each kind of event, calls functions of the endpoint, the stream and the relay channels.
class SinkThatCallsEverything : public TestEndpoint {
 public:
  SinkThatCallsEverything(Version version, const sockaddr_in& other)
      : TestEndpoint(version), other_(other) {}
  // Destroy must be called here and not only by the base class. By the time the base destructor
  // runs, the members of this class are gone, and an event that is still running would use them.
  // The other subclasses of TestEndpoint in these tests do the same.
  ~SinkThatCallsEverything() override { Destroy(); }

  // Passes the result on, because CallEverything ignores failed connections.
  void OnStreamConnect(IRuxTcp* stream, int result) override {
    CallEverything("connect", stream, result);
  }
  void OnStreamRead(IRuxTcp* stream, unsigned char*, int) override {
    CallEverything("read", stream);
  }
  void OnStreamMsgRead(IRuxTcp* stream, unsigned char*, int) override {
    CallEverything("message", stream);
  }
  void OnStreamWrite(IRuxTcp* stream, unsigned char*, int) override {
    CallEverything("written", stream);
  }
  void OnStreamMsgWrite(IRuxTcp* stream, unsigned char*, int) override {
    CallEverything("message written", stream);
  }
  void OnStreamNeedMoreData(IRuxTcp* stream, int) override { CallEverything("free space", stream); }
  void OnStreamChancetoFillBuff(IRuxTcp* stream) override { CallEverything("chance", stream); }
  void OnStreamLinkIdle(IRuxTcp* stream) override { CallEverything("idle", stream); }
  void OnStreamBroken(IRuxTcp* stream) override { CallEverything("broken", stream); }

  void WaitForEvents(const std::set<std::string>& events) {
    // std::ranges::includes needs both ranges sorted, which sets are. Further events that have
    // finished do no harm.
    EXPECT_TRUE(WaitUntil([&] { return std::ranges::includes(finishedEvents_, events); }));
  }

 private:
  void CallEverything(const std::string& event, IRuxTcp* stream, int result = 0) {
    // An event runs the calls at most once for each remainder of the stream's id. The ids 5 and 9
    // both give "read1", for example, so the second of these streams is ignored.
    if (result != 0 ||
        !startedEvents_.insert(event + std::to_string(stream->GetStreamID() % 4)).second)
      return;
    // Keeps the stream alive during the calls below, until ReleaseLife.
    stream->AddLife();
    Send(stream, "data");
    SendMessage(stream, "message");
    IRuxTcp* const another = Connect(other_);  // returns immediately inside an event
    // Destroy gives up the hold that AddLife takes, so the two calls belong together.
    another->AddLife();
    another->Destroy();
    std::string ip = "127.0.0.1", name = "channel";
    (*this)->GetRuxTrans()->OpenChannel(ip.data(), 9, name.data());
    (*this)->GetRuxTrans()->CloseChannel(ip.data(), 9, name.data());
    stream->ReleaseLife();
    // The event is recorded only after all calls have returned. So WaitForEvents also proves that
    // none of them blocks forever inside the event.
    ChangeAndNotify([&] { finishedEvents_.insert(event); });
  }

  const sockaddr_in other_;
  // The events that CallEverything has handled, each with the last two bits of the stream's id.
  // CallEverything ignores an event that is already in this set. Otherwise it would never end,
  // because it opens a new stream in each event.
  std::set<std::string> startedEvents_;
  std::set<std::string> finishedEvents_;
};

TEST_P(ApplicationTest, EventsCanCallAllFunctions) {
  TestEndpoint other(GetParam());
  SinkThatCallsEverything endpoint(GetParam(), other.address());
  IRuxTcp* const stream = endpoint.Connect(other.address());
  stream->SetTimeOut(0, 1, 0);
  IRuxTcp* const accepted = other.WaitForStream();
  // The other side sends too, so that the endpoint gets events for received data and messages as
  // well as for written ones.
  EXPECT_TRUE(Send(accepted, "data"));
  EXPECT_TRUE(SendMessage(accepted, "message"));
  endpoint.WaitForEvents(
      {"connect", "read", "message", "written", "message written", "free space", "chance", "idle"});
  // "broken" isn't in the list above, because that event comes only after the other side has
  // closed.
  other->Dettach();
  endpoint.WaitForEvents({"broken"});
}

// Some streams are closed in the middle of their transfers, and an event of one stream takes a long
// time. The others must continue.
TEST_P(ApplicationTest, FiftyStreamsDoNotDisturbEachOther) {
  struct Echo : TestEndpoint {
    using TestEndpoint::TestEndpoint;
    ~Echo() override { Destroy(); }
    void OnStreamRead(IRuxTcp* stream, unsigned char* data, int length) override {
      // Five bytes is the length of "sleep", which only stream 0 sends. If a piece of another
      // stream happens to have this length, it's delayed as well but still echoed.
      if (length == 5) std::this_thread::sleep_for(std::chrono::milliseconds(300));
      stream->SendBuff(data, length);
    }
  } server(GetParam());
  struct Listener : TestEndpoint {
    using TestEndpoint::TestEndpoint;
    ~Listener() override { Destroy(); }
    void OnStreamRead(IRuxTcp* stream, unsigned char* data, int length) override {
      // The user data is the index that the test sets right after connecting. No data can arrive
      // before that, because the server only echoes what it gets.
      ChangeAndNotify([&] { received[stream->GetUserData()].append(data, data + length); });
    }
    std::map<long long, std::string> received;
  } client(GetParam());

  constexpr int kStreams = 50, kMessages = 40;
  const auto message = [](int stream, int number) {
    // The lengths range from 1 to 3000 and differ between streams and messages. Stream 3 and
    // message 2 give 1 + (2991 + 262) % 3000 = 254 bytes, all with the value 5. Mixed up or lost
    // messages therefore change the received text.
    return std::string(1 + (stream * 997 + number * 131) % 3000,
                       static_cast<char>(stream + number));
  };
  std::vector<IRuxTcp*> streams;
  for (int i = 0; i < kStreams; ++i) {
    streams.push_back(client.Connect(server.address()));
    // The hold keeps the pointer valid after Close and after the endpoint is destroyed. The loop
    // at the end of the test gives it up with Destroy.
    streams[i]->AddLife();
    streams[i]->SetUserData(i);
    ASSERT_TRUE(streams[i]->IsConnected());
  }
  EXPECT_EQ(client->GetClientsCount(), kStreams);
  // Stream 0 only makes the server's event sleep. It is left out of the loops that send and
  // compare messages.
  Send(streams[0], "sleep");
  for (int number = 0; number < kMessages; ++number) {
    for (int i = 1; i < kStreams; ++i) {
      // Streams 5, 10 and so on up to 45 are closed before message 20. Their messages 0 to 19 must
      // be accepted and 20 to 39 refused, while the other streams accept all 40.
      if (i % 5 == 0 && number == kMessages / 2) streams[i]->Close();
      EXPECT_EQ(SendWhenPossible(streams[i], message(i, number)),
                i % 5 != 0 || number < kMessages / 2);
    }
  }
  for (int i = 1; i < kStreams; ++i) {
    if (i % 5 == 0) continue;
    std::string expected;
    for (int number = 0; number < kMessages; ++number) expected += message(i, number);
    EXPECT_TRUE(client.WaitUntil([&] { return client.received[i] == expected; }));
  }
  // Destroy the endpoint while its streams are sending.
  for (int i = 1; i < kStreams; ++i) Send(streams[i], std::string(100'000, 'x'));
  client.Destroy();
  for (IRuxTcp* stream : streams) {
    // The streams are still held, so they can be called without their endpoint. They must then
    // report that they aren't connected and refuse data.
    EXPECT_FALSE(stream->IsConnected());
    EXPECT_FALSE(Send(stream, "late"));
    stream->Destroy();
  }
}

TEST_P(ApplicationTest, AnAttachedSocketIsClosedUnlessItIsDetached) {
  for (const bool isDetached : {false, true}) {
    TestEndpoint endpoint(GetParam());
    // The temporary socket closes its own descriptor at the end of this statement. The copy stays
    // open and belongs to the test until it's attached.
    const int fd = dup(base::UdpSocket().fd());
    EXPECT_EQ(endpoint->Attach(fd), 1);
    EXPECT_EQ(endpoint->Attach(fd), 1);  // attaching it again must not close it
    if (isDetached) endpoint->Dettach();
    endpoint.Destroy();
    // fcntl returns -1 for a closed descriptor, so the socket must be open exactly if it was
    // detached before the endpoint was destroyed.
    EXPECT_EQ(fcntl(fd, F_GETFD) != -1, isDetached);
    if (isDetached) close(fd);
  }
}

// An application can attach its own socket to an endpoint. It still receives the packets of other
// protocols, and can use the socket again afterwards.
TEST_P(ApplicationTest, AnAttachedSocketStaysUsableForTheApplication) {
  // The endpoint calls these functions from its own threads, so the members are guarded by the
  // mutex or atomic. The recorder is declared before the endpoint and therefore outlives it.
  struct UnknownPacketRecorder : IRuxUnkownPackSink {
    void OnUnkownData(sockaddr* from, unsigned char* data, long size) override {
      const std::lock_guard lock(mutex);
      // Copies one byte more than `size`, to check the zero behind the data as well.
      received.emplace_back(data, data + size + 1);
      sender = *reinterpret_cast<sockaddr_in*>(from);
      changed.notify_all();
    }
    void OnThreadExit() override { ++threadExits; }
    std::mutex mutex;
    std::condition_variable changed;
    // The received datagrams, each with the zero byte that the library adds after the data.
    std::vector<std::string> received;
    sockaddr_in sender{};
    std::atomic<int> threadExits = 0;
  } recorder;
  base::UdpSocket attachedSocket, otherSocket;
  TestEndpoint endpoint(GetParam());
  endpoint->SetUnkownPackSink(&recorder);
  EXPECT_EQ(endpoint->Attach(attachedSocket.fd()), 1);
  EXPECT_EQ(endpoint.address().sin_port, htons(attachedSocket.port()));
  const std::vector<std::string> datagrams = {"hello", std::string(3000, 'd'),
                                              std::string(10, 'h')};
  for (const std::string& datagram : datagrams)
    otherSocket.Send(datagram, LocalhostAddress(attachedSocket.port()));
  {
    std::unique_lock lock(recorder.mutex);
    // The predicate is checked with the mutex held, so a datagram that arrives before the wait
    // starts isn't missed.
    EXPECT_TRUE(recorder.changed.wait_for(lock, seconds(30),
                                          [&] { return recorder.received.size() == 3; }));
    for (size_t i = 0; i < recorder.received.size(); ++i)
      EXPECT_EQ(recorder.received[i], datagrams[i] + '\0');
    EXPECT_EQ(recorder.sender.sin_port, htons(otherSocket.port()));
  }
  sockaddr_in to = LocalhostAddress(otherSocket.port());
  std::string raw = "raw";
  endpoint->__DSendRuxBuff(reinterpret_cast<sockaddr*>(&to),
                           reinterpret_cast<unsigned char*>(raw.data()), 3);
  EXPECT_EQ(otherSocket.Receive(base::Clock::now() + seconds(30)).value().data, "raw");

  endpoint->Dettach();
  // The count is read right after Dettach without waiting. So Dettach may return only once the
  // thread has reported its end.
  EXPECT_EQ(recorder.threadExits, 1);
  // Two datagrams are sent because a thread of the endpoint that still read from the socket could
  // take one of them away.
  otherSocket.Send("one", LocalhostAddress(attachedSocket.port()));
  otherSocket.Send("two", LocalhostAddress(attachedSocket.port()));
  EXPECT_EQ(attachedSocket.Receive(base::Clock::now() + seconds(30)).value().data, "one");
  EXPECT_EQ(attachedSocket.Receive(base::Clock::now() + seconds(30)).value().data, "two");
}

// Records the final release of each stream.
class ReleaseRecorder : public TestEndpoint {
 public:
  using TestEndpoint::TestEndpoint;
  ~ReleaseRecorder() override { Destroy(); }
  void OnStreamFinalRelease(IRuxTcp* stream) override {
    // The pointer is kept only for comparing. The stream must not be used after this event.
    ChangeAndNotify([&] { releasedStreams.push_back(stream); });
  }
  std::vector<IRuxTcp*> releasedStreams;
};

TEST_P(ApplicationTest, TheFinalReleaseOfEachStreamIsReported) {
  TestEndpoint server(GetParam());
  ReleaseRecorder client(GetParam());
  IRuxTcp* const held = client.Connect(server.address());
  held->AddLife();
  IRuxTcp* const heldLonger = client.Connect(server.address());
  heldLonger->AddLife();
  IRuxTcp* const unheld = client.Connect(server.address());
  held->Destroy();
  // `held` has no other holder once Destroy is called, so its release is reported while the
  // endpoint is still open.
  EXPECT_TRUE(client.WaitUntil([&] { return client.releasedStreams == std::vector{held}; }));
  client->Dettach();
  // Closing the endpoint releases `unheld`, which only the endpoint kept alive, but not
  // `heldLonger`. The check follows at once, so the release must be reported before Dettach
  // returns.
  EXPECT_THAT(client.releasedStreams, testing::ElementsAre(held, unheld));
  heldLonger->ReleaseLife();
  // The last hold is given up after the endpoint was closed, and the event must still arrive,
  // before ReleaseLife returns.
  EXPECT_THAT(client.releasedStreams, testing::ElementsAre(held, unheld, heldLonger));
}

// The thread that releases a stream last destroys it.
TEST_P(ApplicationTest, SeveralThreadsCanReleaseAStream) {
  constexpr int kStreams = 50, kHolders = 2;
  TestEndpoint server(GetParam()), client(GetParam());
  std::vector<IRuxTcp*> streams(kStreams);
  for (IRuxTcp*& stream : streams) {
    // With false as the last argument, Connect doesn't wait for the connection, so closing the
    // endpoint can meet streams that are still connecting.
    stream = client.Connect(server.address(), {}, false);
    // One hold for each thread below, and each thread gives up one hold of each stream.
    for (int i = 0; i < kHolders; ++i) stream->AddLife();
  }
  // The endpoint goes first, so that only the holders' references are left. Both threads then go
  // through the same list, and whichever comes second to a stream releases it finally.
  client.Destroy();
  // The jthreads are joined by their destructors. They are declared after `streams`, so the vector
  // still exists until they have ended.
  std::vector<std::jthread> holders(kHolders);
  for (std::jthread& holder : holders) {
    holder = std::jthread([&] {
      for (IRuxTcp* const stream : streams) stream->ReleaseLife();
    });
  }
}

TEST_P(ApplicationTest, TheWaitEventIsSetWhenTheStreamConnects) {
  TestEndpoint server(GetParam()), client(GetParam());
  // This peer receives datagrams but never answers, so a stream to it can't become connected.
  const UdpListener silentPeer([](auto&, const auto&) {});
  IRuxTcp* const waiting = client.Connect(silentPeer.address(), {}, false);
  EXPECT_FALSE(Send(waiting, "early"));
  // The event must not be set while the stream is still connecting, so this wait has to time out.
  EXPECT_FALSE(waiting->GetWaitEvent()->Wait(50));
  IRuxTcp* const stream = client.Connect(server.address(), {}, false);
  while (!Send(stream, "early")) ASSERT_TRUE(stream->GetWaitEvent()->Wait(~0UL));
  EXPECT_THAT(server.WaitForData(1), testing::ElementsAre("early"));
  waiting->Close();
  // Closing must wake threads that wait for the stream, although it never connected. Wait(0) only
  // asks for the state, so the event must already be set when Close returns.
  EXPECT_TRUE(waiting->GetWaitEvent()->Wait(0));
}

TEST_P(ApplicationTest, AClosedEndpointReportsThatItCannotConnect) {
  TestEndpoint server(GetParam()), client(GetParam());
  client->Dettach();
  client->SetConnectTimeOut(1);
  client->SetConnectTimeOut(0);  // has no effect
  // An invalid descriptor is refused with 0, and the endpoint stays closed.
  EXPECT_EQ(client->Attach(-1), 0);
  client.Connect(server.address());
  client.WaitForFailure();
  // This stream is held beyond the life of its endpoint. GetRivaRoz must then return null instead
  // of a pointer to the destroyed endpoint.
  IRuxTcp* const held = client.Connect(server.address());
  held->AddLife();
  client.Destroy();
  EXPECT_EQ(held->GetRivaRoz(), nullptr);
  held->Destroy();
}

TEST_P(ApplicationTest, StreamsCanBeStartedBeforeTheEndpointIsOpened) {
  TestEndpoint server(GetParam()), client(GetParam());
  client->Dettach();
  IRuxTcp* streams[5];
  // The endpoint is closed here, so the streams can only be registered. They connect after Create,
  // which the wait events below report.
  for (IRuxTcp*& stream : streams) stream = client.Connect(server.address(), {}, false);
  ASSERT_TRUE(client->Create(nullptr, 0));
  for (IRuxTcp* const stream : streams) {
    EXPECT_TRUE(stream->GetWaitEvent()->Wait(60'000));
    EXPECT_TRUE(stream->IsConnected());
  }
}

// One thread closes the endpoint while another thread opens it again.
TEST_P(ApplicationTest, AnEndpointCanBeReopenedWhileItCloses) {
  struct : IRuxUnkownPackSink {
    void OnThreadExit() override {
      // Only the first thread that ends goes on. A second call of set_value on the same promise
      // would throw an exception.
      if (hasStarted.exchange(true)) return;
      exitStarted.set_value();
      // Holds the closing thread up inside Dettach, so that the calls of Connect and Create below
      // happen while the endpoint is closing.
      std::this_thread::sleep_for(milliseconds(300));
    }
    std::atomic<bool> hasStarted = false;
    std::promise<void> exitStarted;
  } sink;
  TestEndpoint server(GetParam()), client(GetParam());
  client->SetUnkownPackSink(&sink);
  ASSERT_TRUE(client->Create(nullptr, 0));
  std::thread closer([&] { client->Dettach(); });
  // Waits until Dettach has really begun to end a thread. Without this, Create could run before
  // the closing had started.
  sink.exitStarted.get_future().wait();
  IRuxTcp* const stream = client.Connect(server.address(), {}, false);
  EXPECT_TRUE(client->Create(nullptr, 0));
  closer.join();
  // The stream was started between closing and reopening. It must survive both and connect through
  // the reopened endpoint.
  EXPECT_TRUE(stream->GetWaitEvent()->Wait(30'000));
  EXPECT_TRUE(stream->IsConnected());
  client.Destroy();
}

TEST_P(ApplicationTest, LowCostDisablesMessagesAndWriteEvents) {
  class Writer : public TestEndpoint {
   public:
    using TestEndpoint::TestEndpoint;
    ~Writer() override { Destroy(); }
    void OnStreamWrite(IRuxTcp*, unsigned char*, int) override { ++writeEvents; }
    std::atomic<int> writeEvents = 0;
  };
  TestEndpoint server(GetParam());
  Writer client(GetParam());
  // TestEndpoint opens the endpoint itself. So it's closed, set to LowCost and opened again, which
  // lets the setting apply before the stream exists.
  client->Dettach();
  client->LowCost();
  ASSERT_TRUE(client->Create(nullptr, 0));
  IRuxTcp* const stream = client.Connect(server.address());
  EXPECT_FALSE(SendMessage(stream, "message"));
  char file[] = "/proc/self/exe";
  EXPECT_FALSE(stream->SendFile(file));  // a file can't be offered while no messages can be sent
  for (int i = 0; i < 10; ++i) EXPECT_TRUE(Send(stream, "data"));
  // Waits until all data has arrived. An earlier check could miss write events that were still to
  // come.
  server.WaitForData(10);
  EXPECT_EQ(client.writeEvents, 0);
}

TEST_P(ApplicationTest, ClosedStreamsAreRemovedUnlessTheyAreHeld) {
  TestEndpoint server(GetParam()), client(GetParam());
  IRuxTcp* const held = client.Connect(server.address());
  held->AddLife();
  IRuxTcp* const unheld = client.Connect(server.address());
  EXPECT_NE(held->GetStreamID(), unheld->GetStreamID());
  unheld->Close();
  held->Close();
  // Close returns before the streams are removed, so both still count here. Later only the unheld
  // one disappears, and the count falls from 2 to 1.
  EXPECT_EQ(client->GetClientsCount(), 2);
  EXPECT_TRUE(BecomesTrue([&] { return client->GetClientsCount() == 1; }));
  EXPECT_FALSE(held->IsConnected());
  // Calling Destroy once more is a mistake of the application. The library logs it, provided that
  // the stream is still in memory.
  const auto streamOwner = static_cast<CRuxTcp*>(held)->shared_from_this();
  held->Destroy();
  held->Destroy();
}

// The callback receives the event numbers that include/rux.h documents.
TEST_P(ApplicationTest, APlainCallbackReceivesTheSameEvents) {
  // The callback is a plain function without captures, so it can only reach variables with static
  // storage. They outlive a single run, hence the clear() below for the second version.
  static std::mutex mutex;
  static std::map<int, std::string> received;  // the data of each event, by event number
  received.clear();
  TestEndpoint server(GetParam()), client(GetParam());
  client->SetCB([](int event, int code, long stream, unsigned char* data, int length) {
    const std::lock_guard lock(mutex);
    EXPECT_EQ(code, 0);
    EXPECT_NE(stream, 0);
    if (length > 0) received[event].assign(data, data + length);
    // An event without data still leaves a trace, as an entry with an empty string. Events 0 and 6
    // are recorded this way.
    if (length == 0) received[event];
  });
  IRuxTcp* const stream = client.Connect(server.address());
  IRuxTcp* const accepted = server.WaitForStream();
  Send(stream, "sent data");
  SendMessage(stream, "sent message");
  Send(accepted, "data");
  SendMessage(accepted, "message");
  const std::map<int, std::string> expected = {{0, ""},     {1, "message"},   {2, "sent message"},
                                               {3, "data"}, {4, "sent data"}, {6, ""}};
  // Locks the mutex itself, because BecomesTrue calls it while the endpoint's threads may be
  // adding events.
  const auto hasReceivedAll = [&] {
    const std::lock_guard lock(mutex);
    return received == expected;
  };
  EXPECT_TRUE(BecomesTrue(hasReceivedAll));
  server->Dettach();
  client.WaitForBroken();
}

TEST_P(ApplicationTest, NewStreamsUseTheSettingsOfTheirEndpoint) {
  TestEndpoint server(GetParam()), client(GetParam());
  // These settings belong to the endpoint. The stream below has its own copy of the values, which
  // the checks read back through GetRuxCfg.
  RuxTcpCfg* const settings = client->GetPreCreateRuxTcpCfg();
  settings->applyToNewStreams = 1;
  settings->maxDatagramSize = 500;
  settings->packMode = 0;  // messages don't share packets
  char localhost[] = "127.0.0.1";
  RuxConnectInfo info{.linkType = 3, .linkIndex = 0x1234};
  // 99 becomes the user data, 1'000'000 the send rate and 20 the loss per mille, as the checks
  // below show. The link type and index travel to the peer, which reads them from the accepted
  // stream.
  IRuxTcp* const stream = client->Connect(localhost, ntohs(server.address().sin_port), 1, 99,
                                          1'000'000, 20, nullptr, nullptr, &info);
  ASSERT_TRUE(stream->IsConnected());
  EXPECT_EQ(stream->GetUserData(), 99);
  EXPECT_EQ(stream->GetRuxCfg()->maxDatagramSize, 500);
  EXPECT_EQ(stream->GetRuxCfg()->lossPerMille, 20);
  EXPECT_EQ(stream->GetRivaRoz(), client.operator->());
  IRuxTcp* const accepted = server.WaitForStream();
  EXPECT_EQ(accepted->GetLinkType(), 3);
  EXPECT_EQ(accepted->GetLinkIndex(), 0x1234);
  // Each side chooses its own id, so the id of one side is the destination id of the other.
  EXPECT_EQ(accepted->GetStreamID(), stream->GetDesStreamID());
  EXPECT_EQ(accepted->GetDesStreamID(), stream->GetStreamID());
  // With at most 500 bytes in a datagram, each of these messages needs two packets or more. Ten
  // messages therefore need at least 20, which the check of packetsSent expects.
  for (int i = 0; i < 10; ++i) EXPECT_TRUE(Send(stream, std::string(600, 'm')));
  server.WaitForData(10);
  IRuxInfo* const senderInfo = stream->GetRuxInfo();
  // The speed isn't known right after sending, so this waits until it has been calculated.
  EXPECT_TRUE(BecomesTrue([&] { return senderInfo->GetSpeed(1) != 0; }));
  // Both streams are held so that their counters can still be read after the endpoints are closed,
  // when no thread changes them any more.
  accepted->AddLife();
  stream->AddLife();
  // A separate stream is used for Reset, so that the counters of the first one keep their values
  // for the checks below.
  IRuxTcp* const other = client.Connect(server.address());
  other->AddLife();
  Send(other, "forgotten");
  server.WaitForData(11);
  // Wait for the acknowledgement. Otherwise the packet may be sent again after the Reset.
  std::atomic_ref acknowledged(other->GetRuxInfo()->packetsAcknowledged);
  EXPECT_TRUE(BecomesTrue([&] { return acknowledged > 0; }));
  other->GetRuxInfo()->Reset();
  client->Dettach();
  // The count must still be 0 after closing, so nothing may be added to it after the Reset.
  EXPECT_EQ(other->GetRuxInfo()->packetsSent, 0);
  other->Destroy();
  server->Dettach();
  EXPECT_GE(senderInfo->packetsSent, 20);
  EXPECT_LT(senderInfo->ackCounterA, 0);
  EXPECT_EQ(senderInfo->ackCounterA + senderInfo->ackCounterB, -senderInfo->packetsAcknowledged);
  EXPECT_EQ(senderInfo->sendRate, 1'000'000);
  // Each Send of 600 bytes is counted with 4 additional bytes. The text "forgotten" went through
  // another stream and doesn't count here.
  EXPECT_EQ(accepted->GetRuxInfo()->bytesRead, 10 * 604);
  accepted->Destroy();
  stream->Destroy();
}

// Records the events of file transfers as text, and counts the bytes that they report.
class FileEventRecorder : public IRuxFSink {
 public:
  int OnFileCheck(FileOffer* offer) override { return Record(std::string("check ") + offer->name); }
  int OnFileOffer(FileOffer*, int canResume) override {
    Record(canResume ? "resumable offer" : "offer");
    // This event returns 1, unlike the others, which return the 0 from Record. The transfers in
    // the test go on after it.
    return 1;
  }
  void OnFileStart(const char*, int isSent) override {
    Record(isSent ? "sends" : "has it already");
  }
  int OnFileBroken(int isReceived) override {
    return Record(isReceived ? "receives no more" : "sends no more");
  }
  void OnFileDone(const char*, int isSent) override { Record(isSent ? "sent" : "received"); }
  void OnFileCancelAck(int isSent) override {
    Record(isSent ? "sending cancelled" : "receiving cancelled");
  }
  void OnFileReadProgress(long long bytes) override { receivedBytes += bytes; }
  void OnFileReadData(const unsigned char*, long long bytes) override { dataBytes += bytes; }
  void OnFileSendProgress(long long bytes) override {
    // The counter is atomic, but the lock is still needed. Without it, the notification could fall
    // between the check and the sleep in WaitUntilSent and be lost.
    const std::lock_guard lock(mutex_);
    sentBytes += bytes;
    changed_.notify_all();
  }
  void OnFileSendData(const unsigned char*, long long bytes) override { dataBytes += bytes; }

  // Waits until the text ends with the given event, then returns everything since the previous
  // call and empties the record. The event must be the latest one: if another has followed it, the
  // text ends differently and the wait times out.
  std::string WaitFor(const std::string& lastEvent) {
    std::unique_lock lock(mutex_);
    EXPECT_TRUE(
        changed_.wait_for(lock, seconds(30), [&] { return events_.ends_with(lastEvent + ". "); }));
    return std::exchange(events_, {});
  }

  // Waits until OnFileSendProgress has reported this many bytes in total. The last report can
  // arrive after OnFileDone.
  bool WaitUntilSent(long long bytes) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, seconds(30), [&] { return sentBytes == bytes; });
  }

  std::atomic<long long> receivedBytes = 0, sentBytes = 0, dataBytes = 0;

 private:
  // Each event is stored with a full stop and a blank, so a check compares the whole sequence,
  // such as "sends. sent. ". The 0 is the return value for the callers that need one.
  int Record(const std::string& event) {
    const std::lock_guard lock(mutex_);
    events_ += event + ". ";
    changed_.notify_all();
    return 0;
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  std::string events_;  // guarded by mutex_
};

TEST_P(ApplicationTest, FilesAreSentRecognisedAndCancelled) {
  const std::string folder = testing::TempDir() + "rux_files." + std::to_string(getpid());
  std::filesystem::create_directories(folder);
  // The folder is widened byte by byte, which is right only for ASCII paths. The file's own name
  // isn't ASCII, so the test also covers the conversion of names.
  const std::wstring path = std::wstring(folder.begin(), folder.end()) + L"/фильм";
  constexpr int kLength = 3'000'000;
  std::ofstream(folder + "/фильм") << std::string(kLength, 'f');
  // The test creates only the parent folder, so the receiver has to create this one.
  std::string targetFolder = folder + "/taken";

  // The recorders are declared outside the block. They outlive the endpoints, whose threads call
  // them until they are closed.
  FileEventRecorder senderEvents, receiverEvents;
  {
    TestEndpoint server(GetParam()), client(GetParam());
    IRuxTcp* const stream = client.Connect(server.address());
    IRuxTcp* const accepted = server.WaitForStream();
    stream->SetFSink(&senderEvents);
    accepted->SetFSink(&receiverEvents);
    accepted->SetSaveFileDir(targetFolder.data());
    // 10 is below the minimum, so the length is raised to 1024.
    accepted->SetBPLength(10);
    EXPECT_EQ(accepted->GetBPLength(), 1024);
    EXPECT_STREQ(stream->GetSendFileName(), "");
    EXPECT_TRUE(Send(accepted, "this isn't a file's"));
    ASSERT_EQ(stream->SendFileW(const_cast<wchar_t*>(path.c_str())), 1);
    // From the start of the transfer, the stream refuses other data, which the receiver couldn't
    // tell from the file's contents.
    EXPECT_FALSE(Send(stream, "this would be taken for the file's"));
    EXPECT_EQ(receiverEvents.WaitFor("received"), "check фильм. offer. received. ");
    std::ifstream receivedFile(folder + "/taken/фильм");
    EXPECT_TRUE(std::string(std::istreambuf_iterator<char>(receivedFile), {}) ==
                std::string(kLength, 'f'));
    // A stream that has transferred a file accepts no other data, so SendBuff fails. The wait event
    // must not be set then. Otherwise, a thread that waits for it before each attempt would never
    // sleep.
    EXPECT_TRUE(BecomesTrue(
        [&] { return !Send(accepted, "as would this") && !accepted->GetWaitEvent()->Wait(0); }));
    EXPECT_THAT(client.WaitForData(1), testing::ElementsAre("this isn't a file's"));
    EXPECT_EQ(senderEvents.WaitFor("sent"), "sends. sent. ");
    EXPECT_EQ(receiverEvents.receivedBytes, kLength);
    EXPECT_EQ(receiverEvents.dataBytes, kLength);
    // Must be called after the file was reported as sent, but can't rely on the count being
    // complete then, so it waits for the exact number of bytes.
    EXPECT_TRUE(senderEvents.WaitUntilSent(kLength)) << senderEvents.sentBytes;
    EXPECT_EQ(senderEvents.dataBytes, kLength);
    EXPECT_EQ(stream->GetSendFileName(), folder + "/фильм");
    EXPECT_EQ(accepted->GetReadFileName(), folder + "/taken/фильм");
    EXPECT_EQ(stream->GetTotalSendfileLen(), kLength);
    EXPECT_EQ(accepted->GetTotalReadfileLen(), kLength);
    // Despite its name, the function returns a share: 1 means that the file is complete. The
    // argument is 1 for sending and 0 for receiving.
    EXPECT_EQ(stream->GetPercent(1), 1);
    EXPECT_EQ(accepted->GetPercent(0), 1);

    // The receiver recognises a file that it already has.
    ASSERT_EQ(stream->SendFileW(const_cast<wchar_t*>(path.c_str())), 1);
    // The file is still offered and reported as received, but "has it already" takes the place of
    // a transfer.
    EXPECT_EQ(receiverEvents.WaitFor("received"), "check фильм. offer. has it already. received. ");
    EXPECT_EQ(senderEvents.WaitFor("sent"), "sends. sent. ");
    // With another target path, the file is transferred again, and the receiver cancels it.
    std::string otherPath = folder + "/other";
    accepted->SetSaveFileName(otherPath.data());
    // The low rate keeps the transfer of 3,000,000 bytes running until it's cancelled. The
    // reference is atomic because the stream may read the setting at the same moment.
    std::atomic_ref(stream->GetRuxCfg()->fixedRate) = 20'000;
    ASSERT_EQ(stream->SendFileW(const_cast<wchar_t*>(path.c_str())), 1);
    // Waits for the start of the transfer, so that Cancel interrupts it instead of coming too
    // early.
    EXPECT_EQ(senderEvents.WaitFor("sends"), "sends. ");
    accepted->Cancel(0);
    EXPECT_EQ(senderEvents.WaitFor("sends no more"), "sends no more. ");
    EXPECT_EQ(receiverEvents.WaitFor("receiving cancelled"),
              "check фильм. offer. receiving cancelled. ");
  }
  // Runs after the block has closed the endpoints, so no thread still writes into the folder.
  std::filesystem::remove_all(folder);
}

TEST_P(ApplicationTest, AStreamReportsHowMuchDataIsWaiting) {
  TestEndpoint server(GetParam()), client(GetParam());
  IRuxTcp* const stream = client.Connect(server.address());
  IRuxTcp* const accepted = server.WaitForStream();
  // Switches off the automatic size, which could otherwise enlarge the buffer so that it never
  // fills up.
  stream->EnableAutoAjustBuffs(0);
  stream->SetFloatDataSize(50'000);
  EXPECT_EQ(stream->GetFloatDataSize(), 50'000);
  EXPECT_FALSE(stream->IsFullBuffs(1));
  // Atomic, because the stream can read this setting at any time.
  std::atomic_ref fixedRate(stream->GetRuxCfg()->fixedRate);
  // At this low rate the data leaves slowly, so the loop below soon fills the buffer and Send
  // returns false.
  fixedRate = 20'000;
  const std::string message(40'000, 'm');
  while (Send(stream, message)) continue;
  EXPECT_TRUE(stream->IsFullBuffs(1));
  // Only data that is to be sent has piled up, so the buffer for the other direction isn't full.
  EXPECT_FALSE(stream->IsFullBuffs(0));
  EXPECT_GT(stream->GetAppBuffAndRuxWndBuffSize(), 40'000u);
  long read = 0, written = 0;
  const auto end = base::Clock::now() + seconds(30);
  while (read == 0 && base::Clock::now() < end) accepted->DetectReadedBuffSize(read, written);
  EXPECT_GT(read, 0);  // a part of the first message has arrived
  // Removes the low limit again, so that the rest of the first message arrives in time.
  fixedRate = 0;
  EXPECT_THAT(server.WaitForData(1), testing::Contains(message));
  char text[40];
  stream->GetRuxInfo()->GetSpeedStr(text, 1, 0);
  EXPECT_THAT(std::string(text), testing::EndsWith("B"));
  EXPECT_EQ(stream->GetRuxInfo()->GetLostRate(), 0);
}

TEST_P(ApplicationTest, EachVersionCountsFreeSpaceInItsOwnWay) {
  struct Listener : TestEndpoint {
    using TestEndpoint::TestEndpoint;
    ~Listener() override { Destroy(); }
    void OnStreamNeedMoreData(IRuxTcp*, int freeSpace) override {
      ChangeAndNotify([&] { freeSpaces.push_back(freeSpace); });
    }
    // The first entry belongs to the first Send below, which the test compares. Later entries
    // aren't used.
    std::vector<int> freeSpaces;
  } client(GetParam());
  TestEndpoint server(GetParam());
  const bool isVersionOne = GetParam() == Version::kOne;
  IRuxTcp* const stream = client.Connect(server.address());
  std::atomic_ref(stream->GetRuxCfg()->fixedRate) = 20'000;
  stream->EnableAutoAjustBuffs(0);
  stream->SetFloatDataSize(50'000);
  EXPECT_TRUE(Send(stream, std::string(30'000, 'm')));
  ASSERT_TRUE(client.WaitUntil([&] { return !client.freeSpaces.empty(); }));
  // To calculate the free space, both versions subtract the unacknowledged data from the size of
  // the send buffer. Version 1 also subtracts the data that isn't sent yet.
  EXPECT_EQ(client.freeSpaces[0] < 25'000, isVersionOne);
  stream->SetFloatDataSize(0);
  // In version 1, a send buffer size of 0 means that there is no limit.
  EXPECT_EQ(Send(stream, std::string(100'000, 'm')), isVersionOne);

  // The window has space for 256 packets. The rest of the 400,000 bytes must wait.
  EXPECT_EQ(stream->GetBuffWindow(0), 0u);
  EXPECT_TRUE(SendMessage(stream, std::string(400'000, 'm')));
  // The message counts as 400,004 bytes, with 4 additional ones. 256 packets of 1014 bytes take
  // 259,584 of them, so about 140,420 must be waiting. The tolerance covers packets that are sent
  // or acknowledged in the meantime.
  EXPECT_NEAR(stream->GetBuffWindow(0), 400'004 - 256 * 1014, 10'000);
}

TEST_P(ApplicationTest, TheLogContainsTheEventsOfAStream) {
  struct LogRecorder : IRuxLogSink {
    void OnLog(const char* line) override {
      // Log lines can come from several threads at once, so the vector needs a lock.
      const std::lock_guard lock(mutex);
      lines.emplace_back(line);
    }
    std::mutex mutex;
    std::vector<std::string> lines;
  } recorder;
  const bool isVersionOne = GetParam() == Version::kOne;
  IRivaRoz* const firstEndpoint = isVersionOne ? CreateRivaRoz() : RUX2::CreateRivaRoz();
  IRuxGlobalCfg* const settings = isVersionOne ? GetRuxGlobalCfg() : RUX2::GetRuxGlobalCfg();
  settings->logSink = &recorder;
  std::string ids, port;
  {
    TestEndpoint server(GetParam()), client(GetParam());
    IRuxTcp* const stream = client.Connect(server.address());
    // The ids are saved while the stream exists. It isn't held, so the pointer must not be used
    // after it was closed and removed.
    ids = std::to_string(stream->GetStreamID()) + '-' + std::to_string(stream->GetDesStreamID());
    const int portNumber = ntohs(server.address().sin_port);
    // Version 1 logs the port as a signed 16-bit number, so port 50000 appears as 50000 - 65536 =
    // -15536.
    port = std::to_string(isVersionOne ? static_cast<int16_t>(portNumber) : portNumber);
    stream->Close();
    // The line about the dropped stream comes with the removal, so the test waits for that before
    // it closes the endpoints.
    EXPECT_TRUE(BecomesTrue([&] { return client->GetClientsCount() == 0; }));
  }
  settings->logSink = nullptr;
  firstEndpoint->Destroy();
  std::vector<std::string> expected = {
      "tcp construction ** =>> Count: ", "TraceAddr:127.0.0.1-" + port + '\n',
      "*******************tcp close " + ids + " ***********\n",
      "tcp ~destory ==> Count:", "RivaRoz Close Done\n"};
  if (isVersionOne) expected.push_back("====local close " + ids + " broken event====\n");
  // One line has blanks around the hyphen: "12-34" becomes "12 - 34". The lines with the other
  // form must be built before this change.
  ids.replace(ids.find('-'), 1, " - ");
  expected.push_back("drop stream " + ids + (isVersionOne ? "\n" : " - 0\n"));
  for (const std::string& line : expected) {
    // Only the start of a line is compared, because some lines end with counts that the test can't
    // know. In version 2 all lines begin with "rux** ".
    EXPECT_THAT(recorder.lines,
                testing::Contains(testing::StartsWith(isVersionOne ? line : "rux** " + line)));
  }
}

// The peer receives a pushed frame as ordinary data of the stream.
TEST_P(ApplicationTest, PushedFramesArriveAtThePeer) {
  TestEndpoint server(GetParam()), client(GetParam());
  IMediaPush* const push = client.Connect(server.address())->GetMediaPush();
  std::string frame = "frame";
  // The peer gets five bytes before the frame: the 7 as four bytes with the highest first, then
  // one byte that combines the last two arguments, 1 + 2 * 4 = 9. Other tests here therefore read
  // the contents from byte 5 on.
  push->SendFrame(7, reinterpret_cast<unsigned char*>(frame.data()), 5, 1, 2);
  EXPECT_THAT(server.WaitForData(1),
              testing::ElementsAre(std::string("\0\0\0\x07\x09", 5) + frame));
}

// While a stream sends a file, it accepts no frames. The frames must be discarded instead of
// filling the memory.
TEST_P(ApplicationTest, FramesPushedDuringAFileTransferAreDiscarded) {
  TestEndpoint server(GetParam()), client(GetParam());
  IRuxTcp* const stream = client.Connect(server.address());
  char file[] = "/proc/self/exe";
  ASSERT_TRUE(stream->SendFile(file));
  const auto getUsedMemory = [] {
    const struct mallinfo2 memory = mallinfo2();
    // glibc counts large blocks, which it maps separately, in hblkhd and not in uordblks. Frames
    // of this size may be in either, so both are added.
    return memory.uordblks + memory.hblkhd;
  };
  const size_t before = getUsedMemory();
  std::string frame(1'000'000, 'd');
  // The frames add up to 100 MB. If they were kept, the memory would grow by twice as much as the
  // check below allows.
  for (int i = 0; i < 100; ++i) {
    stream->GetMediaPush()->SendFrame(7, reinterpret_cast<unsigned char*>(frame.data()), 1'000'000,
                                      3, 0);
  }
  EXPECT_LT(getUsedMemory(), before + 50'000'000);
}

// Forwards datagrams to an endpoint with 1.5 Mbit/s, and the endpoint's answers without a limit.
class NarrowPath {
 public:
  // A client sends to clientSide_, which passes the datagrams on through endpointSide_. The
  // endpoint therefore sees endpointSide_ as its peer and answers there, and the answers return
  // through clientSide_'s socket to the client's latest address.
  explicit NarrowPath(const sockaddr_in& endpoint)
      : endpoint_(endpoint),
        endpointSide_([this](base::UdpSocket&, const base::Datagram& datagram) {
          const std::lock_guard lock(mutex_);
          // The pointer is null until the client has sent its first datagram, and again once the
          // destructor has run. Answers at these times are dropped.
          if (clientSocket_) clientSocket_->Send(datagram.data, client_);
        }),
        clientSide_([this](base::UdpSocket& socket, const base::Datagram& datagram) {
          {
            const std::lock_guard lock(mutex_);
            // Without the check of isClosing_, a datagram that arrives during the destruction
            // could set the pointer again after the destructor has cleared it.
            if (!isClosing_) clientSocket_ = &socket;
            client_ = datagram.from;
          }
          constexpr int kBytesPerMs = 187;
          // 187 bytes per ms are 1496 bits per ms, or about 1.5 Mbit/s. A datagram of 1000 bytes
          // waits 1000 * 1000 / 187 = 5347 microseconds. The mutex isn't held during the sleep, so
          // answers aren't slowed down.
          std::this_thread::sleep_for(microseconds(datagram.data.size() * 1000 / kBytesPerMs));
          endpointSide_.Send(datagram.data, endpoint_);
        }) {}

  // Members are destroyed in reverse order, so clientSide_ goes first while endpointSide_ may
  // still receive answers. Clearing the pointer keeps its callback from using the destroyed
  // socket.
  ~NarrowPath() {
    const std::lock_guard lock(mutex_);
    isClosing_ = true;
    clientSocket_ = nullptr;
  }

  sockaddr_in address() const { return clientSide_.address(); }

 private:
  const sockaddr_in endpoint_;
  std::mutex mutex_;
  // Guarded by mutex_:
  bool isClosing_ = false;
  base::UdpSocket* clientSocket_ = nullptr;
  sockaddr_in client_{};
  // The order matters: clientSide_ uses endpointSide_ in its callback, so it must be created after
  // it and destroyed before it.
  UdpListener endpointSide_, clientSide_;
};

// The camera sends 3.5 Mbit/s over a line that carries 1.5 Mbit/s.
TEST_P(ApplicationTest, PushedMediaIsNotDelayedMuchOnASlowLine) {
  struct Viewer : TestEndpoint {
    using TestEndpoint::TestEndpoint;
    ~Viewer() { Destroy(); }
    void OnStreamRead(IRuxTcp*, unsigned char* data, int) override {
      // Skips the five bytes before the frame and reads the time that the camera wrote. Both ends
      // run in this process and use the same clock, so the difference is the delay.
      const auto sentAt = static_cast<int64_t>(base::ReadLittleEndian64(data + 5));
      // The low two bits of this byte hold the kind of frame, and kind 0 is sound. Sound is stored
      // at index 1 and pictures at index 0.
      const bool isSound = (data[4] & 3) == 0;
      latestDelayMs[isSound] = base::WallClockMs() - sentAt;
    }
    std::atomic<int64_t> latestDelayMs[2] = {};
  } viewer(GetParam());
  NarrowPath path(viewer.address());
  TestEndpoint camera(GetParam());
  IMediaPush* const push = camera.Connect(path.address())->GetMediaPush();
  const auto send = [&](int kind, size_t size) {
    std::string frame;
    // The lower half comes first, so the two halves form one little-endian number of 64 bits, as
    // the viewer reads it. The frame must have at least these 8 bytes; resize fills the rest with
    // zeros.
    base::AppendLittleEndian32(frame, static_cast<uint32_t>(base::WallClockMs()));
    base::AppendLittleEndian32(frame, static_cast<uint32_t>(base::WallClockMs() >> 32));
    frame.resize(size);
    push->SendFrame(1, reinterpret_cast<unsigned char*>(frame.data()), static_cast<int>(size), kind,
                    0);
  };
  constexpr int kPicturesPerSecond = 25, kSeconds = 6;
  const auto start = base::Clock::now();
  for (int i = 0; i < kPicturesPerSecond * kSeconds; ++i) {
    std::this_thread::sleep_until(start + i * seconds(1) / kPicturesPerSecond);
    // Fifty pictures, which are two seconds, have 100,000 + 49 * 15,500 = 859,500 bytes, and their
    // sound has 100 * 320 = 32,000. That makes 891,500 bytes in two seconds, or about 3.5 Mbit/s.
    i % 50 == 0 ? send(1, 100'000) : send(2, 15'500);
    for (int sound = 0; sound < 2; ++sound) send(0, 320);
  }
  // The delay in milliseconds. It would be 4000 if no frames were discarded.
  EXPECT_LT(viewer.latestDelayMs[0], 3000);
  EXPECT_LT(viewer.latestDelayMs[1], 3000);
}

// Forwards datagrams to an endpoint at once, and delays the endpoint's answers by 600 ms.
class FarPath {
 public:
  explicit FarPath(const sockaddr_in& endpoint)
      : endpointSide_([this](base::UdpSocket&, const base::Datagram& datagram) {
          const std::lock_guard lock(mutex_);
          // The delay is the same for all answers, so the queue is sorted by time, and
          // DeliverAnswers only has to look at its front.
          answers_.push({base::Clock::now() + milliseconds(600), datagram.data});
        }),
        clientSide_([this, endpoint](base::UdpSocket&, const base::Datagram& datagram) {
          {
            const std::lock_guard lock(mutex_);
            client_ = datagram.from;
          }
          endpointSide_.Send(datagram.data, endpoint);
        }),
        deliveryThread_([this](std::stop_token stopToken) {
          // Checks the queue every 2 ms, which is also the most that an answer is delayed beyond
          // 600 ms by the polling itself.
          for (; !stopToken.stop_requested(); std::this_thread::sleep_for(milliseconds(2)))
            DeliverAnswers();
        }) {}

  sockaddr_in address() const { return clientSide_.address(); }

 private:
  void DeliverAnswers() {
    const std::lock_guard lock(mutex_);
    // Stops at the first answer that isn't due yet. An answer is removed only after it was sent.
    for (; !answers_.empty() && answers_.front().first <= base::Clock::now(); answers_.pop()) {
      clientSide_.Send(answers_.front().second, client_);
    }
  }

  std::mutex mutex_;
  // Guarded by mutex_:
  std::queue<std::pair<base::Clock::time_point, std::string>> answers_;
  sockaddr_in client_{};
  UdpListener endpointSide_, clientSide_;
  // Declared last, so the thread starts when all members it uses exist. Its destructor stops and
  // joins it before any of them is destroyed.
  std::jthread deliveryThread_;
};

// The camera sends 2.4 Mbit/s. The long delay alone must not cause frames to be discarded.
TEST(PushedMedia, ArrivesCompletelyOverALineWithALongDelay) {
  struct Viewer : TestEndpoint {
    using TestEndpoint::TestEndpoint;
    ~Viewer() { Destroy(); }
    void OnStreamRead(IRuxTcp*, unsigned char* data, int) override {
      // All bytes of a frame have its number modulo 256, so the first byte behind the five leading
      // ones is enough.
      const uint8_t number = data[5];
      // The cast makes the number wrap, so that 0 follows 255. A missing frame sets the count back
      // to 0, so the 60 frames that the test needs must arrive without a gap.
      consecutiveFrames =
          number == static_cast<uint8_t>(latestNumber + 1) ? consecutiveFrames + 1 : 0;
      latestNumber = number;
    }
    uint8_t latestNumber = 0;
    std::atomic<int> consecutiveFrames = 0;
  } viewer(Version::kOne);
  FarPath path(viewer.address());
  TestEndpoint camera(Version::kOne);
  IMediaPush* const push = camera.Connect(path.address())->GetMediaPush();
  const auto end = base::Clock::now() + seconds(60);
  // Ends as soon as 60 frames in a row have arrived. Frames may be lost at the start, while the
  // endpoint still gets to know the line.
  for (int i = 0; viewer.consecutiveFrames < 60 && base::Clock::now() < end; ++i) {
    // 12,000 bytes every 40 ms are 300,000 bytes per second, which is 2.4 Mbit/s.
    std::string frame(12'000, static_cast<char>(i));
    push->SendFrame(1, reinterpret_cast<unsigned char*>(frame.data()), 12'000, i % 25 ? 2 : 1, 0);
    std::this_thread::sleep_for(milliseconds(40));
  }
  EXPECT_GE(viewer.consecutiveFrames, 60);
}

// AddBinding opens a second port for the endpoint.
TEST_P(ApplicationTest, EveryPortOfAnEndpointAcceptsStreams) {
  TestEndpoint server(GetParam()), client(GetParam());
  uint16_t port = 0;
  {
    // The system gives this socket a free port. The block closes it again, so that AddBinding can
    // use the same number.
    const base::UdpSocket temporarySocket;
    port = temporarySocket.port();
  }
  char localhost[] = "127.0.0.1";
  ASSERT_EQ(server->AddBinding(localhost, port), 1);
  // The port is already in use by the first binding, so the second attempt must fail.
  EXPECT_EQ(server->AddBinding(localhost, port), 0);
  IRuxTcp* const stream = client.Connect(LocalhostAddress(port));
  ASSERT_TRUE(stream->IsConnected());
  // The answer must come from the second port, since the client's stream is connected to that
  // address.
  EXPECT_TRUE(Send(server.WaitForStream(), "from there"));
  EXPECT_THAT(client.WaitForData(1), testing::ElementsAre("from there"));
}

TEST_P(ApplicationTest, TheEndOfThreadsIsReportedUnlessTheEndpointIsDestroyed) {
  struct Counter : IRuxTcpSink {
    void OnInteranlThreadExit() override { ++threadExits; }
    std::atomic<int> threadExits = 0;
  } counter;
  // Creates the endpoint directly, without TestEndpoint, so that the counter is its only sink and
  // the test alone decides when it's destroyed.
  IRivaRoz* const endpoint = GetParam() == Version::kOne ? CreateRivaRoz() : RUX2::CreateRivaRoz();
  endpoint->SetSink(&counter);
  // A negative size is refused with 0. A valid one is returned, as the call with 3 shows.
  EXPECT_EQ(endpoint->SetServerBlockSize(-3), 0);
  EXPECT_EQ(endpoint->Create(nullptr, 0), 1);
  EXPECT_EQ(endpoint->SetServerBlockSize(3), 3);
  EXPECT_EQ(endpoint->Create(nullptr, 0), 1);
  // The second Create closes the open endpoint first, which ends its two threads.
  EXPECT_EQ(counter.threadExits, 2);
  endpoint->Dettach();
  // With the block size of 3, five threads were running, so the count rises from 2 to 7.
  EXPECT_EQ(counter.threadExits, 7);
  endpoint->Create(nullptr, 0);
  endpoint->Destroy();
  // Destroy ends threads as well but must not report them, so the count stays at 7.
  EXPECT_EQ(counter.threadExits, 7);
}

}  // namespace
}  // namespace rux
