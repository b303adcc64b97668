// Checks the bytes that each end of a media channel sends and accepts.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <thread>

#include "base/bytes.h"
#include "test_devices/wire.h"
#include "uidl/media/av_client.h"
#include "uidl/media/canal_client.h"
#include "uidl/media/canal_server.h"

namespace uidl {
namespace {

using std::string_literals::operator""s;
using test_devices::LittleEndian;
using testing::ElementsAre;
using testing::IsEmpty;

// A session without a network. It records the messages that one end of a media channel sends, and
// passes the test's messages to that end.
class SimulatedSession final : public Session {
 public:
  SessionStatus status() const override { return kConnected; }
  const char* routeName() const override { return "LAN"; }
  bool HasOldDevice() const override { return false; }
  uint32_t peerVersion() const override { return 0x03010521; }
  void SetEndCallback(std::function<void(SessionStatus)>) override {}
  // Keeps only the latest sink and ignores the channel's number, so one session serves one tested
  // end. Deliver needs a sink, so the tested end must have turned on its channel first.
  int TurnOnChannel(uint8_t, ChannelSink& sink) override {
    sink_ = &sink;
    return 0;
  }
  void TurnOffChannel(uint8_t) override {}
  // Copies the message, since the span needn't stay valid after the call. The lock is needed
  // because the tests of the Canal classes also write from other threads.
  int Write(uint8_t, std::span<const uint8_t> message) override {
    const std::lock_guard lock(mutex_);
    sent_.emplace_back(message.begin(), message.end());
    return static_cast<int>(message.size());
  }

  // Passes a message to the tested end, and returns the messages that this end sends in response.
  std::vector<std::string> Deliver(const std::string& message) {
    // Drops what was sent earlier, so that the result holds only what was sent from here on. The
    // sink runs on the test's thread and may call Write, so mutex_ must not be held around
    // OnMessage.
    TakeSent();
    sink_->OnMessage(base::AsBytes(message));
    return TakeSent();
  }
  std::vector<std::string> TakeSent() {
    const std::lock_guard lock(mutex_);
    // Takes and empties the list in one step under the lock, so each message is returned once.
    return std::exchange(sent_, {});
  }

 private:
  ChannelSink* sink_ = nullptr;
  std::mutex mutex_;
  std::vector<std::string> sent_;  // guarded by mutex_
};

// The fields of the 24 bytes in front of each payload. On the wire the version comes third, and
// the offsets are: group 0, type 1, version 2, number 4, frameSize 8, position 12, infoSize 14,
// length 16, time 18 and tag 20. Tests use these offsets directly, for instance 24 for the first
// byte of the payload.
struct Header {
  uint8_t group;
  uint8_t type;
  uint32_t number = 0;
  uint32_t frameSize = 0;
  uint16_t position = 0;
  uint16_t infoSize = 0;
  // Sound frames and damaged messages set a length that differs from the size of the payload.
  int length = -1;  // -1 stands for the length of the payload
  uint16_t time = 0;
  uint32_t tag = 0;
  uint16_t version = 8;
};

std::string MakeMessage(const Header& header, const std::string& payload) {
  const auto length = uint16_t(header.length < 0 ? payload.size() : header.length);
  // Each number takes as many bytes as its type has, so a change of a type in Header would shift
  // all fields behind it. The empty string in front turns the additions of single chars into
  // appends.
  return ""s + char(header.group) + char(header.type) + LittleEndian(header.version) +
         LittleEndian(header.number) + LittleEndian(header.frameSize) +
         LittleEndian(header.position) + LittleEndian(header.infoSize) + LittleEndian(length) +
         LittleEndian(header.time) + LittleEndian(header.tag) + payload;
}

// Returns a client's log-in request with the account "admin". "fieldSize" is the size of the fields
// for the account and the password: 16 for old protocol versions, otherwise 257. The request also
// asks the device to resend lost video, and lists the message types that the client understands.
std::string MakeLogin(size_t fieldSize, uint32_t serial, const std::string& password,
                      uint16_t version = 8) {
  std::string payload = "admin";
  // Each resize fills up with zeros. With fields of 257 bytes, the password starts at 257, the
  // flag for resending is at 514 and the list of message types starts at 518, which gives 538
  // bytes. With fields of 16 bytes the list starts at 36.
  payload.resize(fieldSize);
  payload += password;
  payload.resize(2 * fieldSize);
  payload += '\1';
  payload.resize(fieldSize == 16 ? 36 : 518);
  payload += LittleEndian(4u) + LittleEndian(0x001F07FBu) + LittleEndian(0u) + LittleEndian(0u) +
             LittleEndian(0x00030000u);
  return MakeMessage({.group = 0, .type = 0, .tag = serial, .version = version}, payload);
}

// Returns the message with its clock replaced by zeros.
std::string WithoutClock(std::string message, size_t offset, size_t size = 4) {
  // The size stays the same, so expected messages need a zero in the same place. The clock is at
  // 18 in a block's time field, at 20 where the tag holds it, and at 28 where it is the second
  // number of the payload.
  return message.replace(offset, size, size, '\0');
}

// Tests an AvServer against messages that are written by hand. The test plays the client: it
// passes requests to Deliver and compares the returned bytes. Since Deliver runs on the test's
// thread, answers can be checked without waiting.
class DeviceEnd : public testing::Test {
 protected:
  DeviceEnd() { server_.StartReceiving(); }

  // The single message in response is the answer to the log-in. Later calls of Deliver drop older
  // messages, but a test that uses TakeSent afterwards starts with an empty list too.
  void LogIn() { ASSERT_EQ(session_->Deliver(MakeLogin(257, 1, "secret")).size(), 1u); }

