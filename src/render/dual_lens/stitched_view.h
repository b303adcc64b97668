// Shows the picture of a camera with two fisheye lenses that point in opposite directions. Each
// video frame contains the circles of both lenses.
#pragma once

#include "render/dual_lens/dual_fisheye_sphere.h"
#include "render/dual_lens/stitch_pass.h"
#include "render/panorama_view.h"

// Hemisphere views are drawn directly from the lens circles. Panorama, cylinder and expanded views
// show an equirectangular picture (a map of all directions), which RenderFBO stitches off screen
// first.
class SphereStitchImp : public ISurface {
 public:
  explicit SphereStitchImp(float aspect);

  void SetWindow(const WindowInfo* window);
  void UpdateAspect(float aspect);

  // All windows share this surface. Before a window is drawn, call SetDistortion, SetLens,
  // SetFactoryMode, SetSingleMode and RenderFBO with the window's values.
  void SetDistortion(SharedDistortion table) { lensCircles_.SetDistortion(std::move(table)); }
  void SetLens(int lensIndex, const MountedLens& parameters);
  // Selects the lenses whose circles are visible in hemisphere views. 0: both, with one fading into
  // the other. 1: only lens 1. 2: only lens 0. 3: both, without fading.
  void SetFactoryMode(int lensSelection) { lensCircles_.SetFactoryMode(lensSelection); }
  // Must be true if the picture contains the circle of only one lens. Affects only hemisphere
  // views.
  void SetSingleMode(bool hasSingleLens) { lensCircles_.SetSingleMode(hasSingleLens); }
  // Stitches both lens circles into `targetMap`, the window's equirectangular picture, if the
  // camera's picture or a setting has changed. `pictureNumber` must be different for each camera
  // picture. `width` and `height` are the maximum size of `targetMap`.
  void RenderFBO(StitchedMap& targetMap, uint64_t pictureNumber, int width, int height) {
    mapTexture_ = stitchPass_.UpdateStitchedTexture(targetMap, pictureNumber, width, height);
  }

  // Selects what DrawSelf shows. 0: the lens circles. 1 and 2: the stitched map, in the given
  // projection (a VertexType). 3: the camera's picture without stitching, on the inside of a sphere
  // that surrounds the eye.
  void SetMode(int pictureSource, int mapProjectionType);

  // Must be called twice for each sub-view: first with pass 0 while front faces are culled, then
  // with pass 1 while back faces are culled.
  void DrawSelf(int pass) override;

  void SetPosition(Vector3<float> position) override;
  void SetScale(Vector3<float> scale) override;
  void setRotate(Vector3<float> degrees) override;
  // Rotates the stitched map by a fraction of the full circle: 0.25 rotates it by 90 degrees.
  void SetPictureRotation(float rotation) { map_.SetPictureRotation(rotation); }
  // Sets the diameter of the cylinder on which cylinder views show the stitched map.
  void SetCylinderDiameter(float diameter) { map_.SetCylinderDiameter(diameter); }

  void SetTexture(const gl::Picture& picture) override;
  void SetNoVideoTexture(const gl::Picture& picture) override;

 private:
  int pictureSource_ = 0;
  SphereStitch2 lensCircles_;
  SphereStitch stitchPass_;
  unsigned mapTexture_ = 0;
  sphere map_;
  worldmap_sphere worldMap_;
};
