// Describes the window that a surface is being drawn for. All windows share the same surfaces, so
// SetWindow has to be called with the right window before each draw.
#pragma once

struct WindowInfo {
  // The size of the window's camera picture in pixels. It is 0 while the window has no camera
  // picture, even if it shows a logo.
  int pictureWidth = 0;
  int pictureHeight = 0;
  float viewAngle = 60;  // the vertical field of view of perspective views, in degrees
};