  // Declared before server_, whose initializer uses it.
  const std::shared_ptr<SimulatedSession> session_ = std::make_shared<SimulatedSession>();
  int passwordChecks_ = 0;
  AvServer server_{session_,
                   0,
                   {.checkPassword =
                        [this](const std::string& account, const std::string& password) {
                          ++passwordChecks_;
                          return account == "admin" && password == "secret";
                        },
                    .serviceType = 7,
                    .canResend = true}};
};

TEST_F(DeviceEnd, AcceptsOnlyTheRightPassword) {
  const std::string messageTypes = LittleEndian(4u) + LittleEndian(0x001F07FBu) + LittleEndian(0u) +
                                   LittleEndian(0u) + LittleEndian(0x00030000u);
  // The answer repeats the serial from the request's tag and holds the fixture's service type 7 as
  // its number. New clients get type 20 with a list of message types, old ones get type 1 without
  // it.
  const auto answer = [&](uint32_t serial, uint32_t result, bool isNewProtocol) {
    return MakeMessage(
        {.group = 0, .type = uint8_t(isNewProtocol ? 20 : 1), .number = 7, .tag = serial},
        LittleEndian(result) + LittleEndian(0u) + LittleEndian(1u) +
            (isNewProtocol ? messageTypes : ""));
  };
  const std::string message =
      MakeMessage({.group = 0, .type = 112, .number = 1}, LittleEndian(0x1000u));
  // Before a log-in, a message isn't even acknowledged. The same bytes get one answer at the end
  // of the test.
  EXPECT_THAT(session_->Deliver(message), IsEmpty());
  EXPECT_THAT(session_->Deliver(MakeLogin(257, 5, "wrong")), ElementsAre(answer(5, 3, true)));
  EXPECT_THAT(session_->Deliver(MakeLogin(257, 5, "wrong")), ElementsAre(answer(5, 3, true)));
  EXPECT_EQ(passwordChecks_, 1);  // the second request was only a repetition
  EXPECT_THAT(session_->Deliver(message), IsEmpty());
  EXPECT_EQ(server_.SendVideo(base::AsBytes("x"), {}), AV_ER_PEER_NOT_LOGGED_IN);
  // Protocol version 1 with fields of 16 bytes. The right password is accepted although an earlier
  // request failed.
  EXPECT_THAT(session_->Deliver(MakeLogin(16, 0, "secret", 1)), ElementsAre(answer(0, 0, false)));
  EXPECT_THAT(session_->Deliver(MakeLogin(257, 6, "secret")), ElementsAre(answer(6, 0, true)));
  // Takes only the first byte of a request and adds five others. These 6 bytes are shorter than
  // the 24 of a header, so the message must be ignored.
  EXPECT_EQ(session_->Deliver(MakeLogin(257, 6, "secret")[0] + "short"s).size(), 0u);
  EXPECT_EQ(session_->Deliver(message).size(), 1u);
}

TEST_F(DeviceEnd, ResendsBlocksUntilTheFrameIsAcknowledged) {
  LogIn();
  const std::string frame(2500, 'f');
  const std::string info(16, 'i');
  ASSERT_EQ(server_.SendVideo(base::AsBytes(frame), base::AsBytes(info)), 0);
  // The info follows directly after the frame's data, and the blocks cut through both: 2516 bytes
  // become blocks of 1024, 1024 and 468. Type 3 marks a block that is sent for the first time, and
  // type 6 a resent one.
  const auto block = [&](uint8_t type, uint16_t position) {
    return MakeMessage(
        {.group = 1, .type = type, .frameSize = 2500, .position = position, .infoSize = 16},
        (frame + info).substr(position * 1024, 1024));
  };
  const auto withoutTime = [](std::vector<std::string> messages) {
    for (std::string& message : messages) message = WithoutClock(message, 18, 2);
    return messages;
  };
  EXPECT_THAT(withoutTime(session_->TakeSent()),
              ElementsAre(block(3, 0), block(3, 1), block(3, 2)));

  // A list of positions, two bytes each, with their count in front. A count of 0 asks for the
  // whole frame.
  const auto requestBlocks = [&](uint32_t number, const std::string& positions) {
    const auto count = uint16_t(positions.size() / 2);
    return MakeMessage({0, 7},
                       LittleEndian(number) + LittleEndian(0u) + LittleEndian(count) + positions);
  };
  // A block that was sent just now may still arrive, and isn't resent yet.
  EXPECT_THAT(session_->Deliver(requestBlocks(0, LittleEndian(uint16_t(1)))), IsEmpty());
  // Long enough that the blocks count as lost and may be sent again.
  std::this_thread::sleep_for(milliseconds(60));
  // The frame has only the positions 0 to 2, so the request for 9 is ignored.
  EXPECT_THAT(withoutTime(session_->Deliver(
                  requestBlocks(0, LittleEndian(uint16_t(1)) + LittleEndian(uint16_t(9))))),
              ElementsAre(block(6, 1)));
  // Asks for all blocks, but block 1 was resent a moment ago and is left out.
  EXPECT_THAT(withoutTime(session_->Deliver(requestBlocks(0, ""))),
              ElementsAre(block(6, 0), block(6, 2)));
  // The server has no frame 3, and says with type 10 that it can't resend it.
  EXPECT_THAT(session_->Deliver(requestBlocks(3, "")),
              ElementsAre(MakeMessage({1, 10}, LittleEndian(3u))));
  EXPECT_EQ(server_.bytesInResendBuffer(), 2516u);
  // The answer returns the number 99 from the acknowledgement unchanged. The frame and its 16
  // bytes of info then leave the resend buffer.
  EXPECT_THAT(session_->Deliver(MakeMessage({0, 8}, LittleEndian(0u) + LittleEndian(99u))),
              ElementsAre(MakeMessage({1, 9}, LittleEndian(0u) + LittleEndian(99u))));
  EXPECT_EQ(server_.bytesInResendBuffer(), 0u);
}

TEST_F(DeviceEnd, SendsSoundInsideTheVideoStream) {
  LogIn();
  ASSERT_EQ(server_.SendSound(base::AsBytes("sound"), base::AsBytes("info")), 0);
  // The sound travels as a block of type 3, like video. Eight bytes stand in front of the info,
  // and the last four of them hold its length, so infoSize grows from 4 to 12.
  EXPECT_EQ(WithoutClock(session_->TakeSent().at(0), 18, 2),
            MakeMessage({.group = 1, .type = 3, .frameSize = 5, .infoSize = 12},
                        "sound" + LittleEndian(0x4155444Fu) + LittleEndian(4u) + "info"));
  // A reset of the video also drops the sound inside the video stream.
  ASSERT_EQ(server_.BeginClientBufferReset(kVideo), 0);
  EXPECT_EQ(server_.SendSound(base::AsBytes("sound"), {}), AV_ER_CLEAN_PENDING);
}

// A client drops all frames that are sent after a reset, until it has received the request for the
// reset.
TEST_F(DeviceEnd, RefusesFramesUntilTheClientConfirmsAReset) {
  LogIn();
  // The deadline has already passed, so the call sends its request and returns without an answer.
  // The reset itself stays pending.
  EXPECT_EQ(server_.ResetClientBuffers(kVideo, Clock::now()), AV_ER_TIMED_OUT);
  std::this_thread::sleep_for(milliseconds(60));
  session_->TakeSent();
  // A refused frame also repeats the pending request, once some time has passed since it was last
  // sent. That is why the test sleeps first.
  EXPECT_EQ(server_.SendVideo(base::AsBytes("x"), {}), AV_ER_CLEAN_PENDING);
  EXPECT_THAT(
      session_->TakeSent(),
      ElementsAre(MakeMessage({0, 18}, LittleEndian(0u) + LittleEndian(1u) + LittleEndian(0u))));
  // After a timeout, another reset may begin.
  EXPECT_EQ(server_.ResetClientBuffers(kVideo, Clock::now()), AV_ER_TIMED_OUT);
  // Confirms reset 2, the second one, and names 5 as the next frame number that the client
  // expects. The server must continue with this number, which the check below finds at offset 4.
  session_->Deliver(MakeMessage({0, 19}, LittleEndian(0u) + LittleEndian(2u) + LittleEndian(0u) +
                                             LittleEndian(5u) + LittleEndian(0u)));
  EXPECT_EQ(server_.SendVideo(base::AsBytes("x"), {}), 0);
  EXPECT_EQ(session_->TakeSent().at(0).substr(4, 4), LittleEndian(5u));
}

TEST_F(DeviceEnd, SendsOneMessageAtATimeUntilItIsAnswered) {
  LogIn();
  EXPECT_EQ(server_.StartSendingIOCtrl(0x1000, base::AsBytes("data")), 0);
  const std::string message = session_->TakeSent().at(0);
  EXPECT_EQ(WithoutClock(message, 20),
            MakeMessage({.group = 0, .type = 112, .number = 1}, LittleEndian(0x1000u) + "data"));
  EXPECT_EQ(server_.StartSendingIOCtrl(0x1001, {}), AV_ER_IOCTRL_BUSY);
  // An acknowledgement is the header of the message with type 113 and without a payload. The
  // length was 8, so clearing its low byte at offset 16 makes it 0. The tag stays as the server
  // wrote it.
  std::string answer = message.substr(0, 24);
  answer[1] = 113;
  answer[16] = 0;
  session_->Deliver(answer);
  EXPECT_FALSE(server_.IsSendingIOCtrl());
  EXPECT_EQ(server_.StartSendingIOCtrl(0x1001, {}), 0);
}

// Frames with fewer datagrams than the limit are sent without a pause, however many there are.
TEST_F(DeviceEnd, PausesOnlyWithinLargeFrames) {
  constexpr milliseconds kPause{300};
  LogIn();
  server_.SetSendPause(2, kPause);
  const auto start = Clock::now();
  for (int i = 0; i < 20; ++i) ASSERT_EQ(server_.SendVideo(base::AsBytes("x"), {}), 0);
  const auto largeFrameStart = Clock::now();
  // A pause after every two datagrams would add up to 10 pauses over these 20 frames, which is the
  // limit here.
  EXPECT_LT(largeFrameStart - start, 10 * kPause);
  // 2500 bytes need three datagrams, one more than the limit of 2, so there must be a pause within
  // the frame.
  ASSERT_EQ(server_.SendVideo(base::AsBytes(std::string(2500, 'x')), {}), 0);
  EXPECT_GE(Clock::now() - largeFrameStart, kPause);
}

TEST_F(DeviceEnd, KeepsAsManySoundFramesAsTheLimitAllows) {
  // Logs in with version 5 instead of the default 8. The counts below hold for such a client.
  ASSERT_EQ(session_->Deliver(MakeLogin(257, 1, "secret", 5)).size(), 1u);
  ASSERT_EQ(server_.KeepSoundUntilAcknowledged(), 0);
  // Nobody acknowledges the sound here, so accepted frames stay in the buffer and the count shows
  // the space that was left.
  const auto sendUntilRefused = [this] {
    int count = 0;
    while (server_.SendSound(base::AsBytes("x"), {}) == 0) ++count;
    return count;
  };
  EXPECT_EQ(sendUntilRefused(), 128);
  server_.RaiseSoundBufferLimit(100);
  server_.RaiseSoundBufferLimit(1000);
  // Another 128 frames fit, so the buffer ends at 256 frames, although 1000 were asked for.
  EXPECT_EQ(sendUntilRefused(), 128);
}

// A frame that couldn't be sent in time is dropped, and so are the frames after it that depend on
// it.
TEST(CanalServer, DropsLateFramesUpToAKeyFrame) {
  const auto session = std::make_shared<SimulatedSession>();
  const auto server = std::make_shared<AvServer>(
      session, 0, AvServer::Options{.checkPassword = {}, .canResend = true});
  server->StartReceiving();
  session->Deliver(MakeLogin(257, 1, ""));
  // Space for one frame of 990 bytes but not for two, so every further frame must wait for an
  // acknowledgement.
  server->SetResendBufferLimit(1000);
  const auto canal = std::make_shared<CanalServer>(
      server, CanalThread::Callbacks{[](int, int) {}, [](int) {}}, milliseconds(0));
  ASSERT_TRUE(CanalThread::StartThread(canal));
  const auto send = [&](char name, uint8_t isKeyFrame) {
    return canal->SendVideo(78, isKeyFrame, 1, base::AsBytes(std::string(990, name)));
  };
  const auto end = Clock::now() + std::chrono::seconds(60);
  // The payload begins at offset 24 and a frame consists of its name only, so one byte identifies
  // it. Messages that don't match are dropped.
  const auto waitFor = [&](char name) {
    for (; Clock::now() < end; std::this_thread::sleep_for(milliseconds(5))) {
      for (const std::string& message : session->TakeSent()) {
        if (message[24] == name) return true;
      }
    }
    return false;
  };
  EXPECT_EQ(send('a', 1), 0);
  EXPECT_TRUE(waitFor('a'));
  EXPECT_EQ(send('b', 0), 0);  // must wait, since the client doesn't acknowledge the first frame
  int result = 0;
  // Tries until the canal has noticed that 'b' is too late. From then on it refuses frames that
  // aren't key frames.
  while (result == 0 && Clock::now() < end) {
    std::this_thread::sleep_for(milliseconds(50));
    result = send('c', 0);
  }
  EXPECT_EQ(result, AV_ER_WAIT_KEY_FRAME);
  // Acknowledges frame 'a', which has the number 0, and so frees the resend buffer for 'd'.
  session->Deliver(MakeMessage({0, 8}, LittleEndian(0u) + LittleEndian(0u)));
  EXPECT_EQ(send('d', 1), 0);
  EXPECT_TRUE(waitFor('d'));
  // The thread works with the session and the server, so it is stopped before the test ends.
  canal->Stop();
}

// Tests an AvClient against messages that are written by hand. The test plays the device: it
// answers the log-in, delivers blocks in any order, and checks both the client's requests and what
// ReadVideo and ReadSound return.
class ClientEnd : public testing::Test {
 protected:
  // Logs in, and lets the device accept this.
  void LogIn(bool resends) {
    SendLoginRequest();
    AcceptLogin(resends);
  }
  void SendLoginRequest() {
    // BeginLogIn only sends the request and doesn't wait, so the test can answer on the same
    // thread, or let frames arrive first.
    ASSERT_EQ(client_.BeginLogIn("admin", "secret", true), 0);
    const std::string login = session_->TakeSent().at(0);
    // 24 bytes of header and 538 of payload. The client puts its clock into the tag, which is why
    // the comparison clears offset 20.
    ASSERT_EQ(login.size(), 562u);
    EXPECT_EQ(WithoutClock(login, 20), WithoutClock(MakeLogin(257, 0, "secret"), 20));
  }
  // The request asks for resending in any case, and the third number of this answer decides
  // whether the client gets it. Returns what the client sends as soon as it is logged in, such as
  // acknowledgements for frames that came early.
  std::vector<std::string> AcceptLogin(bool resends) {
    const auto sent =
        session_->Deliver(MakeMessage({.group = 0, .type = 20, .number = 7},
                                      LittleEndian(0u) + LittleEndian(0u) +
                                          LittleEndian(uint32_t(resends)) + std::string(20, 0)));
    EXPECT_TRUE(client_.loginAnswer());
    return sent;
  }

