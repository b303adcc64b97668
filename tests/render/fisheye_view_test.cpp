#include "render/fisheye_view.h"

#include "surface_test.h"

namespace {

struct View {
  const char* name;
  VertexType type;
  Transform place;
  const char* pixels;  // at 24, 72, 108, 168 and 216 both ways, the top row first
};

const View kViews[] = {
    {"hemisphere", VERTEX_TYPE_HEMISPHERE, {}, "krrgk rr.gg b.B.y bb.yy kbbyk"},
    {"tilted hemisphere",
     VERTEX_TYPE_HEMISPHERE,
     {{}, {0.85f, 0.85f, 0.85f}, {60, 0, 0}},
     "kkkkk kkkkk .rrg. b.R.y kb.yk"},
    {"small view ahead",
     VERTEX_TYPE_HEMISPHERE,
     {{0, 0, 3}, {1, 1, 1}, {60, 0, 0}},
     "rrrgg rrrgg rrrgg rrrgg .RRG."},
    {"small view a quarter on",
     VERTEX_TYPE_HEMISPHERE,
     {{0, 0, 3}, {1, 1, 1}, {60, 0, -90}},
     "gggyy gggyy gggyy gggyy .GGY."},
    {"panorama", VERTEX_TYPE_PANORAMA, {}, "rggyb rggyb rggyb .ggy. RGGYB"},
    {"cylinder",
     VERTEX_TYPE_CYLINDER,
     {{0, 0, -6}, {1, 1, 1}, {30, 180, 0}},
     "kbbrk .bbr. .yyg. .yyg. kYYGk"},
    {"expanded", VERTEX_TYPE_EXPAND, {}, "rrrgg r.R.g bBBYy b.B.y bbbyy"},
    {"plain", VERTEX_TYPE_NORMAL, {}, "m.r.m .rRg. bBBYy .bBy. m.b.m"},
    {"sphere", VERTEX_TYPE_SPHERE, {}, "rrrgg r.R.g bBBYy b.B.y bbbyy"},
    {"cone",
     VERTEX_TYPE_CONE,
     {{0, 0, -6}, {1, 1, 1}, {30, 180, 0}},
     "kbbrk ..B.. .yyg. .YYG. kYYGk"},
};

void Place(VertexObject& surface, const View& view) {
  surface.SwitchMode(view.type);
  surface.SetPosition(view.place.position, false, 0);
  surface.SetScale(view.place.scale, false, 0);
  surface.setRotate(view.place.rotation, false, 0);
}

class FisheyeViewTest : public SurfaceTest {
 protected:
  FisheyeViewTest() {
    surface_.SetTexture(compass_, 0);
    surface_.SetFishEyeParameter(128, 128, 120);
  }
  ~FisheyeViewTest() override { glDeleteTextures(1, &compass_); }

  Picture Draw() {
    Clear();
    DrawBothSides(surface_);
    return context_.Read();
  }

  const unsigned compass_ = MakeTexture(test_support::CompassPicture(256, 256));
  VertexObject surface_{1.7f, 1, &window_};
};

}  // namespace

TEST_F(FisheyeViewTest, EveryProjectionPutsThePictureWhereItBelongs) {
  for (const View& view : kViews) {
    Place(surface_, view);
    EXPECT_EQ(Letters(Draw(), {24, 72, 108, 168, 216}, {216, 168, 108, 72, 24}, view.pixels),
              view.pixels)
        << view.name;
  }
}
