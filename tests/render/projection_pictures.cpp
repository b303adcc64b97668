// Writes the pictures of docs/projections/: what each view makes of one fisheye picture.
//   build/release/projection_pictures docs/projections
#include <GLES2/gl2.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <filesystem>

#include "render/fisheye_view.h"
#include "surface_test.h"

namespace {

constexpr int kPictureSize = 1024;
constexpr float kRadius = 500;

// A room 6 m long and 4 m wide under a camera that hangs 2.5 m above the middle of the floor: tiles,
// a red, a green, a blue and a yellow wall, in each of them a door and a picture.
Colour RoomAt(Vector3<float> direction) {
  constexpr float kHalfLength = 3, kHalfWidth = 2, kHeight = 2.5f;
  const auto& [right, back, down] = direction;
  const float toSide = kHalfLength / std::max(std::abs(right), 1e-6f);
  const float toEnd = kHalfWidth / std::max(std::abs(back), 1e-6f);
  const float toFloor = kHeight / std::max(down, 1e-6f);
  const float distance = std::min({toSide, toEnd, toFloor});
  if (distance == toFloor) {
    const int tile = int(std::floor(right * distance * 2) + std::floor(back * distance * 2));
    return tile % 2 == 0 ? Colour{205, 205, 195} : Colour{120, 120, 115};
  }
  const bool side = distance == toSide;
  const float along = (side ? back : right) * distance;
  const float above = kHeight - down * distance;
  if (above < 2 && std::abs(along - 0.8f) < 0.45f) return {100, 65, 35};
  if (above > 1.2f && above < 1.8f && std::abs(along + 0.8f) < 0.4f) return {245, 245, 245};
  if (side) return right < 0 ? Colour{200, 70, 60} : Colour{230, 190, 70};
  return back < 0 ? Colour{80, 165, 90} : Colour{75, 110, 195};
}

Picture FisheyePicture() {
  Picture picture(kPictureSize, kPictureSize);
  for (int y = 0; y < kPictureSize; y++) {
    for (int x = 0; x < kPictureSize; x++) {
      const float right = x + 0.5f - kPictureSize / 2;
      const float back = y + 0.5f - kPictureSize / 2;
      const float distance = std::hypot(right, back);
      if (distance > kRadius) continue;
      const float fromAxis = 2 * std::asin(distance / kRadius * std::sqrt(0.5f));
      const float aside = std::sin(fromAxis) / distance;
      picture.Fill(x, y, 1, 1, RoomAt({right * aside, back * aside, std::cos(fromAxis)}));
    }
  }
  return picture;
}

struct Shown {
  const char* name;
  VertexType type;
  Transform place;
};

const Shown kShown[] = {
    {"hemisphere", VERTEX_TYPE_HEMISPHERE, {}},
    {"hemisphere-small-view", VERTEX_TYPE_HEMISPHERE, {{0, 0, 3}, {1, 1, 1}, {60, 0, 0}}},
    {"panorama", VERTEX_TYPE_PANORAMA, {}},
    {"cylinder", VERTEX_TYPE_CYLINDER, {{0, 0, -6}, {1, 1, 1}, {30, 180, 0}}},
    {"expanded", VERTEX_TYPE_EXPAND, {}},
    {"plain", VERTEX_TYPE_NORMAL, {}},
    {"sphere", VERTEX_TYPE_SPHERE, {}},
    {"cone", VERTEX_TYPE_CONE, {{0, 0, -6}, {1, 1, 1}, {30, 180, 0}}},
};

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) {
    std::fprintf(stderr, "usage: projection_pictures FOLDER\n");
    return 2;
  }
  const std::filesystem::path folder = argv[1];
  const test_support::GlContext context(480, 360);
  TestWindow window;
  window.pictureWidth = window.pictureHeight = kPictureSize;
  const unsigned texture = MakeTexture(FisheyePicture());
  VertexObject surface(1.7f, 480 / 360.0f, &window);
  surface.SetTexture(texture, 0);
  surface.SetFishEyeParameter(kPictureSize / 2, kPictureSize / 2, kRadius);
  glClearColor(0, 0, 0, 1);
  for (const auto& [name, type, place] : kShown) {
    surface.SwitchMode(type);
    surface.SetPosition(place.position, false, 0);
    surface.setRotate(place.rotation, false, 0);
    glClear(GL_COLOR_BUFFER_BIT);
    surface.DrawSelf(0);
    SavePng(context.Read(), folder / (std::string(name) + ".png"));
  }
}
