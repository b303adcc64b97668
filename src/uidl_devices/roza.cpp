#include "roza.h"

#include <algorithm>
#include <thread>

#include "base/bytes.h"
#include "base/gate.h"
#include "base/handles.h"
#include "base/log.h"
#include "base/never_destroyed_singleton.h"
#include "base/text_format.h"
#include "uidl.h"
#include "uidl_devices/process_devices.h"
#include "uidl_devices/recordings.h"

using namespace uidl;

// The object behind an application's handle. It stores the device that the application has
// selected, and the account for this device.
struct _roza_handle_s {
  explicit _roza_handle_s(void* user) : user(user) {}

  void* const user;
  base::Gate gate;  // lets roza_close_p2phandle wait for running callbacks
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
using base::TextOrEmpty;
using std::chrono::seconds;

constexpr seconds kOwnSessionLoginTimeout{60};
constexpr seconds kPlaybackLoginTimeout{30};

template <size_t Size>
std::string Text(const char (&field)[Size]) {
  return {field, std::find(field, field + Size, '\0')};
}

struct State {
  std::mutex mutex;
  std::optional<_roza_callback_s> callbacks;  // guarded by mutex

  base::Handles<_roza_handle_s> handles{256};
  base::Handles<roza_rec_search_handle_s> searches;
  base::Handles<roza_rec_playback_handle_s> playbacks;

  _roza_callback_s GetCallbacks() {
    const std::lock_guard lock(mutex);
    return callbacks.value_or(_roza_callback_s{});
  }
};

State& state() {
  return base::NeverDestroyedSingleton<State>();
}

std::shared_ptr<OnlineDevice> FindDevice(_roza_handle_s& handle) {
  return GetSharedOnlineDevices().FindOnlineDevice(handle.GetUid());
}

// Returns a function that passes live frames to the application's on_frame callback.
MediaReader::OnFrame MakeFrameHandler(std::shared_ptr<_roza_handle_s> handle) {
  return [handle = std::move(handle)](const MediaFrame& frame) {
    const auto callback = state().GetCallbacks().on_frame;
    if (!callback) return;
    handle->gate.RunIfOpen([&] {
      callback(handle.get(), handle->user, frame.type, const_cast<uint8_t*>(frame.data.data()),
               static_cast<int>(frame.data.size()), frame.timeMs, frame.width, frame.height,
               frame.type == base::kSound ? frame.sampleRate : frame.value, frame.sampleWidth,
               frame.channels, const_cast<char*>(frame.codec.c_str()));
    });
  };
}

Playback::OnFrame MakeRecordingFrameHandler(std::shared_ptr<_roza_handle_s> handle) {
  return [handle = std::move(handle)](int channel, const MediaFrame& frame) {
    constexpr unsigned kAtTheEnd = 100;
    const auto callback = state().GetCallbacks().on_record_frame;
    if (!callback) return;
    const bool isSound = frame.type == base::kSound;
    handle->gate.RunIfOpen([&] {
      callback(handle.get(), frame.type, handle->user, const_cast<uint8_t*>(frame.data.data()),
               static_cast<int>(frame.data.size()), channel, frame.timeMs,
               isSound ? 0 : frame.width, isSound ? 0 : frame.height,
               isSound ? frame.sampleRate : frame.value, frame.sampleWidth,
               static_cast<unsigned char>(frame.channels), frame.isEnd ? kAtTheEnd : kAtTheEnd - 1,
               frame.codec.c_str());
    });
  };
}

int OpenOrCloseStream(_roza_handle_s* address, int channel, int stream, int open,
                      bool sendsPrestart) {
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
  return open == 1 ? found->OpenStream(stream, address, MakeFrameHandler(handle), sendsPrestart)
                   : found->CloseStream(address);
}

// Returns the device if it is logged in on at least one channel. Otherwise logs the reason and
// returns null.
std::shared_ptr<OnlineDevice> CheckLoggedIn(std::shared_ptr<OnlineDevice> device) {
  if (device && device->anyChannel()) return device;
  pluginLog(base::kLogResult, device ? "not get session" : "not get device");
  return nullptr;
}

roza_rec_search_handle_s* StartSearch(std::shared_ptr<OnlineDevice> device,
                                      RecordingFilter filter) {
  if (!CheckLoggedIn(device)) return nullptr;
  return state().searches.AddAndGetAddress(
      std::make_shared<roza_rec_search_handle_s>(std::move(device), std::move(filter)));
}

std::vector<uint8_t> MakeChannelList(const unsigned char* channels, unsigned count) {
  return {channels, channels + (channels ? count : 0)};
}

}  // namespace

// --- Online check

void initCallBack(_roza_callback_online_s callback) {
  if (callback) SetOnlineCallback(OnlineListener::kApplication, callback);
}

int roza_online(_roza_device_login_s* device) {
  constexpr int kNoDevice = -2;
  if (!device) return kNoDevice;
  GetSharedOnlineDevices().StartConnecting(
      {Text(device->uid), Text(device->user), Text(device->pwd)});
  return 0;
}

