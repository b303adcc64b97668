// The exported functions for the windows: their layout, pages, views and animations, drawing, and
// mouse events.
#include <GLES2/gl2.h>

#include <utility>

#include "base/log.h"
#include "display/api/window_lookup.h"
#include "display/connector_manager.h"
#include "display/shared_surfaces.h"

namespace {

bool IsVectorKind(int kind) {
  return kind >= 0 && kind <= static_cast<int>(VectorKind::kRotation);
}

}  // namespace

// --- Creation, drawing and destruction ----------------------------------------------------------

GLES_STRUCT* GLES_V2_Init(int width, int height, int, int, GLES_ConnectorManager* manager,
                          GLES_InitParam* param) {
  if (!glGetString(GL_VERSION)) return nullptr;  // there is no current GL context
  auto* state = param ? new GLES_STRUCT(*param) : new GLES_STRUCT;
  state->RecreateGlObjects(width, height);
  if (manager) manager->delivery->AddRenderState(state);
  return state;
}

void GLES_V2_Destroy(GLES_STRUCT* state) {
  delete state;
}

void GLES_V2_ContextRestored(GLES_STRUCT* state, int width, int height) {
  if (state) state->RecreateGlObjects(width, height);
}

void GLES_V2_ResizeView(GLES_STRUCT* state, int width, int height) {
  if (state) state->Resize(width, height);
}

void GLES_V2_MessageHandle(GLES_STRUCT* state) {
  if (state) state->ProcessGlQueue();
}

void GLES_V2_InternalDraw(GLES_STRUCT* state, int) {
  if (state) state->Draw();
}

void GLES_V2_RequestDraw(GLES_STRUCT* state, int) {
  if (state) state->RequestDraw();
}

bool GLES_V2_NeedsDraw(GLES_STRUCT* state) {
  return state && state->HasNewDrawRequest();
}

void GLES_V2_ForceDraw(GLES_STRUCT* state, int) {
  if (state) state->queue.RunOnMainThreadAndWait([state] { state->Draw(); });
}

// --- Split layout, page and selection -----------------------------------------------------------

void GLES_V2_SetSplitMode(GLES_STRUCT* state, int layout, int) {
  if (state) state->SetSplitLayout(layout);
}

int GLES_V2_GetSplitMode(GLES_STRUCT* state) {
  return state ? state->GetSplitLayoutIndex() : 0;
}

void GLES_V2_MouseDblClick(GLES_STRUCT* state) {
  if (state) state->ToggleMaximisedWindow();
}

void GLES_V2_SetPage(GLES_STRUCT* state, int page, bool animate) {
  if (state) state->SetPage(page, animate);
}

int GLES_V2_GetPage(GLES_STRUCT* state) {
  return state ? state->CurrentPage() : 0;
}

// Does nothing, because there are always 64 windows.
void GLES_V2_SetScreenCount(GLES_STRUCT*, int, bool) {}

void GLES_V2_SetSelected(GLES_STRUCT* state, int window) {
  if (state) state->SelectWindow(window);
}

int GLES_V2_GetSelected(GLES_STRUCT* state) {
  return state ? state->SelectedWindow() : 0;
}

int GLES_V2_GetSubIndexSelected(GLES_STRUCT* state) {
  return state ? state->PressedSubView() : 0;
}

int GLES_V2_GetCurrentModeSelected(GLES_STRUCT* state, int window) {
  const auto* view = FindWindowForReading(state, window);
  return view ? view->GetSelected() : 0;
}

// --- What one window shows ----------------------------------------------------------------------

void GLES_V2_SwitchMode(GLES_STRUCT* state, int mode, int window, bool animate) {
  base::pluginLog(base::kLogDetail, "GLES_V2_SwitchMode mode=%d;window=%d", mode, window);
  if (const auto view = FindWindow(state, window)) view->SwitchMode(mode, animate);
}

int GLES_V2_GetScreenMode(GLES_STRUCT* state, int window) {
  const auto* view = FindWindowForReading(state, window);
  return view ? view->GetScreenMode() : 0;
}

void GLES_V2_SetInstallMode(GLES_STRUCT* state, int mode, int window) {
  if (state) state->SetInstallMode(mode, window);
}

int GLES_V2_GetInstallMode(GLES_STRUCT* state, int window) {
  return FindWindowForReading(state, window) ? state->InstallMode(window) : 0;
}

void GLES_V2_UpdateViewAngle(GLES_STRUCT* state, int window, float degrees) {
  if (const auto view = FindWindow(state, window)) view->SetViewAngle(degrees);
}

