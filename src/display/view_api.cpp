// Layout, page and selection, what one window shows, its animations, and the pointer.
#include <algorithm>
#include <utility>

#include "base/log.h"
#include "display/holder.h"
#include "display/render_state.h"
#include "media/audio_output.h"

namespace {

constexpr int kLastInstallMode = 2;

bool IsWindow(int window) {
  // Window numbers are array indexes, so they run from 0 to kWindowCount - 1.
  return window >= 0 && window < kWindowCount;
}

bool IsKind(int kind) {
  // The upper limit is the number of kRotation, so a kind with a higher number would be refused
  // before it is cast to Moved.
  return kind >= 0 && kind <= static_cast<int>(Moved::kRotation);
}

}  // namespace

// --- Life ---------------------------------------------------------------------------------------

GLES_STRUCT* GLES_V2_Init(int width, int height, int, int, GLES_ConnectorManager* holder,
                          GLES_InitParam* param) {
  // A null "param" stands for default parameters. The holder is optional too; without one, no
  // delivery learns about this render state.
  auto* state = new GLES_STRUCT(width, height, param ? *param : GLES_InitParam{});
  if (holder) holder->delivery.SetRenderState(state);
  return state;
}

void GLES_V2_Destroy(GLES_STRUCT* state) {
  delete state;
}

void GLES_V2_ContextRestored(GLES_STRUCT* state, int width, int height) {
  if (state) state->RestoreContext(width, height);
}

void GLES_V2_ResizeView(GLES_STRUCT* state, int width, int height) {
  if (state) state->Resize(width, height);
}

void GLES_V2_MessageHandle(GLES_STRUCT* state) {
  if (!state) return;
  // Hands the queued pictures to their windows. A picture without pixels is a request to clear the
  // window, so it returns early and isn't reported to "motion". A redraw is requested only if
  // Drain returns true, so calls that find nothing to do don't cause drawing.
  const bool busy = state->queue.Drain([state](int window, const media::Picture& picture) {
    if (!picture.rgba) {
      state->Window(window).ClearPicture();
      return;
    }
    state->Window(window).LoadTexture(picture.width, picture.height, picture.rgba.get());
    state->motion.OnPicture(window);
  });
  if (busy) state->RequestDraw();
}

void GLES_V2_InternalDraw(GLES_STRUCT* state, int) {
  if (state) state->Draw();
}

void GLES_V2_RequestDraw(GLES_STRUCT* state, int) {
  if (state) state->RequestDraw();
}

bool GLES_V2_NeedsDraw(GLES_STRUCT* state) {
  return state && state->NeedsDraw();
}

void GLES_V2_ForceDraw(GLES_STRUCT* state, int) {
  // Passes the drawing to the queue, unlike GLES_V2_InternalDraw, which draws directly on the
  // calling thread.
  if (state) state->queue.RunAndWait([state] { state->Draw(); });
}

// --- Split layout, page and selection -----------------------------------------------------------

void GLES_V2_SetSplitMode(GLES_STRUCT* state, int layout, int) {
  if (!state || layout < 0 || layout >= kLayoutCount) return;
  // Only notes the wish. GLES_V2_GetSplitMode reads "layout", so it can still return the old
  // number right after this call.
  state->pendingLayout = layout;
  state->RequestDraw();
}

int GLES_V2_GetSplitMode(GLES_STRUCT* state) {
  return state ? state->layout : 0;
}

void GLES_V2_MouseDblClick(GLES_STRUCT* state) {
  if (!state) return;
  // Toggles between the single layout and the previous one. From layout 4, the first double click
  // saves 4 and requests layout 0; the second requests 4 and sets savedLayout back to -1. Asking
  // for the upcoming layout takes a change into account that hasn't been applied yet. If no layout
  // is saved, a double click in the single layout changes nothing but still requests a redraw.
  if (state->UpcomingLayout() != kSingleLayout) {
    state->savedLayout = state->UpcomingLayout();
    state->pendingLayout = kSingleLayout;
  } else if (state->savedLayout >= 0) {
    state->pendingLayout = state->savedLayout;
    state->savedLayout = -1;
  }
  state->RequestDraw();
}

