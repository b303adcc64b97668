#include "views/multi_view.h"

#include <GLES2/gl2.h>

#include <algorithm>
#include <cmath>

#include "views/steering.h"

namespace {

constexpr float kMeshRadius = 1.7f;

void SetSubViewport(const Viewport& window, const TwelfthRect& part) {
  const int column = window.width / 12;
  const int row = window.height / 12;
  glViewport(window.x + part.x * column, window.y + part.y * row, part.width * column,
             part.height * row);
}

template <typename Surface>
void ApplyTransforms(Surface& surface, const SubViewTransforms& transforms) {
  const auto& [view, picture] = transforms;
  surface.SetPosition(view.position);
  surface.SetScale(view.scale);
  surface.setRotate(view.rotation);
  surface.SetPictureRotation(picture.position.x);
  surface.SetCylinderDiameter(picture.scale.x);
}

// Returns the mode for SphereStitchImp::SetMode that draws this type of view.
int StitchMode(VertexType type) {
  switch (type) {
    case VERTEX_TYPE_PANORAMA:
    case VERTEX_TYPE_CYLINDER:
      return 2;
    case VERTEX_TYPE_EXPAND:
      return 1;
    case VERTEX_TYPE_SPHERE:
      return 3;
    default:
      return 0;
  }
}

bool ShowsStitchedMap(VertexType type) {
  const int mode = StitchMode(type);
  return mode == 1 || mode == 2;
}

// The size of the stitched map, which contains the joined pictures of both lenses. It is given as a
// multiple of the window's width and height. Both factors are 0 if no view shows the map.
struct MapSizeFactors {
  float horizontal = 0;
  float vertical = 0;
};

// Returns the map size at which even the most enlarged view is sharp. The enlargement is rounded up
// to a power of 2. Otherwise, the map would have to be stitched again after every small zoom step.
MapSizeFactors StitchedMapSize(const WindowState& window) {
  const ViewLayout* layout = window.Layout();
  float largest = 0;
  float wider = 1;
  for (int i = 0; i < std::ssize(layout->views); ++i) {
    const SubView& view = layout->views[i];
    if (!ShowsStitchedMap(view.type)) continue;
    const float round = view.type == VERTEX_TYPE_CYLINDER ? 1.5f : 1;
    largest =
        std::max(largest, view.rect.width / 12.0f * (*window.TransformsOf(i))[0].scale.x * round);
    // A panorama strip shows the map's full width, but only 100 of its 180 degrees of height. For a
    // sharp strip, the map needs more columns and can have fewer rows.
    if (view.type == VERTEX_TYPE_PANORAMA) {
      wider = std::sqrt(view.rect.width / (view.rect.height * 1.8f));
    }
  }
  constexpr int kMost = 16;
  int detail = largest > 0;
  while (detail < largest && detail < kMost) detail *= 2;
  return {detail * wider, detail / wider};
}

// Returns true if all sub-views are flat, so that there are no back faces to draw.
bool ShowsOnlyFlatViews(const WindowState& window) {
  const auto isFlat = [](VertexType type) {
    return fisheyeProjections.projections[type]->camera == Camera::kFlat;
  };
  return !window.IsChangingLayout() &&
         std::ranges::all_of(window.Layout()->views, isFlat, &SubView::type);
}

}  // namespace

VertexObjectImplV2::VertexObjectImplV2(float aspect)
    : fisheye_(kMeshRadius, aspect),
      twoLenses_(aspect),
      hemisphereFrame_(kMeshRadius, 0, 0, 0, 0, aspect),
      panoramaFrame_(0, 0, 0, 0),
      osd_(0.1f, 1),
      recordMark_(0.1f, 1),
      info_(0.05f, 1) {}

void VertexObjectImplV2::Draw(const WindowSnapshot& snapshot, const Viewport& viewport) {
  const WindowState& window = snapshot.window;
  const ViewLayout* layout = window.Layout();
  if (!layout) return;
  if (layout->isDrawn) DrawSubViews(snapshot, viewport);
  glViewport(viewport.x, viewport.y, viewport.width, viewport.height);
  if (window.selected && layout->selectionMark == SelectionMark::kAroundWindow)
    selectionBox_.DrawSelf(0);
  DrawTexts(snapshot.texts, window.AspectRatio());
  std::erase_if(transitionTargets_, [&](const TransitionTarget& replacement) {
    return replacement.layout == window.layout;
  });
}

