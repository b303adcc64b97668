#include "views/multi_view.h"

#include <GLES2/gl2.h>

#include <algorithm>

#include "views/steering.h"

namespace {

constexpr float kRadius = 1.7f;

// What the surfaces ask of the window that is being drawn.
class PictureOwner : public SurfaceOwner {
 public:
  explicit PictureOwner(const ViewPicture& view) : view_(view) {}

  void GetWindowWH(int* width, int* height) override {
    *width = view_.window.width;
    *height = view_.window.height;
  }
  void GetPictureWH(int* width, int* height) override {
    *width = view_.window.pictureWidth;
    *height = view_.window.pictureHeight;
  }
  float GetViewAngle() override { return view_.window.viewAngle; }
  bool GetLogoLoading() override { return false; }
  void GetLogo(unsigned* texture, int* width, int* height) override {
    *texture = 0;
    *width = *height = 0;
  }

 private:
  const ViewPicture& view_;
};

void SetViewport(const Viewport& window, const TwelfthRect& part) {
  const int column = window.width / 12;
  const int row = window.height / 12;
  glViewport(window.x + part.x * column, window.y + part.y * row, part.width * column,
             part.height * row);
}

void SetPlace(ISurface& surface, const SubViewPlace& place) {
  for (const bool set : {false, true}) {
    surface.SetPosition(place[set].position, set, 0);
    surface.SetScale(place[set].scale, set, 0);
    surface.setRotate(place[set].rotation, set, 0);
  }
}

// How the two-lens surface shows a sub-view.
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

// Whether all of its views have one side only.
bool IsFlat(const WindowState& window) {
  const auto isFlat = [](VertexType type) {
    return fisheyeProjections.projections[type]->camera == Camera::kFlat;
  };
  return !window.Morphs() && std::ranges::all_of(window.Layout()->views, isFlat, &SubView::type);
}

}  // namespace

VertexObjectImplV2::VertexObjectImplV2(float aspect)
    : fisheye_(kRadius, aspect, nullptr),
      twoLenses_(aspect, nullptr),
      hemisphereFrame_(kRadius, 0, 0, 0, 0, aspect),
      panoramaFrame_(0, 0, 0, 0) {}

void VertexObjectImplV2::Draw(const ViewPicture& view, const Viewport& viewport) {
  const WindowState& window = view.window;
  const ViewLayout* layout = window.Layout();
  if (!layout || !layout->drawn) return;
  PictureOwner owner(view);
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
    // Solid shapes are seen from inside and outside: what lies behind comes first.
    for (const GLenum culled : {GL_BACK, GL_FRONT}) {
      glCullFace(culled);
      DrawOneLens(view, viewport);
    }
    glDisable(GL_CULL_FACE);
  }
  fisheye_.SetOwner(nullptr);
  twoLenses_.SetOwner(nullptr);
  glViewport(viewport.x, viewport.y, viewport.width, viewport.height);
  if (window.selected && layout->marked == Marked::kWindow) selectionBox_.DrawSelf(0);
}

// As it is, whatever the layout makes of camera pictures.
void VertexObjectImplV2::DrawLogo(const ViewPicture& view, const Viewport& viewport) {
  SetViewport(viewport, {});
  SetPlace(fisheye_, {});
  fisheye_.SetTexture(view.texture, 0);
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
  fisheye_.SetTexture(view.texture, 0);
  fisheye_.EnableGrid(window.grid);

  for (int i = 0; i < static_cast<int>(layout->views.size()); ++i) {
    const SubView& subView = layout->views[i];
    SetViewport(viewport, subView.rect);
    SetPlace(fisheye_, *window.Place(i));
    fisheye_.SwitchMode(subView.type);
    fisheye_.UpdateAspect(window.Aspect() * subView.rect.width / subView.rect.height);

    const auto& [target, step] = window.morph;
    const SubViewPlace* targetPlace = window.Place(i, target);
    fisheye_.SetChangeAnimation(targetPlace != nullptr, step, Morph::kSteps,
                                targetPlace ? FindLayout(target)->views[i].type : 0);
    if (targetPlace) {
      const auto& [set0, set1] = *targetPlace;
      fisheye_.SetChangePSR(set0.position, set0.scale, set0.rotation, set1.position, set1.scale,
                            set1.rotation);
    }

    const bool marked =
        window.selected && layout->marked == Marked::kSubView && i == window.SelectedSubView();
    fisheye_.DrawSelf(marked ? kDrawSelectionMark : 0);
    if (subView.overview && window.selected) DrawFrame(window, subView.type);
  }
}

void VertexObjectImplV2::DrawTwoLenses(const ViewPicture& view, const Viewport& viewport) {
  const WindowState& window = view.window;
  const ViewLayout* layout = window.Layout();
  if (!window.HasPicture()) return;
  twoLenses_.SetDistortion(window.distortion);
  for (int i = 0; i < 2; ++i) {
    const MountedLens& lens = window.lenses[i];
    twoLenses_.SetFishEyeParameter(lens.centre.x, lens.centre.y, lens.radius, lens.angles.x,
                                   lens.angles.y, lens.angles.z, i);
  }
  twoLenses_.SetFactoryMode(window.autoStitchMode);
  twoLenses_.SetTexture(view.texture, 0);
  twoLenses_.UpdateAspect(window.layout == kTwoViews ? window.Aspect() / 2 : window.Aspect());
  if (std::ranges::any_of(layout->views, ShowsStitchedMap, &SubView::type)) {
    twoLenses_.RenderFBO(*view.stitched, view.number, viewport.width, viewport.height);
  }

  // Each lens has one half of the sphere, which is seen from inside: one pass for each.
  glEnable(GL_CULL_FACE);
  for (const int pass : {0, 1}) {
    glCullFace(pass == 0 ? GL_FRONT : GL_BACK);
    for (int i = 0; i < static_cast<int>(layout->views.size()); ++i) {
      const SubView& subView = layout->views[i];
        SetViewport(viewport, subView.rect);
      SetPlace(twoLenses_, *window.Place(i));
      twoLenses_.SetMode(StitchMode(subView.type), subView.type);
      twoLenses_.DrawSelf(pass);
    }
  }
  glDisable(GL_CULL_FACE);
}

// Where the selected small view looks, over its overview.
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
