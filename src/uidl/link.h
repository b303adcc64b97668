// One session: the roads that its messages can take, its channels, and what keeps it alive.
#pragma once

#include <array>
#include <span>

#include "uidl/kit.h"
#include "uidl/session.h"

namespace uidl {

// The better ones first.
enum class Road { kLan, kP2p, kRelay, kNone };

// Any thread may call. Messages and time come from the kit's thread.
class Link final : public Session, private Member {
 public:
  Link(std::shared_ptr<Kit> kit, std::string uid);
  ~Link() override;

  const std::string& uid() const { return uid_; }
  const RandomId& id() const { return id_; }

  // Asks for the device on the networks around and where else it may be at home. It opens a road
  // when it answers.
  void SearchLan();
  // On the kit's thread: what the servers know, and that a relay is asked for a road now.
  void SetDevice(uint32_t version, bool isOld);
  void ExpectRelay();
  // Waits until there is a road or the device has refused. False when that takes longer, and soon
  // after stop has become true.
  bool WaitForRoad(Clock::time_point deadline, const std::atomic<bool>& stop);
  bool isRefused() const;
  Road road() const;
  bool Uses(const Carrier& carrier) const;
  // True once the device has been told where to knock. Then its addresses outside are known.
  bool isPunched() const;
  std::vector<sockaddr_in> DeviceAddresses() const;
  Message MakeKnock(Command command) const;
  // Writes down for the servers what has become of the session.
  void Describe(Message& result) const;

  SessionStatus status() const override;
  const char* mode() const override;
  bool HasOldDevice() const override;
  milliseconds RetransmitTime() const override;
  int GetFreeChannel() override;
  int ChannelOn(uint8_t channel, ChannelSink& sink) override;
  void ChannelOff(uint8_t channel) override;
  int Write(uint8_t channel, std::span<const uint8_t> message) override;

 private:
  static constexpr size_t kChannels = 32;

  bool Takes(const Message& message) const override;
  void OnMessage(const Message& message, const Peer& from) override;
  Clock::time_point OnTime(Clock::time_point now) override;

  void OnSearchReply(const Message& message, const Peer& from);
  void OnOldSearchReply(const Message& message, const Peer& from);
  void OnPunch(const Message& message);
  void OnRelayStart(const Message& message, const Peer& from);
  void OnKnock(const Message& message, const Peer& from);
  void OnAlive(const Message& message, const Peer& from);
  bool CheckLife(Clock::time_point now);
  void End(SessionStatus status);
  template <class Function>
  void CallSink(uint8_t channel, Function function);

  // With mutex_ held:
  void OpenRoad(Road road, const Message& message, const Peer& from);
  // A message of the session, by the command that it has on a direct road.
  Message Make(Command command, std::span<const uint8_t> data = {}) const;

  Message MakeSearch(uint32_t key) const;
  void SendKnock(Command command, const Peer& to, uint16_t sequence = 0);

  const std::shared_ptr<Kit> kit_;
  const std::string uid_;
  const RandomId id_;

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  SessionStatus status_ = kInvalidSession;  // until there is a road
  bool isRefused_ = false;
  Road road_ = Road::kNone;
  Peer peer_{};                   // where the road begins
  std::optional<Message> punch_;  // tells the device's addresses
  Clock::time_point searched_;
  Clock::time_point knocked_;
  Clock::time_point opened_;
  milliseconds roundTrip_{0};
  uint8_t deviceProtocol_ = 0;
  uint32_t deviceVersion_ = 0;
  bool isHeard_ = false;  // since the road is open
  int silentSeconds_ = 0;
  std::array<uint16_t, kChannels> sequences_{};
  std::array<ChannelSink*, kChannels> sinks_{};
  ChannelSink* called_ = nullptr;  // right now

  // Set by the kit's thread with mutex_ held:
  bool isOld_ = false;    // the device knows short ids only
  uint16_t relayId_ = 0;  // names the session for the relay

  // Used by the kit's thread alone:
  Clock::time_point nextTick_;
  uint32_t ticks_ = 0;
};

}  // namespace uidl
