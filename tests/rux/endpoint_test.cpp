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
    const size_t size = i % 50 == 49 ? 300'000 : 1 + i * 37 % 5000;
    std::string message(size, '\0');
    for (size_t at = 0; at < size; ++at) message[at] = static_cast<char>(at * 31 + i);
    messages.push_back(std::move(message));
  }
  return messages;
}

class EndpointTest : public testing::TestWithParam<Version> {};

INSTANTIATE_TEST_SUITE_P(Versions, EndpointTest, testing::Values(Version::kOne, Version::kTwo),
                         VersionName);

TEST_P(EndpointTest, MessagesArriveWholeAndInOrderOverABadPath) {
  End server(GetParam()), client(GetParam());
  const BadPath path(ntohs(server.address().sin_port));
  IRuxTcp* const stream = client.Connect(path.address());
  ASSERT_TRUE(stream->IsConnected());
  IRuxTcp* const accepted = server.WaitForStream();

  const std::vector<std::string> messages = MakeMessages();
  std::thread answers([&] {
    for (const std::string& message : messages) EXPECT_TRUE(SendAll(accepted, message));
  });
  for (const std::string& message : messages) EXPECT_TRUE(SendAll(stream, message));
  answers.join();
  EXPECT_THAT(server.WaitForData(messages.size()), ElementsAreArray(messages));
  EXPECT_THAT(client.WaitForData(messages.size()), ElementsAreArray(messages));
}

TEST_P(EndpointTest, TellsTheOtherEndThatItCloses) {
  End server(GetParam()), client(GetParam());
  IRuxTcp* const stream = client.Connect(server.address());
  ASSERT_TRUE(stream->IsConnected());
  server.WaitForStream();
  server->Dettach();
  client.WaitForBroken();
  EXPECT_FALSE(Send(stream, "late"));
  EXPECT_EQ(client.broken(), 1);
  EXPECT_EQ(server.broken(), 0);
}

// A stream whose path breaks with a message on it, so that there is no room for another one.
TEST_P(EndpointTest, SilenceEndsAStreamAndWhoWaitsForRoom) {
  End server(GetParam()), client(GetParam());
  BadPath path(ntohs(server.address().sin_port));
  IRuxTcp* const stream = client.Connect(path.address());
  ASSERT_TRUE(stream->IsConnected());
  stream->SetFloatDataSize(100);
  stream->SetTimeOut(0, 0, 2);
  path.Cut();
  EXPECT_TRUE(Send(stream, std::string(1000, 'x')));
  EXPECT_FALSE(Send(stream, "more"));
  EXPECT_TRUE(SendMessage(stream, "for which there is always room"));
  EXPECT_FALSE(SendAll(stream, "more"));
  client.WaitForBroken();
}

TEST_P(EndpointTest, ClosingEndsWhateverWaits) {
  End client(GetParam());
  const Station silence([](auto&, const auto&) {});
  std::thread dialler([&] { client.Connect(silence.address()); });
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  client->Dettach();
  dialler.join();
  EXPECT_EQ(client.failed(), 0u);
}

TEST_P(EndpointTest, DialsUntilItsLimit) {
  std::atomic<int> hellos = 0;
  const Station silence([&](auto&, const auto&) { ++hellos; });
  End client(GetParam());
  client->SetConnectTimeOut(1);
  const auto start = base::Clock::now();
  EXPECT_FALSE(client.Connect(silence.address())->IsConnected());
  EXPECT_GE(base::Clock::now() - start, seconds(1));
  EXPECT_GE(hellos, 2);
  EXPECT_TRUE(client.WaitUntil([&] { return true; }));
}

// An end of a stream that says whatever a test wants.
class RawPeer {
 public:
  RawPeer(Version version, const sockaddr_in& to) : version_(version), to_(to) {}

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
  End server(GetParam());
  RawPeer peer(GetParam(), server.address());
  const uint16_t first = peer.Ask(1, 0, {.stream = 5, .key = 1}).stream;
  EXPECT_EQ(peer.Ask(1, 0, {.stream = 5, .key = 1}).stream, first);
  EXPECT_NE(peer.Ask(1, 0, {.stream = 5, .key = 2}).stream, first);
  EXPECT_NE(peer.Ask(1, 0, {.stream = 6, .key = 1}).stream, first);
  EXPECT_EQ(peer.Ask(3, first, {.stream = 5, .diallingClock = 77}).diallingClock, 77u);
  EXPECT_EQ(peer.Ask(3, first, {.stream = 5, .diallingClock = 78}).diallingClock, 78u);
  server.WaitForStream();
  EXPECT_EQ(server.connected(), 1u);
}

TEST_P(EndpointTest, LyingPacketsDoNoHarm) {
  End server(GetParam());
  RawPeer liar(GetParam(), server.address());
  const uint16_t stream = liar.Ask(1, 0, {.stream = 5}).stream;
  liar.Ask(3, stream, {.stream = 5});
  EXPECT_TRUE(Send(server.WaitForStream(), std::string(20'000, 'x')));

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
  EXPECT_EQ(server.broken(), 0);
  // No message is that long. The first copies may find no room in the socket.
  const Packet tooLong{
      .type = Packet::kData, .stream = stream, .sequence = 51, .payload = "\xFF\xFF\xFF\xFF"};
  for (int i = 0; i < 1000 && server.broken() == 0; ++i) {
    liar.Send(tooLong);
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  server.WaitForBroken();

  End client(GetParam());
  EXPECT_TRUE(client.Connect(server.address())->IsConnected());
}

}  // namespace
}  // namespace rux
