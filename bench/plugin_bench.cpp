// plugin_bench: shows 16 simulated cameras in one embed, drawn without a graphics card. Prints how
// many pictures each window shows, how late the pictures are, and how long a page has to wait for a
// response.
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <ctime>
#include <future>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "browser/host.h"
#include "browser/main_loop.h"
#include "test_devices/camera.h"

namespace {

using base::Clock;
using Milliseconds = std::chrono::duration<double, std::milli>;

constexpr int kColumns = 4;
constexpr int kCameras = kColumns * kColumns;
constexpr int kSixteenWindows = 6;  // the number of the split layout with 16 windows
constexpr int kPicturesPerSecond = 25;
constexpr std::chrono::seconds kDuration{10};
const pp::Size kEmbedSize(1280, 720);

test_support::VideoOptions MakeVideoOptions() {
  test_support::VideoOptions video;
  video.width = 640;
  video.height = 360;
  video.framesPerSecond = kPicturesPerSecond;
  video.frames = 10 * kPicturesPerSecond;
  return video;
}

struct Camera {
  explicit Camera(const test_devices::ClipPointer& clip) : device({.channels = {{clip}}}) {}

  test_devices::BubbleCamera device;
  // The time at which the camera sends its first frame. The other frames follow at the video's
  // frame rate.
  std::future<Clock::time_point> firstFrame;
  int shownFrame = -1;
  int shownPictures = 0;
};

// Reads the number of the frame that a window shows, or returns -1 if the window doesn't show the
// test picture. The number is painted into the lowest rows of the test picture.
//
// The test picture can be a little narrower than a quarter of the view. First, the split layout
// rounds the width of the view down to a multiple of 12 pixels. Then each window does the same with
// its own width.
int FrameNumber(const browser::Picture& view, int window) {
  const int cellWidth = view.width / 12 * 12 / kColumns;
  const int cellHeight = view.height / kColumns;
  const int left = window % kColumns * cellWidth;
  const int y = (window / kColumns + 1) * cellHeight - cellHeight / 30;
  test_support::Picture row(cellWidth / 12 * 12, 15);
  for (int x = 0; x < row.width; ++x) {
    const browser::Colour colour = view.At(left + x, y);
    row.Fill(x, row.height - 1, 1, 1, {colour.red, colour.green, colour.blue});
  }
  return test_support::ReadFrameNumber(row);
}

double Median(std::vector<double>& values) {
  if (values.empty()) return 0;
  std::ranges::nth_element(values, values.begin() + values.size() / 2);
  return values[values.size() / 2];
}

double MeasureIdleCorePercent(browser::Host& host) {
  constexpr int kSeconds = 3;
  host.WaitForPictures(5);
  const clock_t before = clock();
  host.RunUntil([] { return false; }, std::chrono::seconds(kSeconds));
  return 100.0 * (clock() - before) / CLOCKS_PER_SEC / kSeconds;
}

}  // namespace

int main() {
  // Parts of the plug-in log to standard output. Redirect this to standard error, and keep the
  // original standard output for the results.
  std::FILE* const results = fdopen(dup(STDOUT_FILENO), "w");
  dup2(STDERR_FILENO, STDOUT_FILENO);

  const test_support::VideoOptions video = MakeVideoOptions();
  const auto clip = test_devices::MakeClip(test_support::PaintTestPicture, video);
  std::vector<std::unique_ptr<Camera>> cameras;
  for (int i = 0; i < kCameras; ++i) cameras.push_back(std::make_unique<Camera>(clip));

  Clock::time_point requestTime;
  std::vector<double> answerMs;
  browser::Host host({.size = kEmbedSize, .onEvent = [&](const browser::Event& event) {
                        if (event.Name() != "onGetcuriseselectIndex") return;
                        answerMs.push_back(Milliseconds(Clock::now() - requestTime).count());
                      }});
  host.SendCommand("splitscreen", {{"mode", kSixteenWindows}});
  const double idlePercent = MeasureIdleCorePercent(host);
  for (int i = 0; i < kCameras; ++i) {
    Camera& camera = *cameras[i];
    camera.firstFrame = std::async(std::launch::async, [&camera] {
      camera.device.WaitForRequest("open channel");
      return Clock::now();
    });
    host.SendCommand("connectvideo",
                     {{"connstr", "127.0.0.1:" + std::to_string(camera.device.port())},
                      {"verify", "admin:pw"},
                      {"winindex", i}});
  }
  std::vector<Clock::time_point> firstFrames;
  for (const auto& camera : cameras) firstFrames.push_back(camera->firstFrame.get());
  host.WaitForPictures(60);

  // Send requests as a page would. The response time includes the time that a message waits in the
  // main thread's queue.
  std::jthread page([&](const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      std::this_thread::sleep_for(base::milliseconds(50));
      browser::mainLoop().Post([&, now = Clock::now()] {
        requestTime = now;
        host.SendCommand("getcuriseselectIndex");
      });
    }
  });

  std::vector<double> delayMs;
  int draws = 0;
  const clock_t processorStart = clock();
  const auto start = Clock::now();
  while (Clock::now() < start + kDuration) {
    const browser::Picture view = host.WaitForNextPicture();
    const auto now = Clock::now();
    ++draws;
    for (int i = 0; i < kCameras; ++i) {
      const int frame = FrameNumber(view, i);
      if (frame < 0 || frame == std::exchange(cameras[i]->shownFrame, frame)) continue;
      ++cameras[i]->shownPictures;
      // The camera repeats its clip, so the age of a picture is known only within one repetition.
      const double clipMs = 1000.0 * video.frames / kPicturesPerSecond;
      const double age =
          Milliseconds(now - firstFrames[i]).count() - 1000.0 * frame / kPicturesPerSecond;
      delayMs.push_back(std::fmod(age, clipMs));
    }
  }
  const double seconds = Milliseconds(Clock::now() - start).count() / 1000;
  const double processorSeconds = double(clock() - processorStart) / CLOCKS_PER_SEC;
  page.request_stop();
  page.join();

  std::fprintf(results, "%d cameras of %dx%d at %d pictures a second in %dx%d, for %.0f s\n",
               kCameras, video.width, video.height, kPicturesPerSecond, kEmbedSize.width(),
               kEmbedSize.height(), seconds);
  std::fprintf(results, "draws a second:                      %6.1f\n", draws / seconds);
  std::fprintf(results, "pictures a second, by window:       ");
  for (const auto& camera : cameras) {
    std::fprintf(results, " %.1f", camera->shownPictures / seconds);
  }
  std::fprintf(results, "\nfrom the camera to the surface, ms:  %6.1f (median)\n", Median(delayMs));
  const double slowest = answerMs.empty() ? 0 : std::ranges::max(answerMs);
  std::fprintf(results, "an answer to the page, ms:           %6.1f (median), %.1f (slowest)\n",
               Median(answerMs), slowest);
  std::fprintf(results, "processor time, cameras included:    %6.1f %% of a core\n",
               100 * processorSeconds / seconds);
  std::fprintf(results, "before, with nothing to show:        %6.1f %% of a core\n", idlePercent);
}
