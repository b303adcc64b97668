/*
 * Keeps the state of one window and lets several threads use it: callers change the layout, views,
 * lenses and pictures, a thread of its own advances the animations, and the thread with the GL
 * context loads pictures and draws. The mutex guards the shared state. Draw copies that state
 * under the lock and then draws from the copy, so slow GL calls don't block the others. Methods
 * that make a texture superfluous just note this, and the next Draw deletes it. The animation
 * thread is started when something first has to move, and it sleeps while nothing moves.
 */
#include "views/window.h"

#include <GLES2/gl2.h>

#include <cmath>
#include <utility>

#include "base/log.h"
#include "base/thread.h"

namespace {

// The loading ring disappears after this time even if CloseVideoLoading isn't called.
constexpr std::chrono::seconds kMaxLoadingTime{10};
constexpr float kRingDegreesPerMs = 1;

// Returns the rotation with which a view looks at a point of the camera's picture. Returns nullopt
// while the circle of the lens isn't known.
std::optional<Vector3<float>> RotationTowardPicturePoint(const WindowState& window,
                                                         Vector2<float> point,
                                                         const Transform& view, bool isOnWall) {
  const auto& lenses = window.lenses;
  if (window.HasTwoLenses()) {
    // Converts the point, whose coordinates run from 0 to 1 with y pointing down, to coordinates
    // around the picture's middle with y pointing up. With an aspect ratio of 2, (0.75, 0.5)
    // becomes (1, 0), which lies in the right half and so belongs to lens 1.
    const Vector2<float> fromMiddle{(2 * point.x - 1) * window.PictureAspectRatio(),
                                    1 - 2 * point.y};
    const int lens = fromMiddle.x > 0;
    if (lenses[lens].radius <= 0) return std::nullopt;
    return TwoLensCameraRotationToward(SceneDirectionAt(fromMiddle, lenses[lens], lens));
  }
  const auto& [centre, radius, angles] = lenses[0];
  if (radius <= 0) return std::nullopt;
  // Converts to pixels and then to units of the lens radius. With a picture width of 2000, a
  // centre at x = 1000 and a radius of 800, point.x = 0.7 gives (1400 - 1000) / 800 = 0.5. The
  // check above prevents a division by 0.
  const Vector2<float> onLens{(point.x * window.pictureWidth - centre.x) / radius,
                              (point.y * window.pictureHeight - centre.y) / radius};
  // The vertical scale serves as the zoom. A view angle of 60 degrees and a scale of 1.55 give 60
  // - 8 = 52 degrees.
  const float fieldOfView = ZoomedFieldOfView(window.viewAngle, view.scale.y);
  // In layouts with several views, the views rotate around the lens axis, even if the camera is on
  // a wall.
  return isOnWall && window.Layout()->views.size() == 1
             ? WallCameraRotationToward(onLens, fieldOfView)
             : CeilingCameraRotationToward(onLens, fieldOfView);
}

}  // namespace

ParametricManagerV2::~ParametricManagerV2() {
  {
    // Set under the lock, so that the thread can't miss the change between checking its condition
    // and going to sleep. The lock must be released before the join, because the thread needs the
    // mutex to wake up and finish.
    std::lock_guard lock(mutex_);
    stopRequested_ = true;
  }
  animationsChanged_.notify_all();
  if (animationThread_.joinable()) animationThread_.join();
}

// --- Layout and display options

void ParametricManagerV2::SwitchMode(int displayMode, bool animate) {
  // This also accepts ids in the range that have no layout, such as 11. The window then shows
  // nothing.
  if (displayMode < 0 || displayMode > kLastLayoutId) return;
  std::lock_guard lock(mutex_);
  state_.SwitchLayout(displayMode, animate);
  StartOrWakeAnimationThread();
}

int ParametricManagerV2::GetScreenMode() const {
  std::lock_guard lock(mutex_);
  return state_.layout;
}

void ParametricManagerV2::SetDualMode(int hasTwoLenses) {
  if (hasTwoLenses != 0 && hasTwoLenses != 1) return;
  std::lock_guard lock(mutex_);
  state_.dualMode = hasTwoLenses;
  // Only marks the joined picture for deletion, so this method makes no GL calls itself. Draw
  // deletes it.
  if (!state_.HasTwoLenses()) texturesToDelete_.stitched = true;
}

bool ParametricManagerV2::DualMode() const {
  std::lock_guard lock(mutex_);
  return state_.HasTwoLenses();
}

void ParametricManagerV2::SetViewAngle(float degrees) {
  // Written as a negated condition so that NaN is rejected too, since every comparison with NaN is
  // false.
  if (!(degrees > 0 && degrees < 180)) return;
  std::lock_guard lock(mutex_);
  state_.SetViewAngle(degrees);
}

