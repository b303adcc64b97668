// One of the windows of an embed: its picture, its layout, its animations and its reaction to the
// mouse.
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

// The objects that draw a window's content. All windows of an embed share them.
struct WindowSurfaces {
  VertexObjectImplV2& multiView;
  ToursLoading& loadingRing;
  CircleFrame& lensCircle;
};

// A window of an embed. Its functions can be called from any thread, unless a comment says
// otherwise. Only the GL thread may destroy a window.
//
// "subView" is the index of a sub-view in the current layout. "inSecondTransform" selects the
// second of its two transforms; see SubViewTransforms. Rotations are in degrees.
class ParametricManagerV2 {
 public:
  ParametricManagerV2() = default;
  ~ParametricManagerV2();

  // --- Layout and display options.

  // Shows the layout with this id (see LayoutId). Ids below 0 and above 17 are ignored. If
  // "animate" is true, the views change gradually where that is possible; see
  // WindowState::SwitchLayout.
  void SwitchMode(int displayMode, bool animate);
  int GetScreenMode() const;
  // Sets whether the camera has one lens (0) or two lenses (1).
  void SetDualMode(int hasTwoLenses);
  bool DualMode() const;
  // Sets the vertical view angle. Ignored unless it is between 0 and 180 degrees.
  void SetViewAngle(float degrees);
  void EnableGrid(bool on) { SetUnderLock(state_.grid, on); }
  // Marks the window as selected, or removes this mark. Doesn't change which sub-view is selected.
  void SetSelected(bool on) { SetUnderLock(state_.selected, on); }
  // Returns the index of the selected sub-view.
  int GetSelected() const;
  void SetWindowWidthHeight(int width, int height);

  // --- The camera's lenses.

  // Sets the centre and the radius of a lens's circle in the camera's picture, and the angles at
  // which the lens is mounted in the camera. For a camera with one lens, the circle is in pixels
  // from the picture's upper left corner. For a camera with two lenses, it is in units of half the
  // picture's height, measured from the picture's centre.
  void SetFishEyeParameter(float centreX, float centreY, float radius, float tilt, float pan,
                           float roll, int lens);
  void SetDistortion(SharedDistortion table);
  // Selects how hemisphere views show the pictures of two lenses: SphereStitchImp::SetFactoryMode
  // lists the modes.
  void SetAutoStitchMode(int lensBlendMode) { SetUnderLock(state_.autoStitchMode, lensBlendMode); }

  // --- Transforms and their animations.
  void ResetPosition();
  void SetTransformVector(VectorKind kind, Vector3<float> value, bool inSecondTransform,
                          int subView);
  Vector3<float> GetTransformVector(VectorKind kind, bool inSecondTransform, int subView) const;
  // Starts an animation and returns its handle. Handles are never reused. Returns 0 and starts
  // nothing while the window is changing its layout.
  long StartAnimation(KEAnimation animation);
  void StopAnimation(long handle);
  // The first function stops all animations of the window, the second one only those that change
  // this vector in the sub-view's first transform.
  void ClearAnimation();
  void ClearAnimation(VectorKind kind, int subView);
  // Rotates a sub-view, with an animation, until it looks at a point of the camera's picture. The
  // point's coordinates run from 0 to 1, starting at the picture's upper left corner.
  void DoUpdateFrame(Vector2<float> pointToLookAt, int subView, bool isCameraOnWall);

  // --- Loading ring.

  // Shows the loading ring. It disappears after ten seconds at the latest, even if this function is
  // called again during that time.
  void ConnectVideoLoading();
  // Hides the loading ring.
  void CloseVideoLoading();

  // --- Mouse events. Points are in pixels from the window's upper left corner; see Gestures.
  void DoTapOrMouseDown(int x, int y);
  void DoTapOrMouseMove(int x, int y, int cameraInstallMode);
  void DoTapOrMouseUp(int x, int y, int cameraInstallMode);
  void DoTapOrMouseWheel(int delta, int x, int y);
  // Sets how far a view keeps spinning after a drag; see Gestures::SetGestureParameter.
  void AdjustActionExperience(int parameterIndex, float value);
  // Returns the index of the sub-view on which the mouse button is held down, or -1 if there is
  // none.
  int PressedSubView() const;

