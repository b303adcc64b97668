// Draws the two lens circles of a picture straight on a sphere, half of it in each of two passes.
#pragma once

#include <vector>

#include "render/dual_lens/distortion.h"
#include "render/dual_lens/mounted_lens.h"
#include "render/screen.h"

// The sphere's rings follow the lens's distortion table. Where both lenses see the same, beyond 90
// degrees from their axes, the second one fades into the first.
class SphereStitch2 : public BaseScreen {
 public:
  SphereStitch2(float size, float aspect);

  // Nothing is drawn without a table. The mesh of a table is kept while the table is in use.
  void SetDistortion(SharedDistortion table);
  void SetLens(int lens, const MountedLens& parameters) { lenses_[lens] = parameters; }
  void SetFactoryMode(int mode) { factoryMode_ = mode; }
  // The picture holds the circle of one lens, lens 0; both passes show it.
  void SetSingleMode(bool on) { single_ = on; }

  void setZoom(float zoom) { zoom_ = zoom - 4; }

  void DrawSelf(int pass) override;

  // Where the picture has what a lens sees in a direction of the scene, 0 to 1 from its top left
  // corner; 0 for what lies outside. Angles in radians: latitudes are up, longitude 0 is ahead.
  Vector2<float> FindFishPixel(int lens, float latitude, float longitude, float radiusScale) const;

 private:
  struct TableMesh {
    SharedDistortion table;
    gl::Mesh mesh;
  };

  void LoadUniforms() override;
  void LoadTransform() override;
  void DrawShape() override;
  float PictureAspect() const;
  bool Fades() const { return pass_ == 1 && factoryMode_ == 0; }

  const float size_;
  SharedDistortion table_;
  std::vector<TableMesh> meshes_;
  // As most such cameras are made; theirs come with their video.
  MountedLens lenses_[2] = {{{-0.87f, 0.01f}, 0.8f, {0, 0, -180}},
                            {{0.8f, 0.04f}, 0.8f, {0, 0, -180}}};
  int factoryMode_ = 0;
  bool single_ = false;
  int pass_ = 0;

  const gl::Uniform vMode_{program_, "vMode"};
  const gl::Uniform vCenter_{program_, "vCenter"};
  const gl::Uniform vRadius_{program_, "vRadius"};
  const gl::Uniform vTexAspect_{program_, "vTexAspect"};
  const gl::Uniform vBlending_{program_, "vBlending"};
};
