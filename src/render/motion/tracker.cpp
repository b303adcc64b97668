#include "render/motion/tracker.h"

#include <algorithm>
#include <utility>

#include "base/log.h"

namespace {

constexpr int kLast = kMotionGrid - 1;
constexpr int kReach = 5;  // number of blocks from a box's middle to each of its edges

bool Contains(const MovingBox& box, int x, int y) {
  return box.left <= x && x <= box.right && box.top <= y && y <= box.bottom;
}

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

// Returns the smallest box that contains the changed blocks beside and above the changed block (x,
// y). The box has at most 10 x 10 blocks.
MovingBox BoxAt(int x, int y, const ChangedBlocks& changed) {
  MovingBox box = {x, y, x, y};
  for (int row = y; row < std::min(y + 2 * kReach, kMotionGrid); row++) {
    for (int column = x - kReach; column < x + kReach; column++) {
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
    for (int x = kReach; x <= kLast - kReach; x++) {
      const auto covers = [x, y](const MovingBox& box) { return Contains(box, x, y); };
      if (!changed[y][x] || std::ranges::any_of(found, covers)) continue;
      const MovingBox box = BoxAt(x, y, changed);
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
MovingBox Resized(const MovingBox& box) {
  const int x = (box.left + box.right) / 2;
  const int y = (box.top + box.bottom) / 2;
  return {std::max(x - kReach, 0), std::max(y - kReach, 0), std::min(x + kReach, kLast),
          std::min(y + kReach, kLast)};
}

}  // namespace

GPUMotionTracking::GPUMotionTracking(MakeGlContext makeContext)
    : thread_(std::make_unique<GlThread>(std::move(makeContext))) {
  thread_->Run([this] { InitFBO(); });
}

GPUMotionTracking::~GPUMotionTracking() {
  if (thread_) thread_->Run([this] { difference_.reset(); });
}

bool GPUMotionTracking::InitFBO() {
  difference_.reset();
  auto difference = std::make_unique<FrameDifference>();
  if (!difference->IsComplete()) return false;
  difference_ = std::move(difference);
  return true;
}

bool GPUMotionTracking::CanTrack(int window) const {
  return difference_ && window >= 0 && window < kMotionWindows;
}

void GPUMotionTracking::LoadTexture(int width, int height, const void* rgba, int window) {
  const auto compare = [&] {
    if (CanTrack(window)) changed_[window] = difference_->Compare(width, height, rgba, window);
  };
  if (!thread_) return compare();
  thread_->Run([&] {
    compare();
    ReportBoxes(window);
  });
}

void GPUMotionTracking::LoadTexture(const gl::Picture& picture, int window) {
  if (!thread_ && CanTrack(window)) changed_[window] = difference_->Compare(picture, window);
}

void GPUMotionTracking::RenderFBO(int window) {
  if (!thread_) ReportBoxes(window);
}

void GPUMotionTracking::Forget(int window) {
  const auto forget = [&] {
    if (!CanTrack(window)) return;
    difference_->Forget(window);
    changed_[window].reset();
    boxes_[window].clear();
  };
  if (!thread_) return forget();
  thread_->Run(forget);
}

void GPUMotionTracking::ReportBoxes(int window) {
  if (!CanTrack(window)) return;
  const auto changed = std::exchange(changed_[window], std::nullopt);
  if (!changed) return;
  std::vector<MovingBox>& boxes = boxes_[window];
  Follow(*changed, &boxes);
  for (size_t i = boxes.size(); i-- > 0;) {
    MovingBox& box = boxes[i];
    const bool lost = box.misses > missLimit;
    if (lost) base::pluginLog(base::kLogDetail, "delete frame");
    if (callback && (lost || box.misses == 0)) box.slot = Report(box, window, lost);
    const bool refused = callback && box.misses == 0 && box.slot < 0;
    if (lost || refused) boxes.erase(boxes.begin() + i);
  }
}

// Moves each tracked box to the change that it overlaps, and adds a new box for every other change.
void GPUMotionTracking::Follow(const ChangedBlocks& changed, std::vector<MovingBox>* boxes) const {
  for (MovingBox& box : *boxes) box.misses++;
  const std::vector<MovingBox> moving = FindMoving(changed);
  for (auto found = moving.rbegin(); found != moving.rend(); ++found) {
    if (Area(*found, changed) < areaThreshold) continue;
    const MovingBox place = Resized(*found);
    if (MovingBox* box = FindOverlapping(boxes, place)) {
      const int slot = box->slot;
      *box = place;
      box->slot = slot;
    } else {
      base::pluginLog(base::kLogDetail, "new Frame");
      boxes->push_back(place);
    }
  }
}

int GPUMotionTracking::Report(const MovingBox& box, int window, bool lost) const {
  return callback(box.slot, window, user, lost, box.left, box.top, box.right, box.bottom,
                  kMotionGrid, kMotionGrid);
}
