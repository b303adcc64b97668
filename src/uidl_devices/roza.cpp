#include "uidl_devices/roza.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <thread>

#include "base/bytes.h"
#include "base/log.h"
#include "uidl.h"
#include "uidl_devices/online_devices.h"
#include "uidl_devices/recordings.h"

using namespace uidl;

// What belongs to one connection. Its address is its name.
struct _roza_handle_s {
  explicit _roza_handle_s(void* user) : user(user) {}

  void* const user;
  std::mutex mutex;
  // Guarded by mutex:
  std::string uid;
  Account account;

  std::string GetUid() {
    const std::lock_guard lock(mutex);
    return uid;
  }
  Account GetAccount() {
    const std::lock_guard lock(mutex);
    return account;
  }
};

struct roza_rec_search_handle_s : RecordSearch {
  using RecordSearch::RecordSearch;
};

struct roza_rec_playback_handle_s : Playback {
  using Playback::Playback;
};

namespace {

using base::pluginLog;
using std::chrono::seconds;

enum : uint32_t {
  IOTYPE_USER_IPCAM_PRESTART = 0x00FF,
  IOTYPE_USER_IPCAM_VIDEO_START = 0x01FF,
  IOTYPE_USER_IPCAM_VIDEO_STOP = 0x02FF,
  IOTYPE_USER_IPCAM_AUDIO_START = 0x0300,
  IOTYPE_USER_IPCAM_AUDIO_STOP = 0x0301,
  IOTYPE_USER_IPCAM_GET_NVR_CHANNEL_NUMBER_REQ = 0x05A4,
  IOTYPE_USER_IPCAM_GET_NVR_CHANNEL_NUMBER_RESP = 0x05A5,
  IOTYPE_USER_IPCAM_STREAM_SELECT = 0x05B6,
  IOTYPE_USER_IPCAM_PTZ_COMMAND = 0x1001,
};

// There is time: nobody waits for the answer.
constexpr Limits kLimits{.lan = seconds(20), .p2p = seconds(20), .silence = seconds(60)};
constexpr seconds kSendLimit{10};
constexpr seconds kAnswerLimit{25};
constexpr seconds kLongLoginLimit{30};  // for a channel that plays

std::atomic<_roza_callback_online_s> onlineCallback = nullptr;

void Report(const std::string& uid, bool online, unsigned channels, int error) {
  std::string text = uid;
  if (const auto callback = onlineCallback.load()) callback(text.data(), online, channels, error);
}

OnlineDevices& Devices() {
  // Started first, the kit is there until the last device has been left.
  [[maybe_unused]] static const int started = UIDL_Initialize2(0);
  static OnlineDevices devices(
      [](const std::string& uid, const std::atomic<bool>& stop) {
        return Connect(uid, kLimits, stop);
      },
      Report);
  return devices;
}

template <size_t Size>
std::string Text(const char (&field)[Size]) {
  return {field, std::find(field, field + Size, '\0')};
}

std::string Text(const char* text) {
  return text ? text : "";
}

// Things that callers know by their addresses.
template <class T>
class Registry {
 public:
  explicit Registry(size_t most) : most_(most) {}

  // Null when there are too many.
  T* Add(std::shared_ptr<T> thing) {
    const std::lock_guard lock(mutex_);
    if (things_.size() >= most_) return nullptr;
    things_.push_back(std::move(thing));
    return things_.back().get();
  }
  std::shared_ptr<T> Find(const T* address) {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(things_, address, &std::shared_ptr<T>::get);
    return found == things_.end() ? nullptr : *found;
  }
  std::shared_ptr<T> Remove(const T* address) {
    std::shared_ptr<T> thing = Find(address);
    const std::lock_guard lock(mutex_);
    std::erase(things_, thing);
    return thing;
  }

 private:
  const size_t most_;
  std::mutex mutex_;
  std::vector<std::shared_ptr<T>> things_;  // guarded by mutex_
};

struct State {
  std::mutex mutex;
  std::optional<_roza_callback_s> callbacks;  // guarded by mutex

  Registry<_roza_handle_s> handles{256};
  Registry<roza_rec_search_handle_s> searches{SIZE_MAX};
  Registry<roza_rec_playback_handle_s> playbacks{SIZE_MAX};

