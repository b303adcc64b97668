// The client of a media channel: one log-in to the device, and the messages that the device's
// application and this one exchange after it.
#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <vector>

#include "uidl/session.h"

namespace uidl {

// Why something failed on a channel whose session stands. Otherwise the answer is how that ended.
enum AvError {
  AV_ER_TOO_BIG = -20006,
  AV_ER_LOGIN_REFUSED = -20007,
  AV_ER_BAD_ACCOUNT = -20009,
  AV_ER_TIMED_OUT = -20011,
  AV_ER_CLIENT_ABORTED = -20018,
  AV_ER_ACCOUNT_TOO_LONG = -20024,
};

struct IOCtrl {
  uint32_t type = 0;
  std::vector<uint8_t> data;
};

// Used by one thread at a time, while the session's thread brings what the device sends. Every call
// waits for the device, at most until its deadline, and returns at once when a stop is requested.
// The results are 0 or negative.
class AvClient final : ChannelSink {
 public:
  AvClient(std::shared_ptr<Session> session, uint8_t channel, std::stop_token stop);
  ~AvClient();

  int LogIn(const std::string& account, const std::string& password,
            base::Clock::time_point deadline);
  // Returns 0 once the device has the message.
  int SendIOCtrl(uint32_t type, std::span<const uint8_t> data, base::Clock::time_point deadline);
  // The oldest message that wasn't read yet.
  int RecvIOCtrl(IOCtrl& message, base::Clock::time_point deadline);

 private:
  void OnMessage(std::span<const uint8_t> datagram) override;
  void OnEnd(SessionStatus status) override;
  void OnIOCtrl(uint32_t number, std::span<const uint8_t> payload);

  // Sends the message again and again until the condition holds.
  template <class Condition>
  int SendUntil(Condition holds, const std::string& message, base::milliseconds interval,
                base::Clock::time_point deadline);

  const std::shared_ptr<Session> session_;
  const uint8_t channel_;
  const std::stop_token stop_;
  uint32_t lastSent_ = 0;

  std::mutex mutex_;
  std::condition_variable_any changed_;
  // Guarded by mutex_:
  SessionStatus status_ = kConnected;
  int loginResult_ = -1;  // the device's; negative while there is none
  uint32_t lastAcknowledged_ = 0;
  uint32_t lastReceived_ = 0;
  std::deque<IOCtrl> received_;
};

}  // namespace uidl
