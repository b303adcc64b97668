/*
 * Turns the pixels of a drawn view into letters, runs and rectangles that tests can compare, and
 * implements the fixture that owns the OpenGL context. A Picture has its top row first while tests
 * count rows from the bottom, so the functions read row height - 1 - row. The fixture starts with
 * a black view, and its destructor fails the test if an OpenGL error is pending.
 */
#include "surface_test.h"

#include <algorithm>

std::string ColourLetters(const Picture& view, const std::vector<int>& columns,
                          const std::vector<int>& rows, const std::string& expected) {
  std::string letters;
  for (const int row : rows) {
    if (!letters.empty()) letters += ' ';
    for (const int column : columns) {
      // The letters so far, blanks included, give the position in `expected`, so both strings must
      // have the same layout.
      const bool skipped = letters.size() < expected.size() && expected[letters.size()] == '.';
      letters += skipped ? '.' : ColourLetter(view.At(column, view.height - 1 - row));
    }
  }
  return letters;
}

std::string ColourRunsInColumn(const Picture& view, int x) {
  std::string runs;
  char last = 0;
  for (int row = 0; row < view.height; row++) {
    const char letter = ColourLetter(view.At(x, view.height - 1 - row));
    // A mixed pixel leaves `last` as it is, so it doesn't split a run of one colour in two.
    if (letter == '?' || letter == last) continue;
    runs += (runs.empty() ? "" : " ") + std::string(1, letter) + std::to_string(row);
    last = letter;
  }
  return runs;
}

Bounds BoundsOf(char letter, const Picture& view) {
  // These bounds are inside out, so the first match replaces all four. Without a match, right and
  // top stay -1.
  Bounds bounds = {view.width, view.height, -1, -1};
  for (int y = 0; y < view.height; y++) {
    for (int x = 0; x < view.width; x++) {
      if (ColourLetter(view.At(x, view.height - 1 - y)) != letter) continue;
      bounds = {std::min(bounds.left, x), std::min(bounds.bottom, y), std::max(bounds.right, x),
                std::max(bounds.top, y)};
    }
  }
  return bounds;
}

void PrintTo(const Bounds& bounds, std::ostream* out) {
  *out << "x " << bounds.left << " to " << bounds.right << ", y " << bounds.bottom << " to "
       << bounds.top;
}

SurfaceTest::SurfaceTest(int width, int height) : context_(width, height) {
  Clear();
}

SurfaceTest::~SurfaceTest() {
  EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
}

void SurfaceTest::Clear() const {
  glClearColor(0, 0, 0, 1);
  glClear(GL_COLOR_BUFFER_BIT);
}

void SurfaceTest::DrawBothSides(ISurface& surface) const {
  glEnable(GL_CULL_FACE);
  for (const GLenum side : {GL_BACK, GL_FRONT}) {
    glCullFace(side);
    surface.DrawSelf(0);
  }
  glDisable(GL_CULL_FACE);
}
