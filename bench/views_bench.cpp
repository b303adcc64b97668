// Measures how long it takes to draw 64 windows, compared with 64 plain pictures of the same size.
// Also measures how much processor time the windows use while nothing happens.
#include <GLES2/gl2.h>
#include <benchmark/benchmark.h>

#include <array>
#include <ctime>
#include <thread>

#include "render/effects/quad.h"
#include "test_gl/gl_context.h"
#include "views/window.h"

namespace {

constexpr int kColumns = 8;
constexpr int kWidth = 1280;
constexpr int kHeight = 720;

struct Scene {
  const test_support::GlContext context{kWidth, kHeight};
  const unsigned texture = CreateTexture(test_support::CompassPicture(640, 360));
  VertexObjectImplV2 multiView{kWidth / float(kHeight)};
  ToursLoading loadingRing{0.15f, 0.1f, 1};
  CircleFrame lensCircle{1};
  NormalPlay quad{2, kWidth / float(kHeight)};
  std::array<ParametricManagerV2, kColumns * kColumns> windows;
};

template <typename DrawWindow>
void DrawAll(const DrawWindow& drawWindow) {
  constexpr int kCellWidth = kWidth / kColumns;
  constexpr int kCellHeight = kHeight / kColumns;
  for (int i = 0; i < kColumns * kColumns; ++i) {
    drawWindow(i, Viewport{i % kColumns * kCellWidth, i / kColumns * kCellHeight, kCellWidth,
                           kCellHeight});
  }
  glFinish();
}

void Windows(benchmark::State& state) {
  Scene scene;
  for (ParametricManagerV2& window : scene.windows) window.SetTexture(scene.texture, 640, 360);
  for (auto _ : state) {
    DrawAll([&](int i, const Viewport& viewport) {
      scene.windows[i].Draw({scene.multiView, scene.loadingRing, scene.lensCircle}, viewport);
    });
  }
}
BENCHMARK(Windows)->Unit(benchmark::kMillisecond);

void BareQuads(benchmark::State& state) {
  Scene scene;
  scene.quad.SetTexture(scene.texture);
  for (auto _ : state) {
    DrawAll([&](int, const Viewport& viewport) {
      glViewport(viewport.x, viewport.y, viewport.width, viewport.height);
      scene.quad.DrawSelf(0);
    });
  }
}
BENCHMARK(BareQuads)->Unit(benchmark::kMillisecond);

void IdleWindows(benchmark::State& state) {
  Scene scene;
  for (ParametricManagerV2& window : scene.windows) {
    window.StartAnimation({VectorKind::kRotation, false, 0, {}, 1});
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  for (auto _ : state) {
    const clock_t before = clock();
    std::this_thread::sleep_for(std::chrono::seconds(1));
    state.counters["percent of a core"] = 100.0 * (clock() - before) / CLOCKS_PER_SEC;
  }
}
BENCHMARK(IdleWindows)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
