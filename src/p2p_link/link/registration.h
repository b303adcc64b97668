// Registers a device with the address gateway and keeps the device logged in at the P2P server, so
// that clients can find the device by its id. Also carries out the P2P server's requests for hole
// punching and relays.
#pragma once

#include <condition_variable>
#include <list>
#include <mutex>
#include <optional>
#include <thread>

#include "p2p_link/link/acceptor.h"
#include "p2p_link/link/gateway.h"
#include "p2p_link/link/punch.h"
#include "p2p_link/link_library.h"

namespace p2p_link {

// Registers the device on a thread of its own. The acceptor's thread handles the packets from
// servers.
class Registration final : public Acceptor::ServerPacketHandler {
 public:
  // Called when the device comes online or goes offline, with kOnline or kOffline and the device's
  // id. Also called for errors, with an error code and its description.
  using OnEvent = std::function<void(int code, const std::string& text)>;

  Registration(Acceptor& acceptor, std::shared_ptr<LinkLibrary> library, OnEvent onEvent);

  // Registers the device. If the device is already registered, disconnects it and registers it
  // again.
  void StartRegistration(const iot_init_info_t& device);
  // Stops all threads of this object. Must be called before the acceptor is destroyed, because the
  // threads use the acceptor. Doesn't wait until servers have answered.
  void StopRegistration();

 private:
  struct Answer {
    int code = 0;
    std::vector<uint8_t> payload;
  };
  struct PendingRequest {
    const Connection* server;
    uint32_t session;
    Command answerCommand;
    std::optional<Answer> answer;
  };
  using AnswerCheck = std::function<bool(const Answer& answer)>;

  void RunRegistrationLoop();
  void RegisterAndStayOnline(const iot_init_info_t& device);
  bool LogIn(const iot_init_info_t& device, const RegistrationResponse& gatewayResponse,
             Connection& server);
  void WaitUntilOffline(const std::string& deviceId, Connection& server);
  void SendCloseMessage(Connection& server);
  void StartJoiningRelay(const Packet& offer, Connection& server);
  void JoinRelay(const Packet& offer, const std::vector<uint8_t>& offerPayload, Connection& server);

  // Repeats the request until the answer is valid, and reports failureCode after each failed
  // attempt. Returns nullopt after six failed attempts, or if the connection to the server is lost.
  std::optional<Answer> RequestValidAnswer(Connection& server, const Packet& request,
                                           Command answerCommand, int failureCode,
                                           const AnswerCheck& isValid);
  std::optional<Answer> SendRequestAndWait(Connection& server, const Packet& request,
                                           Command answerCommand, base::milliseconds timeout);
  void SendPacket(Connection& to, const Packet& packet);
  void PauseUnlessInterrupted(base::milliseconds duration);
  int FindNatType(const std::string& stunServer);

  void OnPacket(const Packet& packet, const sockaddr_in& from, Connection* connection) override;
  bool IsServerConnection(const Connection& connection) override;
  base::Clock::time_point RunDueTasks(base::Clock::time_point now) override;

  Acceptor& acceptor_;
  const std::shared_ptr<LinkLibrary> library_;
  const OnEvent onEvent_;
  std::atomic<bool> stop_ = false;
  // If true, the current registration is cancelled, because a new one must begin or because stop_
  // is set.
  std::atomic<bool> isInterrupted_ = false;
  PacketSender sender_;

  // Used only by the acceptor's thread:
  DeviceHolePuncher holePuncher_{acceptor_};

  std::mutex mutex_;
  std::condition_variable stateChanged_;
  // Guarded by mutex_:
  std::optional<iot_init_info_t> deviceInfo_;
  std::list<PendingRequest> pendingRequests_;
  std::shared_ptr<Connection> server_;  // the connection to the P2P server
  std::optional<KeepAlive> keepAlive_;  // sends pings over server_; can be switched off
  int relayThreads_ = 0;                // number of threads that are connecting to relays

  std::thread thread_;
};

}  // namespace p2p_link
