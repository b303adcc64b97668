// Tests the exported functions for devices. The client runs in the same process.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "base/settings.h"
#include "rdt.h"
#include "route_observer.h"
#include "simulated_master.h"
#include "test_devices/uidl_wire.h"
#include "test_devices/wire.h"
#include "uidl.h"
#include "uidl/api/module.h"
#include "uidl/connect/lan_search.h"
#include "uidl/media/av_server.h"
#include "uidl/rdt/rdt_channel.h"
#include "uidl_device.h"

namespace {

using namespace std::string_literals;
using testing::Each;
using testing::ElementsAre;

// The uid has exactly 20 characters. Tests that build messages by hand append the next field
// directly to it, which then begins at offset 16 + 20 = 36.
constexpr char kUid[] = "MEETINGDEVICE0000001";

// Runs the exported functions against a simulated master. These functions take no endpoint
// options, so the fixture puts the server's addresses and ports into the global settings before it
// initialises the library. The server is a member, so it exists before the constructor's body runs
// and outlives the call of UIDL_DeInitialize in the destructor.
class DeviceApi : public testing::Test {
 protected:
  DeviceApi() {
    const uidl::Endpoint::Options options = server_.EndpointOptions();
    base::Settings settings = base::settings();
    settings.lanBroadcast = options.broadcastAddress;
    // The temporary socket is closed at the end of this statement, which leaves its port free for
    // the device.
    settings.uidlSearchPort = base::UdpSocket().port();  // a free port
    settings.uidlMasters = options.masters;
    settings.uidlMasterPort = options.masterPort;
    settings.uidlTcpPorts = options.masterTcpPorts;
    base::SetSettings(settings);
    EXPECT_EQ(UIDL_Initialize(), 0);
  }
  // Some tests have already shut the library down at this point. The second call then only returns
  // an error, which is ignored.
  ~DeviceApi() override { UIDL_DeInitialize(); }

  // The tests see 1 after the initialisation, 5 once the device is logged in, and -2 after a
  // failed log-in.
  static int State() {
    UIDL_DeviceStatus status;
    UIDL_Get_Device_Status(&status);
    return status.state;
  }

