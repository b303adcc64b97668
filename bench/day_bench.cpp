// day_bench [MINUTES [SEED]]: a day on a guard's desk in minutes. A page with 64 windows shows
// simulated cameras over all kinds of device links at once, while cameras vanish, fall silent and come
// back with another codec, windows are switched, searched, played back and recorded, and embeds come
// and go.
//
// Once a minute it prints what must not grow (threads, descriptors, memory), the processor time, the
// slowest answer to the page, how many of the windows whose camera is there show moving video, and
// how many of the recorded files don't play from end to end.
//
// day_bench connects [COUNT [SECONDS [NAME]]]: connects so often to a camera of each kind, or to the
// one whose address begins so, but no longer than that, and prints what is left behind.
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
#include "test_rux/relay.h"

namespace {

using base::Clock;
using namespace std::chrono_literals;

constexpr int kColumns = 8;
constexpr int kWindows = kColumns * kColumns;
constexpr size_t kDirectCameras = 16;
constexpr int kSixtyFourWindows = 12;  // the layout
constexpr int kStart = 1'700'000'000;
constexpr test_devices::Recording kRecording{.start = kStart, .end = kStart + 600};
const pp::Size kView(1280, 720);

// --- The cameras, each on a link of its kind

class Camera {
 public:
  virtual ~Camera() = default;
  virtual std::string Address() const = 0;
  virtual void SetFaults(const test_devices::Faults& faults) = 0;
  virtual void DropLinks() = 0;
  virtual bool AcceptsManyClients() const { return true; }
};

// Each has its second stream in another codec than the first.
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

constexpr int kLoseEvery = 20;  // datagrams, on some links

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
  test_devices::UidlCamera device_{MakeCameraOptions(), kLoseEvery};
};

std::string FindBetween(const std::string& text, const std::string& before,
                        const std::string& after) {
  const size_t at = text.find(before);
  if (at == text.npos) return {};
  const size_t begin = at + before.size();
  return text.substr(begin, text.find(after, begin) - begin);
}

// Behind a router: the cloud brings it together with each client, through a hole or at a relay.
class CloudCamera : public Camera {
 public:
  CloudCamera(std::string id, device_link::cloud::TransferMethod method, bool isRelayed)
      : id_(std::move(id)), method_(method), isRelayed_(isRelayed) {}
  ~CloudCamera() override { clientLink_ = nullptr; }

  std::string Address() const override { return id_; }
  void SetFaults(const test_devices::Faults& faults) override { device_.SetFaults(faults); }
  void DropLinks() override { device_.DropLinks(); }
  bool AcceptsManyClients() const override { return false; }

  // What the cloud says to a client; nothing when it isn't asked for this way. Questions repeat.
  std::string AnswerClient(const std::string& request) {
    const std::string tick = FindBetween(request, "<tick>", "</tick>");
    if (FindBetween(request, "<cmd>", "</cmd>") != (isRelayed_ ? "20011" : "20101")) return {};
    if (tick != lastTick_) {
      lastTick_ = tick;
      base::RunInBackground([last = std::exchange(clientLink_, nullptr)] {});
      port_ = ConnectToClient(FindBetween(request, "<channelname>", "</channelname>"));
    }
    const std::string port = std::to_string(port_);
    return "<yora ver=\"1.0\"><head><cmd>" + std::string(isRelayed_ ? "21011" : "21101") +
           "</cmd><tick>" + tick + "</tick></head><dvrip>127.0.0.1</dvrip><dvrport>" + port +
           "</dvrport><turnserver>127.0.0.1:" + port + "</turnserver><transfer>" +
           std::to_string(method_) + "</transfer></yora>";
  }

