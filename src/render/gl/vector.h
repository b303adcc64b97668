// Small vectors of the renderer: positions, scales, rotations, picture coordinates.
#pragma once

#include <cmath>

template <typename T>
struct Vector2 {
  T x{}, y{};

  T LengthSquared() const { return x * x + y * y; }
  T Length() const { return std::sqrt(LengthSquared()); }
  // Scales the vector to length 1. A zero vector stays unchanged.
  void Normalize() {
    if (const T length = Length(); length > 0) *this = *this * (1 / length);
  }

  // Writes the components to `out` and returns the position after the last one.
  template <typename Out>
  Out* WriteComponentsTo(Out* out) const {
    *out++ = x;
    *out++ = y;
    return out;
  }

  Vector2 operator*(T factor) const { return {x * factor, y * factor}; }
  friend bool operator==(const Vector2&, const Vector2&) = default;
};

template <typename T>
struct Vector3 {
  T x{}, y{}, z{};

  void Normalize() {
    if (const T length = std::sqrt(x * x + y * y + z * z); length > 0) {
      *this = {x / length, y / length, z / length};
    }
  }

  template <typename Out>
  Out* WriteComponentsTo(Out* out) const {
    *out++ = x;
    *out++ = y;
    *out++ = z;
    return out;
  }

  Vector3 operator+(const Vector3& other) const { return {x + other.x, y + other.y, z + other.z}; }
  Vector3 operator-(const Vector3& other) const { return {x - other.x, y - other.y, z - other.z}; }
  friend bool operator==(const Vector3&, const Vector3&) = default;
};
