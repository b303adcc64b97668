// Tests the module with an application in C++ that plays an RTSP stream. The pictures must be
// cropped to the circle of the camera's fisheye lens.
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <thread>

#include "media_player.h"

namespace {

constexpr int kDiameter = 600;  // the diameter of the lens circle, in pictures of 1280 x 720 pixels

std::atomic<bool> isCropped = false;

void OnFrame(int width, int height, unsigned char* rgba, int, bool, int, int, void*, void*) {
  const unsigned char* const leftEdge = rgba + 4 * (width * (height / 2) + 8);
  if (std::abs(width - kDiameter) < 5 && std::abs(height - kDiameter) < 5 && leftEdge[0] > 180)
    isCropped = true;
}

}  // namespace

// The arguments are the path of the RTSP server's script and the path of the video that it streams.
int main(int argc, char** argv) {
  if (argc != 3) return 2;
  const std::string command = std::string("python3 ") + argv[1] + " " + argv[2];
  std::FILE* const server = popen(command.c_str(), "r");
  int port = 0;
  if (!server || std::fscanf(server, "%d", &port) != 1) return 2;
  const std::string url = "rtsp://127.0.0.1:" + std::to_string(port) + "/live";
  {
    KEPlayer player(nullptr, nullptr, 0);
    player.onFrame = OnFrame;
    player.EnableCrop(true);
    if (!player.PlayFile(url.c_str(), false, false, true, 1, 0, nullptr)) return 1;
    while (!isCropped) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    std::printf("%d x %d of the stream are shown\n", player.VideoWidth(), player.VideoHeight());
  }
  pclose(server);
  return 0;
}
