// Lets clients find a device and takes their sessions in.
#pragma once

#include "uidl/connect/lan_search.h"
#include "uidl/link/link.h"
#include "uidl/link/wrong_passwords.h"

namespace uidl {

class Login;

// Any thread may call.
class Intake final : public Member, public LinkOwner, public std::enable_shared_from_this<Intake> {
 public:
  struct Options {
    std::string uid;
    std::string name;
    Link::Options sessions;
  };

  Intake(std::shared_ptr<Kit> kit, Options options);
  // Nobody else is taken in. Sessions that weren't handed out end.
  void End();

  const std::string& uid() const { return options_.uid; }
  bool sendsProbes() const { return options_.sessions.sendsProbes; }
  void SetName(std::string name);
  // A relay is about to bring clients that don't name their sessions.
  void ExpectOldClients();
  // The log-in knows the device's servers.
  void SetLogin(const std::shared_ptr<const Login>& login);
  // Whether the servers know the device, for those who ask on this machine.
  void SetKnown(bool isKnown) { isKnown_ = isKnown; }
  // Just now: what its client says about it comes late.
  bool HasClosed(const RandomId& id);
  std::vector<RandomId> closedIds() const;
  // The next session that wasn't handed out yet; null if there is none. It closes when nobody holds
  // it any more.
  std::shared_ptr<Link> Accept();
  // Waits for it, until the deadline or until *stop is true and Wake was called.
  std::shared_ptr<Link> Accept(Clock::time_point deadline, const std::atomic<bool>& stop);
  void Wake();
  size_t waiting() const;     // to be handed out
  size_t connecting() const;  // half-open

  // The half-open session of a client that wants one. Null for one that was closed just now. Those that
  // servers announce don't make room for others that only the client has asked for.
  std::shared_ptr<Link> TakeIn(const RandomId& id, bool isAnnounced = true);

  bool Takes(const Message& message) const override;
  void OnMessage(const Message& message, const Peer& from) override;
  Clock::time_point OnTime(Clock::time_point now) override;
  // Anybody can open a session: the oldest one goes whose client isn't proven.
  bool MakeRoom() override;
  bool IsServer(const Peer& peer) const override;
  WrongPasswords& wrongPasswords() override { return wrongPasswords_; }
  void OnOpen(Link& link) override;
  void OnClose(Link& link) override;

 private:
  struct Entry {
    std::shared_ptr<Link> link;
    Clock::time_point start;
    std::optional<Peer> searcher;  // on the local network; hears that it can have a session
    Clock::time_point nextAnswer;
    bool isAnnounced = false;
    bool isHandedOut = false;
  };
  struct Delayed {
    Clock::time_point time;
    Message message;
    Peer to;
  };

  std::string name() const;
  void OnSearch(const Message& message, const Peer& from);
  void OnConfirmed(const Message& message, const Peer& from);
  void OnOldSearch(const Message& message, const Peer& from);
  void OnCapabilityQuery(const Message& message, const Peer& from);
  void OnOldKnock(const Message& message, const Peer& from);
  void OnOldRelayStart(const Message& message, const Peer& from);
  void Offer(const Message& search, const Peer& from);
  Message MakeAnswer(const RandomId& id, SearchKey key) const;
  void SendTwice(Message message, const Peer& to);

  // With mutex_ held:
  Entry* Find(const RandomId& id);
  bool WasClosed(const RandomId& id);
  std::shared_ptr<Link> TakeOutHalfOpen();
  std::shared_ptr<Link> TakeNext();

  const std::shared_ptr<Kit> kit_;
  const Options options_;
  const uint32_t drawnNumber_;  // of the searches that are answered
  std::atomic<bool> isKnown_ = false;
  WrongPasswords wrongPasswords_;

  mutable std::mutex mutex_;
  std::condition_variable opened_;
  // Guarded by mutex_:
  bool hasEnded_ = false;
  std::string name_;
  std::weak_ptr<const Login> login_;
  std::vector<Entry> entries_;
  std::map<RandomId, Clock::time_point> closed_;  // late messages don't open them again
  std::vector<Delayed> delayed_;
  Clock::time_point expectsOldClients_;  // until then
};

}  // namespace uidl
