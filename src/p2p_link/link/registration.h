// Makes a device known by its id: registers it with the address gateway, keeps it logged in with
// the server that introduces clients, and does what that server asks for.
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

// A thread of its own goes through the steps. What servers send comes on the acceptor's.
class Registration final : public Acceptor::Introducer {
 public:
  // Hears how it goes: kOnline and kOffline with the device's id, or a failure.
  using OnEvent = std::function<void(int code, const std::string& text)>;

  Registration(Acceptor& acceptor, std::shared_ptr<LinkLibrary> library, OnEvent onEvent);

  // Registers the device, or gives up what there is and registers it anew.
  void Begin(const iot_init_info_t& device);
  // Before the acceptor ends, which calls this object until then. Doesn't wait for servers.
  void End();

 private:
  struct Answer {
    int code = 0;
    std::vector<uint8_t> payload;
  };
  struct Question {
    const Connection* to;
    uint32_t session;
    Command answeredBy;
    std::optional<Answer> answer;
  };
  using Check = std::function<bool(const Answer&)>;

  void Run();
  void Register(const iot_init_info_t& device);
  bool LogIn(const iot_init_info_t& device, const DeviceIntroduction& introduction,
             Connection& server);
  void StayOnline(const std::string& id, Connection& server);
  void SayGoodbye(Connection& server);
  void OnRelayOffer(const Packet& packet, Connection& server);
  void JoinRelay(const Packet& request, const std::vector<uint8_t>& record, Connection& server);

  // Asks until the answer is good, and reports the failure each time that it isn't. Nothing once
  // the server is lost, nor after six failures: what it has said before may hold no more.
  std::optional<Answer> Insist(Connection& server, const Packet& request, Command answeredBy,
                               int failure, const Check& isGood);
  std::optional<Answer> Ask(Connection& server, const Packet& request, Command answeredBy,
                            base::milliseconds limit);
  void Send(Connection& to, const Packet& packet);
  void Pause(base::milliseconds time);
  int FindNatType(const std::string& stunServer);

  void OnPacket(const Packet& packet, const sockaddr_in& from, Connection* on) override;
  bool Uses(const Connection& connection) override;
  base::Clock::time_point Update(base::Clock::time_point now) override;

  Acceptor& acceptor_;
  const std::shared_ptr<LinkLibrary> library_;
  const OnEvent onEvent_;
  std::atomic<bool> stop_ = false;
  std::atomic<bool> isInterrupted_ = false;  // also: the device has to be registered anew
  PacketSender sender_;

  // Used by the acceptor's thread alone:
  PunchAnswers punches_{acceptor_};

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::optional<iot_init_info_t> device_;
  std::list<Question> questions_;
  std::shared_ptr<Connection> server_;
  std::optional<KeepAlive> keepAlive_;  // of the link to it
  int relays_ = 0;                      // that are being joined

  std::thread thread_;
};

}  // namespace p2p_link
