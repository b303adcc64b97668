// The search for devices on the local network.
#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "base/gate.h"
#include "base/udp.h"
#include "iot.h"
#include "p2p_link/link/transport.h"

namespace p2p_link {

struct LanSearchResult {
  enum Kind {
    kNotFound,
    kDevice,      // a device that accepts links at the address
    kSoupDevice,  // a device that speaks SOUP and needs another library
  };
  Kind kind = kNotFound;
  PeerAddress address;
};

// The client's side of the search. After the first call, a thread repeats the search every few
// seconds and remembers all devices that have answered, so that slow devices are found, too. The
// thread ends when it hasn't been needed for a minute. Any thread may call.
class LanSearch {
 public:
  using DeviceCallback = std::function<void(const std::string& uid)>;

  ~LanSearch() { StopSearch(); }

  // Ends the search for good and waits until the last callback has returned. Callbacks must not
  // call this function.
  void StopSearch();

  // Searches for the device with this id, which must be a number. Returns soon after the stop flag
  // has been set.
  LanSearchResult FindDevice(const std::string& uid, const std::atomic<bool>& stop);

  // Calls the callback with the id of every known device once a second. Returns false if devices
  // are already being reported, or if the search can't be started.
  bool StartReportingDevices(DeviceCallback callback);
  // Waits until the last callback has returned, unless a callback calls this function.
  void StopReportingDevices();

 private:
  using Time = base::Clock::time_point;
  struct KnownDevice {
    PeerAddress address;    // where the device accepts links
    Time linkAnswerTime{};  // when the device last answered the search for links
    Time soupAnswerTime{};  // when the device last answered the search for SOUP devices
  };
  struct Reporter {
    DeviceCallback callback;
    base::Gate gate;
  };

  // Starts the search or extends it by another minute. The caller must hold mutex_. Returns false
  // if there is no network.
  bool StartOrExtendSearch();
  void RunThread();
  void BroadcastQuery();
  void OnAnswer(const base::Datagram& answer);
  void ReportKnownDevices();

  std::atomic<bool> stop_ = false;

  std::mutex mutex_;
  std::condition_variable deviceAnswered_;
  // Guarded by mutex_:
  // Once it is open, the socket stays open, because threads use it without locking mutex_.
  std::optional<base::UdpSocket> socket_;
  std::map<uint64_t, KnownDevice> knownDevices_;  // by device id
  Time lastSearchTime_{};
  bool isRunning_ = false;
  // Kept after StopReportingDevices(), because other threads may still wait for the last callback.
  std::shared_ptr<Reporter> reporter_;
  bool isReporting_ = false;

  std::thread thread_;
};

// Returns a device's answer to a search. Returns an empty string if the text isn't a search. The
// address must be one that the searching client can reach.
std::string MakeLanSearchAnswer(const std::string& query, const iot_init_info_t& device,
                                const PeerAddress& address);

}  // namespace p2p_link
