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
  virtual bool CanDraw() const { return pictureWidth_ > 0 && pictureHeight_ > 0; }

  int vertexType_ = VERTEX_TYPE_PANORAMA;
  // Of the picture that the window shows; 0 without one.
  int pictureWidth_ = 0;
  int pictureHeight_ = 0;

 private:
  void LoadTransform() override;
  void DrawShape() override;
  MXMatrix4 CameraProjection(Camera camera, const Transform& place) const;
  MXMatrix4 CameraModelView(Camera camera, const Transform& place) const;

  const ProjectionSet& set_;
  std::vector<gl::Mesh> meshes_;  // by VertexType
  const gl::Mesh rectangle_;      // a flat rectangle needs no grid while nothing changes it
  SelectedBox selectedBox_;
  bool grid_ = false;

  struct Change {
    bool on = false;
    float step = 0;  // 0 to 1
    int vertexType = 0;
    Transform transforms[2];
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
