// Outlines the whole viewport in a light red.
#pragma once

#include "render/overlays/line_figure.h"

class SelectedBox : public LineFigure {
 public:
  SelectedBox();
};
