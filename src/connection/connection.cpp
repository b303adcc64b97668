#include "connection/connection.h"

#include <utility>

namespace connection {

KEConnect::KEConnect(long conn, Events& events, const Environment& environment)
    : environment_(environment),
      frames_([this] {
        if (const auto device = GetDevice()) device->Throttle();
      }),
      decode_(conn, events, frames_) {}

KEConnect::~KEConnect() {
  Disconnect();
}

void KEConnect::Connect(const std::string& connstr, const std::string& verify, Window window) {
  Disconnect();
  decode_.Post([window = std::move(window)](Player& player) { player.BeginDevice(window); });
  const auto device =
      std::make_shared<Device>(ParseConnectString(connstr, verify), environment_, frames_, decode_);
  {
    const std::lock_guard lock(mutex_);
    device_ = device;
  }
  device->Start();
}

// Disconnects from the device, which is then closed in the background.
void KEConnect::Disconnect() {
  std::shared_ptr<Device> device;
  {
    const std::lock_guard lock(mutex_);
    device = std::exchange(device_, nullptr);
  }
  if (!device) return;
  device->Leave();
  frames_.Accept(Mode::kNothing);
  // Hold the frames, so that no waiting picture is shown after the events that report the end.
  const int hold = decode_.Hold();
  decode_.Post([](Player& player) { player.EndDevice(); });
  decode_.BeginStream(Mode::kNothing);
  decode_.Release(hold);
}

std::shared_ptr<Device> KEConnect::GetDevice() {
  const std::lock_guard lock(mutex_);
  return device_;
}

void KEConnect::Do(DecodeThread::Task task, bool namesFile) {
  if (const auto device = GetDevice()) {
    device->Do(std::move(task), namesFile);
  } else {
    decode_.Post(std::move(task));
  }
}

}  // namespace connection
