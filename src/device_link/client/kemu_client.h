// The race of the five methods for one device.
//
// Three threads try them side by side, each thread its methods one after another: those on the
// local network, hole punching, and the relays. A direct or punched link wins as soon as it stands;
// a relay has to wait, in case one of those comes up meanwhile. What lost stays open until the
// client is closed.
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
  using NewProtocol = std::function<std::unique_ptr<Protocol>(Method, ProtocolSink&)>;

  KemuClient(ClientSink& sink, NewProtocol newProtocol, RetrieveAddrInfo& addresses,
             YoraStatistics& statistics)
      : sink_(sink),
        newProtocol_(std::move(newProtocol)),
        addresses_(addresses),
        report_(statistics) {}
  ~KemuClient() override { KemuClient::Close(); }

  int Connect(const std::string& host, const std::string& devid, uint16_t port) override;
  void Stop() override;
  void Close() override;
  std::shared_ptr<Protocol> Current() override;
  void SetTcptServer(const std::string& host, uint16_t port) override;

 private:
  struct Target {
    std::string host;
    std::string id;
    uint16_t port;

    std::string name() const { return id + "/" + host + ":" + std::to_string(port); }
  };
  enum class Result { kPending, kConnected, kFailed };

  // On the thread that connects:
  bool StartRace(const Target& target);
  void StartConnector(const char* name, void (KemuClient::*connector)(const Target&),
                      const Target& target, std::initializer_list<Method> methods);
  std::shared_ptr<Protocol> WaitForWinner();
  std::optional<Method> Winner(bool relaysMayWin) const;
  void EndRace();

  // One connector thread each:
  void LocalConnector(const Target& target);
  void YoraHoleConnector(const Target& target);
  void YoraTurnConnector(const Target& target);
  static bool holePunchNeeded(int ours, int theirs);  // base::NatType of both routers
  void HoleFailed(_enStatusEventCode why);
  // Their steps, which answer as ConnectToServer does:
  int ConnectByWebSocket(const Target& target);
  int ConnectByRelay(const Target& target);
  int Try(Method method, const std::string& ip, uint16_t port, const Target& target);
  int Try(Method method, const sockaddr_in& address, const Target& target);
  void GiveUp(const std::vector<Method>& methods);

  void OnClose(Protocol* protocol) override;
  void OnStream(const DeviceFrame& frame) override;
  void OnVconRecv(int vcon, std::span<const uint8_t> data) override;
  void OnStreamReqOpen(int channel, int stream, const char* description) override;
  void OnRecvAlarmMsgImg(const P2PAlarmMsgData& message) override;
  void OnFetchRecLists(std::string_view list, int total) override;
  void OnReplayData(const DeviceFrame& frame) override;
  void OnMotionDetectionSignal(bool motion) override;
  void OnConnectRefuse() override;
  void LogPicture(const DeviceFrame& frame);
  void ExchangeBandwidth(const char* what);

  ClientSink& sink_;
  const NewProtocol newProtocol_;
  RetrieveAddrInfo& addresses_;
  ConnectionReport report_;

  std::atomic<bool> raceIsOver_ = false;  // no new attempt begins
  std::atomic<bool> isOffline_ = false;   // the device, as the cloud says
  std::atomic<uint32_t> lastExchange_ = 0;
  std::atomic<int> pictures_ = 0;        // that came
  std::vector<std::thread> connectors_;  // used by whoever connects, afterwards by whoever closes
  std::mutex ending_;                    // held by the one of those who waits for them

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  bool connecting_ = false;
  bool closed_ = false;
  std::string name_;  // of the device, for the log
  base::Clock::time_point connectedAt_;
  std::array<std::shared_ptr<Protocol>, Protocol::kTypes> protocols_;  // stay during a race
  std::array<Result, Protocol::kTypes> results_{};
  std::shared_ptr<Protocol> current_;
  int holeFailure_ = 0;
  std::string relayHost_;
  uint16_t relayPort_ = 0;
};

}  // namespace device_link
