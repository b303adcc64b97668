// Shows a wide-angle picture in any of seven projections. The picture comes from a fisheye lens, or
// is an equirectangular picture (a map of all directions).
#pragma once

#include <vector>

#include "render/overlays/selection_box.h"
#include "render/parametric_surface.h"
#include "render/projections/projection.h"

// All projections' meshes have the same number of columns and rows. So the shader can animate a
// change of projection: it moves each vertex from its position in the old mesh to its position in
// the new mesh.
class ProjectedView : public ParametricSurface {
 public:
  void DrawSelf(int pass) override;

  // Selects one of the seven projections (a VertexType). Invalid values are ignored.
  void SwitchMode(int projectionType);

  // Rotates the picture within the view: a fisheye picture by an angle in radians, an
  // equirectangular picture by a fraction of the full circle (0.25 is 90 degrees).
  void SetPictureRotation(float rotation) { pictureRotation_ = rotation; }
  // Sets the diameter of the shape in the cylinder and cone projections. At 1 the picture goes all
  // the way round the shape. Larger values look flatter.
  void SetCylinderDiameter(float diameter) { diameter_ = diameter; }

  // Shows one step of an animated change to another projection. Step 0 is the current view, and
  // step `stepCount` is the target view. The animation ends when `on` is false.
  void SetChangeAnimation(bool on, int step, int stepCount, int targetProjectionType);
  // Sets the properties of the target view: its transform, picture rotation and cylinder diameter.
  void SetChangePSR(const Transform& transform, float pictureRotation, float diameter);

  // Shows or hides black grid lines over the picture.
  void EnableGrid(bool on) { showsGrid_ = on; }

 protected:
  ProjectedView(const ProjectionSet& set, float radius, float aspect);

  void UploadUniforms() override;
  // Returns false while the lens circle is unknown. Then only the plain picture can be drawn.
  virtual bool HasLensCircle() const { return true; }
  // Returns false if the window shows nothing or only a logo.
  bool HasCameraPicture() const;

 private:
  void UploadTransform() override;
  void DrawShape() override;
  MXMatrix4 ProjectionMatrixFor(Camera camera, const Transform& transform) const;
  MXMatrix4 ModelViewMatrixFor(Camera camera, const Transform& transform) const;

  const ProjectionSet& projectionSet_;
  int projectionType_ = VERTEX_TYPE_PANORAMA;
  float pictureRotation_ = 0;
  float diameter_ = 1;
  std::vector<gl::Mesh> meshes_;  // one for each projection; the index is a VertexType
  // A rectangle of two triangles, which is faster to draw than a mesh. Used for rectangular
  // projections, except during an animated change of projection.
  const gl::Mesh rectangle_;
  SelectedBox selectedBox_;
  bool showsGrid_ = false;

  struct Transition {
    bool on = false;
    float step = 0;  // progress of the animation, from 0 to 1
    int projectionType = 0;
    Transform transform;
    float pictureRotation = 0;
    float diameter = 1;
  } transition_;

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
