// How clients and devices find each other on the local network.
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

struct LanAnswer {
  enum Kind {
    kNone,
    kDevice,       // that takes links, at the address
    kOtherDevice,  // of the family that speaks SOUP: other libraries reach it
  };
  Kind kind = kNone;
  PeerAddress address;
};

// A client's side. From the first search on a thread asks for devices again and again and remembers
// who has answered, so that slow ones are found, too. It rests when nobody has searched for a
// minute. Any thread may call.
class LanSearch {
 public:
  using Report = std::function<void(const std::string& uid)>;

  ~LanSearch() { Stop(); }

  // For good. Once it has returned there are no more reports. Not for the thread that makes them.
  void Stop();

  // The ids of devices are numbers. Returns soon after stop has become true.
  LanAnswer Find(const std::string& uid, const std::atomic<bool>& stop);

  // Reports every device that is known once a second, on the thread. False while that goes on, and when
  // it can't begin.
  bool StartReports(Report report);
  // Once it has returned there are no more reports, but for the one that calls it.
  void StopReports();

 private:
  using Time = base::Clock::time_point;
  struct Known {
    PeerAddress address;  // where it takes links
    Time links{};         // when it has said so, and
    Time soup{};          // that it speaks SOUP
  };
  struct Reports {
    Report report;
    base::Gate gate;
  };

  // Begins, or goes on for another minute. With the lock. False when there is no network.
  bool KeepSearching();
  void Run();
  void Ask();
  void OnAnswer(const base::Datagram& answer);
  void ReportAll();

  std::atomic<bool> stop_ = false;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::optional<base::UdpSocket> socket_;  // stays once it is there
  std::map<uint64_t, Known> known_;        // by their ids
  Time needed_{};                          // the last time
  bool isRunning_ = false;
  std::shared_ptr<Reports> reports_;  // stays after the stop, for others that wait for it
  bool isReporting_ = false;

  std::thread thread_;
};

// What a device answers to such a search; empty if it is none. The address is the one that faces
// the asker.
std::string AnswerLanSearch(const std::string& question, const iot_init_info_t& device,
                            const PeerAddress& address);

}  // namespace p2p_link
