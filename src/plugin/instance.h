// The plug-in as the browser sees it: one module a process, one instance an embed.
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

// One embed. The browser calls it on the main thread; its connections call the page callbacks
// (page_events.cpp) on their own threads.
//
// The GL context may be lost and made anew at any time; connections, layout and windows live on.
class DemoInstance : public pp::Instance, public pp::Graphics3DClient {
 public:
  explicit DemoInstance(PP_Instance instance);
  ~DemoInstance() override;

  bool Init(uint32_t argc, const char* argn[], const char* argv[]) override;
  void DidChangeView(const pp::Rect& position, const pp::Rect& clip) override;
  bool HandleInputEvent(const pp::InputEvent& event) override;
  void HandleMessage(const pp::Var& message) override;
  void Graphics3DContextLost() override;

  // What the page's commands work with.
  GLES_STRUCT& windows() { return *windows_; }
  // Devices' video in the windows, and everything else that devices can do.
  GLES_ConnectorManager& video() { return *video_; }
  ConnectManager2& connections() { return video_->connections; }
  PageContexts& contexts() { return contexts_; }
  ConnectionPool& pool() { return pool_; }

  // Connects as the command's arguments say and announces the connection to the page. The result
  // is its handle.
  long handleConnect(const PageArguments& arguments, int window);
  void OpenVideo(const LiveVideo& video, long conn);

  // The connection shown in the selected window, 0 for none.
  long GetSelectedConn();

  // The one connection whose sound may play; 0 for none. The embeds of a process share a
  // loudspeaker: the one that has chosen a connection last is heard.
  void SetAudioConnection(long conn);
  bool AllowPlayAudio(long conn) const;

  // Shows the selected window alone, or the layout before again, and tells the page.
  void ToggleMaximised();
  bool IsMaximised() const { return maximised_; }

  // To the browser's console and to the page. From any thread.
  void PostEvent(const std::string& event);
  void HandleError(const char* message, int code);
  void Console(const std::string& text) { LogToConsole(PP_LOGLEVEL_LOG, pp::Var(text)); }

 private:
  void InitGL(int32_t result);
  void CreateContext();
  void RetryContext(int32_t result);
  void Paint();
  void OnSwapped(int32_t result);
  void OnRested(int32_t result);
  void OnDrawRequest(int32_t result);
  void MakeContextCurrent();

  void OnWheel(float delta);
  void OnLeftButtonDown(const pp::Point& at);
  void OnLeftButtonUp(const pp::Point& at);
  void MouseDbClickTest(const pp::Point& at);

  using Callbacks = pp::CompletionCallbackFactory<DemoInstance, pp::ThreadSafeThreadTraits>;
  Callbacks callbacks_{this};
  std::unique_ptr<pp::Graphics3D> context_;
  std::optional<Callbacks> paints_;  // end with their context
  base::Clock::time_point nextDraw_;
  bool isSwapping_ = false;
  bool isResting_ = false;
  pp::Size size_;

  std::unique_ptr<GLES_STRUCT> windows_;
  std::unique_ptr<GLES_ConnectorManager> video_;

  PageContexts contexts_;
  ConnectionPool pool_;
  std::atomic<long> audioConnection_{0};
  bool maximised_ = false;

  struct {
    int x = 0;
    int y = 0;
    uint32_t ms = 0;
  } lastClick_;
  pp::Point pointer_;  // of the last move: wheel events bring no position
  float wheel_ = 0;    // what it has turned since the last whole step
};
