// Browsers may refuse shaders that need more than the minimum that every OpenGL ES 2 driver
// supports. Mesa doesn't check this. So this test compiles all shaders with the reference compiler,
// which is set to the minimum.
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "render/dual_lens/stitched_view.h"
#include "render/effects/edge_picture.h"
#include "render/effects/page_turn.h"
#include "render/effects/quad.h"
#include "render/effects/ripple.h"
#include "render/fisheye_view.h"
#include "render/gl/print_uniforms.h"
#include "render/motion/frame_difference.h"
#include "render/overlays/circle_frame.h"
#include "render/overlays/loading_ring.h"
#include "render/overlays/logo_sweep.h"
#include "surface_test.h"

namespace {

class ShaderTest : public SurfaceTest {
 protected:
  // The process id in the folder's name keeps test processes that run at the same time from
  // overwriting each other's shader files.
  ShaderTest() : folder_(testing::TempDir() + "shaders-" + std::to_string(getpid())) {
    std::filesystem::create_directory(folder_);
    // Option -c prints the compiler's default limits. The sed command switches off the loops and
    // the kinds of indexing that OpenGL ES 2 leaves optional: for example, "whileLoops 1" becomes
    // "whileLoops 0".
    Run("glslangValidator -c | "
        "sed -E 's/^((nonInductiveFor|while|doWhile)Loops|general.*Indexing) 1/\\1 0/' > "
        "limits.conf");
  }
  ~ShaderTest() override { std::filesystem::remove_all(folder_); }

  // Each call starts a new shell, so it has to change to the folder again. The result is 0 if the
  // command succeeded.
  int Run(const std::string& command) const {
    return std::system(("cd '" + folder_.string() + "' && " + command).c_str());
  }

  // Returns whether the reference compiler accepts the source. The test's output shows its error
  // messages.
  bool Accepts(const std::string& source, const std::string& type) const {
    // The temporary stream is closed at the end of this statement, so the file is complete before
    // the compiler reads it. The type is the file's extension, from which the compiler knows the
    // shader stage. The source must not have its own #version line, because that has to come
    // first.
    std::ofstream(folder_ / ("shader." + type)) << "#version 100\n" << source;
    return Run("glslangValidator limits.conf shader." + type) == 0;
  }

  const std::filesystem::path folder_;
};

}  // namespace

TEST_F(ShaderTest, UniformsAreListed) {
  // The shaders use the matrix and all three weights, because a driver may drop uniforms that have
  // no effect and would then not list them.
  gl::Program program(
      "uniform mat4 place; attribute vec4 vPosition; void main() { gl_Position = place * "
      "vPosition; }",
      "precision mediump float; uniform float weights[3];"
      "void main() { gl_FragColor = vec4(weights[0], weights[1], weights[2], 1.0); }");
  testing::internal::CaptureStdout();
  GLSL_print_uniforms(program.name());
  const std::string list = testing::internal::GetCapturedStdout();
  // The order of the uniforms depends on the driver.
  EXPECT_NE(list.find("):\t                mat4 place               \n"), std::string::npos)
      << list;
  // OpenGL reports an array as one uniform that has the name of its first element, so there is one
  // line for all three weights.
  EXPECT_NE(list.find("):\t               float weights[0]           <Size: 3>\n"),
            std::string::npos)
      << list;
  EXPECT_EQ(list.substr(list.size() - 2), "\n\n");
}

TEST_F(ShaderTest, ShadersKeepWithinTheLimitsOfOpenGLES2) {
  // This loop is valid in general but not within the minimum, so it proves that limits.conf has an
  // effect. Otherwise the checks below could pass without testing the limits.
  EXPECT_FALSE(
      Accepts("precision mediump float; uniform int n;"
              "void main() { for (int i = 0; i < n; i++) gl_FragColor = vec4(0.0); }",
              "frag"))
      << "the compiler accepts a loop with a variable end";

  // All these objects must live until the loop over the programs has ended, because the loop finds
  // only programs that still exist.
  VertexObject fisheye(1, 1);
  worldmap_sphere worldMap(1, 1);
  sphere map(1, 1);
  SphereStitch2 lensCircles(1, 1);
  SphereStitch stitchPass;
  NormalPlay quad(1, 1);
  RotatePage page(1, 1);
  WaterDrop ripple(1, 1);
  CircleDetection edges(1, 1);
  ImageLoading logo(1);
  const CircleFrame circle(1);
  const ToursLoading ring(1, 1, 1);
  const PictureBorder border;
  const FrameDifference difference;
  // Draw each surface with a picture in two and in three planes. This builds all variants of its
  // shader program.
  window_.pictureWidth = window_.pictureHeight = 1;
  lensCircles.SetDistortion(
      std::make_shared<DistortionTable>(DistortionTable{{{0, 0}, {90, 90}}, 90}));
  fisheye.SwitchMode(VERTEX_TYPE_NORMAL);
  logo.StartAnimation();
  for (ParametricSurface* surface : std::initializer_list<ParametricSurface*>{
           &fisheye, &worldMap, &map, &lensCircles, &stitchPass, &quad, &page, &ripple, &edges,
           &logo}) {
    surface->SetWindow(&window_);
    // The texture names are 0 because the pixels don't matter. The draw calls only have to make
    // each surface build its programs.
    for (const gl::Picture& picture : {gl::Picture(0, 0), gl::Picture(0, 0, 0)}) {
      surface->SetNoVideoTexture(picture);
      surface->DrawSelf(0);
    }
  }
  int checked = 0;
  // OpenGL has no call that lists programs, so this tries the small numbers that drivers hand out
  // as names. Shaders have names from the same range, and glIsProgram skips them. If names went
  // beyond 199, the count at the end would be too low.
  for (unsigned program = 1; program < 200; program++) {
    if (!glIsProgram(program)) continue;
    unsigned shaders[2];
    // This relies on both shaders still being attached to the linked program.
    glGetAttachedShaders(program, 2, nullptr, shaders);
    for (const unsigned shader : shaders) {
      int type, length;
      glGetShaderiv(shader, GL_SHADER_TYPE, &type);
      glGetShaderiv(shader, GL_SHADER_SOURCE_LENGTH, &length);
      // The length that OpenGL reports includes the terminating zero, but glGetShaderSource
      // returns the length without it. The resize below removes the zero, which would otherwise
      // end up in the file.
      std::string source(length, '\0');
      glGetShaderSource(shader, length, &length, source.data());
      source.resize(length);
      EXPECT_TRUE(Accepts(source, type == GL_VERTEX_SHADER ? "vert" : "frag")) << source;
      checked++;
    }
  }
  // Ten surfaces are drawn and have three programs each, for pictures in one, two and three
  // planes. The other four objects have one each. That makes 34 programs with two shaders each, so
  // at least 68 shaders.
  EXPECT_GE(checked, 2 * (3 * 10 + 4));
}