int ParametricManagerV2::GetSelected() const {
  std::lock_guard lock(mutex_);
  return state_.SelectedSubView();
}

void ParametricManagerV2::SetWindowWidthHeight(int width, int height) {
  std::lock_guard lock(mutex_);
  SetWindowSize(width, height);
}

// Sets the window's size. If an animation is moving an enlarged plain picture, the animation is
// adapted, so that it still ends at the same part of the picture.
void ParametricManagerV2::SetWindowSize(int width, int height) {
  // Doesn't lock the mutex itself; the caller must hold it.
  const float stretch = state_.SetSize(width, height);
  if (state_.layout == kPlainPicture) animations_.ScaleHorizontalPositions(stretch);
}

// --- Lenses

void ParametricManagerV2::SetFishEyeParameter(float centreX, float centreY, float radius,
                                              float tilt, float pan, float roll, int lens) {
  if (lens != 0 && lens != 1) return;
  std::lock_guard lock(mutex_);
  state_.lenses[lens] = {{centreX, centreY}, radius, {tilt, pan, roll}};
}

void ParametricManagerV2::SetDistortion(SharedDistortion table) {
  std::lock_guard lock(mutex_);
  state_.distortion = std::move(table);
}

// --- Transforms and animations

void ParametricManagerV2::ResetPosition() {
  std::lock_guard lock(mutex_);
  // Stop moving an enlarged picture. The reset gives the picture its original size, so the
  // animation would move it out of the window.
  if (state_.layout == kPlainPicture) animations_.StopAnimationsOfVector(VectorKind::kPosition, 0);
  state_.ResetTransforms();
}

void ParametricManagerV2::SetTransformVector(VectorKind kind, Vector3<float> value,
                                             bool inSecondTransform, int subView) {
  std::lock_guard lock(mutex_);
  state_.SetTransformVector(kind, value, inSecondTransform, subView);
}

Vector3<float> ParametricManagerV2::GetTransformVector(VectorKind kind, bool inSecondTransform,
                                                       int subView) const {
  std::lock_guard lock(mutex_);
  return state_.GetTransformVector(kind, inSecondTransform, subView);
}

long ParametricManagerV2::StartAnimation(KEAnimation animation) {
  std::unique_lock lock(mutex_);
  // Once the destructor has begun, no animation may start, because the thread is about to end.
  if (stopRequested_) return 0;
  const int layout = state_.layout;
  const long handle = animations_.StartAnimation(std::move(animation), state_);
  StartOrWakeAnimationThread();
  // The log call doesn't need the state, so it shouldn't hold up the other threads. The layout was
  // copied for it under the lock.
  lock.unlock();
  if (handle != 0) {
    base::pluginLog(base::kLogDetail, "ParametricManagerV2::StartAnimation  _current_mode=%d",
                    layout);
  } else {
    base::pluginLog(base::kLogDetail, "ParametricManagerV2::StartAnimation  ce");
  }
  return handle;
}

void ParametricManagerV2::StopAnimation(long handle) {
  std::lock_guard lock(mutex_);
  animations_.StopAnimation(handle);
}

void ParametricManagerV2::ClearAnimation() {
  std::lock_guard lock(mutex_);
  animations_.StopAllAnimations();
}

void ParametricManagerV2::ClearAnimation(VectorKind kind, int subView) {
  std::lock_guard lock(mutex_);
  animations_.StopAnimationsOfVector(kind, subView);
}

void ParametricManagerV2::DoUpdateFrame(Vector2<float> pointToLookAt, int subView,
                                        bool isCameraOnWall) {
  constexpr int kSteps = 50;
  std::lock_guard lock(mutex_);
  SubViewTransforms* transforms = state_.TransformsOf(subView);
  // The picture's size is needed to convert the point to lens coordinates.
  if (!transforms || !state_.HasPicture()) return;
  Transform& view = (*transforms)[0];
  const auto rotation = RotationTowardPicturePoint(state_, pointToLookAt, view, isCameraOnWall);
  if (!rotation) return;
  base::pluginLog(base::kLogTrace, "lrotate.x:%f,y:%f,z:%f", rotation->x, rotation->y, rotation->z);
  // Older animations of this sub-view would work against the new rotation. They are stopped only
  // here, so a call that fails above leaves them running.
  animations_.StopAnimationsOfSubView(subView);
  // Add or subtract full rotations, so that each angle is at most 180 degrees away from its target.
  // Otherwise, the animation could rotate the view the long way around.
  view.rotation.y = rotation->y - std::remainder(rotation->y - view.rotation.y, 360.0f);
  // For example, for a view at 350 degrees with the target 10, the remainder of -340 is 20, so the
  // view is set to -10. That looks the same as 350, and the view then turns by 20 degrees instead
  // of 340.
  view.rotation.z = rotation->z - std::remainder(rotation->z - view.rotation.z, 360.0f);
  animations_.StartAnimation(
      {VectorKind::kRotation, false, subView, *rotation, kSteps, false, true}, state_);
  StartOrWakeAnimationThread();
}

