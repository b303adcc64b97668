// The surface on which an embed is drawn: a window or an off-screen buffer. In the embed's OpenGL
// contexts, the surface is framebuffer 0.
#pragma once

#include <EGL/egl.h>

#include <functional>
#include <memory>

#include "browser/input_event.h"

namespace browser {

// Every surface has 8 bits each for red, green, blue and alpha, but no depth or stencil buffer.
class Surface {
 public:
  virtual ~Surface() = default;

  // Gives the surface a new buffer of this size. Returns false and keeps the old buffer if this
  // fails. Has no effect on a window, whose buffer always has the window's size.
  virtual bool ResizeBuffer(pp::Size size) = 0;

  virtual void ResizeWindow(pp::Size) {}

  EGLDisplay display() const { return display_; }
  EGLConfig config() const { return config_; }
  EGLSurface handle() const { return handle_; }

 protected:
  EGLDisplay display_ = EGL_NO_DISPLAY;
  EGLConfig config_ = nullptr;
  EGLSurface handle_ = EGL_NO_SURFACE;
};

// Creates a surface that needs neither a display nor a graphics card. It has no buffer until its
// size is set. Returns null if there is no OpenGL ES 2.
std::unique_ptr<Surface> MakeOffscreenSurface();

// Functions that are called when the user does something with a window.
struct WindowEvents {
  std::function<void(const pp::InputEvent&)> input;
  std::function<void(pp::Size)> resized;
  std::function<void()> closed;
};

// Returns whether there is a display on which windows can be opened. Windows may be used only on
// the main thread.
bool CanOpenWindows();

// Opens a window. Returns null if there is no OpenGL ES 2.
std::unique_ptr<Surface> MakeWindow(pp::Size size, WindowEvents events);

// Makes a context current with its surface, and restores the previous context and surface at the
// end of the scope.
class ScopedCurrent {
 public:
  ScopedCurrent();  // only restores the current context and surface at the end of the scope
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
