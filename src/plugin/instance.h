// The plug-in as the browser sees it: one module for each process, and one instance for each embed.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>

#include "base/clock.h"
#include "browser/api.h"
#include "display/connector_manager.h"
#include "display/render_state.h"
#include "plugin/connections.h"
#include "plugin/page_arguments.h"

class DemoModule : public pp::Module {
 public:
  DemoModule();
  pp::Instance* CreateInstance(PP_Instance instance) override;
};

// One instance of the plug-in in a web page, also called an embed. The browser calls it on the main
// thread. The connections report their events on their own threads (see page_events.h).
//
// The OpenGL context can be lost and created again at any time. Connections, layout and windows
// remain.
class DemoInstance : public pp::Instance, public pp::Graphics3DClient {
 public:
  explicit DemoInstance(PP_Instance instance);
  ~DemoInstance() override;

  bool Init(uint32_t argc, const char* argn[], const char* argv[]) override;
  void DidChangeView(const pp::Rect& position, const pp::Rect& clip) override;
  bool HandleInputEvent(const pp::InputEvent& event) override;
  void HandleMessage(const pp::Var& message) override;
  void Graphics3DContextLost() override;

  // The page's commands use these functions to access the parts of the embed.
  GLES_STRUCT& renderState() { return *renderState_; }
  GLES_ConnectorManager& videoManager() { return *videoManager_; }
  ConnectManager2& connections() { return videoManager_->connections; }
  PageContexts& pageContexts() { return pageContexts_; }
  ConnectionPool& connectionPool() { return connectionPool_; }

  // Connects to the device that the arguments describe, and announces the connection to the page.
  // Returns the connection's handle, or 0 if that fails.
  long handleConnect(const PageArguments& arguments, int window);
  void OpenVideo(const LiveVideo& video, long conn);

  // Returns the connection that the selected window shows, or 0 if there is none.
  long GetSelectedConn();

  // Selects the connection whose sound is played, or 0 for none. Only one embed of the process can
  // play sound: the embed that has selected a connection last.
  void SetAudibleConnection(long conn);
  bool AllowPlayAudio(long conn) const;

  // Shows only the selected window, or returns to the previous layout. Reports the change to the
  // page.
  void ToggleMaximisedWindow();
  bool HasMaximisedWindow() const { return isMaximised_; }

  // PostEvent and HandleError send an event to the page. WriteToConsole writes a line to the
  // browser's console. All three functions are thread-safe.
  void PostEvent(const std::string& event);
  void HandleError(const char* message, int code);
  void WriteToConsole(const std::string& text) { LogToConsole(PP_LOGLEVEL_LOG, pp::Var(text)); }

 private:
  void InitGL(int32_t unusedResult);
  void CreateGlContext();
  void RetryCreateGlContext(int32_t unusedResult);
  void Paint();
  void OnBuffersSwapped(int32_t swapResult);
  void OnIdleTimeout(int32_t unusedResult);
  void OnDrawRequest(int32_t unusedResult);
  void MakeGlContextCurrent();

  void OnMouseWheel(float delta);
  void OnLeftButtonDown(const pp::Point& position);
  void OnLeftButtonUp(const pp::Point& position);
  void MouseDbClickTest(const pp::Point& position);

  using Callbacks = pp::CompletionCallbackFactory<DemoInstance, pp::ThreadSafeThreadTraits>;
  Callbacks callbacks_{this};
  std::unique_ptr<pp::Graphics3D> context_;
  // Creates the callbacks for painting. When the OpenGL context is destroyed, this object is
  // destroyed too, which cancels these callbacks.
  std::optional<Callbacks> paintCallbacks_;
  base::Clock::time_point nextDrawTime_;
  bool isSwapping_ = false;
  bool isIdle_ = false;
  pp::Size size_;

  std::unique_ptr<GLES_STRUCT> renderState_;
  std::unique_ptr<GLES_ConnectorManager> videoManager_;

  PageContexts pageContexts_;
  ConnectionPool connectionPool_;
  std::atomic<long> audibleConnection_{0};
  bool isMaximised_ = false;

  struct {
    int x = 0;
    int y = 0;
    uint32_t ms = 0;
  } lastClick_;
  // The last position of the mouse pointer. Wheel events need it, because they contain no position.
  pp::Point pointerPosition_;
  float partialWheelStep_ = 0;  // the wheel's movement since the last complete step
};
