// Tries all connection methods for one device: directly with bubble or SOUP, by hole punching, and
// through two kinds of relays. All methods are tried at the same time.
//
// The first direct connection is used immediately, with or without hole punching. A relay is used
// only after a delay, or when hole punching has failed.
#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <functional>
#include <initializer_list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "base/clock.h"
#include "device_link/client/client.h"
#include "device_link/cloud/statistics.h"
#include "discovery/retrieve_addr_info.h"

namespace device_link {

class KemuClient final : public DeviceClient, private ProtocolSink {
 public:
  using Method = Protocol::_enProtocolType;
  using ProtocolFactory =
      std::function<std::unique_ptr<Protocol>(Method method, ProtocolSink& sink)>;

  KemuClient(ClientSink& sink, ProtocolFactory createProtocol, RetrieveAddrInfo& addresses,
             YoraStatistics& statistics)
      : sink_(sink),
        createProtocol_(std::move(createProtocol)),
        addresses_(addresses),
        report_(statistics) {}
  ~KemuClient() override { KemuClient::Close(); }

  int Connect(const std::string& host, const std::string& devid, uint16_t port) override;
  void BeginClose() override;
  void Close() override;
  std::shared_ptr<Protocol> GetConnectedProtocol() override;
  void SetTcptServer(const std::string& host, uint16_t port) override;

 private:
  struct Target {
    std::string host;
    std::string id;
    uint16_t port;

    std::string nameForLog() const { return id + "/" + host + ":" + std::to_string(port); }
  };
  enum class Result { kPending, kConnected, kFailed };

  // These functions run on the thread that has called Connect or Close:
  bool StartAllConnectors(const Target& target);
  void StartConnector(const char* name, void (KemuClient::*connector)(const Target&),
                      const Target& target, std::initializer_list<Method> methods);
  std::shared_ptr<Protocol> WaitForConnectedProtocol();
  std::optional<Method> FindBestMethod(bool relaysAllowed) const;
  void CloseAllConnections();

  // Each of these functions runs on its own thread. They connect directly, by hole punching, and
  // through relays:
  void LocalConnector(const Target& target);
  void YoraHoleConnector(const Target& target);
  void YoraTurnConnector(const Target& target);
  static bool holePunchNeeded(int clientNatType, int deviceNatType);  // values of base::NatType
  void ReportHolePunchFailure(_enStatusEventCode reason);
  // These functions try to reach the device. They return 0 if the device is connected, and another
  // number otherwise:
  int ConnectByWebSocket(const Target& target);
  int ConnectByRelay(const Target& target);
  int TryConnectionMethod(Method method, const std::string& ip, uint16_t port,
                          const Target& target);
  int TryConnectionMethod(Method method, const sockaddr_in& address, const Target& target);
  void MarkPendingMethodsAsFailed(const std::vector<Method>& methods);

  void OnClose(Protocol* protocol) override;
  void OnStream(const DeviceFrame& frame) override;
  void OnVconRecv(int vcon, std::span<const uint8_t> data) override;
  void OnStreamReqOpen(int channel, int stream, const char* description) override;
  void OnRecvAlarmMsgImg(const P2PAlarmMsgData& message) override;
  void OnFetchRecLists(std::string_view list, int total) override;
  void OnReplayData(const DeviceFrame& frame) override;
  void OnMotionDetectionSignal(bool motion) override;
  void OnConnectRefuse() override;
  void LogVideoFrame(const DeviceFrame& frame);
  void ExchangeBandwidth(const char* logLabel);

  ClientSink& sink_;
  const ProtocolFactory createProtocol_;
  RetrieveAddrInfo& addresses_;
  ConnectionReporter report_;

  std::atomic<bool> stopAttempts_ = false;     // if true, no new attempt to connect is made
  std::atomic<bool> isDeviceOffline_ = false;  // the cloud server reports the device as offline
  std::atomic<uint32_t> lastBandwidthExchange_ = 0;
  std::atomic<int> loggedFrames_ = 0;  // only the first video frames of a connection are logged
  // Not guarded by mutex_: used by the thread that runs Connect, and by Close after Connect has
  // returned.
  std::vector<std::thread> connectorThreads_;
  std::mutex closeMutex_;  // locked while the connector threads are joined

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  bool isConnecting_ = false;
  bool isClosed_ = false;
  std::string deviceName_;  // the device's name in the log
  base::Clock::time_point connectedAt_;
  // One protocol for each connection method. Changes only while no connector is running, so the
  // connectors read it without locking mutex_.
  std::array<std::shared_ptr<Protocol>, Protocol::kTypeCount> protocols_;
  std::array<Result, Protocol::kTypeCount> results_{};
  std::shared_ptr<Protocol> connectedProtocol_;
  int holeFailure_ = 0;
  std::string relayHost_;
  uint16_t relayPort_ = 0;
};

}  // namespace device_link
