#pragma once

#include <vector>

#include "render/overlays/selection_box.h"
#include "render/parametric_surface.h"
#include "render/projections/projection.h"

// Shows a picture of all directions in any of the seven projections.
//
// Each projection has a mesh of its own over the same grid, so that a change from one view to
// another moves vertex by vertex in the shader. In transform set 1, position.x turns the picture
// and scale.x is the cylinder's diameter.
class ProjectedView : public ParametricSurface {
 public:
  void DrawSelf(int pass) override;

  void SwitchMode(int vertexType);

  // While on, a draw stands `step` of `stepCount` on the way from the present view to the view with
  // the type and the transforms (of set 0, then of set 1) given here.
  void SetChangeAnimation(bool on, int step, int stepCount, int vertexType);
  void SetChangePSR(Vector3<float> position0, Vector3<float> scale0, Vector3<float> rotation0,
                    Vector3<float> position1, Vector3<float> scale1, Vector3<float> rotation1);

  // Draws the mesh's lines over the picture.
  void EnableGrid(bool on) { grid_ = on; }

 protected:
  ProjectedView(const ProjectionSet& set, float radius, float aspect, SurfaceOwner* owner);

  void LoadUniforms() override;

  int vertexType_ = VERTEX_TYPE_PANORAMA;
  // Of the picture that is shown; 0 without one.
  int pictureWidth_ = 0;
  int pictureHeight_ = 0;

 private:
  void LoadTransform() override;
  void DrawShape() override;
  virtual bool CanDraw() const { return pictureWidth_ > 0 && pictureHeight_ > 0; }

  const ProjectionSet& set_;
  std::vector<gl::Mesh> meshes_;
  SelectedBox selectedBox_;
  bool grid_ = false;

  bool changes_ = false;
  int changeType_ = 0;
  float changeStep_ = 0;  // 0 to 1
  Transform changeTransforms_[2];

  const gl::Uniform mode_{program_, "aMode"};
  const gl::Uniform rotate_{program_, "aRotate"};
  const gl::Uniform diameter_{program_, "aDiameter"};
  const gl::Uniform aspectUniform_{program_, "aAspect"};
  const gl::Uniform textureWidth_{program_, "texwidth"};
  const gl::Uniform textureHeight_{program_, "texheight"};
  const gl::Uniform change_{program_, "aChangeAnimation"};
  const gl::Uniform changeStepUniform_{program_, "aChangeStep"};
  const gl::Uniform changeMode_{program_, "aChangeMode"};
  const gl::Uniform changeRotate_{program_, "aChangeRotate"};
  const gl::Uniform changeDiameter_{program_, "aChangeDiameter"};
  const gl::Uniform changeProjection_{program_, "changeprojection"};
  const gl::Uniform changeModelView_{program_, "changemodelView"};
};
