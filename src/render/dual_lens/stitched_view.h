// Shows the picture of a camera with two fisheye lenses that point in opposite directions. Each
// video frame contains the circles of both lenses.
#pragma once

#include "render/dual_lens/dual_fisheye_sphere.h"
#include "render/dual_lens/stitch_pass.h"
#include "render/panorama_view.h"

// Hemisphere views are drawn directly from the lens circles. Panorama, cylinder and expanded views
// show a map of all directions, which RenderFBO stitches off screen first.
class SphereStitchImp : public ISurface {
 public:
  explicit SphereStitchImp(float aspect);

  void SetWindow(const WindowInfo* window);
  void UpdateAspect(float aspect);

  // All windows share this surface. Call the functions from here to RenderFBO for each window
  // before it is drawn.
  void SetDistortion(SharedDistortion table) { lensCircles_.SetDistortion(std::move(table)); }
  void SetLens(int lens, const MountedLens& parameters);
  // Selects how hemisphere views show the two lenses. 0: both, with one fading into the other. 1:
  // only the first pass. 2: only the second pass. 3: both passes without fading.
  void SetFactoryMode(int mode) { lensCircles_.SetFactoryMode(mode); }
  // Set this if the picture contains the circle of only one lens. It affects only hemisphere views.
  void SetSingleMode(bool on) { lensCircles_.SetSingleMode(on); }
  // Updates the window's map; see SphereStitch::UpdateMap.
  void RenderFBO(StitchedMap& map, uint64_t pictureNumber, int width, int height) {
    mapTexture_ = stitchPass_.UpdateMap(map, pictureNumber, width, height);
  }

  // Selects what the next sub-view shows. Mode 0: the lens circles. Modes 1 and 2: the stitched
  // map, in the projection `vertexType`. Mode 3: the camera's picture as a map that surrounds the
  // eye.
  void SetMode(int mode, int vertexType);

  // Draws the sub-view in two passes: call this first with pass 0 and front faces culled, then with
  // pass 1 and back faces culled.
  void DrawSelf(int pass) override;

  void SetPosition(Vector3<float> position) override;
  void SetScale(Vector3<float> scale) override;
  void setRotate(Vector3<float> degrees) override;
  // These functions affect only the stitched map; see ProjectedView.
  void SetPictureRotation(float rotation) { map_.SetPictureRotation(rotation); }
  void SetCylinderDiameter(float diameter) { map_.SetCylinderDiameter(diameter); }

  void SetTexture(const gl::Picture& picture) override;
  void SetNoVideoTexture(const gl::Picture& picture) override;

 private:
  int mode_ = 0;
  SphereStitch2 lensCircles_;
  SphereStitch stitchPass_;
  unsigned mapTexture_ = 0;
  sphere map_;
  worldmap_sphere worldMap_;
};
