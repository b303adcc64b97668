// The browser as the plug-in sees it: the plug-in derives from pp::Module and pp::Instance, defines
// pp::CreateModule, and draws with OpenGL ES 2 into the context that glSetCurrentContextPPAPI
// chose.
//
// One main thread makes every call into the plug-in, one at a time: CreateInstance, all virtual
// functions and all callbacks. Unless a comment says otherwise, the plug-in calls the browser on
// that thread too. GL functions belong there; without a current context they do nothing.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "browser/completion_callback.h"
#include "browser/geometry.h"
#include "browser/input_event.h"
#include "browser/var.h"

using PP_Module = int32_t;
using PP_Instance = int32_t;  // one embed in the page; never used again after its end
using PP_Resource = int32_t;  // 0 is none

enum PP_Result : int32_t {
  PP_OK = 0,
  PP_OK_COMPLETIONPENDING = -1,  // the callback will tell
  PP_ERROR_FAILED = -2,
  PP_ERROR_ABORTED = -3,     // what the callback waited for has been deleted
  PP_ERROR_INPROGRESS = -4,  // the same is already under way
  PP_ERROR_CONTEXT_LOST = -5,
};

enum PP_LogLevel {
  PP_LOGLEVEL_LOG,
  PP_LOGLEVEL_ERROR,
};

// Attributes of a graphics context: pairs of name and value, ended by NONE.
enum PP_Graphics3DAttrib : int32_t {
  PP_GRAPHICS3DATTRIB_NONE,
  PP_GRAPHICS3DATTRIB_ALPHA_SIZE,
  PP_GRAPHICS3DATTRIB_BLUE_SIZE,
  PP_GRAPHICS3DATTRIB_GREEN_SIZE,
  PP_GRAPHICS3DATTRIB_RED_SIZE,
  PP_GRAPHICS3DATTRIB_DEPTH_SIZE,
  PP_GRAPHICS3DATTRIB_STENCIL_SIZE,
  PP_GRAPHICS3DATTRIB_SAMPLES,
  PP_GRAPHICS3DATTRIB_SAMPLE_BUFFERS,
  PP_GRAPHICS3DATTRIB_WIDTH,
  PP_GRAPHICS3DATTRIB_HEIGHT,
};

// Finds what the browser offers by its name; null when it doesn't.
using PPB_GetInterface = const void* (*)(const char* name);

// The module's entry points, which the browser finds by their names and calls. The library
// plugin_entry has them for every plug-in.
extern "C" {
int32_t PPP_InitializeModule(PP_Module module, PPB_GetInterface getBrowserInterface);
// The pp::ExportedFunction of that name, or null.
const void* PPP_GetInterface(const char* name);
void PPP_ShutdownModule();
}

namespace pp {

class Graphics3D;
class Instance;

class Core {
 public:
  // Runs the callback on the main thread after the delay, and never before the present call into
  // the plug-in has returned. Any thread may ask.
  void CallOnMainThread(int32_t delayMs, const CompletionCallback& callback, int32_t result = 0);
};

// Called on the main thread for one embed; answers with any count of numbers.
using ExportedFunction =
    std::function<std::vector<double>(Instance& instance, const std::vector<Var>& arguments)>;

class Module {
 public:
  virtual ~Module() = default;

  // The browser deletes the instance when its embed goes.
  virtual Instance* CreateInstance(PP_Instance instance) = 0;

  static Module* Get();  // the process's only module
  Core* core() { return &core_; }
  PPB_GetInterface get_browser_interface() const;

  // Offers a function to who drives the browser without a page; PPP_GetInterface finds it.
  void Export(const std::string& name, ExportedFunction function);

 private:
  Core core_;
};

// Defined by the plug-in; called once, when the browser loads it.
Module* CreateModule();

// One embed of the plug-in in the page.
class Instance {
 public:
  explicit Instance(PP_Instance instance) : instance_(instance) {}
  virtual ~Instance() = default;

  Instance(const Instance&) = delete;
  Instance& operator=(const Instance&) = delete;

  PP_Instance pp_instance() const { return instance_; }

  // Called once, before everything below, with the embed's attributes. The browser does without an
  // instance that returns false.
  virtual bool Init(uint32_t argc, const char* argn[], const char* argv[]);

  virtual void DidChangeView(const Rect& position, const Rect& clip);

  // Returns whether the event was used.
  virtual bool HandleInputEvent(const InputEvent& event);

  virtual void HandleMessage(const Var& message);

  // Adds PP_InputEvent_Class values to those that reach HandleInputEvent.
  int32_t RequestInputEvents(uint32_t classes);

  // Makes the embed show what is drawn in this context. False when the context is null or not of
  // this instance.
  bool BindGraphics(const Graphics3D& graphics);

  // Texts to the page and to the browser's console, from any thread. Each thread's texts keep their
  // order; once the embed has ended they are dropped.
  void PostMessage(const Var& text);
  void LogToConsole(PP_LogLevel level, const Var& text);

 private:
  const PP_Instance instance_;
};

// Hears that the instance's context is gone with everything in it.
class Graphics3DClient {
 public:
  explicit Graphics3DClient(Instance* instance);
  virtual ~Graphics3DClient();

  Graphics3DClient(const Graphics3DClient&) = delete;
  Graphics3DClient& operator=(const Graphics3DClient&) = delete;

  virtual void Graphics3DContextLost() = 0;

 private:
  const PP_Instance instance_;
};

// An OpenGL ES 2 context that draws to the embed's surface, which is framebuffer 0.
class Graphics3D {
 public:
  Graphics3D() = default;  // null
  // Null (pp_resource() is 0) when there can be no such context. The browser has 8 bits each for
  // red, green, blue and alpha, no depth, no stencil and no multisampling.
  Graphics3D(Instance* instance, const int32_t attributes[]);
  ~Graphics3D();

  Graphics3D(const Graphics3D&) = delete;
  Graphics3D& operator=(const Graphics3D&) = delete;

  int32_t ResizeBuffers(int32_t width, int32_t height);

  // Shows what has been drawn. The callback always runs, and always later, from the main loop:
  // when the next picture may be drawn, or with an error. Only one swap can be under way.
  int32_t SwapBuffers(const CompletionCallback& callback);

  PP_Resource pp_resource() const { return resource_; }

 private:
  PP_Resource resource_ = 0;
};

}  // namespace pp

// Binds the GL functions to the browser; false when it has no OpenGL ES 2.
bool glInitializePPAPI(PPB_GetInterface getBrowserInterface);
// Chooses the context that GL functions act on; 0 for none.
void glSetCurrentContextPPAPI(PP_Resource context);
// For an instance that ends: no context is current afterwards. Other instances go on.
void glTerminatePPAPI();
