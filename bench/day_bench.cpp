// day_bench [MINUTES [SEED]]: a long-term test that does within minutes what a guard does in a day.
// A page with 64 windows shows simulated cameras over all kinds of device links at the same time.
// Meanwhile the test randomly disconnects and changes cameras, records, searches and plays back
// video, and creates and destroys embeds.
//
// Prints a line every minute. It contains the numbers that must not grow over time (threads, file
// descriptors and memory), the processor time, the slowest response to the page, the number of
// windows that show moving video, and the number of recorded files that can't be played completely.
//
// day_bench connects [COUNT [SECONDS [NAME]]]: connects to a camera of each kind up to COUNT times,
// for at most SECONDS. Prints how many threads and descriptors and how much memory remain in use
// afterwards. With NAME, tests only the cameras whose address begins with NAME.
#include <malloc.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <future>
#include <memory>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "base/settings.h"
#include "base/thread.h"
#include "browser/host.h"
#include "browser/main_loop.h"
#include "device_link/cloud/hole_and_relay.h"
#include "test_devices/camera.h"
#include "test_devices/link_camera.h"
#include "test_devices/udp_peer.h"
#include "test_devices/uidl_camera.h"
#include "test_punched/punched_device.h"
#include "test_punched/rux_device.h"
#include "test_rux/test_relay.h"

namespace {

using base::Clock;
using namespace std::chrono_literals;

constexpr int kColumns = 8;
constexpr int kWindows = kColumns * kColumns;
constexpr size_t kDirectCameras = 16;
constexpr int kSixtyFourWindows = 12;  // the number of the split layout with 64 windows
constexpr int kStart = 1'700'000'000;
constexpr test_devices::Recording kRecording{.start = kStart, .end = kStart + 600};
const pp::Size kEmbedSize(1280, 720);

// --- The cameras, one class for each kind of device link

class Camera {
 public:
  virtual ~Camera() = default;
  virtual std::string Address() const = 0;
  virtual void SetFaults(const test_devices::Faults& faults) = 0;
  virtual void DropLinks() = 0;
  virtual bool AcceptsManyClients() const { return true; }
};

// Returns the options of all cameras. Each camera sends H.264 in its first stream and HEVC in its
// second one.
test_devices::CameraOptions MakeCameraOptions() {
  static const test_devices::ClipPointer hevc = test_devices::MakeClip(
      test_support::PaintTestPicture, {.codec = test_support::VideoCodec::kHevc});
  return {.channels = {{test_devices::GetTestStreams()[0], hevc}},
          .recordings = {kRecording},
          .dataAnswer = R"({"ok":1})"};
}

template <class Device>
class DirectCamera : public Camera {
 public:
  std::string Address() const override { return "127.0.0.1:" + std::to_string(device_.port()); }
  void SetFaults(const test_devices::Faults& faults) override { device_.SetFaults(faults); }
  void DropLinks() override { device_.DropLinks(); }

 private:
  Device device_{MakeCameraOptions()};
};

class RelayedCamera : public Camera {
 public:
  RelayedCamera() {
    base::Settings settings = base::settings();
    settings.relayProxyHost = "127.0.0.1";
    settings.relayProxyPort = device_.port();
    base::SetSettings(settings);
  }
  std::string Address() const override { return kId; }
  void SetFaults(const test_devices::Faults& faults) override { device_.SetFaults(faults); }
  void DropLinks() override { device_.DropLinks(); }

 private:
  static constexpr char kId[] = "relayed-camera-0001";
  static test_devices::CameraOptions RelayOptions() {
    test_devices::CameraOptions options = MakeCameraOptions();
    options.relayedId = kId;
    return options;
  }

  test_devices::RelayCamera device_{RelayOptions()};
};

class P2pLinkCamera : public Camera {
 public:
  P2pLinkCamera() {
    base::Settings settings = base::settings();
    settings.linkSearchPort = network_.port();
    base::SetSettings(settings);
  }
  std::string Address() const override { return "12345678"; }
  void SetFaults(const test_devices::Faults& faults) override { device_.SetFaults(faults); }
  void DropLinks() override { device_.DropLinks(); }

