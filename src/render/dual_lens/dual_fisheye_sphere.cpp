#include "render/dual_lens/dual_fisheye_sphere.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int kStep = 3;  // degrees of a ring that a cell of the mesh covers
constexpr int kMaxRings = 180;

constexpr int kOnlyFirstPass = 1;  // factory modes
constexpr int kOnlySecondPass = 2;

// The second pass mirrors the mesh onto the other half of the sphere.
const char kVertexShader[] = R"(
attribute vec4 vPosition;
attribute vec2 aTexCoor;
uniform mat4 projection;
uniform mat4 modelView;
uniform int vMode;
uniform vec2 vCenter;
uniform float vRadius;
uniform float vTexAspect;
uniform float vBlending;
varying vec2 vTextureCoord;
varying float alpha;

void main() {
  bool mirrored = vMode == 1;
  vec3 p = vPosition.xyz;
  gl_Position = projection * modelView * vec4(p.xy, mirrored ? -p.z : p.z, 1.0);
  alpha = vBlending > 0.0 && p.z > 0.0 ? (vBlending - p.z) / vBlending : 1.0;

  vec2 c = mirrored ? vec2(1.0 - aTexCoor.x, aTexCoor.y) : aTexCoor;
  vec2 fromMiddle = (c - 0.5) * vRadius + vec2(vCenter.x, -vCenter.y) / 2.0;
  vTextureCoord = 0.5 + vec2(fromMiddle.x / vTexAspect, fromMiddle.y);
}
)";

const char kFragmentShader[] = GLSL_PRECISION R"(
uniform sampler2D sTexture;
varying vec2 vTextureCoord;
varying float alpha;

void main() {
  gl_FragColor = vec4(texture2D(sTexture, vTextureCoord).rgb, alpha);
}
)";

gl::Mesh HalfSphere(float radius, const DistortionTable& table) {
  const int last = table.samples.size() - 1;
  const int rings = std::min(last, kMaxRings);
  return gl::Mesh(360 / kStep, rings, [&](int column, int row) -> gl::Vertex {
    const distortion_num& sample = table.samples[row * last / rings];
    const float u = column * kStep * kDegree;
    const float a = sample.x * kDegree;
    const float distance = sample.y / table.key / 2;
    return {{radius * std::cos(u) * std::sin(a), radius * std::sin(u) * std::sin(a),
             -radius * std::cos(a)},
            {0.5f + std::cos(u) * distance, 0.5f - std::sin(u) * distance}};
  });
}

}  // namespace

SphereStitch2::SphereStitch2(float size, float aspect, SurfaceOwner* owner)
    : ParametricSurface(kDualLensScreen, -3, aspect, kVertexShader, kFragmentShader), size_(size) {
  SetOwner(owner);
}

void SphereStitch2::SetDistortion(SharedDistortion table) {
  const bool usable = table && table->samples.size() > 1 && table->key > 0;
  table_ = usable ? std::move(table) : nullptr;
}

void SphereStitch2::DrawSelf(int pass) {
  int width = 0, height = 0;
  if (owner_) owner_->GetPictureWH(&width, &height);
  if (!table_ || width <= 0 || height <= 0) return;
  if (factoryMode_ == (pass == 0 ? kOnlySecondPass : kOnlyFirstPass)) return;
  pass_ = pass != 0;
  pictureAspect_ = float(width) / height;
  ParametricSurface::DrawSelf(pass);
}

void SphereStitch2::LoadUniforms() {
  // The half that looks one way shows the other lens's circle: with how the lenses are mounted,
  // that is where the picture belongs.
  const MountedLens& lens = lenses_[1 - pass_];
  vMode_.Set(pass_);
  vCenter_.Set(lens.centre);
  vRadius_.Set(lens.radius);
  vTexAspect_.Set(pictureAspect_);
  const bool fades = factoryMode_ == 0;
  vBlending_.Set(fades ? -std::cos(table_->samples.back().x * kDegree) : 0.0f);
}

void SphereStitch2::LoadTransform() {
  const auto& [position, scale, rotation] = transforms_[0];
  const Vector3<float> mounting = lenses_[pass_].angles + Vector3<float>{0, 0, 180};
  LoadMatrices(Perspective(ViewAngle() / scale.x, aspect_),
               ModelView(position + Vector3<float>{0, 0, zoom_}, rotation + mounting, {1, 1, 1}));
}

void SphereStitch2::DrawShape() {
  auto found = std::ranges::find(meshes_, table_, &TableMesh::table);
  if (found == meshes_.end()) {
    // Tables that no window shows any more go.
    std::erase_if(meshes_, [](const TableMesh& mesh) { return mesh.table.use_count() == 1; });
    found = meshes_.insert(meshes_.end(), {table_, HalfSphere(size_, *table_)});
  }
  found->mesh.Draw();
}
