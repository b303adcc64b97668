// Lets clients find a device, and accepts their sessions.
#pragma once

#include "uidl/connect/lan_search.h"
#include "uidl/link/link.h"
#include "uidl/link/wrong_passwords.h"

namespace uidl {

class Login;

// Answers searches for the device, and keeps new sessions until the application accepts them. All
// functions are thread-safe.
class SessionAcceptor final : public MessageHandler,
                              public LinkOwner,
                              public std::enable_shared_from_this<SessionAcceptor> {
 public:
  struct Options {
    std::string uid;
    std::string name;
    Link::Options sessions;
  };

  SessionAcceptor(std::shared_ptr<Endpoint> endpoint, Options options);
  // Stops accepting clients, and closes the sessions that the application hasn't accepted yet.
  void Stop();

  const std::string& uid() const { return options_.uid; }
  bool sendsProbes() const { return options_.sessions.sendsProbes; }
  void SetDeviceName(std::string name);
  // Accepts clients without a session id for the next minute. Called when an older relay has
  // announced such a client.
  void AllowClientsWithoutSessionId();
  // Sets the log-in, which knows the addresses of the device's servers.
  void SetLogin(const std::shared_ptr<const Login>& login);
  // Sets whether the device is logged in to its servers. Other programs on this machine can query
  // this with UIDL_Get_Capability.
  void SetLoggedIn(bool isLoggedIn) { isLoggedIn_ = isLoggedIn; }
  // Returns whether the session was closed within the last 20 seconds. Late messages must not open
  // such a session again.
  bool WasSessionClosedRecently(const RandomId& id);
  std::vector<RandomId> recentlyClosedIds() const;
  // Returns the next open session that the application hasn't accepted yet, or null if there is
  // none. The session is closed when the last reference to it is released.
  std::shared_ptr<Link> AcceptSession();
  // Waits for the next open session until the deadline, and returns null if there is none. To end
  // the wait earlier, set "stop" to true and wake the waiting thread.
  std::shared_ptr<Link> AcceptSession(Clock::time_point deadline, const std::atomic<bool>& stop);
  void WakeWaitingThreads();
  size_t waitingSessionCount() const;   // open sessions that the application hasn't accepted yet
  size_t halfOpenSessionCount() const;  // sessions that clients are still opening

  // Returns the session with this id, and creates a half-open session if the id is new. Returns
  // null if the session was closed recently. If there are too many half-open sessions, closes one
  // of them.
  std::shared_ptr<Link> FindOrCreateSession(const RandomId& id, bool isAnnouncedByServer = true);

  bool AcceptsMessage(const Message& message) const override;
  void OnMessage(const Message& message, const Peer& from) override;
  Clock::time_point RunDueTasks(Clock::time_point now) override;
  // Makes sure that there is a free slot for a new session. If necessary, ends the oldest session
  // whose client isn't verified (see Link::isPeerVerified). Returns false if no slot can be freed.
  bool EnsureFreeSessionSlot() override;
  bool IsServer(const Peer& peer) const override;
  WrongPasswords& wrongPasswords() override { return wrongPasswords_; }
  void OnSessionOpened(Link& link) override;
  void OnSessionClosed(Link& link) override;

 private:
  struct Entry {
    std::shared_ptr<Link> link;
    Clock::time_point start;
    // The client, if it has found the device by a search on the local network. The device offers it
    // the session several times, because messages can get lost.
    std::optional<Peer> searcher;
    Clock::time_point nextAnswer;
    bool isAnnouncedByServer = false;
    bool isHandedOut = false;
  };
  struct DelayedMessage {
    Clock::time_point time;
    Message message;
    Peer to;
  };

  std::string deviceName() const;
  void AnswerSearch(const Message& message, const Peer& from);
  void OpenConfirmedSession(const Message& message, const Peer& from);
  void AnswerOldClientSearch(const Message& message, const Peer& from);
  void AnswerCapabilityQuery(const Message& message, const Peer& from);
  void AnswerOldClientHolePunch(const Message& message, const Peer& from);
  void OpenSessionOverOldRelay(const Message& message, const Peer& from);
  void OfferSession(const Message& search, const Peer& from);
  Message MakeSearchAnswer(const RandomId& id, SearchType type) const;
  void SendTwice(Message message, const Peer& to);

  // The following functions must be called with mutex_ locked:
  Entry* FindSessionEntry(const RandomId& id);
  bool IsRecentlyClosedId(const RandomId& id);
  std::shared_ptr<Link> TakeExcessHalfOpenSession();
  std::shared_ptr<Link> TakeNextSession();

  const std::shared_ptr<Endpoint> endpoint_;
  const Options options_;
  // A random number from 1 to 15. Some searches contain such a number, and only devices with the
  // same number answer them. This avoids too many answers at once.
  const uint32_t searchGroup_;
  std::atomic<bool> isLoggedIn_ = false;
  WrongPasswords wrongPasswords_;

  mutable std::mutex mutex_;
  std::condition_variable sessionOpened_;
  // Guarded by mutex_:
  bool isStopped_ = false;
  std::string name_;
  std::weak_ptr<const Login> login_;
  std::vector<Entry> entries_;
  // The ids of recently closed sessions, and when they were closed. Late messages must not open
  // these sessions again.
  std::map<RandomId, Clock::time_point> recentlyClosed_;
  std::vector<DelayedMessage> delayedMessages_;
  Clock::time_point allowsClientsWithoutIdUntil_;
};

}  // namespace uidl
