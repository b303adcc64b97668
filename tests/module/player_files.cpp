// player_files RECORDING VIDEO: creates two files for other tests. RECORDING is a device's
// recording. VIDEO is H.264 video from a fisheye lens, whose circle has a radius of 300 pixels.
#include <cmath>
#include <fstream>

#include "test_support/device_recording.h"

int main(int argc, char** argv) {
  if (argc != 3) return 2;
  std::ofstream(argv[1], std::ios::binary) << test_support::DeviceRecording().FileContents();

  constexpr int kRadius = 300;
  const auto paint = [](test_support::Picture& picture, int, int64_t) {
    for (int y = -kRadius; y < kRadius; ++y) {
      const int halfWidth = std::sqrt(kRadius * kRadius - y * y);
      picture.Fill(600 - halfWidth, 360 + y, 2 * halfWidth, 1, {220, 220, 220});
    }
  };
  std::ofstream video(argv[2], std::ios::binary);
  for (const auto& unit : test_support::EncodeVideo(
           paint, {.width = 1280, .height = 720, .frames = 250, .keyFrameDistance = 25}))
    video.write(reinterpret_cast<const char*>(unit.data.data()), unit.data.size());
  return video.good() ? 0 : 1;
}
