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

constexpr int kDrawnNumber = 5;  // searches with another number aren't answered

std::string Padded(std::string text, size_t size) {
  text.resize(size);
  return text;
}

}  // namespace

UidlDevice::UidlDevice(OnMessage onMessage, uint16_t port)
    : onMessage_(std::move(onMessage)), socket_(port), thread_([this] { Run(); }) {}

UidlDevice::~UidlDevice() {
  stop_ = true;
  WakeReader(socket_);
  thread_.join();
}

void UidlDevice::Announce() const {
  base::Settings settings = base::settings();
  settings.lanBroadcast = "127.0.0.1";
  settings.uidlSearchPort = socket_.port();
  settings.uidlMasters = {};
  std::copy_n(kUidlKey, settings.uidlKey.size(), settings.uidlKey.begin());
  base::SetSettings(settings);
}

void UidlDevice::Run() {
  constexpr std::chrono::seconds kAlivePeriod{2};
  auto nextAlive = Clock::now() + kAlivePeriod;
  while (!stop_) {
    const auto datagram = socket_.Receive(nextAlive, &stop_);
    if (isSilent_) continue;
    const bool arrives = datagram && ntohs(datagram->from.sin_port) != shutOut_;
    if (arrives) OnDatagram(Unscrambled(datagram->data), datagram->from);
    if (Clock::now() < nextAlive) continue;
    nextAlive += kAlivePeriod;
    SendNotice(0x0428);
  }
}

void UidlDevice::OnDatagram(const std::string& message, const sockaddr_in& from) {
  const int command = UidlCommand(message);
  bool isForSession = false;
  {
    const std::lock_guard lock(mutex_);
    if (commands_.empty() || commands_.back() != command) commands_.push_back(command);
    if (command > 0 && !sessionId_.empty()) {
      const size_t idAt = isOld_ ? 12 : command == 0x0407 ? 20 : 16;
      isForSession = ((message[3] & 8) == 0) == isOld_ &&
                     message.compare(idAt, sessionId_.size(), sessionId_) == 0;
    }
    if (isForSession) client_ = from;
    if (isForSession && command == 0x0417) sessionId_.clear();
    added_.notify_all();
  }
  const auto id = [&](size_t at) { return message.substr(at, isOld_ ? 4 : 8); };
  switch (command) {
    case 0x0601:
    case 0x0603:
      return OnSearch(message, from);
    case 0x0301:
      return Knock(0x0401, isOld_ ? "\0\0\0\0"s : id(116), ReadAddress(message, 36));
    case 0x0401:
      return Knock(0x0402, id(36), from);
    case 0x0402:
      Knock(0x0404, id(36), from);
      return BeginSession(id(36), from);
    case 0x0404:
      return BeginSession(id(36), from);
    case 0x0407:
      if (isForSession && onMessage_) {
        onMessage_(message[14], std::string_view(message).substr(isOld_ ? 16 : 28));
      }
  }
}

void UidlDevice::Knock(int command, const std::string& id, const sockaddr_in& to) {
  SendMessage(UidlMessage(command, 0x33, kUid + id), to);
}

void UidlDevice::BeginSession(const std::string& id, const sockaddr_in& client) {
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
void UidlDevice::OnSearch(const std::string& message, const sockaddr_in& from) {
  if (message.size() == 88 && ReadLittle32(message, 68) != kDrawnNumber) return;
  if (isOld_) {
    return SendMessage(UidlMessage(0x0602, 0x12, kUid + AddressRecord(from) + Padded(kName, 132)),
                       from);
  }
  uint32_t key = ReadLittle32(message, 64);
  if (key != 0 && message.compare(16, 20, kUid) != 0) return;
  const std::string id = message.substr(56, 8);
  if (key == 2) return BeginSession(id, from);
  if (key == 1 && refuses_) key = 3;
  SendMessage(
      UidlMessage(0x0602, 0x12,
                  Padded(kUid, 36) + Padded(kName, 132) + "\x21\x05\x01\x03" + id + Little(key)),
      from);
}

void UidlDevice::Send(uint8_t channel, std::string_view message) {
  const std::lock_guard lock(mutex_);
  std::string data =
      isOld_ ? UidlMessage(0x0408, 0x12, std::string(message))
             : UidlMessage(0x0408, 0x12, "\x0C\0\0\0"s + sessionId_ + std::string(message), 8);
  data.replace(6, 2, Little(sequence_++));
  data.replace(12, 2, ShortId());
  data[14] = static_cast<char>(channel);
  SendMessage(data, client_);
}

std::string UidlDevice::ShortId() const {
  return hidesId_ ? std::string(2, '\0') : sessionId_.substr(0, 2);
}

void UidlDevice::SendNotice(int command) {
  const std::lock_guard lock(mutex_);
  if (sessionId_.empty()) return;
  std::string notice =
      isOld_ ? UidlMessage(command, 0x12, "") : UidlMessage(command, 0x12, sessionId_, 8);
  SendMessage(notice.replace(12, 2, ShortId()), client_);
}

void UidlDevice::Close() {
  SendNotice(0x0418);
  const std::lock_guard lock(mutex_);
  sessionId_.clear();
}

void UidlDevice::SendMessage(std::string message, const sockaddr_in& to) {
  if (isOld_) message[2] = 6;  // the protocol version of older devices
  if (!isSilent_) socket_.Send(Scrambled(message), to);
}

std::vector<int> UidlDevice::Commands() {
  const std::lock_guard lock(mutex_);
  return commands_;
}

bool UidlDevice::WaitForCommand(int command) {
  std::unique_lock lock(mutex_);
  return added_.wait_for(lock, std::chrono::seconds(20),
                         [&] { return std::ranges::find(commands_, command) != commands_.end(); });
}

}  // namespace test_devices
