#include "uidl/api/canal_listener.h"

#include "base/thread.h"
#include "uidl_device.h"

namespace uidl {
namespace {

// The latest state of the device's log-in, and its error. These aren't members of CanalListener,
// because a log-in can continue after the listener that started it is destroyed.
std::atomic<int> loginState = 0;
std::atomic<int> loginError = 0;

}  // namespace

bool CanalListener::Start(const std::shared_ptr<CanalListener>& listener) {
  const auto run = [listener] {
    listener->gate_.RunIfOpen([&] { listener->AcceptClientsUntilStopped(); });
  };
  // The thread can be detached, because Stop closes gate_, which waits until the thread has ended.
  return base::StartDetachedThread("uidl_listener", run);
}

void CanalListener::Stop() {
  mustStop_ = true;
  UIDL_Listen_Exit();
  if (MayCurrentThreadBlock()) gate_.CloseAndWaitForCallbacks();
}

void CanalListener::AcceptClientsUntilStopped() {
  constexpr int kTurnMs = 250;
  constexpr milliseconds kBackOff{1000};
  loginState = 0;
  loginError = 0;
  ReportStatus(DIDIZ2_SERVER_STARTED, 0);
  while (!mustStop_) {
    if (!isLoggedIn_) LogIn();
    lastListenTime = GetCurrentTimestampMs();
    const int sid = UIDL_Listen(kTurnMs);
    if (mustStop_) {
      if (sid >= 0) UIDL_Session_Close(sid);
    } else if (sid >= 0) {
      AcceptClient(sid);
    } else if (sid != UIDL_ER_TIMED_OUT) {
      ReportStatus(DIDIZ2_SERVER_NO_CLIENT, sid);
      SleepUnlessStopped(kBackOff);
    }
  }
}

void CanalListener::LogIn() {
  constexpr std::chrono::seconds kAgainAfter{5};
  const bool isDoneElsewhere = loginError == UIDL_ER_LOGIN_RUNS;
  if (loginState >= UIDL_LOGIN_SERVER_REACHED || isDoneElsewhere) {
    isLoggedIn_ = true;
    return ReportStatus(DIDIZ2_SERVER_LOGGED_IN, 0);
  }
  if (loginState == UIDL_LOGIN_FAILED) {
    loginState = 0;
    nextLogin_ = Clock::now() + kAgainAfter;
    ReportStatus(DIDIZ2_SERVER_LOGIN_FAILED, loginError);
  }
  if (loginState != 0 || Clock::now() < nextLogin_) return;
  const auto onState = [](int state, int error, void*) {
    loginError = error;
    loginState = state;
  };
  UIDL_Device_LoginNB(options_.uid.c_str(), nullptr, nullptr, onState, nullptr);
}

void CanalListener::AcceptClient(int sid) {
  const int index =
      OpenAvServer(sid, static_cast<uint8_t>(options_.channel),
                   MakeServerOptions(options_.checkPassword, options_.serviceType, true),
                   [this](const AvEntryPointer& entry) { SetUpEntry(entry); });
  if (index < 0) {
    UIDL_Session_Close(sid);
    return ReportStatus(DIDIZ2_SERVER_NO_CLIENT, index);
  }
  if (const AvEntryPointer entry = FindAvEntry(index).entry) {
    UIDL_SessionInfo info;
    const bool isConnected = UIDL_Session_Check(sid, &info) == 0;
    entry->ReportStatus(DIDIZ2_SERVER_HAS_SESSION, 0, isConnected ? &info : nullptr);
    entry->ReportStatus(DIDIZ2_SERVER_CANAL_READY, 0);
  }
  if (StartCanal(index) < 0) ReportStatus(DIDIZ2_SERVER_CANNOT_SEND, AV_ER_TASK_FAILED);
}

void CanalListener::SetUpEntry(const AvEntryPointer& entry) const {
  entry->onStatus = options_.onStatus;
  entry->onCanalStatus = options_.onCanalStatus;
  entry->canalServer =
      std::make_shared<CanalServer>(entry->server, MakeCanalCallbacks(entry), milliseconds(0));
  entry->countsAsViewer = true;
  ForwardMessagesToApplication(entry);
}

void CanalListener::ForwardMessagesToApplication(const AvEntryPointer& entry) const {
  const auto callback = options_.onIOCtrl;
  if (!callback) return;
  entry->server->SetIOCtrlHandler(
      [weak = std::weak_ptr(entry), callback](uint32_t type, std::span<const uint8_t> data) {
        const auto entry = weak.lock();
        const auto* bytes = data.empty() ? nullptr : reinterpret_cast<const char*>(data.data());
        if (!entry) return;
        callback(entry->index, type, bytes, static_cast<int>(data.size()), entry->user, nullptr);
      });
}

void CanalListener::SleepUnlessStopped(milliseconds time) const {
  constexpr milliseconds kLook{20};
  for (const auto end = Clock::now() + time; !mustStop_ && Clock::now() < end;) {
    std::this_thread::sleep_for(kLook);
  }
}

void CanalListener::ReportStatus(int code, int value) const {
  options_.onStatus(code, value, -1, options_.channel, nullptr, nullptr);
}

}  // namespace uidl
