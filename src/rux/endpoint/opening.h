// What an endpoint has from one closing to the next: the streams on its sockets, and what it does for
// others there, as a relay and as a broker. Streams that are dialled before it opens wait here for it.
//
// Readers, one or two for each socket, sort what comes. Workers run the streams. One more thread,
// from the first relay channel or introduction on, repeats registrations and requests, and forgets
// others' that are too old.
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

// Any thread may call it.
class Opening final : public std::enable_shared_from_this<Opening> {
 public:
  using StreamPtr = std::shared_ptr<CRuxTcp>;

  explicit Opening(CRivaRozImp& endpoint);

  // --- For its endpoint, which has another one before this one ends

  bool Open(const std::shared_ptr<UdpSocket>& socket);
  bool AddSocket(const std::shared_ptr<UdpSocket>& socket);
  // Waits for the end, whichever thread has begun it. An event has to return before its thread can end: in
  // one, nothing more is told, the rest is left to the background, and the result is false.
  bool End();
  bool isOpen() const { return isOpen_; }
  bool IsInEvent() const {
    return events_.IsCurrentThreadInside() || lastEvents_.IsCurrentThreadInside();
  }
  void StartServices();
  StreamPtr Dial(StreamPlan& plan);
  int CountStreams();
  void SetDontFragment(bool isOn);

  // --- For its streams, too

  CRivaRozImp& endpoint() { return endpoint_; }
  base::Gate& events() { return events_; }
  std::shared_ptr<UdpSocket> FirstSocket();
  void Drop(CRuxTcp& stream);
  // An accepted stream has connected, or what isn't a whole message yet takes another room in it.
  void OnAccepted(CRuxTcp& stream);
  void OnHeld(CRuxTcp& stream, size_t bytes);
  MultiCards& cards() { return cards_; }

 private:
  // Tells a peer's hellos apart: address, port, its number and its key of the stream.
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
  // With streamsMutex_ held:
  void StartWorkers();
  void AssignWorker(CRuxTcp& stream);
  StreamPtr Add(StreamPlan& plan);  // null without a free number
  StreamPtr Insert(const StreamPlan& plan);
  void ForgetHalfOpen(uint16_t id);

  CRivaRozImp& endpoint_;
  const Rules& rules_;
  IRuxUnkownPackSink* foreignSink_ = nullptr;  // as it was when the endpoint opened
  std::atomic<bool> isOpen_ = false;
  std::atomic<size_t> held_ = 0;  // by all accepted streams
  base::Gate events_;             // in front of all that its threads do for applications
  base::Gate lastEvents_;  // of threads and streams; they come while the other gate is closed, too
  std::atomic<std::thread::id> endingThread_;  // the first one that may wait
  std::latch end_{1};

  std::shared_mutex socketsMutex_;
  // Guarded by socketsMutex_:
  std::vector<std::shared_ptr<UdpSocket>> sockets_;
  std::vector<std::thread> readers_;

  std::shared_mutex streamsMutex_;
  // Guarded by streamsMutex_:
  std::map<uint16_t, StreamPtr> streams_;
  std::map<Origin, StreamPtr> accepted_;
  std::map<uint16_t, Origin> origins_;  // of these, by their numbers
  // Accepted ones whose peers haven't shown that they hear us, and since when.
  std::deque<std::pair<uint16_t, Time>> halfOpen_;
  std::vector<std::shared_ptr<Worker>> workers_;
  size_t nextWorker_ = 0;

  std::atomic<bool> needsServices_ = false;
  std::mutex servicesMutex_;
  std::condition_variable servicesChanged_;
  std::thread services_;  // guarded by servicesMutex_

  std::optional<RelayTable> relayTable_;  // until the end, as the next one: they hold sockets
  std::optional<Broker> broker_;
  MultiCards cards_;
};

}  // namespace rux
