#include "connection/connectors/nat_connector.h"

#include <array>
#include <map>
#include <mutex>

#include "base/log.h"

namespace connection {
namespace {

constexpr int kAnyRecordType = 15;

// The receivers of the library's events by the handle that each event carries.
class Receivers {
 public:
  void Add(P2PHandle handle, std::shared_ptr<DeviceEvents> events) {
    const std::lock_guard lock(mutex_);
    events_[handle] = std::move(events);
  }
  void Remove(P2PHandle handle) {
    const std::lock_guard lock(mutex_);
    events_.erase(handle);
  }
  std::shared_ptr<DeviceEvents> Find(P2PHandle handle) {
    const std::lock_guard lock(mutex_);
    const auto found = events_.find(handle);
    return found == events_.end() ? nullptr : found->second;
  }

 private:
  std::mutex mutex_;
  std::map<P2PHandle, std::shared_ptr<DeviceEvents>> events_;
};

Receivers& receivers() {
  static auto& all = *new Receivers;  // the library's threads live until the process ends
  return all;
}

std::span<const uint8_t> Bytes(const void* data, int size) {
  return {static_cast<const uint8_t*>(data), data && size > 0 ? static_cast<size_t>(size) : 0};
}

std::string_view Text(const char* text) {
  return text ? text : "";
}

void OnDisconnect(P2PHandle handle, int reason) {
  if (const auto events = receivers().Find(handle)) events->OnDisconnect(reason);
}

void OnRecvFrameEx(P2PHandle handle, unsigned short type, void* data, int size,
                   unsigned long long ms, unsigned, unsigned, unsigned, unsigned, unsigned,
                   char* codec) {
  if (const auto events = receivers().Find(handle)) {
    events->OnRecvFrame({.type = type, .data = Bytes(data, size), .ms = ms, .codec = Text(codec)});
  }
}

void OnVconRecv2(VCON_HANDLE* vcon, void* data, int size) {
  const auto events = receivers().Find(reinterpret_cast<P2PHandle>(vcon->session));
  if (events && size > 0) {
    events->OnVconRecv(vcon, {static_cast<const char*>(data), static_cast<size_t>(size)});
  }
}

void OnRecvAlarmMsg(P2PHandle handle, P2PAlarmMsgData* message) {
  const auto events = receivers().Find(handle);
  const std::span<const uint8_t> data = Bytes(message->data, message->cur_length);
  if (!events || message->length <= 0) return;
  events->OnRecvAlarmMsg({.type = message->type,
                          .channel = message->chn,
                          .ticket = message->ticket,
                          .source = message->src,
                          .codec = message->enc,
                          .width = message->width,
                          .height = message->height,
                          .data = {data.begin(), data.end()}},
                         message->length);
}

void OnPlaybackFrame(void* data, int size, int type, int, int, const char* codec, int, int, int,
                     int, unsigned long long ms, unsigned seconds, void* user) {
  static_cast<DeviceEvents*>(user)->OnRecvRecFrame({.type = type,
                                                    .data = Bytes(data, size),
                                                    .ms = ms,
                                                    .seconds = seconds,
                                                    .codec = Text(codec)});
}

P2PHandle CreateHandle() {
  static const int initialised = [] {
    static P2PCallBack callbacks{};
    callbacks.OnDisconnect = OnDisconnect;
    callbacks.OnRecvFrameEx = OnRecvFrameEx;
    callbacks.OnVconRecv2 = OnVconRecv2;
    callbacks.OnRecvAlarmMsg = OnRecvAlarmMsg;
    return ke_p2p_init(&callbacks);
  }();
  if (initialised != 0) base::pluginLog(base::kLogResult, "[connection] device library not ready");
  return ke_p2p_create_p2phandle(nullptr, nullptr);
}

// The library's action code for each of the page's; action 0 is a stop.
constexpr std::array kPtzActions = {15, 8, 0, 1, 2, 3, 9, 10, 11, 12, 13, 14, 26, 28, 30, 29};

}  // namespace

RUV2OVonnector::RUV2OVonnector(std::shared_ptr<DeviceEvents> events)
    : events_(std::move(events)), handle_(CreateHandle()) {
  receivers().Add(handle_, events_);
}

RUV2OVonnector::~RUV2OVonnector() {
  receivers().Remove(handle_);  // first: the library reports its own closing as a disconnect
  playBackStop();
  ke_p2p_close(handle_);
}

void RUV2OVonnector::Cancel() {
  ke_p2p_close(handle_);
}

int RUV2OVonnector::connect2(const std::string& id, const std::string& address, uint16_t port,
                             const std::string& token) {
  return ke_p2p_connect2(handle_, id.c_str(), address.c_str(), port, token.c_str());
}

int RUV2OVonnector::connect3(const std::string& id, const std::string& address, uint16_t port) {
  return ke_p2p_connect3(handle_, id.c_str(), address.c_str(), port);
}

int RUV2OVonnector::loginP2P(const std::string& user, const std::string& password) {
  return ke_p2p_login(handle_, user.c_str(), password.c_str());
}

int RUV2OVonnector::openChannel(int channel, int stream, bool open) {
  return ke_p2p_open_channel(handle_, channel, stream, open);
}

int RUV2OVonnector::ptzCtrl(int channel, int action, bool start, int param1, int param2) {
  if (action < 0 || action >= static_cast<int>(kPtzActions.size())) return -1;
  return ke_p2p_ptz_ctrl(handle_, channel, kPtzActions[action], start, param1, param2);
}

void* RUV2OVonnector::vconCreate(const char* application) {
  return ke_p2p_vcon_create(handle_, application);
}

int RUV2OVonnector::vconSend(void* vcon, std::string_view data) {
  return ke_p2p_vcon_send(static_cast<VCON_HANDLE*>(vcon), static_cast<int>(data.size()),
                          const_cast<char*>(data.data()));
}

void RUV2OVonnector::vconDestroy(void* vcon) {
  ke_p2p_vcon_destroy(static_cast<VCON_HANDLE*>(vcon));
}

int RUV2OVonnector::call(int channel) {
  return ke_p2p_vop2p_call(handle_, channel);
}

int RUV2OVonnector::hangup() {
  return ke_p2p_vop2p_hangup(handle_);
}

int RUV2OVonnector::talkSend(const TalkPacket& packet) {
  return ke_p2p_vop2p_talk_send(handle_, const_cast<char*>(packet.data.data()), packet.data.size(),
                                packet.ms, packet.codec.c_str(), packet.sampleRate,
                                packet.sampleWidth, packet.channels, packet.compressionRatio);
}

int RUV2OVonnector::pullAlarm(int type, int channel, long ticket) {
  return ke_p2p_pull_alarmmsg(handle_, type, channel, ticket);
}

bool RUV2OVonnector::findFiles(int channel, int start, int end,
                               const std::function<void(const Recording&)>& found) {
  char channels[] = {static_cast<char>(channel)};
  PlaybackSearchTask* search =
      ke_p2p_rec_FindFileTaskStart(handle_, channels, 1, start, end, kAnyRecordType);
  if (!search) return false;
  while (const FileRecords* page =
             ke_p2p_rec_FindFileNext(reinterpret_cast<unsigned long>(search))) {
    if (page->count <= 0) break;
    for (const auto& record :
         std::span(page->entry).first(std::min<size_t>(page->count, std::size(page->entry)))) {
      found({.start = static_cast<uint32_t>(record.start),
             .end = static_cast<uint32_t>(record.end),
             .type = static_cast<uint8_t>(record.type)});
    }
  }
  ke_p2p_rec_FindFileTaskClose(&search);
  return true;
}

bool RUV2OVonnector::playBackStart(int channel, int start, int end) {
  char channels[] = {static_cast<char>(channel)};
  playback_ = reinterpret_cast<unsigned long>(ke_p2p_rec_PlaybackStart(
      handle_, channels, 1, start, end, kAnyRecordType, OnPlaybackFrame, events_.get()));
  return playback_ != 0;
}

int RUV2OVonnector::playBackPause() {
  return ke_p2p_rec_PlaybackPause(playback_);
}

int RUV2OVonnector::playBackContinue() {
  return ke_p2p_rec_PlaybackContinue(playback_);
}

void RUV2OVonnector::playBackStop() {
  if (playback_ != 0) ke_p2p_rec_PlaybackStop(playback_);
  playback_ = 0;
}

}  // namespace connection
