#include "frames.h"

#include <cstdio>
#include <memory>
#include <stdexcept>

using test_support::Picture;

namespace {

// Converts the file with ffmpeg. Fills the buffer again and again with the output, and calls
// onBufferFilled each time.
template <class Buffer, class OnBufferFilled>
void ReadWithFfmpeg(const std::string& path, const std::string& options, Buffer& buffer,
                    OnBufferFilled onBufferFilled) {
  const std::string command = "ffmpeg -v error -i '" + path + "' " + options + " - </dev/null";
  const std::unique_ptr<FILE, int (*)(FILE*)> output(popen(command.c_str(), "r"), pclose);
  if (!output) throw std::runtime_error("can't run ffmpeg");
  while (std::fread(buffer.data(), buffer.size() * sizeof buffer[0], 1, output.get()) == 1)
    onBufferFilled();
}

}  // namespace

std::vector<SentFrame> MakeVideo(const test_support::VideoOptions& options, uint64_t firstMs,
                                 size_t minFrameSize) {
  std::vector<SentFrame> frames;
  for (const test_support::AccessUnit& unit :
       test_support::EncodeVideo(test_support::PaintTestPicture, options)) {
    SentFrame frame{.data = unit.data,
                    .type = unit.key ? connection::kKeyFrame : connection::kVideo,
                    .ms = firstMs + unit.ms,
                    .codec = "H264"};
    if (frame.data.size() + 6 < minFrameSize) {  // filler data, which decoders skip
      frame.data.insert(frame.data.end(), {0, 0, 0, 1, 12});
      frame.data.resize(minFrameSize - 1, 0xff);
      frame.data.push_back(0x80);
    }
    frames.push_back(std::move(frame));
  }
  return frames;
}

std::vector<int> ReadFrameNumbers(const std::string& path) {
  std::vector<int> numbers;
  Picture picture(320, 240);
  ReadWithFfmpeg(path, "-map 0:v -vsync passthrough -s 320x240 -pix_fmt rgba -f rawvideo",
                 picture.rgba, [&] { numbers.push_back(test_support::ReadFrameNumber(picture)); });
  return numbers;
}

std::vector<int16_t> ReadSound(const std::string& path) {
  std::vector<int16_t> sound;
  std::vector<int16_t> sample(1);
  ReadWithFfmpeg(path, "-map 0:a -ac 1 -ar 8000 -f s16le", sample,
                 [&] { sound.push_back(sample[0]); });
  return sound;
}
