// A device that lets clients in by itself: it logs in to its servers and makes a canal for each client.
#pragma once

#include "base/gate.h"
#include "uidl/api/canals.h"

namespace uidl {

class CanalListener {
 public:
  struct Options {
    std::string uid;
    int channel = 0;
    int serviceType = 0;
    AV_PasswordCb check = nullptr;
    AV_StatusCb onStatus = nullptr;
    AV_CanalStatusCb onCanalStatus = nullptr;
    DIDIZ2_ServerIoCtrlCb onIOCtrl = nullptr;
  };

  explicit CanalListener(Options options) : options_(std::move(options)) {}

  // False when the system has no thread left.
  static bool Start(const std::shared_ptr<CanalListener>& listener);
  // Waits for the thread, as CanalThread::Stop does.
  void Stop();

  // The application hears what comes over the canal, whoever has made that.
  void PassMessages(const AvEntryPointer& entry) const;
  AV_StatusCb onStatus() const { return options_.onStatus; }

  // When a client was last looked for, by any of them.
  inline static std::atomic<uint32_t> lastLook = 0;

 private:
  void Run();
  void LogIn();
  void TakeIn(int sid);
  void FillIn(const AvEntryPointer& entry) const;
  void Pause(milliseconds time) const;
  void Tell(int code, int value) const;

  const Options options_;
  std::atomic<bool> mustStop_ = false;
  base::Gate gate_;  // the thread is inside

  // Used by the thread alone:
  Clock::time_point nextLogin_;
  bool isLoggedIn_ = false;
};

}  // namespace uidl
