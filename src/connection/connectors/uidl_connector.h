// Devices with a 20-character id that are known to be online.
#pragma once

#include "connection/connector.h"
#include "uidl_devices/recordings.h"

namespace connection {

// Finds a device only after its online check, whose log-ins it uses.
class DED2ORazevavuz3 final : public DED2UManager {
 public:
  explicit DED2ORazevavuz3(std::shared_ptr<DeviceEvents> events) : events_(std::move(events)) {}
  ~DED2ORazevavuz3() override;

  void Cancel() override {}  // the device answers or its session ends

  int connect2(const std::string&, const std::string&, uint16_t, const std::string&) override {
    return kNotOffered;
  }
  int connect3(const std::string& id, const std::string& address, uint16_t port) override;
  int loginP2P(const std::string& user, const std::string& password) override;

  int openChannel(int channel, int stream, bool open) override;

  std::optional<int> findFiles(int channel, int start, int end,
                               const std::function<void(const Recording&)>& found) override;
  bool playBackStart(int channel, int start, int end) override;
  int playBackPause() override;
  int playBackContinue() override { return playBackPause(); }  // devices know one command for both
  void playBackStop() override { playback_ = nullptr; }

  int ptzCtrl(int, int, bool, int, int) override { return kNotOffered; }
  void* vconCreate(const char*) override { return nullptr; }
  int vconSend(void*, std::string_view) override { return kNotOffered; }
  void vconDestroy(void*) override {}
  int call(int) override { return kNotOffered; }
  int hangup() override { return kNotOffered; }
  int talkSend(const TalkPacket&) override { return kNotOffered; }
  int pullAlarm(int, int, long) override { return kNotOffered; }

 private:
  static constexpr int kNotOffered = -1;

  std::shared_ptr<uidl::OnlineDevice> FindDevice() const;

  const std::shared_ptr<DeviceEvents> events_;
  std::string uid_;
  uidl::Account account_;
  std::unique_ptr<uidl::Playback> playback_;
};

}  // namespace connection
