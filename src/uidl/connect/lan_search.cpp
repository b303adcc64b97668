#include "uidl/connect/lan_search.h"

#include "uidl.h"
#include "uidl/link/hole_punching.h"

namespace uidl {

// Fields of the message, by byte offset:
//   16  uid of the device
//   52  u32 library version of the client
//   56  random id of the session
//   64  u32 SearchType
Message MakeSearchMessage(const std::string& uid, const RandomId& sessionId, SearchType type) {
  Message message(MSG_LAN_SEARCH, kToDevice, 68);
  message.SetText(16, uid);
  message.SetNumber32(52, kLibraryVersion);
  message.SetId(56, sessionId);
  message.SetNumber32(64, static_cast<uint32_t>(type));
  return message;
}

LanSearch::LanSearch(std::shared_ptr<Endpoint> endpoint, std::shared_ptr<Link> link,
                     bool onlyChecksPresence)
    : endpoint_(std::move(endpoint)),
      link_(std::move(link)),
      onlyChecksPresence_(onlyChecksPresence) {}

void LanSearch::SendLanSearch() {
  const Message search = MakeSearchMessage(link_->uid(), link_->id(), SearchType::kRequestSession);
  link_->StartRoundTripMeasurement(RouteKind::kLan);
  endpoint_->Broadcast(search);
  const std::lock_guard lock(mutex_);
  for (const sockaddr_in& home : deviceAddresses_) endpoint_->Send(search, home);
}

void LanSearch::SetDeviceAddresses(std::vector<sockaddr_in> addresses) {
  for (sockaddr_in& home : addresses) home.sin_port = htons(endpoint_->lanSearchPort());
  const std::lock_guard lock(mutex_);
  deviceAddresses_ = std::move(addresses);
}

bool LanSearch::AcceptsMessage(const Message& message) const {
  if (message.command() != MSG_LAN_SEARCH_R || message.Text(16, kUidLength) != link_->uid()) {
    return false;
  }
  const auto id = message.SessionId();
  return !id || id == link_->id();
}

// Handles the device's answer. Fields of the message, by byte offset:
//    16  uid of the device
//   184  u32 library version of the device
//   188  random id of the session
//   196  u32 SearchType
void LanSearch::OnMessage(const Message& message, const Peer& from) {
  constexpr uint8_t kRefusesSession = 2;
  constexpr uint8_t kFirstNewProtocol = 7;
  hasFoundDevice_ = true;
  if (onlyChecksPresence_) return link_->WakeConnectHandler();
  if (!message.SessionId()) return ConnectToOldDevice(message, from);
  const auto type = static_cast<SearchType>(message.Number32(196));
  const bool isRefusal =
      type == SearchType::kNoFreeSession ||
      (type == SearchType::kRequestSession && message.Byte(11) & kRefusesSession);
  if (isRefusal) {
    const bool isOld = type == SearchType::kRequestSession && message.Byte(2) < kFirstNewProtocol;
    return link_->SetRefusalReason(isOld ? UIDL_ER_OLD_DEVICE_FULL : UIDL_ER_DEVICE_FULL);
  }
  if (type != SearchType::kRequestSession) return;
  // Confirm every answer, since the confirmation of an earlier answer may have been lost.
  endpoint_->Send(MakeSearchMessage(link_->uid(), link_->id(), SearchType::kConfirmSession), from);
  if (link_->info().peerVersion == 0) link_->SetPeerInfo(message.Number32(184), message.Byte(2), 0);
  link_->OpenRoute(RouteKind::kLan, message, from);
}

// Opens a session with an older device by hole punching. Normally a server sends the punch request,
// but on the local network the client sends it itself. The request has the uid at offset 16 and the
// client's address at offset 36.
void LanSearch::ConnectToOldDevice(const Message& message, const Peer& from) {
  if (link_->status() != kInvalidSession) return;
  link_->UseShortSessionId();
  Message punchRequest(MSG_P2P_PUNCH_TO, kToDevice, 52);
  punchRequest.SetText(16, link_->uid());
  punchRequest.SetAddress(36, message.Address(36));
  endpoint_->Send(punchRequest, from);
  link_->StartRoundTripMeasurement(RouteKind::kP2p);
  Message punchMessage = MakeHolePunchMessage(*link_, MSG_KNOCK);
  punchMessage.SetByte(15, 1);
  endpoint_->Send(punchMessage, from);
}

}  // namespace uidl
