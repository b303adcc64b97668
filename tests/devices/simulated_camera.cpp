// simulated_camera: a camera on loopback that shows a moving test picture with a clock and a tone,
// and has recordings of the last two hours. Prints its port and runs until it gets SIGINT or
// SIGTERM.
#include <getopt.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <exception>

#include "test_devices/camera.h"

namespace {

constexpr char kUsage[] =
    "simulated_camera [--port N] [--user NAME] [--password TEXT] [--size WIDTHxHEIGHT] [--rate N]\n"
    "                 [--soup]\n"
    "The defaults are a free port, admin, pw, 640x360 and 25 pictures a second. --soup speaks "
    "SOUP\n"
    "over TCP instead of the bubble protocol.\n";

struct Arguments {
  test_devices::CameraOptions camera;
  test_support::VideoOptions video;
  bool soup = false;
};

bool Parse(int argc, char** argv, Arguments& arguments) {
  const option options[] = {{"port", required_argument, nullptr, 'p'},
                            {"user", required_argument, nullptr, 'u'},
                            {"password", required_argument, nullptr, 'w'},
                            {"size", required_argument, nullptr, 's'},
                            {"rate", required_argument, nullptr, 'r'},
                            {"soup", no_argument, nullptr, 'o'},
                            {}};
  test_support::VideoOptions& video = arguments.video;
  for (int name; (name = getopt_long(argc, argv, "", options, nullptr)) != -1;) {
    switch (name) {
      case 'p':
        arguments.camera.port = static_cast<uint16_t>(std::atoi(optarg));
        break;
      case 'u':
        arguments.camera.user = optarg;
        break;
      case 'w':
        arguments.camera.password = optarg;
        break;
      case 's':
        if (std::sscanf(optarg, "%dx%d", &video.width, &video.height) != 2) return false;
        break;
      case 'r':
        video.framesPerSecond = std::atoi(optarg);
        break;
      case 'o':
        arguments.soup = true;
        break;
      default:
        return false;
    }
  }
  return optind == argc && video.framesPerSecond > 0 && video.width > 0 && video.height > 0 &&
         video.width % 2 == 0 && video.height % 2 == 0;
}

std::vector<test_devices::Recording> LastTwoHours() {
  constexpr int64_t kLength = 600;
  const auto now = static_cast<int64_t>(base::WallClockMs() / 1000);
  std::vector<test_devices::Recording> recordings;
  for (int64_t start = now - 12 * kLength; start < now; start += kLength)
    recordings.push_back({.start = start, .end = start + kLength});
  return recordings;
}

template <class Camera>
void Serve(const test_devices::CameraOptions& options, const sigset_t& endSignals) {
  const Camera camera(options);
  std::printf("%d\n", camera.port());
  std::fflush(stdout);
  int signal = 0;
  sigwait(&endSignals, &signal);
}

}  // namespace

int main(int argc, char** argv) {
  Arguments arguments;
  arguments.video.width = 640;
  arguments.video.height = 360;
  if (!Parse(argc, argv, arguments)) {
    std::fputs(kUsage, stderr);
    return 2;
  }
  // Blocked in every thread, so that they reach the wait below.
  sigset_t endSignals;
  sigemptyset(&endSignals);
  sigaddset(&endSignals, SIGINT);
  sigaddset(&endSignals, SIGTERM);
  pthread_sigmask(SIG_BLOCK, &endSignals, nullptr);

  constexpr int kLoopSeconds = 10;
  arguments.video.frames = kLoopSeconds * arguments.video.framesPerSecond;
  arguments.video.keyFrameDistance = arguments.video.framesPerSecond;
  arguments.camera.recordings = LastTwoHours();
  try {
    arguments.camera.channels = {
        {test_devices::MakeClip(test_support::PaintTestPicture, arguments.video)}};
    if (arguments.soup) {
      Serve<test_devices::SoupCamera>(arguments.camera, endSignals);
    } else {
      Serve<test_devices::BubbleCamera>(arguments.camera, endSignals);
    }
  } catch (const std::exception& error) {
    std::fprintf(stderr, "The camera can't start: %s\n", error.what());
    return 1;
  }
}
