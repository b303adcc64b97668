#include "plugin/instance.h"

#include "plugin/page_events.h"
#include "plugin/search_device.h"
#include "uidl_devices/process_devices.h"

namespace {

std::atomic<const DemoInstance*> audibleInstance = nullptr;

}  // namespace

pp::Module* pp::CreateModule() {
  return new DemoModule;
}

pp::Instance* DemoModule::CreateInstance(PP_Instance instance) {
  return new DemoInstance(instance);
}

DemoInstance::DemoInstance(PP_Instance instance)
    : pp::Instance(instance),
      pp::Graphics3DClient(this),
      renderState_(std::make_unique<GLES_STRUCT>()),
      videoManager_(std::make_unique<GLES_ConnectorManager>(std::make_unique<PageEvents>(*this))) {
  videoManager_->delivery->AddRenderState(renderState_.get());
  renderState_->onDrawRequest = [this] {
    pp::Module::Get()->core()->CallOnMainThread(
        0, callbacks_.NewCallback(&DemoInstance::OnDrawRequest));
  };
}

DemoInstance::~DemoInstance() {
  // First make sure that nothing calls this instance any more. Then destroy the objects that such
  // calls use.
  RemoveOnlineCheckReceiver(this);
  RemoveDeviceSearchReceiver(*this);
  MakeGlContextCurrent();
  videoManager_.reset();
  renderState_.reset();
  glSetCurrentContextPPAPI(0);
  context_.reset();
  glTerminatePPAPI();
}

bool DemoInstance::Init(uint32_t, const char*[], const char*[]) {
  RequestInputEvents(PP_INPUTEVENT_CLASS_MOUSE);
  RequestInputEvents(PP_INPUTEVENT_CLASS_WHEEL);
  uidl::SetOnlineCallback(uidl::OnlineListener::kPages, CkeckDeviceOnline);
  return glInitializePPAPI(pp::Module::Get()->get_browser_interface());
}

void DemoInstance::DidChangeView(const pp::Rect& position, const pp::Rect&) {
  if (position.size().IsEmpty()) return;
  size_ = position.size();
  InitGL(PP_OK);
}

void DemoInstance::InitGL(int32_t) {
  SetAudibleConnection(0);
  if (context_) {
    MakeGlContextCurrent();
    context_->ResizeBuffers(size_.width(), size_.height());
    renderState_->Resize(size_.width(), size_.height());
    return;
  }

  CreateGlContext();
  WriteToConsole("Start init ......................");
  renderState_->RecreateGlObjects(size_.width(), size_.height());
  WriteToConsole("End init ......................");
  Paint();
}

void DemoInstance::CreateGlContext() {
  // clang-format off
  const int32_t attributes[] = {PP_GRAPHICS3DATTRIB_ALPHA_SIZE, 8,
                                PP_GRAPHICS3DATTRIB_BLUE_SIZE, 8,
                                PP_GRAPHICS3DATTRIB_GREEN_SIZE, 8,
                                PP_GRAPHICS3DATTRIB_RED_SIZE, 8,
                                PP_GRAPHICS3DATTRIB_DEPTH_SIZE, 0,
                                PP_GRAPHICS3DATTRIB_STENCIL_SIZE, 0,
                                PP_GRAPHICS3DATTRIB_SAMPLES, 0,
                                PP_GRAPHICS3DATTRIB_SAMPLE_BUFFERS, 0,
                                PP_GRAPHICS3DATTRIB_WIDTH, size_.width(),
                                PP_GRAPHICS3DATTRIB_HEIGHT, size_.height(),
                                PP_GRAPHICS3DATTRIB_NONE};
  // clang-format on
  context_ = std::make_unique<pp::Graphics3D>(this, attributes);
  // If no OpenGL context can be created, use an empty one until the next attempt. OpenGL calls then
  // do nothing, and painting stops at the first swap.
  if (!BindGraphics(*context_)) {
    // The graphics driver may be restarting, so wait for this time in milliseconds before trying
    // again.
    constexpr int32_t kRetryDelay = 1000;
    context_ = std::make_unique<pp::Graphics3D>();
    pp::Module::Get()->core()->CallOnMainThread(
        kRetryDelay, callbacks_.NewCallback(&DemoInstance::RetryCreateGlContext));
  }
  paintCallbacks_.emplace(this);
  isSwapping_ = isIdle_ = false;
  MakeGlContextCurrent();
}

void DemoInstance::RetryCreateGlContext(int32_t) {
  CreateGlContext();
  if (context_->pp_resource() == 0) return;
  renderState_->RecreateGlObjects(size_.width(), size_.height());
  Paint();
}

// Selects this embed's OpenGL context. Each embed of the process has its own context.
void DemoInstance::MakeGlContextCurrent() {
  glSetCurrentContextPPAPI(context_ ? context_->pp_resource() : 0);
}

// Draws the windows if anything has changed, and runs again after the buffers have been swapped. If
// nothing has changed, runs again when a redraw is requested, or after kMaxIdleTime at the latest.
void DemoInstance::Paint() {
  constexpr base::milliseconds kMaxIdleTime{250};
  MakeGlContextCurrent();
  renderState_->ProcessGlQueue();
  while (const auto due = videoManager_->GetNextVideoToOpen()) OpenVideo(due->video, due->conn);
  const auto now = base::Clock::now();
  if (renderState_->HasNewDrawRequest() || now >= nextDrawTime_) {
    nextDrawTime_ = now + kMaxIdleTime;
    renderState_->Draw();
    isSwapping_ = true;
    context_->SwapBuffers(paintCallbacks_->NewCallback(&DemoInstance::OnBuffersSwapped));
  } else if (!isIdle_) {
    const auto idleTime = std::chrono::ceil<base::milliseconds>(nextDrawTime_ - now);
    isIdle_ = true;
    pp::Module::Get()->core()->CallOnMainThread(
        static_cast<int32_t>(idleTime.count()),
        paintCallbacks_->NewCallback(&DemoInstance::OnIdleTimeout));
  }
}

// Continues to paint after the buffers have been swapped. If the swap has failed, painting stops
// until there is a new context.
void DemoInstance::OnBuffersSwapped(int32_t swapResult) {
  if (swapResult != PP_OK) return;
  isSwapping_ = false;
  Paint();
}

void DemoInstance::OnIdleTimeout(int32_t) {
  isIdle_ = false;
  if (!isSwapping_) Paint();
}

void DemoInstance::OnDrawRequest(int32_t) {
  if (context_ && !isSwapping_) Paint();
}

void DemoInstance::Graphics3DContextLost() {
  glSetCurrentContextPPAPI(0);
  paintCallbacks_.reset();
  context_.reset();
  pp::Module::Get()->core()->CallOnMainThread(0, callbacks_.NewCallback(&DemoInstance::InitGL));
}

// The page can assign several connections to the same window. Returns the connection whose video
// was requested last for the selected window. If there is none, returns the connection that was
// assigned first.
long DemoInstance::GetSelectedConn() {
  const int window = renderState_->SelectedWindow();
  const long shown = connections().GetConnectionShownIn(window);
  return shown != 0 ? shown : pageContexts_.GetConnByIndex(window);
}

void DemoInstance::SetAudibleConnection(long conn) {
  audibleConnection_ = conn;
  if (conn != 0) audibleInstance = this;
}

bool DemoInstance::AllowPlayAudio(long conn) const {
  return audibleInstance == this && conn == audibleConnection_ &&
         pageContexts_.GetModuleAllowAudio(conn);
}
