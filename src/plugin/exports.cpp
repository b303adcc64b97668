// What pages have no command for, by the functions' own names: for programs that drive the plug-in
// without a page. The arguments are those behind the render state.
#include <type_traits>
#include <utility>

#include "plugin/instance.h"

namespace {

template <typename Value>
Value Read(const std::vector<pp::Var>& arguments, size_t index) {
  if (index >= arguments.size()) return {};
  if constexpr (std::is_same_v<Value, bool>) return arguments[index].AsBool();
  if constexpr (std::is_same_v<Value, int>) return arguments[index].AsInt();
  return static_cast<Value>(arguments[index].AsDouble());
}

template <typename... Values>
pp::ExportedFunction OnRenderState(void (*function)(GLES_STRUCT*, Values...)) {
  return [function](pp::Instance& instance, const std::vector<pp::Var>& arguments) {
    GLES_STRUCT* state = static_cast<DemoInstance&>(instance).GetGLESHandle();
    [&]<size_t... Index>(std::index_sequence<Index...>) {
      function(state, Read<Values>(arguments, Index)...);
    }
    (std::index_sequence_for<Values...>());
  };
}

}  // namespace

DemoModule::DemoModule() {
  Export("GLES_V2_FM_EnabledCircle", OnRenderState(GLES_V2_FM_EnabledCircle));
  Export("GLES_V2_FM_SetCircleOptions", OnRenderState(GLES_V2_FM_SetCircleOptions));
  Export("GLES_V2_SetAutoStitchMode", OnRenderState(GLES_V2_SetAutoStitchMode));
  Export("GLES_V2_SetDualMode", OnRenderState(GLES_V2_SetDualMode));
  Export("GLES_V2_SetFishEyeParameter", OnRenderState(GLES_V2_SetFishEyeParameter));
  Export("GLES_V2_SetPage", OnRenderState(GLES_V2_SetPage));
  Export("GLES_V2_SetSelected", OnRenderState(GLES_V2_SetSelected));
  Export("GLES_V2_SetupMotionTrackingOptions", OnRenderState(GLES_V2_SetupMotionTrackingOptions));
  Export("GLES_V2_SwitchMode", OnRenderState(GLES_V2_SwitchMode));
  Export("GLES_V2_TransformObject", OnRenderState(GLES_V2_TransformObject));
}
