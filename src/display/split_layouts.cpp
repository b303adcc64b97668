/*
 * Converts split layouts from grid units into pixels and finds the cell under a point. The cells
 * are stored once per layout, and a Layout object multiplies them by the pixel size of one grid
 * unit, which its constructor derives from the view size. CellAt tests the rectangles that
 * CellRect returns, so hit testing and drawing positions agree. Layout and cell numbers index
 * arrays directly, so they must be in range.
 */
#include "display/split_layouts.h"

#include <iterator>
#include <vector>

namespace {

struct GridRect {
  int x;
  int y;
  int width;
  int height;
};

struct SplitLayout {
  int gridSize;  // number of rows and of columns into which the embed is divided
  std::vector<GridRect> cells;
};

// Returns a layout with equal cells, each "cellSize" units wide and high, in order from the upper
// left to the lower right.
SplitLayout EvenLayout(int gridSize, int cellSize) {
  SplitLayout layout{gridSize, {}};
  // The grid size must be a multiple of the cell size, or cells would stick out of the grid. Sizes
  // 12 and 4 give the offsets 0, 4 and 8, so 9 cells.
  for (int y = 0; y < gridSize; y += cellSize) {
    for (int x = 0; x < gridSize; x += cellSize) layout.cells.push_back({x, y, cellSize, cellSize});
  }
  return layout;
}

const SplitLayout& GetSplitLayout(int layout) {
  static const SplitLayout layouts[] = {
      EvenLayout(12, 12),
      EvenLayout(12, 6),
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
      EvenLayout(12, 4),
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
      EvenLayout(12, 3),
      {12, {{0, 0, 12, 6}, {0, 6, 4, 6}, {4, 6, 4, 6}, {8, 6, 4, 6}}},
      {12, {{0, 0, 12, 6}, {0, 6, 12, 6}}},
      EvenLayout(5, 1),
      EvenLayout(6, 1),
      EvenLayout(7, 1),
      EvenLayout(8, 1),
  };
  static_assert(std::size(layouts) == kLayoutCount);
  return layouts[layout];
}

}  // namespace

// The division drops the remainder. A view 1000 pixels wide on a grid of 12 gets units of 83
// pixels, so the cells cover 996 pixels.
Layout::Layout(int layout, int viewWidth, int viewHeight)
    : layout_(layout),
      unitWidth_(viewWidth / GetSplitLayout(layout).gridSize),
      unitHeight_(viewHeight / GetSplitLayout(layout).gridSize) {}

int Layout::WindowCount() const {
  return WindowCountInLayout(layout_);
}

PixelRect Layout::CellRect(int cell) const {
  const GridRect& rect = GetSplitLayout(layout_).cells[cell];
  return {rect.x * unitWidth_, rect.y * unitHeight_, rect.width * unitWidth_,
          rect.height * unitHeight_};
}

int Layout::CellAt(int x, int y) const {
  // Neighbouring cells share their border, and the lower cell number wins. If cell 0 ends at x =
  // 600 and cell 1 begins there, 600 belongs to cell 0.
  for (int cell = 0; cell < WindowCount(); ++cell) {
    if (CellRect(cell).Contains(x, y)) return cell;
  }
  return -1;
}

int WindowCountInLayout(int layout) {
  return static_cast<int>(GetSplitLayout(layout).cells.size());
}