void GLES_V2_SetPage(GLES_STRUCT* state, int page, bool animate) {
  // The limit depends on the current layout, not on one that is still pending.
  if (!state || page < 0 || page >= kWindowCount / WindowsInLayout(state->layout)) return;
  if (animate) {
    // An animated change leaves "page" alone and stores the target in pageTurn, so GLES_V2_GetPage
    // still returns the old page here. The middle value is the direction: going from page 2 to 5
    // gives 0, and from 5 to 2 gives 1.
    state->pageTurn = {0, page > state->page ? 0 : 1, page};
  } else {
    state->page = page;
  }
  state->RequestDraw();
}

int GLES_V2_GetPage(GLES_STRUCT* state) {
  return state ? state->page : 0;
}

// The windows are always 64.
void GLES_V2_SetScreenCount(GLES_STRUCT*, int, bool) {}

void GLES_V2_SetSelected(GLES_STRUCT* state, int window) {
  if (!state || !IsWindow(window)) return;
  state->Select(window);
  // Changes the page only if the window isn't visible yet. With 4 windows per page, window 10 is
  // on page 10 / 4 = 2.
  if (!state->WindowRect(window)) state->page = window / WindowsInLayout(state->layout);
}

int GLES_V2_GetSelected(GLES_STRUCT* state) {
  return state ? state->selectedWindow : 0;
}

int GLES_V2_GetSubIndexSelected(GLES_STRUCT* state) {
  // This is the value that GLES_V2_MouseDown takes from the pressed window.
  // GLES_V2_GetCurrentModeSelected asks a given window instead.
  return state ? state->selectedSubView : 0;
}

int GLES_V2_GetCurrentModeSelected(GLES_STRUCT* state, int window) {
  const auto* view = ReadWindow(state, window);
  return view ? view->GetSelected() : 0;
}

// --- What one window shows ----------------------------------------------------------------------

void GLES_V2_SwitchMode(GLES_STRUCT* state, int mode, int window, bool animate) {
  if (const auto view = FindWindow(state, window)) view->SwitchMode(mode, animate);
}

int GLES_V2_GetScreenMode(GLES_STRUCT* state, int window) {
  const auto* view = ReadWindow(state, window);
  return view ? view->GetScreenMode() : 0;
}

void GLES_V2_SetInstallMode(GLES_STRUCT* state, int mode, int window) {
  // The window must be checked before it is used as an index. A mode outside 0 to 2 is ignored and
  // the previous one stays, so this function can't set the negative value with which InstallModeOr
  // falls back to the caller's mode.
  if (FindWindow(state, window) && mode >= 0 && mode <= kLastInstallMode) {
    state->installModes[window] = mode;
  }
}

int GLES_V2_GetInstallMode(GLES_STRUCT* state, int window) {
  return ReadWindow(state, window) ? state->InstallMode(window) : 0;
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
  // The result is 0 in all cases, so it doesn't tell whether a logo was loaded.
  if (state) state->LoadLogo(path);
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
  // Returns 0 if the window isn't found, otherwise the handle that GLES_V2_StopAnimation expects.
  const auto view = FindWindow(state, window);
  if (!view) return 0;
  KEAnimation animation{static_cast<Moved>(kind), set != 0, subView, {x, y, z}, steps,
                        continuous != 0,          ease != 0};
  // The lambda copies its values because it can outlive this call. "user" is kept as a plain
  // pointer, so the caller must keep its target valid until the callback has run. The callback's
  // first argument is null.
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
  if (view && IsKind(kind)) {
    view->SetVector(static_cast<Moved>(kind), {x, y, z}, set != 0, subView);
  }
}

void GLES_V2_GetObjectPositionWeb(GLES_STRUCT* state, float* xyz, int kind, int set, int subView,
                                  int window) {
  const auto* view = ReadWindow(state, window);
  // On a wrong window or kind, "xyz" keeps its contents.
  if (!view || !IsKind(kind)) return;
  const Vector3<float> value = view->GetVector(static_cast<Moved>(kind), set != 0, subView);
  xyz[0] = value.x;
  xyz[1] = value.y;
  xyz[2] = value.z;
}

