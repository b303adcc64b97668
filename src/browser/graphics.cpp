// Implements graphics contexts (pp::Graphics3D) and the selection of the current context, with EGL.
// Everything here runs on the main thread.
#include <EGL/egl.h>
#include <GLES2/gl2.h>

#include <algorithm>
#include <map>
#include <utility>

#include "browser/api.h"
#include "browser/embed.h"

namespace browser {
namespace {

// One entry for each Graphics3D that got a context. The entry outlives the EGL context: after a
// loss it stays in the map without a handle until ~Graphics3D erases it, so that StartSwap can
// answer PP_ERROR_CONTEXT_LOST rather than PP_ERROR_FAILED.
struct Context {
  PP_Instance instance;
  EGLDisplay display;
  EGLContext handle;  // EGL_NO_CONTEXT after the context was lost or its embed was removed
  pp::CompletionCallback swapCallback;  // called when the swap ends; null while no swap is running
};

std::map<PP_Resource, Context> contexts;

Context* FindContext(PP_Resource resource) {
  const auto found = contexts.find(resource);
  return found == contexts.end() ? nullptr : &found->second;
}

// Ends a running swap with swapResult, then destroys the EGL context but keeps the map entry. The
// callback is posted, not called, so plug-in code can't change the map while
// DestroyGraphicsContexts iterates over it.
void DestroyContext(Context& context, int32_t swapResult) {
  // Emptying swapCallback also disarms the task that StartSwap has posted: it finds null and
  // doesn't call the callback a second time.
  if (const pp::CompletionCallback callback = std::exchange(context.swapCallback, nullptr)) {
    mainLoop().Post([callback, swapResult] { callback(swapResult); });
  }
  if (context.handle == EGL_NO_CONTEXT) return;
  // EGL keeps a destroyed context alive for as long as it is current on a thread, so deselect it
  // first. Resource 0 is never given out and therefore selects nothing.
  if (eglGetCurrentContext() == context.handle) glSetCurrentContextPPAPI(0);
  eglDestroyContext(context.display, std::exchange(context.handle, EGL_NO_CONTEXT));
}

// Returns the size that the attributes request. Returns an empty size if they also request
// something unsupported, such as a depth buffer.
pp::Size ReadAttributes(const int32_t* attributes) {
  int32_t width = 0;
  int32_t height = 0;
  // The list holds pairs of name and value, and must have PP_GRAPHICS3DATTRIB_NONE in the place of
  // a name at its end. If a name occurs twice, the last value counts.
  for (; *attributes != PP_GRAPHICS3DATTRIB_NONE; attributes += 2) {
    const int32_t value = attributes[1];
    switch (*attributes) {
      case PP_GRAPHICS3DATTRIB_WIDTH:
        width = value;
        break;
      case PP_GRAPHICS3DATTRIB_HEIGHT:
        height = value;
        break;
      case PP_GRAPHICS3DATTRIB_RED_SIZE:
      case PP_GRAPHICS3DATTRIB_GREEN_SIZE:
      case PP_GRAPHICS3DATTRIB_BLUE_SIZE:
      case PP_GRAPHICS3DATTRIB_ALPHA_SIZE:
        if (value > 8) return {};
        break;
      default:
        // Zero is acceptable for an attribute that isn't handled above: a depth size of 0 is
        // ignored, while 24 makes the request fail.
        if (value > 0) return {};
    }
  }
  return {width, height};
}

// Returns a copy of framebuffer 0 of the current context. The context's settings don't change.
Picture ReadPicture(const Surface& surface) {
  GLint framebuffer = 0;
  GLint alignment = 0;
  glGetIntegerv(GL_FRAMEBUFFER_BINDING, &framebuffer);
  glGetIntegerv(GL_PACK_ALIGNMENT, &alignment);

  Picture picture;
  eglQuerySurface(surface.display(), surface.handle(), EGL_WIDTH, &picture.width);
  eglQuerySurface(surface.display(), surface.handle(), EGL_HEIGHT, &picture.height);
  const size_t stride = size_t(picture.width) * 4;
  picture.rgba.resize(stride * picture.height);
  glBindFramebuffer(GL_FRAMEBUFFER, 0);
  // Without padding, each row takes exactly stride bytes. With an alignment of 8, a picture 3
  // pixels wide would use 16 bytes a row instead of 12, and several rows would run past the end of
  // the vector.
  glPixelStorei(GL_PACK_ALIGNMENT, 1);
  glReadPixels(0, 0, picture.width, picture.height, GL_RGBA, GL_UNSIGNED_BYTE, picture.rgba.data());
  glPixelStorei(GL_PACK_ALIGNMENT, alignment);
  glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);

