#include "fake_device.h"

#include <algorithm>

#include "base/bytes.h"

using connection::DED2UManager;
using connection::DeviceEvents;
using connection::DeviceLibrary;
using connection::Recording;
using std::to_string;

class FakeDevices::Connector : public DED2UManager {
 public:
  Connector(FakeDevices& devices, DeviceLibrary library)
      : devices_(devices), name_(library == DeviceLibrary::kP2pLink ? "link " : "nat ") {}
  ~Connector() override { devices_.AnswerRequest(name_ + "close"); }

  void Cancel() override { devices_.AnswerRequest(name_ + "cancel"); }

  int connect2(const std::string& id, const std::string& address, uint16_t port,
               const std::string& token) override {
    return devices_.AnswerRequest(name_ + "connect2 " + FormatTarget(id, address, port) + " " +
                                  token);
  }
  int connect3(const std::string& id, const std::string& address, uint16_t port) override {
    return devices_.AnswerRequest(name_ + "connect3 " + FormatTarget(id, address, port));
  }
  int loginP2P(const std::string& user, const std::string& password) override {
    return devices_.AnswerRequest("login " + user + ":" + password);
  }
  int openChannel(int channel, int stream, bool open) override {
    return devices_.AnswerRequest((open ? "open " : "shut ") + to_string(channel) + "/" +
                                  to_string(stream));
  }
  int ptzCtrl(int channel, int action, bool start, int param1, int param2) override {
    return devices_.AnswerRequest("ptz " + to_string(channel) + " " + to_string(action) + " " +
                                  to_string(start) + " " + to_string(param1) + " " +
                                  to_string(param2));
  }
  void* vconCreate(const char* application) override {
    devices_.AnswerRequest(std::string("vcon ") + application);
    return reinterpret_cast<void*>(++vconCount_);
  }
  int vconSend(void* vcon, std::string_view data) override {
    return devices_.AnswerRequest("send " + FormatVconNumber(vcon) + " " + std::string(data));
  }
  void vconDestroy(void* vcon) override {
    devices_.AnswerRequest("end vcon " + FormatVconNumber(vcon));
  }
  int call(int channel) override { return devices_.AnswerRequest("call " + to_string(channel)); }
  int hangup() override { return devices_.AnswerRequest("hang up"); }
  int talkSend(const connection::DeviceFrame& sound) override {
    return devices_.AnswerRequest("say " + std::string(base::AsText(sound.data)));
  }
  int pullAlarm(int type, int channel, long ticket) override {
    return devices_.AnswerRequest("alarm " + to_string(type) + " " + to_string(channel) + " " +
                                  to_string(ticket));
  }
  std::optional<int> findFiles(int channel, int start, int end,
                               const std::function<void(const Recording&)>& onRecording) override {
    const int count = devices_.AnswerRequest("find " + to_string(channel) + " " + to_string(start) +
                                             " " + to_string(end));
    for (uint32_t i = 0; i < static_cast<uint32_t>(count); ++i) {
      onRecording({.start = start + 10 * i, .end = start + 10 * i + 5, .type = 1});
    }
    return count >= 0 ? std::optional(end) : std::nullopt;
  }
  bool playBackStart(int channel, int start, int end) override {
    return devices_.AnswerRequest("play " + to_string(channel) + " " + to_string(start) + " " +
                                  to_string(end)) == 0;
  }
  int playBackPause() override { return devices_.AnswerRequest("pause"); }
  int playBackContinue() override { return devices_.AnswerRequest("continue"); }
  void playBackStop() override { devices_.AnswerRequest("stop"); }

 private:
  static std::string FormatTarget(const std::string& id, const std::string& address, int port) {
    return id.empty() ? address + ":" + to_string(port) : id;
  }
  static std::string FormatVconNumber(void* vcon) {
    return to_string(reinterpret_cast<uintptr_t>(vcon));
  }

  FakeDevices& devices_;
  const std::string name_;
  uintptr_t vconCount_ = 0;
};

FakeDevices::~FakeDevices() {
  environmentReference_.reset();
  environmentsDestroyed_.get_future().wait();
}

connection::Environment FakeDevices::MakeEnvironment() {
  using std::chrono::milliseconds;
  return {.makeConnector =
              [this, reference = environmentReference_](DeviceLibrary library,
                                                        std::shared_ptr<DeviceEvents> events) {
                const std::lock_guard lock(mutex_);
                deviceEvents_ = std::move(events);
                return std::make_unique<Connector>(*this, library);
              },
          .delays = {.afterRequest = milliseconds(0),
                     .betweenOpenAttempts = milliseconds(1),
                     .afterClosingChannel = milliseconds(1),
                     .afterStoppingPlayback = milliseconds(1),
                     .forFirstPicture = milliseconds(10'000),
                     .forDownloadPath = milliseconds(10'000)}};
}

int FakeDevices::AnswerRequest(const std::string& request) {
  {
    const std::lock_guard lock(mutex_);
    requests_.push_back(request);
  }
  requestAdded_.notify_all();
  return script_ ? script_(request) : 0;
}

std::vector<std::string> FakeDevices::Requests() const {
  const std::lock_guard lock(mutex_);
  return requests_;
}

bool FakeDevices::WaitForRequest(std::string_view text, size_t count) const {
  std::unique_lock lock(mutex_);
  return requestAdded_.wait_for(lock, std::chrono::seconds(60), [&] {
    const auto contains = [&](const std::string& r) { return r.find(text) != std::string::npos; };
    return static_cast<size_t>(std::ranges::count_if(requests_, contains)) >= count;
  });
}

std::shared_ptr<DeviceEvents> FakeDevices::GetDeviceEvents() const {
  const std::lock_guard lock(mutex_);
  return deviceEvents_;
}