  // Reads the next frame. Returns the result of the call and the frame's number.
  std::pair<int, uint32_t> Read(int (AvClient::*read)(FrameBuffers&), size_t size = 8000) {
    std::vector<uint8_t> data(size), info(64);
    FrameBuffers buffers{.data = data, .info = info};
    const int result = (client_.*read)(buffers);
    return {result, buffers.number};
  }
  std::pair<int, uint32_t> ReadVideo() { return Read(&AvClient::ReadVideo); }
  std::pair<int, uint32_t> ReadSound(size_t size = 8000) {
    return Read(&AvClient::ReadSound, size);
  }

  static std::string Block(uint32_t number, uint16_t position, uint32_t size = 3000,
                           uint32_t epoch = 0) {
    // The last block holds the rest of the frame and its 16 bytes of info. For 3000 bytes,
    // position 2 has 3016 - 2048 = 968 bytes. "position" must lie within the frame.
    return MakeMessage({.group = 1,
                        .type = 3,
                        .number = number,
                        .frameSize = size,
                        .position = position,
                        .infoSize = 16,
                        .time = 77,
                        .tag = epoch},
                       std::string(std::min(1024u, size + 16 - position * 1024), 'b'));
  }
  // Here the info comes before the data, unlike in video blocks. frameSize counts both, 4 + 2 = 6,
  // while length counts only the two bytes of data.
  static std::string Sound(uint8_t type, uint32_t number) {
    return MakeMessage(
        {.group = 1, .type = type, .number = number, .frameSize = 6, .infoSize = 4, .length = 2},
        "infoab");
  }

