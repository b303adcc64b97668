// Endpoints against each other on this machine.
#include <gmock/gmock.h>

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
                         [](const auto& info) {
                           return info.param == Version::kOne ? "One" : "Two";
                         });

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

TEST_P(EndpointTest, SilenceEndsAStreamAndWhoWaitsForRoom) {
  EndpointOptions options = Client();
  options.limits = {.silence = seconds(1), .unacknowledged = 100};
  Ear clientEar, serverEar;
  Endpoint server(base::UdpSocket(), Server(), serverEar);
  BadPath path(server.port());
  Endpoint client(base::UdpSocket(), options, clientEar);
  const StreamPtr stream = client.Connect(path.address());
  ASSERT_TRUE(stream);
  path.Cut();
  EXPECT_TRUE(client.Send(stream, base::AsBytes(std::string(1000, 'x'))));
  EXPECT_FALSE(client.Send(stream, base::AsBytes("more")));
  clientEar.WaitForBroken();
}

TEST_P(EndpointTest, ClosingEndsWhateverWaits) {
  EndpointOptions options = Client();
  options.limits.unacknowledged = 100;
  Ear clientEar, serverEar;
  Endpoint server(base::UdpSocket(), Server(), serverEar);
  BadPath path(server.port());
  Endpoint client(base::UdpSocket(), options, clientEar);
  const StreamPtr stream = client.Connect(path.address());
  ASSERT_TRUE(stream);
  path.Cut();
  EXPECT_TRUE(client.Send(stream, base::AsBytes(std::string(1000, 'x'))));
  std::thread sender([&] { EXPECT_FALSE(client.Send(stream, base::AsBytes("more"))); });
  std::thread dialler([&] { EXPECT_FALSE(client.Connect(path.address())); });
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  client.Close();
  sender.join();
  dialler.join();
  EXPECT_EQ(clientEar.broken(), 0);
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

// The answering end has to tell repeated hellos from new ones.
TEST_P(EndpointTest, MakesOneStreamOfEachHelloHoweverOftenItComes) {
  Ear ear;
  Endpoint server(base::UdpSocket(), Server(), ear);
  base::UdpSocket peer;
  const auto ask = [&](uint16_t step, uint16_t stream, const Hello& hello) {
    const std::string payload = WriteHello(hello, step, false);
    peer.Send(
        WritePacket({.type = Packet::kConnect, .stream = stream, .index = step, .payload = payload},
                    GetParam()),
        Local(server.port()));
    const auto answer = peer.Receive(base::Clock::now() + seconds(30));
    const auto packet = ReadPacket(answer.value().data, GetParam());
    EXPECT_EQ(packet.value().stream, hello.stream);
    EXPECT_EQ(packet->index, step + 1);
    return ReadHello(*packet).value();
  };
  const uint16_t first = ask(1, 0, {.stream = 5, .key = 1}).stream;
  EXPECT_EQ(ask(1, 0, {.stream = 5, .key = 1}).stream, first);
  EXPECT_NE(ask(1, 0, {.stream = 5, .key = 2}).stream, first);
  EXPECT_NE(ask(1, 0, {.stream = 6, .key = 1}).stream, first);
  EXPECT_EQ(ask(3, first, {.stream = 5, .diallingClock = 77}).diallingClock, 77u);
  EXPECT_EQ(ask(3, first, {.stream = 5, .diallingClock = 78}).diallingClock, 78u);
  EXPECT_EQ(ear.WaitForAccepted(1).size(), 1u);
}

}  // namespace
}  // namespace rux
