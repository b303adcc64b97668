#include "application.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <future>
#include <memory>
#include <thread>
#include <utility>

#include "base/settings.h"
#include "uidl/endpoint.h"

namespace device_link {
namespace {

constexpr std::chrono::seconds kTimeout{60};

Application* application;

std::string ToText(const void* data, int length) {
  return {static_cast<const char*>(data), static_cast<size_t>(length)};
}

}  // namespace

Application::Application() {
  application = this;
  base::Settings settings = base::settings();
  settings.lanBroadcast = "127.0.0.1";
  base::SetSettings(settings);
  callbacks_.OnConnect = [](P2PHandle, const char* method) {
    application->Add("connect " + std::string(method));
  };
  callbacks_.OnDisconnect = [](P2PHandle, int reason) {
    application->Add("disconnect " + std::to_string(reason));
  };
  callbacks_.OnLoginResult = [](P2PHandle, int result) {
    application->Add("login " + std::to_string(result));
  };
  callbacks_.OnPtzResult = [](P2PHandle, int result) {
    application->Add("ptz " + std::to_string(result));
  };
  callbacks_.OnOpenChannel = [](P2PHandle, int channel, int stream, const char* text) {
    application->Add("channel " + std::to_string(channel) + " " + std::to_string(stream) + " " +
                     text);
  };
  callbacks_.OnVconRecv2 = [](VCON_HANDLE*, void* data, int length) {
    {
      const std::lock_guard lock(application->mutex_);
      application->vconData_ += ToText(data, length);
    }
    application->Add("vcon " + ToText(data, length));
  };
  callbacks_.OnRecvFrameEx = [](P2PHandle, unsigned short type, void* data, int length,
                                unsigned long long timeMs, unsigned int width, unsigned int height,
                                unsigned int sampleRate, unsigned int sampleWidth,
                                unsigned int channels, char* codec) {
    const std::lock_guard lock(application->mutex_);
    application->frames_.push_back({type, ToText(data, length), timeMs, width, height, sampleRate,
                                    sampleWidth, channels, codec ? codec : ""});
    application->added_.notify_all();
  };
  ke_p2p_reset_transfer();  // forgets device addresses that earlier tests have found
  ke_p2p_init(&callbacks_);
}

Application::~Application() {
  // Wait until the uidl endpoint is destroyed. Connections that are still closing in the background
  // use it, and it has the settings of this test.
  const std::weak_ptr<uidl::Endpoint> endpoint = uidl::Endpoint::GetShared();
  ke_p2p_exit();
  const auto deadline = base::Clock::now() + kTimeout;
  while (!endpoint.expired() && base::Clock::now() < deadline) {
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  ke_p2p_set_tcpt_server("", 0);
}

void Application::Add(std::string event) {
  const std::lock_guard lock(mutex_);
  events_.push_back(std::move(event));
  added_.notify_all();
}

std::vector<std::string> Application::Events() {
  const std::lock_guard lock(mutex_);
  return events_;
}

bool Application::WaitForEvent(std::string_view event, int count) {
  std::unique_lock lock(mutex_);
  return added_.wait_for(lock, kTimeout,
                         [&] { return std::ranges::count(events_, event) >= count; });
}

std::string Application::WaitForVconData(size_t length) {
  std::unique_lock lock(mutex_);
  added_.wait_for(lock, kTimeout, [&] { return vconData_.size() >= length; });
  return vconData_;
}

std::vector<Application::Frame> Application::TakeFrames(size_t count) {
  std::unique_lock lock(mutex_);
  added_.wait_for(lock, kTimeout, [&] { return frames_.size() >= count; });
  return std::exchange(frames_, {});
}

void Application::DiscardFrames() {
  const std::lock_guard lock(mutex_);
  frames_.clear();
}

void ExpectClip(const std::vector<Application::Frame>& frames, const test_devices::Clip& clip) {
  const auto getData = [](const auto& sent) {
    return std::string(sent.data.begin(), sent.data.end());
  };
  size_t pictures = 0;
  std::string sound;
  uint64_t timeMs = 0;
  for (const Application::Frame& frame : frames) {
    EXPECT_GE(frame.timeMs, timeMs);
    timeMs = frame.timeMs;
    if (frame.type == 0) {
      EXPECT_EQ(frame.codec, "G711A");
      EXPECT_EQ(frame.sampleRate, 8000u);
      EXPECT_EQ(frame.sampleWidth, 16u);
      EXPECT_EQ(frame.channels, 1u);
      sound += frame.data.substr(36);
      continue;
    }
    const test_support::AccessUnit& sent = clip.frames[pictures++ % clip.frames.size()];
    EXPECT_EQ(frame.type, sent.key ? 1 : 2);
    EXPECT_EQ(frame.data, getData(sent));
    EXPECT_EQ(frame.codec, "H264");
    EXPECT_EQ(frame.width, 320u);
    EXPECT_EQ(frame.height, 240u);
  }
  EXPECT_GT(pictures, clip.frames.size());
  EXPECT_EQ(sound.substr(0, 320), getData(clip.sound[0]));
}

int Connection::ConnectThroughRelay(uint16_t port) {
  base::Settings settings = base::settings();
  settings.relayProxyHost = "127.0.0.1";
  settings.relayProxyPort = port;
  base::SetSettings(settings);
  return ke_p2p_connect3(handle_, "SIMDEV01", nullptr, 0);
}

void RunWithTimeout(std::chrono::seconds timeout, const char* taskName,
                    const std::function<void()>& task) {
  std::packaged_task<void()> packaged(task);
  const auto done = packaged.get_future();
  std::thread thread(std::move(packaged));
  if (done.wait_for(timeout) != std::future_status::ready) {
    ADD_FAILURE() << taskName << " hangs";
    std::fflush(stdout);
    std::_Exit(1);
  }
  thread.join();
}

}  // namespace device_link
