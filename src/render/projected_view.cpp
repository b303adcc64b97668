/*
 * Shows a picture in one of several projections and can morph from one projection to another. The
 * constructor builds a single shader that contains the code of all projections, and one mesh for
 * each. SwitchMode, SetChangeAnimation and SetChangePSR only store what the next draw needs.
 * DrawSelf then decides whether there is something to show, and the base class calls
 * UploadUniforms, UploadTransform and DrawShape in this order. While a transition is on, each of
 * these three steps also supplies the target projection's data.
 */
#include "render/projected_view.h"

#include <cmath>
#include <string>

#include "render/projections/shapes.h"

namespace {

// The later parts of the shader use these names, so this part comes first. vChangePosition is the
// vertex's position in the target projection's mesh.
const char kHead[] = R"(
attribute vec4 vPosition;
attribute vec4 vChangePosition;
attribute vec2 aTexCoor;
uniform mat4 projection;
uniform mat4 modelView;
uniform int aMode;
uniform float aRotate;
uniform float aDiameter;
uniform float aAspect;
uniform float texwidth;
uniform float texheight;
uniform bool aChangeAnimation;
uniform float aChangeStep;
uniform mat4 changeprojection;
uniform mat4 changemodelView;
uniform int aChangeMode;
uniform float aChangeRotate;
uniform float aChangeDiameter;
varying vec2 vTextureCoord;

const float PI = 3.14159265;
)";

// During an animated change of projection, this shader interpolates between the current view and
// the target view. At the last step (aChangeStep 1) the result is exactly the target view.
const char kMain[] = R"(
void main() {
  gl_Position = projection * modelView * vec4(place(aMode, vPosition.xyz, aDiameter), 1.0);
  float turn = aRotate;
  if (aChangeAnimation) {
    vec3 target = place(aChangeMode, vChangePosition.xyz, aChangeDiameter);
    gl_Position = gl_Position * (1.0 - aChangeStep) +
                  changeprojection * changemodelView * vec4(target, 1.0) * aChangeStep;
    turn = aRotate * (1.0 - aChangeStep) + aChangeRotate * aChangeStep;
  }
  vTextureCoord = picture(aMode, aTexCoor, turn);
}
)";

// Returns GLSL code with one function for each projection, for example "place0" to "place6", and a
// function "place" that calls the one for the projection "mode". `body` is the member of Projection
// that contains the functions' bodies.
std::string Functions(const ProjectionSet& set, const char* type, const std::string& name,
                      const std::string& parameters, const std::string& arguments,
                      const char* Projection::*body) {
  std::string functions, choice;
  for (int i = 0; i < kVertexTypeCount; i++) {
    const std::string function = name + std::to_string(i);
    functions += std::string(type) + " " + function + "(" + parameters + ") {" +
                 set.projections[i]->*body + "}\n";
    // For the name "place" and i = 2, this adds "if (mode == 2) return place2(p, diameter);".
    choice +=
        "if (mode == " + std::to_string(i) + ") return " + function + "(" + arguments + ");\n";
  }
  // The final return gives the GLSL function a result for any other mode. SwitchMode and
  // SetChangeAnimation don't let such a mode through.
  return functions + type + " " + name + "(int mode, " + parameters + ") {\n" + choice + "return " +
         type + "(0.0);\n}\n";
}

std::string VertexShader(const ProjectionSet& set) {
  // GLSL needs a function to be declared before its first call, so the shared functions precede
  // the projections' functions, and main comes last.
  return std::string(kHead) + kOnCylinder + set.sharedFunctions +
         Functions(set, "vec3", "place", "vec3 p, float diameter", "p, diameter",
                   &Projection::placeFunction) +
         Functions(set, "vec2", "picture", "vec2 c, float turn", "c, turn",
                   &Projection::pictureFunction) +
         kMain;
}