  _roza_callback_s GetCallbacks() {
    const std::lock_guard lock(mutex);
    return callbacks.value_or(_roza_callback_s{});
  }
};

State& state() {
  static State& state = *new State;
  return state;
}

std::shared_ptr<OnlineDevice> FindDevice(_roza_handle_s& handle) {
  return Devices().Find(handle.GetUid());
}

// Its viewer's callback gets what a channel shows.
MediaReader::OnFrame Deliver(std::shared_ptr<_roza_handle_s> handle) {
  return [handle = std::move(handle)](const MediaFrame& frame) {
    const auto callback = state().GetCallbacks().on_frame;
    if (!callback) return;
    callback(handle.get(), handle->user, frame.type, frame.data.data(),
             static_cast<int>(frame.data.size()), frame.ms, frame.width, frame.height,
             frame.type == base::kSound ? frame.sampleRate : frame.value, frame.sampleWidth,
             frame.channels, const_cast<char*>(frame.codec));
  };
}

Playback::OnFrame DeliverRecording(std::shared_ptr<_roza_handle_s> handle) {
  return [handle = std::move(handle)](int channel, const MediaFrame& frame) {
    constexpr unsigned kAtTheEnd = 100;
    const auto callback = state().GetCallbacks().on_record_frame;
    if (!callback) return;
    const bool isSound = frame.type == base::kSound;
    callback(handle.get(), frame.type, handle->user, frame.data.data(),
             static_cast<int>(frame.data.size()), channel, frame.ms, isSound ? 0 : frame.width,
             isSound ? 0 : frame.height, isSound ? frame.sampleRate : frame.value,
             frame.sampleWidth, static_cast<unsigned char>(frame.channels),
             frame.isEnd ? kAtTheEnd : kAtTheEnd - 1, frame.codec);
  };
}

int Send(DeviceChannel& channel, uint32_t type, std::string_view data) {
  return channel.client().SendIOCtrl(type, base::AsBytes(data), Clock::now() + kSendLimit);
}

int OpenStream(const std::shared_ptr<_roza_handle_s>& handle, DeviceChannel& channel, int stream,
               bool isPrepared) {
  const auto number = static_cast<char>(channel.number());
  const std::string start{number, 0, 0, 0, 0, 0, 0, 0};
  if (isPrepared) {
    const int error = Send(channel, IOTYPE_USER_IPCAM_PRESTART, std::string(2, '\0'));
    if (error != 0) {
      pluginLog(base::kLogResult, "start_ipcam_stream failed[%d]", error);
      return error;
    }
  }
  // Whatever the device answers, if it does, it goes on.
  const std::string select{number, static_cast<char>(stream), 0, 0};
  const auto answer =
      channel.Ask(IOTYPE_USER_IPCAM_STREAM_SELECT, base::AsBytes(select), kAnswerLimit);
  if (answer.error != 0) return answer.error;
  for (const uint32_t type : {IOTYPE_USER_IPCAM_VIDEO_START, IOTYPE_USER_IPCAM_AUDIO_START}) {
    if (const int error = Send(channel, type, start); error != 0) return error;
  }
  channel.Show(handle.get(), Deliver(handle));
  return 0;
}

int CloseStream(const _roza_handle_s* handle, DeviceChannel& channel) {
  const std::string stop{static_cast<char>(channel.number()), 0, 0, 0, 0, 0, 0, 0};
  for (const uint32_t type : {IOTYPE_USER_IPCAM_AUDIO_STOP, IOTYPE_USER_IPCAM_VIDEO_STOP}) {
    if (const int error = Send(channel, type, stop); error != 0) return error;
  }
  channel.Hide(handle);
  return 0;
}

int OpenOrClose(_roza_handle_s* address, int channel, int stream, int open, bool isPrepared) {
  const auto handle = state().handles.Find(address);
  const auto isFlag = [](int value) { return value == 0 || value == 1; };
  if (!handle || channel < 0 || !isFlag(stream) || !isFlag(open)) return ROZA_BAD_ARGUMENT;
  const auto device = FindDevice(*handle);
  if (!device) {
    pluginLog(base::kLogResult, "not find device sid");
    return ROZA_NO_DEVICE;
  }
  const auto found = device->channel(channel);
  if (!found) return ROZA_NO_CHANNEL;
  return open == 1 ? OpenStream(handle, *found, stream, isPrepared)
                   : CloseStream(handle.get(), *found);
}

// With a session that nobody else uses. Null when that can't be had.
std::shared_ptr<OnlineDevice> OpenOwnDevice(_roza_handle_s& handle) {
  constexpr seconds kLoginLimit{60};
  const std::atomic<bool> stop = false;
  const std::string uid = handle.GetUid();
  const Connected connected = Connect(uid, kLimits, stop);
  if (connected.result != 0) return nullptr;
  const auto device = std::make_shared<OnlineDevice>(uid, connected.session, std::stop_token());
  return device->LogIn(0, handle.GetAccount(), kLoginLimit) == 0 ? device : nullptr;
}

// Null when nobody is logged in there.
std::shared_ptr<OnlineDevice> CheckRecorder(std::shared_ptr<OnlineDevice> device) {
  if (device && device->anyChannel()) return device;
  pluginLog(base::kLogResult, device ? "not get session" : "not get device");
  return nullptr;
}

roza_rec_search_handle_s* StartSearch(std::shared_ptr<OnlineDevice> device, Selection selection) {
  if (!CheckRecorder(device)) return nullptr;
  return state().searches.Add(
      std::make_shared<roza_rec_search_handle_s>(std::move(device), std::move(selection)));
}

std::vector<uint8_t> List(const unsigned char* channels, unsigned count) {
  return {channels, channels + (channels ? count : 0)};
}

}  // namespace

