// Handles the web page's commands that arrange the windows, choose how each window shows its
// picture, and start animations.
#include "base/log.h"
#include "base/text_format.h"
#include "display/cruise.h"
#include "plugin/commands.h"
#include "views/view_layouts.h"

void DemoInstance::ToggleMaximisedWindow() {
  renderState_->ToggleMaximisedWindow();
  isMaximised_ = !isMaximised_;
  PostEvent(base::Format(R"({"cmd":"OnMaxEvent", "handle":"%lu", "EventNumber":%d})",
                         reinterpret_cast<unsigned long>(renderState_.get()), isMaximised_));
}

namespace {

// Layouts.

void SplitScreen(DemoInstance& plugin, const PageArguments& arguments) {
  const int layout = arguments.GetByte("mode");
  const bool maximises =
      layout == kSingleLayout && plugin.renderState().GetPendingSplitLayout() != kSingleLayout;
  const bool restores = layout != kSingleLayout;
  if (plugin.HasMaximisedWindow() ? restores : maximises) plugin.ToggleMaximisedWindow();
  plugin.renderState().SetSplitLayout(layout);
  plugin.WriteToConsole(base::Format("GLES_V2_SetSplitMode:%d", layout));
}

void SwitchMaximised(DemoInstance& plugin, const PageArguments&) {
  plugin.ToggleMaximisedWindow();
}

void PostLogoPath(DemoInstance& plugin, const PageArguments& arguments) {
  constexpr size_t kLongestPath = 299;
  plugin.renderState().LoadLogo(arguments.GetText("logoPath").substr(0, kLongestPath));
}

// Pages send the commands "changewindows" and "setscreencount", but there are always 64 windows. So
// these commands have no effect.
void ChangeWindows(DemoInstance&, const PageArguments& arguments) {
  base::pluginLog(base::kLogDetail, "m_currnet_window = %d",
                  arguments.GetInteger("currentwindows"));
}

void SetScreenCount(DemoInstance&, const PageArguments&) {}

// One window.

// Returns the view angle, in degrees, that suits the display mode and the way the camera is
// mounted. Returns 0 if the current angle should be kept.
float GetDefaultViewAngle(int installMode, int mode) {
  const bool tilted = mode == kTiltedHemisphere;
  switch (installMode) {
    case kOnCeiling:
      return tilted ? 60 : 90;
    case kOnWall:
      return 60;
    case kOnWall2:
      return tilted ? 120 : 60;
    default:
      return 0;
  }
}

void SwitchMode(DemoInstance& plugin, const PageArguments& arguments) {
  int mode = arguments.GetInteger("mode");
  if (mode < 0 || mode > kLastPageLayout) mode = kPlainPicture;
  const int index = GetWindowOrSelected(plugin, arguments.GetInteger("winIndex"));
  const int installMode = arguments.GetInteger("installmode");
  const auto window = plugin.renderState().FindWindow(index);
  if (!window) return;

  window->ClearAnimation();
  plugin.renderState().SetInstallMode(installMode, index);
  if (const float angle = GetDefaultViewAngle(installMode, mode); angle > 0)
    window->SetViewAngle(angle);
  window->SwitchMode(mode, false);
}

void SetInstallMode(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.renderState().SetInstallMode(arguments.GetInteger("mode"), arguments.GetInteger("index"));
}

void UpdateViewAngle(DemoInstance& plugin, const PageArguments& arguments) {
  if (const auto window = plugin.renderState().FindWindow(arguments.GetInteger("index"))) {
    window->SetViewAngle(arguments.GetNumber("angle"));
  }
}

template <bool On>
void EnableGrid(DemoInstance& plugin, const PageArguments&) {
  plugin.renderState().FindWindow(plugin.renderState().SelectedWindow())->EnableGrid(On);
}

template <void (ParametricManagerV2::*Function)()>
void CallWindowFunction(DemoInstance& plugin, const PageArguments& arguments) {
  if (const auto window = plugin.renderState().FindWindow(arguments.GetInteger("index"))) {
    (*window.*Function)();
  }
}

template <bool On>
void TrackMotion(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.renderState().motionFollower.EnableMotionFollowing(arguments.GetInteger("index"), On);
}

// Animations.

void StartAnimation(DemoInstance& plugin, const PageArguments& arguments) {
  const auto window = plugin.renderState().FindWindow(arguments.GetInteger("srcindex"));
  const KEAnimation animation{
      .kind = static_cast<VectorKind>(arguments.GetInteger("anitype")),
      .set = arguments.GetInteger("texture") != 0,
      .subView = arguments.GetInteger("index"),
      .end = {arguments.GetNumber("ex"), arguments.GetNumber("ey"), arguments.GetNumber("ez")},
      .steps = arguments.GetInteger("step"),
      .continuous = arguments.GetInteger("loop") != 0,
      .ease = arguments.GetInteger("inertia") != 0};
  const long handle = window ? window->StartAnimation(animation) : 0;
  plugin.PostEvent(base::Format(R"({"cmd":"OnGetAnmationHandle", "phandle":%lu})", handle));
}

void StopAnimation(DemoInstance& plugin, const PageArguments& arguments) {
  if (const auto window = plugin.renderState().FindWindow(arguments.GetInteger("srcindex"))) {
    window->StopAnimation(arguments.GetAnimationHandle("phandle"));
  }
}

int SubViewOrSelected(const ParametricManagerV2& window, int subView) {
  return subView < 0 ? window.GetSelected() : subView;
}

void GetCurrentPosition(DemoInstance& plugin, const PageArguments& arguments) {
  const ParametricManagerV2& window =
      plugin.renderState().GetWindow(plugin.renderState().SelectedWindow());
  const int subView = SubViewOrSelected(window, arguments.GetInteger("index"));
  for (const VectorKind kind : {VectorKind::kPosition, VectorKind::kScale, VectorKind::kRotation}) {
    const Vector3<float> now = window.GetTransformVector(kind, false, subView);
    plugin.PostEvent(base::Format(
        R"({"cmd":"OnGetCurrentPosition", "winIndex":%d,"type":%d, "x":%f, "y":%f, "z":%f})",
        subView, static_cast<int>(kind), now.x, now.y, now.z));
  }
}

void GetCruiseSelectIndex(DemoInstance& plugin, const PageArguments&) {
  plugin.PostEvent(base::Format(R"({"cmd":"onGetcuriseselectIndex", "srcindex":%d})",
                                plugin.renderState().PressedSubView()));
}

void StartPresetCruise(DemoInstance& plugin, const PageArguments& arguments) {
  const auto window = plugin.renderState().FindWindow(
      GetWindowOrSelected(plugin, arguments.GetInteger("winIndex")));
  if (!window) return;
  const auto kind = static_cast<VectorKind>(arguments.GetInteger("type"));
  const int subView = SubViewOrSelected(*window, arguments.GetInteger("index"));
  window->ClearAnimation(kind, subView);  // stops a cruise or the movement to another preset
  window->StartAnimation(
      {.kind = kind,
       .subView = subView,
       .end = {arguments.GetNumber("x"), arguments.GetNumber("y"), arguments.GetNumber("z")},
       .steps = 100,
       .ease = true});
}

void StopPresetCruise(DemoInstance& plugin, const PageArguments& arguments) {
  const int index = GetWindowOrSelected(plugin, arguments.GetInteger("winIndex"));
  if (const auto window = plugin.renderState().FindWindow(index)) window->ClearAnimation();
}

void StopCruise(DemoInstance& plugin, const PageArguments&) {
  plugin.renderState().FindWindow(plugin.renderState().SelectedWindow())->ClearAnimation();
}

void StartCruise(DemoInstance& plugin, const PageArguments& arguments) {
  StartViewCruise(plugin.renderState(), plugin.renderState().SelectedWindow(),
                  arguments.GetInteger("speed"));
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
    {"startloadinganimation", CallWindowFunction<&ParametricManagerV2::ConnectVideoLoading>},
    {"stoploadinganimation", CallWindowFunction<&ParametricManagerV2::CloseVideoLoading>},
    {"startmotiontracking", TrackMotion<true>},
    {"stopmotiontracking", TrackMotion<false>},
    {"startanimation", StartAnimation},
    {"stopanimation", StopAnimation},
    {"getcurrentposition", GetCurrentPosition},
    {"getcuriseselectIndex", GetCruiseSelectIndex},
    {"startpresetcurise", StartPresetCruise},
    {"stoppresetcurise", StopPresetCruise},
    {"startcurise", StartCruise},
    {"stopcurise", StopCruise},
};

}  // namespace

std::span<const Command> ViewCommands() {
  return kCommands;
}
