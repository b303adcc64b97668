// Shows the picture of a camera with two lenses, back to back, whose circles lie in one frame.
#pragma once

#include "render/dual_lens/dual_fisheye_sphere.h"
#include "render/dual_lens/stitch_pass.h"
#include "render/panorama_view.h"

// Hemisphere views are drawn straight from the lens circles. Panoramas, cylinders and expanded
// views show a map of all directions that RenderFBO stitches off screen.
class SphereStitchImp : public ISurface {
 public:
  explicit SphereStitchImp(float aspect);

  void SetOwner(const SurfaceOwner* owner);
  void UpdateAspect(float aspect);

  // Of each window, before its draw:
  void SetDistortion(SharedDistortion table) { lensCircles_.SetDistortion(std::move(table)); }
  void SetLens(int lens, const MountedLens& parameters);
  // 0 fades one lens into the other; 1 shows only the first pass, 2 only the second, 3 both as they
  // are.
  void SetFactoryMode(int mode) { lensCircles_.SetFactoryMode(mode); }
  // The picture holds one lens circle; hemisphere views show it.
  void SetSingleMode(bool on) { lensCircles_.SetSingleMode(on); }
  // Brings the window's map up to date; see SphereStitch.
  void RenderFBO(StitchedMap& map, uint64_t picture, int width, int height) {
    mapTexture_ = stitchPass_.Render(map, picture, width, height);
  }

  // Of each sub-view, before its draw: what it shows (0 the lens circles, 1 and 2 the map, 3 the
  // picture itself as a map around the eye) and the map's VertexType.
  void SetMode(int mode, int vertexType);

  // A view takes two passes: 0 with front faces culled, then 1 with back faces culled.
  void DrawSelf(int pass) override;

  void SetPosition(Vector3<float> position) override;
  void SetScale(Vector3<float> scale) override;
  void setRotate(Vector3<float> degrees) override;
  // Of the map; see ProjectedView.
  void SetPictureTurn(float turn) { map_.SetPictureTurn(turn); }
  void SetDiameter(float diameter) { map_.SetDiameter(diameter); }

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
