#include <algorithm>

#include "display/holder.h"
#include "display/render_state.h"

using connection::Picture;
using connection::Status;
using media::LensCircle;

namespace {

// Calls one of the page's handlers unless it is missing.
template <typename... Parameters, typename... Arguments>
void Tell(void (*handler)(Parameters...), Arguments... arguments) {
  if (handler) handler(arguments...);
}

// The part of the lens circle that a view can use, and a guess where the device doesn't tell one.
// Radius 0 leaves the window's circle as it is.
LensCircle UsableCircle(const Picture& picture, int installMode) {
  LensCircle circle = picture.lens;
  if (installMode == 0) {
    if (circle.y - circle.radius < 0) {
      circle.radius = circle.y;
    } else if (circle.y + circle.radius > picture.height) {
      circle.radius = picture.height - circle.y;
    }
  }
  if (circle.x != 0 && circle.y != 0 && circle.radius != 0) return circle;
  if (circle.radius > picture.height / 2) return {};
  return {picture.width / 2, picture.height / 2, picture.height / 2};
}

void Show(GLES_STRUCT& state, int window, const Picture& picture) {
  ParametricManagerV2& view = state.Window(window);  // is drawn anew with the picture
  if (!view.DualMode()) {
    const LensCircle circle = UsableCircle(picture, state.InstallMode(window));
    if (circle.radius != 0) {
      view.SetFishEyeParameter(circle.x, circle.y, circle.radius, 0, 0, 0, 0);
    }
  }
  view.CloseVideoLoading();
  state.queue.ShowPicture(window, picture);
}

}  // namespace

void Delivery::OnPicture(long conn, int window, const Picture& picture) {
  Tell(page_.onRawFrame, handle_, picture.rgba.get(), 4 * picture.width * picture.height,
       picture.width, picture.height, conn, page_.user);
  if (GLES_STRUCT* state = renderState_; state && window >= 0) Show(*state, window, picture);
  // Last: whatever is drawn after this event has the picture.
  if (picture.first) {
    Tell(page_.onFirstFrame, handle_, picture.wallMode, picture.width, picture.height, conn,
         page_.user);
  }
}

void Delivery::OnStatus(long conn, int window, Status status, int code) {
  constexpr int kConnectFailed = 3;
  switch (status) {
    case connection::NET_STATUS_CONNECTED:
      Tell(page_.onConnected, handle_, conn, page_.user);
      break;
    case connection::NET_STATUS_CONNECTFAIL:
      Tell(page_.onDisconnected, handle_, conn, kConnectFailed, page_.user);
      break;
    case connection::NET_STATUS_DISCONNECTED:
    case connection::NET_STATUS_AUTHOFAIL:
      Tell(page_.onDisconnected, handle_, conn, code, page_.user);
      break;
    default:
      break;
  }

  GLES_STRUCT* state = renderState_;
  const auto view = FindWindow(state, window);
  if (!view) return;
  // When one channel makes room for another, the window awaits that one.
  const bool isLeft =
      status == connection::NET_STATUS_CHANNELCLOSE && !holder_.connections.IsShowing(conn);
  if (isLeft || status == connection::NET_STATUS_CONNECTFAIL ||
      status == connection::NET_STATUS_AUTHOFAIL) {
    view->CloseVideoLoading();
  } else if (status == connection::NET_STATUS_CLOSED) {
    state->queue.ShowPicture(window, {});
  }
}

void Delivery::OnSearchRecData(long conn, const connection::Recording& found, bool last) {
  Tell(page_.onSearchRecData, handle_, static_cast<int>(found.start), static_cast<int>(found.end),
       static_cast<int>(found.type), conn, last, page_.user);
}

void Delivery::OnPlaybackTimeUpdate(long conn, uint64_t ms, long seconds) {
  Tell(page_.onPlaybackUpdateTime, handle_, ms, seconds, conn, page_.user);
}

void Delivery::OnLoadDownProgressUpdate(long conn, uint64_t ms, long progress) {
  Tell(page_.onLoadDownProgressUpdate, handle_, ms, progress, conn, page_.user);
}

void Delivery::OnVconData(long conn, std::string_view data) {
  Tell(page_.onVconData, handle_, data.data(), static_cast<int>(data.size()), conn, page_.user);
}

void Delivery::OnAudioData(long conn, std::span<const int16_t> pcm) {
  Tell(page_.onAudioData, conn, reinterpret_cast<const char*>(pcm.data()),
       static_cast<int>(pcm.size_bytes()), page_.user);
}

void Delivery::OnFisheyeNotify(long conn, int installMode) {
  Tell(page_.onFisheyeNotify, conn, installMode, page_.user);
}
