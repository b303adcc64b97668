#include "uidl/device/announced_clients.h"

#include "base/thread.h"
#include "uidl/link/hole_punching.h"

namespace uidl {
namespace {

// How often to check whether a port search is still needed.
constexpr std::chrono::seconds kCheckInterval{1};
// How long a port search continues after the latest punch request for its client.
constexpr std::chrono::seconds kSearchTimeout{60};
constexpr milliseconds kGuessStep{20};

}  // namespace

AnnouncedClients::AnnouncedClients(std::shared_ptr<Endpoint> endpoint,
                                   std::shared_ptr<SessionAcceptor> acceptor,
                                   std::function<void(const sockaddr_in& server)> onPunchRequest)
    : endpoint_(std::move(endpoint)),
      acceptor_(std::move(acceptor)),
      onPunchRequest_(std::move(onPunchRequest)) {}

bool AnnouncedClients::AcceptsMessage(const Message& message) const {
  return message.command() == MSG_RLY_KNOCK || (message.command() == MSG_P2P_PUNCH_TO &&
                                                message.Text(16, kUidLength) == acceptor_->uid());
}

void AnnouncedClients::OnMessage(const Message& message, const Peer& from) {
  return message.command() == MSG_RLY_KNOCK ? AnswerRelayRequest(message, from)
                                            : PunchHoleToClient(message, from);
}

// Handles a server's request to punch a hole to a client. Fields of the request, by byte offset:
//    16  uid of the device
//    36  address of the client
//   116  random id of the session; missing if the client is old
//   124  u32 type of the client's router; missing if the client is old
// Requests with a session id are accepted only from servers, because they make the device send
// punch messages for a long time.
void AnnouncedClients::PunchHoleToClient(const Message& message, const Peer& from) {
  const bool isFromServer = acceptor_->IsServer(from);
  if (!message.SessionId()) {
    // This client is old and sends its session id later. On the local network, old clients send
    // this request themselves, without a server.
    if (!isFromServer && !endpoint_->CountAnswerIfWithinLimit(message.Address(36))) return;
    Message punchMessage(MSG_KNOCK, kToPeer, 40);
    punchMessage.SetText(16, acceptor_->uid());
    endpoint_->Send(punchMessage, message.Address(36));
    if (isFromServer) onPunchRequest_(from.address);
    return;
  }
  if (!isFromServer) return;
  const std::shared_ptr<Link> link = acceptor_->FindOrCreateSession(*message.SessionId());
  if (!link || link->status() < kInvalidSession) return;
  if (link->status() == kInvalidSession) link->SetPeerInfo(0, 0, message.Byte(124));
  PunchHolesToListedAddresses(*link, message);
  if (!acceptor_->sendsProbes()) return;
  TryPunchingManyPorts(link, message);
  onPunchRequest_(from.address);
}

void AnnouncedClients::TryPunchingManyPorts(const std::shared_ptr<Link>& link,
                                            const Message& punchRequest) {
  const uint8_t ownRouter = endpoint_->publicAddresses().routerType();
  const uint8_t clientRouter = punchRequest.Byte(124);
  const bool mustGuessPorts = ownRouter == kKeepsPort && clientRouter == kChangesPort;
  const bool mustOfferPorts = ownRouter == kChangesPort && clientRouter == kKeepsPort;
  if (!mustGuessPorts && !mustOfferPorts) return;
  const auto end = Clock::now() + kSearchTimeout;
  if (const auto search = portSearches_.find(link->id()); search != portSearches_.end()) {
    search->second.giveUpTime = end;
    return search->second.ports->AddAddresses(ReadPublicAddresses(punchRequest));
  }
  const auto ports = std::make_shared<PortSearch>(endpoint_);
  const Message punchMessage = MakeHolePunchMessage(*link, MSG_KNOCK);
  if (mustGuessPorts) {
    ports->GuessPorts(ReadPublicAddresses(punchRequest), punchMessage, kGuessStep);
  } else {
    ports->OfferPorts(ReadPublicAddresses(punchRequest), punchMessage);
  }
  portSearches_[link->id()] = {link, ports, end};
  endpoint_->ScheduleHandler(*this, Clock::now() + kCheckInterval);
}

// Handles a relay's request to accept a client. Fields of the request, by byte offset:
//   16  uid of the device
//   36  random id of the session; missing from older relays
// Fields of the answer:
//   16  uid from the request
//   36  i32: 0 if the device accepts the client, -1 if it refuses
//   40  random id of the session
// The device refuses requests with another uid. They are meant for a device that has used the same
// address before.
void AnnouncedClients::AnswerRelayRequest(const Message& message, const Peer& from) {
  constexpr size_t kSizeWithId = 44;
  constexpr int kRefused = -1;
  const bool hasId = message.size() >= kSizeWithId;
  // A relay isn't always one of the device's servers, so this can be false.
  const bool isFromServer = acceptor_->IsServer(from);
  if (!isFromServer && !endpoint_->CountAnswerIfWithinLimit(from.address, true)) return;
  if (hasId && acceptor_->WasSessionClosedRecently(message.Id(36))) return;
  const std::string uid = message.Text(16, kUidLength);
  bool isAccepted = uid == acceptor_->uid();
  if (isAccepted && hasId) {
    const std::shared_ptr<Link> link = acceptor_->FindOrCreateSession(message.Id(36), isFromServer);
    if (link && link->status() == kConnected) return;  // a connected client needs no relay
    isAccepted = link && link->EnsureFreeSessionSlot();
    if (isAccepted) link->StartRoundTripMeasurement(RouteKind::kRelay);
  } else if (isAccepted) {
    isAccepted = acceptor_->EnsureFreeSessionSlot();
    if (isAccepted) acceptor_->AllowClientsWithoutSessionId();
  }
  Message answer(MSG_RLY_KNOCK, kFromDeviceToServer, hasId ? 48 : 40);
  answer.SetText(16, uid);
  answer.SetNumber32(36, isAccepted ? 0 : kRefused);
  if (hasId) answer.SetId(40, message.Id(36));
  endpoint_->Send(answer, from);
}

// Ends the port searches that are no longer needed. While a session uses a relay, its search
// continues for a while, because it may still find a direct route. If the session uses a port of
// the search, the search is kept, because destroying it would close the port.
Clock::time_point AnnouncedClients::RunDueTasks(Clock::time_point now) {
  for (auto search = portSearches_.begin(); search != portSearches_.end();) {
    const std::shared_ptr<Link> link = search->second.link.lock();
    const bool lives = link && !link->isClosed() && link->status() >= kInvalidSession;
    const bool isDirect = lives && link->info().route < RouteKind::kRelay;
    const bool isNeeded =
        isDirect ? link->BypassesEndpointSocket() : lives && now < search->second.giveUpTime;
    if (isNeeded) {
      if (isDirect) search->second.ports->StopHolePunching();
      ++search;
      continue;
    }
    // Destroying a port search can take a long time, so don't do it on the endpoint's thread.
    base::RunInBackground([ports = std::move(search->second.ports)] {});
    search = portSearches_.erase(search);
  }
  return portSearches_.empty() ? Clock::time_point::max() : now + kCheckInterval;
}

}  // namespace uidl