// "window" comes before "subView" here, but after it in GLES_V2_GetObjectPositionWeb and
// GLES_V2_TransformObject. All are ints, so swapped arguments still compile.
void GLES_V2_GetObjectPosition(GLES_STRUCT* state, float* x, float* y, float* z, int kind, int set,
                               int window, int subView) {
  // Starts with the caller's values, so that a failed lookup writes the same values back. The
  // three variables must therefore be initialized.
  float xyz[3] = {*x, *y, *z};
  GLES_V2_GetObjectPositionWeb(state, xyz, kind, set, subView, window);
  *x = xyz[0];
  *y = xyz[1];
  *z = xyz[2];
}

// --- Pointer ------------------------------------------------------------------------------------

namespace {

// The pressed window with the place that it has in the view; null when it isn't shown any more.
struct Target {
  WindowInUse view;
  int left = 0;
  int top = 0;
};

// Finds a window and its place, so that the pointer functions can convert view coordinates into
// window coordinates. The result has a null view if the window doesn't exist or isn't shown.
Target Aim(GLES_STRUCT* state, int window) {
  auto view = FindWindow(state, window);
  // WindowRect is called only if a window was found. The pointer functions rely on this when they
  // pass a null state together with window -1.
  const auto rect = view ? state->WindowRect(window) : std::nullopt;
  if (!rect) return {};
  // The window needs its current size before it handles the pointer, because the layout or the
  // view size can change between two events.
  view->SetWindowWidthHeight(rect->width, rect->height);
  return {std::move(view), rect->left, rect->top};
}

int InstallModeOr(GLES_STRUCT* state, int installMode) {
  // The window's own mode has priority if it isn't negative. An own mode of 2 beats a passed 1,
  // while -1 lets the 1 through.
  const int own = state->InstallMode(state->pressedWindow);
  return own >= 0 ? own : installMode;
}

}  // namespace

void GLES_V2_MouseDown(GLES_STRUCT* state, int x, int y, int* window) {
  *window = -1;
  // The caller gets -1 if there is no render state.
  if (!state) return;
  *window = state->pressedWindow = state->WindowAt(x, y);
  // A press outside all windows stores -1 in pressedWindow as well, so the moves and the release
  // that follow are ignored.
  const Target target = Aim(state, *window);
  if (!target.view) return;
  state->Select(*window);
  target.view->DoTapOrMouseDown(x - target.left, y - target.top);
  // Must come after the press has been handled, so that the sub-view belongs to this press.
  state->selectedSubView = target.view->PressedSubView();
}

void GLES_V2_MouseMove(GLES_STRUCT* state, int x, int y, int installMode) {
  // Uses the pressed window, not the one under the pointer, so a drag continues beyond the
  // window's edge. Coordinates can then be negative: x = 380 in a window that begins at 400
  // becomes -20.
  if (const Target target = Aim(state, state ? state->pressedWindow : -1); target.view) {
    target.view->DoTapOrMouseMove(x - target.left, y - target.top,
                                  InstallModeOr(state, installMode));
  }
}

void GLES_V2_MouseUp(GLES_STRUCT* state, int x, int y, int installMode) {
  if (const Target target = Aim(state, state ? state->pressedWindow : -1); target.view) {
    target.view->DoTapOrMouseUp(x - target.left, y - target.top, InstallModeOr(state, installMode));
  }
}

void GLES_V2_MouseWheel(GLES_STRUCT* state, int delta, int x, int y) {
  // The wheel acts on the window under the pointer and changes neither the selection nor
  // pressedWindow.
  if (const Target target = Aim(state, state ? state->WindowAt(x, y) : -1); target.view) {
    target.view->DoTapOrMouseWheel(delta, x - target.left, y - target.top);
  }
}

// --- Sound --------------------------------------------------------------------------------------

void GLES_V2_PlayAudio(const char* pcm, int bytes) {
  // Converts the byte count into 16-bit samples: 320 bytes are 160 samples, or 20 ms of sound.
  KE_OpenAL::SharedInstance().openAudio(
      {reinterpret_cast<const int16_t*>(pcm), bytes / sizeof(int16_t)});
}

void GLES_V2_StopAudio() {
  // The device stays open. Clearing also ends the waiting time after a failed attempt, so the next
  // packet may try to open the device at once.
  KE_OpenAL::SharedInstance().clearQueue();
}
