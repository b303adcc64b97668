#include "views/multi_view.h"

#include <GLES2/gl2.h>

#include <algorithm>
#include <cmath>

#include "views/steering.h"

namespace {

constexpr float kRadius = 1.7f;

void SetViewport(const Viewport& window, const TwelfthRect& part) {
  const int column = window.width / 12;
  const int row = window.height / 12;
  glViewport(window.x + part.x * column, window.y + part.y * row, part.width * column,
             part.height * row);
}

template <typename Surface>
void SetPlace(Surface& surface, const SubViewPlace& place) {
  const auto& [view, picture] = place;
  surface.SetPosition(view.position);
  surface.SetScale(view.scale);
  surface.setRotate(view.rotation);
  surface.SetPictureTurn(picture.position.x);
  surface.SetDiameter(picture.scale.x);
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

// The size of the complete stitched map, as a multiple of the window's width and height. 0 if no
// view shows the map.
struct MapDetail {
  float across = 0;
  float up = 0;
};

// Returns a size that is sharp enough for the view that shows the map largest. The view's scale is
// rounded up to a power of 2, so that the map isn't stitched again whenever the user zooms a
// little.
MapDetail DetailOf(const WindowState& window) {
  const ViewLayout* layout = window.Layout();
  float largest = 0;
  float wider = 1;
  for (int i = 0; i < std::ssize(layout->views); ++i) {
    const SubView& view = layout->views[i];
    if (!ShowsStitchedMap(view.type)) continue;
    const float round = view.type == VERTEX_TYPE_CYLINDER ? 1.5f : 1;
    largest = std::max(largest, view.rect.width / 12.0f * (*window.Place(i))[0].scale.x * round);
    // A panorama strip shows the map's full width, but only 100 of its 180 degrees of height. Give
    // the map fewer rows and more columns instead, which keeps the strip sharp while it rotates.
    if (view.type == VERTEX_TYPE_PANORAMA) {
      wider = std::sqrt(view.rect.width / (view.rect.height * 1.8f));
    }
  }
  constexpr int kMost = 16;
  int detail = largest > 0;
  while (detail < largest && detail < kMost) detail *= 2;
  return {detail * wider, detail / wider};
}

// Returns true if every view is flat, so that there are no back sides to draw.
bool IsFlat(const WindowState& window) {
  const auto isFlat = [](VertexType type) {
    return fisheyeProjections.projections[type]->camera == Camera::kFlat;
  };
  return !window.Morphs() && std::ranges::all_of(window.Layout()->views, isFlat, &SubView::type);
}

}  // namespace

VertexObjectImplV2::VertexObjectImplV2(float aspect)
    : fisheye_(kRadius, aspect),
      twoLenses_(aspect),
      hemisphereFrame_(kRadius, 0, 0, 0, 0, aspect),
      panoramaFrame_(0, 0, 0, 0),
      osd_(0.1f, 1),
      recordMark_(0.1f, 1),
      info_(0.05f, 1) {}

void VertexObjectImplV2::Draw(const ViewPicture& view, const Viewport& viewport) {
  const WindowState& window = view.window;
  const ViewLayout* layout = window.Layout();
  if (!layout) return;
  if (layout->drawn) DrawViews(view, viewport);
  glViewport(viewport.x, viewport.y, viewport.width, viewport.height);
  if (window.selected && layout->marked == Marked::kWindow) selectionBox_.DrawSelf(0);
  DrawTexts(view.texts, window.Aspect());
  std::erase_if(detours_, [&](const Detour& detour) { return detour.layout == window.layout; });
}

void VertexObjectImplV2::DrawViews(const ViewPicture& view, const Viewport& viewport) {
  const WindowState& window = view.window;
  const SurfaceOwner owner{window.pictureWidth, window.pictureHeight, window.viewAngle};
  fisheye_.SetOwner(&owner);
  twoLenses_.SetOwner(&owner);
  const bool plain = window.layout == kPlainPicture;
  if (!plain && !window.HasPicture()) DrawLogo(view, viewport);
  if (window.TwoLenses() && !plain) {
    DrawTwoLenses(view, viewport);
  } else if (IsFlat(window)) {
    DrawOneLens(view, viewport);
  } else {
    glEnable(GL_CULL_FACE);
    // A solid shape shows both its inside and its outside. Draw the faces at the back first, so
    // that the faces at the front cover them.
    for (const GLenum culled : {GL_BACK, GL_FRONT}) {
      glCullFace(culled);
      DrawOneLens(view, viewport);
    }
    glDisable(GL_CULL_FACE);
  }
  fisheye_.SetOwner(nullptr);
  twoLenses_.SetOwner(nullptr);
}

// Draws the logo undistorted, whatever projection the layout applies to camera pictures.
void VertexObjectImplV2::DrawLogo(const ViewPicture& view, const Viewport& viewport) {
  SetViewport(viewport, {});
  SetPlace(fisheye_, {});
  fisheye_.SetTexture(view.picture);
  fisheye_.SwitchMode(VERTEX_TYPE_NORMAL);
  fisheye_.SetChangeAnimation(false, 0, 0, 0);
  fisheye_.UpdateAspect(view.window.Aspect());
  fisheye_.EnableGrid(false);
  fisheye_.DrawSelf(0);
}

void VertexObjectImplV2::DrawOneLens(const ViewPicture& view, const Viewport& viewport) {
  const WindowState& window = view.window;
  const ViewLayout* layout = window.Layout();
  const MountedLens& lens = window.lenses[0];
  fisheye_.SetFishEyeParameter(lens.centre.x, lens.centre.y, lens.radius);
  fisheye_.SetTexture(view.picture);
  fisheye_.EnableGrid(window.grid);

  const bool isLogo = window.layout == kPlainPicture && !window.HasPicture();
  for (int i = 0; i < static_cast<int>(layout->views.size()); ++i) {
    const SubView& subView = layout->views[i];
    SetViewport(viewport, subView.rect);
    SetPlace(fisheye_, isLogo ? SubViewPlace() : *window.Place(i));
    fisheye_.SwitchMode(subView.type);
    fisheye_.UpdateAspect(window.Aspect() * subView.rect.width / subView.rect.height);
    SetMorph(window, i);

    const bool marked =
        window.selected && layout->marked == Marked::kSubView && i == window.SelectedSubView();
    fisheye_.DrawSelf(marked ? kDrawSelectionMark : 0);
    if (subView.overview && window.selected) DrawFrame(window, subView.type);
  }
}

void VertexObjectImplV2::SetMorph(const WindowState& window, int subView) {
  const auto& [layout, step] = window.morph;
  const SubViewPlace* target = window.Place(subView, layout);
  if (!target) return fisheye_.SetChangeAnimation(false, 0, 0, 0);
  SubViewPlace place = *target;
  for (const Detour& detour : detours_) {
    if (detour.layout != layout || detour.subView != subView) continue;
    place[detour.set].*PartOf(detour.kind) = detour.value;
  }
  const auto& [shape, picture] = place;
  fisheye_.SetChangePSR(shape, picture.position.x, picture.scale.x);
  fisheye_.SetChangeAnimation(true, step, Morph::kSteps, FindLayout(layout)->views[subView].type);
}

void VertexObjectImplV2::TransformVertex(int layout, Vector3<float> value, bool set, Moved kind,
                                         int subView) {
  const ViewLayout* target = FindLayout(layout);
  if (!target || subView < 0 || subView >= std::ssize(target->views) || !PartOf(kind)) return;
  std::erase_if(detours_, [&](const Detour& known) {
    return known.layout == layout && known.subView == subView && known.set == set &&
           known.kind == kind;
  });
  detours_.push_back({layout, subView, set, kind, value});
}

void VertexObjectImplV2::DrawTwoLenses(const ViewPicture& view, const Viewport& viewport) {
  const WindowState& window = view.window;
  const ViewLayout* layout = window.Layout();
  if (!window.HasPicture()) return;
  twoLenses_.SetDistortion(window.distortion);
  for (const int lens : {0, 1}) twoLenses_.SetLens(lens, window.lenses[lens]);
  twoLenses_.SetFactoryMode(window.autoStitchMode);
  twoLenses_.SetTexture(view.picture);
  if (const auto [across, up] = DetailOf(window); across > 0) {
    twoLenses_.RenderFBO(*view.stitched, view.number, static_cast<int>(across * viewport.width),
                         static_cast<int>(up * viewport.height));
  }

  // The views look at a sphere from inside. Each lens covers one half of the sphere, and each pass
  // draws one half.
  glEnable(GL_CULL_FACE);
  for (const int pass : {0, 1}) {
    glCullFace(pass == 0 ? GL_FRONT : GL_BACK);
    for (int i = 0; i < static_cast<int>(layout->views.size()); ++i) {
      const SubView& subView = layout->views[i];
      SetViewport(viewport, subView.rect);
      SetPlace(twoLenses_, *window.Place(i));
      twoLenses_.UpdateAspect(window.Aspect() * subView.rect.width / subView.rect.height);
      twoLenses_.SetMode(StitchMode(subView.type), subView.type);
      twoLenses_.DrawSelf(pass);
    }
  }
  glDisable(GL_CULL_FACE);
}

// Draws an outline on the overview that shows where the selected small view looks.
void VertexObjectImplV2::DrawFrame(const WindowState& window, VertexType overview) {
  const SubViewPlace* place = window.Place(window.SelectedSubView());
  if (!place) return;
  const Transform& view = (*place)[0];
  const float fieldOfView = FieldOfView(window.viewAngle, view.scale.y);
  const bool onPanorama = overview == VERTEX_TYPE_PANORAMA;
  const FrameExtent extent = onPanorama
                                 ? FrameOnPanorama(view.rotation, fieldOfView, window.Aspect())
                                 : FrameOnHemisphere(view.rotation, fieldOfView, window.Aspect());
  IFrameDraw& frame = onPanorama ? static_cast<IFrameDraw&>(panoramaFrame_) : hemisphereFrame_;
  frame.UpdateAspect(window.Aspect());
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
