/*
 * Carries the bytes of a TCP connection to the camera in numbered packets that can get lost.
 * OnPacket, called by the device's thread, puts the client's packets in order and writes their
 * data to the connection. RunThread reads the camera's data, numbers it, and repeats it until the
 * client acknowledges it. Both share the link and the stream's state, so StartLink and Send must
 * be called with mutex_ held.
 */
#include "test_devices/uidl_camera.h"

#include <sys/socket.h>

#include "test_devices/wire.h"

// A packet of the reliable stream:
//
//   0       5A 97 C2 F1
//   4  u8   type
//   5  u8   version
//   6  u16  size of the data
//   8  u64  number of the packet
//  17  u8   the receiver's number, or the sender's number in a heartbeat
//  20       data
namespace test_devices {
namespace {

using namespace std::string_literals;

constexpr uint8_t kDeviceNumber = 77;
constexpr size_t kMaxUnacknowledged = 64;

uint64_t ReadNumber(std::string_view packet, size_t at) {
  return uint64_t{ReadLittle32(packet, at + 4)} << 32 | ReadLittle32(packet, at);
}

}  // namespace

UidlCamera::UidlCamera(CameraOptions options, int lossInterval, uint16_t port)
    : camera_(std::move(options)),
      lossInterval_(lossInterval),
      device_(
          [this](uint8_t channel, std::string_view packet) {
            if (channel == 0) OnPacket(packet);
          },
          port) {
  thread_ = std::thread([this] { RunThread(); });
}

UidlCamera::~UidlCamera() {
  stop_ = true;
  thread_.join();
}

// Connects a new client with the camera, and resets the state of the stream.
void UidlCamera::StartLink(uint8_t clientNumber) {
  // RunThread may still be waiting on the old connection. Shutdown wakes it, and its own
  // shared_ptr keeps the socket alive until it has finished.
  if (link_) link_->Shutdown();
  link_ = std::make_shared<base::Socket>(
      base::ConnectTcp("127.0.0.1", camera_.port(), std::chrono::seconds(10)));
  clientNumber_ = clientNumber;
  nextExpected_ = nextSequence_ = 0;
  earlyPackets_.clear();
  unacknowledged_.clear();
}

void UidlCamera::Send(int type, uint64_t sequence, std::string_view data) {
  const uint8_t number = type == 0x01 ? kDeviceNumber : clientNumber_;
  device_.Send(0, "\x5A\x97\xC2\xF1"s + char(type) + '\x05' + LittleEndian(uint16_t(data.size())) +
                      LittleEndian(sequence) + '\0' + char(number) + "\0\0"s + std::string(data));
}

void UidlCamera::OnPacket(std::string_view packet) {
  if (!packet.starts_with("\x5A\x97\xC2\xF1") || packet.size() < 20) return;
  const std::lock_guard lock(mutex_);
  const uint64_t sequence = ReadNumber(packet, 8);
  switch (packet[4]) {
    case 0x01:
      // A repeated heartbeat keeps the stream, and a new number restarts it. Without the cast, a
      // signed char would turn 200 into -56, which never matches, so each heartbeat would
      // reconnect.
      if (!link_ || clientNumber_ != static_cast<uint8_t>(packet[17])) StartLink(packet[17]);
      Send(0x41, 0);
      return Send(0x01, 0);
    case 0x02: {
      if (!link_ || packet[17] != kDeviceNumber ||
          (lossInterval_ != 0 && ++dataPacketCount_ % lossInterval_ == 0))
        return;
      // Packets with smaller numbers have already been passed on. They are dropped, but
      // acknowledged again below, in case the client missed that.
      if (sequence >= nextExpected_) earlyPackets_.emplace(sequence, packet.substr(20));
      // Passes on all packets up to the next gap. If 3 is expected and 4 and 5 are waiting, the
      // arrival of 3 sends all three, and 5 is acknowledged.
      for (auto next = earlyPackets_.find(nextExpected_); next != earlyPackets_.end();
           next = earlyPackets_.find(nextExpected_)) {
        base::SendAll(link_->fd(), next->second.data(), next->second.size(),
                      std::chrono::seconds(10));
        earlyPackets_.erase(next);
        ++nextExpected_;
      }
      // Until packet 0 has arrived there is nothing to acknowledge, and 0 - 1 would wrap around.
      if (nextExpected_ > 0) Send(0x46, nextExpected_ - 1);
      if (earlyPackets_.empty()) return;
      const uint64_t range[] = {earlyPackets_.begin()->first, earlyPackets_.begin()->first};
      return Send(0x45, 0,
                  "\0\0\0\0\x01\0\0\0"s + LittleEndian(range[0]) + LittleEndian(range[1]) +
                      std::string(48, '\0'));
    }
    case 0x45:
      unacknowledged_.erase(unacknowledged_.lower_bound(ReadNumber(packet, 28)),
                            unacknowledged_.upper_bound(ReadNumber(packet, 36)));
      return;
    // Acknowledges everything up to this number: of 4, 5 and 6, the number 5 leaves only 6.
    case 0x46:
      unacknowledged_.erase(unacknowledged_.begin(), unacknowledged_.upper_bound(sequence));
      return;
    case 0x20:
      if (link_) link_->Shutdown();
      link_ = nullptr;
      return;
  }
}

// Sends the camera's data to the client, and retransmits packets that haven't been acknowledged.
void UidlCamera::RunThread() {
  constexpr base::milliseconds kRetransmitInterval{30};
  auto nextRetransmit = base::Clock::now() + kRetransmitInterval;
  char data[1280];
  while (!stop_) {
    std::shared_ptr<base::Socket> link;
    bool isFull;
    {
      const std::lock_guard lock(mutex_);
      link = link_;
      isFull = unacknowledged_.size() >= kMaxUnacknowledged;
      if (base::Clock::now() >= nextRetransmit) {
        for (const auto& [number, lost] : unacknowledged_) Send(0x02, number, lost);
        nextRetransmit = base::Clock::now() + kRetransmitInterval;
      }
    }
    if (!link || isFull || !base::WaitUntilReadable(link->fd(), base::milliseconds(5))) {
      // Sleeps 1 ms if the wait for data was skipped, and 0 ms if it has already taken its 5 ms.
      std::this_thread::sleep_for(base::milliseconds(!link || isFull));
      continue;
    }
    const ssize_t size = recv(link->fd(), data, sizeof data, 0);
    const std::lock_guard lock(mutex_);
    // The client may have changed while the mutex was free. Data of the old connection must not
    // get a number in the new stream.
    if (link != link_) continue;
    if (size <= 0) {
      link_ = nullptr;
      device_.Close();
      continue;
    }
    // The packet is stored even if it is then "lost", so that a later retransmission delivers it.
    // Retransmissions aren't counted, and thus always go out.
    const std::string& sent = unacknowledged_[nextSequence_] = std::string(data, size);
    if (lossInterval_ == 0 || ++dataPacketCount_ % lossInterval_ != 0)
      Send(0x02, nextSequence_, sent);
    ++nextSequence_;
  }
}

}  // namespace test_devices
