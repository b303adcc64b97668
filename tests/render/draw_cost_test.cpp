// Up to 64 windows draw the same surfaces many times a second, so drawing has to be cheap. While
// only the transforms change, it must not allocate memory, compile shaders or upload data. This
// program replaces the functions that do these things, and counts their calls.
#include <dlfcn.h>

#include <atomic>
#include <cstdlib>
#include <new>

#include "render/dual_lens/stitched_view.h"
#include "render/effects/quad.h"
#include "render/fisheye_view.h"
#include "render/overlays/outline_frames.h"
#include "surface_test.h"

namespace {

// Starts at 0 before any constructor of a global object runs, so allocations during start-up are
// counted too. It is atomic because other threads may allocate.
std::atomic<int> costlyCalls = 0;

// The first argument only supplies the function's type. RTLD_NEXT skips the definition in this
// program and finds the library's function; a plain lookup could find the replacement again, which
// would then call itself without end.
template <class Function>
Function CountCallAndFindOriginal(Function, const char* name) {
  costlyCalls++;
  return reinterpret_cast<Function>(dlsym(RTLD_NEXT, name));
}

}  // namespace

// The standard new[] calls this function too, so arrays are counted. The memory comes from malloc,
// which is why both forms of delete below must use free.
void* operator new(size_t size) {
  costlyCalls++;
  if (void* memory = std::malloc(size)) return memory;
  throw std::bad_alloc();
}
void operator delete(void* memory) noexcept {
  std::free(memory);
}
void operator delete(void* memory, size_t) noexcept {
  std::free(memory);
}

extern "C" {
void glBufferData(GLenum target, GLsizeiptr size, const void* data, GLenum usage) {
  CountCallAndFindOriginal(glBufferData, "glBufferData")(target, size, data, usage);
}
void glCompileShader(GLuint shader) {
  CountCallAndFindOriginal(glCompileShader, "glCompileShader")(shader);
}
void glTexImage2D(GLenum target, GLint level, GLint internalFormat, GLsizei width, GLsizei height,
                  GLint border, GLenum format, GLenum type, const void* pixels) {
  CountCallAndFindOriginal(glTexImage2D, "glTexImage2D")(target, level, internalFormat, width,
                                                         height, border, format, type, pixels);
}
}

using DrawCostTest = SurfaceTest;

TEST_F(DrawCostTest, DrawingWithNewTransformsAllocatesAndUploadsNothing) {
  // If the replacements weren't in use, the counter would stay 0 and the last check would pass
  // without testing anything. Setting up the fixture has already made such calls.
  EXPECT_GT(costlyCalls, 0) << "nothing is counted";
  const unsigned compass = CreateTexture(test_support::CompassPicture(256, 256));
  VertexObject fisheye(1.7f, 1);
  fisheye.SetWindow(&window_);
  fisheye.SetFishEyeParameter(128, 128, 120);
  SphereStitchImp dualLens(1);
  dualLens.SetWindow(&window_);
  dualLens.SetDistortion(std::make_shared<DistortionTable>(
      DistortionTable{.samples = {{0, 0}, {50, 50}, {95, 95}}, .rimRadius = 95}));
  NormalPlay quad(2, 1);
  SixFrameDraw frame(1.7f, 10, 50, 0, 60, 1);

  // Declared outside draw, so that later rounds can reuse what the first ones put into it.
  StitchedMap map;
  const auto draw = [&](float turn) {
    for (ISurface* surface : std::initializer_list<ISurface*>{&fisheye, &dualLens, &quad, &frame}) {
      surface->SetTexture(compass);
      surface->SetPosition({turn / 100, 0, 0});
      surface->setRotate({0, turn, 0});
    }
    dualLens.RenderFBO(map, turn, 240, 240);
    for (int type = 0; type < kVertexTypeCount; type++) {
      fisheye.SwitchMode(type);
      fisheye.DrawSelf(0);
      dualLens.SetMode(type % 4, type);
      dualLens.DrawSelf(0);
    }
    frame.UpdatePosition(10, 50, 0, 60);
    frame.DrawSelf(0);
    quad.DrawSelf(0);
    // Waits until OpenGL has carried out the commands, so that their costs fall into the round
    // that caused them.
    glFinish();
  };
  for (int turn = 0; turn < 3; turn++) draw(turn);  // the first draws may compile and allocate
  costlyCalls = 0;
  for (int turn = 3; turn < 6; turn++) draw(turn);
  EXPECT_EQ(costlyCalls, 0);
  glDeleteTextures(1, &compass);
}