// The caller must hold the mutex, because this reads the animations and may assign
// animationThread_.
void ParametricManagerV2::StartOrWakeAnimationThread() {
  if (!HasRunningAnimation()) return;
  // If the thread can't be started, the view doesn't move. The next animation tries to start the
  // thread again.
  if (!animationThread_.joinable())
    base::StartThread(animationThread_, "animation", [this] { RunAnimationsUntilStopped(); });
  animationsChanged_.notify_all();
}

// Holds the mutex except while it waits or runs callbacks. Each round advances the layout
// transition and the animations by one tick.
void ParametricManagerV2::RunAnimationsUntilStopped() {
  std::unique_lock lock(mutex_);
  auto tick = base::Clock::now();
  while (!stopRequested_) {
    if (!HasRunningAnimation()) {
      animationsChanged_.wait(lock, [this] { return stopRequested_ || HasRunningAnimation(); });
      // Restarts the schedule after the sleep. Otherwise "tick" would lie far in the past, and the
      // loop would run many steps without a pause to catch up.
      tick = base::Clock::now();
      continue;
    }
    state_.AdvanceLayoutTransition();
    if (auto ended = animations_.AdvanceOneTick(state_); !ended.empty()) {
      // The callbacks run without the lock, because one that calls a method of this class would
      // otherwise block on the mutex. They are also destroyed before the mutex is locked again.
      lock.unlock();
      for (const auto& callback : ended) callback();
      ended.clear();
      lock.lock();
    }
    // Counts from the planned time, not from now, so the time spent on a step doesn't slow the
    // animation down. With a tick of 20 ms, a step that takes 5 ms is followed by a wait of 15 ms.
    // The wait releases the mutex, and only a stop request ends it early.
    tick += kAnimationTick;
    animationsChanged_.wait_until(lock, tick, [this] { return stopRequested_; });
  }
}

// --- Loading ring

void ParametricManagerV2::ConnectVideoLoading() {
  std::lock_guard lock(mutex_);
  // A repeated call turns the ring back to its start but doesn't extend a running time limit.
  // After calls at 0 and 4 seconds, the ring still ends at 10 seconds.
  loadingSince_ = base::Clock::now();
  if (loadingUntil_ < loadingSince_) loadingUntil_ = loadingSince_ + kMaxLoadingTime;
}

void ParametricManagerV2::CloseVideoLoading() {
  std::lock_guard lock(mutex_);
  loadingUntil_ = {};
}

// --- Mouse events

void ParametricManagerV2::DoTapOrMouseDown(int x, int y) {
  std::lock_guard lock(mutex_);
  gestures_.OnPointerPress(x, y);
}

void ParametricManagerV2::DoTapOrMouseMove(int x, int y, int cameraInstallMode) {
  std::lock_guard lock(mutex_);
  gestures_.OnPointerDrag(x, y, cameraInstallMode);
}

void ParametricManagerV2::DoTapOrMouseUp(int x, int y, int cameraInstallMode) {
  std::lock_guard lock(mutex_);
  gestures_.OnPointerRelease(x, y, cameraInstallMode);
  // The release can start a movement, for example when a small view keeps moving after a drag, and
  // the thread may be asleep or not yet started.
  StartOrWakeAnimationThread();
}

void ParametricManagerV2::DoTapOrMouseWheel(int delta, int x, int y) {
  std::lock_guard lock(mutex_);
  gestures_.OnWheel(delta, x, y);
}

void ParametricManagerV2::AdjustActionExperience(int parameterIndex, float value) {
  std::lock_guard lock(mutex_);
  gestures_.SetGestureParameter(parameterIndex, value);
}

int ParametricManagerV2::PressedSubView() const {
  std::lock_guard lock(mutex_);
  return gestures_.PressedSubView();
}

// --- Calibration circles

std::optional<CalibrationCircles::Circle> ParametricManagerV2::Get_FM_CircleOptions(
    int lens) const {
  if (lens != 0 && lens != 1) return std::nullopt;
  std::lock_guard lock(mutex_);
  return circles_.circles[lens];
}

void ParametricManagerV2::Set_FM_CircleOptions(const CalibrationCircles::Circle& circle, int lens) {
  if (lens != 0 && lens != 1) return;
  std::lock_guard lock(mutex_);
  circles_.circles[lens] = circle;
}

// --- Pictures

void ParametricManagerV2::ClearPicture() {
  // An empty picture makes the window's own textures superfluous. Draw then shows noVideoTexture_
  // instead.
  SetTexture({}, 0, 0);
}

bool ParametricManagerV2::NeedsContinuousRedraw() const {
  std::lock_guard lock(mutex_);
  return HasRunningAnimation() || base::Clock::now() < loadingUntil_;
}