// --- Whether devices are online

void initCallBack(_roza_callback_online_s callback) {
  if (callback) onlineCallback = callback;
}

int roza_online(_roza_device_login_s* device) {
  constexpr int kNoDevice = -2;
  if (!device) return kNoDevice;
  Devices().Check({Text(device->uid), Text(device->user), Text(device->pwd)});
  return 0;
}

int roza_login_online(_roza_device_login_s* request) {
  constexpr int kNoDevice = -2;
  if (!request) return kNoDevice;
  const auto device = Devices().Find(Text(request->uid));
  const int channels = device ? static_cast<int>(device->channelCount()) : 0;
  return channels > 0 ? channels : ROZA_NOT_ONLINE;
}

int roza_get_channel_number(const char* uid, const char* user, const char* password) {
  constexpr seconds kLimit{10};
  constexpr uint8_t kReserved[4] = {};
  const std::atomic<bool> stop = false;
  const Connected connected = Connect(Text(uid), kLimits, stop);
  if (connected.result != 0) return ROZA_NOT_ONLINE;
  OnlineDevice device(Text(uid), connected.session, {});
  if (device.LogIn(0, {Text(user), Text(password)}, kLimit) != 0) return ROZA_NOT_ONLINE;
  const auto answer =
      device.channel(0)->Ask(IOTYPE_USER_IPCAM_GET_NVR_CHANNEL_NUMBER_REQ, kReserved, kLimit);
  device.End();
  const bool isCount = answer.message && answer.message->data.size() >= 4 &&
                       answer.message->type == IOTYPE_USER_IPCAM_GET_NVR_CHANNEL_NUMBER_RESP;
  return isCount ? static_cast<int>(base::ReadLittle32(answer.message->data.data()))
                 : ROZA_NOT_ONLINE;
}

// --- Connections

int roza_init(_roza_callback_s* callbacks) {
  const std::lock_guard lock(state().mutex);
  if (state().callbacks) return ROZA_ALREADY_INITIALIZED;
  if (!callbacks) return ROZA_NO_CALLBACKS;
  state().callbacks = *callbacks;
  Devices();
  return 0;
}

_roza_handle_s* roza_create_p2phandle(void* user) {
  {
    const std::lock_guard lock(state().mutex);
    if (!state().callbacks || !user) return nullptr;
  }
  return state().handles.Add(std::make_shared<_roza_handle_s>(user));
}

int unbind_handle(_roza_handle_s* handle) {
  for (const auto& device : Devices().All()) {
    for (const auto& channel : device->channels()) channel->Hide(handle);
  }
  return 0;
}

int roza_close_p2phandle(_roza_handle_s* handle) {
  if (!handle) return ROZA_NO_HANDLE;
  const auto removed = state().handles.Remove(handle);
  if (!removed) return ROZA_UNKNOWN_HANDLE;
  return unbind_handle(handle);
}

