// Small vectors of the renderer: positions, scales, rotations, picture coordinates.
#pragma once

template <typename T>
struct Vector2 {
  T x{}, y{};

  friend bool operator==(const Vector2&, const Vector2&) = default;
};

template <typename T>
struct Vector3 {
  T x{}, y{}, z{};

  Vector3 operator+(const Vector3& other) const { return {x + other.x, y + other.y, z + other.z}; }
  Vector3 operator-(const Vector3& other) const { return {x - other.x, y - other.y, z - other.z}; }
  friend bool operator==(const Vector3&, const Vector3&) = default;
};
