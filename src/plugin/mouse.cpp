// Handles mouse input: gestures in the windows, the wheel, and double clicks. A click on a window
// also selects the connection whose sound is played.
#include <cstdlib>

#include "base/clock.h"
#include "base/text_format.h"
#include "plugin/instance.h"

namespace {

constexpr uint32_t kDoubleClickMs = 500;
constexpr int kDoubleClickPixels = 10;
constexpr int kDefaultInstallMode = 0;  // used for windows whose install mode isn't set

}  // namespace

bool DemoInstance::HandleInputEvent(const pp::InputEvent& event) {
  MakeGlContextCurrent();
  const PP_InputEvent_Type type = event.GetType();
  if (type == PP_INPUTEVENT_TYPE_WHEEL) {
    OnMouseWheel(pp::WheelInputEvent(event).GetDelta().y());
    return true;
  }

  if (type != PP_INPUTEVENT_TYPE_MOUSEDOWN && type != PP_INPUTEVENT_TYPE_MOUSEUP &&
      type != PP_INPUTEVENT_TYPE_MOUSEMOVE) {
    return false;
  }
  const pp::MouseInputEvent mouse(event);
  const pp::Point position = mouse.GetPosition();
  const bool left = mouse.GetButton() == PP_INPUTEVENT_MOUSEBUTTON_LEFT;
  if (type == PP_INPUTEVENT_TYPE_MOUSEMOVE) {
    if (left) renderState_->MouseMove(position.x(), position.y(), kDefaultInstallMode);
    pointerPosition_ = position;
  } else if (left && type == PP_INPUTEVENT_TYPE_MOUSEDOWN) {
    OnLeftButtonDown(position);
  } else if (left) {
    OnLeftButtonUp(position);
  }
  return true;
}

// Zooms by complete steps of the wheel. Smooth wheels send fractions of a step, which are added up.
void DemoInstance::OnMouseWheel(float delta) {
  partialWheelStep_ += delta;
  const int steps = static_cast<int>(partialWheelStep_);
  partialWheelStep_ -= steps;
  if (steps != 0) renderState_->MouseWheel(steps, pointerPosition_.x(), pointerPosition_.y());
}

void DemoInstance::OnLeftButtonDown(const pp::Point& position) {
  const int window = renderState_->MouseDown(position.x(), position.y());
  PostEvent(base::Format(R"({"cmd":"OnSelectWin","index":%d})", window));

  const long conn = GetSelectedConn();
  pageContexts_.SetModuleAllowAudio(conn, true);
  SetAudibleConnection(conn);
}

void DemoInstance::OnLeftButtonUp(const pp::Point& position) {
  renderState_->MouseUp(position.x(), position.y(), kDefaultInstallMode);
  MouseDbClickTest(position);
}

// Reports a double click to the page. The page decides what happens, so the layout doesn't change
// here.
void DemoInstance::MouseDbClickTest(const pp::Point& position) {
  const uint32_t now = base::clock_ms();
  const bool isDouble = now - lastClick_.ms < kDoubleClickMs &&
                        abs(position.x() - lastClick_.x) < kDoubleClickPixels &&
                        abs(position.y() - lastClick_.y) < kDoubleClickPixels;
  if (isDouble) {
    PostEvent(base::Format("{\"cmd\":\"OnMouseDBClick\", \"m_Max\":%d, \"winIndex\":%d}\n",
                           isMaximised_, renderState_->SelectedWindow()));
  }
  // After a double click, store an older time. Otherwise, a quick third click would count as a
  // second double click.
  lastClick_ = {position.x(), position.y(), isDouble ? now - kDoubleClickMs : now};
}
