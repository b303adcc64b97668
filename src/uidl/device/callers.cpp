#include "uidl/device/callers.h"

#include "base/thread.h"
#include "uidl/link/hole_punching.h"

namespace uidl {
namespace {

constexpr std::chrono::seconds kLook{1};  // how often to look for port searches that can end
constexpr std::chrono::seconds kLongestSearch{60};  // after the latest punch request
constexpr milliseconds kGuessStep{20};

}  // namespace

Callers::Callers(std::shared_ptr<Kit> kit, std::shared_ptr<Intake> intake,
                 std::function<void(const sockaddr_in& server)> onPunched)
    : kit_(std::move(kit)), intake_(std::move(intake)), onPunched_(std::move(onPunched)) {}

bool Callers::Takes(const Message& message) const {
  return message.command() == MSG_RLY_KNOCK ||
         (message.command() == MSG_P2P_PUNCH_TO && message.Text(16, kUidLength) == intake_->uid());
}

void Callers::OnMessage(const Message& message, const Peer& from) {
  return message.command() == MSG_RLY_KNOCK ? OnRelayKnock(message, from) : OnPunch(message, from);
}

// Handles a server's request to punch a hole to a client. Fields of the request, by byte offset:
//    16  uid of the device
//    36  address of the client
//   116  random id of the session; in longer requests only
//   124  u32 kind of the client's router; in longer requests only
// Only servers may send longer requests, since they make the device send punch
// messages for a long time.
void Callers::OnPunch(const Message& message, const Peer& from) {
  const bool isFromServer = intake_->IsServer(from);
  if (!message.SessionId()) {
    // Older clients tell the id of their session later. On the local network they send
    // this request themselves.
    if (!isFromServer && !kit_->MayAnswer(message.Address(36))) return;
    Message knock(MSG_KNOCK, kToPeer, 40);
    knock.Set(16, intake_->uid());
    kit_->Send(knock, message.Address(36));
    if (isFromServer) onPunched_(from.address);
    return;
  }
  if (!isFromServer) return;
  const std::shared_ptr<Link> link = intake_->TakeIn(*message.SessionId());
  if (!link || link->status() < kInvalidSession) return;
  if (link->status() == kInvalidSession) link->SetPeer(0, 0, message.Byte(124));
  KnockWhereToldTo(*link, message);
  if (!intake_->sendsProbes()) return;
  SearchPorts(link, message);
  onPunched_(from.address);
}

void Callers::SearchPorts(const std::shared_ptr<Link>& link, const Message& punch) {
  const uint8_t own = kit_->outside().router();
  const uint8_t other = punch.Byte(124);
  const bool guesses = own == kKeepsPort && other == kChangesPort;
  const bool offers = own == kChangesPort && other == kKeepsPort;
  if (!guesses && !offers) return;
  const auto end = Clock::now() + kLongestSearch;
  if (const auto search = searches_.find(link->id()); search != searches_.end()) {
    search->second.end = end;
    return search->second.ports->AddAddresses(OutsideAddresses(punch));
  }
  const auto ports = std::make_shared<PortSearch>(kit_);
  const Message knock = MakeKnock(*link, MSG_KNOCK);
  if (guesses) {
    ports->GuessPorts(OutsideAddresses(punch), knock, kGuessStep);
  } else {
    ports->OfferPorts(OutsideAddresses(punch), knock);
  }
  searches_[link->id()] = {link, ports, end};
  kit_->WakeAt(*this, Clock::now() + kLook);
}

// Handles a relay's request to serve a client. Fields of the request, by byte offset:
//   16  uid of the device
//   36  random id of the session; missing from older relays
// Fields of the answer:
//   36  i32: 0 if the device accepts the client, -1 if it refuses
//   40  random id of the session
// Requests for another uid are refused: they are meant for a device that has
// used this address before.
void Callers::OnRelayKnock(const Message& message, const Peer& from) {
  constexpr size_t kSizeWithId = 44;
  constexpr int kRefused = -1;
  const bool hasId = message.size() >= kSizeWithId;
  const bool isFromServer = intake_->IsServer(from);  // false if the relay is on another host
  if (!isFromServer && !kit_->MayAnswer(from.address, true)) return;
  if (hasId && intake_->HasClosed(message.Id(36))) return;
  const std::string uid = message.Text(16, kUidLength);
  bool isTakenIn = uid == intake_->uid();
  if (isTakenIn && hasId) {
    const std::shared_ptr<Link> link = intake_->TakeIn(message.Id(36), isFromServer);
    if (link && link->status() == kConnected) return;  // the session uses another route
    isTakenIn = link && link->MakeRoom();
    if (isTakenIn) link->ExpectAnswer(Road::kRelay);
  } else if (isTakenIn) {
    isTakenIn = intake_->MakeRoom();
    if (isTakenIn) intake_->ExpectOldClients();
  }
  Message answer(MSG_RLY_KNOCK, kFromDeviceToServer, hasId ? 48 : 40);
  answer.Set(16, uid);
  answer.Set(36, isTakenIn ? 0 : kRefused);
  if (hasId) answer.Set(40, message.Id(36));
  kit_->Send(answer, from);
}

// Ends port searches that are no longer needed. While the session uses a relay, the search goes on,
// because the session can move to a port that is found later. A port that was found stays open as
// long as the session uses it.
Clock::time_point Callers::OnTime(Clock::time_point now) {
  for (auto search = searches_.begin(); search != searches_.end();) {
    const std::shared_ptr<Link> link = search->second.link.lock();
    const bool lives = link && !link->isClosed() && link->status() >= kInvalidSession;
    const bool isDirect = lives && link->info().road < Road::kRelay;
    const bool isNeeded = isDirect ? link->usesCarrier() : lives && now < search->second.end;
    if (isNeeded) {
      if (isDirect) search->second.ports->StopKnocking();
      ++search;
      continue;
    }
    // Destroying a port search takes a while.
    base::RunInBackground([ports = std::move(search->second.ports)] {});
    search = searches_.erase(search);
  }
  return searches_.empty() ? Clock::time_point::max() : now + kLook;
}

}  // namespace uidl
