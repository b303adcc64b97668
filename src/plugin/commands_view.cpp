// Layouts, what the windows show, the camera's own pan, tilt and zoom, and the animated views.
#include "base/log.h"
#include "base/text_format.h"
#include "plugin/commands.h"
#include "views/view_layouts.h"

void DemoInstance::ToggleMaximised() {
  GLES_V2_MouseDblClick(renderState_);
  maximised_ = !maximised_;
  PostEvent(base::Format(R"({"cmd":"OnMaxEvent", "handle":"%lu", "EventNumber":%d})",
                         reinterpret_cast<unsigned long>(renderState_), maximised_));
}

namespace {

// Layouts.

void SplitScreen(DemoInstance& plugin, const PageArguments& arguments) {
  if (plugin.IsMaximised()) plugin.ToggleMaximised();
  const int layout = arguments.Byte("mode");
  if (layout == 0 && GLES_V2_GetSplitMode(plugin.GetGLESHandle()) > 0) plugin.ToggleMaximised();
  GLES_V2_SetSplitMode(plugin.GetGLESHandle(), layout, 0);
  plugin.Console(base::Format("GLES_V2_SetSplitMode:%d", layout));
}

void SwitchMaximised(DemoInstance& plugin, const PageArguments&) {
  plugin.ToggleMaximised();
}

void PostLogoPath(DemoInstance& plugin, const PageArguments& arguments) {
  constexpr size_t kLongestPath = 299;
  GLES_V2_LoadLogoPath(plugin.GetGLESHandle(),
                       arguments.Text("logoPath").substr(0, kLongestPath).c_str());
}

// Pages send these two, but nothing depends on them.
void ChangeWindows(DemoInstance&, const PageArguments& arguments) {
  base::pluginLog(base::kLogDetail, "m_currnet_window = %d", arguments.Integer("currentwindows"));
}

void SetScreenCount(DemoInstance& plugin, const PageArguments& arguments) {
  GLES_V2_SetScreenCount(plugin.GetGLESHandle(), arguments.Integer("count"), false);
}

// One window.

constexpr int kInstalledOnCeiling = 0;
constexpr int kInstalledOnWall = 1;

// The view angle that suits a display mode on a camera installed so, 0 for no change.
float ViewAngle(int installMode, int mode) {
  const bool tilted = mode == kTiltedHemisphere;
  switch (installMode) {
    case 0:
      return tilted ? 60 : 90;
    case 1:
      return 60;
    case 2:
      return tilted ? 120 : 60;
    default:
      return 0;
  }
}

void SwitchMode(DemoInstance& plugin, const PageArguments& arguments) {
  GLES_STRUCT* state = plugin.GetGLESHandle();
  int mode = arguments.Integer("mode");
  if (mode < 0 || mode > kLastPageLayout) mode = kPlainPicture;
  const int window = WindowOrSelected(plugin, arguments.Integer("winIndex"));
  const int installMode = arguments.Integer("installmode");

  GLES_V2_CleanAnimation(state, window);
  GLES_V2_SetInstallMode(state, installMode, window);
  if (const float angle = ViewAngle(installMode, mode); angle > 0) {
    GLES_V2_UpdateViewAngle(state, window, angle);
  }
  GLES_V2_SwitchMode(state, mode, window, false);
  GLES_V2_RequestDraw(state, window);
}

void SetInstallMode(DemoInstance& plugin, const PageArguments& arguments) {
  GLES_V2_SetInstallMode(plugin.GetGLESHandle(), arguments.Integer("mode"),
                         arguments.Integer("index"));
}

void UpdateViewAngle(DemoInstance& plugin, const PageArguments& arguments) {
  GLES_V2_UpdateViewAngle(plugin.GetGLESHandle(), arguments.Integer("index"),
                          arguments.Number("angle"));
}

template <bool On>
void EnableGrid(DemoInstance& plugin, const PageArguments&) {
  GLES_V2_EnableGrid(plugin.GetGLESHandle(), On, plugin.SelectedWindow());
}

template <void (*Function)(GLES_STRUCT*, int window)>
void OnWindow(DemoInstance& plugin, const PageArguments& arguments) {
  Function(plugin.GetGLESHandle(), arguments.Integer("index"));
}

// Animations.

enum Kind { kPosition, kScale, kRotation };

void StartAnimation(DemoInstance& plugin, const PageArguments& arguments) {
  const long handle = GLES_V2_StartAnimation(
      plugin.GetGLESHandle(), arguments.Integer("step"), arguments.Integer("duration"),
      arguments.Integer("loop"), arguments.Integer("anitype"), arguments.Integer("texture"),
      arguments.Number("ex"), arguments.Number("ey"), arguments.Number("ez"),
      arguments.Integer("index"), arguments.Integer("inertia"), nullptr, nullptr,
      arguments.Integer("srcindex"));
  plugin.PostEvent(base::Format(R"({"cmd":"OnGetAnmationHandle", "phandle":%lu})", handle));
}

void StopAnimation(DemoInstance& plugin, const PageArguments& arguments) {
  GLES_V2_StopAnimation(plugin.GetGLESHandle(), arguments.AnimationHandle("phandle"),
                        arguments.Integer("srcindex"));
}

// A single view has no selected part; what is asked of "the selected one" is then asked of view 0.
int SubViewOrSelected(const DemoInstance& plugin, int subView) {
  if (subView < 0) subView = GLES_V2_GetSubIndexSelected(plugin.GetGLESHandle());
  return subView < 0 ? 0 : subView;
}

void GetCurrentPosition(DemoInstance& plugin, const PageArguments& arguments) {
  const int subView = SubViewOrSelected(plugin, arguments.Integer("index"));
  for (const int kind : {kPosition, kScale, kRotation}) {
    float x = 0, y = 0, z = 0;
    GLES_V2_GetObjectPosition(plugin.GetGLESHandle(), &x, &y, &z, kind, 0, plugin.SelectedWindow(),
                              subView);
    plugin.PostEvent(base::Format(
        R"({"cmd":"OnGetCurrentPosition", "winIndex":%d,"type":%d, "x":%f, "y":%f, "z":%f})",
        subView, kind, x, y, z));
  }
}

void GetCruiseSelectIndex(DemoInstance& plugin, const PageArguments&) {
  plugin.PostEvent(base::Format(R"({"cmd":"onGetcuriseselectIndex", "srcindex":%d})",
                                GLES_V2_GetSubIndexSelected(plugin.GetGLESHandle())));
}

void StartPresetCruise(DemoInstance& plugin, const PageArguments& arguments) {
  constexpr int kSteps = 100;
  constexpr int kDuration = 500;
  GLES_V2_StartAnimation(plugin.GetGLESHandle(), kSteps, kDuration, false,
                         arguments.Integer("type"), 0, arguments.Number("x"), arguments.Number("y"),
                         arguments.Number("z"),
                         SubViewOrSelected(plugin, arguments.Integer("index")), true, nullptr,
                         nullptr, WindowOrSelected(plugin, arguments.Integer("winIndex")));
}

void StopPresetCruise(DemoInstance& plugin, const PageArguments& arguments) {
  GLES_V2_CleanAnimation(plugin.GetGLESHandle(),
                         WindowOrSelected(plugin, arguments.Integer("winIndex")));
}

void StopCruise(DemoInstance& plugin, const PageArguments&) {
  GLES_V2_CleanAnimation(plugin.GetGLESHandle(), plugin.SelectedWindow());
}

// A camera on a wall looks left and right for ever: each swing starts the next from its end.
template <int Degrees>
void SwingWall(void*, void* renderState, int window) {
  constexpr int kSteps = 1000;
  constexpr int kDuration = 500;
  auto* state = static_cast<GLES_STRUCT*>(renderState);
  float x = 0, y = 0, z = 0;
  GLES_V2_GetObjectPosition(state, &x, &y, &z, kRotation, 0, window, 0);
  GLES_V2_StartAnimation(state, kSteps, kDuration, false, kRotation, 0, x, Degrees, z, 0, false,
                         SwingWall<-Degrees>, state, window);
}

// Keeps moving a sub-view by the same amount at every tick.
void Move(GLES_STRUCT* state, int window, int subView, Kind kind, int set, float x, float y,
          float z) {
  GLES_V2_StartAnimation(state, 1, 10, true, kind, set, x, y, z, subView, false, nullptr, nullptr,
                         window);
}

void StartCruise(DemoInstance& plugin, const PageArguments& arguments) {
  GLES_STRUCT* state = plugin.GetGLESHandle();
  const int window = plugin.SelectedWindow();
  const ViewLayout* layout = FindLayout(GLES_V2_GetScreenMode(state, window));
  if (!layout || layout->cruise == CruiseStyle::kNone) return;
  const int installMode = GLES_V2_GetInstallMode(state, window);
  const bool onCeiling = installMode == kInstalledOnCeiling;
  const int speed = arguments.Integer("speed");
  const auto degrees = static_cast<float>(speed * 0.05);
  const auto shift = static_cast<float>(speed * 0.003);
  const auto turnLevel = [&](int subView) {
    Move(state, window, subView, kRotation, 0, 0, degrees, 0);
  };

  // These leave the view's other animations alone.
  if (layout->cruise == CruiseStyle::kHemisphere && !onCeiling) {
    installMode == kInstalledOnWall ? SwingWall<45>(nullptr, state, window) : turnLevel(0);
    return;
  }
  GLES_V2_StopMouseAnimation(state, window);
  if (layout->cruise == CruiseStyle::kSlide) {
    for (int i = 0; i < std::ssize(layout->views); ++i) {
      Move(state, window, i, kPosition, 1, shift, 0, 0);
    }
    return;
  }
  for (int i = 0; i < layout->turning; ++i) {
    // From the ceiling the lens's own axis is the vertical one.
    const bool level = !onCeiling || (i == 0 && layout->cruise == CruiseStyle::kTurnFirstLevel);
    level ? turnLevel(i) : Move(state, window, i, kRotation, 0, 0, 0, degrees);
  }
}

// The camera itself.

ConnectManager2** Manager(DemoInstance& plugin) {
  return reinterpret_cast<ConnectManager2**>(plugin.holder());
}

void PtzCtrl(DemoInstance& plugin, const PageArguments& arguments) {
  GLES_V2_PtzCtrl2(Manager(plugin), arguments.Integer("channel"), arguments.Integer("type"),
                   arguments.Integer("param1"), arguments.Integer("param2"),
                   arguments.Handle("conn"));
}

void StopPtz(DemoInstance& plugin, const PageArguments& arguments) {
  GLES_V2_StopPtz(Manager(plugin), arguments.Integer("channel"), arguments.Handle("conn"));
}

constexpr Command kCommands[] = {
    {"changewindows", ChangeWindows},
    {"postLogoPath", PostLogoPath},
    {"splitscreen", SplitScreen},
    {"switchbmax", SwitchMaximised},
    {"setscreencount", SetScreenCount},
    {"switchmode", SwitchMode},
    {"setinstallmode", SetInstallMode},
    {"updateviewangle", UpdateViewAngle},
    {"enablegrid", EnableGrid<true>},
    {"disablegrid", EnableGrid<false>},
    {"startloadinganimation", OnWindow<GLES_V2_StartLoadingAnimation>},
    {"stoploadinganimation", OnWindow<GLES_V2_StopLoadingAnimation>},
    {"startmotiontracking", OnWindow<GLES_V2_StartMotionTracking>},
    {"stopmotiontracking", OnWindow<GLES_V2_StopMotionTracking>},
    {"startanimation", StartAnimation},
    {"stopanimation", StopAnimation},
    {"getcurrentposition", GetCurrentPosition},
    {"getcuriseselectIndex", GetCruiseSelectIndex},
    {"startpresetcurise", StartPresetCruise},
    {"stoppresetcurise", StopPresetCruise},
    {"startcurise", StartCruise},
    {"stopcurise", StopCruise},
    {"ptzctrl", PtzCtrl},
    {"stopptz", StopPtz},
};

}  // namespace

std::span<const Command> ViewCommands() {
  return kCommands;
}
