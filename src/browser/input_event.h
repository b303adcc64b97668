// Mouse and wheel events, as the browser passes them to an instance.
#pragma once

#include "browser/geometry.h"

// The kinds of events that an instance can request with RequestInputEvents. The values can be
// combined.
enum PP_InputEvent_Class : uint32_t {
  PP_INPUTEVENT_CLASS_MOUSE = 1,
  PP_INPUTEVENT_CLASS_WHEEL = 2,
};

enum PP_InputEvent_Type {
  PP_INPUTEVENT_TYPE_MOUSEDOWN,
  PP_INPUTEVENT_TYPE_MOUSEUP,
  PP_INPUTEVENT_TYPE_MOUSEMOVE,
  PP_INPUTEVENT_TYPE_MOUSEENTER,
  PP_INPUTEVENT_TYPE_MOUSELEAVE,
  PP_INPUTEVENT_TYPE_WHEEL,
};

enum PP_InputEvent_MouseButton {
  PP_INPUTEVENT_MOUSEBUTTON_NONE,
  PP_INPUTEVENT_MOUSEBUTTON_LEFT,
  PP_INPUTEVENT_MOUSEBUTTON_MIDDLE,
  PP_INPUTEVENT_MOUSEBUTTON_RIGHT,
};

namespace pp {

// An event of any kind. To read the details, convert it to a MouseInputEvent or a WheelInputEvent.
// If the event is of the other kind, all details are 0.
class InputEvent {
 public:
  InputEvent(PP_InputEvent_Type type, PP_InputEvent_MouseButton button, const Point& position)
      : type_(type), button_(button), position_(position) {}

  explicit InputEvent(const FloatPoint& wheelDelta)
      : type_(PP_INPUTEVENT_TYPE_WHEEL), wheelDelta_(wheelDelta) {}

  PP_InputEvent_Type GetType() const { return type_; }

 protected:
  PP_InputEvent_Type type_;
  PP_InputEvent_MouseButton button_ = PP_INPUTEVENT_MOUSEBUTTON_NONE;
  Point position_;
  FloatPoint wheelDelta_;
};

class MouseInputEvent : public InputEvent {
 public:
  explicit MouseInputEvent(const InputEvent& event) : InputEvent(event) {}

  // Returns the button that was pressed or released. For a mouse move, returns the left button if
  // it is being held down, otherwise no button.
  PP_InputEvent_MouseButton GetButton() const { return button_; }
  Point GetPosition() const { return position_; }
};

// A wheel event has no position. The pointer is where the last mouse move ended.
class WheelInputEvent : public InputEvent {
 public:
  explicit WheelInputEvent(const InputEvent& event) : InputEvent(event) {}

  // Returns how far the wheel was turned. y is positive if it was turned up, away from the user.
  FloatPoint GetDelta() const { return wheelDelta_; }
};

}  // namespace pp
