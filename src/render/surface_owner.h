// What a surface asks of the window that it is being drawn for. Windows share their surfaces:
// whoever draws one makes its window the surface's owner first.
#pragma once

class SurfaceOwner {
 public:
  virtual void GetWindowWH(int* width, int* height) = 0;

  // The size of the camera picture that the window shows, also when its video has ended. 0 and 0
  // when it shows none; a logo is none.
  virtual void GetPictureWH(int* width, int* height) = 0;

  // The vertical field of view of perspective views, in degrees.
  virtual float GetViewAngle() = 0;

  // Whether the logo stands where the loading ring would, and that logo.
  virtual bool GetLogoLoading() = 0;
  virtual void GetLogo(unsigned* texture, int* width, int* height) = 0;

 protected:
  ~SurfaceOwner() = default;
};
