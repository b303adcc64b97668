#include "base/nat_type.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <future>
#include <thread>

#include "base/udp.h"
#include "test_devices/wire.h"

namespace {

using namespace std::string_literals;
using test_devices::BigEndian32;

// A router to simulate, and the result that GetNatType must return for it.
struct Router {
  const char* name;
  // The router's public port, as the first and the second address of the STUN server see it.
  uint16_t firstPort;
  uint16_t secondPort;
  // The responses that the router accepts, with one character for each kind: 0 is a response from
  // the address and port that received the request, 2 is one from another port, and 6 is one from
  // another address and port.
  std::string acceptedResponses;
  int expectedType;
  bool serverCanChangeAddress = true;  // whether the server can respond from another address
};

// Returns which kind of response the request asks for: one of the characters in
// Router::acceptedResponses.
char GetRequestedChange(const std::string& request) {
  return request.size() == 28 ? request[27] : '\0';
}

// Simulates one of the two addresses of a STUN server.
class StunServer {
 public:
  using Handler = std::function<std::string(const std::string& request)>;

  StunServer(bool canChangeAddress, Handler handler)
      : canChangeAddress_(canChangeAddress), handler_(std::move(handler)) {}
  ~StunServer() {
    stop_ = true;
    thread_.join();
  }
  uint16_t port() const { return socket_.port(); }

 private:
  void Run() {
    while (!stop_) {
      const auto request = socket_.Receive(base::Clock::now() + std::chrono::hours(1), &stop_);
      if (!request) continue;
      const std::string response = handler_(request->data);
      base::UdpSocket& sender =
          canChangeAddress_ && GetRequestedChange(request->data) != 0 ? otherSocket_ : socket_;
      if (!response.empty()) sender.Send(response, request->from);
    }
  }

  const bool canChangeAddress_;
  const Handler handler_;
  base::UdpSocket socket_, otherSocket_;
  std::atomic<bool> stop_ = false;
  std::thread thread_{[this] { Run(); }};
};

std::string EncodeAddress(char type, uint16_t port) {
  return "\0"s + type + "\0\x08\0\x01"s + BigEndian32(port).substr(2) + BigEndian32(0x7F000001);
}

int GetNatTypeBehind(const Router& router) {
  const auto makeResponse = [&](const std::string& request, uint16_t publicPort,
                                uint16_t otherServerPort) {
    if (!request.starts_with("\0\x01\0\x08"s) || request.size() != 28 ||
        router.acceptedResponses.find(GetRequestedChange(request)) == std::string::npos) {
      return ""s;
    }
    return "\x01\x01\0\x18"s + request.substr(4, 16) + EncodeAddress(1, publicPort) +
           EncodeAddress(5, otherServerPort);
  };
  const StunServer secondServer(router.serverCanChangeAddress, [&](const std::string& request) {
    return makeResponse(request, router.secondPort, 0);
  });
  const StunServer firstServer(router.serverCanChangeAddress, [&](const std::string& request) {
    return makeResponse(request, router.firstPort, secondServer.port());
  });
  return base::GetNatType("127.0.0.1:" + std::to_string(firstServer.port()));
}

TEST(NatType, RecognisesEachTypeOfRouter) {
  const Router routers[] = {
      {"full cone", 7000, 7000, "\0\x02\x06"s, 0},
      {"restricted", 7000, 7000, "\0\x02"s, 1},
      {"port restricted", 7000, 7000, "\0"s, 2},
      {"symmetric", 7000, 7001, "\0"s, 3},
      {"blocked", 7000, 7000, "", -1},
      {"port restricted, as far as the server can tell", 7000, 7000, "\0\x02\x06"s, 2, false},
  };
  std::vector<std::future<int>> types;
  for (const Router& router : routers) {
    types.push_back(std::async(std::launch::async, GetNatTypeBehind, std::cref(router)));
  }
  for (size_t i = 0; i < types.size(); ++i) {
    EXPECT_EQ(types[i].get(), routers[i].expectedType) << routers[i].name;
  }
  EXPECT_EQ(base::GetNatType("127.0.0.1:80"), -1);
  EXPECT_STREQ(base::GetNatTypeStr(3), "SYM");
  EXPECT_STREQ(base::GetNatTypeStr(4), "BLOCKED_OR_NOSERVER");
}

}  // namespace