void ParametricManagerV2::LoadTexture(int width, int height, const void* rgba) {
  // Loads without the lock, because the window's own textures are used only by methods that need
  // the GL context, and these run on one thread.
  ownTexture_.Load(width, height, GL_RGBA, rgba);
  ReplacePicture(ownTexture_.name(), width, height, {.planes = true});
}

void ParametricManagerV2::LoadTexture(const gl::PicturePlanes& planes) {
  ownPlanes_.Load(planes);
  ReplacePicture(ownPlanes_.picture(), planes.width, planes.height, {.texture = true});
}

void ParametricManagerV2::SetTexture(const gl::Picture& picture, int width, int height) {
  ReplacePicture(picture, width, height, {.texture = true, .planes = true});
}

void ParametricManagerV2::ReplacePicture(const gl::Picture& picture, int width, int height,
                                         TexturesToDelete unusedTextures) {
  std::lock_guard lock(mutex_);
  picture_ = picture;
  texts_.info = 0;
  state_.pictureWidth = width;
  state_.pictureHeight = height;
  // Marks the picture as new even if it was loaded into the same texture as the one before.
  ++pictureCount_;
  // A pending deletion of the joined picture is kept, but the other two requests are replaced, not
  // merged. For example, SetTexture marks ownTexture_ for deletion; if LoadTexture fills it before
  // the next Draw, the old request would delete the new picture.
  unusedTextures.stitched = texturesToDelete_.stitched || !state_.HasPicture();
  texturesToDelete_ = unusedTextures;
}

gl::Picture ParametricManagerV2::CameraPicture() const {
  std::lock_guard lock(mutex_);
  return picture_;
}

unsigned ParametricManagerV2::GetTexture(int* width, int* height) const {
  std::lock_guard lock(mutex_);
  *width = state_.pictureWidth;
  *height = state_.pictureHeight;
  // A picture that consists of several planes has no single texture to return, so the result is 0,
  // but the size is still set.
  return picture_.textureCount == 1 ? picture_.textures[0] : 0;
}

void ParametricManagerV2::ForgetLostTextures() {
  ownTexture_ = {};
  ownPlanes_ = {};
  stitched_ = {};
  // Must come before the lock below, because it locks the mutex itself.
  ClearPicture();
  std::lock_guard lock(mutex_);
  noVideoTexture_ = 0;
  texts_.osd = texts_.recordMark = texts_.info = 0;
}

// Must run on the thread with the GL context, because it deletes textures and draws.
void ParametricManagerV2::Draw(const WindowSurfaces& surfaces, const Viewport& viewport) {
  WindowSnapshot snapshot;
  CalibrationCircles circles;
  std::optional<float> ringMs;
  TexturesToDelete toDelete;
  {
    std::lock_guard lock(mutex_);
    SetWindowSize(viewport.width, viewport.height);
    snapshot.window = state_;
    snapshot.picture = picture_ ? picture_ : noVideoTexture_;
    snapshot.texts = texts_;
    snapshot.pictureNumber = pictureCount_;
    circles = circles_;
    // Takes the requests and clears them in one step, so each is carried out once. They are read
    // under the same lock as the picture, so they match the picture in the snapshot.
    toDelete = std::exchange(texturesToDelete_, {});
    if (const auto now = base::Clock::now(); now < loadingUntil_) {
      ringMs = std::chrono::duration<float, std::milli>(now - loadingSince_).count();
    }
  }
  if (toDelete.texture) ownTexture_ = {};
  if (toDelete.planes) ownPlanes_ = {};
  if (toDelete.stitched) stitched_ = {};
  snapshot.stitchedMap = &stitched_;

  surfaces.multiView.Draw(snapshot, viewport);
  const float aspect = snapshot.window.AspectRatio();
  // An id without a layout shows nothing, not even the ring. At 1 degree per millisecond, the ring
  // makes a full turn in 360 ms.
  if (ringMs && snapshot.window.Layout()) {
    surfaces.loadingRing.UpdateAspect(aspect);
    surfaces.loadingRing.setRotate({0, 0, *ringMs * kRingDegreesPerMs});
    surfaces.loadingRing.DrawSelf(0);
  }
  // There are circles for two lenses at most, whatever "count" says.
  for (int i = 0; i < std::min(circles.count, 2); ++i) {
    const auto& [x, y, radius] = circles.circles[i];
    // Uses the proportions of the picture, not of the window as for the ring, because the circles
    // mark lenses in the picture.
    surfaces.lensCircle.UpdateAspect(snapshot.window.PictureAspectRatio());
    surfaces.lensCircle.SetPosition({x, y, 0});
    surfaces.lensCircle.UpdateDiameter(radius);
    surfaces.lensCircle.DrawSelf(0);
  }
}
