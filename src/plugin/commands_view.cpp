// The page commands for the split layout, the windows' views and their animations.
#include "base/log.h"
#include "base/text_format.h"
#include "display/cruise.h"
#include "plugin/commands.h"
#include "views/view_layouts.h"

void DemoInstance::ToggleMaximised() {
  windows_->MouseDblClick();
  maximised_ = !maximised_;
  PostEvent(base::Format(R"({"cmd":"OnMaxEvent", "handle":"%lu", "EventNumber":%d})",
                         reinterpret_cast<unsigned long>(windows_.get()), maximised_));
}

namespace {

// Layouts.

void SplitScreen(DemoInstance& plugin, const PageArguments& arguments) {
  const int layout = arguments.Byte("mode");
  const bool maximises =
      layout == kSingleLayout && plugin.windows().UpcomingLayout() != kSingleLayout;
  const bool restores = layout != kSingleLayout;
  if (plugin.IsMaximised() ? restores : maximises) plugin.ToggleMaximised();
  plugin.windows().SetSplitMode(layout);
  plugin.Console(base::Format("GLES_V2_SetSplitMode:%d", layout));
}

void SwitchMaximised(DemoInstance& plugin, const PageArguments&) {
  plugin.ToggleMaximised();
}

void PostLogoPath(DemoInstance& plugin, const PageArguments& arguments) {
  constexpr size_t kLongestPath = 299;
  plugin.windows().LoadLogo(arguments.Text("logoPath").substr(0, kLongestPath));
}

// Pages send the commands "changewindows" and "setscreencount", but there are always 64 windows. So
// these commands have no effect.
void ChangeWindows(DemoInstance&, const PageArguments& arguments) {
  base::pluginLog(base::kLogDetail, "m_currnet_window = %d", arguments.Integer("currentwindows"));
}

void SetScreenCount(DemoInstance&, const PageArguments&) {}

// One window.

// Returns the view angle that suits the display mode and the camera's mount, or 0 to keep the
// current angle.
float ViewAngle(int installMode, int mode) {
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
  int mode = arguments.Integer("mode");
  if (mode < 0 || mode > kLastPageLayout) mode = kPlainPicture;
  const int index = WindowOrSelected(plugin, arguments.Integer("winIndex"));
  const int installMode = arguments.Integer("installmode");
  const auto window = plugin.windows().FindWindow(index);
  if (!window) return;

  window->ClearAnimation();
  plugin.windows().SetInstallMode(installMode, index);
  if (const float angle = ViewAngle(installMode, mode); angle > 0) window->SetViewAngle(angle);
  window->SwitchMode(mode, false);
}

void SetInstallMode(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.windows().SetInstallMode(arguments.Integer("mode"), arguments.Integer("index"));
}

void UpdateViewAngle(DemoInstance& plugin, const PageArguments& arguments) {
  if (const auto window = plugin.windows().FindWindow(arguments.Integer("index"))) {
    window->SetViewAngle(arguments.Number("angle"));
  }
}

template <bool On>
void EnableGrid(DemoInstance& plugin, const PageArguments&) {
  plugin.windows().FindWindow(plugin.windows().Selected())->EnableGrid(On);
}

template <void (ParametricManagerV2::*Function)()>
void OnWindow(DemoInstance& plugin, const PageArguments& arguments) {
  if (const auto window = plugin.windows().FindWindow(arguments.Integer("index"))) {
    (*window.*Function)();
  }
}

template <bool On>
void TrackMotion(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.windows().motion.Enable(arguments.Integer("index"), On);
}

// Animations.

void StartAnimation(DemoInstance& plugin, const PageArguments& arguments) {
  const auto window = plugin.windows().FindWindow(arguments.Integer("srcindex"));
  const KEAnimation animation{
      .kind = static_cast<Moved>(arguments.Integer("anitype")),
      .set = arguments.Integer("texture") != 0,
      .subView = arguments.Integer("index"),
      .end = {arguments.Number("ex"), arguments.Number("ey"), arguments.Number("ez")},
      .steps = arguments.Integer("step"),
      .continuous = arguments.Integer("loop") != 0,
      .ease = arguments.Integer("inertia") != 0};
  const long handle = window ? window->StartAnimation(animation) : 0;
  plugin.PostEvent(base::Format(R"({"cmd":"OnGetAnmationHandle", "phandle":%lu})", handle));
}

void StopAnimation(DemoInstance& plugin, const PageArguments& arguments) {
  if (const auto window = plugin.windows().FindWindow(arguments.Integer("srcindex"))) {
    window->StopAnimation(arguments.AnimationHandle("phandle"));
  }
}

// Returns the sub-view that a command's argument means. A negative value means the sub-view that
// the window marks as selected, or 0 if the view has only one part.
int SubViewOrSelected(const ParametricManagerV2& window, int subView) {
  return subView < 0 ? window.GetSelected() : subView;
}

void GetCurrentPosition(DemoInstance& plugin, const PageArguments& arguments) {
  const ParametricManagerV2& window = plugin.windows().Window(plugin.windows().Selected());
  const int subView = SubViewOrSelected(window, arguments.Integer("index"));
  for (const Moved kind : {Moved::kPosition, Moved::kScale, Moved::kRotation}) {
    const Vector3<float> now = window.GetVector(kind, false, subView);
    plugin.PostEvent(base::Format(
        R"({"cmd":"OnGetCurrentPosition", "winIndex":%d,"type":%d, "x":%f, "y":%f, "z":%f})",
        subView, static_cast<int>(kind), now.x, now.y, now.z));
  }
}

void GetCruiseSelectIndex(DemoInstance& plugin, const PageArguments&) {
  plugin.PostEvent(base::Format(R"({"cmd":"onGetcuriseselectIndex", "srcindex":%d})",
                                plugin.windows().SelectedSubView()));
}

void StartPresetCruise(DemoInstance& plugin, const PageArguments& arguments) {
  const auto window =
      plugin.windows().FindWindow(WindowOrSelected(plugin, arguments.Integer("winIndex")));
  if (!window) return;
  const auto kind = static_cast<Moved>(arguments.Integer("type"));
  const int subView = SubViewOrSelected(*window, arguments.Integer("index"));
  window->ClearAnimation(kind, false, subView);  // stops a cruise or the movement to another preset
  window->StartAnimation(
      {.kind = kind,
       .subView = subView,
       .end = {arguments.Number("x"), arguments.Number("y"), arguments.Number("z")},
       .steps = 100,
       .ease = true});
}

void StopPresetCruise(DemoInstance& plugin, const PageArguments& arguments) {
  const int index = WindowOrSelected(plugin, arguments.Integer("winIndex"));
  if (const auto window = plugin.windows().FindWindow(index)) window->ClearAnimation();
}

void StopCruise(DemoInstance& plugin, const PageArguments&) {
  plugin.windows().FindWindow(plugin.windows().Selected())->ClearAnimation();
}

void StartCruise(DemoInstance& plugin, const PageArguments& arguments) {
  StartCruise(plugin.windows(), plugin.windows().Selected(), arguments.Integer("speed"));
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
    {"startloadinganimation", OnWindow<&ParametricManagerV2::ConnectVideoLoading>},
    {"stoploadinganimation", OnWindow<&ParametricManagerV2::CloseVideoLoading>},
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
