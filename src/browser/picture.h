// What an embed shows, as pixels.
#pragma once

#include <cstdint>
#include <iosfwd>
#include <string>
#include <vector>

namespace browser {

struct Colour {
  uint8_t red = 0;
  uint8_t green = 0;
  uint8_t blue = 0;

  bool operator==(const Colour&) const = default;
};

std::ostream& operator<<(std::ostream& out, Colour colour);

// The largest difference of a channel: what a lossy codec or a filter may change.
int Distance(Colour a, Colour b);

struct Picture {
  int width = 0;
  int height = 0;
  std::vector<uint8_t> rgba;  // rows from the top, without gaps, opaque

  bool empty() const { return rgba.empty(); }
  Colour At(int x, int y) const;  // black outside the picture

  bool SavePng(const std::string& path) const;
};

}  // namespace browser