  // --- The circles that are drawn over the picture to calibrate the lenses.

  // Shows one or two calibration circles, or hides them if the number is 0.
  void EnableFactoryMode(int calibrationCircleCount) {
    SetUnderLock(circles_.count, calibrationCircleCount);
  }
  std::optional<CalibrationCircles::Circle> Get_FM_CircleOptions(int lens) const;
  void Set_FM_CircleOptions(const CalibrationCircles::Circle& circle, int lens);

  // --- Pictures.

  // Removes the camera's picture. Until the next picture arrives, the window shows the logo, or
  // nothing if no logo is set.
  void ClearPicture();
  // Sets the picture that the window shows without video. The texture still belongs to the caller.
  void SetNoVideoTexture(unsigned texture) { SetUnderLock(noVideoTexture_, texture); }

  // Returns true while the window must be redrawn continuously, because an animation, a change of
  // layout or the loading ring is running.
  bool NeedsContinuousRedraw() const;

  // --- The texts on top of the picture; see WindowTexts.
  void SetOSDTexture(unsigned texture) { SetUnderLock(texts_.osd, texture); }
  void ShowOSD(bool on) { SetUnderLock(texts_.showOsd, on); }
  void LoadRecordStatuTexture(unsigned texture) { SetUnderLock(texts_.recordMark, texture); }
  void ShowRecordStatu(bool on) { SetUnderLock(texts_.showRecordMark, on); }
  void PutInfo(unsigned textTexture) { SetUnderLock(texts_.info, textTexture); }

  // --- Only the GL thread may call the functions below.
  void LoadTexture(int width, int height, const void* rgba);
  void LoadTexture(const gl::PicturePlanes& planes);
  // Shows a picture whose textures belong to the caller.
  void SetTexture(const gl::Picture& picture, int width, int height);
  // Returns the camera's picture. Its textures are valid until the window gets its next picture.
  gl::Picture CameraPicture() const;
  // Returns the texture of the camera's picture. Returns 0 if there is no picture, or if its
  // brightness and colours are stored in separate textures.
  unsigned GetTexture(int* width, int* height) const;
  void Draw(const WindowSurfaces& surfaces, const Viewport& viewport);
  // Forgets all textures. Must be called after the GL context was lost, before the window gets
  // textures of the new context.
  void ForgetLostTextures();

 private:
  template <typename Value>
  void SetUnderLock(Value& member, Value value) {
    std::lock_guard lock(mutex_);
    member = value;
  }

  // The textures that the window no longer needs. Any thread can remove a picture, but only the GL
  // thread can delete textures, so the next redraw deletes them.
  struct TexturesToDelete {
    bool texture = false;
    bool planes = false;
    bool stitched = false;
  };
  void ReplacePicture(const gl::Picture& picture, int width, int height,
                      TexturesToDelete unusedTextures);

  // mutex_ must be locked when these three functions are called.
  bool HasRunningAnimation() const { return !animations_.IsEmpty() || state_.IsChangingLayout(); }
  void StartOrWakeAnimationThread();
  void SetWindowSize(int width, int height);

  // Runs on the animation thread until the window is destroyed.
  void RunAnimationsUntilStopped();

  // Only the GL thread uses these members, so no lock protects them.
  gl::Texture ownTexture_;
  gl::PlanarTexture ownPlanes_;
  StitchedMap stitched_;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  WindowState state_;
  Animations animations_;
  CalibrationCircles circles_;
  Gestures gestures_{state_, animations_, circles_};
  gl::Picture picture_;        // the camera's picture
  uint64_t pictureCount_ = 0;  // WindowSnapshot::pictureNumber
  TexturesToDelete texturesToDelete_;
  unsigned noVideoTexture_ = 0;
  WindowTexts texts_;
  base::Clock::time_point loadingSince_;  // when the loading ring last began to rotate
  base::Clock::time_point loadingUntil_;  // when the loading ring disappears

  std::condition_variable animationsChanged_;
  bool stopRequested_ = false;
  std::thread animationThread_;  // started with the window's first animation
};
