#include "test_devices/uidl_device.h"

#include <algorithm>
#include <array>

#include "base/settings.h"
#include "test_devices/wire.h"

// A message: 0 04 02; 2 u8 version; 3 u8 flags: 1 only 64 bytes are scrambled, 8 has a random id;
//   4 u16 size behind the head; 6 u16 sequence; 8 u16 command; 10 u8 route; 14 u8 channel; 16 ...
namespace test_devices {
namespace {

using namespace std::string_literals;
using base::Clock;

constexpr char kKey[] = "simulated key 01";
constexpr size_t kHead = 16;
constexpr int kDrawnNumber = 5;  // of the searches that it answers

uint32_t TurnLeft(uint32_t word, int bits) {
  return word << bits | word >> (32 - bits);
}

std::string TurnWords(std::string block, std::array<int, 4> bits) {
  std::string turned;
  for (size_t i = 0; i < 4; ++i) turned += Little(TurnLeft(ReadLittle32(block, 4 * i), bits[i]));
  return turned;
}

std::string WithKey(std::string bytes) {
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] ^= kKey[i];
  return bytes;
}

std::string ScrambledBlock(const std::string& block) {
  if (block.size() < 16) {
    const std::string keyed = WithKey(block);
    const std::vector<int> order = block.size() == 2   ? std::vector{1, 0}
                                   : block.size() == 4 ? std::vector{2, 3, 0, 1}
                                   : block.size() == 8 ? std::vector{5, 7, 4, 6, 2, 0, 3, 1}
                                                       : std::vector<int>{};
    if (order.empty()) return keyed;
    std::string mixed;
    for (const int from : order) mixed += keyed[from];
    return mixed;
  }
  const std::string keyed = WithKey(TurnWords(block, {29, 18, 25, 21}));
  std::string mixed;
  for (const int from : {11, 6, 0, 13, 9, 2, 15, 4, 1, 12, 14, 7, 8, 3, 10, 5})
    mixed += keyed[from];
  return TurnWords(mixed, {27, 31, 19, 23});
}

std::string UnscrambledBlock(const std::string& block) {
  if (block.size() < 16) return WithKey(ScrambledBlock(WithKey(block)));
  const std::string mixed = TurnWords(block, {5, 1, 13, 9});
  std::string keyed(16, '\0');
  size_t at = 0;
  for (const int to : {11, 6, 0, 13, 9, 2, 15, 4, 1, 12, 14, 7, 8, 3, 10, 5})
    keyed[to] = mixed[at++];
  return TurnWords(WithKey(keyed), {3, 14, 7, 11});
}

template <class Function>
std::string InBlocks(const std::string& bytes, Function function) {
  std::string changed;
  for (size_t at = 0; at < bytes.size(); at += 16) changed += function(bytes.substr(at, 16));
  return changed;
}

std::string Message(int command, int route, const std::string& rest, int flags = 0) {
  return "\x04\x02\x14"s + char(flags) + Little(uint16_t(rest.size())) + "\0\0"s +
         Little(uint16_t(command)) + char(route) + "\0\0\0\0\0"s + rest;
}

std::string Padded(std::string text, size_t size) {
  text.resize(size);
  return text;
}

}  // namespace

UidlDevice::UidlDevice(OnMessage onMessage)
    : onMessage_(std::move(onMessage)), thread_([this] { Run(); }) {}

UidlDevice::~UidlDevice() {
  stop_ = true;
  thread_.join();
}

void UidlDevice::Announce() const {
  base::Settings settings = base::settings();
  settings.lanBroadcast = "127.0.0.1";
  settings.uidlSearchPort = socket_.port();
  std::copy_n(kKey, settings.uidlKey.size(), settings.uidlKey.begin());
  base::SetSettings(settings);
}

void UidlDevice::Run() {
  constexpr std::chrono::seconds kAlivePeriod{2};
  auto nextAlive = Clock::now() + kAlivePeriod;
  while (!stop_) {
    const auto datagram = socket_.Receive(nextAlive, &stop_);
    if (isSilent_) continue;
    if (datagram) {
      const std::string& data = datagram->data;
      const std::string head = UnscrambledBlock(data.substr(0, kHead));
      OnDatagram(head + InBlocks(data.substr(kHead), UnscrambledBlock), datagram->from);
    }
    if (Clock::now() < nextAlive) continue;
    nextAlive += kAlivePeriod;
    SendNotice(0x0428);
  }
}

void UidlDevice::OnDatagram(std::string message, const sockaddr_in& from) {
  const int command = uint8_t(message[8]) | uint8_t(message[9]) << 8;
  const bool isWhole = message.starts_with("\x04\x02\x14"s) &&
                       message.size() == kHead + (ReadLittle32(message, 4) & 0xFFFF);
  bool isForSession = false;
  {
    const std::lock_guard lock(mutex_);
    const int noted = isWhole ? command : kMalformed;
    if (commands_.empty() || commands_.back() != noted) commands_.push_back(noted);
    const size_t idAt = command == 0x0407 ? 20 : 16;
    isForSession =
        !sessionId_.empty() && (message[3] & 8) != 0 && message.compare(idAt, 8, sessionId_) == 0;
    if (isForSession && command == 0x0417) sessionId_.clear();
    added_.notify_all();
  }
  if (!isWhole) return;
  if (command == 0x0601 || command == 0x0603) OnSearch(message, from);
  if (isForSession && command == 0x0407 && onMessage_) {
    onMessage_(message[14], std::string_view(message).substr(28));
  }
}

// 16 uid; 52 version; 56 random id; 64 u32 key: 0 who is there, 1 a session is asked for, 2 it is
//   confirmed; 68 u32 number
void UidlDevice::OnSearch(const std::string& message, const sockaddr_in& from) {
  if (message.size() == 88 && ReadLittle32(message, 68) != kDrawnNumber) return;
  uint32_t key = ReadLittle32(message, 64);
  if (key != 0 && message.compare(16, 20, kUid) != 0) return;
  const std::string id = message.substr(56, 8);
  if (key == 2) {
    const std::lock_guard lock(mutex_);
    sessionId_ = id;
    client_ = from;
    return;
  }
  if (key == 1 && refuses_) key = 3;
  SendMessage(
      Message(0x0602, 0x12,
              Padded(kUid, 36) + Padded(kName, 132) + "\x21\x05\x01\x03" + id + Little(key)),
      from);
}

void UidlDevice::Send(uint8_t channel, std::string_view message) {
  const std::lock_guard lock(mutex_);
  std::string data =
      Message(0x0408, 0x12, "\x0C\0\0\0"s + sessionId_ + std::string(message), 8 | 2);
  data.replace(6, 2, Little(sequence_++));
  data[14] = static_cast<char>(channel);
  SendMessage(data, client_);
}

void UidlDevice::SendNotice(int command) {
  const std::lock_guard lock(mutex_);
  if (!sessionId_.empty()) SendMessage(Message(command, 0x12, sessionId_, 8 | 2), client_);
}

void UidlDevice::Close() {
  SendNotice(0x0418);
  const std::lock_guard lock(mutex_);
  sessionId_.clear();
}

void UidlDevice::SendMessage(std::string message, const sockaddr_in& to) {
  if (!isSilent_) socket_.Send(InBlocks(message, ScrambledBlock), to);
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
