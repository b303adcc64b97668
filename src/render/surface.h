// The renderer's drawable: everything that the windows and the front end draw, move or feed with
// pictures, from a text strip to a whole window. An operation that a surface has no use for does
// nothing.
//
// "set" chooses one of a surface's two transform sets: false places the view, true means what the
// surface says. "sub" is the sub-view of a surface that shows several, "index" the window.
#pragma once

#include <limits>

#include "render/gl/vector.h"

class IFrameDraw;

// Given to DrawSelf as its pass, it asks for the selection mark too.
constexpr int kDrawSelectionMark = std::numeric_limits<int>::max();

class ISurface {
 public:
  virtual ~ISurface() = default;

  // --- Draw
  virtual void DrawSelf(int /*pass*/) {}
  virtual int GetScreenMode() { return 0; }

  // --- Place; rotations are in degrees
  virtual void ResetPosition() {}
  virtual void SetPosition(Vector3<float>, bool /*set*/, int /*sub*/) {}
  virtual void SetScale(Vector3<float>, bool /*set*/, int /*sub*/) {}
  virtual void setRotate(Vector3<float>, bool /*set*/, int /*sub*/) {}
  virtual Vector3<float> GetPosition(bool /*set*/, int /*sub*/) { return {}; }
  virtual Vector3<float> GetScale(bool /*set*/, int /*sub*/) { return {}; }
  virtual Vector3<float> GetRotate(bool /*set*/, int /*sub*/) { return {}; }
  virtual void SetIsAnimation(int /*sub*/, bool /*on*/) {}  // something moves the surface

  // --- Picture; a texture that is set stays its caller's
  virtual bool LoadTexture(int /*width*/, int /*height*/, unsigned /*format*/, void* /*pixels*/,
                           int /*index*/) {
    return false;
  }
  virtual void SetTexture(unsigned /*texture*/, int /*index*/) {}
  virtual unsigned GetTexture(int /*index*/) { return 0; }
  virtual void SetNoVideoTexture(unsigned /*texture*/) {}

  // --- Decorate
  virtual void StartAnimation(int /*index*/) {}  // the loading indicator's
  virtual void StopAnimation(int /*index*/) {}
  virtual void LoadOSDTexture(int /*width*/, int /*height*/, unsigned /*format*/,
                              void* /*pixels*/) {}
  virtual void SetOSDTexture(unsigned /*texture*/) {}
  virtual void ShowOSD(bool) {}
  virtual void PutInfo(unsigned /*texture*/, int /*index*/) {}
  virtual void ShowInfo(bool) {}
  virtual void AddFrame(IFrameDraw*) {}
  virtual void UpdateFrame(float /*x*/, float /*y*/, float /*width*/, float /*height*/,
                           int /*index*/, bool, bool) {}
  virtual void ShowFrame(bool) {}
  virtual void SetBorderColor(unsigned /*selectedTexture*/, unsigned /*normalTexture*/) {}
  virtual void SetSelected(bool, int /*sub*/) {}
  virtual int GetSelected(int /*sub*/) { return 0; }
};
