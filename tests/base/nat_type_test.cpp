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
  // The responses that the router lets in, with one character for each kind: 0 is a response from
  // the address and port that received the request, 2 is one from another port, and 6 is one from
  // another address and port.
  std::string passes;
  int type;
  bool serverChanges = true;  // whether the server can respond from another address
};

// Returns which kind of response the request asks for: one of the characters in Router::passes.
char ChangeOf(const std::string& question) {
  return question.size() == 28 ? question[27] : '\0';
}

// Simulates one of the two addresses of a STUN server.
class StunServer {
 public:
  using Answer = std::function<std::string(const std::string& question)>;

  StunServer(bool changes, Answer answer) : changes_(changes), answer_(std::move(answer)) {}
  ~StunServer() {
    stop_ = true;
    thread_.join();
  }
  uint16_t port() const { return socket_.port(); }

 private:
  void Run() {
    while (!stop_) {
      const auto question = socket_.Receive(base::Clock::now() + std::chrono::hours(1), &stop_);
      if (!question) continue;
      const std::string answer = answer_(question->data);
      base::UdpSocket& from = changes_ && ChangeOf(question->data) != 0 ? elsewhere_ : socket_;
      if (!answer.empty()) from.Send(answer, question->from);
    }
  }

  const bool changes_;
  const Answer answer_;
  base::UdpSocket socket_, elsewhere_;
  std::atomic<bool> stop_ = false;
  std::thread thread_{[this] { Run(); }};
};

std::string Address(char type, uint16_t port) {
  return "\0"s + type + "\0\x08\0\x01"s + BigEndian32(port).substr(2) + BigEndian32(0x7F000001);
}

int FindType(const Router& router) {
  const auto answer = [&](const std::string& question, uint16_t port, uint16_t other) {
    if (!question.starts_with("\0\x01\0\x08"s) || question.size() != 28 ||
        router.passes.find(ChangeOf(question)) == std::string::npos) {
      return ""s;
    }
    return "\x01\x01\0\x18"s + question.substr(4, 16) + Address(1, port) + Address(5, other);
  };
  const StunServer second(router.serverChanges, [&](const std::string& question) {
    return answer(question, router.secondPort, 0);
  });
  const StunServer first(router.serverChanges, [&](const std::string& question) {
    return answer(question, router.firstPort, second.port());
  });
  return base::GetNatType("127.0.0.1:" + std::to_string(first.port()));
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
  std::vector<std::future<int>> found;
  for (const Router& router : routers) {
    found.push_back(std::async(std::launch::async, FindType, std::cref(router)));
  }
  for (size_t i = 0; i < found.size(); ++i) {
    EXPECT_EQ(found[i].get(), routers[i].type) << routers[i].name;
  }
  EXPECT_EQ(base::GetNatType("127.0.0.1:80"), -1);
  EXPECT_STREQ(base::GetNatTypeStr(3), "SYM");
  EXPECT_STREQ(base::GetNatTypeStr(4), "BLOCKED_OR_NOSERVER");
}

}  // namespace
