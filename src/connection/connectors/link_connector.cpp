#include "connection/connectors/link_connector.h"

#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>
#include <vector>

#include "base/log.h"
#include "base/verify_token.h"
#include "p2p_link/vlnk.h"

namespace connection {

struct RUV2OVonnectorVLNKSDK::Device {
  ~Device() { vlnk_close(session); }

  const std::string id;
  const std::string address;
  proc_context_t* const session;
  bool connected = false;  // guarded by the directory

  std::mutex streams;   // held while a stream is opened or closed
  std::mutex searches;  // the SDK runs one search a session
};

struct RUV2OVonnectorVLNKSDK::Viewer {
  const std::shared_ptr<DeviceEvents> events;
  // Guarded by the directory:
  std::shared_ptr<Device> device;  // null before the connect and once the device is lost
  int channel = -1;                // the open one
  bool awaitsReply = false;
};

namespace {

using Device = RUV2OVonnectorVLNKSDK::Device;
using Viewer = RUV2OVonnectorVLNKSDK::Viewer;
using Receivers = std::vector<std::shared_ptr<DeviceEvents>>;

constexpr int kRefused = 2;
constexpr int kLinkFailure = -13;
constexpr int kNoDevice = -1;
constexpr int kAnyRecordType = 15;

// Who uses which session. The SDK reports a lost device while it holds locks that its functions
// need, so none of them is called under this lock, nor inside a callback.
class Directory {
 public:
  void Add(Viewer& viewer) {
    const std::lock_guard lock(mutex_);
    viewers_.push_back(&viewer);
  }

  void Remove(Viewer& viewer) {
    const std::lock_guard lock(mutex_);
    std::erase(viewers_, &viewer);
  }

  // Binds the viewer to the session of its device, if there is one, and waits for one that is still
  // connecting.
  bool Share(Viewer& viewer, const std::string& id, const std::string& address) {
    std::unique_lock lock(mutex_);
    std::shared_ptr<Device> device;
    connectEnded_.wait(lock, [&] {
      device = Find(id, address);
      return !device || device->connected;
    });
    viewer.device = device;
    return device != nullptr;
  }

  // Announces a session that is about to be connected. False: somebody else was first.
  bool Begin(const std::shared_ptr<Device>& device) {
    const std::lock_guard lock(mutex_);
    if (Find(device->id, device->address)) return false;
    devices_.push_back(device);
    return true;
  }

  // The connect is over. False if it failed or the device is lost again already.
  bool End(const std::shared_ptr<Device>& device, bool connected, Viewer& viewer) {
    const std::lock_guard lock(mutex_);
    const auto place = std::find(devices_.begin(), devices_.end(), device);
    connected = connected && place != devices_.end();
    if (connected) {
      device->connected = true;
      viewer.device = device;
    } else if (place != devices_.end()) {
      devices_.erase(place);
    }
    connectEnded_.notify_all();
    return connected;
  }

  std::shared_ptr<Device> DeviceOf(const Viewer& viewer) {
    const std::lock_guard lock(mutex_);
    return viewer.device;
  }

  void SetChannel(Viewer& viewer, int channel) {
    const std::lock_guard lock(mutex_);
    viewer.channel = channel;
  }

  bool IsShown(const Device& device, int channel) {
    const std::lock_guard lock(mutex_);
    return std::any_of(viewers_.begin(), viewers_.end(), [&](const Viewer* viewer) {
      return viewer->device.get() == &device && viewer->channel == channel;
    });
  }

  void AwaitReply(Viewer& viewer) {
    const std::lock_guard lock(mutex_);
    viewer.awaitsReply = true;
  }

  void AddReplay(proc_context_t* session, std::shared_ptr<DeviceEvents> events) {
    const std::lock_guard lock(mutex_);
    replays_[session] = std::move(events);
  }

  void RemoveReplay(proc_context_t* session) {
    const std::lock_guard lock(mutex_);
    replays_.erase(session);
  }

  // Closes the sessions of lost devices that nobody uses any more. Not for callbacks.
  void CloseLost() {
    std::vector<std::shared_ptr<Device>> lost;
    const std::lock_guard lock(mutex_);
    lost.swap(lost_);  // closed when "lost" ends, after the lock has been released
  }

  // --- For callbacks.

  Receivers ViewersOf(proc_context_t* session, int channel) {
    const std::lock_guard lock(mutex_);
    return Select([&](const Viewer& viewer) {
      return viewer.device && viewer.device->session == session && viewer.channel == channel;
    });
  }

