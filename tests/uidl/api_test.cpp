// Tests the exported functions: their error codes, and sessions with a simulated device.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <climits>
#include <future>
#include <thread>

#include "base/udp.h"
#include "plain_device.h"
#include "rdt.h"
#include "route_observer.h"
#include "test_devices/uidl_device.h"
#include "uidl.h"
#include "uidl/api/module.h"
#include "uidl_device.h"

namespace {

using test_devices::UidlDevice;
using testing::ElementsAre;

// Runs the library against a simulated device in the same process. The device is a member, so it
// exists before the constructor's body initializes the library, and it is destroyed only after the
// destructor's body has shut the library down.
class Api : public testing::Test {
 protected:
  Api() {
    device_.MakeClientsSearchHere();
    EXPECT_EQ(UIDL_Initialize2(0), 0);
  }
  ~Api() override { UIDL_DeInitialize(); }

  // Nothing comes back on this channel, so a read or a new stream there has to wait. The tests of
  // blocking calls depend on that.
  static constexpr uint8_t kSilentChannel = 4;

  // Echoes each message, except on the silent channel.
  UidlDevice device_{[this](uint8_t channel, std::string_view message) {
    if (channel != kSilentChannel) device_.Send(channel, message);
  }};
};

// The ApiCodes tests don't use the fixture, because it would initialize the library first. They
// also need each earlier test to have shut it down.
TEST(ApiCodes, ReportCallsBeforeInitialize) {
  UIDL_SessionInfo info;
  EXPECT_EQ(UIDL_DeInitialize(), -12);
  EXPECT_EQ(UIDL_Get_SessionID(), -12);
  EXPECT_EQ(UIDL_Connect_ByUID(UidlDevice::kUid), -12);
  EXPECT_EQ(UIDL_Check_Device_On_Line(UidlDevice::kUid, 1, nullptr, nullptr), -12);
  EXPECT_EQ(UIDL_Session_Check(0, &info), -12);
  EXPECT_EQ(UIDL_Session_Write(0, "x", 1, 0), -12);
  EXPECT_EQ(UIDL_ReInitSocket(0), -6);
  EXPECT_EQ(RDT_Create(0, 1, 0), -10000);
  EXPECT_EQ(RDT_Read(0, nullptr, 0, 0), -10000);
}

// The plug-in's own connections may already use another port. The
// application must still get its own.
TEST(ApiCodes, InitializeUsesTheRequestedPort) {
  // Held until the end of the test, so that an endpoint already exists when the library asks for
  // its own port.
  const auto sharedEndpoint = uidl::Endpoint::GetShared();
  // The temporary socket closes at the end of this statement, which frees the port again for
  // UIDL_Initialize2.
  const uint16_t port = base::UdpSocket().port();  // a free port
  ASSERT_EQ(UIDL_Initialize2(port), 0);
  EXPECT_EQ(uidl::GetModule()->endpoint->port(), port);
  EXPECT_EQ(UIDL_DeInitialize(), 0);
}

// A high limit must not allocate memory for sessions that don't exist.
TEST(ApiCodes, TheSessionLimitMayBeIntMax) {
  UIDL_Set_Max_Session_Number(INT_MAX);
  EXPECT_EQ(UIDL_Initialize(), 0);
  EXPECT_EQ(UIDL_Get_SessionID(), 0);
  EXPECT_EQ(UIDL_DeInitialize(), 0);
  // The limit outlives UIDL_DeInitialize, so it is set back for the tests that follow.
  UIDL_Set_Max_Session_Number(128);
}

TEST(ApiCodes, AddedMastersAreKeptAfterDeInitialize) {
  EXPECT_EQ(UIDL_Add_MasterServer("one", "two", nullptr, nullptr), -12);
  ASSERT_EQ(UIDL_Initialize(), 0);
  EXPECT_EQ(UIDL_Add_MasterServer("", "two", nullptr, nullptr), -91);
  EXPECT_EQ(UIDL_Add_MasterServer("one", "two", nullptr, nullptr), 0);
  EXPECT_EQ(UIDL_DeInitialize(), 0);
  ASSERT_EQ(UIDL_Initialize(), 0);
  // A null name leaves the earlier entry in place: "other" replaces "one", while "two" remains
  // from before the restart.
  EXPECT_EQ(UIDL_Add_MasterServer("other", nullptr, nullptr, nullptr), 0);
  EXPECT_THAT(uidl::GetModule()->endpoint->additionalMasterServers(),
              ElementsAre("other", "two", "", ""));
  EXPECT_EQ(UIDL_DeInitialize(), 0);
  // The names are kept in the preferences and not in the module, so shutting down doesn't clear
  // them for later tests.
  uidl::Preferences::Get().SetCustomMasterServers({"", "", "", ""});
}

TEST_F(Api, ReturnsErrorsForInvalidArguments) {
  // The fixture has already initialized the library.
  EXPECT_EQ(UIDL_Initialize(), -3);
  const int sid = UIDL_Get_SessionID();
  EXPECT_EQ(sid, 0);
  // A number that is reserved but not yet connected gives the same error as one that is out of
  // range. With a limit of 128, the highest number is 127.
  EXPECT_EQ(UIDL_Check_Session_Status(sid), -14);
  EXPECT_EQ(UIDL_Check_Session_Status(128), -14);
  EXPECT_EQ(UIDL_Connect_ByUID_Parallel("NO-DASHES-IN-AN-ID-0", sid), -10);
  // The failed attempt has closed the session, so its number isn't valid any more.
  EXPECT_EQ(UIDL_Connect_ByUID_Parallel(UidlDevice::kUid, sid), -14);
  EXPECT_EQ(UIDL_Connect_Stop_BySID(128), -14);
  const uint8_t options[] = {1, 2, 0, 0};
  EXPECT_EQ(UIDL_Set_Connection_Option(options), -46);
  // A timeout of 0 is raised to 1, and the function returns the value now in force. The next call
  // sets 60 again for the other tests.
  EXPECT_EQ(UIDL_Setup_Session_Alive_Timeout(0), 1u);
  EXPECT_EQ(UIDL_Setup_Session_Alive_Timeout(60), 60u);
  UIDL_SessionInfoEx info{.size = 100};
  EXPECT_EQ(UIDL_Session_Check_Ex(0, &info), -46);
  EXPECT_EQ(UIDL_Get_Nat_Type(1), 99999);
  EXPECT_EQ(AT(0, 1), 255);
}

TEST_F(Api, SessionsCarryMessagesOnChannelsThatAreOn) {
  const int sid = UIDL_Get_SessionID();
  // The id is in lower case here, yet the session must report it exactly as UidlDevice::kUid.
  ASSERT_EQ(UIDL_Connect_ByUID_Parallel("simdevice00000000001", sid), sid);
  UIDL_SessionInfo info;
  EXPECT_EQ(UIDL_Session_Check(sid, &info), 0);
  EXPECT_EQ(info.mode, UIDL_MODE_LAN);
  EXPECT_STREQ(info.uid, UidlDevice::kUid);
  EXPECT_STREQ(info.ip, "127.0.0.1");
  EXPECT_EQ(info.port, device_.port());

  char buffer[8] = {};
  // Writing needs a channel that has been turned on. Channel 5 is still off, so this fails, and
  // the same write succeeds further down once the channel is on.
  EXPECT_EQ(UIDL_Session_Write(sid, "hello", 5, 5), -26);
  EXPECT_EQ(UIDL_Session_Channel_ON(sid, 5), 0);
  // Channel numbers end at 31.
  EXPECT_EQ(UIDL_Session_Channel_ON(sid, 32), -26);
  // This also turns the channel on, as the next check shows.
  EXPECT_EQ(UIDL_Session_Get_Free_Channel(sid), 1);
  EXPECT_EQ(UIDL_Session_Channel_Check_ON_OFF(sid, 1), 1);
  // With a timeout of 0, an empty channel gives 0. With a timeout that runs out, as in the read of
  // 25 ms below, it gives -13.
  EXPECT_EQ(UIDL_Session_Read(sid, buffer, sizeof buffer, 0, 5), 0);
  EXPECT_EQ(UIDL_Session_Write(sid, "hello", 5, 5), 5);
  EXPECT_EQ(UIDL_Session_Read(sid, buffer, sizeof buffer, 20000, 5), 5);
  // The buffer was zeroed and has 8 bytes, so the 5 that were read are followed by a terminator.
  EXPECT_STREQ(buffer, "hello");
  EXPECT_EQ(UIDL_Session_Read(sid, buffer, sizeof buffer, 25, 5), -13);
  // The call reports success, but channel 0 stays usable: the write that follows still goes
  // through.
  EXPECT_EQ(UIDL_Session_Channel_OFF(sid, 0), 0);
  EXPECT_EQ(UIDL_Session_Write(sid, "x", 1, 0), 1);
  UIDL_Session_Close(sid);
  EXPECT_EQ(UIDL_Check_Session_Status(sid), -14);
}

// A callback blocks the endpoint's thread, so calls that would have to wait fail at once. That
// includes closing a stream that still has data to deliver.
TEST_F(Api, BlockingCallsFailAtOnceInCallbacks) {
  // The receive callback is a plain function pointer and can't capture anything, so what it shares
  // with the test is static.
  static int sid, stream, idleStream;
  static std::vector<int> results;
  static std::promise<void> done;
  // A promise can be fulfilled once and hands out its future once. A fresh one lets the test run
  // again in the same process.
  done = {};
  sid = UIDL_Connect_ByUID(UidlDevice::kUid);
  ASSERT_GE(sid, 0);
  RDT_Initialize();
  stream = RDT_Create(sid, 20000, 1);
  idleStream = RDT_Create(sid, 20000, 2);
  for (const uint8_t channel : {uint8_t{3}, kSilentChannel}) UIDL_Session_Channel_ON(sid, channel);
  UIDL_Session_Set_Channel_RcvCb(
      sid, 3,
      [](int, uint8_t, const char*, int length, int) {
        // The callback may also run without a message. A second pass through the code below would
        // fulfil the promise twice, which throws.
        if (length <= 0) return;
        const std::string bytes(2 << 20, 'x');
        char buffer[8];
        LanSearchInfo found;
        UIDL_Capability capability;
        // The elements of a braced list are evaluated from left to right, so the order of these
        // calls is certain. The read from the stream comes before the first write, while there is
        // nothing to read. The write of 2 MiB may accept any part of the data, so std::min turns
        // each count into 0 and keeps just an error. After it, a single byte more would have to
        // wait, and so would closing the stream. The idle stream has nothing to deliver and closes
        // with 0.
        results = {UIDL_Connect_ByUID(UidlDevice::kUid),
                   UIDL_Device_Login(UidlDevice::kUid, nullptr, nullptr),
                   UIDL_Listen(0),
                   UIDL_Lan_Search(&found, 1, 20000),
                   UIDL_Get_Capability(UidlDevice::kUid, &capability, UIDL_GUARD),
                   UIDL_Session_Read(sid, buffer, sizeof buffer, 20000, kSilentChannel),
                   RDT_Create(sid, 0, kSilentChannel),
                   RDT_Read(stream, buffer, sizeof buffer, 20000),
                   std::min(RDT_Write(stream, bytes.data(), int(bytes.size())), 0),
                   RDT_Write(stream, "x", 1),
                   RDT_Destroy(stream),
                   RDT_Destroy(idleStream)};
        done.set_value();
      },
      UIDL_GUARD);
  EXPECT_EQ(UIDL_Session_Write(sid, "x", 1, 3), 1);
  // Shorter than the 20-second timeouts passed above, so a call that waited for its full timeout
  // would fail the test here.
  ASSERT_EQ(done.get_future().wait_for(std::chrono::seconds(15)), std::future_status::ready);
  EXPECT_THAT(results, ElementsAre(-27, -27, -27, -27, -27, -27, -27, -27, 0, -27, -27, 0));
  // RDT_Destroy refused to close this stream in the callback. Aborting doesn't wait for its data
  // to be delivered.
  EXPECT_EQ(RDT_Abort(stream), 0);
  const auto end = base::Clock::now() + std::chrono::seconds(20);
  // RDT_DeInitialize fails while streams remain, so it is repeated until they are gone. The -10000
  // afterwards proves that one of these calls succeeded, since it means that nothing is
  // initialized.
  while (RDT_DeInitialize() != 0 && base::Clock::now() < end) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  EXPECT_EQ(RDT_DeInitialize(), -10000);
}

// At namespace scope because the callbacks below can't capture local variables.
std::promise<int> closed;
std::promise<std::string> receivedText;

// A callback may call every function. It may even close its own session.
TEST_F(Api, CallbacksMayCloseTheirSession) {
  closed = {};
  receivedText = {};
  const int sid = UIDL_Connect_ByUID(UidlDevice::kUid);
  ASSERT_GE(sid, 0);
  UIDL_Session_Set_CloseCb(
      sid, 3, [](int, uint8_t, int reason) { closed.set_value(reason); }, UIDL_GUARD);
  UIDL_Session_Channel_ON(sid, 3);
  UIDL_Session_Set_Channel_RcvCb(
      sid, 3,
      [](int sid, uint8_t, const char* data, int length, int) {
        // The session is closed before the data is copied. The message must therefore stay
        // readable until the callback returns, even if its session is gone.
        UIDL_Session_Close(sid);
        receivedText.set_value({data, size_t(length)});
      },
      UIDL_GUARD);
  EXPECT_EQ(UIDL_Session_Write(sid, "bye", 3, 3), 3);
  EXPECT_EQ(receivedText.get_future().get(), "bye");
  EXPECT_EQ(closed.get_future().get(), 2);
  EXPECT_TRUE(device_.WaitForCommand(0x0417));
}

// If another session got the number earlier, callbacks for the old session would seem
// to be about the new one.
TEST_F(Api, ASessionNumberIsFreeOnlyAfterTheCloseCallback) {
  static std::promise<void> isReceived;
  static std::atomic<bool> isClosed;
  isReceived = {};
  isClosed = false;
  const int sid = UIDL_Connect_ByUID(UidlDevice::kUid);
  ASSERT_GE(sid, 0);
  UIDL_Session_Set_CloseCb(
      sid, 0, [](int, uint8_t, int) { isClosed = true; }, UIDL_GUARD);
  UIDL_Session_Set_Channel_RcvCb(
      sid, 0,
      [](int, uint8_t, const char*, int, int) {
        // The pause keeps the receive callback running while another thread closes the session, so
        // there is time to see the number before the close callback has run.
        isReceived.set_value();
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
      },
      UIDL_GUARD);
  EXPECT_EQ(UIDL_Session_Write(sid, "x", 1, 0), 1);
  ASSERT_EQ(isReceived.get_future().wait_for(std::chrono::seconds(20)), std::future_status::ready);
  // The future is kept in a variable because its destructor waits for the thread. As an unnamed
  // temporary, it would make the close finish right here, before the loop below.
  const auto close = std::async(std::launch::async, [&] { UIDL_Session_Close(sid); });
  while (UIDL_Check_Session_Status(sid) == 0) std::this_thread::yield();
  // The number is requested before isClosed is read. If the old number comes back, the close
  // callback must already have run.
  EXPECT_TRUE(UIDL_Get_SessionID() != sid || isClosed);
}

TEST_F(Api, ConnectsWaitForTheOnlySession) {
  // The fixture has initialized the library with the usual limit, so it has to start again with a
  // limit of 1.
  UIDL_DeInitialize();
  UIDL_Set_Max_Session_Number(1);
  ASSERT_EQ(UIDL_Initialize(), 0);
  // The test counts on the limit being taken at UIDL_Initialize, so the usual value can be set
  // again at once for later tests.
  UIDL_Set_Max_Session_Number(128);
  const auto connect = [] { return UIDL_Connect_ByUID("ANOTHERDEVICE0000001"); };
  std::future<int> results[] = {std::async(std::launch::async, connect),
                                std::async(std::launch::async, connect)};
  for (std::future<int>& result : results) {
    // One stop isn't enough: the second attempt may get the session only after the first has
    // ended, and so after an earlier stop.
    while (result.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) {
      UIDL_Connect_Stop();
    }
    // Both must report that they were stopped. The one that found no free session waited instead
    // of failing with another error.
    EXPECT_EQ(result.get(), -27);
  }
}

TEST_F(Api, ConnectsInTheBackground) {
  static std::vector<std::pair<int, int>> states;
  static std::promise<void> done;
  states.clear();
  done = {};
  const auto callback = [](int state, int error, void*) {
    states.emplace_back(state, error);
    // State 0 announces the start, and a later state the result. Fulfilling the promise last makes
    // sure that the vector is complete when the test reads it.
    if (state != 0) done.set_value();
  };
  const int sid = UIDL_Connect_ByUIDNB(UidlDevice::kUid, callback, nullptr);
  ASSERT_GE(sid, 0);
  done.get_future().wait();
  EXPECT_THAT(states, ElementsAre(std::pair(0, 0), std::pair(2, 0)));
  EXPECT_EQ(UIDL_Check_Session_Status(sid), 0);
}

TEST_F(Api, ChecksWhetherADeviceIsOnline) {
  // The device that exists gets a generous limit, as it should answer early. The missing one makes
  // the check use up its whole timeout, which is therefore short.
  for (const auto& [uid, timeoutMs, expected] :
       {std::tuple(UidlDevice::kUid, 20000, 0), std::tuple("ANOTHERDEVICE0000001", 100, -13)}) {
    std::promise<int> result;
    const auto callback = [](int result, void* user) {
      static_cast<std::promise<int>*>(user)->set_value(result);
    };
    // The 0 means just that the check has started. Its result comes through the callback, which
    // finds the promise through the user pointer.
    ASSERT_EQ(UIDL_Check_Device_On_Line(uid, timeoutMs, callback, &result), 0);
    EXPECT_EQ(result.get_future().get(), expected);
  }
}

// When the first attempt to connect fails, its callback closes the session and connects again. The
// new session gets the same number.
TEST_F(Api, CallbacksCanRetryAFailedConnect) {
  struct Retry {
    // Stays -1 until the first connect has returned its number. The callback can run before that,
    // on another thread, so it waits for the number before it uses it.
    std::atomic<int> sid = -1;
    std::promise<int> result;
  } retry;
  const auto onFailure = [](int state, int, void* user) {
    Retry& retry = *static_cast<Retry*>(user);
    if (state == 0) return;
    while (retry.sid < 0) std::this_thread::yield();
    UIDL_Session_Close(retry.sid);
    const auto onResult = [](int state, int error, void* user) {
      if (state != 0) static_cast<Retry*>(user)->result.set_value(error);
    };
    // Closing the session has freed its number, so the new attempt must get the same one.
    EXPECT_EQ(UIDL_Connect_ByUIDNB(UidlDevice::kUid, onResult, user), retry.sid);
  };
  retry.sid = UIDL_Connect_ByUIDNB("ANOTHERDEVICE0000001", onFailure, &retry);
  ASSERT_GE(retry.sid, 0);
  // Ends the first attempt, which makes onFailure run with a state other than 0 and start the
  // second.
  UIDL_Connect_Stop();
  auto result = retry.result.get_future();
  ASSERT_EQ(result.wait_for(std::chrono::seconds(20)), std::future_status::ready);
  EXPECT_EQ(result.get(), 0);
  EXPECT_EQ(UIDL_Check_Session_Status(retry.sid), 0);
}

// The device doesn't exist, so the attempt to connect and the online check would both continue for
// about a minute. UIDL_Connect_Stop ends both, because the application hasn't reserved their
// sessions with UIDL_Get_SessionID.
TEST_F(Api, ConnectStopEndsBackgroundConnectsAndChecks) {
  static std::promise<int> connectResult;
  static std::promise<int> checkResult;
  connectResult = {};
  checkResult = {};
  constexpr char kUnknownUid[] = "ANOTHERDEVICE0000001";
  const auto onConnect = [](int state, int error, void*) {
    if (state != 0) connectResult.set_value(error);
  };
  const auto onChecked = [](int result, void*) { checkResult.set_value(result); };
  ASSERT_GE(UIDL_Connect_ByUIDNB(kUnknownUid, onConnect, nullptr), 0);
  ASSERT_EQ(UIDL_Check_Device_On_Line(kUnknownUid, 0, onChecked, nullptr), 0);
  auto check = checkResult.get_future();
  // A timeout of 0 doesn't mean an immediate answer. The check is still running after 100 ms, so
  // the -27 below comes from the stop.
  EXPECT_EQ(check.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
  UIDL_Connect_Stop();
  EXPECT_EQ(connectResult.get_future().get(), -27);
  EXPECT_EQ(check.get(), -27);
}

// The session timeout may be changed while a session is open. A receive callback works even
// on a channel that is off.
TEST_F(Api, ReportsTheRouteMessagesAndTimeoutOfASession) {
  static std::promise<std::string> message;
  static std::promise<int> endStatus;
  static std::atomic<int> route;
  message = {};
  endStatus = {};
  // No route has been reported yet, so the 0 expected below must come from the observer.
  route = -1;
  SetRouteObserver([](int newRoute) { route = newRoute; });
  const int sid = UIDL_Connect_ByUID(UidlDevice::kUid);
  ASSERT_GE(sid, 0);
  EXPECT_EQ(route, 0);
  char echo;
  EXPECT_EQ(UIDL_Session_Write(sid, "x", 1, 0), 1);
  EXPECT_EQ(UIDL_Session_Read(sid, &echo, 1, 20000, 0), 1);  // now the device knows the session
  UIDL_Session_Set_Channel_RcvCb(
      sid, 7,
      [](int, uint8_t, const char* data, int length, int) {
        // The callback may also run without data, which mustn't count as the message.
        if (data) message.set_value({data, size_t(length)});
      },
      UIDL_GUARD);
  device_.Send(7, "news");
  EXPECT_EQ(message.get_future().get(), "news");
  UIDL_Session_Check_ByCallBackFn(sid, [](int, int status) { endStatus.set_value(status); });
  device_.StopResponding();
  // Lowered while the session is open. The wait below lasts 30 seconds, so it would fail if the
  // session still used the 60 seconds it began with.
  UIDL_Setup_Session_Alive_Timeout(1);
  EXPECT_EQ(endStatus.get_future().wait_for(std::chrono::seconds(30)), std::future_status::ready);
  UIDL_Setup_Session_Alive_Timeout(60);
}

// The idle callback must not run in each short pause between messages.
TEST_F(Api, TheIdleCallbackRunsAfterTheLastMessage) {
  constexpr int kCount = 5;
  static std::atomic<int> messages, idleCalls, messagesAtLastIdle;
  messages = idleCalls = messagesAtLastIdle = 0;
  const int sid = UIDL_Connect_ByUID(UidlDevice::kUid);
  ASSERT_GE(sid, 0);
  UIDL_Session_Set_Channel_RcvCb(
      sid, 0, [](int, uint8_t, const char*, int, int) { ++messages; }, UIDL_GUARD);
  const auto onIdle = [](int, uint8_t) {
    ++idleCalls;
    messagesAtLastIdle = messages.load();
  };
  UIDL_Session_Set_Channel_RcvIdleCb(sid, 0, onIdle, UIDL_GUARD);
  for (int i = 0; i < kCount; ++i) {
    EXPECT_EQ(UIDL_Session_Write(sid, "x", 1, 0), 1);
    std::this_thread::sleep_for(std::chrono::milliseconds(60));
  }
  const auto end = base::Clock::now() + std::chrono::seconds(20);
  // Waits for an idle call that has seen all the messages. Idle calls before that don't end the
  // loop.
  while (messagesAtLastIdle < kCount && base::Clock::now() < end) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_EQ(messagesAtLastIdle, kCount);
  // If the callback ran in each of the 4 pauses and once after the last message, it would make 5
  // calls, which is too many.
  EXPECT_LT(idleCalls, kCount);
}

// A device with protocol version 5 or older may answer with 0 instead of a positive result.
// UIDL_Get_Capability then reports the result -2.
TEST(Capability, OldDevicesCanBeQueried) {
  for (const auto& [answer, expected] : {std::pair(1, 1), std::pair(0, -2)}) {
    PlainDevice device;
    ASSERT_EQ(UIDL_Initialize(), 0);
    UIDL_Capability capability{};
    // The query blocks until it is answered, so it runs on its own thread while this one plays the
    // device.
    auto queryResult = std::async(std::launch::async, [&] {
      return UIDL_Get_Capability(PlainDevice::kUid, &capability, UIDL_GUARD);
    });
    const auto query = device.Receive(base::Clock::now() + std::chrono::seconds(20));
    ASSERT_TRUE(query);
    // After the id and 8 zero bytes comes the answer as 4 bytes, lowest first, and then 16 more
    // zero bytes.
    std::string message = test_devices::MakeUidlMessage(
        0x0803, 0x12,
        PlainDevice::kUid + std::string(8, '\0') + test_devices::LittleEndian(uint32_t(answer)) +
            std::string(16, '\0'));
    message[2] = 5;  // version of the protocol
    device.Send(*base::ParseIpv4("127.0.0.1", uidl::GetModule()->endpoint->port()), message);
    // The call itself succeeds with both answers. The difference shows only in capability.result.
    EXPECT_EQ(queryResult.get(), 0);
    EXPECT_EQ(capability.result, expected);
    EXPECT_EQ(UIDL_DeInitialize(), 0);
  }
}

// The first session's close callback shuts the library down. That closes the second session.
TEST_F(Api, CallbacksMayCallDeInitialize) {
  static std::vector<int> results;
  results.clear();
  // The result is stored after UIDL_DeInitialize returns, so a nested callback stores its own
  // first.
  const auto onClose = [](int, uint8_t, int) { results.push_back(UIDL_DeInitialize()); };
  const int first = UIDL_Connect_ByUID(UidlDevice::kUid);
  const int second = UIDL_Connect_ByUID(UidlDevice::kUid);
  ASSERT_GE(first, 0);
  ASSERT_GE(second, 0);
  for (const int sid : {first, second}) UIDL_Session_Set_CloseCb(sid, 0, onClose, UIDL_GUARD);
  // The first session's callback calls UIDL_DeInitialize, which closes the second session. That
  // one's callback calls it again, gets -12 because the shutdown is already under way, and stores
  // it. Then the outer call returns 0, which gives -12, 0.
  UIDL_Session_Close(first);
  EXPECT_THAT(results, ElementsAre(-12, 0));

  ASSERT_EQ(UIDL_Initialize(), 0);
  const auto onStart = [](int, int, void*) { results.push_back(UIDL_DeInitialize()); };
  // The start callback shuts the library down before the call returns, so its 0 is already in the
  // results and the call fails with -14.
  EXPECT_EQ(UIDL_Connect_ByUID_ParallelNB(UidlDevice::kUid, -64, onStart, nullptr), -14);
  EXPECT_THAT(results, ElementsAre(-12, 0, 0));

  // The close callback also runs when an attempt to connect has failed. It may call
  // UIDL_DeInitialize then, too.
  for (const char* uid : {"NO-ID", "ANOTHERDEVICE0000001"}) {
    ASSERT_EQ(UIDL_Initialize(), 0);
    const int reserved = UIDL_Get_SessionID();
    UIDL_Session_Set_CloseCb(reserved, 0, onClose, UIDL_GUARD);
    UIDL_Connect_Stop_BySID(reserved);
    // The callback must run exactly once in each round, so results from before are dropped.
    results.clear();
    EXPECT_LT(UIDL_Connect_ByUID_Parallel(uid, reserved), 0);
    EXPECT_THAT(results, ElementsAre(0));
  }
}

// The device echoes all packets, so the stream is its own peer.
TEST_F(Api, StreamsReportTheirStatusAndErrors) {
  const int sid = UIDL_Connect_ByUID(UidlDevice::kUid);
  ASSERT_GE(sid, 0);
  EXPECT_EQ(RDT_Initialize(), 128);
  EXPECT_EQ(RDT_Initialize(), -10001);
  const int id = RDT_Create(sid, 20000, 2);
  ASSERT_GE(id, 0);
  // A channel of a session can carry one stream at a time.
  EXPECT_EQ(RDT_Create(sid, 20000, 2), -10012);
  EXPECT_EQ(RDT_DeInitialize(), -10018);
  // The 5 bytes of "hello" don't fit into a buffer of 4, and the write is refused as a whole.
  // After -1, the same write is accepted.
  EXPECT_EQ(RDT_Set_Max_SendBuffer_Size(id, 4), 0);
  EXPECT_EQ(RDT_Write(id, "hello", 5), -10017);
  EXPECT_EQ(RDT_Set_Max_SendBuffer_Size(id, -1), 0);
  EXPECT_EQ(RDT_Write(id, "hello", 5), 5);
  char buffer[8];
  // Takes 2 of the 5 echoed bytes. The status below must then count 3 waiting bytes, and the next
  // read returns them.
  EXPECT_EQ(RDT_Read(id, buffer, 2, 20000), 2);
  RDTStatusEx status{};
  // If the first argument isn't RDT_GUARD, the function returns 0 without changing "status".
  EXPECT_EQ(RDT_Private_Status_Check(0, id, &status), 0);
  EXPECT_EQ(status.status.HeartbeatLimit, 0);
  EXPECT_EQ(RDT_Private_Status_Check(RDT_GUARD, id, &status), 0);
  EXPECT_EQ(status.status.HeartbeatLimit, 120);
  EXPECT_EQ(status.status.RecvQueueBytes, 3u);
  EXPECT_EQ(status.ChannelCount, 1);
  EXPECT_EQ(RDT_Read(id, buffer, sizeof buffer, 0), 3);
  EXPECT_EQ(RDT_Read(id, buffer, sizeof buffer, 0), -10007);
  EXPECT_EQ(RDT_Destroy(id), 0);
  EXPECT_EQ(RDT_Status_Check(id, &status.status), -10008);
  // The same call failed above while the stream existed.
  EXPECT_EQ(RDT_DeInitialize(), 0);
}

// Each call waits on its own thread: for a device, for a message, or for the peer of a stream.
TEST_F(Api, DeInitializeMakesWaitingCallsReturn) {
  const int sid = UIDL_Connect_ByUID(UidlDevice::kUid);
  ASSERT_GE(sid, 0);
  RDT_Initialize();
  // The session is reserved on the same thread, just before the attempt that uses it.
  auto connect = std::async(std::launch::async, [] {
    return UIDL_Connect_ByUID_Parallel("ANOTHERDEVICE0000001", UIDL_Get_SessionID());
  });
  auto unreserved = std::async(
      std::launch::async, [] { return UIDL_Connect_ByUID_Parallel("ANOTHERDEVICE0000001", 5); });
  char buffer[1];
  auto read =
      std::async(std::launch::async, [&] { return UIDL_Session_Read(sid, buffer, 1, 60000, 0); });
  // Nothing is echoed on the silent channel, so the stream keeps waiting for its peer.
  auto stream = std::async(std::launch::async, [&] { return RDT_Create(sid, 0, kSilentChannel); });
  // Gives the threads time to begin waiting. Otherwise the shutdown could come before their calls.
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  EXPECT_EQ(unreserved.get(), -14);  // session 5 isn't reserved
  EXPECT_EQ(UIDL_DeInitialize(), 0);
  EXPECT_EQ(connect.get(), -12);
  EXPECT_EQ(read.get(), -13);
  EXPECT_LT(stream.get(), 0);
  // Streams are shut down separately. The 0 shows that the interrupted RDT_Create has left none
  // behind.
  EXPECT_EQ(RDT_DeInitialize(), 0);
}

}  // namespace