gl::Mesh MakeMesh(const Projection& projection, float radius, int columns, int rows) {
  return gl::Mesh(columns, rows, [&](int column, int row) -> gl::Vertex {
    // With 120 columns and 30 rows, column 30 and row 10 give azimuth 90 and polar angle 210. The
    // polar angle covers 180 to 270, which is half a sphere.
    const float azimuth = 360.0f * column / columns;
    const float polar = 180 + 90.0f * row / rows;
    return {projection.vertexAt(azimuth, polar, radius), projection.coordinateAt(azimuth, polar)};
  });
}

}  // namespace

ProjectedView::ProjectedView(const ProjectionSet& set, float radius, float aspect)
    : ParametricSurface(0, aspect, VertexShader(set), gl::AddPictureSampling(set.fragmentShader)),
      projectionSet_(set),
      rectangle_(MakeMesh(*set.projections[VERTEX_TYPE_NORMAL], radius, 1, 1)) {
  // The order must match the projection types, because meshes_ is indexed with them. All meshes
  // get the same number of cells, so that a vertex has its counterpart in each other mesh during a
  // transition. Cells of 3 degrees make 120 columns and 30 rows.
  for (const Projection* projection : set.projections) {
    meshes_.push_back(MakeMesh(*projection, radius, 360 / set.cellDegrees, 90 / set.cellDegrees));
  }
}

void ProjectedView::SwitchMode(int projectionType) {
  // An invalid type leaves the current one in place, so projectionType_ can always serve as an
  // index.
  if (projectionType >= 0 && projectionType < kVertexTypeCount) projectionType_ = projectionType;
}

void ProjectedView::SetChangeAnimation(bool on, int step, int stepCount, int targetProjectionType) {
  // An invalid target or step count switches the transition off. This also keeps the division
  // below from dividing by 0.
  transition_.on =
      on && stepCount > 0 && targetProjectionType >= 0 && targetProjectionType < kVertexTypeCount;
  if (!transition_.on) return;
  // Step 5 of 20 gives 0.25; without the cast, integer division would give 0. The step isn't
  // limited here, so callers must keep it between 0 and stepCount.
  transition_.step = float(step) / stepCount;
  transition_.projectionType = targetProjectionType;
}

void ProjectedView::SetChangePSR(const Transform& transform, float pictureRotation,
                                 float diameter) {
  // These values are stored even while no transition is on, so this can be called before or after
  // SetChangeAnimation.
  transition_.transform = transform;
  transition_.pictureRotation = pictureRotation;
  transition_.diameter = diameter;
}

bool ProjectedView::HasCameraPicture() const {
  return window_ && window_->pictureWidth > 0 && window_->pictureHeight > 0;
}

void ProjectedView::DrawSelf(int pass) {
  const bool plain = projectionType_ == VERTEX_TYPE_NORMAL;
  // The other projections need a lens circle. Without one, the selection mark is left out as well.
  if (!plain && !HasLensCircle()) return;
  // The normal projection is drawn even without a camera picture, so that it can show the picture
  // set with SetNoVideoTexture. The others are skipped then, but the mark below still appears.
  if (plain || HasCameraPicture()) ParametricSurface::DrawSelf(pass);
  if (pass == kDrawSelectionMark) selectedBox_.DrawSelf(0);
}

void ProjectedView::UploadUniforms() {
  aMode_.UploadToShader(projectionType_);
  aRotate_.UploadToShader(pictureRotation_);
  aDiameter_.UploadToShader(diameter_);
  aAspect_.UploadToShader(aspect_);
  texwidth_.UploadToShader(window_ ? float(window_->pictureWidth) : 0);
  texheight_.UploadToShader(window_ ? float(window_->pictureHeight) : 0);
  aChangeAnimation_.UploadToShader(int(transition_.on));
  // The remaining uniforms may keep old values, because the shader reads them only if
  // aChangeAnimation is true.
  if (!transition_.on) return;
  aChangeStep_.UploadToShader(transition_.step);
  aChangeMode_.UploadToShader(transition_.projectionType);
  aChangeRotate_.UploadToShader(transition_.pictureRotation);
  aChangeDiameter_.UploadToShader(transition_.diameter);
}

