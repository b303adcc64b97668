// Measures how long it takes to draw the different views, compared with a plain picture of the same
// size. Also compares two ways to upload a decoded picture.
#include <GLES2/gl2.h>
#include <benchmark/benchmark.h>

#include "media/picture_convert.h"
#include "render/dual_lens/stitched_view.h"
#include "render/effects/quad.h"
#include "render/fisheye_view.h"
#include "test_gl/gl_context.h"

namespace {

// The OpenGL context, the window and the picture that the benchmarks use.
struct Scene {
  test_support::GlContext context{1920, 1080};
  const WindowInfo window{1920, 1080, 60};
  unsigned texture = CreateTexture(test_support::CompassPicture(1920, 1080));
};

void Draw(benchmark::State& state, ISurface& surface, unsigned texture) {
  surface.SetTexture(texture);
  for (auto _ : state) {
    surface.DrawSelf(0);
    glFinish();
  }
}

void TexturedQuad(benchmark::State& state) {
  Scene scene;
  NormalPlay quad(2.1f, 1920 / 1080.0f);
  Draw(state, quad, scene.texture);
}
BENCHMARK(TexturedQuad)->Unit(benchmark::kMicrosecond);

void Dewarped(benchmark::State& state, VertexType type, float z) {
  Scene scene;
  VertexObject surface(1.7f, 1920 / 1080.0f);
  surface.SetWindow(&scene.window);
  surface.SetFishEyeParameter(960, 540, 500);
  surface.SwitchMode(type);
  surface.SetPosition({0, 0, z});
  Draw(state, surface, scene.texture);
}
BENCHMARK_CAPTURE(Dewarped, hemisphere, VERTEX_TYPE_HEMISPHERE, 0)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Dewarped, small_view, VERTEX_TYPE_HEMISPHERE, 3)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Dewarped, panorama, VERTEX_TYPE_PANORAMA, 0)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Dewarped, cylinder, VERTEX_TYPE_CYLINDER, -6)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Dewarped, expanded, VERTEX_TYPE_EXPAND, 0)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Dewarped, plain, VERTEX_TYPE_NORMAL, 0)->Unit(benchmark::kMicrosecond);

// Measures the view of a camera with two lenses. Draws the same stitched picture again, or stitches
// a new picture each time.
void TwoLenses(benchmark::State& state, bool newPictures) {
  Scene scene;
  const WindowInfo window{3840, 1920, 60};
  const unsigned picture = CreateTexture(test_support::CompassPicture(3840, 1920));
  SphereStitchImp surface(1920 / 1080.0f);
  surface.SetWindow(&window);
  surface.SetTexture(picture);
  surface.SetLens(0, {{-1, 0}, 0.95f, {0, 0, -90}});
  surface.SetLens(1, {{1, 0}, 0.95f, {0, 0, -90}});
  surface.SetMode(1, VERTEX_TYPE_EXPAND);
  StitchedMap map;
  uint64_t number = 0;
  surface.RenderFBO(map, number, 1920, 1080);
  glFinish();
  for (auto _ : state) {
    if (newPictures) number++;
    surface.RenderFBO(map, number, 1920, 1080);
    surface.DrawSelf(0);
    glFinish();
  }
}
BENCHMARK_CAPTURE(TwoLenses, unchanged, false)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(TwoLenses, new_picture, true)->Unit(benchmark::kMicrosecond);

// Measures two ways to draw a decoded picture in a small window: the picture is converted to RGBA
// before it is uploaded, or its YUV planes are uploaded and the shader converts them.
void VideoPicture(benchmark::State& state, bool uploadsPlanes, bool newPictures) {
  constexpr int kWidth = 1920, kHeight = 1080;
  const test_support::GlContext context(320, 180);
  const std::vector<uint8_t> y(kWidth * kHeight, 100), chroma(y.size() / 4, 90);
  std::vector<uint8_t> rgba(4 * y.size());
  NormalPlay quad(2.1f, 1920 / 1080.0f);
  const auto load = [&] {
    if (uploadsPlanes) {
      quad.LoadTexture({kWidth, kHeight, {y.data(), chroma.data(), chroma.data()}});
    } else {
      media::ConvertYv12ToRgba(y.data(), chroma.data(), chroma.data(), kWidth, kWidth / 2, kWidth,
                               kHeight, rgba.data());
      quad.LoadTexture(kWidth, kHeight, GL_RGBA, rgba.data());
    }
  };
  load();
  for (auto _ : state) {
    if (newPictures) load();
    quad.DrawSelf(0);
    glFinish();
  }
}
BENCHMARK_CAPTURE(VideoPicture, rgba, false, true)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(VideoPicture, planes, true, true)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(VideoPicture, rgba_again, false, false)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(VideoPicture, planes_again, true, false)->Unit(benchmark::kMicrosecond);

// Measures a page with 64 windows. Each window is drawn in two passes, as in the plug-in.
template <class Surface>
void DrawWindows(benchmark::State& state, Surface& surface, unsigned texture) {
  surface.SetTexture(texture);
  glEnable(GL_CULL_FACE);
  for (auto _ : state) {
    for (int window = 0; window < 64; window++) {
      glViewport(window % 8 * 240, window / 8 * 135, 240, 135);
      for (const GLenum culled : {GL_BACK, GL_FRONT}) {
        glCullFace(culled);
        surface.DrawSelf(0);
      }
    }
    glFinish();
  }
}

void QuadWindows(benchmark::State& state) {
  Scene scene;
  NormalPlay quad(2.1f, 1920 / 1080.0f);
  DrawWindows(state, quad, scene.texture);
}
BENCHMARK(QuadWindows)->Unit(benchmark::kMicrosecond);

void PlainWindows(benchmark::State& state) {
  Scene scene;
  VertexObject surface(1.7f, 1920 / 1080.0f);
  surface.SetWindow(&scene.window);
  surface.SwitchMode(VERTEX_TYPE_NORMAL);
  DrawWindows(state, surface, scene.texture);
}
BENCHMARK(PlainWindows)->Unit(benchmark::kMicrosecond);

}  // namespace
