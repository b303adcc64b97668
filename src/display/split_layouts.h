// The 13 split layouts. A layout divides the embed into cells. Each cell shows one window. The
// windows that don't fit into the cells are on further pages. The last page can have empty cells.
#pragma once

#include <span>

constexpr int kLayoutCount = 13;
constexpr int kSingleLayout = 0;  // shows only the selected window

struct PixelRect {
  int left;
  int top;  // distance from the embed's upper edge
  int width;
  int height;

  // Returns true if the point is inside the rectangle or on one of its edges.
  bool Contains(int x, int y) const {
    return x >= left && x <= left + width && y >= top && y <= top + height;
  }
};

// Calculates the positions of a layout's cells in an embed of a certain size.
class Layout {
 public:
  Layout(int layout, int viewWidth, int viewHeight);

  int WindowCount() const;
  PixelRect CellRect(int cell) const;

  // Returns the first cell that contains the point, or -1 if there is none.
  int CellAt(int x, int y) const;

 private:
  const int layout_;
  const int unitWidth_;
  const int unitHeight_;
};

int WindowCountInLayout(int layout);
