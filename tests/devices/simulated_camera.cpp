// A simulated camera with two channels of two streams each. The streams show a moving test picture
// with a clock and the numbers of channel and stream, and they play a tone. The clock changes its
// colour while the camera carries out a PTZ command. There are recordings of the last two hours,
// and the camera returns all data that it receives on a data channel. The program prints its port
// and runs until it receives SIGINT or SIGTERM.
#include <getopt.h>

#include <algorithm>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <future>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

#include "base/settings.h"
#include "test_devices/camera.h"
#include "test_devices/link_camera.h"
#include "test_devices/uidl_camera.h"
#include "test_devices/uidl_wire.h"
#include "test_support/room.h"

namespace {

using test_devices::ClipPointer;
using test_support::Colour;
using test_support::Picture;

constexpr char kUsage[] =
    "simulated_camera [--port N] [--user NAME] [--password TEXT] [--size WIDTHxHEIGHT] [--rate N]\n"
    "                 [--soup] [--link] [--fisheye] [--search]\n"
    "\n"
    "Simulates a camera with two channels. Each channel has two streams and recordings of the "
    "last\n"
    "two hours. The pictures show the numbers of the channel and the stream, and a clock, which\n"
    "changes its colour while the camera is being steered. The new colour appears after up to two\n"
    "seconds. Each playback begins with the clock at 0, even if it begins in the middle of a\n"
    "recording.\n"
    "\n"
    "  --port N            the port of the camera; by default any free port\n"
    "  --user NAME         the accepted user name; by default \"admin\"\n"
    "  --password TEXT     the accepted password; by default \"pw\"\n"
    "  --size WIDTHxHEIGHT the picture size of the main streams; by default 640x360\n"
    "  --rate N            pictures per second; by default 25\n"
    "  --soup              uses the protocol SOUP over TCP instead of the protocol bubble\n"
    "  --link              uses the protocol of the P2P link SDK (vlnk.h). The viewer only finds\n"
    "                      this camera at port 10000, so add --port 10000\n"
    "  --fisheye           shows a room from its ceiling through a fisheye lens\n"
    "  --search            gives the camera an id, by which it can be found on the local network\n";

struct Arguments {
  test_devices::CameraOptions camera;
  test_support::VideoOptions video;
  bool soup = false;
  bool link = false;
  bool fisheye = false;
  bool search = false;
};

bool ParseArguments(int argc, char** argv, Arguments& arguments) {
  const option options[] = {{"port", required_argument, nullptr, 'p'},
                            {"user", required_argument, nullptr, 'u'},
                            {"password", required_argument, nullptr, 'w'},
                            {"size", required_argument, nullptr, 's'},
                            {"rate", required_argument, nullptr, 'r'},
                            {"soup", no_argument, nullptr, 'o'},
                            {"link", no_argument, nullptr, 'l'},
                            {"fisheye", no_argument, nullptr, 'f'},
                            {"search", no_argument, nullptr, 'e'},
                            {"help", no_argument, nullptr, 'h'},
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
      case 'l':
        arguments.link = true;
        break;
      case 'f':
        arguments.fisheye = true;
        break;
      case 'e':
        arguments.search = true;
        break;
      default:
        return false;
    }
  }
  // The second stream has half the size, and its width and height must also be even.
  return optind == argc && video.framesPerSecond > 0 && video.width > 0 && video.height > 0 &&
         video.width % 4 == 0 && video.height % 4 == 0;
}

constexpr int kChannels = 2;
constexpr int kStreams = 2;

constexpr int kNoCommand = -1;

// Returns the colour of the clock, the numbers and the walking person. It shows which PTZ command
// is being carried out.
Colour GetCommandColour(int command) {
  constexpr Colour kColours[] = {{255, 255, 0}, {0, 255, 0},   {255, 0, 0},   {0, 160, 255},
                                 {255, 0, 255}, {255, 128, 0}, {0, 255, 255}, {160, 120, 255}};
  return command == kNoCommand ? Colour{255, 255, 255} : kColours[command % std::size(kColours)];
}

struct Source {
  int channel;
  int stream;
  test_support::VideoOptions video;
};

void PaintNumbers(Picture& picture, const Source& source, Colour colour) {
  const int unit = std::max(1, picture.height / 45);
  const int top = picture.height * 7 / 10;
  const int left = picture.width / 2 - 5 * unit;
  picture.Fill(left - unit, top - unit, 12 * unit, 9 * unit, {});
  test_support::PaintDigit(picture, source.channel, left, top, unit, colour);
  test_support::PaintDigit(picture, source.stream, left + 6 * unit, top, unit, colour);
}

// Paints a person who walks in a circle halfway between the middle and the walls, one round in ten
// seconds.
void PaintWalker(Picture& picture, int64_t ms, Colour colour) {
  const double angle = 2 * M_PI * static_cast<double>(ms) / 10'000;
  const int side = picture.height / 12;
  picture.Fill(
      picture.width / 2 + static_cast<int>(std::cos(angle) * picture.height / 4) - side / 2,
      picture.height / 2 + static_cast<int>(std::sin(angle) * picture.height / 4) - side / 2, side,
      side, colour);
}

