// Tests the functions of vlnk.h with simulated devices.
#include <gmock/gmock.h>

#include <array>
#include <future>
#include <latch>
#include <list>
#include <numeric>
#include <span>
#include <thread>

#include "base/digest.h"
#include "base/settings.h"
#include "base/text_codec.h"
#include "client.h"
#include "long_callback.h"
#include "test_devices/link_camera.h"
#include "test_devices/link_session.h"

using test_devices::LinkCamera;
using test_devices::LinkSession;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// The constructor and destructor ignore the results of vlnk_init and vlnk_exit, so a test may call
// vlnk_exit itself and the later call from the destructor does no harm. The local clients and
// cameras of a test are destroyed before the destructor of the fixture runs. Clients in static
// lists outlive it.
class Vlnk : public testing::Test {
 protected:
  Vlnk() { vlnk_init(&Client::Callbacks()); }
  ~Vlnk() override { vlnk_exit(); }

  // Passes no id, so the library connects directly to the simulated device on this computer.
  // Returns the library's code: 0 for success, -13 if the client is already connected or is closed
  // during the attempt.
  static int Connect(const Client& client, uint16_t port) {
    return vlnk_connect(client.handle(), nullptr, "127.0.0.1", port);
  }
  // Waits for the answer of the device and returns its result. The defaults match a LinkCamera
  // that is created without a user and a password.
  static int LogIn(const Client& client, const std::string& user = "admin",
                   const std::string& password = "pw") {
    return vlnk_login(client.handle(), user.c_str(), password.c_str());
  }
};

// Uses TEST instead of TEST_F, because the fixture would have initialised the library before the
// first check. A rejected vlnk_init must leave the library uninitialised, which the -1 from
// vlnk_exit proves. After a successful vlnk_exit, it can be initialised again.
TEST(VlnkLibrary, CanBeInitialisedOnlyOnce) {
  EXPECT_EQ(vlnk_create(nullptr), nullptr);
  vlnk_callbacks_t incomplete = Client::Callbacks();
  // A single missing callback is enough for vlnk_init to reject the whole table.
  incomplete.on_vcon_data = nullptr;
  EXPECT_EQ(vlnk_init(&incomplete), -1);
  EXPECT_EQ(vlnk_init(nullptr), -1);
  EXPECT_EQ(vlnk_exit(), -1);
  EXPECT_EQ(vlnk_init(&Client::Callbacks()), 0);
  EXPECT_EQ(vlnk_init(&Client::Callbacks()), -1);
  EXPECT_EQ(vlnk_exit(), 0);
  EXPECT_EQ(vlnk_init(&Client::Callbacks()), 0);
  EXPECT_EQ(vlnk_exit(), 0);
}

TEST_F(Vlnk, ReportsWhyAConnectFailed) {
  const struct {
    const char* id;
    std::string address;
    // This is an int and not a uint16_t, so that the table can hold -1 and 65536. With an id, the
    // port isn't checked: the first case fails with -12 in spite of its port -1.
    int port;
    // -1 means that an argument is invalid, and -13 that no connection was made. An address may
    // have up to 47 characters: 47 get as far as the attempt and give -13, but 48 give -1. An
    // empty id counts as no id, so the address is used.
    int result;
  } cases[] = {
      {"99999999", "", -1, -12},  // the id is unknown
      {nullptr, "127.0.0.1", 1, -13},    {"", std::string(47, 'x'), 1, -13},
      {"", std::string(48, 'x'), 1, -1}, {"", "", 1, -1},
      {nullptr, "127.0.0.1", 65536, -1},
  };
  for (const auto& [id, address, port, result] : cases) {
    const Client client;
    EXPECT_EQ(vlnk_connect(client.handle(), id, address.c_str(), port), result) << address;
    // A failed connect is reported by its return value alone. An application that waits for an
    // event here would wait forever.
    EXPECT_THAT(client.Events(), IsEmpty());
  }
  // A closed handle must remain a valid argument: it can be closed again with the result 0, and
  // the other functions return an error instead of touching freed memory.
  proc_context_t* closed = vlnk_create(nullptr);
  EXPECT_EQ(vlnk_close(closed), 0);
  EXPECT_EQ(vlnk_close(closed), 0);
  EXPECT_EQ(vlnk_connect(closed, "camera", nullptr, 0), -13);
  EXPECT_EQ(vlnk_login(closed, "user", "pw"), -1);
  EXPECT_EQ(vlnk_open_stream(closed, 0, 0), -1);
  // The temporary client lives until the end of the full expression, so its handle is still open
  // during the call. That is why the result is -14 and not the -1 of a closed handle.
  EXPECT_EQ(vlnk_open_stream(Client().handle(), 0, 0), -14) << "not connected";
}