  // Those who have asked, or all if nobody has.
  Receivers ReceiversOfReply(proc_context_t* session) {
    const std::lock_guard lock(mutex_);
    const auto uses = [&](const Viewer& viewer) {
      return viewer.device && viewer.device->session == session;
    };
    Receivers asked =
        Select([&](const Viewer& viewer) { return uses(viewer) && viewer.awaitsReply; });
    if (asked.empty()) return Select(uses);
    for (Viewer* viewer : viewers_) {
      if (uses(*viewer)) viewer->awaitsReply = false;
    }
    return asked;
  }

  Receivers Lose(proc_context_t* session) {
    const std::lock_guard lock(mutex_);
    const auto place = std::find_if(devices_.begin(), devices_.end(),
                                    [&](const auto& device) { return device->session == session; });
    if (place == devices_.end()) return {};
    const std::shared_ptr<Device> device = *place;
    devices_.erase(place);
    lost_.push_back(device);

    Receivers users = Select([&](const Viewer& viewer) { return viewer.device == device; });
    for (Viewer* viewer : viewers_) {
      if (viewer->device == device) viewer->device = nullptr;
    }
    return users;
  }

  std::shared_ptr<DeviceEvents> ReceiverOfReplay(proc_context_t* session) {
    const std::lock_guard lock(mutex_);
    const auto found = replays_.find(session);
    return found == replays_.end() ? nullptr : found->second;
  }

 private:
  // By the id, else by the address.
  std::shared_ptr<Device> Find(const std::string& id, const std::string& address) const {
    for (const auto& device : devices_) {
      if (!id.empty() && device->id == id) return device;
    }
    for (const auto& device : devices_) {
      if (!address.empty() && device->address == address) return device;
    }
    return nullptr;
  }

  template <class Condition>
  Receivers Select(Condition condition) const {
    Receivers selected;
    for (const Viewer* viewer : viewers_) {
      if (condition(*viewer)) selected.push_back(viewer->events);
    }
    return selected;
  }

