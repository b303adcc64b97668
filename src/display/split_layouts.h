// How the 64 windows share the view: 13 split layouts, each cut into pages.
#pragma once

#include <span>

constexpr int kLayoutCount = 13;
constexpr int kSingleLayout = 0;  // shows the selected window alone

struct PixelRect {
  int left;
  int top;  // from the view's upper edge
  int width;
  int height;

  bool Contains(int x, int y) const {  // the edges belong to it
    return x >= left && x <= left + width && y >= top && y <= top + height;
  }
};

// A split layout in a view of a certain size.
class Layout {
 public:
  Layout(int layout, int viewWidth, int viewHeight);

  int WindowCount() const;
  PixelRect Cell(int cell) const;

  // The first cell that contains the point, -1 for none.
  int CellAt(int x, int y) const;

 private:
  const int layout_;
  const int unitWidth_;
  const int unitHeight_;
};

int WindowsInLayout(int layout);