  const std::shared_ptr<SimulatedSession> session_ = std::make_shared<SimulatedSession>();
  AvClient client_{session_, 0};
};

TEST_F(ClientEnd, RequestsMissingBlocksAndAcknowledgesCompleteFrames) {
  LogIn(true);
  EXPECT_THAT(session_->Deliver(Block(0, 0)), IsEmpty());
  EXPECT_THAT(session_->Deliver(Block(0, 2)), IsEmpty());
  EXPECT_THAT(session_->Deliver(Block(0, 2)), IsEmpty());
  // The blocks came in the order 0, 2, 2, 1. The repeated block must not count as the missing one,
  // and the single acknowledgement follows only when all three are there. It returns the time 77
  // of the blocks.
  const auto acknowledgements = session_->Deliver(Block(0, 1));
  ASSERT_EQ(acknowledgements.size(), 1u);
  EXPECT_EQ(WithoutClock(acknowledgements[0], 28),
            MakeMessage({.group = 0, .type = 8, .time = 77}, LittleEndian(0u) + LittleEndian(0u)));
  EXPECT_EQ(ReadVideo(), std::pair(3000, 0u));

  // No block of the second frame has arrived.
  const auto request = session_->Deliver(Block(2, 0));
  ASSERT_EQ(request.size(), 1u);
  EXPECT_EQ(WithoutClock(request[0], 28),
            MakeMessage({0, 7}, LittleEndian(1u) + std::string(8, '\0')));
  // Frame 1 is the next one to read, and 2002 lies beyond the distance that the client accepts.
  EXPECT_THAT(session_->Deliver(Block(2002, 0)), IsEmpty());  // too far ahead, so it is ignored
  EXPECT_EQ(ReadVideo().first, AV_ER_FRAME_NOT_READY);

  // The device answers that it can't resend the second frame.
  session_->Deliver(MakeMessage({1, 10}, LittleEndian(1u)));
  EXPECT_EQ(ReadVideo(), std::pair(int(AV_ER_LOSED_THIS_FRAME), 1u));
}

// Some devices send a longer info record than the application's buffer has space for.
TEST_F(ClientEnd, CutsFrameInfoThatIsALittleTooLong) {
  LogIn(true);
  // Frames 0 and 1 have 24 and 25 bytes of info. With a buffer of 16 bytes, 8 too many are cut
  // off, but 9 too many make the read fail.
  for (const uint16_t infoSize : {24, 25}) {
    const uint32_t number = infoSize - 24;
    session_->Deliver(
        MakeMessage({.group = 1, .type = 3, .number = number, .frameSize = 1, .infoSize = infoSize},
                    "x" + std::string(infoSize, 'i')));
  }
  std::vector<uint8_t> data(1), info(16);
  FrameBuffers buffers{.data = data, .info = info};
  EXPECT_EQ(client_.ReadVideo(buffers), 1);
  EXPECT_EQ(buffers.infoLength, 16u);
  EXPECT_EQ(client_.ReadVideo(buffers), AV_ER_BUFFER_TOO_SMALL);
  // The failed read has kept frame 1, so it can be read again. Now 25 bytes may be cut, so even an
  // empty info buffer is enough.
  buffers = {.data = data, .info = {}, .cuttableInfoBytes = 25};
  EXPECT_EQ(client_.ReadVideo(buffers), 1);
}

// The device starts to send frames right after its answer to the log-in. If the answer gets lost,
// frames arrive before the repeated answer.
TEST_F(ClientEnd, KeepsFramesThatArriveBeforeTheLoginAnswer) {
  SendLoginRequest();
  EXPECT_THAT(session_->Deliver(Block(0, 0, 1000)), IsEmpty());
  const std::string info = LittleEndian(0x4155444Fu) + LittleEndian(4u) + "info";
  EXPECT_THAT(
      session_->Deliver(MakeMessage(
          {.group = 1, .type = 3, .number = 1, .frameSize = 2, .infoSize = uint16_t(info.size())},
          "ab" + info)),
      IsEmpty());
  // The client doesn't know before the answer whether it must acknowledge frames. With the answer,
  // it acknowledges both at once.
  const auto acknowledgements = AcceptLogin(true);
  ASSERT_EQ(acknowledgements.size(), 2u);
  for (uint32_t number : {0, 1}) {
    EXPECT_EQ(WithoutClock(acknowledgements[number], 28),
              MakeMessage({0, 8}, LittleEndian(number) + LittleEndian(0u)));
  }
  // The sound was frame 1 of the video stream, but sound has its own numbers, which start at 0.
  EXPECT_EQ(ReadSound(), std::pair(2, 0u));
}

TEST_F(ClientEnd, WithoutResendingWaitsALittleForLateBlocks) {
  LogIn(false);
  session_->Deliver(Block(0, 0));
  session_->Deliver(Block(0, 1));
  session_->Deliver(Block(1, 0, 500));
  // Frame 0 lacks its last block. One newer frame isn't enough to give it up, since the block may
  // only be late; the second newer frame decides.
  EXPECT_EQ(ReadVideo().first, AV_ER_FRAME_NOT_READY);
  session_->Deliver(Block(2, 0, 500));
  EXPECT_EQ(ReadVideo(), std::pair(int(AV_ER_FRAME_INCOMPLETE), 0u));
  EXPECT_EQ(ReadVideo(), std::pair(500, 1u));
  EXPECT_EQ(ReadVideo(), std::pair(500, 2u));
  for (uint16_t position = 0; position < 5; ++position) session_->Deliver(Block(4, position, 5000));
  // Nothing of frame 3 has arrived, so it is reported as lost and not as incomplete. One newer
  // frame is enough here, but it consists of five blocks.
  EXPECT_EQ(ReadVideo(), std::pair(int(AV_ER_LOSED_THIS_FRAME), 3u));
  EXPECT_EQ(ReadVideo(), std::pair(5000, 4u));
  // Frame 5 has only one of its five blocks. Clearing must remove this part as well as the
  // complete frames, or the count of unread bytes would never get back to 0.
  for (uint32_t number : {5, 6, 7, 8})
    session_->Deliver(Block(number, 0, number == 5 ? 5000 : 500));
  client_.ClearLocalVideoBuffer();
  EXPECT_EQ(client_.unreadVideoBytes(), 0u);
}

// During the pause, the device has sent more frames than the client keeps.
TEST_F(ClientEnd, WithoutResendingContinuesAfterALongPauseInReading) {
  LogIn(false);
  session_->Deliver(Block(0, 0, 500));
  session_->Deliver(Block(1, 0));
  session_->Deliver(Block(5000, 0, 500));
  EXPECT_EQ(ReadVideo(), std::pair(500, 0u));
  EXPECT_EQ(ReadVideo().first, AV_ER_FRAME_NOT_READY);
  // Frame 5000 was too far ahead to be kept. Since reading has caught up, the next frame restarts
  // the numbering at 5001, and the frames in between aren't reported one by one.
  session_->Deliver(Block(5001, 0, 500));
  EXPECT_EQ(ReadVideo(), std::pair(500, 5001u));
}

// The client's buffer has space for two blocks.
TEST_F(ClientEnd, WithoutResendingContinuesAfterAFrameThatIsLargerThanTheBuffer) {
  // The limit is shared by all channels in the process, so the old value is kept and restored at
  // the end. Otherwise the tests after this one would run with 2048 bytes.
  const size_t usualLimit = AvChannel::maxUnreadBytes.exchange(2048);
  LogIn(false);
  // The frame is larger than the whole limit, but is accepted as long as nothing else is in the
  // buffer. Otherwise such a frame could never arrive.
  for (uint16_t position = 0; position < 5; ++position) session_->Deliver(Block(0, position, 5000));
  EXPECT_EQ(ReadVideo(), std::pair(5000, 0u));

  // One block of the next large frame gets lost, and the frames after it find no space.
  for (const uint16_t position : {0, 1, 3, 4}) session_->Deliver(Block(1, position, 5000));
  session_->Deliver(Block(2, 0, 500));
  EXPECT_EQ(ReadVideo().first, AV_ER_FRAME_NOT_READY);
  // Frames 2 and 3 find no space, but they still count as newer frames. Frame 1 is then given up,
  // which makes room for frames 4 to 7.
  session_->Deliver(Block(3, 0, 500));
  EXPECT_EQ(ReadVideo(), std::pair(int(AV_ER_FRAME_INCOMPLETE), 1u));
  for (const uint32_t number : {4, 5, 6, 7}) session_->Deliver(Block(number, 0, 500));
  EXPECT_EQ(ReadVideo(), std::pair(int(AV_ER_LOSED_THIS_FRAME), 2u));
  EXPECT_EQ(ReadVideo(), std::pair(int(AV_ER_LOSED_THIS_FRAME), 3u));
  EXPECT_EQ(ReadVideo(), std::pair(500, 4u));
  AvChannel::maxUnreadBytes = usualLimit;
}

TEST_F(ClientEnd, IgnoresFramesAboveTheMaximumSize) {
  LogIn(false);
  session_->Deliver(
      MakeMessage({.group = 1, .type = 3, .frameSize = 0xFFFF0000}, std::string(1024, 'b')));
  for (uint16_t position = 0; position < 5; ++position) session_->Deliver(Block(2, position, 5000));
  // The result is "lost" and not "incomplete", so the block with the huge size wasn't stored at
  // all.
  EXPECT_EQ(ReadVideo(), std::pair(int(AV_ER_LOSED_THIS_FRAME), 0u));
}

TEST_F(ClientEnd, ContinuesAfterTheDeviceHasResetTheVideo) {
  LogIn(true);
  // Each frame fits into one block. Frames 1 and 2 are still unread when the reset arrives.
  for (uint32_t number : {0, 1, 2}) session_->Deliver(Block(number, 0, 100));
  EXPECT_EQ(ReadVideo(), std::pair(100, 0u));
  const auto answer = session_->Deliver(
      MakeMessage({0, 18}, LittleEndian(0u) + LittleEndian(5u) + LittleEndian(0u)));
  // The answer names the new epoch 5 and the next expected number. This is 1, because the unread
  // frames 1 and 2 are dropped and their numbers are used again.
  EXPECT_THAT(answer, ElementsAre(MakeMessage({0, 19}, LittleEndian(0u) + LittleEndian(5u) +
                                                           LittleEndian(0u) + LittleEndian(1u) +
                                                           LittleEndian(0u))));
  session_->Deliver(Block(1, 0, 100));  // belongs to the old epoch
  EXPECT_EQ(ReadVideo().first, AV_ER_FRAME_NOT_READY);
  // Has the same number as the old frame but epoch 5 in its tag. The different size shows which of
  // the two was read.
  session_->Deliver(Block(1, 0, 200, 5));
  EXPECT_EQ(ReadVideo(), std::pair(200, 1u));
}

// All sound frames must be acknowledged and readable, although the video before them stays unread.
TEST_F(ClientEnd, SoundInsideVideoArrivesEvenIfNobodyReadsTheVideo) {
  LogIn(true);
  session_->Deliver(Block(0, 0, 100));
  const std::string info = LittleEndian(0x4155444Fu) + LittleEndian(4u) + "info";
  // The count matters. Video frame 0 stays unread while the numbers rise to 3000, and another test
  // shows that the client ignores frame 2002 while it waits for frame 1. Sound that was read must
  // therefore not count towards this distance.
  for (uint32_t i = 0; i < 3000; ++i) {
    const Header header{.group = 1, .type = 3, .number = i + 1, .frameSize = 2, .infoSize = 12};
    ASSERT_EQ(session_->Deliver(MakeMessage(header, "ab" + info)).size(), 1u) << i;
    ASSERT_EQ(ReadSound(), std::pair(2, i));
  }
}

TEST_F(ClientEnd, SoundContinuesAfterItsBufferWasCleared) {
  LogIn(false);
  uint32_t number = 0;
  // The numbers continue over both rounds: 0 to 2 are cleared and 3 is read, then 4 to 6 are
  // cleared and 7 is read. The cleared frames must not be reported as lost.
  for (const uint8_t type : {4, 21}) {  // 4 is unreliable and 21 reliable sound
    for (int i = 0; i < 3; ++i) session_->Deliver(Sound(type, number++));
    client_.ClearLocalSoundBuffer();
    EXPECT_EQ(client_.CountUnreadSoundFrames(), 0);
    session_->Deliver(Sound(type, number));
    EXPECT_EQ(ReadSound(), std::pair(2, number++));
  }
}

TEST_F(ClientEnd, SkipsLostSoundFrames) {
  LogIn(false);
  // Frame 2 is missing and frame 1 comes twice, which leaves three frames to read.
  for (uint32_t number : {0, 1, 3, 1}) session_->Deliver(Sound(4, number));
  EXPECT_EQ(client_.CountUnreadSoundFrames(), 3);
  EXPECT_EQ(ReadSound(), std::pair(2, 0u));
  // Unlike a video frame, a sound frame is gone after a read with too small a buffer: the next
  // read already asks for frame 2.
  EXPECT_EQ(ReadSound(1), std::pair(int(AV_ER_BUFFER_TOO_SMALL), 1u));
  EXPECT_EQ(ReadSound(), std::pair(int(AV_ER_FRAME_NOT_READY), 2u));
  EXPECT_THAT(session_->Deliver(Sound(4, 4)), IsEmpty());
  // Every fifth new frame makes the client look for missing frames.
  const auto request = session_->Deliver(Sound(4, 5));
  EXPECT_THAT(request, ElementsAre(MakeMessage({0, 5}, LittleEndian(2u))));
  // With this threshold, the client no longer waits for a missing frame and reports it at once.
  client_.SetSoundLossThreshold(0);
  EXPECT_EQ(ReadSound(), std::pair(int(AV_ER_LOSED_THIS_FRAME), 2u));
  EXPECT_EQ(ReadSound(), std::pair(2, 3u));
}

TEST_F(ClientEnd, AcknowledgesReliableSoundAndRequestsMissingFrames) {
  LogIn(false);
  const auto acknowledgements = session_->Deliver(Sound(21, 1));
  ASSERT_EQ(acknowledgements.size(), 1u);
  EXPECT_EQ(WithoutClock(acknowledgements[0], 28),
            MakeMessage({0, 23}, LittleEndian(1u) + LittleEndian(0u)));
  // Returns 0 and not an error, since reliable sound must keep its order: frame 1 is held back
  // until frame 0 is there.
  EXPECT_EQ(ReadSound(), std::pair(0, 0u));  // frame 0 is missing but will be resent
  session_->Deliver(MakeMessage({1, 24}, LittleEndian(1u)));
  // The client limits how often it asks for a frame. After this time, the next read sends a
  // request again, and TakeSent makes sure that it is the only message.
  std::this_thread::sleep_for(milliseconds(60));
  session_->TakeSent();
  EXPECT_EQ(ReadSound(), std::pair(0, 0u));
  EXPECT_THAT(session_->TakeSent(), ElementsAre(MakeMessage({0, 22}, LittleEndian(0u))));
  // Type 22 means a request in group 0, but a resent sound frame in group 1.
  session_->Deliver(Sound(22, 0));
  EXPECT_EQ(ReadSound(), std::pair(2, 0u));
  EXPECT_EQ(ReadSound(), std::pair(2, 1u));
}

// A CanalClient with its running thread, connected to a session without a network.
class CanalClientEnd : public testing::Test {
 protected:
  // The log-in request is sent before the thread starts. Each test then decides with AnswerLogin
  // when and how the device answers.
  CanalClientEnd() {
    EXPECT_EQ(client_->BeginLogIn("admin", "secret", true), 0);
    EXPECT_TRUE(CanalThread::StartThread(canal_));
  }
  // The thread calls the status callback, which writes to this fixture, so it has to stop before
  // the members are destroyed.
  ~CanalClientEnd() override { canal_->Stop(); }

