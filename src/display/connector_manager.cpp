#include "display/connector_manager.h"

#include <algorithm>
#include <utility>

#include "base/log.h"

GLES_ConnectorManager::GLES_ConnectorManager(std::unique_ptr<Delivery> newDelivery)
    : manager(&connections), delivery(std::move(newDelivery)), connections(*delivery) {
  delivery->manager_ = this;
}

bool GLES_ConnectorManager::OpenVideo(const LiveVideo& video, long conn) {
  if (!CanOpenChannel(video.channel, conn) || !IsValidWindow(video.window)) return false;
  CancelWaitingVideo(conn, video.window);
  if (!IsVideoNeeded(video, conn)) {
    const std::lock_guard lock(waitingMutex_);
    waitingVideos_.push_back({video, conn});
    return false;
  }
  playedChannels_.erase(conn);
  base::pluginLog(base::kLogDetail, "cmd->StreamID=%d,cmd->channel=%d,cmd->index=%d,cmd->conn=%ld,",
                  video.stream, video.channel, video.window, conn);
  PrepareWindowForVideo(video.window, conn);
  connections.OpenChannel(video.stream, video.channel, video.window, conn);
  return true;
}

bool GLES_ConnectorManager::ChangeStream(const LiveVideo& video, long conn) {
  if (!CanOpenChannel(video.channel, conn) || !IsValidWindow(video.window)) return false;
  CancelWaitingVideo(conn, video.window);
  playedChannels_.erase(conn);
  // If the window already shows this connection, it keeps the last picture until the new stream's
  // first picture arrives.
  if (!IsConnectionShownIn(video.window, conn)) PrepareWindowForVideo(video.window, conn);
  connections.OpenChannel(video.stream, video.channel, video.window, conn);
  return true;
}

bool GLES_ConnectorManager::StartPlayback(const RecordedVideo& video, long conn) {
  if (!CanOpenChannel(video.channel, conn) || !IsValidWindow(video.window)) return false;
  CancelWaitingVideo(conn, video.window);
  const auto [played, isFirst] = playedChannels_.try_emplace(conn, video.channel);
  const bool isSameCamera = std::exchange(played->second, video.channel) == video.channel;
  if (!isFirst && isSameCamera && IsConnectionShownIn(video.window, conn)) {
    // The page has only changed the position in the recording, so keep the view and the last
    // picture.
    FindWindow(video.window)->ConnectVideoLoading();
  } else {
    PrepareWindowForVideo(video.window, conn);
  }
  connections.StartPlayback(video.start, video.end, video.channel, video.window, conn);
  return true;
}

void GLES_ConnectorManager::CloseVideo(long conn) {
  CancelWaitingVideo(conn);
  const int window = connections.GetScreenIndex(conn);
  connections.CloseChannel(conn);
  ClearWindow(window);
}

void GLES_ConnectorManager::StopPlayback(int window, long conn) {
  if (!IsValidWindow(window)) return;
  connections.StopPlayback(conn);
  // Don't clear the window if it shows another connection by now.
  const long shown = connections.GetConnectionShownIn(window);
  if (shown == 0 || shown == conn) ClearWindow(window);
}

void GLES_ConnectorManager::DisconnectVideo(long conn) {
  CancelWaitingVideo(conn);
  const auto view = FindWindow(connections.GetScreenIndex(conn));
  connections.CloseChannel(conn);
  connections.Disconnect(conn);
  if (view) view->CloseVideoLoading();
}

std::optional<WaitingVideo> GLES_ConnectorManager::GetNextVideoToOpen() {
  constexpr base::milliseconds kOpenDelay{200};
  const auto now = base::Clock::now();
  const std::lock_guard lock(waitingMutex_);
  for (WaitingVideo& each : waitingVideos_) {
    const bool isNeeded = IsVideoNeeded(each.video, each.conn);
    each.openTime =
        isNeeded ? std::min(each.openTime, now + kOpenDelay) : base::Clock::time_point::max();
  }
  const auto due = std::ranges::find_if(
      waitingVideos_, [=](const WaitingVideo& each) { return each.openTime <= now; });
  if (due == waitingVideos_.end()) return std::nullopt;
  const WaitingVideo taken = *due;
  waitingVideos_.erase(due);
  return taken;
}

void GLES_ConnectorManager::CancelWaitingVideo(long conn, int window) {
  const std::lock_guard lock(waitingMutex_);
  std::erase_if(waitingVideos_, [=](const WaitingVideo& each) {
    return each.conn == conn || each.video.window == window;
  });
}

bool GLES_ConnectorManager::CanOpenVideoIn(int window) const {
  const GLES_STRUCT* state = delivery->CurrentRenderState();
  return state ? state->CanOpenVideoIn(window) : IsValidWindow(window);
}

bool GLES_ConnectorManager::CanOpenChannel(int channel, long conn) {
  return channel >= 0 && connections.HasDevice(conn);
}

bool GLES_ConnectorManager::IsVideoNeeded(const LiveVideo& video, long conn) {
  return CanOpenVideoIn(video.window) ||
         connections.DoesRecordingNeedVideo(video.stream, video.channel, conn);
}

bool GLES_ConnectorManager::IsConnectionShownIn(int window, long conn) {
  GLES_STRUCT* state = delivery->CurrentRenderState();
  return connections.GetScreenIndex(conn) == window && state &&
         state->queue.IsWindowShowingVideoOf(window, conn);
}

// Removes the window's picture, resets its view and shows the loading ring. From now on, the window
// accepts the pictures of this connection. If the connection was shown in another window until now,
// clears that window, because it would otherwise keep the last picture forever.
void GLES_ConnectorManager::PrepareWindowForVideo(int window, long conn) {
  if (const int previousWindow = connections.GetScreenIndex(conn); previousWindow != window)
    ClearWindow(previousWindow);
  const auto view = FindWindow(window);
  if (!view) return;
  view->ResetPosition();
  view->ConnectVideoLoading();
  GlQueue& queue = delivery->CurrentRenderState()->queue;
  queue.SetWindowConnection(window, conn);
  queue.QueuePicture(window, conn, {});
}

// Removes the window's picture, stops its animations and returns to the layout kPlainPicture.
void GLES_ConnectorManager::ClearWindow(int window) {
  const auto view = FindWindow(window);
  if (!view) return;
  delivery->CurrentRenderState()->queue.ClearWindowConnection(window);
  view->CloseVideoLoading();
  view->ClearAnimation();
  view->SwitchMode(kPlainPicture, false);
  view->ClearPicture();
}

EditableWindow GLES_ConnectorManager::FindWindow(int window) {
  GLES_STRUCT* state = delivery->CurrentRenderState();
  return state ? state->FindWindow(window) : nullptr;
}
