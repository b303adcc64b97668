// The connector for devices with a 20-character id.
#pragma once

#include "connection/connector.h"
#include "uidl_devices/recordings.h"

namespace connection {

// This connector works only for devices that the function roza_online has already found and logged
// in to. Live video uses this login. Playbacks log in again, with the account that was passed to
// loginP2P.
class DED2ORazevavuz3 final : public DED2UManager {
 public:
  explicit DED2ORazevavuz3(std::shared_ptr<DeviceEvents> events) : events_(std::move(events)) {}
  ~DED2ORazevavuz3() override;

  // Does nothing, because a request can't be interrupted. It ends when the device answers or its
  // session is closed.
  void Cancel() override {}

  int connect2(const std::string&, const std::string&, uint16_t, const std::string&) override {
    return kNotSupported;
  }
  int connect3(const std::string& id, const std::string& address, uint16_t port) override;
  int loginP2P(const std::string& user, const std::string& password) override;

  int openChannel(int channel, int stream, bool open) override;

  std::optional<int> findFiles(int channel, int start, int end,
                               const std::function<void(const Recording&)>& onRecording) override;
  bool playBackStart(int channel, int start, int end) override;
  int playBackPause() override;
  // Devices have a single command that pauses a playback, or continues it if it is paused.
  int playBackContinue() override { return playBackPause(); }
  void playBackStop() override { playback_ = nullptr; }

  int ptzCtrl(int, int, bool, int, int) override { return kNotSupported; }
  void* vconCreate(const char*) override { return nullptr; }
  int vconSend(void*, std::string_view) override { return kNotSupported; }
  void vconDestroy(void*) override {}
  int call(int) override { return kNotSupported; }
  int hangup() override { return kNotSupported; }
  int talkSend(const DeviceFrame&) override { return kNotSupported; }
  int pullAlarm(int, int, long) override { return kNotSupported; }

 private:
  static constexpr int kNotSupported = -1;

  std::shared_ptr<uidl::OnlineDevice> FindCurrentDevice() const;

  const std::shared_ptr<DeviceEvents> events_;
  std::string uid_;
  uidl::Account account_;
  std::unique_ptr<uidl::Playback> playback_;
};

}  // namespace connection
