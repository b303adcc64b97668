#pragma once

#include "render/overlays/line_figure.h"

// Outlines the whole viewport in a light red.
class SelectedBox : public LineFigure {
 public:
  SelectedBox();
};
