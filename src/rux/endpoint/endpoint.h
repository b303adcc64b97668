// Implements IRivaRoz: an endpoint, which connects and accepts streams over its UDP sockets.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "rux/endpoint/opening.h"
#include "rux/services/p2p_client.h"
#include "rux/services/relay_channels.h"

namespace rux {

class CRivaRozImp final : public IRivaRoz {
 public:
  explicit CRivaRozImp(Version version);

  // --- Called by applications, from any thread

  int Create(char* ip, unsigned short port) override;
  int AddBinding(char* ip, unsigned short port) override;
  IRuxTcp* Connect(char* ip, unsigned short port, int wait, long long userData, long long fixedRate,
                   int lossPerMille, char* relayChannel, IMultCardTcp* card,
                   RuxConnectInfo* info) override;
  int Attach(int descriptor) override;
  int Dettach() override;
  void Destroy() override;
  void SetUnkownPackSink(IRuxUnkownPackSink* sink) override { foreignSink_ = sink; }
  void SetSink(IRuxTcpSink* sink) override { *sink_ = sink; }
  int SetServerBlockSize(int size) override;
  sockaddr* GetLocalAddr() override;
  IRuxP2pClient* GetP2pClient() override { return &p2pClient_; }
  int __DSendRuxBuff(sockaddr* to, unsigned char* data, int length) override;
  IRuxTrans* GetRuxTrans() override { return &relayChannels_; }
  void SetUdpSendThreadCount(int count) override;
  void SetConnectTimeOut(int seconds) override;
  void Enable_DONTFRAGMENT(int isOn) override { opening()->SetDontFragment(isOn != 0); }
  int GetClientsCount() override { return opening()->CountStreams(); }
  RuxTcpCfg* GetPreCreateRuxTcpCfg() override { return &template_; }
  void SetCB(void (*callback)(int, int, long, unsigned char*, int)) override {
    callback_ = callback;
  }
  IMultCardTcp* CreateMultCard() override;
  void SetUserData(long long data) override { userData_ = data; }
  long long GetUserData() override { return userData_; }
  void LowCost() override;

  // --- Called by the endpoint's runtimes and streams

  Version version() const { return rules_.version; }
  const std::shared_ptr<Listener>& sink() const { return sink_; }
  IRuxUnkownPackSink* foreignSink() const { return foreignSink_; }
  void CallBack(int event, int code, CRuxTcp* stream, unsigned char* data, int length);
  RuxTcpCfg NewConfig() const;
  int CountWorkers() const { return blockSize_ + 2; }
  int CountReaders() const { return readers_; }
  CRuxTransSessionM& relayChannels() { return relayChannels_; }
  CRuxP2pClient& p2pClient() { return p2pClient_; }
  bool HasServicesToRun() { return relayChannels_.HasWork() || p2pClient_.HasWork(); }

 private:
  ~CRivaRozImp() = default;

  std::shared_ptr<Opening> opening();
  std::shared_ptr<UdpSocket> FirstSocket() { return opening()->FirstSocket(); }
  void Send(std::string_view datagram, const sockaddr_in& to);
  bool IsInEvent();
  bool Close();
  bool Open(const std::shared_ptr<UdpSocket>& socket);

  const Rules& rules_;
  RuxTcpCfg template_;
  const std::shared_ptr<Listener> sink_ = std::make_shared<Listener>(nullptr);
  std::atomic<IRuxUnkownPackSink*> foreignSink_ = nullptr;
  std::atomic<void (*)(int, int, long, unsigned char*, int)> callback_ = nullptr;
  std::atomic<int> blockSize_ = 8, readers_ = 1, connectSeconds_ = 10;
  std::atomic<long long> userData_ = 0;
  std::atomic<bool> isLowCost_ = false;
  std::atomic<uint32_t> nextKey_;
  sockaddr_in localAddress_{};

  CRuxTransSessionM relayChannels_;
  CRuxP2pClient p2pClient_;

  std::mutex openMutex_;  // locked while a thread opens the endpoint

  std::mutex mutex_;
  // Guarded by mutex_:
  std::shared_ptr<Opening> opening_ = std::make_shared<Opening>(*this);
  // The runtime before the last closing. It may still be shutting down, and applications can still
  // use its streams.
  std::shared_ptr<Opening> former_;
};

}  // namespace rux
