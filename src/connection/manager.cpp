#include "connection/manager.h"

#include <system_error>
#include <utility>

#include "base/log.h"
#include "connection/connection.h"

using connection::Device;
using connection::KEConnect;
using connection::Player;
using connection::StreamMode;

struct ConnectManager2::struct_keconnect2 {
  struct_keconnect2(connection::Events& events, const connection::Environment& environment)
      : connection(reinterpret_cast<long>(this), events, environment) {}

  // The number of the window that shows the connection's video, or -1. Connect replaces this
  // object, so that late events of the previous device don't contain the window of the new device.
  SharedWindowIndex window = std::make_shared<std::atomic<int>>(-1);
  int channel = 1;
  std::pair<int, int> liveVideo;  // the channel and the stream that were opened last
  bool isRecordingRequested = false;
  bool isVideoRequested = false;
  KEConnect connection;
};

ConnectManager2::ConnectManager2(connection::Events& events, connection::Environment environment)
    : events_(events), environment_(std::move(environment)) {}

ConnectManager2::~ConnectManager2() {
  std::map<long, ConnectionEntry> entries;
  {
    const std::lock_guard lock(mutex_);
    entries.swap(connections_);
  }
  for (const auto& [conn, entry] : entries) entry->connection.StopSendingEvents();
}

long ConnectManager2::CreateConnector() {
  ConnectionEntry entry;
  try {
    entry = std::make_unique<struct_keconnect2>(events_, environment_);
  } catch (const std::system_error& error) {
    base::pluginLog(base::kLogResult, "[connection] can't begin another one: %s", error.what());
    return 0;
  }
  const long conn = reinterpret_cast<long>(entry.get());
  const std::lock_guard lock(mutex_);
  connections_[conn] = std::move(entry);
  return conn;
}

void ConnectManager2::DestroyConnector(long conn) {
  // Declared before the lock, so that the connections are deleted after mutex_ is unlocked. Their
  // destructors wait for running event handlers, and these handlers may need mutex_.
  std::vector<ConnectionEntry> destroyed;
  const std::lock_guard lock(mutex_);
  if (!connection::DecodeThread::IsOnDecodeThread()) destroyed.swap(destroyedConnections_);
  auto found = connections_.extract(conn);
  if (!found) return;
  found.mapped()->connection.StopSendingEvents();
  found.mapped()->connection.Disconnect();
  // Event handlers run on decode threads, and a decode thread can't delete its own connection. So
  // if this is a decode thread, another thread deletes the connection later.
  (connection::DecodeThread::IsOnDecodeThread() ? destroyedConnections_ : destroyed)
      .push_back(std::move(found.mapped()));
}

// Calls the function with the connection that has this handle, if it exists. mutex_ is locked
// during the call.
template <class Function>
void ConnectManager2::CallWithConnection(long conn, Function function) {
  const std::lock_guard lock(mutex_);
  if (const auto found = connections_.find(conn); found != connections_.end())
    function(*found->second);
}

std::shared_ptr<Device> ConnectManager2::FindDevice(long conn) {
  std::shared_ptr<Device> device;
  CallWithConnection(conn,
                     [&](struct_keconnect2& entry) { device = entry.connection.GetDevice(); });
  return device;
}

void ConnectManager2::Connect(const std::string& connectString, const std::string& credentials,
                              long conn) {
  CallWithConnection(conn, [&](struct_keconnect2& entry) {
    entry.window = std::make_shared<std::atomic<int>>(-1);
    entry.connection.Connect(connectString, credentials, entry.window);
  });
}

void ConnectManager2::Disconnect(long conn) {
  CallWithConnection(conn, [](struct_keconnect2& entry) {
    entry.connection.Disconnect();
    entry.isRecordingRequested = entry.isVideoRequested = false;
  });
}

// Waits without locking mutex_, because the running event handler may need mutex_.
void ConnectManager2::WaitForRunningEventHandler(long conn) {
  KEConnect* connection = nullptr;
  CallWithConnection(conn, [&](struct_keconnect2& entry) { connection = &entry.connection; });
  if (connection) connection->WaitForRunningEventHandler();
}

// Assigns the window to a connection. The connection that has used the window before loses it.
void ConnectManager2::AssignWindow(struct_keconnect2& newConnection, int window) {
  windowOwners_.erase(*newConnection.window);
  SharedWindowIndex& shown = windowOwners_[window];
  if (shown) *shown = -1;
  shown = newConnection.window;
  *shown = window;
}

void ConnectManager2::OpenChannel(int stream, int channel, int window, long conn) {
  if (channel < 0) return;
  CallWithConnection(conn, [&](struct_keconnect2& entry) {
    AssignWindow(entry, window);
    entry.channel = channel;
    entry.liveVideo = {channel, stream};
    entry.isVideoRequested = true;
    if (const auto device = entry.connection.GetDevice()) device->OpenChannel(channel, stream);
  });
}