 private:
  test_devices::LinkCamera device_{MakeCameraOptions()};
  const std::string port_ = std::to_string(device_.port());
  test_devices::UdpPeer network_{[this](const std::string&) {
    return R"({"sn":"MODEL_12345678","ip":"127.0.0.1","max_ch":1,"udpport":)" + port_ +
           R"(,"tcpport":)" + port_ + "}";
  }};
};

constexpr int kLossInterval = 20;  // some links lose every 20th datagram

class UidlCamera : public Camera {
 public:
  UidlCamera() { device_.device().MakeClientsSearchHere(); }
  std::string Address() const override { return test_devices::UidlDevice::kUid; }
  void SetFaults(const test_devices::Faults& faults) override {
    device_.camera().SetFaults(faults);
  }
  void DropLinks() override { device_.camera().DropLinks(); }
  bool AcceptsManyClients() const override { return false; }

 private:
  test_devices::UidlCamera device_{MakeCameraOptions(), kLossInterval};
};

std::string FindBetween(const std::string& text, const std::string& before,
                        const std::string& after) {
  const size_t at = text.find(before);
  if (at == text.npos) return {};
  const size_t begin = at + before.size();
  return text.substr(begin, text.find(after, begin) - begin);
}

// A camera behind a router. The cloud connects it with its clients, either by hole punching or
// through a relay.
class CloudCamera : public Camera {
 public:
  CloudCamera(std::string id, device_link::cloud::TransferMethod method, bool isRelayed)
      : id_(std::move(id)), method_(method), isRelayed_(isRelayed) {}
  ~CloudCamera() override { clientLink_ = nullptr; }

  std::string Address() const override { return id_; }
  void SetFaults(const test_devices::Faults& faults) override { device_.SetFaults(faults); }
  void DropLinks() override { device_.DropLinks(); }
  bool AcceptsManyClients() const override { return false; }

  // Returns the cloud's response to a client's request. Returns an empty string if the client
  // requests the other method of connecting. Each request contains a random number, the "tick". If
  // a client repeats a request, the number stays the same.
  std::string AnswerClient(const std::string& request) {
    const std::string tick = FindBetween(request, "<tick>", "</tick>");
    if (FindBetween(request, "<cmd>", "</cmd>") != (isRelayed_ ? "20011" : "20101")) return {};
    if (tick != lastTick_) {
      lastTick_ = tick;
      base::RunInBackground([previousLink = std::exchange(clientLink_, nullptr)] {});
      port_ = ConnectToClient(FindBetween(request, "<channelname>", "</channelname>"));
    }
    const std::string port = std::to_string(port_);
    return "<yora ver=\"1.0\"><head><cmd>" + std::string(isRelayed_ ? "21011" : "21101") +
           "</cmd><tick>" + tick + "</tick></head><dvrip>127.0.0.1</dvrip><dvrport>" + port +
           "</dvrport><turnserver>127.0.0.1:" + port + "</turnserver><transfer>" +
           std::to_string(method_) + "</transfer></yora>";
  }

 private:
  // Opens the camera's side of the connection and returns the port to which the client must
  // connect.
  uint16_t ConnectToClient(const std::string& channelName) {
    if (method_ == device_link::cloud::kReliableUdp) {
      const auto endpoint =
          std::make_shared<device_link::PunchedDevice>(device_.port(), isRelayed_, kLossInterval);
      clientLink_ = endpoint;
      return endpoint->port();
    }
    const auto version = static_cast<rux::Version>(method_);
    if (isRelayed_ && !relay_) relay_ = std::make_unique<rux::TestRelay>(version, kLossInterval);
    const auto endpoint = std::make_shared<device_link::RuxDevice>(
        device_.port(), version, relay_ ? std::optional(relay_->address()) : std::nullopt);
    clientLink_ = endpoint;
    if (!relay_) return endpoint->port();
    endpoint->OpenChannel(channelName);
    return ntohs(relay_->address().sin_port);
  }

