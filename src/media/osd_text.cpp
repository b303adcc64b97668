#include "media/osd_text.h"

#include <algorithm>
#include <fstream>
#include <iterator>

#include "base/log.h"

namespace {

constexpr int kGlyphHeight = 24;
constexpr int kAsciiWidth = 12;
constexpr int kChineseWidth = 24;

std::string ReadFont(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  if (!file) base::pluginLog(base::kLogResult, "error open file %s", path.c_str());
  return {std::istreambuf_iterator<char>(file), {}};
}

// Returns the bitmap of a character: one bit per pixel, row after row. Returns an empty string if
// the font doesn't contain the character.
std::string_view FindGlyph(const std::string& font, int number, int width) {
  const size_t size = width * kGlyphHeight / 8;
  const size_t offset = number * size;
  return offset + size <= font.size() ? std::string_view(font).substr(offset, size) : "";
}

}  // namespace

bool KEText::LoadFont(const std::string& folder) {
  ascii_ = ReadFont(folder + "/asc24.font");
  chinese_ = ReadFont(folder + "/hzk24.font");
  return !ascii_.empty() && !chinese_.empty();
}

std::vector<uint32_t> KEText::GenTextbuffer(std::string_view text, uint32_t colour, int width,
                                            int height) const {
  constexpr uint32_t kBackground = 0xBB666666;
  constexpr uint8_t kLastAscii = 0xA0;
  std::vector<uint32_t> pixels(size_t(width) * height);
  text = text.substr(0, 40);
  int glyphX = 0;
  while (!text.empty()) {
    const uint8_t first = text[0];
    const bool isChinese = first > kLastAscii;
    const int glyphWidth = isChinese ? kChineseWidth : kAsciiWidth;
    std::string_view glyph;
    if (!isChinese) {
      glyph = FindGlyph(ascii_, first, glyphWidth);
    } else if (const uint8_t second = text.size() > 1 ? text[1] : 0; second > kLastAscii) {
      glyph = FindGlyph(chinese_, (first - 0xA1) * 94 + second - 0xA1, glyphWidth);
    }
    for (int bit = 0; bit < static_cast<int>(glyph.size()) * 8; ++bit) {
      const int x = glyphX + bit % glyphWidth;
      const int y = bit / glyphWidth;
      const bool isSet = glyph[bit / 8] >> (7 - bit % 8) & 1;
      if (x < width && y < height) pixels[size_t(width) * y + x] = isSet ? colour : kBackground;
    }
    glyphX += glyphWidth;
    text.remove_prefix(std::min<size_t>(isChinese ? 2 : 1, text.size()));
  }
  return pixels;
}
