/*
 * Follows moving objects in the pictures of several windows and reports their boxes to a callback.
 * LoadTexture stores which blocks have changed; ReportMovingBoxes then takes this result, groups
 * the blocks into boxes, matches these with the window's tracked boxes and calls the callback.
 * With a GL thread, LoadTexture does both steps there and RenderFBO does nothing. Without one, the
 * caller's GL context is used and RenderFBO does the second step.
 */
#include "render/motion/tracker.h"

#include <algorithm>
#include <utility>

#include "base/log.h"

namespace {

constexpr int kLast = kMotionGridSize - 1;
constexpr int kHalfBoxSize = 5;  // number of blocks from a box's middle to each of its edges

bool Contains(const MovingBox& box, int x, int y) {
  return box.left <= x && x <= box.right && box.top <= y && y <= box.bottom;
}

// Tests only the corners of `other`, so the order of the arguments matters: if `box` lies strictly
// inside `other`, the result is false.
bool ContainsCorner(const MovingBox& box, const MovingBox& other) {
  return Contains(box, other.left, other.top) || Contains(box, other.left, other.bottom) ||
         Contains(box, other.right, other.top) || Contains(box, other.right, other.bottom);
}

MovingBox* FindOverlapping(std::vector<MovingBox>* boxes, const MovingBox& other) {
  for (MovingBox& box : *boxes) {
    if (ContainsCorner(box, other)) return &box;
  }
  return nullptr;
}

int Area(const MovingBox& box, const ChangedBlocks& changed) {
  int area = 0;
  for (int y = box.top; y <= box.bottom; y++) {
    for (int x = box.left; x <= box.right; x++) area += changed[y][x];
  }
  return area;
}

// Returns the smallest box that contains the changed block (x, y) and the changed blocks beside and
// above it. The box has at most 10 x 10 blocks.
MovingBox BoxAt(int x, int y, const ChangedBlocks& changed) {
  MovingBox box = {x, y, x, y};
  for (int row = y; row < std::min(y + 2 * kHalfBoxSize, kMotionGridSize); row++) {
    // Reads the columns x - 5 to x + 4 without checking the limits, so x must be from 5 to 45.
    for (int column = x - kHalfBoxSize; column < x + kHalfBoxSize; column++) {
      if (!changed[row][column]) continue;
      box.left = std::min(box.left, column);
      box.right = std::max(box.right, column);
      box.bottom = row;
    }
  }
  return box;
}

std::vector<MovingBox> FindMoving(const ChangedBlocks& changed) {
  std::vector<MovingBox> found;
  for (int y = 0; y <= kLast; y++) {
    // Blocks in the outer five columns don't start a box, because BoxAt needs room on both sides,
    // but a box can extend into them.
    for (int x = kHalfBoxSize; x <= kLast - kHalfBoxSize; x++) {
      const auto covers = [x, y](const MovingBox& box) { return Contains(box, x, y); };
      if (!changed[y][x] || std::ranges::any_of(found, covers)) continue;
      const MovingBox box = BoxAt(x, y, changed);
      // Merging can make a box larger than the 10 x 10 blocks of BoxAt.
      if (MovingBox* other = FindOverlapping(&found, box)) {
        *other = {std::min(other->left, box.left), std::min(other->top, box.top),
                  std::max(other->right, box.right), std::max(other->bottom, box.bottom)};
      } else {
        found.push_back(box);
      }
    }
  }
  return found;
}

// Returns a box with the same middle but the standard size, 11 x 11 blocks. The box is smaller at
// the picture's edges.
MovingBox WithStandardSize(const MovingBox& box) {
  // For example, the columns 12 to 19 have the middle 15 and become 10 to 20. The columns 0 to 5
  // have the middle 2 and become 0 to 7.
  const int x = (box.left + box.right) / 2;
  const int y = (box.top + box.bottom) / 2;
  return {std::max(x - kHalfBoxSize, 0), std::max(y - kHalfBoxSize, 0),
          std::min(x + kHalfBoxSize, kLast), std::min(y + kHalfBoxSize, kLast)};
}

}  // namespace

GPUMotionTracking::GPUMotionTracking(MakeGlContext makeContext)
    : thread_(std::make_unique<GlThread>(std::move(makeContext))) {
  thread_->RunAndWait([this] { InitFBO(); });
}

