// One of an embed's windows: what it shows, how that moves, and how it answers the mouse.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <thread>

#include "render/gl/planar_texture.h"
#include "render/gl/texture.h"
#include "render/overlays/circle_frame.h"
#include "render/overlays/loading_ring.h"
#include "views/animations.h"
#include "views/gestures.h"
#include "views/multi_view.h"
#include "views/steering.h"
#include "views/window_state.h"

// The drawables that all windows of an embed share.
struct WindowSurfaces {
  VertexObjectImplV2& multiView;
  ToursLoading& loadingRing;
  CircleFrame& lensCircle;
};

// Any thread may call it, unless a comment says otherwise; the GL thread destroys it. What a thread
// of its own does is only to move animations, while there are any.
//
// "subView" counts the parts of the present layout, "set" chooses one of their two transform sets
// (see SubViewPlace). Rotations are in degrees.
class ParametricManagerV2 {
 public:
  ParametricManagerV2() = default;
  ~ParametricManagerV2();

  // --- What it shows.
  void SwitchMode(int layout, bool animate);  // 0 to 17
  int GetScreenMode() const;
  void SetDualMode(int mode);  // 1: the camera has two lenses
  bool DualMode() const;
  void SetViewAngle(float degrees);  // between 0 and 180
  void EnableGrid(bool on) { Store(state_.grid, on); }
  void SetSelected(bool on) { Store(state_.selected, on); }  // the window itself
  int GetSelected() const;                                   // the selected sub-view
  void SetWindowWidthHeight(int width, int height);

  // --- The camera's lenses. With one lens the circle is in pixels of the picture, with two in half
  // picture heights from its centre.
  void SetFishEyeParameter(float x, float y, float radius, float angle1, float angle2, float angle3,
                           int lens);
  void SetDistortion(SharedDistortion table);
  void SetAutoStitchMode(int mode) { Store(state_.autoStitchMode, mode); }

  // --- Transforms and their animations.
  void ResetPosition();
  void SetVector(Moved kind, Vector3<float> value, bool set, int subView);
  Vector3<float> GetVector(Moved kind, bool set, int subView) const;
  // 0 while the layout changes, else a handle that is never used again.
  long StartAnimation(KEAnimation animation);
  void StopAnimation(long handle);
  void ClearAnimation();
  void ClearAnimation(Moved kind, bool set, int subView);  // of one vector
  // Turns a sub-view toward a point of the camera's picture, 0 to 1 from its upper left corner.
  void DoUpdateFrame(Vector2<float> point, int subView, bool onWall);

  // --- The loading ring ends by itself ten seconds after its first start.
  void ConnectVideoLoading();
  void CloseVideoLoading();

  // --- Pointer, in pixels from the window's upper left corner; see Gestures.
  void DoTapOrMouseDown(int x, int y);
  void DoTapOrMouseMove(int x, int y, int installMode);
  void DoTapOrMouseUp(int x, int y, int installMode);
  void DoTapOrMouseWheel(int delta, int x, int y);
  void AdjustActionExperience(int which, float value);
  int PressedSubView() const;  // the sub-view that the last press has hit, -1 for none

  // --- Calibration circles.
  void EnableFactoryMode(int circles) { Store(circles_.mode, circles); }
  std::optional<FactoryCircles::Circle> Get_FM_CircleOptions(int lens) const;
  void Set_FM_CircleOptions(const FactoryCircles::Circle& circle, int lens);

  // --- Pictures.
  void ClearPicture();  // the window is empty, or shows the logo, until the next one
  // The logo; it stays its owner's.
  void SetNoVideoTexture(unsigned texture) { Store(noVideoTexture_, texture); }

  // Whether what it shows changes by itself at present.
  bool IsMoving() const;

  // Texts over the window; see WindowTexts.
  void SetOSDTexture(unsigned texture) { Store(texts_.osd, texture); }
  void ShowOSD(bool on) { Store(texts_.showOsd, on); }
  void LoadRecordStatuTexture(unsigned texture) { Store(texts_.recordMark, texture); }
  void ShowRecordStatu(bool on) { Store(texts_.showRecordMark, on); }
  void PutInfo(unsigned texture) { Store(texts_.info, texture); }

  // GL thread:
  void LoadTexture(int width, int height, const void* rgba);
  void LoadTexture(const gl::PicturePlanes& planes);
  void SetTexture(const gl::Picture& picture, int width, int height);  // stays its owner's
  gl::Picture CameraPicture() const;                                   // good until the next one
  // 0 without a picture, and for one that lies in planes.
  unsigned GetTexture(int* width, int* height) const;
  void Draw(const WindowSurfaces& surfaces, const Viewport& viewport);
  void ForgetTextures();  // their context is gone

 private:
  template <typename Value>
  void Store(Value& member, Value value) {
    std::lock_guard lock(mutex_);
    member = value;
  }

  // What has lost its picture. Any thread may take a picture away, but only the GL thread can free
  // its memory: the next draw does.
  struct Unused {
    bool texture = false;
    bool planes = false;
    bool stitched = false;
  };
  void SetPicture(const gl::Picture& picture, int width, int height, Unused unused);

  // Holding mutex_:
  bool Moves() const { return !animations_.Empty() || state_.Morphs(); }
  void WakeAnimator();
  void SetSize(int width, int height);

  void MoveAnimations();  // the animator's thread

  // GL thread only:
  gl::Texture ownTexture_;
  gl::PlanarTexture ownPlanes_;
  StitchedMap stitched_;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  WindowState state_;
  Animations animations_;
  FactoryCircles circles_;
  Gestures gestures_{state_, animations_, circles_};
  gl::Picture picture_;    // the camera's
  uint64_t pictures_ = 0;  // so many have been set
  Unused unused_;
  unsigned noVideoTexture_ = 0;
  WindowTexts texts_;
  base::Clock::time_point loadingSince_;  // the ring begins to turn
  base::Clock::time_point loadingUntil_;  // past: no ring

  std::condition_variable animationsChanged_;
  bool ending_ = false;
  std::thread animator_;  // from the first animation on
};