int roza_login_online(_roza_device_login_s* request) {
  constexpr int kNoDevice = -2;
  if (!request) return kNoDevice;
  const auto device = GetSharedOnlineDevices().FindOnlineDevice(Text(request->uid));
  const int channels = device ? static_cast<int>(device->channelCount()) : 0;
  return channels > 0 ? channels : ROZA_NOT_ONLINE;
}

int roza_get_channel_number(const char* uid, const char* user, const char* password) {
  constexpr uint32_t IOTYPE_USER_IPCAM_GET_NVR_CHANNEL_NUMBER_REQ = 0x05A4;
  constexpr uint32_t IOTYPE_USER_IPCAM_GET_NVR_CHANNEL_NUMBER_RESP = 0x05A5;
  constexpr seconds kLimit{10};
  const auto device =
      ConnectWithOwnSession(TextOrEmpty(uid), {TextOrEmpty(user), TextOrEmpty(password)}, kLimit);
  if (!device) return ROZA_NOT_ONLINE;
  const auto answer = device->channel(0)->SendRequest(IOTYPE_USER_IPCAM_GET_NVR_CHANNEL_NUMBER_REQ,
                                                      std::string(4, '\0'), kLimit);
  const bool isCount = answer.message && answer.message->data.size() >= 4 &&
                       answer.message->type == IOTYPE_USER_IPCAM_GET_NVR_CHANNEL_NUMBER_RESP;
  return isCount ? static_cast<int>(base::ReadLittleEndian32(answer.message->data.data()))
                 : ROZA_NOT_ONLINE;
}

// --- Connections

int roza_init(_roza_callback_s* callbacks) {
  const std::lock_guard lock(state().mutex);
  if (state().callbacks) return ROZA_ALREADY_INITIALIZED;
  if (!callbacks) return ROZA_NO_CALLBACKS;
  state().callbacks = *callbacks;
  GetSharedOnlineDevices();
  return 0;
}

_roza_handle_s* roza_create_p2phandle(void* user) {
  {
    const std::lock_guard lock(state().mutex);
    if (!state().callbacks || !user) return nullptr;
  }
  return state().handles.AddAndGetAddress(std::make_shared<_roza_handle_s>(user));
}

int unbind_handle(_roza_handle_s* handle) {
  if (handle) GetSharedOnlineDevices().RemoveViewer(handle);
  return 0;
}

int roza_close_p2phandle(_roza_handle_s* handle) {
  if (!handle) return ROZA_NO_HANDLE;
  const auto removed = state().handles.Remove(handle);
  if (!removed) return ROZA_UNKNOWN_HANDLE;
  // Playbacks and live video of this handle may still be running. Closing the gate prevents them
  // from calling the application again.
  removed->gate.CloseAndWaitForCallbacks();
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
    handle->account = {TextOrEmpty(user), TextOrEmpty(password)};
  }
  return FindDevice(*handle) ? 0 : ROZA_NO_DEVICE_FOR_LOGIN;
}

int open_stream_online(_roza_handle_s* handle, int channel, int stream, int open) {
  return OpenOrCloseStream(handle, channel, stream, open, true);
}

int roza_connect3(_roza_handle_s* handle, const char* uid, const char* address,
                  unsigned short port) {
  const int result = roza_connect3_online(handle, uid, address, port);
  return result == ROZA_NOT_ONLINE ? GetSharedOnlineDevices().ConnectWithoutLogin(uid) : result;
}

int roza_login(_roza_handle_s* address, const char* user, const char* password) {
  constexpr seconds kLimit{60};
  if (const int error = roza_login_online(address, user, password); error != 0) return error;
  const auto handle = state().handles.Find(address);
  const auto device = handle ? FindDevice(*handle) : nullptr;
  if (!device) return ROZA_LOGIN_FAILED;
  const Account account = handle->GetAccount();
  if (!device->anyChannel()) {
    if (const int error = device->LogIn(0, account, kLimit); error != 0) return error;
  }
  for (unsigned channel = 0; channel < device->channelCount(); ++channel) {
    if (!device->channel(channel)) device->LogIn(channel, account, kLimit);
  }
  return 0;
}

int open_stream(_roza_handle_s* address, int channel, int stream, int open) {
  constexpr seconds kLimit{10};
  const auto handle = state().handles.Find(address);
  const auto device = handle ? FindDevice(*handle) : nullptr;
  if (!device || !device->anyChannel()) return ROZA_NOT_LOGGED_IN;
  if (device->channelCount() == 0 && device->QueryChannelCount() == 0) return ROZA_NOT_LOGGED_IN;
  const bool isThere = channel >= 0 && static_cast<unsigned>(channel) < device->channelCount();
  if (isThere && !device->channel(channel)) device->LogIn(channel, handle->GetAccount(), kLimit);
  return OpenOrCloseStream(address, channel, stream, open, false);
}

