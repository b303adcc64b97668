#include "device_link/bubble/motion_poller.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <deque>
#include <optional>

#include "test_devices/tcp_server.h"

namespace device_link::bubble {
namespace {

using std::chrono::seconds;
using testing::ElementsAre;
using testing::HasSubstr;

const base::Login kLogin{"Aladdin", "open sesame"};

// Answers each request with the next text, or closes the connection if that text is empty.
class MotionCamera final : public test_devices::Session {
 public:
  MotionCamera(test_devices::Link& link, std::deque<std::string>& answers, std::string& request)
      : Session(link), answers_(answers), request_(request) {}

 private:
  size_t ConsumeMessage(std::string_view received) override {
    request_ = received;
    const std::string answer = answers_.front();
    answers_.pop_front();
    answer.empty() ? link_.Close() : link_.Send(answer);
    return received.size();
  }

  std::deque<std::string>& answers_;
  std::string& request_;
};

class MotionDetection : public testing::Test {
 protected:
  void AddSignal(bool motion) {
    if (stopsOnSignal_) poller_.stopMotionDetection();
    const std::lock_guard lock(mutex_);
    signals_.push_back(motion);
    added_.notify_all();
  }

  std::vector<bool> WaitForSignals(size_t count) {
    std::unique_lock lock(mutex_);
    added_.wait_for(lock, seconds(30), [&] { return signals_.size() >= count; });
    return signals_;
  }

  std::deque<std::string> answers_;
  std::string request_;
  std::optional<test_devices::TcpServer> server_{
      std::in_place, uint16_t{0}, [this](test_devices::Link& link) {
        return std::make_unique<MotionCamera>(link, answers_, request_);
      }};
  const sockaddr_in address_ = *base::ResolveIpv4("127.0.0.1", server_->port());

  std::mutex mutex_;
  std::condition_variable added_;
  std::vector<bool> signals_;  // guarded by mutex_
  bool stopsOnSignal_ = false;

  CIpcMotionDetection poller_{[this](bool motion) { AddSignal(motion); }};
};

TEST_F(MotionDetection, ReportsTheCamerasAnswers) {
  server_->SetChunks({.size = 20});
  answers_ = {"HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\ntrue",
              "HTTP/1.1 401 Unauthorized\r\nContent-Length: 4\r\n\r\ntrue",
              "",  // the camera closes the connection, and the poller connects again
              "HTTP/1.1 200 OK\nContent-Length: 5\n\nfalse"};
  const auto start = base::Clock::now();
  ASSERT_TRUE(poller_.startMotionDetection(address_, kLogin));
  EXPECT_THAT(WaitForSignals(2), ElementsAre(true, false));
  EXPECT_GE(base::Clock::now() - start, seconds(2));
  poller_.stopMotionDetection();
  server_.reset();
  EXPECT_THAT(request_,
              HasSubstr("GET /NetSDK/Video/motionDetection/channel/1/status HTTP/1.1\r\n"));
  EXPECT_THAT(request_, HasSubstr("Authorization: Basic QWxhZGRpbjpvcGVuIHNlc2FtZQ==\r\n"));
}

TEST_F(MotionDetection, CanBeStoppedInItsCallback) {
  stopsOnSignal_ = true;
  for (size_t count : {1, 2}) {
    answers_ = {"HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\ntrue"};
    ASSERT_TRUE(poller_.startMotionDetection(address_, kLogin));
    EXPECT_EQ(WaitForSignals(count).size(), count);
  }
}

TEST_F(MotionDetection, StopsWhileTheCameraIsUnreachable) {
  answers_ = {"HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\ntrue"};
  ASSERT_TRUE(poller_.startMotionDetection(address_, kLogin));
  EXPECT_THAT(WaitForSignals(1), ElementsAre(true));
  server_.reset();
  poller_.stopMotionDetection();
  EXPECT_FALSE(poller_.startMotionDetection(address_, kLogin));
}

}  // namespace
}  // namespace device_link::bubble
