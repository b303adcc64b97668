// What a surface has to know of the window that it is being drawn for. Windows share their surfaces:
// whoever draws one makes its window the surface's owner first.
#pragma once

struct SurfaceOwner {
  // Of the camera picture that the window shows, 0 when it shows none; a logo is none.
  int pictureWidth = 0;
  int pictureHeight = 0;
  float viewAngle = 60;  // the vertical field of view of perspective views, in degrees
};
