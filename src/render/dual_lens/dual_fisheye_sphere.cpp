#include "render/dual_lens/dual_fisheye_sphere.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int kStep = 3;  // width of a mesh cell, in degrees around the lens axis
constexpr int kMaxRings = 180;

// The values of SetFactoryMode with which only one of the two passes draws its half of the sphere.
constexpr int kOnlyFirstPass = 1;
constexpr int kOnlySecondPass = 2;

// "vMode" is 0 in the first pass and 1 in the second pass. In the second pass, the shader mirrors
// the mesh onto the other half of the sphere.
const char kVertexShader[] = R"(
attribute vec4 vPosition;
attribute vec2 aTexCoor;
uniform mat4 projection;
uniform mat4 modelView;
uniform int vMode;
uniform vec2 vCenter;
uniform float vRadius;
uniform float vTexAspect;
varying vec2 vTextureCoord;
varying float beyond;

void main() {
  bool mirrored = vMode == 1;
  vec3 p = vPosition.xyz;
  gl_Position = projection * modelView * vec4(p.xy, mirrored ? -p.z : p.z, 1.0);
  beyond = p.z;

  vec2 c = mirrored ? vec2(1.0 - aTexCoor.x, aTexCoor.y) : aTexCoor;
  vec2 fromMiddle = (c - 0.5) * vRadius + vec2(vCenter.x, -vCenter.y) / 2.0;
  vTextureCoord = 0.5 + vec2(fromMiddle.x / vTexAspect, fromMiddle.y);
}
)";

// If "vBlending" is set, the picture fades out where directions are more than 90 degrees from the
// lens axis.
const char kFragmentShader[] = R"(
uniform float vBlending;
varying vec2 vTextureCoord;
varying float beyond;  // above 0 if the direction is more than 90 degrees from the lens axis

void main() {
  float alpha = vBlending > 0.0 ? 1.0 - max(beyond, 0.0) / vBlending : 1.0;
  gl_FragColor = vec4(colourAt(vTextureCoord).rgb, alpha);
}
)";

Vector3<float> Turned(const MXMatrix4& rotation, Vector3<float> v) {
  const auto& m = rotation.m;
  return {m[0][0] * v.x + m[1][0] * v.y + m[2][0] * v.z,
          m[0][1] * v.x + m[1][1] * v.y + m[2][1] * v.z,
          m[0][2] * v.x + m[1][2] * v.y + m[2][2] * v.z};
}

gl::Mesh HalfSphere(float radius, const DistortionTable& table) {
  const int last = table.samples.size() - 1;
  const int rings = std::min(last, kMaxRings);
  return gl::Mesh(360 / kStep, rings, [&](int column, int row) -> gl::Vertex {
    const distortion_num& sample = table.samples[row * last / rings];
    const float u = column * kStep * kDegree;
    const float a = sample.x * kDegree;
    const float distance = sample.y / table.rimRadius / 2;
    return {{radius * std::cos(u) * std::sin(a), radius * std::sin(u) * std::sin(a),
             -radius * std::cos(a)},
            {0.5f + std::cos(u) * distance, 0.5f - std::sin(u) * distance}};
  });
}

}  // namespace

SphereStitch2::SphereStitch2(float size, float aspect)
    : BaseScreen(-3, aspect, kVertexShader, kFragmentShader), size_(size) {}

void SphereStitch2::SetDistortion(SharedDistortion table) {
  const bool usable = table && table->samples.size() > 1 && table->rimRadius > 0;
  table_ = usable ? std::move(table) : nullptr;
}

float SphereStitch2::PictureAspect() const {
  constexpr float kTwoCircles = 2;
  if (!window_ || window_->pictureHeight <= 0) return kTwoCircles;
  return float(window_->pictureWidth) / window_->pictureHeight;
}

void SphereStitch2::DrawSelf(int pass) {
  if (!table_ || (window_ && window_->pictureHeight <= 0)) return;
  if (factoryMode_ == (pass == 0 ? kOnlySecondPass : kOnlyFirstPass)) return;
  pass_ = pass != 0 && !hasSingleLens_;
  BaseScreen::DrawSelf(pass);
}

void SphereStitch2::UploadUniforms() {
  // Pass 0 shows the circle of lens 1, and pass 1 that of lens 0. If there is only one lens, both
  // passes show its circle.
  const MountedLens& lens = lenses_[hasSingleLens_ ? 0 : 1 - pass_];
  vMode_.UploadToShader(pass_);
  vCenter_.UploadToShader(lens.centre);
  vRadius_.UploadToShader(lens.radius);
  vTexAspect_.UploadToShader(hasSingleLens_ ? 1 : PictureAspect());
  vBlending_.UploadToShader(FadesIntoOtherLens() ? -std::cos(table_->samples.back().x * kDegree)
                                                 : 0.0f);
}

void SphereStitch2::UploadTransform() {
  const auto& [position, scale, rotation] = transform_;
  const Vector3<float> mounting = lenses_[pass_].angles + Vector3<float>{0, 0, 180};
  UploadMatrices(
      PerspectiveProjection(ViewAngle() / scale.x, aspect_),
      ModelViewMatrix(position + Vector3<float>{0, 0, zOffset_}, rotation + mounting, {1, 1, 1}));
}

Vector2<float> SphereStitch2::FindFishPixel(int lensIndex, float latitude, float longitude,
                                            float radiusScale) const {
  if (lensIndex != 0 && lensIndex != 1) return {};
  const auto& [centre, radius, angles] = lenses_[lensIndex];
  const Vector3<float> seen =
      Turned(SceneToLensRotation(lenses_[lensIndex], lensIndex),
             {std::cos(latitude) * std::sin(longitude), std::cos(latitude) * std::cos(longitude),
              std::sin(latitude)});
  const float side = std::hypot(seen.x, seen.z);
  const float distance = radius * radiusScale * std::atan2(side, seen.y) /
                         (kLensHalfAngle * kDegree) / std::max(side, 1e-6f);
  const float x = 0.5f + (centre.x + distance * seen.x) / PictureAspect() / 2;
  const float y = 0.5f - (centre.y + distance * seen.z) / 2;
  return {x > 0 && x <= 1 ? x : 0, y > 0 && y <= 1 ? y : 0};
}

void SphereStitch2::DrawShape() {
  auto found = std::ranges::find(meshes_, table_, &TableMesh::table);
  if (found == meshes_.end()) {
    // Delete the meshes of tables that no window uses any more.
    std::erase_if(meshes_, [](const TableMesh& mesh) { return mesh.table.use_count() == 1; });
    found = meshes_.insert(meshes_.end(), {table_, HalfSphere(size_, *table_)});
  }
  if (!FadesIntoOtherLens()) return found->mesh.Draw();
  glEnable(GL_BLEND);
  glBlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ZERO, GL_ONE);
  found->mesh.Draw();
  glDisable(GL_BLEND);
}
