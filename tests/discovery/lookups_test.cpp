// Tests searches for a device's cloud server when servers are unreachable, slow or send wrong
// answers.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

#include <atomic>
#include <functional>
#include <thread>

#include "base/settings.h"
#include "base/socket.h"
#include "discovery/retrieve_addr_info.h"
#include "own_network.h"
#include "test_devices/udp_peer.h"
#include "test_support/names.h"

namespace {

using namespace std::chrono_literals;
using test_devices::UdpPeer;

// Builds an answer in the XML form of the servers. The tests use command 81001 for the gateway's
// answer with an address and 21003 for a cloud server's answer with a time.
std::string MakeCloudAnswer(int command, const std::string& body) {
  return "<yora ver=\"1.0\"><head><cmd>" + std::to_string(command) + "</cmd><tick>1</tick></head>" +
         body + "</yora>";
}

// Turns a missing address into "none", so that tests can compare successes and failures as text.
std::string FormatAddress(const RetrieveAddrInfo::Address& address) {
  return address ? base::FormatIpAddress(*address) : "none";
}

// A web server for the list of cloud servers. It serves one client after another. The test's
// function "serve" sends the response.
class ListServer {
 public:
  explicit ListServer(std::function<void(int fd)> serve) : serve_(std::move(serve)) {
    // Port 0 lets the system choose a free port, which getsockname then reads back for port().
    sockaddr_in address = *base::ResolveIpv4("127.0.0.1", 0);
    bind(listener_.fd(), reinterpret_cast<sockaddr*>(&address), sizeof address);
    socklen_t size = sizeof address;
    getsockname(listener_.fd(), reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
    listen(listener_.fd(), 5);
    // The thread starts last, when the socket is already listening and the port is known.
    thread_ = std::thread([this] {
      for (;;) {
        const base::Socket client(accept(listener_.fd(), nullptr, nullptr));
        // Once the destructor has shut down the listening socket, accept fails, which ends the
        // thread.
        if (!client) return;
        ++clientCount_;
        char request[200];
        // Waits for a request before it answers. A client that closes the connection without
        // sending anything is counted but not served.
        if (recv(client.fd(), request, sizeof request, 0) > 0) serve_(client.fd());
      }
    });
  }
  ~ListServer() {
    // The shutdown must come before the join, because it wakes the thread from accept. If "serve"
    // is still running, the join waits for it, so that function has to end by itself.
    listener_.Shutdown();
    thread_.join();
  }

  uint16_t port() const { return port_; }
  int clientCount() const { return clientCount_; }

 private:
  const std::function<void(int)> serve_;
  base::Socket listener_{socket(AF_INET, SOCK_STREAM, 0)};
  uint16_t port_ = 0;
  // Atomic because the server's thread counts while the test's thread reads.
  std::atomic<int> clientCount_ = 0;
  std::thread thread_;
};

void Send(int fd, const std::string& text) {
  // With MSG_NOSIGNAL, sending to a client that has gone returns an error. Otherwise SIGPIPE would
  // end the whole test process.
  send(fd, text.data(), text.size(), MSG_NOSIGNAL);
}

class Lookups : public testing::Test {
 protected:
  // The settings are global, so they are reset here. Otherwise the next test would start with the
  // ports of servers that no longer exist.
  ~Lookups() override { base::SetSettings({}); }

  std::string FindCloudServer(const std::string& id) {
    return FormatAddress(addresses_.GetYoraAddr(id, stop_));
  }