  std::mutex mutex_;
  std::condition_variable connectEnded_;
  // Guarded by mutex_:
  std::vector<std::shared_ptr<Device>> devices_;  // connecting or connected
  std::vector<std::shared_ptr<Device>> lost_;
  std::vector<Viewer*> viewers_;
  std::map<proc_context_t*, std::shared_ptr<DeviceEvents>> replays_;
};

Directory& directory() {
  static auto& all = *new Directory;  // the SDK's threads live until the process ends
  return all;
}

std::string_view Text(const void* data, uint64_t size) {
  return {static_cast<const char*>(data), data ? size : 0};
}

DeviceFrame Frame(uint32_t type, const void* data, uint64_t size, uint32_t channel, uint64_t ms,
                  const char* codec) {
  return {.type = static_cast<int>(type),
          .data = {static_cast<const uint8_t*>(data), data ? size : 0},
          .ms = ms,
          .channel = static_cast<int>(channel),
          .codec = codec ? codec : ""};
}

void OnReply(proc_context_t* session, std::string_view data) {
  for (const auto& events : directory().ReceiversOfReply(session)) {
    events->OnVconRecv(nullptr, data);
  }
}

vlnk_callbacks_t Callbacks() {
  vlnk_callbacks_t callbacks{};
  // Results reach the connection as results of the calls.
  callbacks.on_connect = [](proc_context_t*, void*, const char*) {};
  callbacks.on_login_result = [](proc_context_t*, void*, int32_t) {};
  callbacks.on_close_stream = [](proc_context_t*, void*, uint32_t, uint32_t, int32_t) {};
  callbacks.on_open_stream = [](proc_context_t*, void*, uint32_t channel, uint32_t stream,
                                int32_t status, const char*) {
    if (status == 0) return;
    base::pluginLog(base::kLogResult, "[connection] the device refuses channel %u, stream %u: %d",
                    channel, stream, status);
  };

  callbacks.on_disconnect = [](proc_context_t* session, void*, int32_t reason) {
    for (const auto& events : directory().Lose(session)) events->OnDisconnect(reason);
  };
  callbacks.on_live_frame = [](proc_context_t* session, void*, uint32_t type, void* data,
                               uint64_t size, uint32_t channel, uint64_t ms, uint32_t, uint32_t,
                               uint32_t, uint32_t, uint32_t, const char* codec) {
    for (const auto& events : directory().ViewersOf(session, static_cast<int>(channel))) {
      events->OnRecvFrame(Frame(type, data, size, channel, ms, codec));
    }
  };
  callbacks.on_replay_frame = [](proc_context_t* session, void*, uint32_t type, void* data,
                                 uint64_t size, uint32_t channel, uint64_t ms, uint32_t, uint32_t,
                                 uint32_t, uint32_t, uint32_t, uint32_t, const char* codec) {
    if (const auto events = directory().ReceiverOfReplay(session)) {
      events->OnRecvRecFrame(Frame(type, data, size, channel, ms, codec));
    }
  };
  callbacks.on_vcon_data = [](proc_context_t* session, void*, uint32_t, const void* data,
                              uint64_t size) { OnReply(session, Text(data, size)); };
  callbacks.on_remote_setup = [](proc_context_t* session, void*, const void* data, uint64_t size) {
    OnReply(session, Text(data, size));
  };
  return callbacks;
}

void InitialiseSdk() {
  static const int result = [] {
    const vlnk_callbacks_t callbacks = Callbacks();
    return vlnk_init(&callbacks);
  }();
  if (result != 0) base::pluginLog(base::kLogResult, "[connection] P2P link SDK not ready");
}

// Connects the viewer to its device, over the session that is there or a new one. "connect" does
// the latter; "shared" tells that the session was there.
template <class Connect>
int Join(Viewer& viewer, const std::string& id, const std::string& address, bool& shared,
         Connect connect) {
  directory().CloseLost();
  while (true) {
    shared = directory().Share(viewer, id, address);
    if (shared) return 0;

    proc_context_t* session = vlnk_create(nullptr);
    if (!session) return kLinkFailure;
    const std::shared_ptr<Device> device(
        new Device{.id = id, .address = address, .session = session});
    if (!directory().Begin(device)) continue;
    const int result = connect(session);
    if (directory().End(device, result == 0, viewer)) return 0;
    return result != 0 ? result : kLinkFailure;
  }
}

}  // namespace

RUV2OVonnectorVLNKSDK::RUV2OVonnectorVLNKSDK(std::shared_ptr<DeviceEvents> events)
    : viewer_(new Viewer{.events = std::move(events)}) {
  InitialiseSdk();
  directory().Add(*viewer_);
}

RUV2OVonnectorVLNKSDK::~RUV2OVonnectorVLNKSDK() {
  playBackStop();
  directory().Remove(*viewer_);
  directory().CloseLost();
}

int RUV2OVonnectorVLNKSDK::connect2(const std::string& id, const std::string& address,
                                    uint16_t port, const std::string& token) {
  id_ = id;
  address_ = address;
  port_ = port;
  token_ = token;
  bool shared = false;
  const int result = Join(*viewer_, id, address, shared, [&](proc_context_t* session) {
    return vlnk_connect2(session, id.c_str(), address.c_str(), port, token.c_str());
  });
  if (!shared) return result;

  // Somebody else's log-in on this session says nothing about this token.
  const auto login = base::VerifyDecode(token, VLNK_LONGEST_NAME);
  return login ? loginP2P(login->user, login->password) : kRefused;
}

int RUV2OVonnectorVLNKSDK::connect3(const std::string& id, const std::string& address,
                                    uint16_t port) {
  id_ = id;
  address_ = address;
  port_ = port;
  bool shared = false;
  return Join(*viewer_, id, address, shared, [&](proc_context_t* session) {
    return vlnk_connect(session, id.c_str(), address.c_str(), port);
  });
}

int RUV2OVonnectorVLNKSDK::loginP2P(const std::string& user, const std::string& password) {
  user_ = user;
  password_ = password;
  const auto device = directory().DeviceOf(*viewer_);
  return device ? vlnk_login(device->session, user.c_str(), password.c_str()) : kNoDevice;
}

int RUV2OVonnectorVLNKSDK::openChannel(int channel, int stream, bool open) {
  const auto device = directory().DeviceOf(*viewer_);
  if (!device) return kNoDevice;
  const std::lock_guard lock(device->streams);
  directory().SetChannel(*viewer_, open ? channel : -1);
  if (open) return vlnk_open_stream(device->session, channel, stream);
  if (directory().IsShown(*device, channel)) return 0;  // in somebody else's window
  return vlnk_close_stream(device->session, channel, stream);
}

int RUV2OVonnectorVLNKSDK::ptzCtrl(int channel, int action, bool, int param1, int param2) {
  const auto device = directory().DeviceOf(*viewer_);
  return device ? vlnk_ptz_ctrl(device->session, channel, action, param1, param2) : kNoDevice;
}

void* RUV2OVonnectorVLNKSDK::vconCreate(const char*) {
  return viewer_.get();  // requests need no channel of their own
}

int RUV2OVonnectorVLNKSDK::vconSend(void*, std::string_view data) {
  const auto device = directory().DeviceOf(*viewer_);
  if (!device) return kNoDevice;
  directory().AwaitReply(*viewer_);
  return vlnk_remote_setup(device->session, data.data(), data.size());
}

void RUV2OVonnectorVLNKSDK::vconDestroy(void*) {}

int RUV2OVonnectorVLNKSDK::call(int channel) {
  const auto device = directory().DeviceOf(*viewer_);
  return device ? vlnk_vop2p_call(device->session, channel) : kNoDevice;
}

int RUV2OVonnectorVLNKSDK::hangup() {
  const auto device = directory().DeviceOf(*viewer_);
  return device ? vlnk_vop2p_hangup(device->session) : kNoDevice;
}

int RUV2OVonnectorVLNKSDK::talkSend(const TalkPacket& packet) {
  const auto device = directory().DeviceOf(*viewer_);
  if (!device) return kNoDevice;
  return vlnk_vop2p_send(device->session, packet.data.data(), packet.data.size(), packet.ms,
                         packet.codec.c_str(), packet.sampleRate, packet.sampleWidth,
                         packet.channels, packet.compressionRatio);
}

bool RUV2OVonnectorVLNKSDK::findFiles(int channel, int start, int end,
                                      const std::function<void(const Recording&)>& found) {
  const auto device = directory().DeviceOf(*viewer_);
  if (!device) return false;
  const std::lock_guard lock(device->searches);
  const uint8_t channels[] = {static_cast<uint8_t>(channel)};
  replay_search_context_t* search =
      vlnk_rec_find_file_start(device->session, 1, channels, start, end, kAnyRecordType);
  if (!search) return false;
  while (const replay_page_t* page = vlnk_rec_find_file_next(search)) {
    if (page->count == 0) break;
    for (const replay_record& record : std::span(page->records, page->count)) {
      found({.start = record.begin_time,
             .end = record.end_time,
             .type = static_cast<uint8_t>(record.type)});
    }
  }
  vlnk_rec_find_file_stop(search);
  return true;
}

proc_context_t* RUV2OVonnectorVLNKSDK::OpenReplaySession() {
  proc_context_t* session = vlnk_create(nullptr);
  if (!session) return nullptr;
  int result = 0;
  if (!token_.empty()) {
    result = vlnk_connect2(session, id_.c_str(), address_.c_str(), port_, token_.c_str());
  } else {
    result = vlnk_connect(session, id_.c_str(), address_.c_str(), port_);
    if (result == 0) result = vlnk_login(session, user_.c_str(), password_.c_str());
  }
  if (result == 0) return session;
  base::pluginLog(base::kLogResult, "[connection] no session for the playback: %d", result);
  vlnk_close(session);
  return nullptr;
}

bool RUV2OVonnectorVLNKSDK::playBackStart(int channel, int start, int end) {
  replaySession_ = OpenReplaySession();
  if (!replaySession_) return false;
  directory().AddReplay(replaySession_, viewer_->events);
  const uint8_t channels[] = {static_cast<uint8_t>(channel)};
  replay_ = vlnk_rec_play_start(replaySession_, 1, channels, start, end, kAnyRecordType);
  if (!replay_) playBackStop();
  return replay_ != nullptr;
}

int RUV2OVonnectorVLNKSDK::playBackPause() {
  return replay_ ? vlnk_rec_play_pause(replay_) : kNoDevice;
}

int RUV2OVonnectorVLNKSDK::playBackContinue() {
  return replay_ ? vlnk_rec_play_continue(replay_) : kNoDevice;
}

void RUV2OVonnectorVLNKSDK::playBackStop() {
  if (!replaySession_) return;
  directory().RemoveReplay(replaySession_);
  if (replay_) vlnk_rec_play_stop(replay_);
  vlnk_close(replaySession_);
  replay_ = nullptr;
  replaySession_ = nullptr;
}

}  // namespace connection
