#include "connection/manager.h"

#include <system_error>
#include <utility>

#include "base/log.h"
#include "connection/connection.h"

using connection::Device;
using connection::KEConnect;
using connection::Player;

struct ConnectManager2::struct_keconnect2 {
  struct_keconnect2(connection::Events& events, const connection::Environment& environment)
      : connection(reinterpret_cast<long>(this), events, environment) {}

  // The number of the window that shows the connection's video, or -1. Connect replaces this
  // object, so that late events of the previous device don't contain the window of the new device.
  SharedWindowIndex window = std::make_shared<std::atomic<int>>(-1);
  int channel = 1;
  bool isRecordingRequested = false;
  bool isVideoRequested = false;
  KEConnect connection;
};

ConnectManager2::ConnectManager2(connection::Events& events, connection::Environment environment)
    : events_(events), environment_(std::move(environment)) {}

ConnectManager2::~ConnectManager2() {
  std::map<long, ConnectionRecord> records;
  {
    const std::lock_guard lock(mutex_);
    records.swap(connections_);
  }
  for (const auto& [conn, record] : records) record->connection.StopEvents();
}

long ConnectManager2::CreateConnector() {
  ConnectionRecord record;
  try {
    record = std::make_unique<struct_keconnect2>(events_, environment_);
  } catch (const std::system_error& error) {
    base::pluginLog(base::kLogResult, "[connection] can't begin another one: %s", error.what());
    return 0;
  }
  const long conn = reinterpret_cast<long>(record.get());
  const std::lock_guard lock(mutex_);
  connections_[conn] = std::move(record);
  return conn;
}

void ConnectManager2::DestroyConnector(long conn) {
  // Declared before the lock, so that the connections are deleted after mutex_ is unlocked. Their
  // destructors wait for running event handlers, and these handlers may need mutex_.
  std::vector<ConnectionRecord> destroyed;
  const std::lock_guard lock(mutex_);
  if (!connection::DecodeThread::IsOnDecodeThread()) destroyed.swap(destroyedConnections_);
  auto found = connections_.extract(conn);
  if (!found) return;
  found.mapped()->connection.StopEvents();
  found.mapped()->connection.Disconnect();
  // Event handlers run on decode threads. A decode thread can't delete its own connection, and it
  // must not wait for the event handlers of other connections. Therefore, if this is a decode
  // thread, another thread deletes the connection later.
  (connection::DecodeThread::IsOnDecodeThread() ? destroyedConnections_ : destroyed)
      .push_back(std::move(found.mapped()));
}

// Calls the function with the connection that has this handle, if it exists. mutex_ is locked
// during the call.
template <class Request>
void ConnectManager2::RunOnConnection(long conn, Request request) {
  const std::lock_guard lock(mutex_);
  if (const auto found = connections_.find(conn); found != connections_.end())
    request(*found->second);
}

std::shared_ptr<Device> ConnectManager2::FindDevice(long conn) {
  std::shared_ptr<Device> device;
  RunOnConnection(conn, [&](struct_keconnect2& record) { device = record.connection.GetDevice(); });
  return device;
}

void ConnectManager2::Connect(const std::string& connstr, const std::string& verify, long conn) {
  RunOnConnection(conn, [&](struct_keconnect2& record) {
    record.window = std::make_shared<std::atomic<int>>(-1);
    record.connection.Connect(connstr, verify, record.window);
  });
}

void ConnectManager2::Disconnect(long conn) {
  RunOnConnection(conn, [](struct_keconnect2& record) {
    record.connection.Disconnect();
    record.isRecordingRequested = record.isVideoRequested = false;
  });
}

// Waits without locking mutex_, because the running event handler may need mutex_.
void ConnectManager2::WaitForCurrentEvent(long conn) {
  KEConnect* connection = nullptr;
  RunOnConnection(conn, [&](struct_keconnect2& record) { connection = &record.connection; });
  if (connection) connection->WaitForCurrentEvent();
}

// Assigns the window to a connection. The connection that has used the window before loses it.
void ConnectManager2::AssignWindow(struct_keconnect2& record, int window) {
  windowOwners_.erase(*record.window);
  SharedWindowIndex& shown = windowOwners_[window];
  if (shown) *shown = -1;
  shown = record.window;
  *shown = window;
}

void ConnectManager2::OpenChannel(int stream, int channel, int window, long conn) {
  if (channel < 0) return;
  RunOnConnection(conn, [&](struct_keconnect2& record) {
    AssignWindow(record, window);
    record.channel = channel;
    record.isVideoRequested = true;
    if (const auto device = record.connection.GetDevice()) device->OpenChannel(channel, stream);
  });
}

void ConnectManager2::CloseChannel(long conn) {
  RunOnConnection(conn, [](struct_keconnect2& record) {
    record.isVideoRequested = false;
    if (const auto device = record.connection.GetDevice()) device->CloseChannel();
  });
}

void ConnectManager2::LivePause() {
  const std::lock_guard lock(mutex_);
  for (const auto& [conn, record] : connections_) {
    if (const auto device = record->connection.GetDevice()) device->PauseLiveVideo();
  }
}

