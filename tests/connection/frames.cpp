#include "frames.h"

#include <cstdio>
#include <memory>
#include <stdexcept>

using test_support::Picture;

std::vector<SentFrame> MakeVideo(const test_support::VideoOptions& options, uint64_t ms,
                                 size_t size) {
  std::vector<SentFrame> frames;
  for (const test_support::AccessUnit& unit :
       test_support::EncodeVideo(test_support::PaintTestPicture, options)) {
    SentFrame frame{.data = unit.data,
                    .type = unit.key ? connection::kKeyFrame : connection::kOtherVideo,
                    .ms = ms + unit.ms,
                    .codec = "H264"};
    if (frame.data.size() + 6 < size) {  // filler data, which decoders skip
      frame.data.insert(frame.data.end(), {0, 0, 0, 1, 12});
      frame.data.resize(size - 1, 0xff);
      frame.data.push_back(0x80);
    }
    frames.push_back(std::move(frame));
  }
  return frames;
}

std::vector<int> NumbersInFile(const std::string& path) {
  constexpr int kWidth = 320;
  constexpr int kHeight = 240;
  const std::string command = "ffmpeg -v error -i '" + path +
                              "' -map 0:v -vsync passthrough -s 320x240 -pix_fmt rgba "
                              "-f rawvideo - </dev/null";
  const std::unique_ptr<FILE, int (*)(FILE*)> output(popen(command.c_str(), "r"), pclose);
  if (!output) throw std::runtime_error("can't run ffmpeg");
  std::vector<int> numbers;
  Picture picture(kWidth, kHeight);
  while (std::fread(picture.rgba.data(), picture.rgba.size(), 1, output.get()) == 1) {
    numbers.push_back(test_support::FrameNumber(picture));
  }
  return numbers;
}