  const std::string id_;
  const device_link::cloud::TransferMethod method_;
  const bool isRelayed_;
  test_devices::SoupCamera device_{MakeCameraOptions()};
  // Used only by the cloud's thread:
  std::string lastTick_;  // the tick of the newest request, to recognise repeated requests
  std::unique_ptr<rux::TestRelay> relay_;
  std::shared_ptr<void> clientLink_;  // the camera's side of the connection to the newest client
  uint16_t port_ = 0;
};

class Cloud {
 public:
  Cloud() {
    base::Settings settings = base::settings();
    settings.gatewayHost = "127.0.0.1";
    settings.gatewayPort = gateway_.port();
    settings.cloudServerPort = server_.port();
    base::SetSettings(settings);
  }
  std::vector<std::shared_ptr<CloudCamera>> cameras() const { return cameras_; }

 private:
  std::string Answer(const std::string& request) const {
    // Send reports back unchanged, which acknowledges them.
    if (request.find("<session>") != request.npos) return request;
    for (const auto& camera : cameras_) {
      if (FindBetween(request, "<id>", "</id>") == camera->Address()) {
        return camera->AnswerClient(request);
      }
    }
    return {};
  }

  const std::vector<std::shared_ptr<CloudCamera>> cameras_ = [] {
    using namespace device_link::cloud;
    std::vector<std::shared_ptr<CloudCamera>> cameras;
    for (const auto& [name, method] :
         {std::pair{"rudp", kReliableUdp}, {"rux1", kRux}, {"rux2", kRux2}}) {
      for (const bool isRelayed : {false, true}) {
        cameras.push_back(std::make_shared<CloudCamera>(
            name + std::string(isRelayed ? "-relay-camera" : "-hole-camera-"), method, isRelayed));
      }
    }
    return cameras;
  }();
  const test_devices::UdpPeer gateway_{[](const std::string& request) {
    return "<yora ver=\"1.0\"><head><cmd>81001</cmd><tick>" +
           FindBetween(request, "<tick>", "</tick>") + "</tick></head><ip>127.0.0.1</ip></yora>";
  }};
  const test_devices::UdpPeer server_{
      [this](const std::string& request) { return Answer(request); }};
};

// Creates the cameras. Those that accept many clients come first.
std::vector<std::shared_ptr<Camera>> MakeCameras(const Cloud& cloud) {
  base::Settings settings = base::settings();
  settings.lanBroadcast = "127.0.0.1";
  base::SetSettings(settings);
  std::vector<std::shared_ptr<Camera>> cameras;
  while (cameras.size() < kDirectCameras) {
    cameras.push_back(std::make_unique<DirectCamera<test_devices::BubbleCamera>>());
    cameras.push_back(std::make_unique<DirectCamera<test_devices::SoupCamera>>());
  }
  cameras.push_back(std::make_unique<RelayedCamera>());
  cameras.push_back(std::make_unique<P2pLinkCamera>());
  cameras.push_back(std::make_unique<UidlCamera>());
  for (const auto& camera : cloud.cameras()) cameras.push_back(camera);
  return cameras;
}

// --- Measuring the resources that the process uses

int CountEntries(const char* folder) {
  const std::filesystem::directory_iterator entries(folder), end;
  return static_cast<int>(std::distance(entries, end));
}

// Returns how much memory the process uses. Excludes free memory, which the browser returns to the
// system once a minute, and the pages of mapped files, which the system loads and discards as it
// likes.
double GetUsedMegabytes() {
  malloc_trim(0);
  long total = 0, resident = 0, fileBacked = 0;
  std::ifstream("/proc/self/statm") >> total >> resident >> fileBacked;
  return static_cast<double>(resident - fileBacked) * sysconf(_SC_PAGESIZE) / 1e6;
}

double GetProcessorSeconds() {
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  const auto seconds = [](const timeval& time) { return time.tv_sec + time.tv_usec / 1e6; };
  return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

// --- The page

class Day {
 public:
  explicit Day(unsigned seed) : random_(seed) {
    host_.SendCommand("splitscreen", {{"mode", kSixtyFourWindows}});
  }

  void Run(std::chrono::minutes duration, std::FILE* results) {
    for (int window = 0; window < kWindows; ++window) Show(window, GetUsualCamera(window));
    std::fprintf(
        results,
        "minute  moving  of  answer ms  cores  threads  descriptors   MB  files  broken\n");
    const auto end = Clock::now() + duration;
    for (int minute = 1; Clock::now() < end; ++minute) {
      const double before = GetProcessorSeconds();
      const auto start = Clock::now();
      slowestMs_ = 0;
      while (Clock::now() < start + 55s) {
        DoSomethingRandom();
        host_.RunUntil([] { return false; }, 400ms);
        MeasureResponseTime();
        // Discard the console's lines, which would use more and more memory.
        host_.TakeConsoleLines();
      }
      const double cores = (GetProcessorSeconds() - before) /
                           std::chrono::duration<double>(Clock::now() - start).count();
      RestoreNormalView();
      const int moving = CountMovingWindows();
      const PlaybackResult played = PlayRecordings();
      std::fprintf(results, "%6d  %6d  %2d  %9.0f  %5.2f  %7d  %11d  %3.0f  %5d  %6d\n", minute,
                   moving, kWindows, slowestMs_, cores, CountEntries("/proc/self/task"),
                   CountEntries("/proc/self/fd"), GetUsedMegabytes(), played.files, played.broken);
      std::fflush(results);
    }
    std::filesystem::remove(folder_ + "/picture.png");
    // This fails if the folder contains broken files, which are kept.
    std::error_code ignoredError;
    std::filesystem::remove(folder_, ignoredError);
  }

  void ConnectOften(int count, std::chrono::seconds limit, std::string_view name,
                    std::FILE* results) {
    std::fprintf(results, "connects  threads  descriptors  MB  camera\n");
    for (size_t camera = 0; camera < cameras_.size(); ++camera) {
      // Skip the other direct cameras, which are of the same kinds as the first two.
      if (camera > 1 && camera < kDirectCameras) continue;
      if (!cameras_[camera]->Address().starts_with(name)) continue;
      // The first connections create objects that exist until the process ends. Don't count these.
      ConnectAll(camera, 2s);
      const Usage before = MeasureUsageAtRest();
      const auto end = Clock::now() + limit;
      int connects = 0;
      while (connects < count && Clock::now() < end) connects += ConnectAll(camera);
      const Usage after = MeasureUsageAtRest();
      std::fprintf(results, "%8d  %+7d  %+11d  %+.1f  %s\n", connects,
                   after.threads - before.threads, after.descriptors - before.descriptors,
                   after.megabytes - before.megabytes, cameras_[camera]->Address().c_str());
      std::fflush(results);
    }
  }

 private:
  struct Usage {
    int threads = CountEntries("/proc/self/task");
    int descriptors = CountEntries("/proc/self/fd");
    double megabytes = GetUsedMegabytes();
  };

  // Waits until closed connections have released their resources in the background, then measures
  // the usage.
  Usage MeasureUsageAtRest() {
    host_.RunUntil([] { return false; }, 8s);
    return {};
  }

  // Connects windows to the camera and disconnects them again. Returns how many have shown a
  // picture.
  int ConnectAll(size_t camera, base::milliseconds duration = 0s) {
    const int windows = cameras_[camera]->AcceptsManyClients() ? 16 : 1;
    firstFrames_ = 0;
    for (int window = 0; window < windows; ++window) Show(window, camera);
    host_.RunUntil([&] { return firstFrames_ == windows; }, 20s);
    host_.RunUntil([] { return false; }, duration);
    for (int window = 0; window < windows; ++window) Disconnect(window);
    return firstFrames_;
  }

  void Disconnect(int window) {
    std::string& conn = windows_[window].conn;
    if (!conn.empty()) host_.SendCommand("disconnect", {{"conn", conn}});
    conn.clear();
  }

  struct Window {
    size_t camera = 0;
    std::string conn;
    bool isRecording = false;
  };

  // Returns the camera that a window normally shows. A camera that accepts only one client is shown
  // in only one window.
  size_t GetUsualCamera(int window) const {
    const size_t number = window;
    return number < cameras_.size() ? number : number % sharedCameraCount_;
  }
  size_t ChooseCamera(int window) {
    const size_t usual = GetUsualCamera(window);
    return usual < sharedCameraCount_ ? Random(static_cast<int>(sharedCameraCount_)) : usual;
  }

  int Random(int below) { return std::uniform_int_distribution(0, below - 1)(random_); }

  void Show(int window, size_t camera) {
    Disconnect(window);
    connectingWindow_ = window;
    host_.SendCommand(
        "connectvideo",
        {{"connstr", cameras_[camera]->Address()}, {"verify", "admin:pw"}, {"winindex", window}});
    Window& state = windows_[window];
    state.camera = camera;
    state.isRecording = false;
    // Handle the event "OnBeforeConnect" now. It contains the connection's handle, which the next
    // commands for this window need.
    host_.RunDueTasks();
  }

  void HandleEvent(const browser::Event& event) {
    if (event.embed != 0) return;
    if (event.Name() == "OnBeforeConnect") {
      windows_[connectingWindow_].conn = event.values.Get("conn").AsString();
    } else if (event.Name() == "OnFirstFrame") {
      ++firstFrames_;
    } else if (event.Name() == "onGetcuriseselectIndex") {
      const auto waited = Clock::now() - requestTime_;
      slowestMs_ = std::max(slowestMs_, std::chrono::duration<double, std::milli>(waited).count());
    }
  }

  // Sends a request as a page would. The response time includes the time that the message waits in
  // the main thread's queue.
  void MeasureResponseTime() {
    browser::mainLoop().Post([this, now = Clock::now()] {
      requestTime_ = now;
      host_.SendCommand("getcuriseselectIndex");
    });
  }

  void DoSomethingRandom() {
    const int window = Random(kWindows);
    Window& state = windows_[window];
    Camera& camera = *cameras_[Random(static_cast<int>(cameras_.size()))];
    switch (Random(12)) {
      case 0:
        camera.SetFaults({.sendsNothing = true, .reversesStreams = Random(2) == 1});
        faulty_.insert(&camera);
        break;
      case 1:
        camera.DropLinks();
        break;
      case 2:
        if (!faulty_.empty()) Repair(**faulty_.begin());
        break;
      case 3:
      case 4:
        Show(window, ChooseCamera(window));
        break;
      case 5:
        host_.SendCommand("changestreammode",
                          {{"conn", state.conn}, {"winindex", window}, {"streamid", Random(2)}});
        break;
      case 6:
        host_.SendCommand("searchrecord",
                          {{"conn", state.conn}, {"starttime", kStart}, {"endtime", kStart + 600}});
        break;
      case 7:
        host_.SendCommand("startplayback", {{"conn", state.conn},
                                            {"winIndex", window},
                                            {"starttime", kStart},
                                            {"endtime", kStart + 600}});
        break;
      case 8:
        host_.SendCommand("senddata", {{"conn", state.conn}, {"data", "{}"}});
        host_.SendCommand("ptzctrl", {{"conn", state.conn}, {"type", 3}});
        break;
      case 9:
        state.isRecording = !state.isRecording;
        host_.SendCommand(state.isRecording ? "startrecord" : "stoprecord",
                          {{"conn", state.conn},
                           {"filename", folder_ + "/" + std::to_string(recordings_++) +
                                            (Random(2) == 0 ? ".mov" : ".avi")}});
        break;
      case 10:
        host_.SendCommand("capturepicture",
                          {{"conn", state.conn}, {"filename", folder_ + "/picture.png"}});
        host_.SendCommand("switchmode", {{"winIndex", window}, {"mode", Random(10)}});
        break;
      case 11: {
        const int embed = host_.CreateEmbed();
        host_.SendCommand("connectvideo",
                          {{"connstr", cameras_[ChooseCamera(0)]->Address()},
                           {"verify", "admin:pw"},
                           {"winindex", 0}},
                          embed);
        host_.RunUntil([] { return false; }, 300ms);
        host_.DestroyEmbed(embed);
        break;
      }
    }
  }

  void Repair(Camera& camera) {
    camera.SetFaults({});
    camera.DropLinks();
    faulty_.erase(&camera);
  }

  // Ends all simulated faults and connects every window to its usual camera again.
  void RestoreNormalView() {
    while (!faulty_.empty()) Repair(**faulty_.begin());
    for (int window = 0; window < kWindows; ++window) {
      host_.SendCommand("switchmode", {{"winIndex", window}, {"mode", 0}});
      Show(window, GetUsualCamera(window));
    }
    host_.RunUntil([] { return false; }, 15s);
  }

  struct PlaybackResult {
    int files = 0;
    int broken = 0;
  };

  // Plays all recorded files, and counts those that can't be played without errors. Call
  // RestoreNormalView first: it connects every window again, which ends all recordings.
  PlaybackResult PlayRecordings() {
    auto played = std::async(std::launch::async, [this] {
      PlaybackResult result;
      for (const auto& entry : std::filesystem::directory_iterator(folder_)) {
        const std::string path = entry.path();
        if (path.ends_with(".png") || path.ends_with(".broken")) continue;
        ++result.files;
        const std::string command =
            "ffmpeg -v error -xerror -i '" + path + "' -f null - </dev/null";
        if (std::system(command.c_str()) == 0) {
          std::filesystem::remove(path);
        } else {
          ++result.broken;
          std::filesystem::rename(path, path + ".broken");  // keep the file for a closer look
        }
      }
      return result;
    });
    host_.RunUntil([&] { return played.wait_for(0s) == std::future_status::ready; }, 60s);
    return played.get();
  }

  // Returns how many windows show moving video, which means that their picture changes within a
  // second.
  int CountMovingWindows() {
    const browser::Picture first = host_.WaitForNextPicture();
    host_.RunUntil([] { return false; }, 1s);
    const browser::Picture second = host_.WaitForNextPicture();
    int moving = 0;
    for (int window = 0; window < kWindows; ++window) {
      const int width = first.width / kColumns, height = first.height / kColumns;
      const int left = window % kColumns * width, top = window / kColumns * height;
      int changed = 0;
      for (int y = top; y < top + height; y += 2) {
        for (int x = left; x < left + width; x += 2) {
          changed += std::abs(first.At(x, y).red - second.At(x, y).red) > 40;
        }
      }
      if (changed > 10) {
        ++moving;
      } else {
        std::fprintf(stderr, "window %d stands still: %s\n", window,
                     cameras_[windows_[window].camera]->Address().c_str());
      }
    }
    return moving;
  }

  std::mt19937 random_;
  const std::string folder_ = [] {
    const auto folder =
        std::filesystem::temp_directory_path() / ("day_bench." + std::to_string(getpid()));
    std::filesystem::create_directories(folder);
    return folder.string();
  }();
  const Cloud cloud_;
  const std::vector<std::shared_ptr<Camera>> cameras_ = MakeCameras(cloud_);
  const size_t sharedCameraCount_ = std::ranges::count_if(
      cameras_, [](const auto& camera) { return camera->AcceptsManyClients(); });
  std::set<Camera*> faulty_;
  std::vector<Window> windows_{kWindows};
  int connectingWindow_ = 0;
  int recordings_ = 0;
  int firstFrames_ = 0;
  Clock::time_point requestTime_;
  double slowestMs_ = 0;
  browser::Host host_{
      {.size = kEmbedSize, .onEvent = [this](const browser::Event& event) { HandleEvent(event); }}};
};

}  // namespace

int main(int argc, char* argv[]) {
  // Parts of the plug-in log to standard output. Redirect this to standard error, and keep the
  // original standard output for the results.
  std::FILE* const results = fdopen(dup(STDOUT_FILENO), "w");
  dup2(STDERR_FILENO, STDOUT_FILENO);
  const auto getNumber = [&](int index, int defaultValue) {
    return argc > index ? std::atoi(argv[index]) : defaultValue;
  };
  if (argc > 1 && argv[1] == std::string_view("connects")) {
    Day(1).ConnectOften(getNumber(2, 1000), std::chrono::seconds(getNumber(3, 600)),
                        argc > 4 ? argv[4] : "", results);
  } else {
    Day(getNumber(2, 1)).Run(std::chrono::minutes(getNumber(1, 30)), results);
  }
  std::fclose(results);
}
