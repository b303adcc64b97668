#pragma once

#include "render/dual_lens/dual_fisheye_sphere.h"
#include "render/dual_lens/stitch_pass.h"
#include "render/panorama_view.h"

// Shows the picture of a camera with two lenses, back to back, whose circles lie in one frame.
//
// Hemisphere views are drawn straight from the lens circles. Panoramas, cylinders and expanded
// views show a map of all directions that RenderFBO stitches off screen.
class SphereStitchImp : public ISurface {
 public:
  SphereStitchImp(float aspect, SurfaceOwner* owner);

  void SetOwner(SurfaceOwner* owner);
  void UpdateAspect(float aspect);

  // Of each window, before its draw:
  void SetDistortion(SharedDistortion table) { lensCircles_.SetDistortion(std::move(table)); }
  // For lens 0 and 1, with the values of MountedLens.
  void SetFishEyeParameter(float x, float y, float radius, float a1, float a2, float a3, int lens);
  // 0 fades the lenses' edges; 1 shows only the first pass, 2 only the second, 3 both as they are.
  void SetFactoryMode(int mode) { lensCircles_.SetFactoryMode(mode); }
  // Brings the window's map up to date; see SphereStitch.
  void RenderFBO(StitchedMap& map, uint64_t picture, int viewWidth, int viewHeight) {
    mapTexture_ = stitchPass_.Render(map, picture, viewWidth, viewHeight);
  }

  // Of each sub-view, before its draw: what it shows (0 the lens circles, 1 and 2 the map, 3 the
  // picture itself as a map around the eye) and the map's VertexType.
  void SetMode(int mode, int vertexType);

  // A view takes two passes: 0 with front faces culled, then 1 with back faces culled.
  void DrawSelf(int pass) override;
  int GetScreenMode() override { return kDualLensScreen; }

  void SetPosition(Vector3<float> position, bool set, int sub) override;
  void SetScale(Vector3<float> scale, bool set, int sub) override;
  void setRotate(Vector3<float> rotation, bool set, int sub) override;
  Vector3<float> GetPosition(bool set, int sub) override;
  Vector3<float> GetScale(bool set, int sub) override;
  Vector3<float> GetRotate(bool set, int sub) override;

  bool LoadTexture(int width, int height, unsigned format, void* pixels, int index) override;
  void SetTexture(unsigned texture, int index) override;
  unsigned GetTexture(int index) override { return lensCircles_.GetTexture(index); }
  void SetNoVideoTexture(unsigned texture) override;

 private:
  int mode_ = 0;
  SphereStitch2 lensCircles_;
  SphereStitch stitchPass_;
  unsigned mapTexture_ = 0;
  sphere map_;
  worldmap_sphere worldMap_;
  gl::Texture picture_;
};