void ConnectManager2::CloseChannel(long conn) {
  CallWithConnection(conn, [](struct_keconnect2& entry) {
    entry.isVideoRequested = false;
    if (const auto device = entry.connection.GetDevice()) device->CloseChannel();
  });
}

void ConnectManager2::LivePause() {
  const std::lock_guard lock(mutex_);
  for (const auto& [conn, entry] : connections_) {
    if (const auto device = entry->connection.GetDevice()) device->PauseLiveVideo();
  }
}

void ConnectManager2::LiveResume() {
  const std::lock_guard lock(mutex_);
  for (const auto& [conn, entry] : connections_) {
    if (const auto device = entry->connection.GetDevice()) device->ResumeLiveVideo();
  }
}

void ConnectManager2::SearchRec(int start, int end, int channel, long conn) {
  if (channel < 0) return;
  base::pluginLog(base::kLogDetail, "startTime = %d, endTime  = %d, channel = %d", start, end,
                  channel);
  if (const auto device = FindDevice(conn)) device->SearchRec(start, end, channel);
}

void ConnectManager2::StartPlayback(int start, int end, int channel, int window, long conn) {
  if (channel < 0) return;
  CallWithConnection(conn, [&](struct_keconnect2& entry) {
    AssignWindow(entry, window);
    entry.channel = channel;
    entry.isVideoRequested = true;
    if (const auto device = entry.connection.GetDevice()) {
      device->StartPlayback(start, end, channel);
    }
  });
}

void ConnectManager2::StopPlayback(long conn) {
  if (const auto device = FindDevice(conn)) device->StopPlayback();
}

void ConnectManager2::PausePlayback(long conn) {
  if (const auto device = FindDevice(conn)) device->SetPlaybackPaused(true);
}

void ConnectManager2::ResumePlayback(long conn) {
  if (const auto device = FindDevice(conn)) device->SetPlaybackPaused(false);
}

void ConnectManager2::DownloadStartPlayback(int start, int end, int channel, long conn) {
  if (channel < 0) return;
  base::pluginLog(base::kLogDetail, "HandleConnect DoDownloadStartPlayback conn = %ld", conn);
  CallWithConnection(conn, [&](struct_keconnect2& entry) {
    entry.channel = channel;
    if (const auto device = entry.connection.GetDevice()) {
      entry.connection.OnDownloadRequested();
      device->DownloadStartPlayback(start, end, channel);
    }
  });
}

void ConnectManager2::DownloadStopPlayback(long conn) {
  StopPlayback(conn);
}

void ConnectManager2::DecoderPause(long conn) {
  if (const auto device = FindDevice(conn)) device->SetPictureFrozen(true);
}

void ConnectManager2::DecoderResume(long conn) {
  if (const auto device = FindDevice(conn)) device->SetPictureFrozen(false);
}

bool ConnectManager2::CaptureImage(const std::string& path, bool fullSize, long conn) {
  base::pluginLog(base::kLogDetail, "ConnectManager2::CaptureImage");
  bool isAccepted = false;
  CallWithConnection(conn, [&](struct_keconnect2& entry) {
    isAccepted = entry.connection.GetDevice() != nullptr;
    entry.connection.PostToPlayer([=](Player& player) { player.CaptureImage(path, fullSize); });
  });
  return isAccepted;
}

bool ConnectManager2::CaptureCurImage(const std::string& path, long conn) {
  bool isAccepted = false;
  CallWithConnection(conn, [&](struct_keconnect2& entry) {
    isAccepted = entry.connection.GetDevice() != nullptr;
    entry.connection.PostToPlayer([=](Player& player) { player.CaptureCurImage(path); });
  });
  return isAccepted;
}

bool ConnectManager2::StartRecord(const std::string& path, long conn) {
  base::pluginLog(base::kLogDetail, "ConnectManager2::StartRecord, filename:%s, conn:%ld",
                  path.c_str(), conn);
  bool isAccepted = false;
  CallWithConnection(conn, [&](struct_keconnect2& entry) {
    isAccepted = entry.connection.GetDevice() != nullptr;
    // Without a device, don't start a recording. It would wait for video, and would then contain
    // the video of the next device that the page connects to.
    if (!isAccepted) return;
    entry.isRecordingRequested = true;
    entry.connection.PostToPlayer([=](Player& player) { player.StartRecord(path); }, true);
  });
  return isAccepted;
}

void ConnectManager2::StopRecord(long conn) {
  CallWithConnection(conn, [](struct_keconnect2& entry) {
    entry.isRecordingRequested = false;
    entry.connection.PostToPlayer([](Player& player) { player.StopRecord(); });
  });
}

void ConnectManager2::UpdateCircleCenter(int radius, int x, int y, long conn) {
  CallWithConnection(conn, [&](struct_keconnect2& entry) {
    const media::LensCircle circle{.x = x, .y = y, .radius = radius};
    entry.connection.PostToPlayer([=](Player& player) { player.SetUserLensCircle(circle); });
  });
}

