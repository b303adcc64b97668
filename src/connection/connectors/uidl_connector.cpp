#include "connection/connectors/uidl_connector.h"

#include <span>

#include "roza.h"
#include "uidl_devices/process_devices.h"

namespace connection {

DED2ORazevavuz3::~DED2ORazevavuz3() {
  playBackStop();
  uidl::GetSharedOnlineDevices().RemoveViewer(this);
}

std::shared_ptr<uidl::OnlineDevice> DED2ORazevavuz3::FindCurrentDevice() const {
  return uidl::GetSharedOnlineDevices().FindOnlineDevice(uid_);
}

int DED2ORazevavuz3::connect3(const std::string& id, const std::string&, uint16_t) {
  uid_ = id;
  return FindCurrentDevice() ? 0 : ROZA_NOT_ONLINE;
}

int DED2ORazevavuz3::loginP2P(const std::string& user, const std::string& password) {
  account_ = {user, password};
  return FindCurrentDevice() ? 0 : ROZA_NO_DEVICE_FOR_LOGIN;
}

int DED2ORazevavuz3::openChannel(int channel, int stream, bool open) {
  const auto device = FindCurrentDevice();
  if (!device) return ROZA_NO_DEVICE;
  const auto found = device->channel(channel);
  if (!found) return ROZA_NO_CHANNEL;
  if (!open) return found->CloseStream(this);
  return found->OpenStream(stream, this, [events = events_](const uidl::MediaFrame& frame) {
    events->OnRecvFrame(frame);
  });
}

std::optional<int> DED2ORazevavuz3::findFiles(
    int channel, int start, int end, const std::function<void(const Recording&)>& onRecording) {
  constexpr int kMaxPages = 1000;
  const auto device = FindCurrentDevice();
  if (!device || !device->anyChannel()) return std::nullopt;
  uidl::RecordSearch search(device, {{static_cast<uint8_t>(channel)}, start, end});
  for (int i = 0; i < kMaxPages; ++i) {
    const roza_rec_file_list* page = search.RequestNextRecordings();
    if (!page) break;
    for (const roza_rec_file& file : std::span(page->files, page->count)) {
      onRecording({.start = file.start, .end = file.end, .type = file.type});
    }
  }
  return end;
}

bool DED2ORazevavuz3::playBackStart(int channel, int start, int) {
  constexpr std::chrono::seconds kLoginTimeout{20};
  playBackStop();
  const auto device = FindCurrentDevice();
  if (!device) return false;
  auto playback = std::make_unique<uidl::Playback>(
      account_, kLoginTimeout, [events = events_](int, const uidl::MediaFrame& frame) {
        DeviceFrame recorded = frame;
        // The player recognises the end of a recording only in a video frame, so mark the last
        // frame as video.
        if (frame.isEnd) recorded.type = kVideo;
        events->OnRecvRecFrame(recorded);
      });
  if (playback->StartPlaying(*device, channel, start) != uidl::Playback::StartResult::kPlaying)
    return false;
  playback_ = std::move(playback);
  return true;
}

int DED2ORazevavuz3::playBackPause() {
  if (!playback_) return kNotSupported;
  playback_->TogglePause();
  return 0;
}

}  // namespace connection
