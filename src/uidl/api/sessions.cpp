// The exported functions for sessions, their channels and their messages.
#include <algorithm>
#include <cstring>

#include "base/bytes.h"
#include "uidl/api/module.h"

namespace uidl {
namespace {

// The result of looking up a session number.
struct SessionOrError {
  std::shared_ptr<Module> module;
  std::shared_ptr<SessionEntry> entry;
  std::shared_ptr<Link> link;
  int error;  // 0 if the session is connected, otherwise the reason why it can't be used
};

SessionOrError FindSession(int sid) {
  SessionOrError found{GetModule(), nullptr, nullptr, UIDL_ER_NOT_INITIALIZED};
  if (!found.module) return found;
  found.entry = found.module->sessions.Get(sid);
  if (found.entry) found.link = found.entry->link();
  found.error = found.link ? found.link->status() : kInvalidSession;
  return found;
}

// Returns the session for which the application wants to set a callback. The session needn't be
// connected. Returns null if one of the arguments is invalid.
std::shared_ptr<SessionEntry> FindEntryForSettings(int sid, uint8_t channel, uint32_t guard) {
  const auto module = GetModule();
  if (guard != UIDL_GUARD || !module || channel >= Link::kChannelCount) return nullptr;
  return module->sessions.Get(sid);
}

UIDL_SessionInfoEx MakeSessionInfo(const SessionOrError& session) {
  constexpr struct {
    uint8_t mode;
    uint8_t relay;
  } kRouteModes[] = {{UIDL_MODE_LAN, 0},
                     {UIDL_MODE_P2P, 0},
                     {UIDL_MODE_RELAY, 1},
                     {UIDL_MODE_RELAY, 2},
                     {UIDL_MODE_NONE, 0}};
  const Link::Info info = session.link->info();
  const auto& route = kRouteModes[static_cast<int>(info.route)];
  const DeviceIds ids =
      session.module->endpoint->knownDevices().FindDevice(session.link->uid()).ids;
  const uint8_t ownRouter = session.module->endpoint->publicAddresses().routerType();
  UIDL_SessionInfoEx to{};
  to.mode = route.mode;
  to.relay = route.relay;
  to.is_device = session.link->role() == Role::kDevice;
  CopyText(to.uid, session.link->uid());
  CopyText(to.ip, base::FormatIpAddress(info.destination));
  to.port = ntohs(info.destination.sin_port);
  to.sent = info.sentCount;
  to.received = info.receivedCount;
  to.version = info.peerVersion;
  to.vendor_id = ids.vendor;
  to.product_id = ids.product;
  to.group_id = ids.group;
  to.own_nat_type = ownRouter;
  to.nat_type = info.peerRouter;
  to.has_udp = ownRouter != kBlocksDatagrams && ownRouter != kOnlyTcp;
  if (info.peerPublicAddress.sin_port != 0)
    CopyText(to.outside_ip, base::FormatIpAddress(info.peerPublicAddress));
  to.outside_port = ntohs(info.peerPublicAddress.sin_port);
  return to;
}

}  // namespace

void CloseSession(std::shared_ptr<Module> module, int sid,
                  const std::shared_ptr<SessionEntry>& entry) {
  constexpr int kClosedHere = 2;
  const std::weak_ptr<Module> weak = std::exchange(module, nullptr);
  if (!entry || !entry->CloseSessionIfOpen(kClosedHere)) return;
  module = weak.lock();
  if (module) module->sessions.RemoveIfSame(sid, entry);
}

}  // namespace uidl

using namespace uidl;

int UIDL_Check_Session_Status(int sid) {
  return FindSession(sid).error;
}

int UIDL_Session_Check_Ex(int sid, UIDL_SessionInfoEx* info) {
  constexpr uint32_t kShortSize = offsetof(UIDL_SessionInfoEx, group_id);
  const SessionOrError session = FindSession(sid);
  if (!session.module) return session.error;
  if (!info || (info->size != kShortSize && info->size != sizeof *info)) {
    return UIDL_ER_INVALID_ARGUMENT;
  }
  const uint32_t size = info->size;
  UIDL_SessionInfoEx full{};
  full.mode = UIDL_MODE_NONE;
  if (session.error == 0) full = MakeSessionInfo(session);
  full.size = size;
  std::memcpy(info, &full, size);
  return session.error;
}

int UIDL_Session_Check(int sid, UIDL_SessionInfo* info) {
  if (!info) return UIDL_ER_INVALID_ARGUMENT;
  const SessionOrError session = FindSession(sid);
  *info = {};
  info->mode = UIDL_MODE_NONE;
  if (session.error != 0) return session.error;
  const UIDL_SessionInfoEx full = MakeSessionInfo(session);
  info->mode = full.mode;
  info->is_device = full.is_device;
  std::memcpy(info->uid, full.uid, sizeof full.uid);
  std::memcpy(info->ip, full.ip, sizeof full.ip);
  info->port = full.port;
  info->sent = full.sent;
  info->received = full.received;
  info->version = full.version;
  info->vendor_id = full.vendor_id;
  info->product_id = full.product_id;
  info->group_id = full.group_id;
  info->nat_type = full.nat_type;
  return 0;
}

int UIDL_Session_Check_ByCallBackFn(int sid, void (*callback)(int sid, int status)) {
  const SessionOrError session = FindSession(sid);
  if (session.error != 0) return session.error;
  session.link->SetEndCallback([sid, callback](SessionStatus status) {
    if (callback) callback(sid, status);
  });
  return 0;
}

int UIDL_Get_Remote_ProtocolVersion(int sid) {
  const SessionOrError session = FindSession(sid);
  return session.error != 0 ? session.error : session.link->info().peerProtocol;
}

