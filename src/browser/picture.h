// A picture of what an embed shows.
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

// Returns the difference between the two colours in the channel in which they differ most. Tests
// use it to tolerate the small changes that codecs and filters make.
int MaxChannelDifference(Colour a, Colour b);

struct Picture {
  int width = 0;
  int height = 0;
  std::vector<uint8_t> rgba;  // rows from top to bottom, without padding; alpha is always 255

  bool empty() const { return rgba.empty(); }
  Colour At(int x, int y) const;  // returns black for a position outside the picture

  bool SavePng(const std::string& path) const;
};

}  // namespace browser
