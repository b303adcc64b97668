// Implements IRivaRoz: an endpoint, which connects and accepts streams over its UDP sockets.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "rux/endpoint/endpoint_runtime.h"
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
  void SetUnkownPackSink(IRuxUnkownPackSink* sink) override { unknownPacketSink_ = sink; }
  void SetSink(IRuxTcpSink* sink) override { *sink_ = sink; }
  int SetServerBlockSize(int size) override;
  sockaddr* GetLocalAddr() override;
  IRuxP2pClient* GetP2pClient() override { return &p2pClient_; }
  int __DSendRuxBuff(sockaddr* to, unsigned char* data, int length) override;
  IRuxTrans* GetRuxTrans() override { return &relayChannels_; }
  void SetUdpSendThreadCount(int count) override;
  void SetConnectTimeOut(int seconds) override;
  void Enable_DONTFRAGMENT(int isOn) override { runtime()->SetDontFragment(isOn != 0); }
  int GetClientsCount() override { return runtime()->CountStreams(); }
  RuxTcpCfg* GetPreCreateRuxTcpCfg() override { return &newStreamConfig_; }
  void SetCB(void (*callback)(int, int, long, unsigned char*, int)) override {
    callback_ = callback;
  }
  IMultCardTcp* CreateMultCard() override;
  void SetUserData(long long data) override { userData_ = data; }
  long long GetUserData() override { return userData_; }
  void LowCost() override;

  // --- Called by the endpoint's runtimes and streams

  Version version() const { return rules_.version; }
  const std::shared_ptr<SharedSink>& sink() const { return sink_; }
  IRuxUnkownPackSink* unknownPacketSink() const { return unknownPacketSink_; }
  void InvokeApplicationCallback(int event, int code, CRuxTcp* stream, unsigned char* data,
                                 int length);
  RuxTcpCfg MakeStreamConfig() const;
  int workerCount() const { return blockSize_ + 2; }
  int readersPerSocket() const { return readersPerSocket_; }
  CRuxTransSessionM& relayChannels() { return relayChannels_; }
  CRuxP2pClient& p2pClient() { return p2pClient_; }
  bool HasWorkForServiceThread() {
    return relayChannels_.HasChannels() || p2pClient_.HasPendingWork();
  }

 private:
  ~CRivaRozImp() = default;

  std::shared_ptr<EndpointRuntime> runtime();
  std::shared_ptr<UdpSocket> FirstSocket() { return runtime()->FirstSocket(); }
  void Send(std::string_view datagram, const sockaddr_in& to);
  bool IsCalledInsideEventCallback();
  bool Close();
  bool Open(const std::shared_ptr<UdpSocket>& socket);

  const VersionRules& rules_;
  RuxTcpCfg newStreamConfig_;
  const std::shared_ptr<SharedSink> sink_ = std::make_shared<SharedSink>(nullptr);
  std::atomic<IRuxUnkownPackSink*> unknownPacketSink_ = nullptr;
  std::atomic<void (*)(int, int, long, unsigned char*, int)> callback_ = nullptr;
  std::atomic<int> blockSize_ = 8, readersPerSocket_ = 1, connectTimeoutSeconds_ = 10;
  std::atomic<long long> userData_ = 0;
  std::atomic<bool> isLowCost_ = false;
  std::atomic<uint32_t> nextAttemptId_;
  sockaddr_in localAddress_{};

  CRuxTransSessionM relayChannels_;
  CRuxP2pClient p2pClient_;

  std::mutex openMutex_;  // locked while a thread opens the endpoint

  std::mutex mutex_;
  // Guarded by mutex_:
  std::shared_ptr<EndpointRuntime> runtime_ = std::make_shared<EndpointRuntime>(*this);
  // The runtime that was in use until the endpoint was last closed. It may still be shutting down,
  // and applications can still use its streams.
  std::shared_ptr<EndpointRuntime> previousRuntime_;
};

}  // namespace rux