void UIDL_Session_Close(int sid) {
  auto module = GetModule();
  const auto entry = module ? module->sessions.Get(sid) : nullptr;
  CloseSession(std::move(module), sid, entry);
}

int UIDL_Session_Channel_ON(int sid, uint8_t channel) {
  const SessionOrError session = FindSession(sid);
  return session.error != 0 ? session.error : session.link->TurnOnChannel(channel);
}

int UIDL_Session_Channel_OFF(int sid, uint8_t channel) {
  const SessionOrError session = FindSession(sid);
  if (session.error != 0) return session.error;
  return channel < Link::kChannelCount ? session.entry->TurnOffChannel(channel)
                                       : UIDL_ER_CHANNEL_OFF;
}

int UIDL_Session_Channel_Check_ON_OFF(int sid, uint8_t channel) {
  const SessionOrError session = FindSession(sid);
  if (session.error != 0) return session.error;
  if (channel >= Link::kChannelCount) return UIDL_ER_INVALID_ARGUMENT;
  return session.link->IsChannelOn(channel);
}

int UIDL_Session_Get_Free_Channel(int sid) {
  const SessionOrError session = FindSession(sid);
  return session.error != 0 ? session.error : session.link->TurnOnFreeChannel();
}

int UIDL_Session_Write(int sid, const char* data, int length, uint8_t channel) {
  if (length < 0 || static_cast<size_t>(length) > Session::kMaxMessageSize) {
    return GetModule() ? UIDL_ER_INVALID_ARGUMENT : UIDL_ER_NOT_INITIALIZED;
  }
  const SessionOrError session = FindSession(sid);
  return session.error != 0 ? session.error
                            : session.link->Write(channel, base::AsBytes(data, length));
}

int UIDL_Session_Read(int sid, char* buffer, int size, int timeoutMs, uint8_t channel) {
  return UIDL_Session_Read_Check_Lost(sid, buffer, size, timeoutMs, nullptr, nullptr, channel);
}

int UIDL_Session_Read_Check_Lost(int sid, char* buffer, int size, int timeoutMs, uint16_t* sequence,
                                 uint8_t* isLost, uint8_t channel) {
  const SessionOrError session = FindSession(sid);
  if (session.error != 0) return session.error;
  const std::span destination(reinterpret_cast<uint8_t*>(buffer), buffer ? std::max(size, 0) : 0);
  ChannelInbox::ReceivedMessage message{};
  const int length = ReadWithTimeout(
      milliseconds(timeoutMs),
      [&](milliseconds limit) { return session.link->Read(channel, destination, limit, message); },
      0);
  if (length == UIDL_ER_INVALID_SESSION && session.module->isEnding) return UIDL_ER_TIMED_OUT;
  if (length > 0 && sequence) *sequence = message.sequenceNumber;
  if (length > 0 && isLost) *isLost = message.followsLoss;
  return length;
}

int UIDL_Set_Partial_Encryption(int sid, uint8_t isOn) {
  const SessionOrError session = FindSession(sid);
  if (session.error != 0) return session.error;
  return session.link->SetPartialScrambling(isOn != 0) ? 0 : UIDL_ER_NO_PARTIAL_ENCRYPTION;
}

void UIDL_Session_Set_Channel_RcvCb(int sid, uint8_t channel, UIDL_ReceiveCb callback,
                                    uint32_t guard) {
  if (const auto entry = FindEntryForSettings(sid, channel, guard))
    entry->SetReceiveCallback(channel, callback);
}

void UIDL_Session_Set_Channel_RcvIdleCb(int sid, uint8_t channel, UIDL_IdleCb callback,
                                        uint32_t guard) {
  if (const auto entry = FindEntryForSettings(sid, channel, guard))
    entry->SetIdleCallback(channel, callback);
}

void UIDL_Session_Set_CloseCb(int sid, uint8_t channel, UIDL_CloseCb callback, uint32_t guard) {
  if (const auto entry = FindEntryForSettings(sid, channel, guard))
    entry->SetCloseCallback(channel, callback);
}

int UIDL_Session_Write_Reliable_NB(int sid, const char* data, int length, uint8_t channel) {
  if (length < 0 || static_cast<size_t>(length) > ReliableQueue::kMaxMessageSize) {
    return UIDL_ER_RELIABLE_TOO_LONG;
  }
  const SessionOrError session = FindSession(sid);
  return session.error != 0
             ? session.error
             : session.link->WriteReliableMessage(channel, base::AsBytes(data, length));
}

int UIDL_Session_Write_Reliable_NB_Abort(int sid, uint8_t channel) {
  const SessionOrError session = FindSession(sid);
  return session.error != 0 ? session.error : session.link->DropReliableMessages(channel);
}

int UIDL_Reliable_All_MSG_Is_Sent(int sid, uint8_t channel) {
  const SessionOrError session = FindSession(sid);
  if (session.error != 0) return session.error;
  if (!session.link->IsChannelOn(channel)) return UIDL_ER_CHANNEL_OFF;
  return session.link->AreReliableMessagesDelivered(channel);
}

int RT(int sid, uint32_t guard) {
  constexpr int kWrongGuard = 99999;
  if (guard != UIDL_GUARD) return kWrongGuard;
  const SessionOrError session = FindSession(sid);
  return session.link ? static_cast<int>(session.link->RetransmissionTimeout().count()) : 0;
}

int AT(int sid, uint32_t guard) {
  constexpr int kWrongGuard = 255;
  if (guard != UIDL_GUARD) return kWrongGuard;
  const SessionOrError session = FindSession(sid);
  return session.link ? session.link->secondsWithoutMessage() : 0;
}

int XD() {
  return -1;
}