TEST_F(Vlnk, LogsInWithPasswordsOfAnyLength) {
  // 1023 is the greatest length that the library accepts. With one more character, the login fails
  // with -1. For the shorter lengths, the longer password is sent and the device refuses it with
  // 2.
  for (const size_t length : {2, 31, 32, 1023}) {
    const std::string password(length, 'p');
    const LinkCamera camera({.user = "user", .password = password});
    const Client client;
    ASSERT_EQ(Connect(client, camera.port()), 0);
    EXPECT_EQ(LogIn(client, "user", password), 0) << length;
    EXPECT_EQ(LogIn(client, "user", password + "p"), length == 1023 ? -1 : 2) << length;
    EXPECT_THAT(client.Events(), Contains("login 0"));
  }
}

// Encrypts a text such as "0&user&password&" into a token for vlnk_connect2.
std::string EncryptToken(std::string text) {
  // Fills the last block with zero bytes, because AES encrypts blocks of 16 bytes. The 16
  // characters of "0&user&password&" stay as they are, but 18 characters grow to (18 + 15) / 16 *
  // 16 = 32.
  text.resize((text.size() + 15) / 16 * 16);
  std::string cipherText;
  for (size_t at = 0; at < text.size(); at += 16) {
    base::AesBlock block;
    std::copy_n(text.begin() + at, 16, block.begin());
    // The blocks are encrypted independently of each other, without chaining. A change to a
    // chained mode would have to be made on both sides, since vlnk_connect2 has to decrypt the
    // result.
    block = base::AesEncrypt(base::settings().tokenKey, block);
    cipherText.append(block.begin(), block.end());
  }
  return base::BASE64_encode(cipherText);
}

TEST_F(Vlnk, ConnectsWithAToken) {
  // 127 characters is the longest password that a token may contain. The last check adds one more
  // and expects -1.
  const std::string password(127, 'p');
  const LinkCamera camera({.user = "a b", .password = password});
  // Each call uses a new client, because a connected client would refuse a second connect.
  // vlnk_connect2 also logs in, so its result can be the 2 of a wrong password.
  const auto connect = [&](const std::string& token) {
    return vlnk_connect2(Client().handle(), nullptr, "127.0.0.1", camera.port(),
                         EncryptToken(token).c_str());
  };
  EXPECT_EQ(connect("0&a+b&" + password + "&"), 0);
  // A space in the user name can be written as "+" or "%20". The text after the last separator is
  // ignored: the result is 2 because of the password, not -1 because of the format.
  EXPECT_EQ(connect("0&a%20b&wrong&more"), 2);
  EXPECT_EQ(connect("0&a+b&" + password), -1) << "the last separator is missing";
  EXPECT_EQ(connect("0&a+b&" + password + "p&"), -1) << "too long";
}

TEST_F(Vlnk, ReceivesLiveVideoAndSound) {
  for (const bool numbersFrames : {false, true}) {
    LinkCamera camera({.liveSpeed = 4}, numbersFrames);
    camera.SetFaults({.chunks = {.size = 1000}});
    Client client;
    ASSERT_EQ(Connect(client, camera.port()), 0);
    ASSERT_EQ(LogIn(client), 0);
    EXPECT_EQ(vlnk_open_stream(client.handle(), 0, 1), 0);
    const std::vector<LinkFrame> frames = client.WaitForFrames(60);
    EXPECT_THAT(client.Events(), ElementsAre("connect IpTcp", "login 0", "open 0/1 0 ok"));

    // The index is the stream number that was passed to vlnk_open_stream. Stream 1 has pictures of
    // 160x120, while stream 0, which the recording test uses, is 320 wide.
    const test_devices::Clip& clip = *test_devices::GetTestStreams()[1];
    // Pictures and sounds arrive interleaved, so each kind has its own position in the clip. The
    // modulo below starts the clip again when the device has sent it to the end.
    size_t pictures = 0;
    size_t sounds = 0;
    uint64_t start = frames.at(0).ms;
    for (const LinkFrame& frame : frames) {
      const bool isSound = frame.type == test_devices::kSound;
      const auto& data = isSound ? clip.sound[sounds++ % clip.sound.size()].data
                                 : clip.frames[pictures % clip.frames.size()].data;
      EXPECT_EQ(frame.data, std::string(data.begin(), data.end()));
      if (isSound) {
        EXPECT_THAT((std::vector{frame.width, frame.height, frame.sampleRate, frame.sampleWidth,
                                 frame.channels}),
                    ElementsAre(0, 0, 8000, 16, 1));
        continue;
      }
      EXPECT_THAT((std::vector{frame.width, frame.height, frame.sampleRate, frame.sampleWidth,
                               frame.channels}),
                  ElementsAre(160, 120, 0, 0, 0));
      EXPECT_EQ(frame.codec, "H264");
      // The pictures are 40 ms apart, so the third one (pictures == 2) must come 80 ms after the
      // start. The increment has to stay in this last check, because the choice of the expected
      // data above uses the old value.
      EXPECT_EQ(frame.ms - start, 40 * pictures++);
    }
    EXPECT_GT(sounds, 0);

    vlnk_close_stream(client.handle(), 0, 1);
    EXPECT_TRUE(client.WaitForEvent("close 0/1 0"));
    // The result of the call isn't checked here. The refusal by the device arrives as an event
    // with the code -5.
    vlnk_open_stream(client.handle(), 5, 0);
    EXPECT_TRUE(client.WaitForEvent("open 5/0 -5 no such channel"));
  }
}

