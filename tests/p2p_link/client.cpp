#include "client.h"

namespace {

std::string StreamText(uint32_t channel, uint32_t stream, int32_t status) {
  return std::to_string(channel) + "/" + std::to_string(stream) + " " + std::to_string(status);
}

}  // namespace

void Client::AddEvent(void* client, const std::string& event) {
  auto& self = *static_cast<Client*>(client);
  if (self.onEvent) self.onEvent(event);
  self.events_.Add(event);
}

void Client::AddFrame(void* client, LinkFrame frame) {
  auto& self = *static_cast<Client*>(client);
  if (self.onFrame) self.onFrame();
  {
    const std::lock_guard lock(self.mutex_);
    self.frames_.push_back(std::move(frame));
  }
  self.added_.notify_all();
}

std::vector<LinkFrame> Client::WaitForFrames(size_t count) {
  std::unique_lock lock(mutex_);
  added_.wait_for(lock, std::chrono::seconds(20), [&] { return frames_.size() >= count; });
  return frames_;
}

const vlnk_callbacks_t& Client::Callbacks() {
  static const vlnk_callbacks_t callbacks = {
      .on_connect = [](proc_context_t*, void* client,
                       const char* kind) { AddEvent(client, std::string("connect ") + kind); },
      .on_disconnect =
          [](proc_context_t*, void* client, int32_t reason) {
            AddEvent(client, "disconnect " + std::to_string(reason));
          },
      .on_login_result =
          [](proc_context_t*, void* client, int32_t status) {
            AddEvent(client, "login " + std::to_string(status));
          },
      .on_ptz_result = [](proc_context_t*, void* client,
                          int32_t status) { AddEvent(client, "ptz " + std::to_string(status)); },
      .on_open_stream =
          [](proc_context_t*, void* client, uint32_t channel, uint32_t stream, int32_t status,
             const char* text) {
            AddEvent(client, "open " + StreamText(channel, stream, status) + " " + text);
          },
      .on_close_stream =
          [](proc_context_t*, void* client, uint32_t channel, uint32_t stream, int32_t status) {
            AddEvent(client, "close " + StreamText(channel, stream, status));
          },
      .on_live_frame =
          [](proc_context_t*, void* client, uint32_t type, void* data, uint64_t size,
             uint32_t channel, uint64_t ms, uint32_t width, uint32_t height, uint32_t rate,
             uint32_t sampleWidth, uint32_t channels, const char* codec) {
            AddFrame(client, {type, std::string(static_cast<char*>(data), size), channel, ms, width,
                              height, rate, sampleWidth, channels, codec});
          },
      .on_replay_frame =
          [](proc_context_t*, void* client, uint32_t type, void* data, uint64_t size,
             uint32_t channel, uint64_t ms, uint32_t width, uint32_t height, uint32_t rate,
             uint32_t sampleWidth, uint32_t channels, uint32_t, const char* codec) {
            AddFrame(client, {type, std::string(static_cast<char*>(data), size), channel, ms, width,
                              height, rate, sampleWidth, channels, codec});
          },
      .on_vop2p_result = [](proc_context_t*, void* client,
                            int32_t status) { AddEvent(client, "talk " + std::to_string(status)); },
      .on_vcon_data =
          [](proc_context_t*, void* client, uint32_t channel, const void* data, uint64_t size) {
            AddEvent(client, "vcon " + std::to_string(channel) + " " +
                                 std::string(static_cast<const char*>(data), size));
          },
      .on_remote_setup =
          [](proc_context_t*, void* client, const void* data, uint64_t size) {
            AddEvent(client, "setup " + std::string(static_cast<const char*>(data), size));
          },
  };
  return callbacks;
}
