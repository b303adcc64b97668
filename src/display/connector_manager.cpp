#include "display/connector_manager.h"

#include <algorithm>
#include <utility>

#include "base/log.h"

GLES_ConnectorManager::GLES_ConnectorManager(std::unique_ptr<Delivery> newDelivery)
    : manager(&connections), delivery(std::move(newDelivery)), connections(*delivery) {
  delivery->holder_ = this;
}

bool GLES_ConnectorManager::OpenVideo(const LiveVideo& video, long conn) {
  if (!CanShow(video.channel, conn) || !IsWindow(video.window)) return false;
  ForgetWaitingVideo(conn, video.window);
  if (!NeedsVideo(video.window, conn)) {
    const std::lock_guard lock(waitingMutex_);
    waiting_.push_back({video, conn});
    return false;
  }
  playing_.erase(conn);
  base::pluginLog(base::kLogDetail, "cmd->StreamID=%d,cmd->channel=%d,cmd->index=%d,cmd->conn=%ld,",
                  video.stream, video.channel, video.window, conn);
  AwaitVideo(video.window, conn);
  connections.OpenChannel(video.stream, video.channel, video.window, conn);
  return true;
}

bool GLES_ConnectorManager::ChangeStreamVideo(const LiveVideo& video, long conn) {
  if (!CanShow(video.channel, conn) || !IsWindow(video.window)) return false;
  ForgetWaitingVideo(conn, video.window);
  playing_.erase(conn);
  // Where the connection is shown already, the last picture stays until the new stream has one.
  if (!IsShownIn(video.window, conn)) AwaitVideo(video.window, conn);
  connections.OpenChannel(video.stream, video.channel, video.window, conn);
  return true;
}

bool GLES_ConnectorManager::StartPlayback(const RecordedVideo& video, long conn) {
  if (!CanShow(video.channel, conn) || !IsWindow(video.window)) return false;
  ForgetWaitingVideo(conn, video.window);
  const auto [played, isFirst] = playing_.try_emplace(conn, video.channel);
  const bool isSameCamera = std::exchange(played->second, video.channel) == video.channel;
  if (!isFirst && isSameCamera && IsShownIn(video.window, conn)) {
    FindWindow(video.window)->ConnectVideoLoading();  // a seek: view and last picture stay
  } else {
    AwaitVideo(video.window, conn);
  }
  connections.StartPlayback(video.start, video.end, video.channel, video.window, conn);
  return true;
}

void GLES_ConnectorManager::CloseVideo(long conn) {
  ForgetWaitingVideo(conn);
  const int window = connections.GetScreenIndex(conn);
  connections.CloseChannel(conn);
  EmptyWindow(window);
}

void GLES_ConnectorManager::StopPlayback(int window, long conn) {
  if (!IsWindow(window)) return;
  connections.StopPlayback(conn);
  // Another device may be there by now.
  const long shown = connections.GetShownIn(window);
  if (shown == 0 || shown == conn) EmptyWindow(window);
}

void GLES_ConnectorManager::DisconnectVideo(long conn) {
  ForgetWaitingVideo(conn);
  const auto view = FindWindow(connections.GetScreenIndex(conn));
  connections.CloseChannel(conn);
  connections.Disconnect(conn);
  if (view) view->CloseVideoLoading();
}

std::optional<WaitingVideo> GLES_ConnectorManager::TakeDueVideo() {
  constexpr base::milliseconds kForThePage{200};
  const auto now = base::Clock::now();
  const std::lock_guard lock(waitingMutex_);
  for (WaitingVideo& each : waiting_) {
    const bool isNeeded = NeedsVideo(each.video.window, each.conn);
    each.due = isNeeded ? std::min(each.due, now + kForThePage) : base::Clock::time_point::max();
  }
  const auto due =
      std::ranges::find_if(waiting_, [=](const WaitingVideo& each) { return each.due <= now; });
  if (due == waiting_.end()) return std::nullopt;
  const WaitingVideo taken = *due;
  waiting_.erase(due);
  return taken;
}

void GLES_ConnectorManager::ForgetWaitingVideo(long conn, int window) {
  const std::lock_guard lock(waitingMutex_);
  std::erase_if(waiting_, [=](const WaitingVideo& each) {
    return each.conn == conn || each.video.window == window;
  });
}

bool GLES_ConnectorManager::TakesVideo(int window) const {
  const GLES_STRUCT* state = delivery->RenderState();
  return state ? state->TakesVideo(window) : IsWindow(window);
}

bool GLES_ConnectorManager::CanShow(int channel, long conn) {
  return channel >= 0 && connections.HasDevice(conn);
}

// Returns whether somebody sees the window, or a recording needs the connection's video.
bool GLES_ConnectorManager::NeedsVideo(int window, long conn) {
  return TakesVideo(window) || connections.GetRecordState(conn);
}

bool GLES_ConnectorManager::IsShownIn(int window, long conn) {
  GLES_STRUCT* state = delivery->RenderState();
  return connections.GetScreenIndex(conn) == window && state && state->queue.Takes(window, conn);
}

// The window gets a fresh view without a picture, and its loading ring, and takes pictures from now
// on. The one that the connection leaves would keep its last picture for ever.
void GLES_ConnectorManager::AwaitVideo(int window, long conn) {
  if (const int former = connections.GetScreenIndex(conn); former != window) EmptyWindow(former);
  const auto view = FindWindow(window);
  if (!view) return;
  view->ResetPosition();
  view->ConnectVideoLoading();
  GlQueue& queue = delivery->RenderState()->queue;
  queue.OpenWindow(window, conn);
  queue.ShowPicture(window, conn, {});
}

// Back to the plain view without a picture.
void GLES_ConnectorManager::EmptyWindow(int window) {
  const auto view = FindWindow(window);
  if (!view) return;
  delivery->RenderState()->queue.CloseWindow(window);
  view->CloseVideoLoading();
  view->ClearAnimation();
  view->SwitchMode(kPlainPicture, false);
  view->ClearPicture();
}

WindowInUse GLES_ConnectorManager::FindWindow(int window) {
  GLES_STRUCT* state = delivery->RenderState();
  return state ? state->FindWindow(window) : nullptr;
}