// The device sends 25 pictures a second, but the callback takes 200 ms for each frame. So it takes
// 6 s until the callback has received the 30 frames that the test waits for.
TEST_F(Vlnk, LiveVideoStaysRecentWhenTheCallbackIsSlow) {
  const LinkCamera camera;
  Client client;
  // Is set before the connect, so that the first frame already finds the slow callback.
  client.onFrame = [] { std::this_thread::sleep_for(std::chrono::milliseconds(200)); };
  ASSERT_EQ(Connect(client, camera.port()), 0);
  ASSERT_EQ(LogIn(client), 0);
  ASSERT_EQ(vlnk_open_stream(client.handle(), 0, 0), 0);
  const std::vector<LinkFrame> frames = client.WaitForFrames(30);
  ASSERT_GE(frames.size(), 30);
  // Without skipping, 30 successive frames would cover just 29 * 40 = 1160 ms. More than 2000 ms
  // proves that old frames are dropped while the callback is busy. After about 6 s, the video is
  // then at most 4 s behind.
  EXPECT_GT(frames.back().ms - frames.front().ms, 2000) << "the video is more than 4 s old";
  // Frames that still wait for the slow callback must not hold up the reply to a request.
  EXPECT_EQ(vlnk_remote_setup(client.handle(), "question", 8), 0) << "the reply is too late";
}

TEST_F(Vlnk, ReceivesInformationAboutTheDevice) {
  LinkCamera camera;
  Client client;
  Connect(client, camera.port());
  const std::string format(32, 'x');
  // The first two frames must be dropped silently. If one of them were passed on, it would be the
  // first frame that the client receives, and the check for "lens" would fail.
  camera.Send(LinkSession::MakeFrame(0, {7, "unknown type", 0}, 3, format));
  camera.Send(LinkSession::MakeFrame(9, {1, "unknown kind", 0}, 3, format));
  camera.Send(LinkSession::MakeFrame(0, {15, "lens", 0}, 3, format));
  const LinkFrame frame = client.WaitForFrames(1).at(0);
  EXPECT_EQ(frame.data, "lens");
  EXPECT_EQ(frame.channel, 3);
  EXPECT_EQ(frame.codec, "");
  // The format bytes are all 'x'. For this kind of frame they must not be interpreted, so the
  // codec stays empty and the numbers stay 0.
  EXPECT_EQ(frame.width + frame.height + frame.sampleRate + frame.sampleWidth + frame.channels, 0);
}

