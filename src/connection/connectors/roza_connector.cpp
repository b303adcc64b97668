#include "connection/connectors/roza_connector.h"

#include <span>
#include <utility>

namespace connection {
namespace {

constexpr uint8_t kAnyRecordType = 15;

DeviceFrame Frame(uint32_t type, const void* data, int size, uint64_t ms, const char* codec) {
  return {.data = {static_cast<const uint8_t*>(data), static_cast<size_t>(size)},
          .type = type,
          .timeMs = ms,
          .codec = codec};
}

// The user is the connector's events, which outlive the handle.
_roza_handle_s* CreateHandle(DeviceEvents& events) {
  static const int initialized = [] {
    _roza_callback_s callbacks{};
    callbacks.on_frame = [](_roza_handle_s*, void* user, unsigned short type, void* data, int size,
                            unsigned long long ms, unsigned, unsigned, unsigned, unsigned, unsigned,
                            char* codec) {
      static_cast<DeviceEvents*>(user)->OnRecvFrame(Frame(type, data, size, ms, codec));
    };
    callbacks.on_record_frame = [](_roza_handle_s*, unsigned short type, void* user, void* data,
                                   int size, unsigned channel, unsigned long long ms, unsigned,
                                   unsigned, unsigned, unsigned, unsigned char, unsigned,
                                   const char* codec) {
      DeviceFrame frame = Frame(type, data, size, ms, codec);
      frame.channel = static_cast<int>(channel);
      static_cast<DeviceEvents*>(user)->OnRecvRecFrame(frame);
    };
    return roza_init(&callbacks);
  }();
  return initialized == 0 ? roza_create_p2phandle(&events) : nullptr;
}

}  // namespace

DED2ORazevavuz3::DED2ORazevavuz3(std::shared_ptr<DeviceEvents> events)
    : events_(std::move(events)), handle_(CreateHandle(*events_)) {}

DED2ORazevavuz3::~DED2ORazevavuz3() {
  playBackStop();
  roza_close_p2phandle(handle_);
}

int DED2ORazevavuz3::connect3(const std::string& id, const std::string& address, uint16_t port) {
  return roza_connect3_online(handle_, id.c_str(), address.c_str(), port);
}

int DED2ORazevavuz3::loginP2P(const std::string& user, const std::string& password) {
  return roza_login_online(handle_, user.c_str(), password.c_str());
}

int DED2ORazevavuz3::openChannel(int channel, int stream, bool open) {
  return open_stream_online(handle_, channel, stream, open);
}

bool DED2ORazevavuz3::findFiles(int channel, int start, int end,
                                const std::function<void(const Recording&)>& found) {
  constexpr int kMostPages = 1000;
  uint8_t channels[] = {static_cast<uint8_t>(channel)};
  auto* const search = roza_rec_find_file_start2(handle_, 1, channels, start, end, kAnyRecordType);
  if (!search) return false;
  for (int i = 0; i < kMostPages; ++i) {
    const roza_rec_file_list* page = roza_rec_find_file_next(search);
    if (!page) break;
    for (const roza_rec_file& file : std::span(page->files, page->count)) {
      found({.start = file.start, .end = file.end, .type = file.type});
    }
  }
  roza_rec_find_file_stop2(search);
  return true;
}

bool DED2ORazevavuz3::playBackStart(int channel, int start, int end) {
  playBackStop();
  uint8_t channels[] = {static_cast<uint8_t>(channel)};
  playback_ = roza_rec_play_start2(handle_, 1, channels, start, end, kAnyRecordType);
  return playback_ != nullptr;
}

int DED2ORazevavuz3::playBackPause() {
  return playback_ ? roza_rec_play_pause(playback_) : kNotOffered;
}

int DED2ORazevavuz3::playBackContinue() {
  return playback_ ? roza_rec_play_continue(playback_) : kNotOffered;
}

void DED2ORazevavuz3::playBackStop() {
  if (playback_) roza_rec_play_stop2(std::exchange(playback_, nullptr));
}

}  // namespace connection
