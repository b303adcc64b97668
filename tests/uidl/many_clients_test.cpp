// Tests many clients that use a recorder at the same time from one address. Each gets the same
// service as a single client.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "lossy_network.h"
#include "uidl/connect/connect_attempt.h"
#include "uidl/device/device.h"
#include "uidl/media/av_client.h"
#include "uidl/media/av_server.h"

namespace uidl {
namespace {

using std::chrono::seconds;
using testing::Each;

constexpr char kUid[] = "CROWDEDDEVICE0000001";
constexpr uint8_t kChannel = 1;
const std::atomic<bool> kNoStop = false;

std::shared_ptr<Endpoint> StartEndpoint(uint16_t searchPort) {
  return Endpoint::Start(
      {.broadcastAddress = "127.0.0.1", .searchPort = searchPort, .masters = {}});
}

// A client program that shows the recorder in several windows.
class ClientProgram {
 public:
  explicit ClientProgram(uint16_t recorderPort) : endpoint_(StartEndpoint(recorderPort)) {}
  ~ClientProgram() {
    for (const auto& window : windows_) window->Close();
  }

  // Connects and logs in, and returns the result of each window.
  std::vector<int> OpenWindows(int windows, const std::string& password) {
    std::vector<int> results(windows);
    std::vector<std::thread> threads;
    for (int& result : results) {
      windows_.push_back(
          ConnectAttempt::Start(endpoint_, {kUid, {}, {}}, endpoint_->ReserveSessionSlot()));
      threads.emplace_back([&, window = windows_.back()] {
        result = window->WaitForResult(kNoStop);
        if (result != 0) return;
        AvClient client(window->link(), kChannel);
        result = client.LogIn("admin", password, Clock::now() + seconds(10));
      });
    }
    for (std::thread& thread : threads) thread.join();
    return results;
  }

 private:
  const std::shared_ptr<Endpoint> endpoint_;
  std::vector<std::shared_ptr<ConnectAttempt>> windows_;
};

class ManyClients : public testing::Test {
 protected:
  ~ManyClients() override {
    stop_ = true;
    device_.acceptor().WakeWaitingThreads();
    application_.join();
  }

  uint16_t recorderPort() const { return endpoint_->lanSearchPort(); }

  std::atomic<int> passwordChecks_ = 0;

 private:
  void AcceptClients() {
    const auto checkPassword = [this](const std::string&, const std::string& password) {
      ++passwordChecks_;
      return password == "right";
    };
    std::vector<std::unique_ptr<AvServer>> clients;
    while (auto session = device_.acceptor().AcceptSession(Clock::time_point::max(), stop_)) {
      clients.push_back(std::make_unique<AvServer>(
          std::move(session), kChannel, AvServer::Options{.checkPassword = checkPassword}));
      clients.back()->StartReceiving();
    }
  }

  const std::shared_ptr<Endpoint> endpoint_ = StartEndpoint(0);
  Device device_{endpoint_, {.uid = kUid}};
  std::atomic<bool> stop_ = false;
  std::thread application_{[this] { AcceptClients(); }};
};

// The recorder has 128 sessions. After a program has crashed, its sessions stay
// in use for another minute.
TEST_F(ManyClients, ConnectOverASlowLineAndAgainAfterACrash) {
  constexpr int kWindows = 64;
  LossyNetwork network(recorderPort(),
                       {.lost = 0, .duplicated = 0, .delayed = 1, .delay = milliseconds(300)});
  {
    ClientProgram program(network.port());
    EXPECT_THAT(program.OpenWindows(kWindows, "right"), Each(0));
    network.SetFaults({.lost = 1});
  }
  EXPECT_THAT(ClientProgram(recorderPort()).OpenWindows(kWindows, "right"), Each(0));
}

TEST_F(ManyClients, GetAnErrorInEachWindowForAnOldPassword) {
  const auto start = Clock::now();
  EXPECT_THAT(ClientProgram(recorderPort()).OpenWindows(32, "old"), Each(AV_ER_BAD_ACCOUNT));
  EXPECT_LE(passwordChecks_, 1 + (Clock::now() - start) / seconds(1));
}

}  // namespace
}  // namespace uidl