TEST_F(Vlnk, ListsRecordingsPageByPage) {
  std::vector<test_devices::Recording> recordings;
  for (int i = 0; i < 250; ++i) recordings.push_back({.channel = 127, .start = i, .end = i + 1});
  // The last record gets a different type, to show that a search with 15 finds both types and that
  // the type is copied from the record.
  recordings[249].type = 8;
  const LinkCamera camera({.recordings = recordings});
  const Client client;
  Connect(client, camera.port());
  // The order is deliberately not ascending: the requests below list the channels as 3,127.
  constexpr uint8_t kChannels[] = {127, 3};
  replay_search_context_t* search =
      vlnk_rec_find_file_start(client.handle(), 2, kChannels, 0, 1000, 15);
  ASSERT_NE(search, nullptr);
  // A client can have one search of this kind at a time. The second one is refused until the first
  // is stopped, as the new start further below shows.
  EXPECT_EQ(vlnk_rec_find_file_start(client.handle(), 2, kChannels, 0, 1000, 15), nullptr);

  uint32_t found = 0;
  while (const replay_page_t* page = vlnk_rec_find_file_next(search)) {
    for (const replay_record& record : std::span(page->records, page->count)) {
      EXPECT_EQ(record.begin_time, found);
      // The increment belongs here, between the check of the beginning and that of the type.
      // Record 0 lasts from 0 to 1, and the last record is recognised by found == 250.
      EXPECT_EQ(record.end_time, ++found);
      EXPECT_EQ(record.channel, 127);
      EXPECT_EQ(record.type, found == 250 ? 8 : 1);
      EXPECT_EQ(record.reserved, 0);
    }
  }
  EXPECT_EQ(found, 250);
  EXPECT_EQ(vlnk_rec_find_file_count(search), 250);
  // Each request starts at the number of records received so far. The pages have 100, 100 and 50
  // records, and no fourth request follows the short page.
  EXPECT_THAT(camera.GetRequests(), ElementsAre("search channels=3,127 from=0 count=100",
                                                "search channels=3,127 from=100 count=100",
                                                "search channels=3,127 from=200 count=100"));
  vlnk_rec_find_file_stop(search);
  search = vlnk_rec_find_file_start(client.handle(), 2, kChannels, 0, 1000, 15);
  EXPECT_NE(search, nullptr);
  vlnk_close(client.handle());
  // The search outlives its session: after the close it yields no more pages, but it must still be
  // stopped by the caller.
  EXPECT_EQ(vlnk_rec_find_file_next(search), nullptr);
  vlnk_rec_find_file_stop(search);
}

TEST_F(Vlnk, FindsFilesWithAConditionInTheDevicesFormat) {
  LinkCamera camera;
  const Client client;
  Connect(client, camera.port());
  std::string condition(56, 0);
  // Fills the 56 bytes with different values from 'A' to 'x', so that a shifted or shortened copy
  // would be noticed. The device returns the condition as its single record.
  std::iota(condition.begin(), condition.end(), 'A');
  find_file_context_t* search = vlnk_find_file(client.handle(), condition.data(), 20);
  ASSERT_NE(search, nullptr);
  std::string record(56, 0);
  EXPECT_EQ(vlnk_find_next_file(search, record.data(), 20), 0);
  EXPECT_EQ(record, condition);
  EXPECT_EQ(vlnk_find_next_file(search, record.data(), 20), -1);
  camera.SetFaults({.sendsNothing = true});
  EXPECT_EQ(vlnk_find_next_file(search, record.data(), 0), -1);
  // The device has to answer again before the search is stopped, because vlnk_find_stop is
  // expected to succeed.
  camera.SetFaults({});
  EXPECT_EQ(vlnk_find_stop(search, 20), 0);
}

// The device announces more records than it sends.
TEST_F(Vlnk, RejectsAnIncompletePageOfRecords) {
  LinkCamera camera;
  camera.SetFaults({.sendsNothing = true});
  const Client client;
  Connect(client, camera.port());
  constexpr uint8_t kChannel = 0;
  replay_search_context_t* search =
      vlnk_rec_find_file_start(client.handle(), 1, &kChannel, 0, 1000, 15);
  // The call blocks until a reply arrives, so it runs on another thread while this one plays the
  // part of the device.
  auto page = std::async(std::launch::async, [&] { return vlnk_rec_find_file_next(search); });
  // The test doesn't know when the request is sent and which id it has. So the replies are
  // repeated, with several ids.
  while (page.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) {
    // The payload ends directly after the eight 0xFF bytes, so there is no data for the announced
    // records. Reading them would go past the end of the reply.
    const std::string payload = std::string(44, '\0') + std::string(8, '\xFF');
    for (uint32_t id = 1; id < 3; ++id) camera.Send(LinkSession::MakeReply(41, id, 0, payload));
  }
  EXPECT_EQ(page.get(), nullptr);
  vlnk_rec_find_file_stop(search);
}

TEST_F(Vlnk, RejectsChannelNumbersAbove127) {
  const LinkCamera camera;
  const Client client;
  Connect(client, camera.port());
  std::vector<uint8_t> channels(128);
  // Tries the same channels with a search and a playback, since both must apply the same limits.
  // The stop functions are also called with nullptr here when the start was refused.
  const auto isAccepted = [&](uint32_t count) {
    replay_search_context_t* search =
        vlnk_rec_find_file_start(client.handle(), count, channels.data(), 0, 1, 1);
    replay_play_context_t* playback =
        vlnk_rec_play_start(client.handle(), count, channels.data(), 0, 1, 1);
    vlnk_rec_find_file_stop(search);
    vlnk_rec_play_stop(playback);
    EXPECT_EQ(search != nullptr, playback != nullptr);
    return search != nullptr;
  };
  // The list may have at most 127 entries, and repeated channels are allowed: these are all 0. The
  // last check has a single entry, so there the number 128 itself is the reason for the refusal.
  EXPECT_TRUE(isAccepted(127));
  EXPECT_FALSE(isAccepted(128));
  channels[0] = 128;
  EXPECT_FALSE(isAccepted(1));
}

