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
    kDevice,      // a device that accepts links at "address"
    kSoupDevice,  // a device that speaks SOUP and needs another library
  };
  Kind kind = kNotFound;
  PeerAddress address;
};

// The client's side of the search. A thread repeats the search every few seconds and remembers all
// devices that have answered, so that slow devices are found, too. It ends when nobody has searched
// for a minute. All functions can be called from any thread.
class LanSearch {
 public:
  using DeviceCallback = std::function<void(const std::string& uid)>;

  ~LanSearch() { StopSearch(); }

  // Ends the search permanently, and waits until the last callback has returned. Callbacks must not
  // call this function.
  void StopSearch();

  // Searches for the device with this id, which must be a number. Takes up to half a second, or
  // less if the stop flag is set.
  LanSearchResult FindDevice(const std::string& uid, const std::atomic<bool>& stop);

  // Calls the callback with the id of every known device once a second. Returns false if devices
  // are already being reported, or if the search can't be started.
  bool StartReportingDevices(DeviceCallback callback);
  // Ends the callbacks. Waits until the last callback has returned, unless this function is called
  // inside a callback.
  void StopReportingDevices();

 private:
  using Time = base::Clock::time_point;
  struct KnownDevice {
    PeerAddress address;    // where the device accepts links
    Time linkAnswerTime{};  // when the device last reported that it accepts links
    Time soupAnswerTime{};  // when the device last answered the search for SOUP devices
  };
  struct Reporter {
    DeviceCallback callback;
    base::Gate gate;
  };

  // Starts the search, or lets it run for another minute. mutex_ must be locked. Returns false if
  // the search can't be started.
  bool StartOrExtendSearch();
  void RunSearchLoop();
  void BroadcastSearchQuery();
  void OnAnswer(const base::Datagram& answer);
  void ReportKnownDevices();

  std::atomic<bool> stop_ = false;

  std::mutex mutex_;
  std::condition_variable deviceAnswered_;
  // mutex_ must be locked to open the socket, but not to use it, because it is never closed again.
  std::optional<base::UdpSocket> socket_;
  // Guarded by mutex_:
  std::map<uint64_t, KnownDevice> knownDevices_;  // by device id
  Time lastSearchTime_{};
  bool isRunning_ = false;
  // Still set after StopReportingDevices(), because other threads may still be waiting for the last
  // callback.
  std::shared_ptr<Reporter> reporter_;
  bool isReporting_ = false;

  std::thread thread_;
};

// Returns a device's answer to a search, or an empty string if the query isn't a search. "address"
// must be an address that the searching client can reach.
std::string MakeLanSearchAnswer(const std::string& query, const iot_init_info_t& device,
                                const PeerAddress& address);

}  // namespace p2p_link
