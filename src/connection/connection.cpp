#include "connection/connection.h"

#include <utility>

namespace connection {

KEConnect::KEConnect(long conn, Events& events, const Environment& environment)
    : environment_(environment),
      frames_([this] {
        if (const auto device = GetDevice()) device->UpdateThrottling();
      }),
      decodeThread_(conn, events, frames_) {}

KEConnect::~KEConnect() {
  Disconnect();
}

void KEConnect::Connect(const std::string& connstr, const std::string& verify,
                        SharedWindowIndex window) {
  Disconnect();
  decodeThread_.PostTask(
      [window = std::move(window)](Player& player) { player.ResetForNewDevice(window); });
  const auto device = std::make_shared<Device>(ParseConnectString(connstr, verify), environment_,
                                               frames_, decodeThread_);
  {
    const std::lock_guard lock(mutex_);
    device_ = device;
  }
  device->StartConnecting();
}

// Disconnects from the device, which is then closed in the background.
void KEConnect::Disconnect() {
  std::shared_ptr<Device> device;
  {
    const std::lock_guard lock(mutex_);
    device = std::exchange(device_, nullptr);
  }
  if (!device) return;
  device->Disconnect();
  frames_.SetAcceptedStream(StreamMode::kNothing);
  // Pause processing first. Otherwise, a picture that is already decoded could still be shown after
  // the events that report the end of the video.
  const int hold = decodeThread_.HoldFrames();
  decodeThread_.PostTask([](Player& player) { player.FinishDisconnect(); });
  decodeThread_.StartStream(StreamMode::kNothing);
  decodeThread_.ReleaseFrames(hold);
}

std::shared_ptr<Device> KEConnect::GetDevice() {
  const std::lock_guard lock(mutex_);
  return device_;
}

void KEConnect::PostToPlayer(DecodeThread::Task task, bool namesDownloadFile) {
  if (const auto device = GetDevice()) {
    device->PostToPlayer(std::move(task), namesDownloadFile);
  } else {
    decodeThread_.PostTask(std::move(task));
  }
}

}  // namespace connection