TEST_F(Vlnk, PlaysARecording) {
  const LinkCamera camera({.recordings = {{.start = 1000, .end = 1002}}, .replaySpeed = 0}, true);
  Client client;
  Connect(client, camera.port());
  constexpr uint8_t kChannel = 0;
  replay_play_context_t* playback =
      vlnk_rec_play_start(client.handle(), 1, &kChannel, 1000, 2000, 15);
  ASSERT_NE(playback, nullptr);
  const test_devices::Clip& clip = *test_devices::GetTestStreams()[0];
  size_t pictures = 0;
  std::vector<LinkFrame> frames = client.WaitForFrames(60);
  // More than 60 frames may have arrived. The rest is cut off, because the loop reads the clip
  // without starting it again and at() would throw behind its end.
  frames.resize(60);
  for (const LinkFrame& frame : frames) {
    if (frame.type == test_devices::kSound) {
      EXPECT_EQ(frame.sampleRate, 8000);
      EXPECT_EQ(frame.codec, "G711A");
      continue;
    }
    const auto& data = clip.frames.at(pictures).data;
    EXPECT_EQ(frame.data, std::string(data.begin(), data.end()));
    // The start of the recording is in seconds and the time of a frame in milliseconds. Picture 2
    // of the recording that starts at 1000 has the time 1'000'000 + 80.
    EXPECT_EQ(frame.ms, 1'000'000 + 40 * pictures++);
    EXPECT_EQ(frame.width, 320);
    EXPECT_EQ(frame.codec, "H264");
  }
  EXPECT_GT(pictures, 25);
  EXPECT_EQ(vlnk_rec_play_pause(playback), 0);
  EXPECT_EQ(vlnk_rec_play_continue(playback), 0);
  EXPECT_EQ(vlnk_rec_play_stop(playback), 0);
  // Waits for the last request, so that the list below is complete when it is compared.
  EXPECT_TRUE(camera.WaitForRequest("stop replay"));
  EXPECT_THAT(camera.GetRequests(), ElementsAre("replay channels=0 type=15 start=1000 end=2000",
                                                "pause replay", "continue replay", "stop replay"));
}

TEST_F(Vlnk, LogsInWithASignature) {
  const LinkCamera camera;
  const Client client;
  Connect(client, camera.port());
  char nonce[64];
  // The buffer for the nonce must have at least 64 bytes. One byte less is refused.
  EXPECT_EQ(vlnk_get_nonce(client.handle(), nonce, 63), -1);
  ASSERT_EQ(vlnk_get_nonce(client.handle(), nonce, 64), 0);
  // The simulated device accepts the nonce followed by the password as the signature. The password
  // alone reaches the device and gives 2, but a text of 65 characters is already refused with -1.
  const std::string signature = std::string(nonce) + "pw";
  const auto logIn = [&](const std::string& text) {
    return vlnk_login2(client.handle(), "admin", 5, text.c_str(), text.size());
  };
  EXPECT_EQ(logIn(signature), 0);
  EXPECT_EQ(logIn("pw"), 2);
  EXPECT_EQ(logIn(std::string(65, 'x')), -1);
  EXPECT_EQ(vlnk_login_nonblock(client.handle(), "admin", "wrong"), 0);
  // Waits for the second "login 2", because the failed login with the signature "pw" has caused
  // the first. The nonblocking call itself returns 0 even though the password is wrong.
  EXPECT_TRUE(client.WaitForEvent("login 2", 2));
}

