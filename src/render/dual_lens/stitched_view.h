#pragma once

#include <memory>

#include "render/dual_lens/distortion.h"
#include "render/surface.h"
#include "render/surface_owner.h"

class SphereStitch;
class SphereStitch2;
class sphere;
class worldmap_sphere;

// Shows the picture of a camera with two lenses, back to back, whose circles lie in one frame.
//
// Hemisphere views are drawn straight from the lens circles. Panoramas, cylinders and expanded
// views show a map of all directions, 360 x 180 degrees, that RenderFBO stitches off screen once a
// frame.
class SphereStitchImp : public ISurface {
 public:
  SphereStitchImp(float aspect, SurfaceOwner* owner);
  ~SphereStitchImp() override;

  void SetOwner(SurfaceOwner* owner);
  void UpdateAspect(float aspect);

  // Of each window, before its draw:
  void SetDistortion(SharedDistortion table);
  // Centre and radius of the lens's circle in units of half the picture's height, from the middle
  // of the picture, y up; then how the lens is mounted, in degrees.
  void SetFishEyeParameter(float x, float y, float radius, float a1, float a2, float a3, int lens);
  // 0 shows both lenses and fades their edges, 1 only the first, 2 only the second, 3 both as
  // they are.
  void SetFactoryMode(int mode);
  void RenderFBO();

  // Of each sub-view, before its draw: what it shows (0 the lens circles, 1 and 2 the map, 3 the
  // picture as a world map around the eye) and the view type of the map.
  void SetMode(int mode, int projection);

  // A two-lens view takes two passes: 0 with front faces culled, then 1 with back faces culled.
  void DrawSelf(int pass) override;
  bool NeedDraw() override;
  int GetScreenMode() override;
  void SetPosition(Vector3<float> position, bool set, int sub) override;
  void SetScale(Vector3<float> scale, bool set, int sub) override;
  void setRotate(Vector3<float> rotation, bool set, int sub) override;
  Vector3<float> GetPosition(bool set, int sub) override;
  Vector3<float> GetScale(bool set, int sub) override;
  Vector3<float> GetRotate(bool set, int sub) override;
  bool LoadTexture(int width, int height, unsigned format, void* pixels, int index) override;
  void SetTexture(unsigned texture, int index) override;
  unsigned GetTexture(int index) override;
  void SetNoVideoTexture(unsigned texture) override;
  void ShowOSD(bool on) override;

 private:
  SurfaceOwner* owner_;
  int mode_ = 0;
  std::unique_ptr<SphereStitch2> lensCircles_;
  std::unique_ptr<SphereStitch> stitchPass_;
  std::unique_ptr<sphere> map_;
  std::unique_ptr<worldmap_sphere> worldMap_;
};