  SimulatedMaster server_;
};

TEST_F(DeviceApi, AcceptsClientsAndTheirStreams) {
  EXPECT_EQ(State(), 1);
  int acceptedSid = 0;
  // UIDL_Accept doesn't wait. Without a new session it still returns 0, and only the sid of -1
  // tells that there is none. The variable starts with 0 to show that the call has written it.
  EXPECT_EQ(UIDL_Accept(&acceptedSid), 0);
  EXPECT_EQ(acceptedSid, -1);
  ASSERT_EQ(UIDL_Device_Login(kUid, "name", "password"), 0);
  EXPECT_EQ(UIDL_Device_Login(kUid, nullptr, nullptr), -11);
  ASSERT_TRUE(server_.WaitForCommand(0x0105));

  // Listening blocks, so the device's side runs on a second thread while this one connects as the
  // client.
  auto listen = std::async(std::launch::async, [] { return UIDL_Listen(20000); });
  const int client = UIDL_Connect_ByUID(kUid);
  ASSERT_GE(client, 0);
  const int sid = listen.get();
  ASSERT_GE(sid, 0);
  EXPECT_EQ(State(), 5);
  UIDL_SessionInfo info;
  EXPECT_EQ(UIDL_Session_Check(sid, &info), 0);
  EXPECT_EQ(info.is_device, 1);
  EXPECT_STREQ(info.uid, kUid);
  UIDL_Capability capability{};
  EXPECT_EQ(UIDL_Get_Capability(kUid, &capability, UIDL_GUARD), 0);
  EXPECT_EQ(capability.result, 2);
  EXPECT_THAT(capability.capability, Each(1));

  // Errors on the device's side are reported to the servers, too.
  UIDL_Setup_ErrorUpload(1);
  UIDL_SendErrorCode(sid, -5, "name", nullptr, 0);
  UIDL_Setup_ErrorUpload(0);
  ASSERT_TRUE(server_.WaitForCommand(0x0805));
  EXPECT_EQ(server_.Messages(0x0805).front()[10], 0x14);

  RDT_Initialize();
  // Each side waits up to 20 seconds for the other one to open the same channel, so the two calls
  // need two threads.
  auto accept = std::async(std::launch::async, [&] { return RDT_Create(sid, 20000, 1); });
  const int clientStream = RDT_Create(client, 20000, 1);
  const int deviceStream = accept.get();
  ASSERT_GE(clientStream, 0);
  ASSERT_GE(deviceStream, 0);
  // This session already has a stream on channel 1. The next call fails for a different reason,
  // its channel number.
  EXPECT_EQ(RDT_Create(client, 1, 1), -10012);
  EXPECT_EQ(RDT_Create(client, 1, 255), -10014);
  EXPECT_EQ(RDT_Write(clientStream, "hello", 5), 5);
  // The stream carries five bytes without a terminator. The zeros in the buffer end the string for
  // the comparison.
  char buffer[8] = {};
  EXPECT_EQ(RDT_Read(deviceStream, buffer, sizeof buffer, 20000), 5);
  EXPECT_STREQ(buffer, "hello");
  // Open streams keep RDT from being shut down, and the refused call leaves them usable.
  EXPECT_EQ(RDT_DeInitialize(), -10018);
  EXPECT_EQ(RDT_Destroy(clientStream), 0);
  // After the peer has destroyed its end, a read returns this error instead of waiting for its
  // timeout, and even a write of zero bytes reports it.
  EXPECT_EQ(RDT_Read(deviceStream, buffer, sizeof buffer, 20000), -10006);
  EXPECT_EQ(RDT_Write(deviceStream, buffer, 0), -10006);
  EXPECT_EQ(RDT_Abort(deviceStream), 0);
  accept = std::async(std::launch::async, [&] { return RDT_Create(sid, 20000, 1); });
  const int nextClientStream = RDT_Create(client, 20000, 1);
  const int nextDeviceStream = accept.get();
  // Ids of closed streams aren't used again at once. If the first two streams were 0 and 1, the
  // new ones must be 2 or higher, so that an outdated id gives an error below instead of reaching
  // a new stream.
  EXPECT_GT(std::min(nextClientStream, nextDeviceStream), std::max(clientStream, deviceStream));
  EXPECT_EQ(RDT_Read(clientStream, buffer, sizeof buffer, 0), -10008);
  // An abort looks different to the peer than RDT_Destroy: it gets -10010 instead of -10006.
  // Aborting its own end then returns that error, too, but still releases the stream, as the
  // successful RDT_DeInitialize shows.
  EXPECT_EQ(RDT_Abort(nextClientStream), 0);
  EXPECT_EQ(RDT_Read(nextDeviceStream, buffer, sizeof buffer, 20000), -10010);
  EXPECT_EQ(RDT_Abort(nextDeviceStream), -10010);
  EXPECT_EQ(RDT_DeInitialize(), 0);

  // A side without a free stream must not disturb the peer's attempt to open one.
  RDT_Set_Max_Session_Number(0);
  EXPECT_EQ(RDT_Initialize(), 0);
  {
    // Both sides share the limit of 0 streams, because they run in one process. The client's
    // channel is therefore created directly on the link, without RDT_Create.
    uidl::RdtChannel clientChannel(uidl::GetModule()->sessions.Get(client)->link(), 1);
    EXPECT_EQ(RDT_Create(sid, 1, 1), -10002);
    // Nobody answers, so opening fails after 200 ms. The channel must not have ended, though, as
    // it would have if the device's failed call had closed it.
    EXPECT_NE(clientChannel.Open(std::chrono::milliseconds(200), false), 0);
    EXPECT_FALSE(clientChannel.hasEnded());
  }
  EXPECT_EQ(RDT_DeInitialize(), 0);
  // The limit applies to the whole process, so it's set back for the tests that follow.
  RDT_Set_Max_Session_Number(128);

  UIDL_Session_Close(client);
  EXPECT_EQ(UIDL_Session_Read(sid, buffer, sizeof buffer, 20000, 0), -22);
}

// A client that opens a session and sends nothing more is evicted for the next client. The next
// client has to wait until the application has closed the evicted session. Punch messages have the
// uid at offset 16 and a u16 id at offset 36.
TEST_F(DeviceApi, ANewClientWaitsUntilTheEvictedSessionIsClosed) {
  UIDL_DeInitialize();
  // The limit is set while the library is shut down, so that the next initialisation uses it. A
  // plain socket plays both clients, since a client of this library would need a session in the
  // same process.
  UIDL_Set_Max_Session_Number(1);
  ASSERT_EQ(UIDL_Initialize(), 0);
  ASSERT_EQ(UIDL_Device_Login(kUid, nullptr, nullptr), 0);
  const sockaddr_in device = *base::ResolveIpv4("127.0.0.1", uidl::GetModule()->endpoint->port());
  base::UdpSocket client;
  // Both clients send from the same address and differ only in this id. Id 1, for example, becomes
  // the bytes 1 and 0 at offset 36.
  const auto openSession = [&](uint16_t id) {
    const std::string rest = kUid + test_devices::LittleEndian(id) + "\0\0"s;
    client.Send(test_devices::ScrambleMessage(test_devices::MakeUidlMessage(0x0402, 0x33, rest)),
                device);
  };
  openSession(1);
  const int first = UIDL_Listen(20000);
  ASSERT_GE(first, 0);
  openSession(2);
  char buffer[8];
  // The read ends with -23 for an evicted session. A session that the peer has closed gives -22
  // instead.
  EXPECT_EQ(UIDL_Session_Read(first, buffer, sizeof buffer, 20000, 0), -23);
  int acceptedSid = 0;
  UIDL_Accept(&acceptedSid);
  EXPECT_EQ(acceptedSid, -1);
  UIDL_Session_Close(first);
  // The second client has sent its message only once, before the first session was closed. The
  // device must have kept the request until now.
  EXPECT_GE(UIDL_Listen(20000), 0);
  UIDL_Set_Max_Session_Number(128);
}

// The device also offers video, for which a client needs the password. A client that uses
// only a stream never logs in.
TEST_F(DeviceApi, DoesNotEvictAClientThatUsesOnlyAStream) {
  constexpr uint32_t kMaxSessions = 2;  // one for the client and one for the device
  UIDL_DeInitialize();
  UIDL_Set_Max_Session_Number(kMaxSessions);
  ASSERT_EQ(UIDL_Initialize(), 0);
  ASSERT_EQ(UIDL_Device_Login(kUid, nullptr, nullptr), 0);
  auto listen = std::async(std::launch::async, [] { return UIDL_Listen(20000); });
  const int client = UIDL_Connect_ByUID(kUid);
  const int sid = listen.get();
  ASSERT_GE(std::min(client, sid), 0);
  // No log-in can succeed, so the client stays without access to the video on channel 1. Its
  // stream on channel 2 must be enough to keep the session.
  const auto rejectPassword = [](const std::string&, const std::string&) { return false; };
  const uidl::AvServer video(uidl::GetModule()->sessions.Get(sid)->link(), 1,
                             {.checkPassword = rejectPassword});
  RDT_Initialize();
  auto accept = std::async(std::launch::async, [&] { return RDT_Create(sid, 20000, 2); });
  const int clientStream = RDT_Create(client, 20000, 2);
  const int deviceStream = accept.get();

  base::UdpSocket secondClient;
  const uidl::Message search =
      uidl::MakeSearchMessage(kUid, uidl::Link::MakeRandomId(), uidl::SearchType::kRequestSession);
  secondClient.Send(search.Scrambled(),
                    *base::ParseIpv4("127.0.0.1", uidl::GetModule()->endpoint->port()));
  // The answer shows that the device has handled the request for a session. Only then does it mean
  // something that the first client's stream still works.
  EXPECT_TRUE(secondClient.Receive(base::Clock::now() + std::chrono::seconds(20)));
  EXPECT_EQ(RDT_Write(clientStream, "hello", 5), 5);
  char buffer[8] = {};
  EXPECT_EQ(RDT_Read(deviceStream, buffer, sizeof buffer, 20000), 5);
  // Both ends are released first, because RDT_DeInitialize fails while streams are open.
  RDT_Abort(clientStream);
  RDT_Abort(deviceStream);
  RDT_DeInitialize();
  UIDL_Set_Max_Session_Number(128);
}

TEST_F(DeviceApi, ReportsALoginThatCannotStart) {
  std::vector<std::pair<int, int>> states;
  const auto callback = [](int state, int error, void* user) {
    static_cast<decltype(states)*>(user)->emplace_back(state, error);
  };
  // The failure is both returned and passed to the callback, which has run by the time the call
  // returns. This call also counts as the first of the three invalid ids below.
  EXPECT_EQ(UIDL_Device_LoginNB("NO-ID", nullptr, nullptr, callback, &states), -10);
  EXPECT_THAT(states, ElementsAre(std::pair(-1, -10)));

  // After three invalid ids, valid ids are refused as well, until the library is initialised again.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(UIDL_Device_Login("NO-ID", nullptr, nullptr), -10);
  EXPECT_EQ(UIDL_Device_Login(kUid, nullptr, nullptr), -10);
  EXPECT_EQ(UIDL_DeInitialize(), 0);
  EXPECT_EQ(UIDL_Initialize(), 0);
  EXPECT_EQ(UIDL_Device_Login(kUid, nullptr, nullptr), 0);
}

// Another program uses the port at which clients search for devices.
TEST_F(DeviceApi, LoginFailsIfTheSearchPortIsInUse) {
  // The socket is bound to the search port on all local addresses and stays open until the test
  // ends.
  const base::Socket otherProgram(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  const auto address = *base::ResolveIpv4("0.0.0.0", base::settings().uidlSearchPort);
  ASSERT_EQ(bind(otherProgram.fd(), reinterpret_cast<const sockaddr*>(&address), sizeof address),
            0);
  EXPECT_EQ(UIDL_Device_Login(kUid, nullptr, nullptr), -6);
}

TEST_F(DeviceApi, ListenExitEndsListening) {
  auto listen = std::async(std::launch::async, [] {
    int result;
    // UIDL_Listen(0) waits without a time limit. It returns -17 if the other thread is listening
    // at that moment, and is then tried again.
    while ((result = UIDL_Listen(0)) == -17) {
    }
    return result;
  });
  int secondResult;
  // While nobody else listens, the call times out after 1 ms with -13. The result -17 shows that
  // the other thread is inside its call, so that UIDL_Listen_Exit has something to end.
  while ((secondResult = UIDL_Listen(1)) == -13) {  // until the other call has begun
  }
  EXPECT_EQ(secondResult, -17);
  UIDL_Listen_Exit();
  EXPECT_EQ(listen.get(), -39);
}

TEST_F(DeviceApi, DeviceStatusShowsWhyTheLoginFailed) {
  server_.SetOptions({.deniesDevice = true});
  EXPECT_EQ(UIDL_Device_Login(kUid, nullptr, nullptr), -40);
  UIDL_DeviceStatus status;
  UIDL_Get_Device_Status(&status);
  EXPECT_EQ(status.state, -2);
  EXPECT_EQ(status.error, -40);
}

// Applications are likely to retry a log-in in the callback that reports its failure.
TEST_F(DeviceApi, CallbacksCanRetryAFailedLogin) {
  // The callbacks are plain functions without captures, so they get all that they need through the
  // user pointer.
  struct Retry {
    SimulatedMaster& server;
    std::promise<void> isLoggedIn;
  } retry{server_, {}};
  const auto onFailure = [](int state, int, void* user) {
    if (state != UIDL_LOGIN_FAILED) return;
    const auto onState = [](int state, int, void* user) {
      if (state == UIDL_LOGIN_SERVER_REACHED) static_cast<Retry*>(user)->isLoggedIn.set_value();
    };
    // The server has to accept the device before the retry starts, or the second log-in would fail
    // as well.
    static_cast<Retry*>(user)->server.SetOptions({});
    EXPECT_EQ(UIDL_Device_LoginNB(kUid, nullptr, nullptr, onState, user), 0);
  };
  server_.SetOptions({.deniesDevice = true});
  EXPECT_EQ(UIDL_Device_LoginNB(kUid, nullptr, nullptr, onFailure, &retry), 0);
  EXPECT_EQ(retry.isLoggedIn.get_future().wait_for(std::chrono::seconds(20)),
            std::future_status::ready);
  // The callbacks use the local variable retry, so the library is shut down before it goes out of
  // scope. The fixture's destructor would be too late for that.
  UIDL_DeInitialize();
}

TEST_F(DeviceApi, LoginCallbacksMayCallDeInitialize) {
  std::vector<int> results;
  const auto onState = [](int, int, void* user) {
    static_cast<decltype(results)*>(user)->push_back(UIDL_DeInitialize());
  };
  // The first callback shuts the library down while this call is still running. The call then
  // fails with -12, and reports that to the callback, whose second attempt to shut down gets -12
  // as well.
  EXPECT_EQ(UIDL_Device_LoginNB(kUid, nullptr, nullptr, onState, &results), -12);
  EXPECT_THAT(results, ElementsAre(0, -12));  // also called for the failed log-in
}

TEST_F(DeviceApi, RouteCallbacksMayCallDeInitialize) {
  // The observer needs no capture for a static variable. Comparing the thread ids makes sure that
  // the library is shut down from within UIDL_Listen and not from the connecting client's thread.
  static std::atomic<std::thread::id> listener;
  SetRouteObserver([](int) {
    if (listener == std::this_thread::get_id()) UIDL_DeInitialize();
  });
  ASSERT_EQ(UIDL_Device_Login(kUid, nullptr, nullptr), 0);
  auto client = std::async(std::launch::async, [] { return UIDL_Connect_ByUID(kUid); });
  listener = std::this_thread::get_id();
  EXPECT_GE(UIDL_Listen(20000), 0);
  // No running thread has the empty id, so the observer does nothing from here on.
  listener = std::thread::id();
  // The client's result isn't checked, because the library may be shut down while it connects.
  client.wait();
  // The result -12 proves that the observer has already shut the library down.
  EXPECT_EQ(UIDL_DeInitialize(), -12);
}

// The device goes to sleep before the masters have answered.
TEST_F(DeviceApi, GoingToSleepEndsARunningLogin) {
  server_.SetOptions({.onlyTcp = true});
  auto login =
      std::async(std::launch::async, [] { return UIDL_Device_Login(kUid, nullptr, nullptr); });
  const auto ignore = [](UIDL_WakeUpRecord*, int, int) {};
  // Without a running log-in, the function returns -5, so it's called until the other thread has
  // started one.
  while (UIDL_WakeUp_Get_SleepPacket(ignore, 100) == -5) {  // until the log-in has begun
  }
  // The log-in gets time to end because of the sleep before the library is shut down.
  login.wait_for(std::chrono::seconds(10));
  UIDL_DeInitialize();
  EXPECT_EQ(login.get(), -27);
}

// The callback for sleep packets has no user pointer, so the result is passed through a global
// variable.
std::promise<UIDL_WakeUpRecord*> wakeUpRecords;

// For each server, the network card gets a packet to send and the pattern that wakes the device.
TEST_F(DeviceApi, GoesToSleepAndIsWoken) {
  // A promise can be set only once, so each run of the test needs a new one.
  wakeUpRecords = {};
  EXPECT_EQ(UIDL_WakeUp_Get_SleepPacket(nullptr, 0), -46);
  UIDL_WakeUp_Init();
  ASSERT_EQ(UIDL_Device_Login(kUid, nullptr, nullptr), 0);
  ASSERT_TRUE(server_.WaitForCommand(0x0105));
  const auto onAsleep = [](UIDL_WakeUpRecord* records, int count, int result) {
    EXPECT_EQ(result, 0);
    EXPECT_EQ(count, 1);
    // The records stay valid after the callback, until UIDL_WakeUp_DeInit gets them.
    wakeUpRecords.set_value(records);
  };
  ASSERT_EQ(UIDL_WakeUp_Get_SleepPacket(onAsleep, 20000), 0);
  UIDL_WakeUpRecord* const records = wakeUpRecords.get_future().get();
  EXPECT_EQ(UIDL_WakeUp_ResponsedServerNum(), 1);
  const std::string packet =
      test_devices::UnscrambleMessage({records[0].packet, records[0].packet_length});
  EXPECT_EQ(test_devices::ReadUidlCommand(packet), 0x0114);
  EXPECT_EQ(packet.substr(16, 20), kUid);
  ASSERT_EQ(records[0].pattern_length, 48u);
  // The pattern is copied because the test still compares it after the records have been released.
  const std::string pattern(records[0].pattern, records[0].pattern_length);
  EXPECT_THAT(pattern.substr(0, 32), Each('\0'));
  UIDL_WakeUp_DeInit(records);

  // Only a client that has searched for the device knows the servers that can wake it.
  EXPECT_EQ(UIDL_WakeUp_WakeDevice("ANOTHERDEVICE0000001", nullptr, nullptr), -1);
  server_.SetOptions({.answer = 0x0229});
  // Without a search in the local network, the client has to ask the server, which reports that
  // the device is asleep.
  UIDL_Setup_LANConnection_Timeout(0);
  EXPECT_EQ(UIDL_Connect_ByUID(kUid), -64);
  EXPECT_EQ(UIDL_WakeUp_WakeDevice(kUid, nullptr, nullptr), 48);
  ASSERT_TRUE(server_.WaitForCommand(0x0228));
  // The server stores messages unscrambled, while the pattern applies to the bytes on the wire.
  // The whole message is therefore scrambled again, and its last 16 of 48 bytes must match those
  // of the pattern. The first 32 are zero in the pattern and aren't compared.
  EXPECT_EQ(test_devices::ScrambleMessage(server_.Messages(0x0228).front()).substr(32),
            pattern.substr(32));
}

}  // namespace