void ConnectManager2::LiveResume() {
  const std::lock_guard lock(mutex_);
  for (const auto& [conn, record] : connections_) {
    if (const auto device = record->connection.GetDevice()) device->ResumeLiveVideo();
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
  RunOnConnection(conn, [&](struct_keconnect2& record) {
    AssignWindow(record, window);
    record.channel = channel;
    record.isVideoRequested = true;
    if (const auto device = record.connection.GetDevice()) {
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
  RunOnConnection(conn, [&](struct_keconnect2& record) {
    record.channel = channel;
    if (const auto device = record.connection.GetDevice()) {
      device->DownloadStartPlayback(start, end, channel);
    }
  });
}

void ConnectManager2::DownloadStopPlayback(long conn) {
  StopPlayback(conn);
}

void ConnectManager2::DecoderPause(long conn) {
  RunOnConnection(conn, [](struct_keconnect2& record) {
    record.connection.PostToPlayer([](Player& player) { player.SetPaused(true); });
  });
}

void ConnectManager2::DecoderResume(long conn) {
  RunOnConnection(conn, [](struct_keconnect2& record) {
    record.connection.PostToPlayer([](Player& player) { player.SetPaused(false); });
  });
}

bool ConnectManager2::CaptureImage(const std::string& path, bool fullSize, long conn) {
  base::pluginLog(base::kLogDetail, "ConnectManager2::CaptureImage");
  bool isAccepted = false;
  RunOnConnection(conn, [&](struct_keconnect2& record) {
    isAccepted = record.connection.GetDevice() != nullptr;
    record.connection.PostToPlayer([=](Player& player) { player.CaptureImage(path, fullSize); });
  });
  return isAccepted;
}

bool ConnectManager2::CaptureCurImage(const std::string& path, long conn) {
  bool isAccepted = false;
  RunOnConnection(conn, [&](struct_keconnect2& record) {
    isAccepted = record.connection.GetDevice() != nullptr;
    record.connection.PostToPlayer([=](Player& player) { player.CaptureCurImage(path); });
  });
  return isAccepted;
}

bool ConnectManager2::StartRecord(const std::string& path, long conn) {
  base::pluginLog(base::kLogDetail, "ConnectManager2::StartRecord, filename:%s, conn:%ld",
                  path.c_str(), conn);
  bool isAccepted = false;
  RunOnConnection(conn, [&](struct_keconnect2& record) {
    isAccepted = record.connection.GetDevice() != nullptr;
    // Without a device, don't start a recording. It would wait and then record the next device that
    // the page connects to.
    if (!isAccepted) return;
    record.isRecordingRequested = true;
    record.connection.PostToPlayer([=](Player& player) { player.StartRecord(path); }, true);
  });
  return isAccepted;
}

void ConnectManager2::StopRecord(long conn) {
  RunOnConnection(conn, [](struct_keconnect2& record) {
    record.isRecordingRequested = false;
    record.connection.PostToPlayer([](Player& player) { player.StopRecord(); });
  });
}

void ConnectManager2::UpdateCircleCenter(int radius, int x, int y, long conn) {
  RunOnConnection(conn, [&](struct_keconnect2& record) {
    const media::LensCircle circle{.x = x, .y = y, .radius = radius};
    record.connection.PostToPlayer([=](Player& player) { player.SetUserLensCircle(circle); });
  });
}

int ConnectManager2::PtzCtrl(int command, int channel, long conn) {
  return PtzCtrl2(command, channel, 1, 0, conn);
}

int ConnectManager2::PtzCtrl2(int command, int channel, int param1, int param2, long conn) {
  const auto device = FindDevice(conn);
  if (!device || channel < 0) return -1;
  device->CtrlPTZ(command, channel, true, param1, param2);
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

int ConnectManager2::SendAudioPacket(const connection::TalkPacket& packet, long conn) {
  const auto device = FindDevice(conn);
  return device ? device->SendAudioPacket(packet) : -1;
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
  RunOnConnection(conn, [&](struct_keconnect2& record) { window = *record.window; });
  return window;
}

int ConnectManager2::GetChannel(long conn) {
  int channel = -2;
  RunOnConnection(conn, [&](struct_keconnect2& record) { channel = record.channel; });
  return channel;
}

bool ConnectManager2::GetRecordState(long conn) {
  bool recording = false;
  RunOnConnection(conn,
                  [&](struct_keconnect2& record) { recording = record.isRecordingRequested; });
  return recording;
}

bool ConnectManager2::IsVideoRequested(long conn) {
  bool isRequested = false;
  RunOnConnection(conn, [&](struct_keconnect2& record) { isRequested = record.isVideoRequested; });
  return isRequested;
}

long ConnectManager2::GetConnectionShownIn(int window) {
  const std::lock_guard lock(mutex_);
  for (const auto& [conn, record] : connections_) {
    if (record->isVideoRequested && *record->window == window) return conn;
  }
  return 0;
}

int ConnectManager2::GetStreamNo(long conn) {
  int number = -1;
  RunOnConnection(conn, [&](struct_keconnect2& record) {
    const auto device = record.connection.GetDevice();
    number = device && device->UsesFallbackLibrary();
  });
  return number;
}

bool ConnectManager2::IsWallMode(long conn) {
  bool isOnWall = false;
  RunOnConnection(conn,
                  [&](struct_keconnect2& record) { isOnWall = record.connection.IsWallMode(); });
  return isOnWall;
}

int ConnectManager2::GetNetWorkSpeed(long conn) {
  int rate = -1;
  RunOnConnection(conn, [&](struct_keconnect2& record) { rate = record.connection.GetBitrate(); });
  return rate;
}

int ConnectManager2::GetBitrate(long conn) {
  int rate = 0;
  RunOnConnection(conn, [&](struct_keconnect2& record) { rate = record.connection.GetBitrate(); });
  return rate;
}

int ConnectManager2::GetAllNetWorkSpeed() {
  const std::lock_guard lock(mutex_);
  int sum = 0;
  for (const auto& [conn, record] : connections_) sum += record->connection.GetBitrate();
  return sum;
}
