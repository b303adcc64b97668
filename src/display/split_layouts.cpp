#include "display/split_layouts.h"

#include <vector>

namespace {

struct GridRect {
  int x;
  int y;
  int width;
  int height;
};

struct SplitLayout {
  int grid;  // the embed is divided into this many rows and columns of equal units
  std::vector<GridRect> cells;
};

// Returns a layout with equal cells, each "cellSize" units wide and high, in order from the upper
// left to the lower right.
SplitLayout Even(int grid, int size) {
  SplitLayout layout{grid, {}};
  for (int y = 0; y < grid; y += size) {
    for (int x = 0; x < grid; x += size) layout.cells.push_back({x, y, size, size});
  }
  return layout;
}

const SplitLayout& Split(int layout) {
  static const SplitLayout layouts[kLayoutCount] = {
      Even(12, 12),
      Even(12, 6),
      {12, {{0, 0, 8, 8}, {8, 0, 4, 4}, {8, 4, 4, 4}, {0, 8, 4, 4}, {4, 8, 4, 4}, {8, 8, 4, 4}}},
      {12,
       {{0, 0, 9, 9},
        {9, 0, 3, 3},
        {9, 3, 3, 3},
        {9, 6, 3, 3},
        {0, 9, 3, 3},
        {3, 9, 3, 3},
        {6, 9, 3, 3},
        {9, 9, 3, 3}}},
      Even(12, 4),
      {12,
       {{0, 0, 3, 3},
        {3, 0, 3, 3},
        {6, 0, 3, 3},
        {9, 0, 3, 3},
        {0, 3, 3, 3},
        {3, 3, 6, 6},
        {9, 3, 3, 3},
        {0, 6, 3, 3},
        {9, 6, 3, 3},
        {0, 9, 3, 3},
        {3, 9, 3, 3},
        {6, 9, 3, 3},
        {9, 9, 3, 3}}},
      Even(12, 3),
      {12, {{0, 0, 12, 6}, {0, 6, 4, 6}, {4, 6, 4, 6}, {8, 6, 4, 6}}},
      {12, {{0, 0, 12, 6}, {0, 6, 12, 6}}},
      Even(5, 1),
      Even(6, 1),
      Even(7, 1),
      Even(8, 1),
  };
  return layouts[layout];
}

}  // namespace

Layout::Layout(int layout, int viewWidth, int viewHeight)
    : layout_(layout),
      unitWidth_(viewWidth / Split(layout).grid),
      unitHeight_(viewHeight / Split(layout).grid) {}

int Layout::WindowCount() const {
  return WindowsInLayout(layout_);
}

PixelRect Layout::Cell(int cell) const {
  const GridRect& rect = Split(layout_).cells[cell];
  return {rect.x * unitWidth_, rect.y * unitHeight_, rect.width * unitWidth_,
          rect.height * unitHeight_};
}

int Layout::CellAt(int x, int y) const {
  for (int cell = 0; cell < WindowCount(); ++cell) {
    if (Cell(cell).Contains(x, y)) return cell;
  }
  return -1;
}

int WindowsInLayout(int layout) {
  return static_cast<int>(Split(layout).cells.size());
}
