// The connectors for devices that are reached through the P2P link SDK.
#pragma once

#include "connection/connectors/p2p_link_session_pool.h"
#include "p2p_link/recordings.h"

namespace connection {

// The base class of the two connectors for the P2P link SDK. Sends all requests to the device.
// Cancel interrupts only the requests of this connector, because other connectors may use the same
// session.
class LinkConnector : public DED2UManager {
 public:
  ~LinkConnector() override;

  void Cancel() override { stopSource_.request_stop(); }

  int connect2(const std::string& id, const std::string& address, uint16_t port,
               const std::string& token) override;

  int openChannel(int channel, int stream, bool open) override;
  int ptzCtrl(int channel, int action, bool start, int speedOrPreset, int extraParameter) override;

  void* vconCreate(const char* application) override;
  int vconSend(void* vcon, std::string_view data) override;
  void vconDestroy(void* vcon) override;

  int call(int channel) override;
  int hangup() override;
  int talkSend(const DeviceFrame& sound) override;
  int pullAlarm(int, int, long) override { return -1; }  // the SDK doesn't support alarms

  std::optional<int> findFiles(int channel, int start, int end,
                               const std::function<void(const Recording&)>& onRecording) override;

  bool playBackStart(int channel, int start, int end) override;
  int playBackPause() override;
  int playBackContinue() override;
  void playBackStop() override;

 protected:
  explicit LinkConnector(std::shared_ptr<DeviceEvents> events);

  // Logs in and starts to receive the device's data. Returns 0 for success, or an error code.
  int LogInToSession(const std::string& user, const std::string& password,
                     base::milliseconds timeout);
  // Returns a session for a playback, or null if no session can be opened.
  virtual std::shared_ptr<LinkSession> OpenPlaybackSession() = 0;

  const std::shared_ptr<LinkSessionPool> sessionPool_ = LinkSessionPool::GetShared();
  std::stop_source stopSource_;
  std::shared_ptr<LinkSession> session_;  // null unless this connector is connected
  SessionSubscriber subscriber_;

 private:
  std::shared_ptr<LinkSession> playbackSession_;
  std::unique_ptr<p2p_link::Playback> playback_;
};

// A connector that shares its session with all other connectors to the same device. Each playback
// opens a separate session.
class RUV2OVonnectorVLNKSDK final : public LinkConnector {
 public:
  explicit RUV2OVonnectorVLNKSDK(std::shared_ptr<DeviceEvents> events);
  ~RUV2OVonnectorVLNKSDK() override;

  int connect3(const std::string& id, const std::string& address, uint16_t port) override;
  int loginP2P(const std::string& user, const std::string& password) override;

 private:
  int JoinSession();
  void LeaveSession();
  std::shared_ptr<LinkSession> OpenPlaybackSession() override;

  LinkTarget target_;
  std::string user_;
  std::string password_;
  // Whether the session was already connected when this connector started to use it.
  bool wasSessionOpen_ = false;
};

// A connector whose session no other connector uses. Live video and playbacks use this one session.
class RUV2OVonnector2 final : public LinkConnector {
 public:
  explicit RUV2OVonnector2(std::shared_ptr<DeviceEvents> events);

  int connect3(const std::string& id, const std::string& address, uint16_t port) override;
  int loginP2P(const std::string& user, const std::string& password) override;

 private:
  std::shared_ptr<LinkSession> OpenPlaybackSession() override { return session_; }
};

}  // namespace connection
