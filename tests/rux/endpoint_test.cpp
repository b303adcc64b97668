// Endpoints against each other on this machine.
#include <gmock/gmock.h>

#include <random>
#include <thread>

#include "test_rux/ends.h"

namespace rux {
namespace {

using std::chrono::seconds;
using testing::ElementsAreArray;

std::vector<std::string> MakeMessages() {
  std::vector<std::string> messages;
  for (size_t i = 0; i < 200; ++i) {
    const size_t size = i % 50 == 49 ? 300'000 : i * 37 % 5000;
    std::string message(size, '\0');
    for (size_t at = 0; at < size; ++at) message[at] = static_cast<char>(at * 31 + i);
    messages.push_back(std::move(message));
  }
  return messages;
}

class EndpointTest : public testing::TestWithParam<Version> {
 protected:
  EndpointOptions Client() const { return {.version = GetParam()}; }
  EndpointOptions Server() const { return {.version = GetParam(), .accepts = true}; }
};

INSTANTIATE_TEST_SUITE_P(Versions, EndpointTest, testing::Values(Version::kOne, Version::kTwo),
                         VersionName);

TEST_P(EndpointTest, MessagesArriveWholeAndInOrderOverABadPath) {
  Ear clientEar, serverEar;
  Endpoint server(base::UdpSocket(), Server(), serverEar);
  const BadPath path(server.port());
  Endpoint client(base::UdpSocket(), Client(), clientEar);
  const StreamPtr stream = client.Connect(path.address());
  ASSERT_TRUE(stream);
  const StreamPtr accepted = serverEar.WaitForAccepted(1)[0];

  const std::vector<std::string> messages = MakeMessages();
  std::thread answers([&] {
    for (const std::string& message : messages) {
      EXPECT_TRUE(server.Send(accepted, base::AsBytes(message)));
    }
  });
  for (const std::string& message : messages) {
    EXPECT_TRUE(client.Send(stream, base::AsBytes(message)));
  }
  answers.join();
  EXPECT_THAT(serverEar.WaitForMessages(messages.size()), ElementsAreArray(messages));
  EXPECT_THAT(clientEar.WaitForMessages(messages.size()), ElementsAreArray(messages));
}

TEST_P(EndpointTest, TellsTheOtherEndThatItCloses) {
  Ear clientEar, serverEar;
  Endpoint server(base::UdpSocket(), Server(), serverEar);
  Endpoint client(base::UdpSocket(), Client(), clientEar);
  const StreamPtr stream = client.Connect(Local(server.port()));
  ASSERT_TRUE(stream);
  serverEar.WaitForAccepted(1);
  server.Close();
  clientEar.WaitForBroken();
  EXPECT_FALSE(client.Send(stream, base::AsBytes("late")));
  client.Close();
  EXPECT_EQ(clientEar.broken(), 1);
  EXPECT_EQ(serverEar.broken(), 0);
}

// A stream whose path breaks with a message on it, so that there is no room for another one.
class StuckStreamTest : public EndpointTest {
 protected:
  EndpointOptions Impatient() const {
    return {.version = GetParam(), .limits = {.silence = seconds(2), .unacknowledged = 100}};
  }

  void SetUp() override {
    ASSERT_TRUE(stream_);
    path_.Cut();
    EXPECT_TRUE(client_.Send(stream_, base::AsBytes(std::string(1000, 'x'))));
  }

  Ear clientEar_, serverEar_;
  Endpoint server_{base::UdpSocket(), Server(), serverEar_};
  BadPath path_{server_.port()};
  Endpoint client_{base::UdpSocket(), Impatient(), clientEar_};
  const StreamPtr stream_ = client_.Connect(path_.address());
};

INSTANTIATE_TEST_SUITE_P(Versions, StuckStreamTest, testing::Values(Version::kOne, Version::kTwo),
                         VersionName);

TEST_P(StuckStreamTest, SilenceEndsItAndWhoWaitsForRoom) {
  EXPECT_FALSE(client_.Send(stream_, base::AsBytes("more")));
  clientEar_.WaitForBroken();
}

TEST_P(StuckStreamTest, ClosingEndsWhateverWaits) {
  std::thread sender([&] { EXPECT_FALSE(client_.Send(stream_, base::AsBytes("more"))); });
  std::thread dialler([&] { EXPECT_FALSE(client_.Connect(path_.address())); });
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  client_.Close();
  sender.join();
  dialler.join();
  EXPECT_EQ(clientEar_.broken(), 0);
}

TEST_P(EndpointTest, DialsUntilItsLimit) {
  EndpointOptions options = Client();
  options.limits.connect = seconds(1);
  std::atomic<int> hellos = 0;
  const Station silence([&](auto&, const auto&) { ++hellos; });
  Ear ear;
  Endpoint client(base::UdpSocket(), options, ear);
  const auto start = base::Clock::now();
  EXPECT_FALSE(client.Connect(silence.address()));
  EXPECT_GE(base::Clock::now() - start, seconds(1));
  EXPECT_GE(hellos, 2);
}

// An end of a stream that says whatever a test wants.
class RawPeer {
 public:
  RawPeer(Version version, uint16_t port) : version_(version), to_(Local(port)) {}

