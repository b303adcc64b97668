/*
 * Implements the off-screen surface with an EGL pbuffer, and the guard that switches contexts for
 * a scope. MakeOffscreenSurface only chooses the display and the configuration; the first
 * ResizeBuffer creates the buffer.
 */
#include "browser/surface.h"

#include <EGL/eglext.h>

#include <utility>

namespace browser {
namespace {

class OffscreenSurface : public Surface {
 public:
  OffscreenSurface(EGLDisplay display, EGLConfig config) {
    display_ = display;
    config_ = config;
  }

  ~OffscreenSurface() override {
    if (handle_ != EGL_NO_SURFACE) eglDestroySurface(display_, handle_);
  }

  bool ResizeBuffer(pp::Size size) override {
    const EGLint attributes[] = {EGL_WIDTH, size.width(), EGL_HEIGHT, size.height(), EGL_NONE};
    // A pbuffer can't change its size, so a new one replaces it. It is created first, so that a
    // failure leaves the former one in use.
    const EGLSurface resized = eglCreatePbufferSurface(display_, config_, attributes);
    if (resized == EGL_NO_SURFACE) return false;
    const EGLSurface former = std::exchange(handle_, resized);
    if (former == EGL_NO_SURFACE) return true;
    // Moves the current context to the new buffer, as it would otherwise go on drawing into the
    // former one.
    if (eglGetCurrentSurface(EGL_DRAW) == former) {
      eglMakeCurrent(display_, resized, resized, eglGetCurrentContext());
    }
    eglDestroySurface(display_, former);
    return true;
  }
};

}  // namespace

std::unique_ptr<Surface> MakeOffscreenSurface() {
  const EGLDisplay display =
      eglGetPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
  // clang-format off
  const EGLint attributes[] = {EGL_SURFACE_TYPE, EGL_PBUFFER_BIT,
                               EGL_RENDERABLE_TYPE, EGL_OPENGL_ES2_BIT,
                               EGL_RED_SIZE, 8, EGL_GREEN_SIZE, 8, EGL_BLUE_SIZE, 8,
                               EGL_ALPHA_SIZE, 8,
                               EGL_NONE};
  // clang-format on
  EGLConfig config = nullptr;
  EGLint count = 0;
  // eglChooseConfig also succeeds if no configuration matches, so the count has to be checked too.
  if (!eglInitialize(display, nullptr, nullptr) || !eglBindAPI(EGL_OPENGL_ES_API) ||
      !eglChooseConfig(display, attributes, &config, 1, &count) || count == 0) {
    return nullptr;
  }
  return std::make_unique<OffscreenSurface>(display, config);
}

ScopedCurrent::ScopedCurrent()
    : display_(eglGetCurrentDisplay()),
      surface_(eglGetCurrentSurface(EGL_DRAW)),
      context_(eglGetCurrentContext()) {}

// The delegated constructor saves the previous state before anything is switched.
ScopedCurrent::ScopedCurrent(const Surface& surface, EGLContext context) : ScopedCurrent() {
  if (context != context_) {
    eglMakeCurrent(surface.display(), surface.handle(), surface.handle(), context);
  }
}

ScopedCurrent::~ScopedCurrent() {
  // If the context is the same, its surface is left alone too, so a buffer that ResizeBuffer has
  // made current in the meantime stays current.
  if (eglGetCurrentContext() == context_) return;
  // If no context was current before, display_ is no display either, so the present one is needed
  // to release the context.
  const EGLDisplay display = context_ == EGL_NO_CONTEXT ? eglGetCurrentDisplay() : display_;
  eglMakeCurrent(display, surface_, surface_, context_);
}

}  // namespace browser