ClipPointer MakeClip(const Source& source, bool fisheye, int command) {
  const Colour colour = GetCommandColour(command);
  if (!fisheye) {
    return test_devices::MakeClip(
        [&](Picture& picture, int frame, int64_t ms) {
          PaintTestPicture(picture, frame, ms);
          PaintClock(picture, ms, colour);
          PaintNumbers(picture, source, colour);
        },
        source.video);
  }
  const Picture room = test_support::RoomFromCeiling(source.video.width, source.video.height);
  return test_devices::MakeClip(
      [&](Picture& picture, int, int64_t ms) {
        picture = room;
        PaintWalker(picture, ms, colour);
      },
      source.video);
}

// The clips of all streams. The clips for each PTZ command are encoded when the command is first
// used.
class CameraClips {
 public:
  CameraClips(const test_support::VideoOptions& video, bool fisheye) : fisheye_(fisheye) {
    std::vector<std::future<ClipPointer>> clips;
    for (int channel = 0; channel < kChannels; ++channel) {
      for (int stream = 0; stream < kStreams; ++stream) {
        Source source{channel, stream, video};
        source.video.width >>= stream;
        source.video.height >>= stream;
        sources_.push_back(source);
        clips.push_back(std::async(std::launch::async, MakeClip, source, fisheye, kNoCommand));
      }
    }
    for (auto& clip : clips) defaultClips_.push_back(clip.get());
  }

  std::vector<test_devices::Streams> GetChannels() const {
    std::vector<test_devices::Streams> channels(kChannels);
    for (size_t i = 0; i < sources_.size(); ++i) {
      channels[sources_[i].channel].push_back(defaultClips_[i]);
    }
    return channels;
  }

  // Returns the clip that a stream shows while a PTZ command is being carried out. Until this clip
  // has been encoded, returns "defaultClip", the stream's usual clip. Called on the threads of the
  // cameras.
  ClipPointer GetClipForCommand(const ClipPointer& defaultClip, int command) {
    const std::lock_guard lock(mutex_);
    auto& clip = commandClips_[{defaultClip, command}];
    if (!clip.valid()) {
      const auto i = std::ranges::find(defaultClips_, defaultClip) - defaultClips_.begin();
      clip = std::async(std::launch::async, MakeClip, sources_[i], fisheye_, command);
    }
    const bool isReady = clip.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    return isReady ? clip.get() : defaultClip;
  }

 private:
  const bool fisheye_;
  std::vector<Source> sources_;
  // The clip that each source shows while no PTZ command is being carried out.
  std::vector<ClipPointer> defaultClips_;
  std::mutex mutex_;
  // Guarded by mutex_:
  std::map<std::pair<ClipPointer, int>, std::shared_future<ClipPointer>> commandClips_;
};

std::vector<test_devices::Recording> MakeRecordings() {
  constexpr int64_t kLength = 600;
  const auto now = static_cast<int64_t>(base::WallClockMs() / 1000);
  std::vector<test_devices::Recording> recordings;
  for (int channel = 0; channel < kChannels; ++channel) {
    for (int64_t start = now - 12 * kLength; start < now; start += kLength) {
      recordings.push_back({.channel = channel, .start = start, .end = start + kLength});
    }
  }
  return recordings;
}

template <class Camera>
void RunCamera(const test_devices::CameraOptions& options, const sigset_t& endSignals) {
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
  if (!ParseArguments(argc, argv, arguments)) {
    std::fputs(kUsage, stderr);
    return 2;
  }
  // Block these signals in every thread, so that only sigwait in RunCamera receives them.
  sigset_t endSignals;
  sigemptyset(&endSignals);
  sigaddset(&endSignals, SIGINT);
  sigaddset(&endSignals, SIGTERM);
  pthread_sigmask(SIG_BLOCK, &endSignals, nullptr);

  constexpr int kLoopSeconds = 10;
  arguments.video.frames = kLoopSeconds * arguments.video.framesPerSecond;
  arguments.video.keyFrameDistance = arguments.video.framesPerSecond;
  arguments.camera.recordings = MakeRecordings();
  arguments.camera.echoesData = true;
  try {
    CameraClips clips(arguments.video, arguments.fisheye);
    arguments.camera.channels = clips.GetChannels();
    arguments.camera.chooseClip = [&](const ClipPointer& defaultClip, int command) {
      return clips.GetClipForCommand(defaultClip, command);
    };
    std::optional<test_devices::UidlCamera> searchableCamera;
    if (arguments.search) {
      const base::Settings& settings = base::settings();
      test_devices::SetUidlKey({settings.uidlKey.begin(), settings.uidlKey.end()});
      test_devices::CameraOptions options = arguments.camera;
      options.port = 0;
      searchableCamera.emplace(options, 0, settings.uidlSearchPort);
    }
    if (arguments.soup) {
      RunCamera<test_devices::SoupCamera>(arguments.camera, endSignals);
    } else if (arguments.link) {
      RunCamera<test_devices::LinkCamera>(arguments.camera, endSignals);
    } else {
      RunCamera<test_devices::BubbleCamera>(arguments.camera, endSignals);
    }
  } catch (const std::exception& error) {
    std::fprintf(stderr, "The camera can't start: %s\n", error.what());
    return 1;
  }
}