  base::Settings settings_;
  // Stays false in these tests, so a search ends only with an answer or at its own time limit.
  std::atomic<bool> stop_ = false;
  RetrieveAddrInfo addresses_;
};

}  // namespace

// A failure must not be remembered, or the second lookup would return "none" although the gateway
// now answers.
TEST_F(Lookups, RepeatsALookupThatFailed) {
  std::atomic<bool> isUnreachable = true;
  const UdpPeer gateway([&](const std::string&) {
    return isUnreachable ? std::string() : MakeCloudAnswer(81001, "<ip>127.0.0.1</ip>");
  });
  settings_.gatewayHost = "127.0.0.1";
  settings_.gatewayPort = gateway.port();
  base::SetSettings(settings_);
  EXPECT_EQ(FindCloudServer("DEV1"), "none");
  isUnreachable = false;
  EXPECT_EQ(FindCloudServer("DEV1"), "127.0.0.1");
}

// At first the old server is returned from the cache, while a new lookup runs in the background.
TEST_F(Lookups, FindsADeviceThatHasMovedToAnotherServer) {
  std::atomic<int> serverNumber = 1;
  const UdpPeer gateway([&](const std::string&) {
    return MakeCloudAnswer(81001, "<ip>127.0.0." + std::to_string(serverNumber) + "</ip>");
  });
  settings_.gatewayHost = "127.0.0.1";
  settings_.gatewayPort = gateway.port();
  base::SetSettings(settings_);
  // Fills the cache with the first server before the device moves.
  EXPECT_EQ(FindCloudServer("DEV1"), "127.0.0.1");
  serverNumber = 2;
  std::string found;
  // Allows the background lookup about five seconds, in 50 steps of 100 ms, and stops as soon as
  // the new address appears.
  for (int i = 0; i < 50 && found != "127.0.0.2"; ++i) {
    found = FindCloudServer("DEV1");
    std::this_thread::sleep_for(100ms);
  }
  EXPECT_EQ(found, "127.0.0.2");
}

// The page has a line that looks like a host name. If it were read as a list, the name would be
// looked up.
TEST_F(Lookups, DoesNotReadAnErrorPageAsServerList) {
  const ListServer listServer([](int fd) {
    Send(fd,
         "HTTP/1.1 404 Not Found\r\nContent-Type: text/html\r\n\r\n<html>\n<head><title>404</title>"
         "</head>\nnot-found.example\n\n<hr>\n</html>\n");
  });
  settings_.serverListHost = "127.0.0.1";
  settings_.serverListPort = listServer.port();
  base::SetSettings(settings_);
  // Discards names that were looked up earlier, so the check below sees only those of this search.
  TakeLookedUpNames();
  EXPECT_EQ(FindCloudServer("DEV1"), "none");
  EXPECT_THAT(TakeLookedUpNames(), testing::IsEmpty());
}

// The server sends the complete list but keeps the connection open. Its status is 400, because the
// first line of the request isn't valid HTTP.
TEST_F(Lookups, DownloadsTheListOnceAndStopsAtItsContentLength) {
  const ListServer listServer([](int fd) {
    Send(fd, "HTTP/1.1 400 Bad Request\r\nContent-Length: 10\r\n\r\n127.0.0.1\n");
    char end;
    recv(fd, &end, 1, 0);
  });
  const UdpPeer cloud([](const std::string&) { return MakeCloudAnswer(21003, "<time>5</time>"); });
  settings_.serverListHost = "127.0.0.1";
  settings_.serverListPort = listServer.port();
  settings_.cloudServerPort = cloud.port();
  base::SetSettings(settings_);
  const auto start = base::Clock::now();
  EXPECT_EQ(FindCloudServer("DEV1"), "127.0.0.1");
  EXPECT_EQ(FindCloudServer("DEV2"), "127.0.0.1");
  EXPECT_LT(base::Clock::now() - start, 3s);
  // The second device must be found with the list that was already downloaded.
  EXPECT_EQ(listServer.clientCount(), 1);
}

TEST_F(Lookups, GivesUpIfTheListArrivesTooSlowly) {
  const ListServer listServer([](int fd) {
    Send(fd, "HTTP/1.1 200 OK\r\n\r\n127.0.0.1\n");
    // One byte per second keeps the connection active for up to 15 seconds. A time limit that
    // starts again with every byte would exceed the 8 seconds below, so the limit must cover the
    // whole download.
    for (int i = 0; i < 15; ++i) {
      std::this_thread::sleep_for(1s);
      // Ends early when the client has closed the connection, so the server's destructor doesn't
      // have to wait for the remaining seconds.
      if (send(fd, "x", 1, MSG_NOSIGNAL) < 0) break;
    }
  });
  const UdpPeer cloud([](const std::string&) { return MakeCloudAnswer(21003, "<time>5</time>"); });
  settings_.serverListHost = "127.0.0.1";
  settings_.serverListPort = listServer.port();
  settings_.cloudServerPort = cloud.port();
  base::SetSettings(settings_);
  const auto start = base::Clock::now();
  FindCloudServer("DEV1");
  EXPECT_LT(base::Clock::now() - start, 8s);
}

// The searches for the two protocols run at the same time.
TEST_F(Lookups, ASearchForAnUnknownIdEndsAfterOneSecond) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  const auto start = base::Clock::now();
  EXPECT_EQ(FormatAddress(addresses_.GetLocalTcpAddr("DEV1", stop_)), "none");
  EXPECT_EQ(FormatAddress(addresses_.GetBubbleAddr("DEV1", stop_, stop_)), "none");
  // Two searches of one second, one after the other, would take two seconds. The limit leaves 300
  // ms for delays.
  EXPECT_LT(base::Clock::now() - start, 1300ms);
}
