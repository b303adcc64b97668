#include "display/delivery.h"

#include <algorithm>

#include "display/connector_manager.h"
#include "display/render_state.h"
#include "display/render_state_registry.h"
#include "ke_p2p.h"

using connection::Picture;
using connection::Status;
using media::LensCircle;

namespace {

// Returns the circle of the fisheye lens in this picture. If the device has reported no valid
// circle, returns one in the picture's centre. If the returned radius is 0, the window keeps its
// previous circle.
LensCircle GetUsableLensCircle(const Picture& picture, int installMode) {
  LensCircle circle = picture.lens;
  const bool isInPicture = circle.x >= 0 && circle.x <= picture.width && circle.y >= 0 &&
                           circle.y <= picture.height && circle.radius >= 0;
  if (!isInPicture) circle = {};
  if (installMode == 0) {
    if (circle.radius > circle.y) {
      circle.radius = circle.y;
    } else if (circle.radius > picture.height - circle.y) {
      circle.radius = picture.height - circle.y;
    }
  }
  if (circle.x != 0 && circle.y != 0 && circle.radius != 0) return circle;
  if (circle.radius > picture.height / 2) return {};
  return {picture.width / 2, picture.height / 2, picture.height / 2};
}

void ShowPictureInWindow(GLES_STRUCT& state, int window, long conn, Picture picture) {
  if (!state.queue.IsWindowShowingVideoOf(window, conn)) return;
  picture.lens = GetUsableLensCircle(picture, state.InstallMode(window));
  // Use GetWindow, which doesn't request a redraw, because the new picture requests one anyway.
  state.GetWindow(window).CloseVideoLoading();
  state.queue.QueuePicture(window, conn, picture);
}

}  // namespace

void Delivery::AddRenderState(GLES_STRUCT* state) {
  const std::lock_guard lock(mutex_);
  std::erase_if(renderStates_, [this](GLES_STRUCT* each) { return !DeliversVideoTo(each); });
  state->delivery = this;
  renderStates_.push_back(state);
}

GLES_STRUCT* Delivery::CurrentRenderState() const {
  const std::lock_guard lock(mutex_);
  const auto newest = std::find_if(renderStates_.rbegin(), renderStates_.rend(),
                                   [this](GLES_STRUCT* each) { return DeliversVideoTo(each); });
  return newest == renderStates_.rend() ? nullptr : *newest;
}

// Returns whether the render state still exists and belongs to this Delivery. The second check is
// necessary because another embed may have created a new render state at the address of a destroyed
// one.
bool Delivery::DeliversVideoTo(GLES_STRUCT* state) const {
  bool isAttached = false;
  RunIfAlive(state, [&](GLES_STRUCT& living) { isAttached = living.delivery == this; });
  return isAttached;
}

void Delivery::OnPicture(long conn, int window, const Picture& picture) {
  if (window >= 0) {
    RunIfAlive(CurrentRenderState(),
               [&](GLES_STRUCT& state) { ShowPictureInWindow(state, window, conn, picture); });
  }
  if (picture.isFirstOfStream) OnFirstFrame(conn, picture);
}

void Delivery::OnStatus(long conn, int window, Status status, int code) {
  constexpr int kLoginRefused = 0;  // the "error" that the page receives
  switch (status) {
    case connection::NET_STATUS_CONNECTED:
      OnConnected(conn);
      break;
    case connection::NET_STATUS_CONNECTFAIL:
      OnDisconnected(conn, kP2PConnectFailed);
      break;
    case connection::NET_STATUS_AUTHOFAIL:
      OnDisconnected(conn, kLoginRefused);
      break;
    case connection::NET_STATUS_DISCONNECTED:
      OnDisconnected(conn, code);
      break;
    default:
      break;
  }

  // A channel is also closed when the connection changes to another channel. In this case, the
  // loading ring stays until the first picture of the new channel arrives.
  const bool isVideoClosed = status == connection::NET_STATUS_CHANNELCLOSE &&
                             !manager_->connections.IsVideoRequested(conn);
  const bool hasFailed = status == connection::NET_STATUS_CONNECTFAIL ||
                         status == connection::NET_STATUS_AUTHOFAIL ||
                         status == connection::NET_STATUS_TIMEOUT;
  // Discard the connection's postponed requests for video. Otherwise, the video would be opened
  // when its window becomes visible, and the window would wait forever for the first picture.
  if (hasFailed || status == connection::NET_STATUS_DISCONNECTED)
    manager_->CancelWaitingVideo(conn);
  RunIfAlive(CurrentRenderState(), [&](GLES_STRUCT& state) {
    if (!IsValidWindow(window) || !state.queue.IsWindowShowingVideoOf(window, conn)) return;
    if (isVideoClosed || hasFailed) state.FindWindow(window)->CloseVideoLoading();
    if (status == connection::NET_STATUS_CLOSED) state.queue.QueuePicture(window, conn, {});
  });
}
