#include "link_camera.h"

#include <gtest/gtest.h>

namespace {
LinkCamera* currentCamera = nullptr;
}

// A link to a client, with the session that handles the client's requests.
struct LinkCamera::Peer final : test_devices::Link {
  Peer(iot_link_t* handle, test_devices::CameraState& state)
      : handle(handle), session(state, *this, false) {}

  void Send(std::string_view head, std::string_view payload) override {
    std::string message(IOT_GetLinkHdrSize(), '\0');
    message.append(head).append(payload);
    const size_t size = message.size() - IOT_GetLinkHdrSize();
    IOT_LINK_Send(handle, message.data() + IOT_GetLinkHdrSize(), size, 0);
  }
  size_t GetUnsentSize() const override { return 0; }
  void Close() override {}

  iot_link_t* const handle;
  test_devices::LinkSession session;
};

iot_link_ops_t LinkCamera::MakeCallbacks() {
  return {
      .on_connect =
          [](void*, iot_link_t* link, const iot_conn_info_t*, int32_t, const char* kind) {
            const std::lock_guard lock(currentCamera->mutex_);
            currentCamera->peers_[link] = std::make_unique<Peer>(link, currentCamera->state_);
            currentCamera->events_.Add(std::string("open ") + kind);
          },
      .on_close =
          [](void*, iot_link_t* link, int32_t code, const char*) {
            const std::lock_guard lock(currentCamera->mutex_);
            currentCamera->peers_.erase(link);
            currentCamera->events_.Add("close " + std::to_string(code));
          },
      .on_error =
          [](void*, iot_link_t*, int32_t code, const char* text) {
            currentCamera->events_.Add("error " + std::to_string(code) + " " + text);
          },
      .on_data =
          [](void*, iot_link_t* link, const void* data, unsigned long size) {
            const std::lock_guard lock(currentCamera->mutex_);
            currentCamera->peers_.at(link)->session.Receive({static_cast<const char*>(data), size});
          },
  };
}

LinkCamera::LinkCamera(test_devices::CameraOptions options, const char* gateway)
    : state_{std::move(options), {}, {}} {
  currentCamera = this;
  const iot_init_info_t info{
      .role = IOT_DEVICE, .sn = "MODEL_12345678", .max_ch = 1, .fwversion = "1.2.3.2"};
  const iot_link_ops_t callbacks = MakeCallbacks();
  iot_ = IOT_Init(nullptr, 0, &info, &callbacks);
  EXPECT_TRUE(iot_);
  if (gateway) {
    EXPECT_EQ(IOT_SetNgw(iot_, gateway), 0);
  }
  playThread_ = std::thread([this] { RunPlayThread(); });
}

LinkCamera::~LinkCamera() {
  {
    const std::lock_guard lock(mutex_);
    stop_ = true;
  }
  stopped_.notify_all();
  playThread_.join();
  IOT_Deinit(&iot_);
}

void LinkCamera::RunPlayThread() {
  std::unique_lock lock(mutex_);
  while (!stopped_.wait_for(lock, std::chrono::milliseconds(5), [this] { return stop_; })) {
    for (auto& [link, peer] : peers_) peer->session.SendDueData(base::Clock::now());
  }
}

bool LinkCamera::WaitForEvent(std::string_view event, int count) const {
  return events_.WaitForRequest(event, count, std::chrono::seconds(30));
}