int roza_ptz_ctrl(_roza_handle_s* address, int channel, int command, int, int speed, int) {
  const auto handle = state().handles.Find(address);
  if (!handle) return ROZA_NO_HANDLE;
  const auto device = FindDevice(*handle);
  const auto found = device ? device->channel(channel) : nullptr;
  return found && found->MoveCamera(command, speed) == 0 ? 0 : ROZA_BAD_CHANNEL;
}

// --- Recordings

roza_rec_search_handle_s* roza_rec_find_file_start2(_roza_handle_s* address, unsigned channel_count,
                                                    unsigned char* channels, long start, long end,
                                                    unsigned char type) {
  const auto handle = state().handles.Find(address);
  if (!handle) return nullptr;
  return StartSearch(FindDevice(*handle),
                     {MakeChannelList(channels, channel_count), start, end, type});
}

int roza_rec_find_file_count(roza_rec_search_handle_s* address) {
  const auto search = state().searches.Find(address);
  return search ? search->CountRecordings() : ROZA_NO_SEARCH;
}

roza_rec_file_list* roza_rec_find_file_next(roza_rec_search_handle_s* address) {
  const auto search = state().searches.Find(address);
  roza_rec_file_list* const files = search ? search->RequestNextRecordings() : nullptr;
  // Another thread may have stopped the search meanwhile. The list is then no longer valid, because
  // it belongs to the search.
  return state().searches.Find(address) ? files : nullptr;
}

int roza_rec_find_file_stop2(roza_rec_search_handle_s* search) {
  return state().searches.Remove(search) ? 0 : ROZA_NO_SEARCH;
}

roza_rec_playback_handle_s* roza_rec_play_start2(_roza_handle_s* address, unsigned channel_count,
                                                 unsigned char* channels, long start, long,
                                                 unsigned char) {
  constexpr seconds kLoginLimit{20};
  const auto handle = state().handles.Find(address);
  const auto device = handle ? CheckLoggedIn(FindDevice(*handle)) : nullptr;
  if (!device) return nullptr;
  const auto playback = std::make_shared<roza_rec_playback_handle_s>(
      handle->GetAccount(), kLoginLimit, MakeRecordingFrameHandler(handle));
  for (const uint8_t channel : MakeChannelList(channels, channel_count)) {
    playback->StartPlaying(*device, channel, start);
  }
  return state().playbacks.AddAndGetAddress(playback);
}

int roza_rec_play_pause(roza_rec_playback_handle_s* address) {
  if (const auto playback = state().playbacks.Find(address)) playback->TogglePause();
  return 0;
}

// Devices use the same command to pause a playback and to continue it.
int roza_rec_play_continue(roza_rec_playback_handle_s* playback) {
  return roza_rec_play_pause(playback);
}

int roza_rec_play_stop2(roza_rec_playback_handle_s* playback) {
  return state().playbacks.Remove(playback) ? 0 : ROZA_NO_PLAYBACK;
}

roza_rec_playback_handle_s* roza_rec_play_start_bad(const char* uid, long time) {
  constexpr int kChannel = 1;
  if (const auto device =
          CheckLoggedIn(GetSharedOnlineDevices().FindOnlineDevice(TextOrEmpty(uid)))) {
    Playback playback(device->account(), kPlaybackLoginTimeout, [](int, const MediaFrame&) {});
    playback.StartPlaying(*device, kChannel, time);
  }
  return nullptr;
}

// --- Separate sessions

roza_rec_search_handle_s* roza_rec_find_file_start(_roza_handle_s* address, unsigned channel_count,
                                                   unsigned char* channels, long start, long end,
                                                   unsigned char type) {
  const auto handle = state().handles.Find(address);
  if (!handle) return nullptr;
  return StartSearch(
      ConnectWithOwnSession(handle->GetUid(), handle->GetAccount(), kOwnSessionLoginTimeout),
      {MakeChannelList(channels, channel_count), start, end, type});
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
      handle->GetAccount(), kPlaybackLoginTimeout, MakeRecordingFrameHandler(handle));
  for (const uint8_t channel : MakeChannelList(channels, channel_count)) {
    const auto device =
        ConnectWithOwnSession(handle->GetUid(), handle->GetAccount(), kOwnSessionLoginTimeout);
    if (!device) continue;
    const auto started = playback->StartPlaying(*device, channel, start);
    if (started == Playback::StartResult::kLoginFailed) return nullptr;
  }
  return state().playbacks.AddAndGetAddress(playback);
}

int roza_rec_play_stop(roza_rec_playback_handle_s* playback) {
  return roza_rec_play_stop2(playback);
}

// --- LAN search

roza_lan_search_s roza_search_device(void* user) {
  constexpr int kLimitMs = 5000;
  constexpr seconds kTime{3};
  constexpr int kMost = 100;
  roza_lan_search_s found{.user_data = user};
  GetSharedOnlineDevices();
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