int roza_connect3_online(_roza_handle_s* address, const char* uid, const char*, unsigned short) {
  const auto handle = state().handles.Find(address);
  if (!handle) return ROZA_NO_HANDLE;
  if (!uid) return ROZA_BAD_ARGUMENT;
  {
    const std::lock_guard lock(handle->mutex);
    handle->uid = uid;
  }
  return FindDevice(*handle) ? 0 : ROZA_NOT_ONLINE;
}

int roza_login_online(_roza_handle_s* address, const char* user, const char* password) {
  const auto handle = state().handles.Find(address);
  if (!handle) return ROZA_NO_HANDLE;
  {
    const std::lock_guard lock(handle->mutex);
    handle->account = {Text(user), Text(password)};
  }
  return FindDevice(*handle) ? 0 : ROZA_NO_DEVICE_FOR_LOGIN;
}

int open_stream_online(_roza_handle_s* handle, int channel, int stream, int open) {
  return OpenOrClose(handle, channel, stream, open, true);
}

int roza_connect3(_roza_handle_s* handle, const char* uid, const char* address,
                  unsigned short port) {
  const int result = roza_connect3_online(handle, uid, address, port);
  return result == ROZA_NOT_ONLINE ? Devices().Connect(uid) : result;
}

int roza_login(_roza_handle_s* address, const char* user, const char* password) {
  constexpr seconds kLimit{60};
  if (const int error = roza_login_online(address, user, password); error != 0) return error;
  const auto handle = state().handles.Find(address);
  const auto device = handle ? FindDevice(*handle) : nullptr;
  if (!device) return ROZA_LOGIN_FAILED;
  return device->channel(0) ? 0 : device->LogIn(0, handle->GetAccount(), kLimit);
}

int open_stream(_roza_handle_s* address, int channel, int stream, int open) {
  constexpr seconds kLimit{10};
  const auto handle = state().handles.Find(address);
  const auto device = handle ? FindDevice(*handle) : nullptr;
  if (!device || !device->anyChannel()) return ROZA_NOT_LOGGED_IN;
  if (device->channelCount() == 0 && device->CountChannels() == 0) return ROZA_NOT_LOGGED_IN;
  const bool isThere = channel >= 0 && static_cast<unsigned>(channel) < device->channelCount();
  if (isThere && !device->channel(channel)) device->LogIn(channel, handle->GetAccount(), kLimit);
  return OpenOrClose(address, channel, stream, open, false);
}

// 0 u8 control code, 1 u8 speed, 5 u8 channel
int roza_ptz_ctrl(_roza_handle_s* address, int channel, int command, int, int speed, int) {
  constexpr char kCodes[] = {9, 1, 6, 2, 3, 26, 25, 23, 24, 21, 22, 0};
  const auto handle = state().handles.Find(address);
  if (!handle) return ROZA_NO_HANDLE;
  const auto device = FindDevice(*handle);
  const auto found = device && channel >= 0 ? device->channel(channel) : nullptr;
  if (!found) return ROZA_BAD_CHANNEL;
  const bool isKnown = command >= 0 && static_cast<size_t>(command) < std::size(kCodes);
  const std::string request{isKnown ? kCodes[command] : '\0',
                            static_cast<char>(speed),
                            0,
                            0,
                            0,
                            static_cast<char>(channel),
                            0,
                            0};
  return Send(*found, IOTYPE_USER_IPCAM_PTZ_COMMAND, request) == 0 ? 0 : ROZA_BAD_CHANNEL;
}

// --- Recordings

roza_rec_search_handle_s* roza_rec_find_file_start2(_roza_handle_s* address, unsigned channel_count,
                                                    unsigned char* channels, long start, long end,
                                                    unsigned char type) {
  const auto handle = state().handles.Find(address);
  if (!handle) return nullptr;
  return StartSearch(FindDevice(*handle), {List(channels, channel_count), start, end, type});
}

int roza_rec_find_file_count(roza_rec_search_handle_s* address) {
  const auto search = state().searches.Find(address);
  return search ? search->Count() : ROZA_NO_SEARCH;
}

roza_rec_file_list* roza_rec_find_file_next(roza_rec_search_handle_s* address) {
  const auto search = state().searches.Find(address);
  return search ? search->Next() : nullptr;
}

