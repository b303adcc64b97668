// Tests that the plug-in uses little time and memory when there is nothing to do.
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "page.h"

using namespace std::chrono_literals;

namespace {

TEST(Idle, EmbedSleeps) {
  constexpr int kSeconds = 2;
  browser::Host host({.size = {1280, 720}});
  // The split layout doesn't show this window.
  const test_devices::BubbleCamera camera({.liveSpeed = 4});
  ASSERT_NE(ShowLiveVideo(host, camera, 4), "");
  // A continuous animation in the hidden window is the hard case. If it caused new pictures, the
  // embed would wake up for each of them.
  host.SendCommand("startanimation", {{"srcindex", 4}, {"loop", 1}, {"ez", 1}, {"anitype", 2}});
  // Lets the work of connecting and of the first frames pass before the measurement begins.
  host.RunUntil([] { return false; }, 500ms);
  const auto countWakeUps = [] {
    rusage usage{};
    // Counts for the calling thread alone, which also runs the host, how often it gave up the
    // processor to wait for something. Each of these waits ends with a wake-up.
    getrusage(RUSAGE_THREAD, &usage);
    return usage.ru_nvcsw;
  };
  const long before = countWakeUps();
  host.RunUntil([] { return false; }, std::chrono::seconds(kSeconds));
  // The division drops the fraction, so 39 wake-ups in 2 s count as 19 and pass, while 40 fail.
  EXPECT_LT((countWakeUps() - before) / kSeconds, 20);
}

// Returns the processor time of each decode thread in milliseconds.
std::map<std::string, double> MeasureDecodeTimes() {
  std::map<std::string, double> times;
  // Linux lists each thread of the process here. "comm" contains its name, and the first number in
  // "schedstat" is the time it has run, in nanoseconds.
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    std::string name;
    std::ifstream(thread.path() / "comm") >> name;
    double nanoseconds = 0;
    std::ifstream(thread.path() / "schedstat") >> nanoseconds;
    // The threads share one name, so the thread number is the key.
    if (name == "conn_decode") times[thread.path().filename()] = nanoseconds / 1e6;
  }
  return times;
}

TEST(Idle, HiddenVideoIsNotDecoded) {
  const test_devices::Streams streams = {
      test_devices::MakeClip(test_support::PaintTestPicture, {.width = 1280, .height = 720})};
  test_devices::BubbleCamera hiddenCamera({.channels = {streams}});
  test_devices::BubbleCamera visibleCamera({.channels = {streams}});
  browser::Host host({.size = kFourWindows});
  ASSERT_NE(ShowLiveVideo(host, hiddenCamera, 0), "");
  // This camera takes over window 0. The first one stays connected but is no longer visible.
  ASSERT_NE(ShowLiveVideo(host, visibleCamera, 0), "");
  host.RunUntil([] { return false; }, 500ms);
  const auto before = MeasureDecodeTimes();
  host.RunUntil([] { return false; }, 2000ms);
  std::vector<double> times;
  // Uses just the time since the first measurement. A decode thread that was started in between
  // would make at() throw.
  for (const auto& [thread, time] : MeasureDecodeTimes()) times.push_back(time - before.at(thread));
  const auto [min, max] = std::ranges::minmax(times);
  // Compares the two threads with each other, so the speed of the computer doesn't matter. With a
  // single thread, both values would be equal and the test would fail.
  EXPECT_LT(3 * min, max);
}

double GetMegabytesInUse() {
  // The file gives sizes in memory pages. With pages of 4096 bytes, 50,000 resident pages are
  // 204.8 MB.
  double size = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> size >> resident;
  return resident * getpagesize() / 1e6;
}

TEST(Idle, ClosedCamerasReleaseTheirMemory) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "sanitizers don't return freed memory";
#endif
  constexpr int kCameras = 16;
  constexpr int kSixteenWindows = 6;  // the layout with 16 windows
  const test_devices::Streams streams = {
      test_devices::MakeClip(test_support::PaintTestPicture, {.width = 1920, .height = 1080})};
  const test_devices::BubbleCamera camera({.channels = {streams}});
  browser::Host host({.size = {1280, 720}});
  host.SendCommand("splitscreen", {{"mode", kSixteenWindows}});
  // The first pictures allocate memory that stays in use. They must be drawn before the starting
  // value is read.
  host.WaitForPictures(2);
  const double before = GetMegabytesInUse();
  std::vector<std::string> conns;
  for (int window = 0; window < kCameras; ++window) {
    conns.push_back(ShowLiveVideo(host, camera, window));
    ASSERT_NE(conns.back(), "");
  }
  // Makes sure that the cameras need much memory at all. Without this check, the test would also
  // pass if they had never shown anything.
  EXPECT_GT(GetMegabytesInUse(), before + 300);
  for (const std::string& conn : conns) host.SendCommand("disconnect", {{"conn", conn}});
  // The memory is released a little later than the commands return, so the value is read
  // repeatedly. Up to 150 MB may remain.
  EXPECT_TRUE(host.RunUntil([&] { return GetMegabytesInUse() < before + 150; }))
      << GetMegabytesInUse() - before;
}

}  // namespace
