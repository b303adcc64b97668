/*
 * Plays the device's side of a datagram protocol: it answers searches, opens a session with a
 * client, and passes messages in both directions. Its thread unscrambles each datagram, records
 * the command, and checks under mutex_ whether it belongs to the session; the answer follows after
 * the lock is released. A session starts with a confirmed search or at the end of the punch
 * messages, and from then on Send and the keep-alive messages go to client_.
 */
#include "test_devices/uidl_device.h"

#include <algorithm>

#include "base/settings.h"
#include "test_devices/udp_peer.h"
#include "test_devices/uidl_wire.h"
#include "test_devices/wire.h"

namespace test_devices {
namespace {

using namespace std::string_literals;
using base::Clock;

constexpr int kAnsweredNumber = 5;  // searches with another number aren't answered

std::string PadWithZeros(std::string text, size_t size) {
  text.resize(size);
  return text;
}

}  // namespace

UidlDevice::UidlDevice(OnMessage onMessage, uint16_t port)
    : onMessage_(std::move(onMessage)), socket_(port), thread_([this] { RunThread(); }) {}

UidlDevice::~UidlDevice() {
  stop_ = true;
  WakeReader(socket_);
  thread_.join();
}

void UidlDevice::MakeClientsSearchHere() const {
  base::Settings settings = base::settings();
  settings.lanBroadcast = "127.0.0.1";
  settings.uidlSearchPort = socket_.port();
  // Without masters, clients can find the device only by the local search. The settings apply to
  // the whole process and aren't restored here.
  settings.uidlMasters = {};
  std::copy_n(kUidlKey, settings.uidlKey.size(), settings.uidlKey.begin());
  base::SetSettings(settings);
}

void UidlDevice::RunThread() {
  constexpr std::chrono::seconds kKeepAliveInterval{2};
  auto nextKeepAlive = Clock::now() + kKeepAliveInterval;
  while (!stop_) {
    const auto datagram = socket_.Receive(nextKeepAlive, &stop_);
    if (hasStoppedResponding_) continue;
    const bool arrives = datagram && ntohs(datagram->from.sin_port) != blockedPort_;
    if (arrives) OnDatagram(UnscrambleMessage(datagram->data), datagram->from);
    if (Clock::now() < nextKeepAlive) continue;
    // Counted from the previous due time, so a late round doesn't shift the later ones.
    nextKeepAlive += kKeepAliveInterval;
    SendSessionMessage(0x0428);
  }
}

void UidlDevice::OnDatagram(const std::string& message, const sockaddr_in& from) {
  const int command = ReadUidlCommand(message);
  bool isForSession = false;
  {
    const std::lock_guard lock(mutex_);
    // Repeats in a row are recorded once: 0x0601, 0x0601, 0x0407 gives two entries.
    if (commands_.empty() || commands_.back() != command) commands_.push_back(command);
    if (command > 0 && !sessionId_.empty()) {
      // The id follows the 16-byte header, in data messages after 4 more bytes. Older devices have
      // only its first two bytes, inside the header.
      const size_t idOffset = isOld_ ? 12 : command == 0x0407 ? 20 : 16;
      isForSession = ((message[3] & 8) == 0) == isOld_ &&
                     message.compare(idOffset, sessionId_.size(), sessionId_) == 0;
    }
    // Answers follow the client if its address or port changes.
    if (isForSession) client_ = from;
    if (isForSession && command == 0x0417) sessionId_.clear();
    // A thread in WaitForCommand can continue before the answer below is sent or StartSession is
    // called.
    added_.notify_all();
  }
  const auto readId = [&](size_t at) { return message.substr(at, isOld_ ? 4 : 8); };
  switch (command) {
    case 0x0601:
    case 0x0603:
      return OnSearchMessage(message, from);
    case 0x0301:
      return SendPunchMessage(0x0401, isOld_ ? "\0\0\0\0"s : readId(116), ReadAddress(message, 36));
    case 0x0401:
      // SendPunchMessage puts the id after the header and the uid, so it is at 16 + 20 = 36. Each
      // side answers with the next command: 0x0401, 0x0402, 0x0404. The last two start the
      // session, and doing so twice only sets the same id again.
      return SendPunchMessage(0x0402, readId(36), from);
    case 0x0402:
      SendPunchMessage(0x0404, readId(36), from);
      return StartSession(readId(36), from);
    case 0x0404:
      return StartSession(readId(36), from);
    case 0x0407:
      if (isForSession && onMessage_) {
        // Called without mutex_, because the receiver may call Send, which locks it. The view is
        // valid only during the call.
        onMessage_(message[14], std::string_view(message).substr(isOld_ ? 16 : 28));
      }
  }
}

void UidlDevice::SendPunchMessage(int command, const std::string& id, const sockaddr_in& to) {
  SendMessage(MakeUidlMessage(command, 0x33, kUid + id), to);
}

void UidlDevice::StartSession(const std::string& id, const sockaddr_in& client) {
  const std::lock_guard lock(mutex_);
  sessionId_ = isOld_ ? id.substr(0, 2) : id;
  client_ = client;
}

// A search contains these fields:
//
//  16  uid
//  52  version
//  56  random id
//  64  purpose: 0 finds devices, 1 asks for a session, 2 confirms the session
//  68  number
void UidlDevice::OnSearchMessage(const std::string& message, const sockaddr_in& from) {
  if (message.size() == 88 && ReadLittle32(message, 68) != kAnsweredNumber) return;
  // Older devices ignore the purpose, so their sessions start only with punch messages.
  if (isOld_) {
    return SendMessage(
        MakeUidlMessage(0x0602, 0x12, kUid + MakeAddressRecord(from) + PadWithZeros(kName, 132)),
        from);
  }
  uint32_t purpose = ReadLittle32(message, 64);
  // A search for devices is answered whatever uid it contains, but a session needs the right one.
  if (purpose != 0 && message.compare(16, 20, kUid) != 0) return;
  const std::string id = message.substr(56, 8);
  if (purpose == 2) return StartSession(id, from);
  // The answer repeats the purpose, and 3 in place of 1 tells the client that it is refused.
  if (purpose == 1 && refusesSessions_) purpose = 3;
  SendMessage(MakeUidlMessage(0x0602, 0x12,
                              PadWithZeros(kUid, 36) + PadWithZeros(kName, 132) +
                                  "\x21\x05\x01\x03" + id + LittleEndian(purpose)),
              from);
}

void UidlDevice::Send(uint8_t channel, std::string_view message) {
  const std::lock_guard lock(mutex_);
  std::string data =
      isOld_ ? MakeUidlMessage(0x0408, 0x12, std::string(message))
             : MakeUidlMessage(0x0408, 0x12, "\x0C\0\0\0"s + sessionId_ + std::string(message), 8);
  // Fills in the header fields: the sequence number at 6, the short id at 12 and the channel at
  // 14. The message itself starts at 16 for older devices, otherwise at 16 + 4 + 8 = 28, as in
  // OnDatagram.
  data.replace(6, 2, LittleEndian(sequence_++));
  data.replace(12, 2, GetShortId());
  data[14] = static_cast<char>(channel);
  SendMessage(data, client_);
}

std::string UidlDevice::GetShortId() const {
  // Both callers hold mutex_, which protects the id.
  return omitsSessionId_ ? std::string(2, '\0') : sessionId_.substr(0, 2);
}

void UidlDevice::SendSessionMessage(int command) {
  const std::lock_guard lock(mutex_);
  if (sessionId_.empty()) return;
  std::string message =
      isOld_ ? MakeUidlMessage(command, 0x12, "") : MakeUidlMessage(command, 0x12, sessionId_, 8);
  SendMessage(message.replace(12, 2, GetShortId()), client_);
}

void UidlDevice::Close() {
  // This needs the id and locks mutex_ itself, so it comes before the lock and before the id is
  // cleared.
  SendSessionMessage(0x0418);
  const std::lock_guard lock(mutex_);
  sessionId_.clear();
}

void UidlDevice::SendMessage(std::string message, const sockaddr_in& to) {
  // Must be done before the message is scrambled.
  if (isOld_) message[2] = 6;  // the protocol version of older devices
  if (!hasStoppedResponding_) socket_.Send(ScrambleMessage(message), to);
}

std::vector<int> UidlDevice::GetReceivedCommands() {
  const std::lock_guard lock(mutex_);
  return commands_;
}

bool UidlDevice::WaitForCommand(int command) {
  std::unique_lock lock(mutex_);
  // Commands that arrived before the call count too, so this may return at once.
  return added_.wait_for(lock, std::chrono::seconds(20),
                         [&] { return std::ranges::find(commands_, command) != commands_.end(); });
}

}  // namespace test_devices