void VertexObjectImplV2::DrawSubViews(const WindowSnapshot& snapshot, const Viewport& viewport) {
  const WindowState& window = snapshot.window;
  const WindowInfo windowInfo{window.pictureWidth, window.pictureHeight, window.viewAngle};
  fisheye_.SetWindow(&windowInfo);
  twoLenses_.SetWindow(&windowInfo);
  const bool plain = window.layout == kPlainPicture;
  if (!plain && !window.HasPicture()) DrawLogo(snapshot, viewport);
  if (window.HasTwoLenses() && !plain) {
    DrawDualLensPicture(snapshot, viewport);
  } else if (ShowsOnlyFlatViews(window)) {
    DrawSingleLensPicture(snapshot, viewport);
  } else {
    glEnable(GL_CULL_FACE);
    // The inside and the outside of a cylinder or cone are both visible. Draw the faces at the back
    // first, so that the faces at the front cover them.
    for (const GLenum culled : {GL_BACK, GL_FRONT}) {
      glCullFace(culled);
      DrawSingleLensPicture(snapshot, viewport);
    }
    glDisable(GL_CULL_FACE);
  }
  fisheye_.SetWindow(nullptr);
  twoLenses_.SetWindow(nullptr);
}

// Draws the logo undistorted, whatever projection the layout applies to camera pictures.
void VertexObjectImplV2::DrawLogo(const WindowSnapshot& snapshot, const Viewport& viewport) {
  SetSubViewport(viewport, {});
  ApplyTransforms(fisheye_, {});
  fisheye_.SetTexture(snapshot.picture);
  fisheye_.SwitchMode(VERTEX_TYPE_NORMAL);
  fisheye_.SetChangeAnimation(false, 0, 0, 0);
  fisheye_.UpdateAspect(snapshot.window.AspectRatio());
  fisheye_.EnableGrid(false);
  fisheye_.DrawSelf(0);
}

void VertexObjectImplV2::DrawSingleLensPicture(const WindowSnapshot& snapshot,
                                               const Viewport& viewport) {
  const WindowState& window = snapshot.window;
  const ViewLayout* layout = window.Layout();
  const MountedLens& lens = window.lenses[0];
  fisheye_.SetFishEyeParameter(lens.centre.x, lens.centre.y, lens.radius);
  fisheye_.SetTexture(snapshot.picture);
  fisheye_.EnableGrid(window.grid);

  const bool isLogo = window.layout == kPlainPicture && !window.HasPicture();
  for (int i = 0; i < static_cast<int>(layout->views.size()); ++i) {
    const SubView& subView = layout->views[i];
    SetSubViewport(viewport, subView.rect);
    ApplyTransforms(fisheye_, isLogo ? SubViewTransforms() : *window.TransformsOf(i));
    fisheye_.SwitchMode(subView.type);
    fisheye_.UpdateAspect(window.AspectRatio() * subView.rect.width / subView.rect.height);
    ApplyLayoutTransition(window, i);

    const bool marked = window.selected && layout->selectionMark == SelectionMark::kAroundSubView &&
                        i == window.SelectedSubView();
    fisheye_.DrawSelf(marked ? kDrawSelectionMark : 0);
    if (subView.isOverview && window.selected) DrawOutlineOnOverview(window, subView.type);
  }
}

void VertexObjectImplV2::ApplyLayoutTransition(const WindowState& window, int subView) {
  const auto& [layout, step] = window.transition;
  const SubViewTransforms* target = window.TransformsOf(subView, layout);
  if (!target) return fisheye_.SetChangeAnimation(false, 0, 0, 0);
  SubViewTransforms transforms = *target;
  for (const TransitionTarget& replacement : transitionTargets_) {
    if (replacement.layout != layout || replacement.subView != subView) continue;
    transforms[replacement.inSecondTransform].*GetTransformMemberPointer(replacement.kind) =
        replacement.value;
  }
  const auto& [shape, picture] = transforms;
  fisheye_.SetChangePSR(shape, picture.position.x, picture.scale.x);
  fisheye_.SetChangeAnimation(true, step, LayoutTransition::kSteps,
                              FindLayout(layout)->views[subView].type);
}

