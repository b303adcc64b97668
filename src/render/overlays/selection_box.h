// Draws a light red outline around the complete viewport.
#pragma once

#include "render/overlays/line_figure.h"

class SelectedBox : public LineFigure {
 public:
  SelectedBox();
};
