// Shows a picture of all directions in any of the seven projections.
#pragma once

#include <vector>

#include "render/overlays/selection_box.h"
#include "render/parametric_surface.h"
#include "render/projections/projection.h"

// Each projection has a mesh of its own over the same grid, so that a change from one view to
// another moves vertex by vertex in the shader.
class ProjectedView : public ParametricSurface {
 public:
  void DrawSelf(int pass) override;

  void SwitchMode(int vertexType);

  // Turns the picture within the view: a fisheye picture by an angle in radians, a map by a part of
  // the horizon.
  void SetPictureTurn(float turn) { pictureTurn_ = turn; }
  // Of a cylinder or a cone: 1 is a whole one, larger ones are a part of a wider one.
  void SetDiameter(float diameter) { diameter_ = diameter; }

  // While on, a draw stands `step` of `stepCount` on the way from the present view to the one that is
  // given here.
  void SetChangeAnimation(bool on, int step, int stepCount, int vertexType);
  void SetChangePSR(const Transform& place, float pictureTurn, float diameter);

  // Draws the mesh's lines over the picture.
  void EnableGrid(bool on) { grid_ = on; }

 protected:
  ProjectedView(const ProjectionSet& set, float radius, float aspect);

  void LoadUniforms() override;
  virtual bool HasLens() const { return true; }
  bool HasPicture() const;

 private:
  void LoadTransform() override;
  void DrawShape() override;
  MXMatrix4 CameraProjection(Camera camera, const Transform& place) const;
  MXMatrix4 CameraModelView(Camera camera, const Transform& place) const;

  const ProjectionSet& set_;
  int vertexType_ = VERTEX_TYPE_PANORAMA;
  float pictureTurn_ = 0;
  float diameter_ = 1;
  std::vector<gl::Mesh> meshes_;  // by VertexType
  const gl::Mesh rectangle_;      // a flat rectangle needs no grid while nothing changes it
  SelectedBox selectedBox_;
  bool grid_ = false;

  struct Change {
    bool on = false;
    float step = 0;  // 0 to 1
    int vertexType = 0;
    Transform place;
    float pictureTurn = 0;
    float diameter = 1;
  } change_;

  const gl::Uniform aMode_{program_, "aMode"};
  const gl::Uniform aRotate_{program_, "aRotate"};
  const gl::Uniform aDiameter_{program_, "aDiameter"};
  const gl::Uniform aAspect_{program_, "aAspect"};
  const gl::Uniform texwidth_{program_, "texwidth"};
  const gl::Uniform texheight_{program_, "texheight"};
  const gl::Uniform aChangeAnimation_{program_, "aChangeAnimation"};
  const gl::Uniform aChangeStep_{program_, "aChangeStep"};
  const gl::Uniform aChangeMode_{program_, "aChangeMode"};
  const gl::Uniform aChangeRotate_{program_, "aChangeRotate"};
  const gl::Uniform aChangeDiameter_{program_, "aChangeDiameter"};
  const gl::Uniform changeprojection_{program_, "changeprojection"};
  const gl::Uniform changemodelView_{program_, "changemodelView"};
};
