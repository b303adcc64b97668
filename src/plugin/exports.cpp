// Makes some functions of display_api.h available to scripts that control the plug-in without a
// page. Scripts pass the same arguments as C programs, but without the render state, the sizes of
// arrays and the output parameters. The values of output parameters are returned instead.
#include <type_traits>
#include <utility>

#include "display_api.h"
#include "plugin/instance.h"

namespace {

GLES_STRUCT* GetRenderState(pp::Instance& instance) {
  return &static_cast<DemoInstance&>(instance).renderState();
}

template <typename Value>
Value ReadArgument(const std::vector<pp::Var>& arguments, size_t index) {
  if (index >= arguments.size()) return {};
  if constexpr (std::is_same_v<Value, bool>) return arguments[index].AsBool();
  if constexpr (std::is_same_v<Value, int>) return arguments[index].AsInt();
  return static_cast<Value>(arguments[index].AsDouble());
}

template <typename... Values>
pp::ExportedFunction ExportWithRenderState(void (*function)(GLES_STRUCT*, Values...)) {
  return [function](pp::Instance& instance, const std::vector<pp::Var>& arguments) {
    GLES_STRUCT* state = GetRenderState(instance);
    [&]<size_t... Index>(std::index_sequence<Index...>) {
      function(state, ReadArgument<Values>(arguments, Index)...);
    }
    (std::index_sequence_for<Values...>());
    return std::vector<double>();
  };
}

// Expects three arguments: the points of the distortion curve as a list [angle, radius, angle,
// radius...], the window, and the radius of the lens's image.
std::vector<double> SetDistortionParameter(pp::Instance& instance,
                                           const std::vector<pp::Var>& arguments) {
  const pp::VarDictionary list(arguments.empty() ? pp::Var() : arguments[0]);
  const auto number = [&](size_t index) {
    return static_cast<float>(list.Get(std::to_string(index)).AsDouble());
  };
  std::vector<distortion_num> table;
  for (size_t i = 0; i + 1 < list.entries().size(); i += 2) {
    table.push_back({number(i), number(i + 1)});
  }
  GLES_V2_SetDistortionParameter(GetRenderState(instance), table.data(),
                                 static_cast<int>(table.size()), ReadArgument<int>(arguments, 1),
                                 ReadArgument<float>(arguments, 2));
  return {};
}

// Expects the arguments lens and window. Returns x, y and the radius of the lens circle.
std::vector<double> GetCircleOptions(pp::Instance& instance,
                                     const std::vector<pp::Var>& arguments) {
  float x = 0, y = 0, radius = 0;
  GLES_V2_FM_GetCircleOptions(GetRenderState(instance), &x, &y, &radius,
                              ReadArgument<int>(arguments, 0), ReadArgument<int>(arguments, 1));
  return {x, y, radius};
}

}  // namespace

DemoModule::DemoModule() {
  Export("GLES_V2_FM_EnabledCircle", ExportWithRenderState(GLES_V2_FM_EnabledCircle));
  Export("GLES_V2_FM_GetCircleOptions", GetCircleOptions);
  Export("GLES_V2_FM_SetCircleOptions", ExportWithRenderState(GLES_V2_FM_SetCircleOptions));
  Export("GLES_V2_SetAutoStitchMode", ExportWithRenderState(GLES_V2_SetAutoStitchMode));
  Export("GLES_V2_SetDistortionParameter", SetDistortionParameter);
  Export("GLES_V2_SetDualMode", ExportWithRenderState(GLES_V2_SetDualMode));
  Export("GLES_V2_SetFishEyeParameter", ExportWithRenderState(GLES_V2_SetFishEyeParameter));
  Export("GLES_V2_SetPage", ExportWithRenderState(GLES_V2_SetPage));
  Export("GLES_V2_SetSelected", ExportWithRenderState(GLES_V2_SetSelected));
  Export("GLES_V2_SetupMotionTrackingOptions",
         ExportWithRenderState(GLES_V2_SetupMotionTrackingOptions));
  Export("GLES_V2_SwitchMode", ExportWithRenderState(GLES_V2_SwitchMode));
  Export("GLES_V2_TransformObject", ExportWithRenderState(GLES_V2_TransformObject));
}
