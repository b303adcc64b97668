// Handles the mouse: gestures in the windows, the wheel, double clicks, and which connection can be
// heard.
#include <cstdlib>

#include "base/clock.h"
#include "base/text_format.h"
#include "plugin/instance.h"

namespace {

constexpr uint32_t kDoubleClickMs = 500;
constexpr int kDoubleClickPixels = 10;
constexpr int kInstallMode = 0;  // for windows without an install mode

}  // namespace

bool DemoInstance::HandleInputEvent(const pp::InputEvent& event) {
  MakeContextCurrent();
  const PP_InputEvent_Type type = event.GetType();
  if (type == PP_INPUTEVENT_TYPE_WHEEL) {
    OnWheel(pp::WheelInputEvent(event).GetDelta().y());
    return true;
  }

  if (type != PP_INPUTEVENT_TYPE_MOUSEDOWN && type != PP_INPUTEVENT_TYPE_MOUSEUP &&
      type != PP_INPUTEVENT_TYPE_MOUSEMOVE) {
    return false;
  }
  const pp::MouseInputEvent mouse(event);
  const pp::Point at = mouse.GetPosition();
  const bool left = mouse.GetButton() == PP_INPUTEVENT_MOUSEBUTTON_LEFT;
  if (type == PP_INPUTEVENT_TYPE_MOUSEMOVE) {
    if (left) windows_->MouseMove(at.x(), at.y(), kInstallMode);
    pointer_ = at;
  } else if (left && type == PP_INPUTEVENT_TYPE_MOUSEDOWN) {
    OnLeftButtonDown(at);
  } else if (left) {
    OnLeftButtonUp(at);
  }
  return true;
}

// Zooms by complete steps of the wheel. Smooth wheels send fractions of a step, which are added up.
void DemoInstance::OnWheel(float delta) {
  wheel_ += delta;
  const int steps = static_cast<int>(wheel_);
  wheel_ -= steps;
  if (steps != 0) windows_->MouseWheel(steps, pointer_.x(), pointer_.y());
}

void DemoInstance::OnLeftButtonDown(const pp::Point& at) {
  const int window = windows_->MouseDown(at.x(), at.y());
  PostEvent(base::Format(R"({"cmd":"OnSelectWin","index":%d})", window));

  const long conn = GetSelectedConn();
  contexts_.SetModuleAllowAudio(conn, true);
  SetAudioConnection(conn);
}

void DemoInstance::OnLeftButtonUp(const pp::Point& at) {
  windows_->MouseUp(at.x(), at.y(), kInstallMode);
  MouseDbClickTest(at);
}

// Reports a double click to the page. The page decides what happens, so the layout doesn't change
// here.
void DemoInstance::MouseDbClickTest(const pp::Point& at) {
  const uint32_t now = base::clock_ms();
  const bool isDouble = now - lastClick_.ms < kDoubleClickMs &&
                        abs(at.x() - lastClick_.x) < kDoubleClickPixels &&
                        abs(at.y() - lastClick_.y) < kDoubleClickPixels;
  if (isDouble) {
    PostEvent(base::Format("{\"cmd\":\"OnMouseDBClick\", \"m_Max\":%d, \"winIndex\":%d}\n",
                           maximised_, windows_->Selected()));
  }
  // After a double click, the next quick click counts as the first click of another double click.
  lastClick_ = {at.x(), at.y(), isDouble ? now - kDoubleClickMs : now};
}
