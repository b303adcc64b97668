/*
 * Exercises TCP and UDP sockets over the loopback interface. The SendAll tests connect to a
 * Listener and send far more than the peer has read, with a peer that reads quickly, slowly or not
 * at all, so that partial sends and the time limit both matter. The other tests cover refused
 * connections, name lookup, a closed standard output and the deadline of a UDP receive.
 */
#include "base/socket.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <string>
#include <thread>

#include "base/clock.h"
#include "base/udp.h"

namespace base {
namespace {

using namespace std::chrono_literals;

struct Listener {
  Socket socket{::socket(AF_INET, SOCK_STREAM, 0)};
  sockaddr_in address{};

  // Port 0 in the zeroed address lets bind pick a free port. getsockname then writes that port
  // back into address, which the tests pass to ConnectTcp.
  Listener() {
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    bind(socket.fd(), reinterpret_cast<sockaddr*>(&address), size);
    getsockname(socket.fd(), reinterpret_cast<sockaddr*>(&address), &size);
    listen(socket.fd(), 4);
  }
};

TEST(Socket, SendAllSendsMoreThanTheSocketBufferHolds) {
  Listener listener;
  const Socket client = ConnectTcp(listener.address, 5s);
  ASSERT_TRUE(client);
  const Socket server(accept(listener.socket.fd(), nullptr, nullptr));

  const std::string sent(20'000'000, 'x');
  size_t received = 0;
  std::thread reader([&] {
    std::string buffer(1 << 16, '\0');
    for (ssize_t n; (n = recv(server.fd(), buffer.data(), buffer.size(), 0)) > 0;) received += n;
  });
  // The reader ends when recv returns 0, which needs the shutdown below. Only after the join may
  // this thread read received, a plain variable.
  EXPECT_TRUE(SendAll(client.fd(), sent.data(), sent.size(), 60s));
  shutdown(client.fd(), SHUT_WR);
  reader.join();
  EXPECT_EQ(received, sent.size());
}

TEST(Socket, SendAllTimesOutWhenThePeerReadsNothing) {
  Listener listener;
  // Nobody accepts this connection. The kernel completes the handshake from the listen backlog, so
  // connecting succeeds and then the buffers fill up.
  const Socket client = ConnectTcp(listener.address, 5s);
  const std::string data(50'000'000, 'x');
  EXPECT_FALSE(SendAll(client.fd(), data.data(), data.size(), 50ms));
}

TEST(Socket, SendAllWaitsForASlowReader) {
  Listener listener;
  const Socket client = ConnectTcp(listener.address, 5s);
  const Socket server(accept(listener.socket.fd(), nullptr, nullptr));
  std::thread reader([&] {
    std::string buffer(1 << 16, '\0');
    while (recv(server.fd(), buffer.data(), buffer.size(), 0) > 0) std::this_thread::sleep_for(3ms);
  });
  const std::string data(20'000'000, 'x');
  // At 64 KiB per call, reading everything takes at least 306 calls and therefore over 0.9 s of
  // pauses. That exceeds 500 ms, although each single pause is short.
  EXPECT_TRUE(SendAll(client.fd(), data.data(), data.size(), 500ms));
  shutdown(client.fd(), SHUT_WR);
  reader.join();
}

TEST(Socket, ConnectFailsAtOnceIfThePortIsClosed) {
  Listener listener;
  listener.socket.Close();
  const auto start = Clock::now();
  EXPECT_FALSE(ConnectTcp(listener.address, 10s));
  EXPECT_LT(Clock::now() - start, 5s);
}

TEST(Socket, ResolvesHostNames) {
  const auto address = ResolveIpv4("localhost", 80);
  ASSERT_TRUE(address);
  EXPECT_EQ(FormatIpAddress(*address), "127.0.0.1");
  EXPECT_EQ(ntohs(address->sin_port), 80);
  EXPECT_FALSE(ResolveIpv4("no such host", 80));
}

TEST(Socket, NewSocketDoesNotReplaceAClosedStandardOutput) {
  const int originalOutput = dup(STDOUT_FILENO);
  // A new descriptor gets the lowest free number, so without the next call the UDP socket would
  // become descriptor 1.
  close(STDOUT_FILENO);
  ReplaceClosedStandardStreams();
  const UdpSocket socket;
  const bool isOutputASocket =
      getsockname(STDOUT_FILENO, nullptr, nullptr) == 0 || errno != ENOTSOCK;
  // Standard output is restored before the check, because a failure message is printed there.
  dup2(originalOutput, STDOUT_FILENO);
  close(originalOutput);
  EXPECT_FALSE(isOutputASocket);
}

TEST(UdpSocket, ReceiveStopsAfterTheDeadlineEvenIfDatagramsKeepArriving) {
  UdpSocket listener;
  ASSERT_TRUE(UdpSocket().Send("x", *ParseIpv4("127.0.0.1", listener.port())));
  // The datagram is already waiting, but a deadline in the past wins. The next call shows that the
  // datagram wasn't consumed.
  EXPECT_FALSE(listener.Receive(Clock::now() - 1s));
  EXPECT_TRUE(listener.Receive(Clock::now()));
}

}  // namespace
}  // namespace base
