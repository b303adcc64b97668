#include "fake_device.h"

#include <algorithm>

using connection::DED2UManager;
using connection::DeviceEvents;
using connection::Library;
using connection::Recording;
using std::to_string;

class FakeDevices::Connector : public DED2UManager {
 public:
  Connector(FakeDevices& devices, Library library)
      : devices_(devices), name_(library == Library::kP2pLink ? "link " : "nat ") {}
  ~Connector() override { devices_.Answer(name_ + "close"); }

  void Cancel() override { devices_.Answer(name_ + "cancel"); }

  int connect2(const std::string& id, const std::string& address, uint16_t port,
               const std::string& token) override {
    return devices_.Answer(name_ + "connect2 " + Target(id, address, port) + " " + token);
  }
  int connect3(const std::string& id, const std::string& address, uint16_t port) override {
    return devices_.Answer(name_ + "connect3 " + Target(id, address, port));
  }
  int loginP2P(const std::string& user, const std::string& password) override {
    return devices_.Answer("login " + user + ":" + password);
  }
  int openChannel(int channel, int stream, bool open) override {
    return devices_.Answer((open ? "open " : "shut ") + to_string(channel) + "/" +
                           to_string(stream));
  }
  int ptzCtrl(int channel, int action, bool start, int param1, int param2) override {
    return devices_.Answer("ptz " + to_string(channel) + " " + to_string(action) + " " +
                           to_string(start) + " " + to_string(param1) + " " + to_string(param2));
  }
  void* vconCreate(const char* application) override {
    devices_.Answer(std::string("vcon ") + application);
    return reinterpret_cast<void*>(++vcons_);
  }
  int vconSend(void* vcon, std::string_view data) override {
    return devices_.Answer("send " + Number(vcon) + " " + std::string(data));
  }
  void vconDestroy(void* vcon) override { devices_.Answer("end vcon " + Number(vcon)); }
  int call(int channel) override { return devices_.Answer("call " + to_string(channel)); }
  int hangup() override { return devices_.Answer("hang up"); }
  int talkSend(const connection::TalkPacket& packet) override {
    return devices_.Answer("say " + packet.data);
  }
  int pullAlarm(int type, int channel, long ticket) override {
    return devices_.Answer("alarm " + to_string(type) + " " + to_string(channel) + " " +
                           to_string(ticket));
  }
  std::optional<int> findFiles(int channel, int start, int end,
                               const std::function<void(const Recording&)>& found) override {
    const int count = devices_.Answer("find " + to_string(channel) + " " + to_string(start) + " " +
                                      to_string(end));
    for (uint32_t i = 0; i < static_cast<uint32_t>(count); ++i) {
      found({.start = start + 10 * i, .end = start + 10 * i + 5, .type = 1});
    }
    return count >= 0 ? std::optional(end) : std::nullopt;
  }
  bool playBackStart(int channel, int start, int end) override {
    return devices_.Answer("play " + to_string(channel) + " " + to_string(start) + " " +
                           to_string(end)) == 0;
  }
  int playBackPause() override { return devices_.Answer("pause"); }
  int playBackContinue() override { return devices_.Answer("continue"); }
  void playBackStop() override { devices_.Answer("stop"); }

 private:
  static std::string Target(const std::string& id, const std::string& address, int port) {
    return id.empty() ? address + ":" + to_string(port) : id;
  }
  static std::string Number(void* vcon) { return to_string(reinterpret_cast<uintptr_t>(vcon)); }

  FakeDevices& devices_;
  const std::string name_;
  uintptr_t vcons_ = 0;
};

FakeDevices::~FakeDevices() {
  users_.reset();
  unused_.get_future().wait();
}

connection::Environment FakeDevices::MakeEnvironment() {
  using std::chrono::milliseconds;
  return {.makeConnector =
              [this, user = users_](Library library, std::shared_ptr<DeviceEvents> line) {
                const std::lock_guard lock(mutex_);
                line_ = std::move(line);
                return std::make_unique<Connector>(*this, library);
              },
          .waits = {.afterRequest = milliseconds(0),
                    .betweenOpenings = milliseconds(1),
                    .afterClosingChannel = milliseconds(1),
                    .afterStoppingPlayback = milliseconds(1),
                    .forDownloadPath = milliseconds(10'000)}};
}

int FakeDevices::Answer(const std::string& request) {
  {
    const std::lock_guard lock(mutex_);
    requests_.push_back(request);
  }
  asked_.notify_all();
  return script_ ? script_(request) : 0;
}

std::vector<std::string> FakeDevices::Requests() const {
  const std::lock_guard lock(mutex_);
  return requests_;
}

bool FakeDevices::WaitForRequest(std::string_view text, size_t count) const {
  std::unique_lock lock(mutex_);
  return asked_.wait_for(lock, std::chrono::seconds(60), [&] {
    const auto contains = [&](const std::string& r) { return r.find(text) != std::string::npos; };
    return static_cast<size_t>(std::ranges::count_if(requests_, contains)) >= count;
  });
}

std::shared_ptr<DeviceEvents> FakeDevices::Line() const {
  const std::lock_guard lock(mutex_);
  return line_;
}
