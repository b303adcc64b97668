// Accepts the clients of a device and opens canals for them (canal.h), on a background thread.
#pragma once

#include "base/gate.h"
#include "uidl/api/canals.h"

namespace uidl {

// Logs the device in to its servers, accepts clients, and opens a canal for each of them.
class CanalListener {
 public:
  struct Options {
    std::string uid;
    int channel = 0;
    int serviceType = 0;
    AV_PasswordCb checkPassword = nullptr;
    AV_StatusCb onStatus = nullptr;
    AV_CanalStatusCb onCanalStatus = nullptr;
    DIDIZ2_ServerIoCtrlCb onIOCtrl = nullptr;
  };

  explicit CanalListener(Options options) : options_(std::move(options)) {}

  // Starts the listener's thread. Returns false if the system can't create another thread.
  static bool Start(const std::shared_ptr<CanalListener>& listener);
  // Stops the thread and waits until it has ended. If called in a callback, returns without
  // waiting.
  void Stop();

  // Makes the media channel pass its client's messages to the application's onIOCtrl callback.
  void ForwardMessagesToApplication(const AvEntryPointer& entry) const;
  AV_StatusCb onStatus() const { return options_.onStatus; }

  // The time at which a listener last began to wait for a client, measured by
  // GetCurrentTimestampMs().
  inline static std::atomic<uint32_t> lastListenTime = 0;

 private:
  void AcceptClientsUntilStopped();
  void LogIn();
  void AcceptClient(int sid);
  void SetUpEntry(const AvEntryPointer& entry) const;
  void SleepUnlessStopped(milliseconds time) const;
  void ReportStatus(int code, int value) const;

  const Options options_;
  std::atomic<bool> mustStop_ = false;
  base::Gate gate_;  // the thread runs inside this gate, so that Stop can wait for it

  // Used only by the listener's thread:
  Clock::time_point nextLogin_;
  bool isLoggedIn_ = false;
};

}  // namespace uidl
