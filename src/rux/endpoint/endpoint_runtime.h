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
class EndpointRuntime final : public std::enable_shared_from_this<EndpointRuntime> {
 public:
  using StreamPtr = std::shared_ptr<CRuxTcp>;

  explicit EndpointRuntime(CRivaRozImp& endpoint);

  // --- Called by the endpoint

  bool Open(const std::shared_ptr<UdpSocket>& socket);
  bool AddSocket(const std::shared_ptr<UdpSocket>& socket);
  // Stops all threads and closes the sockets. Returns true when this is done, even if several
  // threads call it at the same time.
  //
  // Inside an event callback, only stops further events and returns false. The rest is done in the
  // background, because it must wait for the callback to return.
  bool Shutdown();
  bool isOpen() const { return isOpen_; }
  bool IsCalledInsideEventCallback() const {
    return eventGate_.IsCurrentThreadInCallback() || finalEventGate_.IsCurrentThreadInCallback();
  }
  void StartServiceThread();
  StreamPtr ConnectStream(StreamSetup& setup);
  int CountStreams();
  void SetDontFragment(bool isOn);

  // --- Called by the endpoint and the streams

  CRivaRozImp& endpoint() { return endpoint_; }
  base::Gate& eventGate() { return eventGate_; }
  std::shared_ptr<UdpSocket> FirstSocket();
  void RemoveStream(CRuxTcp& stream);
  // Called when an accepted stream has completed its handshake, so it is no longer half-open.
  void OnAcceptedStreamConnected(CRuxTcp& stream);
  // Records how much memory the incomplete messages of an accepted stream use. If the streams from
  // one IP address, or all streams together, use too much, closes one of them.
  void UpdateBufferedBytes(CRuxTcp& stream, size_t bytes);
  MultiCardRegistry& multiCardStreams() { return multiCardStreams_; }

 private:
  // Identifies a peer's attempt to connect: the peer's IP address and port, and the numbers that
  // the peer has given the stream and the attempt.
  using ConnectAttempt = std::tuple<in_addr_t, in_port_t, uint16_t, uint32_t>;

  void StopThreads();
  void RunServiceThread();

  void OnDatagrams(const std::shared_ptr<UdpSocket>& socket, const sockaddr_in& from,
                   std::string_view datagrams, size_t datagramSize);
  StreamPtr DispatchDatagram(const std::shared_ptr<UdpSocket>& socket, const sockaddr_in& from,
                             std::string_view datagram);
  void OnP2pMessage(const std::shared_ptr<UdpSocket>& socket, const sockaddr_in& from,
                    std::string_view payload);
  void ReportFinalRelease(CRuxTcp& stream);
  StreamPtr FindStream(uint16_t streamId);
  StreamPtr AcceptStream(const Packet& connectRequest, const sockaddr_in& from);
  bool ExceedsMemoryLimit(const CRuxTcp& stream) const;
  void CloseLeastCompleteStream();
  // Call these functions only while streamsMutex_ is locked:
  void StartWorkers();
  void AssignWorker(CRuxTcp& stream);
  // Returns null if all stream numbers are in use.
  StreamPtr AddStreamWithRandomId(StreamSetup& setup);
  StreamPtr AddStreamWithGivenId(const StreamSetup& setup);
  void RemoveFromHalfOpenStreams(uint16_t streamId);

  CRivaRozImp& endpoint_;
  const VersionRules& rules_;
  IRuxUnkownPackSink* unknownPacketSink_ = nullptr;  // set when the endpoint is opened
  std::atomic<bool> isOpen_ = false;
  std::atomic<size_t> bufferedBytes_ = 0;  // memory for incomplete messages of all streams
  // Guards all events except the final ones. The shutdown begins with closing this gate.
  base::Gate eventGate_;
  // Guards the final events, which report that a thread has ended or a stream is released. They are
  // still sent while eventGate_ is closed.
  base::Gate finalEventGate_;
  std::atomic<std::thread::id> shutdownThread_;  // the thread that runs StopThreads
  std::latch shutdownDone_{1};

  std::shared_mutex socketsMutex_;
  // Guarded by socketsMutex_:
  std::vector<std::shared_ptr<UdpSocket>> sockets_;
  std::vector<std::thread> readers_;

  std::shared_mutex streamsMutex_;
  // Guarded by streamsMutex_:
  std::map<uint16_t, StreamPtr> streams_;
  // The streams that peers have opened, by the peer's attempt to connect.
  std::map<ConnectAttempt, StreamPtr> acceptedStreams_;
  // The attempts to connect, by the numbers of their streams. When a stream is removed, its attempt
  // is looked up here, because the attempt is the stream's key in acceptedStreams_.
  std::map<uint16_t, ConnectAttempt> connectAttempts_;
  // The numbers of the accepted streams whose peers haven't completed the handshake, with the time
  // of their first packet. The oldest stream is first.
  std::deque<std::pair<uint16_t, Time>> halfOpen_;
  std::vector<std::shared_ptr<Worker>> workers_;
  size_t nextWorker_ = 0;

  std::atomic<bool> hasServiceWork_ = false;
  std::mutex servicesMutex_;
  std::condition_variable servicesChanged_;
  std::thread serviceThread_;  // guarded by servicesMutex_

  // The relay table and the broker are destroyed during the shutdown, because they keep the sockets
  // open.
  std::optional<RelayTable> relayTable_;
  std::optional<Broker> broker_;
  MultiCardRegistry multiCardStreams_;
};

}  // namespace rux
