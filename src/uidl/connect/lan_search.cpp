#include "uidl/connect/lan_search.h"

#include "uidl.h"
#include "uidl/link/hole_punching.h"

namespace uidl {

// Fields of the message, by byte offset:
//   16  uid of the device
//   52  u32 library version of the client
//   56  random id of the session
//   64  u32 SearchType
Message MakeSearch(const std::string& uid, const RandomId& id, SearchKey key) {
  Message message(MSG_LAN_SEARCH, kToDevice, 68);
  message.Set(16, uid);
  message.Set(52, kKitVersion);
  message.Set(56, id);
  message.Set(64, static_cast<uint32_t>(key));
  return message;
}

LanSearch::LanSearch(std::shared_ptr<Kit> kit, std::shared_ptr<Link> link, bool onlyLooks)
    : kit_(std::move(kit)), link_(std::move(link)), onlyLooks_(onlyLooks) {}

void LanSearch::Search() {
  const Message search = MakeSearch(link_->uid(), link_->id(), SearchKey::kSession);
  link_->ExpectAnswer(Road::kLan);
  kit_->Broadcast(search);
  const std::lock_guard lock(mutex_);
  for (const sockaddr_in& home : homes_) kit_->Send(search, home);
}

void LanSearch::AddHomes(std::vector<sockaddr_in> homes) {
  for (sockaddr_in& home : homes) home.sin_port = htons(kit_->searchPort());
  const std::lock_guard lock(mutex_);
  homes_ = std::move(homes);
}

bool LanSearch::Takes(const Message& message) const {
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
  constexpr uint8_t kRefuses = 2;
  constexpr uint8_t kNewerProtocol = 7;
  hasFoundDevice_ = true;
  if (onlyLooks_) return link_->WakeOpener();
  if (!message.SessionId()) return OnOldDevice(message, from);
  const auto key = static_cast<SearchKey>(message.Number(196));
  const bool isRefusal = key == SearchKey::kHasNoFreeSession ||
                         (key == SearchKey::kSession && message.Byte(11) & kRefuses);
  if (isRefusal) {
    const bool isOld = key == SearchKey::kSession && message.Byte(2) < kNewerProtocol;
    return link_->Refuse(isOld ? UIDL_ER_OLD_DEVICE_FULL : UIDL_ER_DEVICE_FULL);
  }
  if (key != SearchKey::kSession) return;
  // Confirm every answer, since an earlier confirmation may have been lost.
  kit_->Send(MakeSearch(link_->uid(), link_->id(), SearchKey::kConfirmSession), from);
  if (link_->info().version == 0) link_->SetPeer(message.Number(184), message.Byte(2), 0);
  link_->OpenRoad(Road::kLan, message, from);
}

// Opens a session with an older device by hole punching. The client sends the punch request itself,
// since no server is involved. The request has the uid at offset 16 and the client's address at
// offset 36.
void LanSearch::OnOldDevice(const Message& message, const Peer& from) {
  if (link_->status() != kInvalidSession) return;
  link_->SetOldPeer();
  Message punch(MSG_P2P_PUNCH_TO, kToDevice, 52);
  punch.Set(16, link_->uid());
  punch.Set(36, message.Address(36));
  kit_->Send(punch, from);
  link_->ExpectAnswer(Road::kP2p);
  Message knock = MakeKnock(*link_, MSG_KNOCK);
  knock.SetByte(15, 1);
  kit_->Send(knock, from);
}

}  // namespace uidl
