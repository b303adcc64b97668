// Writes the pictures of docs/projections/: what each view makes of one room.
#include <GLES2/gl2.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <functional>

#include "render/fisheye_view.h"
#include "render/panorama_view.h"
#include "surface_test.h"

namespace {

constexpr float kRoomHeight = 2.5f;  // metres

struct Light {
  float red = 0, green = 0, blue = 0;
};

// What the camera sees in a direction from the middle of a room 6 m long and 4 m wide: a tiled
// floor, a white ceiling with a lamp, and four coloured walls with a door and a picture each.
Light RoomAt(Vector3<float> direction, float cameraHeight) {
  const auto& [right, back, down] = direction;
  const float toSide = 3 / std::max(std::abs(right), 1e-6f);
  const float toEnd = 2 / std::max(std::abs(back), 1e-6f);
  const float toFloor =
      (down > 0 ? cameraHeight : kRoomHeight - cameraHeight) / std::max(std::abs(down), 1e-6f);
  const float distance = std::min({toSide, toEnd, toFloor});
  const float x = right * distance;
  const float y = back * distance;
  if (distance == toFloor && down < 0) {
    return std::hypot(x, y) < 0.5f ? Light{255, 240, 170} : Light{225, 225, 225};
  }
  if (distance == toFloor) {
    const int tile = int(std::floor(x * 2) + std::floor(y * 2));
    return tile % 2 == 0 ? Light{205, 205, 195} : Light{120, 120, 115};
  }
  const bool side = distance == toSide;
  const float along = side ? y : x;
  const float above = cameraHeight - down * distance;
  if (above < 2 && std::abs(along - 0.8f) < 0.45f) return {100, 65, 35};
  if (above > 1.2f && above < 1.8f && std::abs(along + 0.8f) < 0.4f) return {245, 245, 245};
  if (side) return right < 0 ? Light{200, 70, 60} : Light{230, 190, 70};
  return back < 0 ? Light{80, 165, 90} : Light{75, 110, 195};
}

// Each pixel is the mean of 4 x 4 points, whose places are 0 to 1 from the top left corner.
Picture Paint(int width, int height, const std::function<Light(float x, float y)>& lightAt) {
  constexpr int kPoints = 4;
  Picture picture(width, height);
  for (int y = 0; y < height; y++) {
    for (int x = 0; x < width; x++) {
      Light sum;
      for (int i = 0; i < kPoints * kPoints; i++) {
        const Light light = lightAt((x + (i % kPoints + 0.5f) / kPoints) / width,
                                    (y + (i / kPoints + 0.5f) / kPoints) / height);
        sum = {sum.red + light.red, sum.green + light.green, sum.blue + light.blue};
      }
      const auto mean = [](float value) { return uint8_t(value / (kPoints * kPoints)); };
      picture.Fill(x, y, 1, 1, {mean(sum.red), mean(sum.green), mean(sum.blue)});
    }
  }
  return picture;
}

constexpr int kFisheyeSize = 1024;

// From the ceiling, straight down; the lens's circle touches the picture's edges.
Picture FisheyePicture() {
  return Paint(kFisheyeSize, kFisheyeSize, [](float x, float y) -> Light {
    const float right = 2 * x - 1;
    const float back = 2 * y - 1;
    const float distance = std::hypot(right, back);
    if (distance > 1) return {};
    const float fromAxis = 2 * std::asin(distance * std::sqrt(0.5f));
    const float aside = std::sin(fromAxis) / distance;
    return RoomAt({right * aside, back * aside, std::cos(fromAxis)}, kRoomHeight);
  });
}

// From the middle of the room, all around.
Picture MapPicture() {
  return Paint(1024, 512, [](float x, float y) {
    const float longitude = (2 * x - 1) * 180 * kDegree;
    const float latitude = (0.5f - y) * 180 * kDegree;
    return RoomAt({std::sin(longitude) * std::cos(latitude),
                   -std::cos(longitude) * std::cos(latitude), -std::sin(latitude)},
                  kRoomHeight / 2);
  });
}

struct Shown {
  const char* name;
  VertexType type;
  Transform place;
};

const Shown kFisheyeViews[] = {
    {"hemisphere", VERTEX_TYPE_HEMISPHERE, {}},
    {"hemisphere-small-view", VERTEX_TYPE_HEMISPHERE, {{0, 0, 3}, {1, 1, 1}, {60, 0, 0}}},
    {"panorama", VERTEX_TYPE_PANORAMA, {}},
    {"cylinder", VERTEX_TYPE_CYLINDER, {{0, 0, -6}, {1, 1, 1}, {30, 180, 0}}},
    {"expanded", VERTEX_TYPE_EXPAND, {}},
    {"plain", VERTEX_TYPE_NORMAL, {}},
    {"sphere", VERTEX_TYPE_SPHERE, {}},
    {"cone", VERTEX_TYPE_CONE, {{0, 0, -6}, {1, 1, 1}, {30, 180, 0}}},
};

const Shown kMapViews[] = {
    {"map-panorama", VERTEX_TYPE_PANORAMA, {}},
    {"map-cylinder", VERTEX_TYPE_CYLINDER, {{0, 0, -6}, {1, 1, 1}, {-30, 0, 0}}},
    {"map-expanded", VERTEX_TYPE_EXPAND, {}},
};

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) {
    std::fprintf(stderr, "usage: %s FOLDER\n", argv[0]);
    return 2;
  }
  const std::filesystem::path folder = argv[1];
  const test_support::GlContext context(400, 300);
  SurfaceOwner window{256, 256, 60};
  // As the windows do it: views of one lens and of two take the sides of the mesh in turns.
  const auto save = [&](ProjectedView& surface, const Shown& shown, GLenum side, GLenum otherSide) {
    surface.SwitchMode(shown.type);
    surface.SetPosition(shown.place.position);
    surface.setRotate(shown.place.rotation);
    glClearColor(0, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glEnable(GL_CULL_FACE);
    for (const GLenum culled : {side, otherSide}) {
      glCullFace(culled);
      surface.DrawSelf(0);
    }
    SavePng(context.Read(), folder / (std::string(shown.name) + ".png"));
  };

  VertexObject fisheye(1.7f, 400 / 300.0f);
  fisheye.SetOwner(&window);
  window.pictureWidth = window.pictureHeight = kFisheyeSize;
  fisheye.SetTexture(MakeTexture(FisheyePicture()));
  fisheye.SetFishEyeParameter(kFisheyeSize / 2, kFisheyeSize / 2, kFisheyeSize / 2);
  for (const Shown& shown : kFisheyeViews) save(fisheye, shown, GL_BACK, GL_FRONT);

  sphere map(1.5f, 400 / 300.0f);
  map.SetOwner(&window);
  window.pictureWidth = 2 * window.pictureHeight;
  map.SetTexture(MakeTexture(MapPicture()));
  for (const Shown& shown : kMapViews) save(map, shown, GL_FRONT, GL_BACK);
}