 private:
  // Returns the port where the client finds it.
  uint16_t ConnectToClient(const std::string& channelName) {
    if (method_ == device_link::cloud::kReliableUdp) {
      const auto end =
          std::make_shared<device_link::PunchedDevice>(device_.port(), isRelayed_, kLoseEvery);
      clientLink_ = end;
      return end->port();
    }
    const auto version = static_cast<rux::Version>(method_);
    if (isRelayed_ && !relay_) relay_ = std::make_unique<rux::Relay>(version, kLoseEvery);
    const auto end = std::make_shared<device_link::RuxDevice>(
        device_.port(), version, relay_ ? std::optional(relay_->address()) : std::nullopt);
    clientLink_ = end;
    if (!relay_) return end->port();
    end->OpenChannel(channelName);
    return ntohs(relay_->address().sin_port);
  }

  const std::string id_;
  const device_link::cloud::TransferMethod method_;
  const bool isRelayed_;
  test_devices::SoupCamera device_{MakeCameraOptions()};
  // Of the cloud's thread:
  std::string lastTick_;  // of the last client
  std::unique_ptr<rux::Relay> relay_;
  std::shared_ptr<void> clientLink_;  // speaks to that client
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
    if (request.find("<session>") != request.npos) return request;  // a report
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
  const test_devices::UdpPeer gateway_{[](const std::string& question) {
    return "<yora ver=\"1.0\"><head><cmd>81001</cmd><tick>" +
           FindBetween(question, "<tick>", "</tick>") + "</tick></head><ip>127.0.0.1</ip></yora>";
  }};
  const test_devices::UdpPeer server_{
      [this](const std::string& question) { return Answer(question); }};
};

// Those that take many clients come first.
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

// --- What the process uses

int CountEntries(const char* folder) {
  const std::filesystem::directory_iterator entries(folder), end;
  return static_cast<int>(std::distance(entries, end));
}

