// The exported functions for lenses, their calibration, stitching and motion tracking.
#include <algorithm>

#include "display/api/window_lookup.h"
#include "display/connector_manager.h"

namespace {

constexpr int kLastAutoStitchMode = 2;

}  // namespace

void GLES_V2_SetFishEyeParameter(GLES_STRUCT* state, int lens, int window, float x, float y,
                                 float radius, float angle1, float angle2, float angle3) {
  if (const auto view = FindWindow(state, window)) {
    view->SetFishEyeParameter(x, y, radius, angle1, angle2, angle3, lens);
  }
}

void GLES_V2_SetDistortionParameter(GLES_STRUCT* state, const distortion_num* table, int count,
                                    int window, float key) {
  const auto view = FindWindow(state, window);
  if (view && table && count > 0)
    view->SetDistortion(state->FindOrAddDistortionTable(table, count, key));
}

void GLES_V2_FM_EnabledCircle(GLES_STRUCT* state, int mode, int window) {
  if (const auto view = FindWindow(state, window)) view->EnableFactoryMode(mode);
}

void GLES_V2_FM_GetCircleOptions(GLES_STRUCT* state, float* x, float* y, float* radius, int lens,
                                 int window) {
  const auto* view = FindWindowForReading(state, window);
  if (!view) return;
  const auto circle = view->Get_FM_CircleOptions(lens).value_or(CalibrationCircles::Circle{});
  *x = circle.x;
  *y = circle.y;
  *radius = circle.radius;
}

void GLES_V2_FM_SetCircleOptions(GLES_STRUCT* state, int lens, int window, float x, float y,
                                 float radius) {
  if (const auto view = FindWindow(state, window)) {
    view->Set_FM_CircleOptions({x, y, radius}, lens);
  }
}

void GLES_V2_SetAutoStitchMode(GLES_STRUCT* state, int mode, int window) {
  const auto view = FindWindow(state, window);
  if (view && mode >= 0 && mode <= kLastAutoStitchMode) view->SetAutoStitchMode(mode);
}

// These three functions do nothing, because stitching has no such options. They exist for
// applications that still call them.
void GLES_V2_SetStickOptions(GLES_STRUCT*, int, int, int, float, float, float, float, int, int) {}
void GLES_V2_SetStitchBlending(GLES_STRUCT*, float, int) {}
void GLES_V2_SetStitchDebug(GLES_STRUCT*, int, int) {}

void GLES_OnFishEyeParameter(long conn, const FisheyeCircle* circle, const distortion_num* table,
                             int count, int window, int lensMode, GLES_ConnectorManager* manager) {
  if (!manager || !circle || !IsValidWindow(window)) return;
  manager->delivery->OnFisheyeNotify(conn, circle->installMode);
  RunIfAlive(manager->delivery->CurrentRenderState(), [&](GLES_STRUCT& state) {
    GLES_V2_SetInstallMode(&state, circle->installMode, window);
    if (table && count > 0) {
      GLES_V2_SetDistortionParameter(&state, table, count, window, table[count - 1].y);
    }
    if (lensMode != 0 && lensMode != 1) return;

    GLES_V2_SetDualMode(&state, lensMode, window);
    for (int lens = 0; lens <= lensMode; ++lens) {
      float values[6];
      std::ranges::transform(circle->lenses[lens], values, [&](const FisheyeValue& value) {
        return lensMode == 1 ? value.fraction : static_cast<float>(value.whole);
      });
      const auto [x, y, radius, angle1, angle2, angle3] = values;
      GLES_V2_SetFishEyeParameter(&state, lens, window, x, y, radius, angle1, angle2, angle3);
    }
  });
}

void OnFisheyeNotify(long conn, int installMode, int window, GLES_ConnectorManager* manager) {
  if (!manager || !IsValidWindow(window)) return;
  manager->delivery->OnFisheyeNotify(conn, installMode);
  RunIfAlive(manager->delivery->CurrentRenderState(), [&](GLES_STRUCT& state) {
    GLES_V2_SetInstallMode(&state, installMode, window);
    GLES_V2_SetDualMode(&state, 0, window);
  });
}

void GLES_V2_StartMotionTracking(GLES_STRUCT* state, int window) {
  if (state) state->motionFollower.EnableMotionFollowing(window, true);
}

void GLES_V2_StopMotionTracking(GLES_STRUCT* state, int window) {
  if (state) state->motionFollower.EnableMotionFollowing(window, false);
}

void GLES_V2_SetupMotionTrackingOptions(GLES_STRUCT* state, int areaThreshold, int missLimit) {
  if (state) state->motionFollower.SetTrackerOptions(areaThreshold, missLimit);
}
