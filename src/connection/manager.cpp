#include "connection/manager.h"

#include <utility>

#include "connection/connection.h"

using connection::KEConnect;

struct ConnectManager2::struct_keconnect2 {
  struct_keconnect2(connection::Events& events, const connection::Environment& environment)
      : connection(reinterpret_cast<long>(this), events, environment) {}

  Window window = std::make_shared<std::atomic<int>>(-1);  // of the newest connect
  int channel = 1;
  bool recording = false;
  KEConnect connection;
};

ConnectManager2::ConnectManager2(connection::Events& events, connection::Environment environment)
    : events_(events), environment_(std::move(environment)) {}

ConnectManager2::~ConnectManager2() {
  std::vector<long> open;
  {
    const std::lock_guard lock(mutex_);
    for (const auto& [conn, record] : records_) open.push_back(conn);
  }
  // All at once: the slowest device decides how long it takes.
  for (const long conn : open) DestroyConnector(conn);
  closing_.clear();
}

long ConnectManager2::CreateConnector() {
  auto record = std::make_unique<struct_keconnect2>(events_, environment_);
  const long conn = reinterpret_cast<long>(record.get());
  const std::lock_guard lock(mutex_);
  records_[conn] = std::move(record);
  return conn;
}

void ConnectManager2::DestroyConnector(long conn) {
  const std::lock_guard lock(mutex_);
  const auto found = records_.find(conn);
  if (found == records_.end()) return;
  std::unique_ptr<struct_keconnect2> record = std::move(found->second);
  records_.erase(found);
  record->connection.Silence();

  std::erase_if(closing_, [](const std::future<void>& closed) {
    return closed.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
  });
  closing_.push_back(
      std::async(std::launch::async, [record = std::move(record)]() mutable { record.reset(); }));
}

// Carries a request to its connection, if there is one.
template <class Request>
void ConnectManager2::Ask(long conn, Request request) {
  const std::lock_guard lock(mutex_);
  if (const auto found = records_.find(conn); found != records_.end()) request(*found->second);
}

void ConnectManager2::Connect(const std::string& connstr, const std::string& verify, long conn) {
  Ask(conn, [&](struct_keconnect2& record) {
    record.window = std::make_shared<std::atomic<int>>(-1);
    record.connection.Connect(connstr, verify, record.window);
  });
}

void ConnectManager2::Disconnect(long conn) {
  Ask(conn, [](struct_keconnect2& record) {
    record.connection.Disconnect();
    record.recording = false;
  });
}

// The window shows this connection's device from now on. Whatever it showed before has none.
void ConnectManager2::BindWindow(struct_keconnect2& record, int window) {
  windows_.erase(*record.window);
  Window& shown = windows_[window];
  if (shown) *shown = -1;
  shown = record.window;
  *shown = window;
}

void ConnectManager2::OpenChannel(int stream, int channel, int window, long conn) {
  if (channel < 0) return;
  Ask(conn, [&](struct_keconnect2& record) {
    BindWindow(record, window);
    record.channel = channel;
    record.connection.OpenChannel(channel, stream);
  });
}

void ConnectManager2::CloseChannel(long conn) {
  Ask(conn, [](struct_keconnect2& record) { record.connection.CloseChannel(); });
}

void ConnectManager2::LivePause() {
  const std::lock_guard lock(mutex_);
  for (const auto& [conn, record] : records_) record->connection.PauseLive();
}

void ConnectManager2::LiveResume() {
  const std::lock_guard lock(mutex_);
  for (const auto& [conn, record] : records_) record->connection.ResumeLive();
}

void ConnectManager2::SearchRec(int start, int end, int channel, long conn) {
  if (channel < 0) return;
  Ask(conn, [&](struct_keconnect2& record) { record.connection.SearchRec(start, end, channel); });
}

void ConnectManager2::StartPlayback(int start, int end, int channel, int window, long conn) {
  if (channel < 0) return;
  Ask(conn, [&](struct_keconnect2& record) {
    BindWindow(record, window);
    record.channel = channel;
    record.connection.StartPlayback(start, end, channel);
  });
}

void ConnectManager2::StopPlayback(long conn) {
  Ask(conn, [](struct_keconnect2& record) { record.connection.StopPlayback(); });
}

