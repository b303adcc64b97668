// An endpoint: the streams on its sockets, and what it does for others there, as a relay and as a
// broker.
//
// Readers, one or two for each socket, sort what comes. Workers run the streams. One more thread,
// from the first relay channel or introduction on, repeats registrations and requests, and forgets
// others' that are too old.
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <thread>
#include <vector>

#include "base/gate.h"
#include "rux/endpoint/stream.h"
#include "rux/endpoint/udp_socket.h"
#include "rux/services/broker.h"
#include "rux/services/multi_card.h"
#include "rux/services/p2p_client.h"
#include "rux/services/relay_channels.h"
#include "rux/services/relay_table.h"

namespace rux {

class CRivaRozImp final : public IRivaRoz {
 public:
  explicit CRivaRozImp(Version version);

  // --- For applications, from any thread

  int Create(char* ip, unsigned short port) override;
  int AddBinding(char* ip, unsigned short port) override;
  IRuxTcp* Connect(char* ip, unsigned short port, int wait, long long userData, long long fixedRate,
                   int lossPerMille, char* relayChannel, IMultCardTcp* card,
                   RuxConnectInfo* info) override;
  int Attach(int descriptor) override;
  int Dettach() override;
  void Destroy() override;
  void SetUnkownPackSink(IRuxUnkownPackSink* sink) override { nextForeignSink_ = sink; }
  void SetSink(IRuxTcpSink* sink) override { *sink_ = sink; }
  int SetServerBlockSize(int size) override;
  sockaddr* GetLocalAddr() override;
  IRuxP2pClient* GetP2pClient() override { return &p2pClient_; }
  int __DSendRuxBuff(sockaddr* to, unsigned char* data, int length) override;
  IRuxTrans* GetRuxTrans() override { return &relayChannels_; }
  void SetUdpSendThreadCount(int count) override;
  void SetConnectTimeOut(int seconds) override;
  void Enable_DONTFRAGMENT(int isOn) override;
  int GetClientsCount() override;
  RuxTcpCfg* GetPreCreateRuxTcpCfg() override { return &template_; }
  void SetCB(void (*callback)(int, int, long, unsigned char*, int)) override {
    callback_ = callback;
  }
  IMultCardTcp* CreateMultCard() override;
  void SetUserData(long long data) override { userData_ = data; }
  long long GetUserData() override { return userData_; }
  void LowCost() override;

  // --- For its streams and services

  const std::shared_ptr<Listener>& sink() const { return sink_; }
  base::Gate& events() { return events_; }
  void CallBack(int event, int code, CRuxTcp* stream, unsigned char* data, int length);
  std::shared_ptr<UdpSocket> FirstSocket();
  void Drop(CRuxTcp& stream);
  // An accepted stream has connected, or what isn't a whole message yet takes another room in it.
  void OnAccepted(CRuxTcp& stream);
  void OnHeld(CRuxTcp& stream, size_t bytes);
  CRuxTransSessionM& relayChannels() { return relayChannels_; }
  MultiCards& cards() { return cards_; }
  Version version() const { return rules_.version; }

 private:
  using StreamPtr = std::shared_ptr<CRuxTcp>;
  // Tells a peer's hellos apart: address, port, its number and its key of the stream.
  using Origin = std::tuple<in_addr_t, in_port_t, uint16_t, uint32_t>;

  ~CRivaRozImp() = default;

  bool IsInEvent() const { return events_.IsInside() || lastEvents_.IsInside(); }
  bool Close();
  bool EndEvents();
  void EndThreads();
  void EndStreams();
  int Open(std::shared_ptr<UdpSocket> socket);
  void StartReaders(const std::shared_ptr<UdpSocket>& socket);
  void StartServices();
  void RunServices();
  bool HasServicesToRun();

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
  void BreakLargest();
  RuxTcpCfg NewConfig() const;
  // With streamsMutex_ held:
  void StartWorkers();
  void AssignWorker(CRuxTcp& stream);
  StreamPtr Add(StreamPlan& plan);  // null without a free number
  StreamPtr AddFailing(StreamPlan& plan);
  void ForgetHalfOpen(uint16_t id);

  const Rules& rules_;
  RuxTcpCfg template_;
  const std::shared_ptr<Listener> sink_ = std::make_shared<Listener>(nullptr);
  std::atomic<IRuxUnkownPackSink*> nextForeignSink_ = nullptr;
  IRuxUnkownPackSink* foreignSink_ = nullptr;  // as it was when the endpoint opened
  std::atomic<void (*)(int, int, long, unsigned char*, int)> callback_ = nullptr;
  std::atomic<int> blockSize_ = 8, senders_ = 3, connectSeconds_ = 10;
  std::atomic<long long> userData_ = 0;
  std::atomic<bool> isLowCost_ = false;
  std::atomic<bool> isOpen_ = false;
  std::atomic<size_t> held_ = 0;  // by all accepted streams
  sockaddr_in localAddress_{};
  base::Gate events_;      // in front of all that its threads do for applications
  base::Gate lastEvents_;  // of threads and streams; they come while the other gate is closed, too

  std::mutex openMutex_;  // held while a thread opens it

  std::mutex endMutex_;
  std::condition_variable hasEnded_;
  // Guarded by endMutex_:
  bool isEnding_ = false;
  std::thread::id endingThread_;

  std::shared_mutex socketsMutex_;
  // Guarded by socketsMutex_:
  std::vector<std::shared_ptr<UdpSocket>> sockets_;
  std::vector<std::thread> readers_;

  std::shared_mutex streamsMutex_;
  // Guarded by streamsMutex_:
  std::map<uint16_t, StreamPtr> streams_;
  std::map<Origin, uint16_t> accepted_;
  std::map<uint16_t, Origin> origins_;  // the same the other way round
  // Accepted ones whose peers haven't shown that they hear us, and since when.
  std::deque<std::pair<uint16_t, Time>> halfOpen_;
  std::map<uint16_t, StreamPtr>
      former_;  // until it closes again: callers may be about to hold them
  std::vector<std::shared_ptr<Worker>> workers_;
  size_t nextWorker_ = 0;
  uint32_t nextKey_;

  std::atomic<bool> needsServices_ = false;
  std::mutex servicesMutex_;
  std::condition_variable servicesChanged_;
  // Guarded by servicesMutex_:
  bool stopServices_ = false;
  std::thread services_;

  CRuxTransSessionM relayChannels_;
  CRuxP2pClient p2pClient_;
  RelayTable relayTable_;
  Broker broker_;
  MultiCards cards_;
};

}  // namespace rux