int ConnectManager2::PtzCtrl(int command, int channel, long conn) {
  return PtzCtrl2(command, channel, 1, 0, conn);
}

int ConnectManager2::PtzCtrl2(int command, int channel, int speedOrPreset, int extraParameter,
                              long conn) {
  const auto device = FindDevice(conn);
  if (!device || channel < 0) return -1;
  device->CtrlPTZ(command, channel, true, speedOrPreset, extraParameter);
  return 0;
}

int ConnectManager2::StopPTZ(int channel, long conn) {
  const auto device = FindDevice(conn);
  if (!device || channel < 0) return -1;
  device->CtrlPTZ(0, channel, false, 1, 0);
  return 0;
}

void ConnectManager2::SendData(std::string_view data, long conn) {
  if (const auto device = FindDevice(conn)) device->SendData(data);
}

int ConnectManager2::OperateDeviceFile(int operation, int argument, std::string_view name,
                                       long conn) {
  const auto device = FindDevice(conn);
  if (device) device->OperateDeviceFile(operation, argument, name);
  return device ? 0 : -1;
}

int ConnectManager2::Call(int channel, long conn) {
  const auto device = FindDevice(conn);
  return device ? device->Call(channel) : -1;
}

int ConnectManager2::SendAudioPacket(const base::DeviceFrame& sound, long conn) {
  const auto device = FindDevice(conn);
  return device ? device->SendAudioPacket(sound) : -1;
}

int ConnectManager2::HangUp(long conn) {
  const auto device = FindDevice(conn);
  return device ? device->HangUp() : -1;
}

void ConnectManager2::PullAlarmmsg(int type, int channel, long ticket, long conn) {
  if (const auto device = FindDevice(conn)) device->PullAlarmmsg(type, channel, ticket);
}

bool ConnectManager2::HasDevice(long conn) {
  return FindDevice(conn) != nullptr;
}

int ConnectManager2::GetScreenIndex(long conn) {
  int window = -1;
  CallWithConnection(conn, [&](struct_keconnect2& entry) { window = *entry.window; });
  return window;
}

int ConnectManager2::GetChannel(long conn) {
  int channel = -2;
  CallWithConnection(conn, [&](struct_keconnect2& entry) { channel = entry.channel; });
  return channel;
}

bool ConnectManager2::GetRecordState(long conn) {
  bool recording = false;
  CallWithConnection(conn,
                     [&](struct_keconnect2& entry) { recording = entry.isRecordingRequested; });
  return recording;
}

bool ConnectManager2::IsVideoRequested(long conn) {
  bool isRequested = false;
  CallWithConnection(conn, [&](struct_keconnect2& entry) { isRequested = entry.isVideoRequested; });
  return isRequested;
}

bool ConnectManager2::DoesRecordingNeedVideo(int stream, int channel, long conn) {
  bool isNeeded = false;
  CallWithConnection(conn, [&](struct_keconnect2& entry) {
    const StreamMode running = entry.connection.GetRunningVideo();
    const bool isOpen =
        running == StreamMode::kLive && entry.liveVideo == std::pair(channel, stream);
    isNeeded = entry.isRecordingRequested && !isOpen && running != StreamMode::kDownload;
  });
  return isNeeded;
}

long ConnectManager2::GetConnectionShownIn(int window) {
  const std::lock_guard lock(mutex_);
  for (const auto& [conn, entry] : connections_) {
    if (entry->isVideoRequested && *entry->window == window) return conn;
  }
  return 0;
}

int ConnectManager2::GetStreamNo(long conn) {
  int number = -1;
  CallWithConnection(conn, [&](struct_keconnect2& entry) {
    const auto device = entry.connection.GetDevice();
    number = device && device->UsesFallbackLibrary();
  });
  return number;
}

bool ConnectManager2::IsWallMode(long conn) {
  bool isOnWall = false;
  CallWithConnection(conn,
                     [&](struct_keconnect2& entry) { isOnWall = entry.connection.IsWallMode(); });
  return isOnWall;
}

int ConnectManager2::GetNetWorkSpeed(long conn) {
  int rate = -1;
  CallWithConnection(conn, [&](struct_keconnect2& entry) { rate = entry.connection.GetBitrate(); });
  return rate;
}

int ConnectManager2::GetBitrate(long conn) {
  int rate = 0;
  CallWithConnection(conn, [&](struct_keconnect2& entry) { rate = entry.connection.GetBitrate(); });
  return rate;
}

int ConnectManager2::GetAllNetWorkSpeed() {
  const std::lock_guard lock(mutex_);
  int sum = 0;
  for (const auto& [conn, entry] : connections_) sum += entry->connection.GetBitrate();
  return sum;
}
