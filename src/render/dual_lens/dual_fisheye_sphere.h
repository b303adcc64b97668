#pragma once

#include <vector>

#include "render/dual_lens/distortion.h"
#include "render/dual_lens/mounted_lens.h"
#include "render/parametric_surface.h"

// Draws the two lens circles of a picture straight on a sphere, half of it in each of two passes.
// The sphere's rings follow the lens's distortion table. Beyond 90 degrees from the lens axis the
// picture fades out, in alpha.
class SphereStitch2 : public ParametricSurface {
 public:
  SphereStitch2(float size, float aspect, SurfaceOwner* owner);

  // Nothing is drawn without a table. The mesh of a table is kept while the table is in use.
  void SetDistortion(SharedDistortion table);
  void SetLens(int lens, const MountedLens& parameters) { lenses_[lens] = parameters; }
  void SetFactoryMode(int mode) { factoryMode_ = mode; }

  void DrawSelf(int pass) override;

 private:
  struct TableMesh {
    SharedDistortion table;
    gl::Mesh mesh;
  };

  void LoadUniforms() override;
  void LoadTransform() override;
  void DrawShape() override;

  const float size_;
  SharedDistortion table_;
  std::vector<TableMesh> meshes_;
  MountedLens lenses_[2]{};
  int factoryMode_ = 0;
  int pass_ = 0;
  float pictureAspect_ = 1;

  const gl::Uniform vMode_{program_, "vMode"};
  const gl::Uniform vCenter_{program_, "vCenter"};
  const gl::Uniform vRadius_{program_, "vRadius"};
  const gl::Uniform vTexAspect_{program_, "vTexAspect"};
  const gl::Uniform vBlending_{program_, "vBlending"};
};
