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

constexpr uint8_t kNumber = 77;
constexpr size_t kMostUnacknowledged = 64;

uint64_t ReadNumber(std::string_view packet, size_t at) {
  return uint64_t{ReadLittle32(packet, at + 4)} << 32 | ReadLittle32(packet, at);
}

}  // namespace

UidlCamera::UidlCamera(CameraOptions options, int loss, uint16_t port)
    : camera_(std::move(options)),
      loss_(loss),
      device_(
          [this](uint8_t channel, std::string_view packet) {
            if (channel == 0) OnPacket(packet);
          },
          port) {
  thread_ = std::thread([this] { Run(); });
}

UidlCamera::~UidlCamera() {
  stop_ = true;
  thread_.join();
}

// Connects a new client with the camera, and resets the state of the stream.
void UidlCamera::BeginLink(uint8_t clientNumber) {
  if (link_) link_->Shutdown();
  link_ = std::make_shared<base::Socket>(
      base::ConnectTcp("127.0.0.1", camera_.port(), std::chrono::seconds(10)));
  clientNumber_ = clientNumber;
  expected_ = next_ = 0;
  early_.clear();
  unacknowledged_.clear();
}

void UidlCamera::Send(int type, uint64_t sequence, std::string_view data) {
  const uint8_t number = type == 0x01 ? kNumber : clientNumber_;
  device_.Send(0, "\x5A\x97\xC2\xF1"s + char(type) + '\x05' + Little(uint16_t(data.size())) +
                      Little(sequence) + '\0' + char(number) + "\0\0"s + std::string(data));
}

void UidlCamera::OnPacket(std::string_view packet) {
  if (!packet.starts_with("\x5A\x97\xC2\xF1") || packet.size() < 20) return;
  const std::lock_guard lock(mutex_);
  const uint64_t sequence = ReadNumber(packet, 8);
  switch (packet[4]) {
    case 0x01:
      if (!link_ || clientNumber_ != static_cast<uint8_t>(packet[17])) BeginLink(packet[17]);
      Send(0x41, 0);
      return Send(0x01, 0);
    case 0x02: {
      if (!link_ || packet[17] != kNumber || (loss_ != 0 && ++count_ % loss_ == 0)) return;
      if (sequence >= expected_) early_.emplace(sequence, packet.substr(20));
      for (auto next = early_.find(expected_); next != early_.end();
           next = early_.find(expected_)) {
        base::SendAll(link_->fd(), next->second.data(), next->second.size(),
                      std::chrono::seconds(10));
        early_.erase(next);
        ++expected_;
      }
      if (expected_ > 0) Send(0x46, expected_ - 1);
      if (early_.empty()) return;
      const uint64_t range[] = {early_.begin()->first, early_.begin()->first};
      return Send(
          0x45, 0,
          "\0\0\0\0\x01\0\0\0"s + Little(range[0]) + Little(range[1]) + std::string(48, '\0'));
    }
    case 0x45:
      unacknowledged_.erase(unacknowledged_.lower_bound(ReadNumber(packet, 28)),
                            unacknowledged_.upper_bound(ReadNumber(packet, 36)));
      return;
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
void UidlCamera::Run() {
  constexpr base::milliseconds kRepeat{30};
  auto repeat = base::Clock::now() + kRepeat;
  char data[1280];
  while (!stop_) {
    std::shared_ptr<base::Socket> link;
    bool isFull;
    {
      const std::lock_guard lock(mutex_);
      link = link_;
      isFull = unacknowledged_.size() >= kMostUnacknowledged;
      if (base::Clock::now() >= repeat) {
        for (const auto& [number, lost] : unacknowledged_) Send(0x02, number, lost);
        repeat = base::Clock::now() + kRepeat;
      }
    }
    if (!link || isFull || !base::WaitReadable(link->fd(), base::milliseconds(5))) {
      std::this_thread::sleep_for(base::milliseconds(!link || isFull));
      continue;
    }
    const ssize_t size = recv(link->fd(), data, sizeof data, 0);
    const std::lock_guard lock(mutex_);
    if (link != link_) continue;
    if (size <= 0) {
      link_ = nullptr;
      device_.Close();
      continue;
    }
    const std::string& sent = unacknowledged_[next_] = std::string(data, size);
    if (loss_ == 0 || ++count_ % loss_ != 0) Send(0x02, next_, sent);
    ++next_;
  }
}

}  // namespace test_devices
