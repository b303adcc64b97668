// Text for video pictures, ASCII and GB2312 mixed, in 24-line bitmap fonts.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

class KEText {
 public:
  // Reads "asc24.font" and "hzk24.font" from a folder. False when one is missing.
  bool LoadFont(const std::string& folder);

  // The text's first 40 bytes as 32-bit RGBA pixels (0xAABBGGRR), rows without gaps: the letters in
  // the colour on grey, transparent beside them and where the fonts have no glyph.
  std::vector<uint32_t> GenTextbuffer(std::string_view text, uint32_t colour, int width,
                                      int height) const;

 private:
  std::string ascii_;
  std::string chinese_;
};
