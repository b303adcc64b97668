// The interface between the browser and the plug-in. A plug-in derives its own classes from
// pp::Module and pp::Instance, and defines pp::CreateModule.
//
// All calls between the browser and the plug-in, and all calls of GL functions, must be made on the
// main thread, unless a comment says otherwise.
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
using PP_Instance = int32_t;  // identifies an embed in the page; the numbers are never reused
using PP_Resource = int32_t;  // identifies a graphics context; 0 means no context

enum PP_Result : int32_t {
  PP_OK = 0,
  PP_OK_COMPLETIONPENDING = -1,  // the callback will receive the result
  PP_ERROR_FAILED = -2,
  PP_ERROR_ABORTED = -3,     // the graphics context was deleted before the operation was finished
  PP_ERROR_INPROGRESS = -4,  // the previous operation of this kind hasn't finished yet
  PP_ERROR_CONTEXT_LOST = -5,
};

enum PP_LogLevel {
  PP_LOGLEVEL_LOG,
  PP_LOGLEVEL_ERROR,
};

// Attributes for creating a graphics context. They are passed as an array in which each attribute
// is followed by its value. PP_GRAPHICS3DATTRIB_NONE ends the array.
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

// Returns the browser's interface with this name, or null if the browser doesn't have it.
using PPB_GetInterface = const void* (*)(const char* name);

// The plug-in's entry points, which the browser finds by their names. A plug-in gets them by
// linking the library plugin_entry.
extern "C" {
int32_t PPP_InitializeModule(PP_Module module, PPB_GetInterface getBrowserInterface);
// Returns the pp::ExportedFunction with this name, or null if there is none.
const void* PPP_GetInterface(const char* name);
void PPP_ShutdownModule();
}

namespace pp {

class Graphics3D;
class Instance;

class Core {
 public:
  // Calls the callback on the main thread after the delay. Even with a delay of 0, the callback
  // runs later, from the main loop. Can be called from any thread.
  void CallOnMainThread(int32_t delayMs, const CompletionCallback& callback, int32_t result = 0);
};

// A function of the plug-in that programs such as tests can call directly, without sending a page
// command. The browser calls it on the main thread and passes the instance of one embed. The
// function can return any number of values.
using ExportedFunction =
    std::function<std::vector<double>(Instance& instance, const std::vector<Var>& arguments)>;

class Module {
 public:
  virtual ~Module() = default;

  // Creates the instance for a new embed. The browser deletes the instance when it removes the
  // embed.
  virtual Instance* CreateInstance(PP_Instance instance) = 0;

  static Module* Get();  // returns the process's only module
  Core* core() { return &core_; }
  PPB_GetInterface get_browser_interface() const;

  // Makes a function available to programs that control the browser without a page, such as tests.
  // They get the function from PPP_GetInterface.
  void Export(const std::string& name, ExportedFunction function);

 private:
  Core core_;
};

// Creates the plug-in's module. The plug-in defines this function, and the browser calls it once,
// after it has loaded the plug-in.
Module* CreateModule();

// One embed of the plug-in in the page.
class Instance {
 public:
  explicit Instance(PP_Instance instance) : instance_(instance) {}
  virtual ~Instance() = default;

  Instance(const Instance&) = delete;
  Instance& operator=(const Instance&) = delete;

  PP_Instance pp_instance() const { return instance_; }

  // Called once, before the functions below, with the names and values of the embed's attributes.
  // If this returns false, the browser deletes the instance.
  virtual bool Init(uint32_t argc, const char* argn[], const char* argv[]);

  virtual void DidChangeView(const Rect& position, const Rect& clip);

  // Handles a mouse or wheel event. Returns true if the plug-in has used the event.
  virtual bool HandleInputEvent(const InputEvent& event);

  virtual void HandleMessage(const Var& message);

  // Asks the browser to pass more kinds of events to HandleInputEvent. `classes` is a combination
  // of PP_InputEvent_Class values.
  int32_t RequestInputEvents(uint32_t classes);

  // Makes the embed show what is drawn in this context. Returns false if the context is null or
  // belongs to another instance.
  bool BindGraphics(const Graphics3D& graphics);

  // PostMessage sends a message to the page. LogToConsole writes a message to the browser's
  // console. Both can be called from any thread, and do nothing once the embed has been removed.
  void PostMessage(const Var& text);
  void LogToConsole(PP_LogLevel level, const Var& text);

 private:
  const PP_Instance instance_;
};

// Derive from this class to be notified when the instance's graphics context is lost. All textures,
// buffers and shader programs of the context are lost with it.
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
  Graphics3D() = default;  // no context
  // Creates a context. pp_resource() returns 0 if the attributes require something that isn't
  // supported, such as a depth buffer, a stencil buffer or multisampling.
  Graphics3D(Instance* instance, const int32_t attributes[]);
  ~Graphics3D();

  Graphics3D(const Graphics3D&) = delete;
  Graphics3D& operator=(const Graphics3D&) = delete;

  int32_t ResizeBuffers(int32_t width, int32_t height);

  // Shows what has been drawn. Returns immediately, and calls the callback later: with PP_OK when
  // the plug-in may draw the next picture, otherwise with an error. Fails if the previous swap
  // hasn't finished yet.
  int32_t SwapBuffers(const CompletionCallback& callback);

  PP_Resource pp_resource() const { return resource_; }

 private:
  PP_Resource resource_ = 0;
};

}  // namespace pp

// Prepares the GL functions for use. Returns false if the browser has no OpenGL ES 2.
bool glInitializePPAPI(PPB_GetInterface getBrowserInterface);
// Selects the context that the GL functions use. 0 selects none, and the GL functions then do
// nothing.
void glSetCurrentContextPPAPI(PP_Resource context);
// Deselects the current context. Call this when an instance is deleted.
void glTerminatePPAPI();