void GLES_V2_EnableGrid(GLES_STRUCT* state, bool on, int window) {
  if (const auto view = FindWindow(state, window)) view->EnableGrid(on);
}

void GLES_V2_SetDualMode(GLES_STRUCT* state, int dualMode, int window) {
  if (const auto view = FindWindow(state, window)) view->SetDualMode(dualMode);
}

int GLES_V2_LoadLogoPath(GLES_STRUCT* state, const char* path) {
  if (state) state->LoadLogo(TextOrEmpty(path));
  return 0;
}

void GLES_V2_StartLoadingAnimation(GLES_STRUCT* state, int window) {
  if (const auto view = FindWindow(state, window)) view->ConnectVideoLoading();
}

void GLES_V2_StopLoadingAnimation(GLES_STRUCT* state, int window) {
  if (const auto view = FindWindow(state, window)) view->CloseVideoLoading();
}

// --- Animations and transforms ------------------------------------------------------------------

long GLES_V2_StartAnimation(GLES_STRUCT* state, int steps, int, int continuous, int kind, int set,
                            float x, float y, float z, int subView, int ease, GLES_AnimationEnd end,
                            void* user, int window) {
  const auto view = FindWindow(state, window);
  if (!view) return 0;
  KEAnimation animation{.kind = static_cast<VectorKind>(kind),
                        .set = set != 0,
                        .subView = subView,
                        .end = {x, y, z},
                        .steps = steps,
                        .continuous = continuous != 0,
                        .ease = ease != 0};
  if (end) animation.onEnd = [=] { end(nullptr, user, window); };
  return view->StartAnimation(std::move(animation));
}

void GLES_V2_StopAnimation(GLES_STRUCT* state, long handle, int window) {
  if (const auto view = FindWindow(state, window)) view->StopAnimation(handle);
}

void GLES_V2_CleanAnimation(GLES_STRUCT* state, int window) {
  if (const auto view = FindWindow(state, window)) view->ClearAnimation();
}

void GLES_V2_StopMouseAnimation(GLES_STRUCT* state, int window) {
  GLES_V2_CleanAnimation(state, window);
}

void GLES_V2_TransformObject(GLES_STRUCT* state, int kind, int set, int subView, int window,
                             float x, float y, float z) {
  const auto view = FindWindow(state, window);
  if (view && IsVectorKind(kind)) {
    view->SetTransformVector(static_cast<VectorKind>(kind), {x, y, z}, set != 0, subView);
  }
}

void GLES_V2_InvisibleTransformObject(GLES_STRUCT* state, int mode, int kind, int set, int subView,
                                      int window, float x, float y, float z) {
  if (!FindWindow(state, window)) return;
  state->GetSharedSurfaces().multiView.TransformVertex(mode, {x, y, z}, set != 0,
                                                       static_cast<VectorKind>(kind), subView);
}

void GLES_V2_GetObjectPositionWeb(GLES_STRUCT* state, float* xyz, int kind, int set, int subView,
                                  int window) {
  const auto* view = FindWindowForReading(state, window);
  if (!view || !IsVectorKind(kind)) return;
  const Vector3<float> value =
      view->GetTransformVector(static_cast<VectorKind>(kind), set != 0, subView);
  xyz[0] = value.x;
  xyz[1] = value.y;
  xyz[2] = value.z;
}

void GLES_V2_GetObjectPosition(GLES_STRUCT* state, float* x, float* y, float* z, int kind, int set,
                               int window, int subView) {
  base::pluginLog(base::kLogTrace, "GLES_V2_GetObjectPosition index=%d;scrnindex=%d", window,
                  subView);
  float xyz[3] = {*x, *y, *z};
  GLES_V2_GetObjectPositionWeb(state, xyz, kind, set, subView, window);
  *x = xyz[0];
  *y = xyz[1];
  *z = xyz[2];
}

// --- Mouse events -------------------------------------------------------------------------------

void GLES_V2_MouseDown(GLES_STRUCT* state, int x, int y, int* window) {
  const int pressed = state ? state->MouseDown(x, y) : -1;
  if (window) *window = pressed;
}

void GLES_V2_MouseMove(GLES_STRUCT* state, int x, int y, int installMode) {
  if (state) state->MouseMove(x, y, installMode);
}

void GLES_V2_MouseUp(GLES_STRUCT* state, int x, int y, int installMode) {
  if (state) state->MouseUp(x, y, installMode);
}

void GLES_V2_MouseWheel(GLES_STRUCT* state, int delta, int x, int y) {
  if (state) state->MouseWheel(delta, x, y);
}