TEST_F(Vlnk, SendsSetupRequestsOfAnyLength) {
  const auto sendSetupRequest = [&](const std::string& request, const std::string& answer) {
    const LinkCamera camera({.dataAnswer = answer});
    const Client client;
    Connect(client, camera.port());
    EXPECT_EQ(vlnk_remote_setup(client.handle(), request.data(), request.size()), 0);
    EXPECT_THAT(client.Events(), ElementsAre("connect IpTcp", "setup " + answer));
    return camera.GetRequests();
  };
  // 2047 bytes is the most that request 80 can carry, both as a question and as an answer. One
  // more byte in the question makes the library use request 150 at once.
  const std::string longestText(2047, 'x');
  EXPECT_THAT(sendSetupRequest(longestText, longestText), ElementsAre("setup 80 " + longestText));
  EXPECT_THAT(sendSetupRequest(longestText + "y", ""),
              ElementsAre("setup 150 " + longestText + "y"));
  // The library can't know in advance that the answer is too long for request 80. It then repeats
  // the question with request 150, but the application gets one event.
  EXPECT_THAT(sendSetupRequest("short", std::string(100'000, 'z')),
              ElementsAre("setup 80 short", "setup 150 short"));
}

TEST_F(Vlnk, MovesTheCameraAndSendsDataAndVoice) {
  const LinkCamera camera;
  const Client client;
  Connect(client, camera.port());
  EXPECT_EQ(vlnk_ptz_ctrl(client.handle(), 1, 2, 3, 4), 0);
  // The length is passed separately, because the data may contain zero bytes. The expected texts
  // need the suffix s for the same reason: without it they would end after the "a".
  EXPECT_EQ(vlnk_vcon_send(client.handle(), 6, "a\0b", 3), 0);
  EXPECT_EQ(vlnk_vop2p_call(client.handle(), 5), 0);
  const auto sendVoice = [&](const char* codec) {
    return vlnk_vop2p_send(client.handle(), "hello", 5, 77, codec, 8000, 16, 1, 0.5F);
  };
  EXPECT_EQ(sendVoice("G711A"), 0);
  // This call must fail before anything is sent: the list of requests below contains a single
  // voice packet.
  EXPECT_EQ(sendVoice("too long"), -1);
  EXPECT_EQ(vlnk_vop2p_hangup(client.handle()), 0);
  // The call and the hang-up each cause a "talk 0", so the second one shows that both are done.
  EXPECT_TRUE(client.WaitForEvent("talk 0", 2));
  using namespace std::string_literals;
  EXPECT_THAT(client.Events(),
              ElementsAre("connect IpTcp", "ptz 0", "vcon 6 a\0b"s, "talk 0", "talk 0"));
  EXPECT_THAT(camera.GetRequests(),
              ElementsAre("ptz channel=1 action=2 3 4", "data a\0b"s, "call channel=5",
                          "voice codec=G711A 77 0 0 8000 16 1 0.500000 hello", "hang up"));
}

// The replies announce more data than they contain.
TEST_F(Vlnk, DropsIncompleteReplies) {
  LinkCamera camera;
  const Client client;
  Connect(client, camera.port());
  // As a little-endian number this is 2147483647, the largest signed 32-bit value. A length check
  // that adds an offset to it would overflow.
  const std::string hugeSize = "\xFF\xFF\xFF\x7F";
  const std::string zeros(32, '\0');
  camera.Send(LinkSession::MakeReply(81, 9, 0, hugeSize + "data"));
  camera.Send(LinkSession::MakeReply(81, 9, 0, "x"));
  camera.Send(LinkSession::MakeReply(151, 9, 0, zeros + hugeSize) + "data");
  camera.Send(LinkSession::MakeReply(51, 9, 0, zeros + zeros.substr(0, 4) + hugeSize) + "data");
  camera.Send(LinkSession::MakeReply(31, 9, 0, "x"));
  camera.Send(LinkSession::MakeReply(21, 9, 0, "cut off").substr(0, 26));
  // This reply is complete and serves as a marker. When its event arrives, the earlier replies
  // have been processed, and it also shows that they haven't ended the connection.
  camera.Send(LinkSession::MakeReply(11, 9, 5));
  EXPECT_TRUE(client.WaitForEvent("login 5"));
  EXPECT_THAT(client.Events(), ElementsAre("connect IpTcp", "login 5"));
}

TEST_F(Vlnk, ReportsALostDeviceOnce) {
  Client client;
  {
    LinkCamera camera;
    // Keeps the login waiting, so that the loss happens in the middle of it.
    camera.SetFaults({.ignoresLogin = true});
    Connect(client, camera.port());
    auto login = std::async(std::launch::async, [&] { return LogIn(client); });
    ASSERT_TRUE(camera.WaitForRequest("login"));
    camera.DropLinks();
    EXPECT_EQ(login.get(), -2) << "the login must not wait for its timeout";
  }
  EXPECT_TRUE(client.WaitForEvent("disconnect -11"));
  // After the loss the client counts as not connected. The close that follows must not add a
  // "disconnect -10" to the event that was already reported.
  EXPECT_EQ(LogIn(client), -14);
  vlnk_close(client.handle());
  EXPECT_THAT(client.Events(), ElementsAre("connect IpTcp", "disconnect -11"));
}

TEST_F(Vlnk, CanConnectAgainAfterALoss) {
  LinkCamera camera({.liveSpeed = 4});
  // Is written by the test and read by the callback on another thread. The first loss is followed
  // by a connect from the test itself, the second by one from inside the callback.
  std::atomic<bool> connectsInCallback = false;
  int result = 0;
  Client client;
  client.onEvent = [&](const std::string& event) {
    if (!connectsInCallback || event != "disconnect -11") return;
    result = Connect(client, camera.port());
    // After the new connect, a login inside this callback works. In the callbacks of
    // CallbacksMayCloseTheirSession, it fails with -1.
    EXPECT_EQ(LogIn(client), 0);
  };
  Connect(client, camera.port());
  EXPECT_EQ(Connect(client, camera.port()), -13) << "already connected";
  for (const int losses : {1, 2}) {
    connectsInCallback = losses == 2;
    camera.DropLinks();
    ASSERT_TRUE(client.WaitForEvent("disconnect -11", losses));
    if (!connectsInCallback) result = Connect(client, camera.port());
    EXPECT_EQ(result, 0);
    EXPECT_EQ(LogIn(client), 0);
    EXPECT_EQ(vlnk_open_stream(client.handle(), 0, 0), 0);
    // Asking for 0 frames returns those that are already there. Frames from before the loss
    // therefore don't count as proof that the new stream works.
    const size_t frameCount = client.WaitForFrames(0).size();
    EXPECT_GT(client.WaitForFrames(frameCount + 10).size(), frameCount);
  }
}

TEST_F(Vlnk, CloseEndsALoginOrConnectOnAnotherThread) {
  LinkCamera camera;
  camera.SetFaults({.ignoresLogin = true});
  Client client;
  Connect(client, camera.port());
  auto login = std::async(std::launch::async, [&] { return LogIn(client); });
  ASSERT_TRUE(camera.WaitForRequest("login"));
  vlnk_close(client.handle());
  // A login that the application ends by closing gives -1, while a lost device gives -2. The
  // events differ as well: -10 for a close and -11 for a loss.
  EXPECT_EQ(login.get(), -1);
  EXPECT_THAT(client.Events(), ElementsAre("connect IpTcp", "disconnect -10"));

  test_devices::BubbleCamera silentDevice;
  silentDevice.SetFaults({.sendsNothing = true});
  const Client connectingClient;
  auto connect = std::async(std::launch::async,
                            [&] { return Connect(connectingClient, silentDevice.port()); });
  // Closes the client only when the device has the link, so that the connect is really under way.
  // The session never got as far as "connect", so there is no "disconnect" either.
  ASSERT_TRUE(silentDevice.WaitForLinks(1));
  vlnk_close(connectingClient.handle());
  EXPECT_EQ(connect.get(), -13);
  EXPECT_THAT(connectingClient.Events(), IsEmpty());
}

TEST_F(Vlnk, CallbacksMayCloseTheirSession) {
  const LinkCamera camera;
  static auto& clients = *new std::list<Client>;  // never freed, because callbacks may still run
  for (const std::string closingEvent : {"connect", "login", "open"}) {
    Client& client = clients.emplace_back();
    // Copies closingEvent, because the callback can outlive this pass of the loop. The reference
    // to the client stays valid, because a std::list doesn't move its elements when it grows.
    client.onEvent = [&client, closingEvent](const std::string& event) {
      EXPECT_EQ(LogIn(client), -1) << "the login would wait for this callback";
      if (event.starts_with("login")) vlnk_open_stream(client.handle(), 0, 0);
      if (event.starts_with(closingEvent)) vlnk_close(client.handle());
    };
    Connect(client, camera.port());
    LogIn(client);
    EXPECT_TRUE(client.WaitForEvent("disconnect -10")) << closingEvent;
    EXPECT_TRUE(client.WaitForEvent(closingEvent));
  }
}

TEST_F(Vlnk, ExitWaitsForOnDisconnect) {
  const LinkCamera camera;
  Client client;
  std::promise<void> callbackStarted;
  std::atomic<bool> hasCallbackFinished = false;
  client.onEvent = [&](const std::string& event) {
    // Lets the other events pass, because a second set_value would throw an exception.
    if (event != "disconnect -10") return;
    callbackStarted.set_value();
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    hasCallbackFinished = true;
  };
  ASSERT_EQ(Connect(client, camera.port()), 0);
  // The close runs on another thread, since it may wait for the callback. This one can then call
  // vlnk_exit while the callback is still sleeping.
  const auto close = std::async(std::launch::async, [&] { vlnk_close(client.handle()); });
  callbackStarted.get_future().wait();
  EXPECT_EQ(vlnk_exit(), 0);
  EXPECT_TRUE(hasCallbackFinished);
}

// The callback takes 1.5 s. This is longer than the time that a close waits for the device.
TEST_F(Vlnk, CloseWaitsForALongCallback) {
  const LinkCamera camera;
  Client client;
  LongCallback callback;
  client.onEvent = [&](const std::string& event) {
    if (event == "login 0") callback.Run(std::chrono::milliseconds(1500));
  };
  ASSERT_EQ(Connect(client, camera.port()), 0);
  const auto login = std::async(std::launch::async, [&] { LogIn(client); });
  // The close must come while the callback is running. An earlier close could end the login before
  // its event.
  callback.WaitUntilRunning();
  vlnk_close(client.handle());
  callback.ExpectFinished();
}

TEST_F(Vlnk, CloseWaitsForACallbackThatHasClosedTheSession) {
  const LinkCamera camera;
  // Bit 0 chooses how the callback closes and bit 1 how the test does: a set bit stands for
  // vlnk_exit, a clear one for vlnk_close. In variant 2, the callback closes its session and the
  // test then ends the library.
  for (int variant = 0; variant < 4; ++variant) {
    SCOPED_TRACE(variant);
    // Is needed after a variant that has called vlnk_exit. Otherwise the library is still
    // initialised and the call changes nothing.
    vlnk_init(&Client::Callbacks());
    Client client;
    const auto close = [&](bool closesAll) {
      closesAll ? vlnk_exit() : vlnk_close(client.handle());
    };
    LongCallback callback;
    client.onEvent = [&](const std::string& event) {
      if (event != "login 0") return;
      // This call must return although its own callback is still running, or it would wait for
      // itself. The later close by the test, in contrast, has to wait until the callback ends.
      close(variant & 1);
      callback.Run();
    };
    ASSERT_EQ(Connect(client, camera.port()), 0);
    // Doesn't block, so this thread is free to close the session while the callback runs.
    vlnk_login_nonblock(client.handle(), "admin", "pw");
    callback.WaitUntilRunning();
    close(variant & 2);
    callback.ExpectFinished();
  }
}

// An application may close all its sessions with a device as soon as it loses one of them.
TEST_F(Vlnk, CallbacksMayCloseEachOthersSessions) {
  LinkCamera camera;
  std::latch bothAreLost(2);
  static auto& allClients = *new std::list<std::array<Client, 2>>;  // never freed
  auto& clients = allClients.emplace_back();
  for (int i : {0, 1}) {
    clients[i].onEvent = [&, i](const std::string& event) {
      if (event != "disconnect -11") return;
      // Holds both callbacks until the other has started, so each close meets a session whose
      // callback is busy. If both waited for each other's callback, they would never end. The two
      // callbacks must also run on different threads.
      bothAreLost.arrive_and_wait();
      vlnk_close(clients[1 - i].handle());
    };
    ASSERT_EQ(Connect(clients[i], camera.port()), 0);
  }
  camera.DropLinks();
  for (const Client& client : clients) EXPECT_TRUE(client.WaitForEvent("disconnect -11"));
}

// An application may connect all its devices again as soon as it loses one of them.
TEST_F(Vlnk, CallbacksMayConnectEachOthersDevices) {
  LinkCamera camera;
  std::latch bothAreLost(2);
  std::array<Client, 2> clients;
  for (int i : {0, 1}) {
    clients[i].onEvent = [&, i](const std::string& event) {
      if (event != "disconnect -11") return;
      // Makes sure that both sessions are lost before either callback connects the other one.
      // Otherwise the other client could still be connected and refuse with -13.
      bothAreLost.arrive_and_wait();
      EXPECT_EQ(Connect(clients[1 - i], camera.port()), 0);
    };
    ASSERT_EQ(Connect(clients[i], camera.port()), 0);
  }
  camera.DropLinks();
  for (const Client& client : clients) EXPECT_TRUE(client.WaitForEvent("disconnect -11"));
  for (const Client& client : clients) EXPECT_EQ(LogIn(client), 0);
}

TEST_F(Vlnk, ReportsTheBandwidthToTheDevice) {
  LinkCamera camera;
  const Client client;
  Connect(client, camera.port());
  // These bytes aren't a valid message, but they count as received data for the measurement.
  camera.Send(std::string(100'000, 'x'));
  ASSERT_TRUE(camera.WaitForRequest("bandwidth "));
  const std::string report = camera.GetRequests().at(0);
  const int bandwidth = std::atoi(report.c_str() + report.find(' '));
  EXPECT_GT(bandwidth, 0);
  // 100,000 bytes spread over ten seconds are 10,000 per second. A rate taken over one second
  // would be 100,000 and exceed the limit.
  EXPECT_LT(bandwidth, 20'000) << "the rate must be the mean of ten seconds";
}

}  // namespace
