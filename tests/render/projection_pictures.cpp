// Writes the pictures for docs/projections/. They show the same room in each projection.
#include <GLES2/gl2.h>

#include <cstdio>
#include <filesystem>

#include "render/fisheye_view.h"
#include "render/panorama_view.h"
#include "surface_test.h"
#include "test_support/room.h"

namespace {

constexpr int kFisheyeSize = 1024;

// The name becomes the name of the PNG file. It must be unique in both tables, because they are
// written to the same folder.
struct View {
  const char* name;
  VertexType type;
  Transform transform;
};

const View kFisheyeViews[] = {
    {"hemisphere", VERTEX_TYPE_HEMISPHERE, {}},
    {"hemisphere-small-view", VERTEX_TYPE_HEMISPHERE, {{0, 0, 3}, {1, 1, 1}, {60, 0, 0}}},
    {"panorama", VERTEX_TYPE_PANORAMA, {}},
    {"cylinder", VERTEX_TYPE_CYLINDER, {{0, 0, -6}, {1, 1, 1}, {30, 180, 0}}},
    {"expanded", VERTEX_TYPE_EXPAND, {}},
    {"plain", VERTEX_TYPE_NORMAL, {}},
    {"sphere", VERTEX_TYPE_SPHERE, {}},
    {"cone", VERTEX_TYPE_CONE, {{0, 0, -6}, {1, 1, 1}, {30, 180, 0}}},
};

const View kMapViews[] = {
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
  // The context is created before all surfaces and textures, and is destroyed after the surfaces,
  // because OpenGL objects can be created and deleted only while there is a context.
  const test_support::GlContext context(400, 300);
  WindowInfo window{256, 256, 60};
  // Draws both sides of the mesh, one after the other, as the windows do. Cameras with one lens and
  // cameras with two lenses need the sides in opposite order.
  const auto save = [&](ProjectedView& surface, const View& view, GLenum firstCulled,
                        GLenum secondCulled) {
    surface.SwitchMode(view.type);
    // Position and rotation are set even when they are empty. The same surface draws all views of
    // a table, so it would otherwise keep the placement of the previous view.
    surface.SetPosition(view.transform.position);
    surface.setRotate(view.transform.rotation);
    glClearColor(0, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glEnable(GL_CULL_FACE);
    // Culling GL_BACK first draws the front faces before the back faces, and the other order does
    // the opposite. The view is cleared once before both passes, so the picture contains both
    // sides.
    for (const GLenum culled : {firstCulled, secondCulled}) {
      glCullFace(culled);
      surface.DrawSelf(0);
    }
    SavePng(context.ReadPixels(), folder / (std::string(view.name) + ".png"));
  };

  VertexObject fisheye(1.7f, 400 / 300.0f);
  fisheye.SetWindow(&window);
  window.pictureWidth = window.pictureHeight = kFisheyeSize;
  fisheye.SetTexture(CreateTexture(test_support::RoomFromCeiling(kFisheyeSize, kFisheyeSize)));
  fisheye.SetFishEyeParameter(kFisheyeSize / 2, kFisheyeSize / 2, kFisheyeSize / 2);
  for (const View& view : kFisheyeViews) save(fisheye, view, GL_BACK, GL_FRONT);

  sphere map(1.5f, 400 / 300.0f);
  map.SetWindow(&window);
  // The height is still 1024 from the fisheye picture, so the width becomes 2048. Only the ratio
  // of 2 to 1 matches the texture, which has 1024 x 512 pixels.
  window.pictureWidth = 2 * window.pictureHeight;
  map.SetTexture(CreateTexture(test_support::RoomAllAround(1024, 512)));
  for (const View& view : kMapViews) save(map, view, GL_FRONT, GL_BACK);
}