void ProjectedView::UploadTransform() {
  const Camera camera = projectionSet_.projections[projectionType_]->camera;
  UploadMatrices(ProjectionMatrixFor(camera, transform_), ModelViewMatrixFor(camera, transform_));
  if (!transition_.on) return;
  // The target can use another kind of camera, so it needs its own pair of matrices. The shader
  // blends the two resulting positions, not the matrices.
  const Camera changeCamera = projectionSet_.projections[transition_.projectionType]->camera;
  changeprojection_.UploadToShader(ProjectionMatrixFor(changeCamera, transition_.transform));
  changemodelView_.UploadToShader(ModelViewMatrixFor(changeCamera, transition_.transform));
}

MXMatrix4 ProjectedView::ProjectionMatrixFor(Camera camera, const Transform& transform) const {
  // Only the perspective camera zooms through its field of view: 90 degrees and scale 2 give 45.
  // For the others, ModelViewMatrixFor scales the shape.
  return camera == Camera::kPerspective
             ? PerspectiveProjection(ViewAngle() / transform.scale.x, aspect_)
             : OrthographicProjection(aspect_);
}

MXMatrix4 ProjectedView::ModelViewMatrixFor(Camera camera, const Transform& transform) const {
  const auto& [position, scale, rotation] = transform;
  switch (camera) {
    case Camera::kPerspective: {
      // Adapt the distance to the field of view, so that the shape always looks as large as with
      // the default field of view.
      const float nearer =
          std::tan(kDefaultViewAngle / 2 * kDegree) / std::tan(ViewAngle() / 2 * kDegree);
      // With a field of view of 90 degrees, nearer is 0.577 / 1, and a distance of 3 becomes 1.73.
      // The visible half height there is 1.73, the same as at distance 3 with 60 degrees. The zoom
      // in scale.x is left out of this, or it would be cancelled in part.
      return ModelViewMatrix({position.x, position.y, (position.z - 3) * nearer}, rotation,
                             {1, 1, 1});
    }
    case Camera::kFlat:
      // z keeps scale 1, so zooming doesn't push vertices towards the near or far plane.
      return ModelViewMatrix({position.x, position.y, position.z - 3}, rotation,
                             {scale.x, scale.y, 1});
    case Camera::kRound:
      return ModelViewMatrix({position.x, position.y, position.z + 1}, rotation, scale);
  }
  return {};
}

void ProjectedView::DrawShape() {
  const gl::Mesh& mesh = meshes_[projectionType_];
  // One cell is enough for a flat rectangle. During a transition the full mesh is needed, because
  // its vertices are paired with those of the target mesh.
  const bool isRectangle =
      !transition_.on &&
      projectionSet_.projections[projectionType_]->vertexAt == FlatRectangleVertexAt;
  // The shader reads the target positions for each vertex, so they must be bound before the draw.
  if (transition_.on) meshes_[transition_.projectionType].BindAsMorphTarget();
  (isRectangle ? rectangle_ : mesh).Draw();
  if (showsGrid_) {
    glEnable(GL_BLEND);
    // The shader still returns the picture's colours. Blending replaces them with black.
    glBlendFuncSeparate(GL_ZERO, GL_ZERO, GL_ONE, GL_ZERO);
    // This uses the full mesh even for a rectangle, since rectangle_ has just one cell and would
    // show no grid.
    mesh.DrawGridLines();
    // Blending is off afterwards, even if the caller had switched it on.
    glDisable(GL_BLEND);
  }
  // The target stays bound until here, so that the grid lines morph together with the picture.
  if (transition_.on) gl::Mesh::UnbindMorphTarget();
}
