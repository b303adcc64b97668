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
  // If the window already shows this connection, it keeps the last picture until the new stream's
  // first picture arrives.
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
    // The page has only changed the position in the recording, so keep the view and the last
    // picture.
    FindWindow(video.window)->ConnectVideoLoading();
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
  // Don't clear the window if it shows another connection by now.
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

// Returns true if the page may open video in the window, or if the connection is recording.
bool GLES_ConnectorManager::NeedsVideo(int window, long conn) {
  return TakesVideo(window) || connections.GetRecordState(conn);
}

bool GLES_ConnectorManager::IsShownIn(int window, long conn) {
  GLES_STRUCT* state = delivery->RenderState();
  return connections.GetScreenIndex(conn) == window && state && state->queue.Takes(window, conn);
}

// Removes the window's picture, resets its view and shows the loading ring. From now on, the window
// accepts the pictures of this connection. If another window has shown the connection until now,
// that window is cleared, because it would keep the last picture forever.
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

// Removes the window's picture and stops its animations. The window then shows the plain view.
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
