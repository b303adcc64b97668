// Positions and sizes within an embed, in pixels. The origin is the embed's top left corner.
#pragma once

#include <cstdint>

namespace pp {

class Size {
 public:
  Size() = default;
  Size(int32_t width, int32_t height) : width_(width), height_(height) {}

  int32_t width() const { return width_; }
  int32_t height() const { return height_; }
  // One side of zero or less is enough: a default Size, 1280x0 and -5x720 are all empty.
  // Graphics3D's constructor refuses such sizes.
  bool IsEmpty() const { return width_ <= 0 || height_ <= 0; }
  // Compares both sides. Host::SetEmbedSize needs this to leave out a notification when the size
  // hasn't changed.
  bool operator==(const Size&) const = default;

 private:
  int32_t width_ = 0;
  int32_t height_ = 0;
};

class Point {
 public:
  Point() = default;
  Point(int32_t x, int32_t y) : x_(x), y_(y) {}

  int32_t x() const { return x_; }
  int32_t y() const { return y_; }

 private:
  int32_t x_ = 0;
  int32_t y_ = 0;
};

class FloatPoint {
 public:
  FloatPoint() = default;
  FloatPoint(float x, float y) : x_(x), y_(y) {}

  float x() const { return x_; }
  float y() const { return y_; }

 private:
  float x_ = 0;
  float y_ = 0;
};

class Rect {
 public:
  Rect() = default;
  // Leaves the position at (0, 0), so the rectangle starts at the embed's top left corner.
  // Host::SetEmbedSize describes the whole embed this way.
  explicit Rect(const Size& size) : size_(size) {}
  Rect(const Point& point, const Size& size) : point_(point), size_(size) {}

  Size size() const { return size_; }
  int32_t x() const { return point_.x(); }
  int32_t y() const { return point_.y(); }
  int32_t width() const { return size_.width(); }
  int32_t height() const { return size_.height(); }

 private:
  Point point_;
  Size size_;
};

}  // namespace pp