GPUMotionTracking::~GPUMotionTracking() {
  // The GL objects must be deleted while their context is current, so this happens on the GL
  // thread before it ends.
  if (thread_) thread_->RunAndWait([this] { difference_.reset(); });
}

// If this fails, difference_ stays null and CanTrack refuses every window.
bool GPUMotionTracking::InitFBO() {
  difference_.reset();
  auto difference = std::make_unique<FrameDifference>();
  if (!difference->CanComparePictures()) return false;
  difference_ = std::move(difference);
  return true;
}

bool GPUMotionTracking::CanTrack(int window) const {
  return difference_ && window >= 0 && window < kMaxMotionWindows;
}

void GPUMotionTracking::LoadTexture(int width, int height, const void* rgba, int window) {
  const auto compare = [&] {
    if (CanTrack(window))
      changedBlocks_[window] = difference_->CompareWithPreviousPicture(width, height, rgba, window);
  };
  if (!thread_) return compare();
  // The references captured here, and the pixels, stay valid because RunAndWait returns only after
  // the task is done or dropped.
  thread_->RunAndWait([&] {
    compare();
    ReportMovingBoxes(window);
  });
}

void GPUMotionTracking::LoadTexture(const gl::Picture& picture, int window) {
  if (!thread_ && CanTrack(window))
    changedBlocks_[window] = difference_->CompareWithPreviousPicture(picture, window);
}

void GPUMotionTracking::RenderFBO(int window) {
  if (!thread_) ReportMovingBoxes(window);
}

// The boxes are dropped without telling the callback.
void GPUMotionTracking::ForgetMovingObjects(int window) {
  const auto forget = [&] {
    if (!CanTrack(window)) return;
    difference_->ForgetPreviousPicture(window);
    changedBlocks_[window].reset();
    boxes_[window].clear();
  };
  if (!thread_) return forget();
  thread_->RunAndWait(forget);
}

void GPUMotionTracking::ReportMovingBoxes(int window) {
  if (!CanTrack(window)) return;
  // Takes the result out, so that a second call without a new picture doesn't count another miss.
  const auto changed = std::exchange(changedBlocks_[window], std::nullopt);
  if (!changed) return;
  std::vector<MovingBox>& boxes = boxes_[window];
  UpdateMovingBoxes(*changed, &boxes);
  // Goes backwards, so that erasing a box doesn't move those still to be visited.
  for (size_t i = boxes.size(); i-- > 0;) {
    MovingBox& box = boxes[i];
    // With a missLimit of 3, a box is lost at the fourth picture in a row without a match.
    const bool lost = box.misses > missLimit;
    if (lost) base::pluginLog(base::kLogDetail, "delete frame");
    // Boxes that are missing but not yet lost aren't reported. The callback returns the box's
    // slot; a negative one for a box just seen means that it is dropped.
    if (callback && (lost || box.misses == 0)) box.slot = ReportMovingBox(box, window, lost);
    const bool refused = callback && box.misses == 0 && box.slot < 0;
    if (lost || refused) boxes.erase(boxes.begin() + i);
  }
}

// Moves each tracked box to the moving object that it overlaps, and adds a box for every other
// moving object.
void GPUMotionTracking::UpdateMovingBoxes(const ChangedBlocks& changedBlocks,
                                          std::vector<MovingBox>* boxes) const {
  // Counts a miss for every box in advance; a match below replaces the box and its count.
  for (MovingBox& box : *boxes) box.misses++;
  const std::vector<MovingBox> moving = FindMoving(changedBlocks);
  // If several objects match the same box, the last one visited decides its place.
  for (auto found = moving.rbegin(); found != moving.rend(); ++found) {
    // Counts changed blocks in the tight box, before it gets the standard size.
    if (Area(*found, changedBlocks) < areaThreshold) continue;
    const MovingBox place = WithStandardSize(*found);
    if (MovingBox* box = FindOverlapping(boxes, place)) {
      // The slot is the callback's name for the box, so it must survive the move.
      const int slot = box->slot;
      *box = place;
      box->slot = slot;
    } else {
      base::pluginLog(base::kLogDetail, "new Frame");
      boxes->push_back(place);
    }
  }
}

// The edges are block numbers from 0 to 49, both inclusive. The grid size is passed along so that
// the callback can scale them.
int GPUMotionTracking::ReportMovingBox(const MovingBox& box, int window, bool isLost) const {
  return callback(box.slot, window, user, isLost, box.left, box.top, box.right, box.bottom,
                  kMotionGridSize, kMotionGridSize);
}