int roza_rec_find_file_stop2(roza_rec_search_handle_s* search) {
  return state().searches.Remove(search) ? 0 : ROZA_NO_SEARCH;
}

roza_rec_playback_handle_s* roza_rec_play_start2(_roza_handle_s* address, unsigned channel_count,
                                                 unsigned char* channels, long start, long,
                                                 unsigned char) {
  constexpr seconds kLoginLimit{20};
  const auto handle = state().handles.Find(address);
  const auto device = handle ? CheckRecorder(FindDevice(*handle)) : nullptr;
  if (!device) return nullptr;
  const auto playback = std::make_shared<roza_rec_playback_handle_s>(
      handle->GetAccount(), kLoginLimit, DeliverRecording(handle));
  for (const uint8_t channel : List(channels, channel_count)) {
    playback->Start(*device, channel, start);
  }
  return state().playbacks.Add(playback);
}

int roza_rec_play_pause(roza_rec_playback_handle_s* address) {
  if (const auto playback = state().playbacks.Find(address)) playback->Pause();
  return 0;
}

// Devices know one command for both.
int roza_rec_play_continue(roza_rec_playback_handle_s* playback) {
  return roza_rec_play_pause(playback);
}

int roza_rec_play_stop2(roza_rec_playback_handle_s* playback) {
  return state().playbacks.Remove(playback) ? 0 : ROZA_NO_PLAYBACK;
}

roza_rec_playback_handle_s* roza_rec_play_start_bad(const char* uid, long time) {
  constexpr int kChannel = 1;
  if (const auto device = CheckRecorder(Devices().Find(Text(uid)))) {
    Playback playback(device->account(), kLongLoginLimit, [](int, const MediaFrame&) {});
    playback.Start(*device, kChannel, time);
  }
  return nullptr;
}

// --- Recordings, with sessions of their own

roza_rec_search_handle_s* roza_rec_find_file_start(_roza_handle_s* address, unsigned channel_count,
                                                   unsigned char* channels, long start, long end,
                                                   unsigned char type) {
  const auto handle = state().handles.Find(address);
  if (!handle) return nullptr;
  return StartSearch(OpenOwnDevice(*handle), {List(channels, channel_count), start, end, type});
}

int roza_rec_find_file_stop(roza_rec_search_handle_s* search) {
  return roza_rec_find_file_stop2(search);
}

roza_rec_playback_handle_s* roza_rec_play_start(_roza_handle_s* address, unsigned channel_count,
                                                unsigned char* channels, long start, long,
                                                unsigned char) {
  const auto handle = state().handles.Find(address);
  if (!handle) return nullptr;
  const auto playback = std::make_shared<roza_rec_playback_handle_s>(
      handle->GetAccount(), kLongLoginLimit, DeliverRecording(handle));
  for (const uint8_t channel : List(channels, channel_count)) {
    const auto device = OpenOwnDevice(*handle);
    if (!device) continue;
    const auto started = playback->Start(*device, channel, start);
    if (started == Playback::Started::kNotLoggedIn) return nullptr;
  }
  return state().playbacks.Add(playback);
}

int roza_rec_play_stop(roza_rec_playback_handle_s* playback) {
  return roza_rec_play_stop2(playback);
}

// --- Devices on the local network

roza_lan_search_s roza_search_device(void* user) {
  constexpr int kLimitMs = 5000;
  constexpr seconds kTime{3};
  constexpr int kMost = 100;
  roza_lan_search_s found{.user_data = user};
  Devices();
  UIDL_Search_Device_Start(kLimitMs, kLimitMs);
  std::this_thread::sleep_for(kTime);
  std::vector<UIDL_LanSearchResult> devices(kMost);
  found.count = UIDL_Search_Device_Result(devices.data(), kMost, 0);
  if (found.count < 1) pluginLog(base::kLogResult, "search device fail ret : %d", found.count);
  for (int i = 0; i < found.count; ++i) {
    roza_lan_device_s& device = found.devices[i];
    std::copy_n(devices[i].uid, sizeof device.uid, device.uid);
    std::copy_n(devices[i].ip, sizeof device.ip - 1, device.ip);
    device.port = devices[i].port;
    std::copy_n(devices[i].device_name, sizeof devices[i].device_name, device.device_name);
  }
  UIDL_Search_Device_Stop();
  return found;
}
