// What an embed shows: framebuffer 0 of the graphics contexts made for it.
#pragma once

#include <EGL/egl.h>

#include <functional>
#include <memory>

#include "browser/input_event.h"

namespace browser {

// Every surface has 8 bits each of red, green, blue and alpha, and nothing else.
class Surface {
 public:
  virtual ~Surface() = default;

  // Gives it a new buffer; false when that can't be, and the old one stays. A window's buffer
  // follows the window instead.
  virtual bool Resize(pp::Size size) = 0;

  virtual void ResizeWindow(pp::Size) {}

  EGLDisplay display() const { return display_; }
  EGLConfig config() const { return config_; }
  EGLSurface handle() const { return handle_; }

 protected:
  EGLDisplay display_ = EGL_NO_DISPLAY;
  EGLConfig config_ = nullptr;
  EGLSurface handle_ = EGL_NO_SURFACE;
};

// Needs neither a display nor a graphics device, and has no buffer before its first Resize. Null
// when there is no OpenGL ES 2.
std::unique_ptr<Surface> MakeOffscreenSurface();

// What the user does with a window.
struct WindowEvents {
  std::function<void(const pp::InputEvent&)> input;
  std::function<void(pp::Size)> resized;
  std::function<void()> closed;
};

// Whether there is a display to open windows on. Windows belong to the main loop's thread.
bool CanOpenWindows();

// Null when there is no OpenGL ES 2.
std::unique_ptr<Surface> MakeWindow(pp::Size size, WindowEvents events);

// Chooses a context and its surface, and goes back to the former ones at the end of the scope.
class ScopedCurrent {
 public:
  ScopedCurrent();  // only keeps the present ones
  ScopedCurrent(const Surface& surface, EGLContext context);
  ~ScopedCurrent();

  ScopedCurrent(const ScopedCurrent&) = delete;
  ScopedCurrent& operator=(const ScopedCurrent&) = delete;

 private:
  const EGLDisplay display_;
  const EGLSurface surface_;
  const EGLContext context_;
};

}  // namespace browser