  void AnswerLogin(uint32_t result) {
    session_->Deliver(MakeMessage({.group = 0, .type = 20},
                                  LittleEndian(result) + LittleEndian(0u) + LittleEndian(1u)));
  }
  // Only the latest code is kept, and reading it sets it back to 0. A second wait for the same
  // code therefore needs a new report. Codes that don't match are dropped.
  void WaitForStatus(int status) {
    while (status_.exchange(0) != status) ASSERT_LT(Clock::now(), end_);
  }

  // One deadline for all waits of a test, counted from its construction.
  const Clock::time_point end_ = Clock::now() + std::chrono::seconds(60);
  std::atomic<int> status_ = 0;
  const std::shared_ptr<SimulatedSession> session_ = std::make_shared<SimulatedSession>();
  const std::shared_ptr<AvClient> client_ = std::make_shared<AvClient>(session_, 0);
  const std::shared_ptr<CanalClient> canal_ = std::make_shared<CanalClient>(
      client_, CanalThread::Callbacks{[this](int code, int) { status_ = code; }, [](int) {}},
      std::chrono::seconds(60));
};

// Until the device receives the request, it continues to send frames that the client must ignore.
// So the client has to repeat the request even after it has reported the timeout.
TEST_F(CanalClientEnd, RepeatsALateRequestToClearTheVideoBuffers) {
  AnswerLogin(0);
  // The second round shows that a new request is accepted once the first one was reported as late.
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(canal_->ClearVideoBuffers(milliseconds(1)), 0);
    WaitForStatus(DIDIZ2_CLIENT_CLEAN_LATE);
  }
  session_->TakeSent();
  // Waits for another request of type 16 after the report. Offset 1 holds the type, and the test
  // for an empty list must come first because sent[0] needs an element.
  for (auto sent = session_->TakeSent(); sent.empty() || sent[0][1] != 16;
       sent = session_->TakeSent()) {
    ASSERT_LT(Clock::now(), end_);
  }
  // A late request doesn't block the local clearing, but the new one below, which still has a
  // minute, does.
  EXPECT_EQ(canal_->ClearLocalVideoBuffer(), 0);
  EXPECT_EQ(canal_->ClearVideoBuffers(std::chrono::seconds(60)), 0);
  EXPECT_EQ(canal_->ClearLocalVideoBuffer(), AV_ER_CLEAN_PENDING);
}

TEST_F(CanalClientEnd, SendsNoMessagesAfterARefusedLogin) {
  // The message is accepted before the log-in is answered, and has to wait in the queue. After the
  // refusal it must never be sent.
  EXPECT_EQ(canal_->QueueIOCtrl(0x1000, {}), 0);
  AnswerLogin(3);
  WaitForStatus(DIDIZ2_CLIENT_REFUSED);
  session_->TakeSent();
  std::this_thread::sleep_for(milliseconds(100));
  EXPECT_THAT(session_->TakeSent(), IsEmpty());
}

TEST_F(CanalClientEnd, SoundDoesNotWaitForASlowVideoHandler) {
  constexpr uint32_t kSounds = 100;
  constexpr uint32_t kFrames = 10;
  std::atomic<uint32_t> frames = 0;
  std::atomic<uint32_t> sounds = 0;
  std::atomic<uint32_t> framesBeforeLastSound = 0;
  // All sound and video arrives before the log-in is answered. So both handlers start with a full
  // backlog, and neither has to wait for the network.
  for (uint32_t i = 0; i < kSounds; ++i) {
    session_->Deliver(
        MakeMessage({.group = 1, .type = 4, .number = i, .frameSize = 1, .infoSize = 0}, "s"));
  }
  for (uint32_t i = 0; i < kFrames; ++i) {
    session_->Deliver(
        MakeMessage({.group = 1, .type = 3, .number = i, .frameSize = 1, .infoSize = 0}, "x"));
  }
  canal_->SetVideoHandler([&](const CanalClient::Frame&) {
    ++frames;
    // Ten frames take half a second in this handler. If sound had to wait its turn behind video,
    // most frames would be done before the last sound.
    std::this_thread::sleep_for(milliseconds(50));
  });
  canal_->SetSoundHandler([&](const CanalClient::Frame&) {
    // Notes how far the video was when the last sound was handled. The check below allows fewer
    // than 5 of the 10 frames.
    if (++sounds == kSounds) framesBeforeLastSound = frames.load();
  });
  AnswerLogin(0);
  while (sounds < kSounds || frames < kFrames) ASSERT_LT(Clock::now(), end_);
  EXPECT_LT(framesBeforeLastSound, kFrames / 2);
}

TEST_F(CanalClientEnd, SynchronizedVideoDoesNotWaitForMissingSound) {
  constexpr int kFrames = 4;
  std::atomic<int> frames = 0;
  canal_->SetAudioVideoSync(true);
  canal_->SetVideoHandler([&](const CanalClient::Frame&) { ++frames; });
  canal_->SetSoundHandler([](const CanalClient::Frame&) {});
  AnswerLogin(0);
  const auto start = Clock::now();
  // The last four bytes of the info hold the frame's time, here 0, 100, 200 and 300 ms. No sound
  // ever arrives, so the video must go on without it.
  for (uint32_t i = 0; i < kFrames; ++i) {
    session_->Deliver(
        MakeMessage({.group = 1, .type = 3, .number = i, .frameSize = 1, .infoSize = 16},
                    "x" + std::string(12, '\0') + LittleEndian(i * 100)));
  }
  while (frames < kFrames) ASSERT_LT(Clock::now(), end_);
  EXPECT_LT(Clock::now() - start, std::chrono::seconds(5));
}

// Cameras set their clock after a start, when they get the time from the network.
TEST_F(CanalClientEnd, SynchronizedVideoContinuesAfterTheCameraHasSetItsClock) {
  constexpr uint32_t kHour = 3600 * 1000;
  // The clock jumps by an hour between the first two frames. Video that waited for the difference
  // of the times would miss the deadline of 60 seconds.
  constexpr uint32_t kTimes[] = {0, kHour, kHour + 40};
  std::atomic<size_t> frames = 0;
  canal_->SetAudioVideoSync(true);
  canal_->SetVideoHandler([&](const CanalClient::Frame&) { ++frames; });
  canal_->SetSoundHandler([](const CanalClient::Frame&) {});
  AnswerLogin(0);
  for (uint32_t i = 0; i < std::size(kTimes); ++i) {
    session_->Deliver(
        MakeMessage({.group = 1, .type = 3, .number = i, .frameSize = 1, .infoSize = 16},
                    "x" + std::string(12, '\0') + LittleEndian(kTimes[i])));
  }
  while (frames < std::size(kTimes)) ASSERT_LT(Clock::now(), end_);
}

// Returns a message of a random type. Its fields are random, but mostly close to valid values.
std::string MakeDamagedMessage(std::mt19937& random) {
  constexpr uint8_t kTypes[] = {0,  1,  3,  4,  5,  6,  7,  8,  9,  10,  11, 16,
                                17, 18, 19, 20, 21, 22, 23, 24, 25, 112, 113};
  // Seven of eight numbers are below the limit, so that messages get past the first checks. The
  // others use all 32 bits and are cut to the size of their field.
  const auto makeNumber = [&](uint32_t limit) {
    return random() % 8 ? random() % limit : random();
  };
  // A quarter of the payloads has fewer than 8 bytes, too few for most of the structures that the
  // tests above build.
  std::string payload(random() % 4 ? random() % 1400 : random() % 8, '\0');
  for (char& byte : payload) byte = char(random() % 3 ? random() % 4 : random());
  const uint8_t group = random() % 2;
  const uint8_t type = kTypes[random() % std::size(kTypes)];
  // Values in braces are computed from left to right, so a seed gives the same messages in every
  // run. Another order of the random calls would give different ones.
  return MakeMessage({.group = group,
                      .type = type,
                      .number = uint32_t(makeNumber(20)),
                      .frameSize = uint32_t(makeNumber(5000)),
                      .position = uint16_t(makeNumber(6)),
                      .infoSize = uint16_t(makeNumber(40)),
                      .length = random() % 4 ? int(payload.size()) : int(makeNumber(1100)),
                      .time = uint16_t(random()),
                      .tag = uint32_t(makeNumber(3)),
                      .version = uint16_t(makeNumber(9))},
                     payload);
}

TEST_F(ClientEnd, SurvivesDamagedMessages) {
  LogIn(true);
  // A fixed seed, so that a failure can be repeated.
  std::mt19937 random(1);
  for (int i = 0; i < 200000; ++i) {
    session_->Deliver(MakeDamagedMessage(random));
    // Reads only after every tenth message, so that frames can pile up and the limit of the buffer
    // is tested too.
    if (i % 10 != 0) continue;
    ReadVideo();
    ReadSound();
    client_.RepeatUnansweredRequests();
  }
  // Damaged sizes must not make the buffer grow without bounds. The check leaves some space above
  // the limit, since a single large frame may exceed it.
  EXPECT_LT(client_.unreadVideoBytes(), 4 * AvChannel::maxUnreadBytes);
  EXPECT_EQ(client_.status(), 0);
}

TEST_F(DeviceEnd, SurvivesDamagedMessages) {
  LogIn();
  std::mt19937 random(2);
  for (int i = 0; i < 200000; ++i) {
    session_->Deliver(MakeDamagedMessage(random));
    if (i % 10 == 0) server_.SendVideo(base::AsBytes("a frame"), {});
    // Random messages can affect the log-in, so it is repeated after every 1000. Each request has
    // a new serial, because the server treats an equal one as a repetition and doesn't check it
    // again.
    if (i % 1000 == 0) session_->Deliver(MakeLogin(257, i + 10, "secret"));
  }
  // The serial is larger than any from the loop, so this is a new request, which the server must
  // still be able to accept.
  session_->Deliver(MakeLogin(257, 0x12345678, "secret"));
  EXPECT_TRUE(server_.hasLoggedInClient());
}

}  // namespace
}  // namespace uidl