void ConnectManager2::PausePlayback(long conn) {
  Ask(conn, [](struct_keconnect2& record) { record.connection.PausePlayback(true); });
}

void ConnectManager2::ResumePlayback(long conn) {
  Ask(conn, [](struct_keconnect2& record) { record.connection.PausePlayback(false); });
}

void ConnectManager2::DownloadStartPlayback(int start, int end, int channel, long conn) {
  if (channel < 0) return;
  Ask(conn, [&](struct_keconnect2& record) {
    record.channel = channel;
    record.connection.DownloadStartPlayback(start, end, channel);
  });
}

void ConnectManager2::DownloadStopPlayback(long conn) {
  StopPlayback(conn);
}

void ConnectManager2::DecoderPause(long conn) {
  Ask(conn, [](struct_keconnect2& record) { record.connection.DecoderPause(true); });
}

void ConnectManager2::DecoderResume(long conn) {
  Ask(conn, [](struct_keconnect2& record) { record.connection.DecoderPause(false); });
}

void ConnectManager2::CaptureImage(const std::string& path, bool fullSize, long conn) {
  Ask(conn, [&](struct_keconnect2& record) { record.connection.CaptureImage(path, fullSize); });
}

void ConnectManager2::StartRecord(const std::string& path, long conn) {
  Ask(conn, [&](struct_keconnect2& record) {
    record.recording = true;
    record.connection.RecordFile(path);
  });
}

void ConnectManager2::StopRecord(long conn) {
  Ask(conn, [](struct_keconnect2& record) {
    record.recording = false;
    record.connection.StopRecord();
  });
}

void ConnectManager2::UpdateCircleCenter(int radius, int x, int y, long conn) {
  Ask(conn, [&](struct_keconnect2& record) {
    record.connection.UpdateCircleCenter({.x = x, .y = y, .radius = radius});
  });
}

void ConnectManager2::PtzCtrl(int command, int channel, long conn) {
  PtzCtrl2(command, channel, 1, 0, conn);
}

void ConnectManager2::PtzCtrl2(int command, int channel, int param1, int param2, long conn) {
  if (channel < 0) return;
  Ask(conn, [&](struct_keconnect2& record) {
    record.connection.CtrlPTZ(command, channel, true, param1, param2);
  });
}

void ConnectManager2::StopPTZ(int channel, long conn) {
  if (channel < 0) return;
  Ask(conn, [&](struct_keconnect2& record) { record.connection.CtrlPTZ(0, channel, false, 1, 0); });
}

void ConnectManager2::SendData(std::string_view data, long conn) {
  Ask(conn, [&](struct_keconnect2& record) { record.connection.SendData(data); });
}

void ConnectManager2::Call(int channel, long conn) {
  Ask(conn, [&](struct_keconnect2& record) { record.connection.Call(channel); });
}

void ConnectManager2::SendAudioPacket(connection::TalkPacket packet, long conn) {
  Ask(conn,
      [&](struct_keconnect2& record) { record.connection.SendAudioPacket(std::move(packet)); });
}

void ConnectManager2::HangUp(long conn) {
  Ask(conn, [](struct_keconnect2& record) { record.connection.HangUp(); });
}

void ConnectManager2::PullAlarmmsg(int type, int channel, long ticket, long conn) {
  Ask(conn,
      [&](struct_keconnect2& record) { record.connection.PullAlarmmsg(type, channel, ticket); });
}

int ConnectManager2::GetScreenIndex(long conn) {
  int window = -1;
  Ask(conn, [&](struct_keconnect2& record) { window = *record.window; });
  return window;
}

int ConnectManager2::GetChannel(long conn) {
  int channel = -2;
  Ask(conn, [&](struct_keconnect2& record) { channel = record.channel; });
  return channel;
}

bool ConnectManager2::GetRecordState(long conn) {
  bool recording = false;
  Ask(conn, [&](struct_keconnect2& record) { recording = record.recording; });
  return recording;
}

int ConnectManager2::GetBitrate(long conn) {
  int rate = 0;
  Ask(conn, [&](struct_keconnect2& record) { rate = record.connection.GetBitrate(); });
  return rate;
}

int ConnectManager2::GetAllNetWorkSpeed() {
  const std::lock_guard lock(mutex_);
  int sum = 0;
  for (const auto& [conn, record] : records_) sum += record->connection.GetBitrate();
  return sum;
}