// Without free memory, which the browser gives back once a minute, and without the pages of files,
// programs among them, which come and go as the system likes.
double GetUsedMegabytes() {
  malloc_trim(0);
  long all = 0, resident = 0, ofFiles = 0;
  std::ifstream("/proc/self/statm") >> all >> resident >> ofFiles;
  return static_cast<double>(resident - ofFiles) * sysconf(_SC_PAGESIZE) / 1e6;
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

  void Run(std::chrono::minutes duration, std::FILE* figures) {
    for (int window = 0; window < kWindows; ++window) Show(window, GetUsualCamera(window));
    std::fprintf(
        figures,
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
        host_.TakeConsoleLines();  // which it would keep
      }
      const double cores = (GetProcessorSeconds() - before) /
                           std::chrono::duration<double>(Clock::now() - start).count();
      RestoreNormalView();
      const int moving = CountMovingWindows();
      const PlaybackResult played = PlayRecordings();
      std::fprintf(figures, "%6d  %6d  %2d  %9.0f  %5.2f  %7d  %11d  %3.0f  %5d  %6d\n", minute,
                   moving, kWindows, slowestMs_, cores, CountEntries("/proc/self/task"),
                   CountEntries("/proc/self/fd"), GetUsedMegabytes(), played.files, played.broken);
      std::fflush(figures);
    }
    std::filesystem::remove(folder_ + "/picture.png");
    std::error_code hasBrokenFiles;
    std::filesystem::remove(folder_, hasBrokenFiles);
  }

  void ConnectOften(int count, std::chrono::seconds limit, std::string_view name,
                    std::FILE* figures) {
    std::fprintf(figures, "connects  threads  descriptors  MB  camera\n");
    for (size_t camera = 0; camera < cameras_.size(); ++camera) {
      if (camera > 1 && camera < kDirectCameras) continue;  // more of the same
      if (!cameras_[camera]->Address().starts_with(name)) continue;
      ConnectAll(camera, 2s);  // makes what stays for the process, once it is drawn
      const Usage before = MeasureUsageAtRest();
      const auto end = Clock::now() + limit;
      int connects = 0;
      while (connects < count && Clock::now() < end) connects += ConnectAll(camera);
      const Usage after = MeasureUsageAtRest();
      std::fprintf(figures, "%8d  %+7d  %+11d  %+.1f  %s\n", connects,
                   after.threads - before.threads, after.descriptors - before.descriptors,
                   after.megabytes - before.megabytes, cameras_[camera]->Address().c_str());
      std::fflush(figures);
    }
  }

 private:
  struct Usage {
    int threads = CountEntries("/proc/self/task");
    int descriptors = CountEntries("/proc/self/fd");
    double megabytes = GetUsedMegabytes();
  };

  // Once what closes in the background has ended.
  Usage MeasureUsageAtRest() {
    host_.RunUntil([] { return false; }, 8s);
    return {};
  }

  // Returns how many connections have shown a picture.
  int ConnectAll(size_t camera, base::milliseconds stay = 0s) {
    const int windows = cameras_[camera]->AcceptsManyClients() ? 16 : 1;
    firstFrames_ = 0;
    for (int window = 0; window < windows; ++window) Show(window, camera);
    host_.RunUntil([&] { return firstFrames_ == windows; }, 20s);
    host_.RunUntil([] { return false; }, stay);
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

  // One that takes a single client has a window of its own.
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
    Window& to = windows_[window];
    to.camera = camera;
    to.isRecording = false;
    host_.RunDueTasks();  // "OnBeforeConnect" tells the handle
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

  // A page's message waits for its turn like everything else.
  void MeasureResponseTime() {
    browser::mainLoop().Post([this, now = Clock::now()] {
      requestTime_ = now;
      host_.SendCommand("getcuriseselectIndex");
    });
  }

  void DoSomethingRandom() {
    const int window = Random(kWindows);
    Window& at = windows_[window];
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
                          {{"conn", at.conn}, {"winindex", window}, {"streamid", Random(2)}});
        break;
      case 6:
        host_.SendCommand("searchrecord",
                          {{"conn", at.conn}, {"starttime", kStart}, {"endtime", kStart + 600}});
        break;
      case 7:
        host_.SendCommand("startplayback", {{"conn", at.conn},
                                            {"winIndex", window},
                                            {"starttime", kStart},
                                            {"endtime", kStart + 600}});
        break;
      case 8:
        host_.SendCommand("senddata", {{"conn", at.conn}, {"data", "{}"}});
        host_.SendCommand("ptzctrl", {{"conn", at.conn}, {"type", 3}});
        break;
      case 9:
        at.isRecording = !at.isRecording;
        host_.SendCommand(at.isRecording ? "startrecord" : "stoprecord",
                          {{"conn", at.conn},
                           {"filename", folder_ + "/" + std::to_string(recordings_++) +
                                            (Random(2) == 0 ? ".mov" : ".avi")}});
        break;
      case 10:
        host_.SendCommand("capturepicture",
                          {{"conn", at.conn}, {"filename", folder_ + "/picture.png"}});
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

  // Every camera is there again, and the page connects anew, as its user would.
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

  // All that was recorded is finished: every window has connected anew since.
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
          std::filesystem::rename(path, path + ".broken");  // stays for whoever looks into it
        }
      }
      return result;
    });
    host_.RunUntil([&] { return played.wait_for(0s) == std::future_status::ready; }, 60s);
    return played.get();
  }

  // Windows that show something else after a while.
  int CountMovingWindows() {
    const browser::Picture first = host_.NextPicture();
    host_.RunUntil([] { return false; }, 1s);
    const browser::Picture second = host_.NextPicture();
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
      {.size = kView, .onEvent = [this](const browser::Event& event) { HandleEvent(event); }}};
};

}  // namespace

int main(int argc, char* argv[]) {
  // The logs go to standard error.
  std::FILE* const figures = fdopen(dup(STDOUT_FILENO), "w");
  dup2(STDERR_FILENO, STDOUT_FILENO);
  const auto number = [&](int at, int otherwise) {
    return argc > at ? std::atoi(argv[at]) : otherwise;
  };
  if (argc > 1 && argv[1] == std::string_view("connects")) {
    Day(1).ConnectOften(number(2, 1000), std::chrono::seconds(number(3, 600)),
                        argc > 4 ? argv[4] : "", figures);
  } else {
    Day(number(2, 1)).Run(std::chrono::minutes(number(1, 30)), figures);
  }
  std::fclose(figures);
}
