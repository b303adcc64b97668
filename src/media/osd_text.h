// Draws text for video pictures with bitmap fonts that are 24 pixels high. The text can contain
// both ASCII and Chinese (GB2312) characters.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

class KEText {
 public:
  // Reads the fonts "asc24.font" and "hzk24.font" from a folder. Returns false if a font is
  // missing.
  bool LoadFont(const std::string& folder);

  // Draws the first 40 bytes of the text in the given colour. Returns a picture with 32 bits per
  // pixel (0xAABBGGRR) and no gaps between the rows. Each character has a grey background, and the
  // rest of the picture is transparent.
  std::vector<uint32_t> GenTextbuffer(std::string_view text, uint32_t colour, int width,
                                      int height) const;

 private:
  std::string ascii_;
  std::string chinese_;
};
