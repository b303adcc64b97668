#include "rux_device.h"

#include <vector>

#include "base/bytes.h"

namespace device_link {

using std::chrono::seconds;

RuxDevice::RuxDevice(uint16_t cameraPort, rux::Version version, std::optional<sockaddr_in> relay)
    : cameraPort_(cameraPort), version_(version), relay_(relay), thread_([this] { RunThread(); }) {}

RuxDevice::~RuxDevice() {
  ChangeState([&] {
    stop_ = true;
    if (stream_) tcp_.Shutdown();
  });
  thread_.join();
}

void RuxDevice::ChangeState(const std::function<void()>& change) {
  const std::lock_guard lock(mutex_);
  change();
  changed_.notify_all();
}

void RuxDevice::WaitUntil(const std::function<bool()>& condition) {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return stop_ || condition(); });
}

void RuxDevice::OpenChannel(const std::string& name) {
  ChangeState([&] { channelName_ = name; });
}

void RuxDevice::RunThread() {
  if (relay_) {
    WaitUntil([&] { return !channelName_.empty(); });
  } else {
    AnswerPunch();
  }
  IRivaRoz* const endpoint =
      version_ == rux::Version::kOne ? CreateRivaRoz() : RUX2::CreateRivaRoz();
  endpoint->SetSink(this);
  endpoint->Attach(udp_.fd());
  if (relay_) {
    std::string ip = base::FormatIpAddress(*relay_);
    endpoint->GetRuxTrans()->OpenChannel(ip.data(), ntohs(relay_->sin_port), channelName_.data());
  }
  WaitUntil([&] { return stream_ != nullptr; });
  if (!stop_) ForwardCameraMessages();
  endpoint->Dettach();
  endpoint->Destroy();
}

void RuxDevice::AnswerPunch() {
  const auto punch = udp_.Receive(base::Clock::now() + seconds(60), &stop_);
  if (!punch) return;
  const size_t begin = punch->data.find("<random>");
  // A client that knows the address connects without a punch message.
  if (begin == punch->data.npos) return;
  udp_.Send("<yora ver=\"1.0\"><head><cmd>30101</cmd></head>" + punch->data.substr(begin),
            punch->from);
}

// Forwards the camera's messages to the client until the camera closes the connection.
void RuxDevice::ForwardCameraMessages() {
  std::vector<uint8_t> message(8);
  while (base::ReceiveAll(tcp_.fd(), std::span(message).first(8))) {
    message.resize(base::ReadBigEndian32(&message[4]));
    if (!base::ReceiveAll(tcp_.fd(), message)) return;
    while (!stream_->SendBuff(message.data(), static_cast<int>(message.size()))) {
      if (stop_ || !stream_->IsConnected()) return;
      stream_->GetWaitEvent()->Wait(100);
    }
    message.resize(std::max<size_t>(message.size(), 8));
  }
}

void RuxDevice::OnStreamConnect(IRuxTcp* stream, int) {
  tcp_ = base::ConnectTcp(*base::ResolveIpv4("127.0.0.1", cameraPort_), seconds(5));
  ChangeState([&] { stream_ = stream; });
}

void RuxDevice::OnStreamRead(IRuxTcp*, unsigned char* data, int length) {
  std::string bytes = "LTCP";
  base::AppendBigEndian32(bytes, static_cast<uint32_t>(length));
  bytes.append(reinterpret_cast<const char*>(data), length);
  base::SendAll(tcp_.fd(), bytes.data(), bytes.size(), seconds(5));
}

}  // namespace device_link
