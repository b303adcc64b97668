#include "punched_device.h"

#include <sys/socket.h>

#include "test_devices/wire.h"

namespace device_link {
namespace {

using namespace std::string_literals;
using base::milliseconds;
using test_devices::LittleEndian;
using test_devices::ReadBig32;
using test_devices::ReadLittle32;

constexpr uint32_t kSession = 0x5E551014;
constexpr size_t kMaxFragmentSize = 1320;

}  // namespace

PunchedDevice::PunchedDevice(uint16_t cameraPort, bool hasRelay, int lossInterval)
    : cameraPort_(cameraPort),
      hasRelay_(hasRelay),
      lossInterval_(lossInterval),
      thread_([this] { RunThread(); }) {}

PunchedDevice::~PunchedDevice() {
  stop_ = true;
  thread_.join();
}

void PunchedDevice::RunThread() {
  while (!stop_) {
    if (const auto datagram = udp_.Receive(base::Clock::now() + milliseconds(2), &stop_)) {
      client_ = datagram->from;
      OnDatagram(datagram->data);
    }
    if (tcp_) ForwardCameraMessage();
    if (!unacknowledged_.empty() && base::Clock::now() >= nextRetransmit_) SendUnacknowledged();
  }
}

void PunchedDevice::OnDatagram(std::string data) {
  if (data.starts_with("<yora ver=\"1.0\"><head><cmd>31101</cmd>")) {
    const size_t begin = data.find("<random>");
    const std::string random = data.substr(begin, data.find("</yora>") - begin);
    udp_.Send("<yora ver=\"1.0\"><head><cmd>30101</cmd></head>" + random + "</yora>", client_);
    return;
  }
  if (hasRelay_) {
    if (!data.starts_with("\x4E\x52\x55\x54"s)) return;
    if (data.substr(4, 4) == "\x01\x30\0\0"s) {
      udp_.Send("\x4E\x52\x55\x54\x01\x40\0\0....word1..."s + "word2...........", client_);
      return;
    }
    if (data.substr(4, 4) != "\x02\x30\0\0"s || data.substr(12, 8) != "word1...") return;
    data.erase(0, 32);
  }
  if (!data.starts_with("\x34\x12\x9A\xFF\0\0\0\x01"s)) return;
  const uint32_t command = ReadLittle32(data, 28);
  if (command == 1) {
    tcp_ = base::ConnectTcp(*base::ResolveIpv4("127.0.0.1", cameraPort_), std::chrono::seconds(5));
    Send(2, data.substr(32, 4));
  }
  if (ReadLittle32(data, 8) != kSession) return;
  if (command == 4) OnFragment(data);
  if (command == 5 && ReadLittle32(data, 32) == ownPackId_) {
    for (size_t at = 36; at < data.size(); at += 4) unacknowledged_.erase(ReadLittle32(data, at));
  }
  if (command == 7) tcp_.Close();
}

void PunchedDevice::OnFragment(std::string_view packet) {
  const uint32_t packId = ReadLittle32(packet, 32);
  if (packId != packId_) fragments_.clear();
  packId_ = packId;
  fragments_[ReadLittle32(packet, 36)] = packet.substr(48, ReadLittle32(packet, 44));
  std::string acknowledgement = LittleEndian(packId);
  for (const auto& [index, data] : fragments_) acknowledgement += LittleEndian(index);
  Send(5, acknowledgement);
  if (fragments_.size() < ReadLittle32(packet, 40) || packId == lastPackId_) return;
  lastPackId_ = packId;
  std::string message;
  for (const auto& [index, data] : fragments_) message += data;
  message = "LTCP" + test_devices::BigEndian32(static_cast<uint32_t>(message.size())) + message;
  base::SendAll(tcp_.fd(), message.data(), message.size(), std::chrono::seconds(5));
}

// Sends the camera's next message after the client has acknowledged the previous one.
void PunchedDevice::ForwardCameraMessage() {
  char bytes[64 * 1024];
  const ssize_t length = recv(tcp_.fd(), bytes, sizeof bytes, MSG_DONTWAIT);
  if (length > 0) receivedFromCamera_.append(bytes, length);
  if (!unacknowledged_.empty() || receivedFromCamera_.size() < 8) return;
  const size_t size = ReadBig32(receivedFromCamera_, 4);
  if (receivedFromCamera_.size() < 8 + size) return;
  ++ownPackId_;
  const uint32_t count = (size + kMaxFragmentSize - 1) / kMaxFragmentSize;
  for (uint32_t i = 0; i < count; ++i) {
    const std::string data =
        receivedFromCamera_.substr(8, size).substr(i * kMaxFragmentSize, kMaxFragmentSize);
    unacknowledged_[i] = LittleEndian(ownPackId_) + LittleEndian(i) + LittleEndian(count) +
                         LittleEndian(static_cast<uint32_t>(data.size())) + data;
  }
  receivedFromCamera_.erase(0, 8 + size);
  SendUnacknowledged();
}

void PunchedDevice::SendUnacknowledged() {
  for (const auto& [index, fragment] : unacknowledged_) Send(4, fragment);
  nextRetransmit_ = base::Clock::now() + milliseconds(50);
}

void PunchedDevice::Send(uint32_t command, const std::string& body) {
  const std::string packet = "\x34\x12\x9A\xFF\0\0\0\x01"s + LittleEndian(kSession) +
                             std::string(12, 0) + LittleEndian(ticket_++) + LittleEndian(command) +
                             body;
  if (lossInterval_ == 0 || ++sentCount_ % lossInterval_ != 0) udp_.Send(packet, client_);
}

}  // namespace device_link