void VertexObjectImplV2::TransformVertex(int targetLayout, Vector3<float> value,
                                         bool inSecondTransform, VectorKind kind, int subView) {
  const ViewLayout* target = FindLayout(targetLayout);
  if (!target || subView < 0 || subView >= std::ssize(target->views) ||
      !GetTransformMemberPointer(kind))
    return;
  std::erase_if(transitionTargets_, [&](const TransitionTarget& known) {
    return known.layout == targetLayout && known.subView == subView &&
           known.inSecondTransform == inSecondTransform && known.kind == kind;
  });
  transitionTargets_.push_back({targetLayout, subView, inSecondTransform, kind, value});
}

void VertexObjectImplV2::DrawDualLensPicture(const WindowSnapshot& snapshot,
                                             const Viewport& viewport) {
  const WindowState& window = snapshot.window;
  const ViewLayout* layout = window.Layout();
  if (!window.HasPicture()) return;
  twoLenses_.SetDistortion(window.distortion);
  for (const int lens : {0, 1}) twoLenses_.SetLens(lens, window.lenses[lens]);
  twoLenses_.SetFactoryMode(window.autoStitchMode);
  twoLenses_.SetTexture(snapshot.picture);
  if (const auto [across, up] = StitchedMapSize(window); across > 0) {
    twoLenses_.RenderFBO(*snapshot.stitchedMap, snapshot.pictureNumber,
                         static_cast<int>(across * viewport.width),
                         static_cast<int>(up * viewport.height));
  }

  // The views look at a sphere from inside. Each lens covers one half of the sphere, and each pass
  // draws one half.
  glEnable(GL_CULL_FACE);
  for (const int pass : {0, 1}) {
    glCullFace(pass == 0 ? GL_FRONT : GL_BACK);
    for (int i = 0; i < static_cast<int>(layout->views.size()); ++i) {
      const SubView& subView = layout->views[i];
      SetSubViewport(viewport, subView.rect);
      ApplyTransforms(twoLenses_, *window.TransformsOf(i));
      twoLenses_.UpdateAspect(window.AspectRatio() * subView.rect.width / subView.rect.height);
      twoLenses_.SetMode(StitchMode(subView.type), subView.type);
      twoLenses_.DrawSelf(pass);
    }
  }
  glDisable(GL_CULL_FACE);
}

// Draws an outline on the overview that shows where the selected small view looks.
void VertexObjectImplV2::DrawOutlineOnOverview(const WindowState& window, VertexType overviewType) {
  const SubViewTransforms* transforms = window.TransformsOf(window.SelectedSubView());
  if (!transforms) return;
  const Transform& view = (*transforms)[0];
  const float fieldOfView = ZoomedFieldOfView(window.viewAngle, view.scale.y);
  const bool onPanorama = overviewType == VERTEX_TYPE_PANORAMA;
  const FrameExtent extent =
      onPanorama ? GetViewOutlineOnPanorama(view.rotation, fieldOfView, window.AspectRatio())
                 : GetViewOutlineOnHemisphere(view.rotation, fieldOfView, window.AspectRatio());
  IFrameDraw& frame = onPanorama ? static_cast<IFrameDraw&>(panoramaFrame_) : hemisphereFrame_;
  frame.UpdateAspect(window.AspectRatio());
  frame.UpdatePosition(extent.lowElevation, extent.highElevation, extent.startAzimuth,
                       extent.endAzimuth);
  frame.DrawSelf(-1);
}

void VertexObjectImplV2::DrawTexts(const WindowTexts& texts, float aspect) {
  const auto draw = [aspect](NormalPlay& quad, unsigned texture, Vector3<float> position,
                             Vector3<float> scale) {
    if (!texture) return;
    quad.UpdateAspect(aspect);
    quad.SetTexture(texture);
    quad.SetPosition(position);
    quad.SetScale({scale.x * aspect, scale.y, scale.z});
    quad.DrawSelf(0);
  };
  draw(osd_, texts.showOsd ? texts.osd : 0, {-0.4f / aspect, 0.95f, 0}, {12, 1, 1});
  draw(recordMark_, texts.showRecordMark ? texts.recordMark : 0, {1 / aspect, 0.75f, 0}, {3, 2, 1});
  draw(info_, texts.info, {-0.7f / aspect, -0.6f, 0}, {18, 1.5f, 1.5f});
}
