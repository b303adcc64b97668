// Draws the picture of a camera with two fisheye lenses on a sphere. Each of two passes draws one
// lens circle on one half of the sphere.
#pragma once

#include <vector>

#include "render/dual_lens/distortion.h"
#include "render/dual_lens/mounted_lens.h"
#include "render/screen.h"

// A sphere whose two halves show the circles of the two lenses. Each lens sees more than half of
// the sphere, so the halves overlap. In the overlap, the half that is drawn second fades into the
// first one.
class SphereStitch2 : public BaseScreen {
 public:
  SphereStitch2(float size, float aspect);

  // Sets the distortion table of both lenses, which determines the shape of the sphere's mesh.
  // Without a table nothing is drawn. The mesh for a table is kept while any window uses the table.
  void SetDistortion(SharedDistortion table);
  void SetLens(int lensIndex, const MountedLens& parameters) { lenses_[lensIndex] = parameters; }
  // Selects which lenses are shown. 0: both, with one fading into the other. 1: only lens 1. 2:
  // only lens 0. 3: both, without fading.
  void SetFactoryMode(int lensSelection) { factoryMode_ = lensSelection; }
  // Must be true if the picture contains only the circle of lens 0. Both halves of the sphere then
  // show this circle.
  void SetSingleMode(bool hasSingleLens) { hasSingleLens_ = hasSingleLens; }

  void setZoom(float zoom) { zOffset_ = zoom - 4; }

  void DrawSelf(int pass) override;

  // Returns the position in the picture at which the given lens shows a direction of the scene,
  // from (0, 0) at the top left to (1, 1). Latitude and longitude are in radians; (0, 0) is
  // straight ahead. `radiusScale` enlarges the lens circle.
  Vector2<float> FindFishPixel(int lensIndex, float latitude, float longitude,
                               float radiusScale) const;

 private:
  struct TableMesh {
    SharedDistortion table;
    gl::Mesh mesh;
  };

  void UploadUniforms() override;
  void UploadTransform() override;
  void DrawShape() override;
  float PictureAspect() const;
  bool FadesIntoOtherLens() const { return pass_ == 1 && factoryMode_ == 0; }

  const float size_;
  SharedDistortion table_;
  std::vector<TableMesh> meshes_;
  // These defaults suit most cameras. A camera's own values arrive with its video.
  MountedLens lenses_[2] = {{{-0.87f, 0.01f}, 0.8f, {0, 0, -180}},
                            {{0.8f, 0.04f}, 0.8f, {0, 0, -180}}};
  int factoryMode_ = 0;
  bool hasSingleLens_ = false;
  int pass_ = 0;

  const gl::Uniform vMode_{program_, "vMode"};
  const gl::Uniform vCenter_{program_, "vCenter"};
  const gl::Uniform vRadius_{program_, "vRadius"};
  const gl::Uniform vTexAspect_{program_, "vTexAspect"};
  const gl::Uniform vBlending_{program_, "vBlending"};
};