  // OpenGL returns the rows from bottom to top. Reverse their order.
  for (int top = 0, bottom = picture.height - 1; top < bottom; ++top, --bottom) {
    const auto row = picture.rgba.begin() + top * stride;
    std::swap_ranges(row, row + stride, picture.rgba.begin() + bottom * stride);
  }
  for (size_t alpha = 3; alpha < picture.rgba.size(); alpha += 4) picture.rgba[alpha] = 255;
  return picture;
}

void PresentPicture(Embed& embed, const Context& context) {
  const ScopedCurrent current(*embed.surface, context.handle);
  // Read before the swap, because the back buffer's content may be undefined afterwards. Clearing
  // the request means that only this picture is written to the caller's variable.
  if (Picture* wanted = std::exchange(embed.requestedPicture, nullptr)) {
    *wanted = ReadPicture(*embed.surface);
  }
  glFlush();  // for an off-screen surface, eglSwapBuffers doesn't start the drawing
  eglSwapBuffers(embed.surface->display(), embed.surface->handle());
  ++embed.shownPictureCount;
}

int32_t StartSwap(PP_Resource resource, const pp::CompletionCallback& callback) {
  Context* context = FindContext(resource);
  if (!context) return PP_ERROR_FAILED;
  if (context->handle == EGL_NO_CONTEXT) return PP_ERROR_CONTEXT_LOST;
  if (context->swapCallback) return PP_ERROR_INPROGRESS;

  Embed& embed = *FindEmbed(context->instance);
  if (embed.boundContext == resource) PresentPicture(embed, *context);
  context->swapCallback = callback;
  // A swap ends one interval after the embed's previous one, or now if that time has passed. With
  // an interval of 16 ms and the last swap at 100 ms, a call at 105 ms ends at 116 ms and one at
  // 130 ms ends at once.
  embed.lastSwap = std::max(base::Clock::now(), embed.lastSwap + embed.swapInterval);
  mainLoop().Post(
      [resource] {
        Context* context = FindContext(resource);
        if (!context) return;
        // Clear the member before the call, since the callback may swap again or delete the
        // context.
        const pp::CompletionCallback swapped = std::exchange(context->swapCallback, nullptr);
        if (swapped) swapped(PP_OK);
      },
      embed.lastSwap);
  return PP_OK;
}

}  // namespace

bool DestroyGraphicsContexts(PP_Instance instance) {
  bool lost = false;
  for (auto& [resource, context] : contexts) {
    if (context.instance != instance || context.handle == EGL_NO_CONTEXT) continue;
    DestroyContext(context, PP_ERROR_CONTEXT_LOST);
    lost = true;
  }
  return lost;
}

}  // namespace browser

namespace pp {

using browser::contexts;
using browser::FindContext;
using browser::FindEmbed;

Graphics3D::Graphics3D(Instance* instance, const int32_t attributes[]) {
  browser::Embed* embed = FindEmbed(instance->pp_instance());
  const Size size = browser::ReadAttributes(attributes);
  // The order matters: a missing embed has no surface, and an empty size is how ReadAttributes
  // reports a refusal. On failure no entry is added to the map.
  if (!embed || size.IsEmpty() || !embed->surface->ResizeBuffer(size)) return;

  const browser::Surface& surface = *embed->surface;
  const EGLint version[] = {EGL_CONTEXT_CLIENT_VERSION, 2, EGL_NONE};
  const EGLContext handle =
      eglCreateContext(surface.display(), surface.config(), EGL_NO_CONTEXT, version);
  if (handle == EGL_NO_CONTEXT) return;

  static PP_Resource lastResource = 0;
  resource_ = ++lastResource;
  contexts[resource_] = {instance->pp_instance(), surface.display(), handle, nullptr};
}

Graphics3D::~Graphics3D() {
  browser::Context* context = FindContext(resource_);
  if (!context) return;
  browser::DestroyContext(*context, PP_ERROR_ABORTED);
  contexts.erase(resource_);
}

int32_t Graphics3D::ResizeBuffers(int32_t width, int32_t height) {
  const browser::Context* context = FindContext(resource_);
  browser::Embed* embed = context ? FindEmbed(context->instance) : nullptr;
  const bool resized = embed && embed->surface->ResizeBuffer({width, height});
  return resized ? PP_OK : PP_ERROR_FAILED;
}

// Errors also arrive through the callback, as a task, so the caller has a single path for all
// outcomes and isn't called back before this function returns.
int32_t Graphics3D::SwapBuffers(const CompletionCallback& callback) {
  const int32_t result = browser::StartSwap(resource_, callback);
  if (result != PP_OK) browser::mainLoop().Post([callback, result] { callback(result); });
  return PP_OK_COMPLETIONPENDING;
}

bool Instance::BindGraphics(const Graphics3D& graphics) {
  const browser::Context* context = FindContext(graphics.pp_resource());
  browser::Embed* embed = FindEmbed(instance_);
  if (!embed || !context || context->instance != instance_) return false;
  // Only the number is kept. A later call replaces it, and StartSwap draws only if it matches; the
  // swap of an unbound context still ends, but shows nothing.
  embed->boundContext = graphics.pp_resource();
  return true;
}

}  // namespace pp

bool glInitializePPAPI(PPB_GetInterface getBrowserInterface) {
  return getBrowserInterface && getBrowserInterface("OpenGLES2");
}

void glSetCurrentContextPPAPI(PP_Resource resource) {
  const browser::Context* context = browser::FindContext(resource);
  const EGLContext handle = context ? context->handle : EGL_NO_CONTEXT;
  // Selecting the current context again would flush it needlessly.
  if (handle == eglGetCurrentContext()) return;
  if (handle == EGL_NO_CONTEXT) {
    // An unknown resource, 0 and a lost context all end here and leave no context selected.
    eglMakeCurrent(eglGetCurrentDisplay(), EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
  } else {
    const browser::Surface& surface = *browser::FindEmbed(context->instance)->surface;
    eglMakeCurrent(surface.display(), surface.handle(), surface.handle(), handle);
  }
}

void glTerminatePPAPI() {
  glSetCurrentContextPPAPI(0);
}
