/*
 * Draws a map on the surfaces sphere and worldmap_sphere and checks which part of it appears
 * where. The map's four colours tell the longitude and its two brightness levels the latitude, so
 * a few sampled pixels are enough to show a wrong turn or a flipped picture. The surfaces hold a
 * pointer to window_, whose values the tests also change between draws.
 */
#include "render/panorama_view.h"
#include "surface_test.h"

namespace {

const std::vector<int> kColumns = {24, 72, 108, 168, 216};
const std::vector<int> kRows = {216, 168, 108, 72, 24};

class MapViewTest : public SurfaceTest {
 protected:
  MapViewTest() { window_.pictureWidth = 512; }
  ~MapViewTest() override { glDeleteTextures(1, &map_); }

  // Returns a map with four columns in different colours, each 90 degrees wide. The lower half is
  // darker.
  static Picture Map() {
    Picture map(512, 256);
    for (int row = 0; row < 2; row++) {
      // Level 255 gives capital letters in the expected strings and 127 small ones, so "RGGBY" is
      // in the upper half of the map and "rggby" in the lower.
      const uint8_t level = row == 0 ? 255 : 127;
      const Colour columns[] = {{level, 0, 0}, {0, level, 0}, {0, 0, level}, {level, level, 0}};
      for (int i = 0; i < 4; i++) map.Fill(128 * i, 128 * row, 128, 128, columns[i]);
    }
    return map;
  }

  const unsigned map_ = CreateTexture(Map());
};

}  // namespace

TEST_F(MapViewTest, EachProjectionShowsTheMapInTheRightPlace) {
  sphere surface(1.5f, 1);
  surface.SetWindow(&window_);
  surface.SetTexture(map_);
  const struct {
    int type;
    Transform transform;
    std::string expected;
  } kViews[] = {
      {VERTEX_TYPE_PANORAMA, {}, "RGGBY RGGBY rggby rggby rggby"},
      {VERTEX_TYPE_EXPAND, {}, "RGGBY RGGBY rggby rggby rggby"},
      {VERTEX_TYPE_NORMAL, {}, "kkkkk kkkkk kkkkk kkkkk kkkkk"},
      {VERTEX_TYPE_CYLINDER, {{0, 0, -6}, {1, 1, 1}, {-30, 0, 0}}, "kRRYk .R.Y. .GGB. .g.b. kggbk"},
  };
  for (const auto& [type, transform, expected] : kViews) {
    surface.SwitchMode(type);
    surface.SetPosition(transform.position);
    surface.setRotate(transform.rotation);
    Clear();
    // Culling the front faces first draws the back faces, and the second pass puts the front faces
    // over them. glCullFace has no effect unless GL_CULL_FACE is enabled.
    glEnable(GL_CULL_FACE);
    for (const GLenum side : {GL_FRONT, GL_BACK}) {
      glCullFace(side);
      surface.DrawSelf(0);
    }
    glDisable(GL_CULL_FACE);
    EXPECT_EQ(ColourLetters(context_.ReadPixels(), kColumns, kRows, expected), expected) << type;
  }
}

TEST_F(MapViewTest, CylinderDoesntStretchTheMap) {
  Picture stripes(512, 256);
  for (int i = 0; i < 8; i++) {
    stripes.Fill(0, 32 * i, 512, 32, i % 2 == 0 ? Colour{0, 0, 255} : Colour{255, 0, 0});
  }
  const unsigned texture = CreateTexture(stripes);
  sphere surface(1.5f, 1);
  surface.SetWindow(&window_);
  surface.SetTexture(texture);
  surface.SwitchMode(VERTEX_TYPE_CYLINDER);
  surface.SetPosition({0, 0, -6});
  DrawBothSides(surface);
  // The boundary at row 121 is the middle of the map, with stripe 3 (red) above and stripe 4
  // (blue) below. The four complete stripes are 37 or 38 rows high, which shows the even scale.
  // Those at the ends are cut off.
  EXPECT_EQ(ColourRunsInColumn(context_.ReadPixels(), 120), "k0 B36 R45 B83 R121 B158 R196 k204");
  glDeleteTextures(1, &texture);
}

TEST_F(MapViewTest, WorldMapSurroundsTheEye) {
  worldmap_sphere surface(1.5f, 1);
  surface.SetWindow(&window_);
  surface.SetTexture(map_);
  // At 0 degrees, the boundary between red and green is straight ahead. A turn of 45 degrees is
  // half a column, so red fills the view, and 90 degrees brings up the boundary between yellow and
  // red.
  const struct {
    float rotation;
    std::string expected;
  } kRotations[] = {{0, "RG rg"}, {45, "RR rr"}, {90, "YR yr"}};
  for (const auto& [rotation, expected] : kRotations) {
    surface.setRotate({0, rotation, 0});
    Clear();
    surface.DrawSelf(0);
    EXPECT_EQ(ColourLetters(context_.ReadPixels(), {60, 180}, {180, 60}, expected), expected)
        << rotation;
  }
}

TEST_F(MapViewTest, MapCanBeRotatedAroundTheHorizon) {
  sphere surface(1.5f, 1);
  surface.SetWindow(&window_);
  surface.SetTexture(map_);
  surface.SwitchMode(VERTEX_TYPE_PANORAMA);
  // A rotation of 0.25 is a quarter of the horizon, one column of the map: "RGGBY" becomes
  // "GBBYR".
  surface.SetPictureRotation(0.25f);
  DrawBothSides(surface);
  const std::string expected = "GBBYR GBBYR gbbyr gbbyr gbbyr";
  EXPECT_EQ(ColourLetters(context_.ReadPixels(), kColumns, kRows, expected), expected);

  // A picture is treated as square if its width is less than 1.29 times its height.
  surface.SetPictureRotation(0.25f);
  surface.SwitchMode(VERTEX_TYPE_HEMISPHERE);
  // For 256 rows, the limit is 1.29 * 256 = 330.24, so 341 is above it and 320 below. Only the
  // width stated in the window changes, not the texture.
  for (const auto& [width, profile] :
       {std::pair{341, "k0 b43 B120 k197"}, std::pair{320, "k0 b18 B120 k222"}}) {
    window_.pictureWidth = width;
    Clear();
    DrawBothSides(surface);
    EXPECT_EQ(ColourRunsInColumn(context_.ReadPixels(), 100), profile) << width;
  }
}

TEST_F(MapViewTest, WorldMapShows90DegreesWithoutAWindow) {
  worldmap_sphere surface(1.5f, 1);
  surface.SetTexture(map_);
  surface.DrawSelf(0);
  const Picture withoutWindow = context_.ReadPixels();
  window_.viewAngle = 90;
  surface.SetWindow(&window_);
  Clear();
  surface.DrawSelf(0);
  EXPECT_EQ(context_.ReadPixels().rgba, withoutWindow.rgba);

  surface.setZoom(3);  // moves the eye back from the sphere's centre
  surface.DrawSelf(0);
  EXPECT_NE(context_.ReadPixels().rgba, withoutWindow.rgba);
  // Zoom 4 must give exactly the picture of a surface whose zoom was never set.
  surface.setZoom(4);
  surface.DrawSelf(0);
  EXPECT_EQ(context_.ReadPixels().rgba, withoutWindow.rgba);
}
