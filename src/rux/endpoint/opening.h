// The sockets, threads and streams of an endpoint. When the endpoint is closed, its EndpointRuntime
// is shut down and replaced by a new one. Applications can start streams before the endpoint is
// opened again: these streams wait in the new runtime. An open endpoint also serves other clients
// as a relay and as a broker for hole punching.
//
// Threads:
// - One or two readers for each socket receive the datagrams and pass them on.
// - Workers run the streams.
// - The service thread repeats registrations at relays and requests to brokers. It also removes
//   expired entries of other clients from the relay table and the broker. It starts when it is
//   first needed.
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <latch>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <thread>
#include <vector>

#include "base/gate.h"
#include "rux/endpoint/stream.h"
#include "rux/endpoint/udp_socket.h"
#include "rux/services/broker.h"
#include "rux/services/multi_card.h"
#include "rux/services/relay_table.h"

namespace rux {

// All public functions can be called from any thread.
class Opening final : public std::enable_shared_from_this<Opening> {
 public:
  using StreamPtr = std::shared_ptr<CRuxTcp>;

  explicit Opening(CRivaRozImp& endpoint);

  // --- Called by the endpoint

  bool Open(const std::shared_ptr<UdpSocket>& socket);
  bool AddSocket(const std::shared_ptr<UdpSocket>& socket);
  // Stops all threads and closes the sockets. If several threads call this, all of them wait until
  // it is done. Inside an event, it can't wait, because the event's own thread must end. Then it
  // stops further events, finishes in the background and returns false.
  bool End();
  bool isOpen() const { return isOpen_; }
  bool IsInEvent() const {
    return events_.IsCurrentThreadInside() || lastEvents_.IsCurrentThreadInside();
  }
  void StartServices();
  StreamPtr Dial(StreamPlan& plan);
  int CountStreams();
  void SetDontFragment(bool isOn);

  // --- Called by the endpoint and the streams

  CRivaRozImp& endpoint() { return endpoint_; }
  base::Gate& events() { return events_; }
  std::shared_ptr<UdpSocket> FirstSocket();
  void Drop(CRuxTcp& stream);
  // Called when an accepted stream has completed its handshake.
  void OnAccepted(CRuxTcp& stream);
  // Sets how much memory the incomplete messages of an accepted stream use. If all streams together
  // use too much, closes one of them.
  void OnHeld(CRuxTcp& stream, size_t bytes);
  MultiCards& cards() { return cards_; }

 private:
  // Identifies a peer's attempt to connect: IP address, port, the peer's number of the stream, and
  // the peer's number of the attempt.
  using Origin = std::tuple<in_addr_t, in_port_t, uint16_t, uint32_t>;

  void EndThreads();
  void RunServices();

  void OnDatagrams(const std::shared_ptr<UdpSocket>& socket, const sockaddr_in& from,
                   std::string_view datagrams, size_t each);
  StreamPtr Sort(const std::shared_ptr<UdpSocket>& socket, const sockaddr_in& from,
                 std::string_view datagram);
  void OnForeign(const std::shared_ptr<UdpSocket>& socket, const sockaddr_in& from,
                 std::string_view datagram);
  void ReportRelease(CRuxTcp& stream);
  StreamPtr Find(uint16_t id);
  StreamPtr Accept(const Packet& packet, const sockaddr_in& from);
  bool HoldsTooMuch(const CRuxTcp& stream) const;
  void BreakLeastComplete();
  // Call these functions only while streamsMutex_ is locked:
  void StartWorkers();
  void AssignWorker(CRuxTcp& stream);
  // Returns null if all stream numbers are in use.
  StreamPtr Add(StreamPlan& plan);
  StreamPtr Insert(const StreamPlan& plan);
  void ForgetHalfOpen(uint16_t id);

  CRivaRozImp& endpoint_;
  const Rules& rules_;
  IRuxUnkownPackSink* foreignSink_ = nullptr;  // set when the endpoint is opened
  std::atomic<bool> isOpen_ = false;
  std::atomic<size_t> held_ = 0;  // memory for incomplete messages of all streams
  base::Gate events_;             // guards all events except the final ones
  // Guards the final events, which report that a thread has ended or a stream is released. They are
  // still sent while eventGate_ is closed.
  base::Gate lastEvents_;
  std::atomic<std::thread::id> endingThread_;  // the thread that runs StopThreads
  std::latch end_{1};

  std::shared_mutex socketsMutex_;
  // Guarded by socketsMutex_:
  std::vector<std::shared_ptr<UdpSocket>> sockets_;
  std::vector<std::thread> readers_;

  std::shared_mutex streamsMutex_;
  // Guarded by streamsMutex_:
  std::map<uint16_t, StreamPtr> streams_;
  std::map<Origin, StreamPtr> accepted_;
  std::map<uint16_t, Origin> origins_;  // of acceptedStreams_, by stream number
  // Accepted streams whose peers haven't completed the handshake, with the time of their first
  // packet. The oldest is first.
  std::deque<std::pair<uint16_t, Time>> halfOpen_;
  std::vector<std::shared_ptr<Worker>> workers_;
  size_t nextWorker_ = 0;

  std::atomic<bool> needsServices_ = false;
  std::mutex servicesMutex_;
  std::condition_variable servicesChanged_;
  std::thread services_;  // guarded by servicesMutex_

  // These two are destroyed during the shutdown, because they keep the sockets open.
  std::optional<RelayTable> relayTable_;
  std::optional<Broker> broker_;
  MultiCards cards_;
};

}  // namespace rux