  void Send(const Packet& packet) { socket_.Send(WritePacket(packet, version_), to_); }
  // The answer to one step of connecting.
  Hello Ask(uint16_t step, uint16_t stream, const Hello& hello) {
    const std::string payload = WriteHello(hello, step, false);
    Send({.type = Packet::kConnect, .stream = stream, .index = step, .payload = payload});
    const auto datagram = socket_.Receive(base::Clock::now() + seconds(30));
    const auto answer = ReadPacket(datagram.value().data, version_);
    EXPECT_EQ(answer.value().stream, hello.stream);
    EXPECT_EQ(answer->index, step + 1);
    return ReadHello(*answer).value();
  }

 private:
  const Version version_;
  const sockaddr_in to_;
  base::UdpSocket socket_;
};

// The answering end has to tell repeated hellos from new ones.
TEST_P(EndpointTest, MakesOneStreamOfEachHelloHoweverOftenItComes) {
  Ear ear;
  Endpoint server(base::UdpSocket(), Server(), ear);
  RawPeer peer(GetParam(), server.port());
  const uint16_t first = peer.Ask(1, 0, {.stream = 5, .key = 1}).stream;
  EXPECT_EQ(peer.Ask(1, 0, {.stream = 5, .key = 1}).stream, first);
  EXPECT_NE(peer.Ask(1, 0, {.stream = 5, .key = 2}).stream, first);
  EXPECT_NE(peer.Ask(1, 0, {.stream = 6, .key = 1}).stream, first);
  EXPECT_EQ(peer.Ask(3, first, {.stream = 5, .diallingClock = 77}).diallingClock, 77u);
  EXPECT_EQ(peer.Ask(3, first, {.stream = 5, .diallingClock = 78}).diallingClock, 78u);
  EXPECT_EQ(ear.WaitForAccepted(1).size(), 1u);
}

TEST_P(EndpointTest, LyingPacketsDoNoHarm) {
  Ear ear;
  Endpoint server(base::UdpSocket(), Server(), ear);
  RawPeer liar(GetParam(), server.port());
  const uint16_t stream = liar.Ask(1, 0, {.stream = 5}).stream;
  liar.Ask(3, stream, {.stream = 5});
  const std::vector<StreamPtr> accepted = ear.WaitForAccepted(1);
  EXPECT_TRUE(server.Send(accepted[0], base::AsBytes(std::string(20'000, 'x'))));

  std::minstd_rand random(1);
  for (int i = 0; i < 20'000; ++i) {
    std::string payload(random() % 60, '\0');
    for (char& byte : payload) byte = static_cast<char>(random() >> 8);
    constexpr Packet::Type kTypes[] = {Packet::kTick, Packet::kAck, Packet::kNotify, Packet::kData};
    liar.Send({.type = kTypes[random() % 4],
               .stream = stream,
               .sequence = static_cast<uint16_t>(random() % 50),
               .index = static_cast<uint16_t>(1 + random() % 10'000),
               .channel = static_cast<uint8_t>(random() % 2),
               .isShort = random() % 2 == 0,
               .payload = payload});
  }
  EXPECT_EQ(ear.broken(), 0);
  // No message is that long. The first copies may find no room in the socket.
  const Packet tooLong{
      .type = Packet::kData, .stream = stream, .sequence = 51, .payload = "\xFF\xFF\xFF\xFF"};
  for (int i = 0; i < 1000 && ear.broken() == 0; ++i) {
    liar.Send(tooLong);
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  ear.WaitForBroken();

  Ear clientEar;
  Endpoint client(base::UdpSocket(), Client(), clientEar);
  EXPECT_TRUE(client.Connect(Local(server.port())));
}

}  // namespace
}  // namespace rux
