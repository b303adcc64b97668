#include "connection/connection.h"

#include <utility>

namespace connection {

KEConnect::KEConnect(long conn, Events& events, const Environment& environment)
    : environment_(environment),
      frames_([this] {
        if (const auto device = GetDevice()) device->PausePlaybackWhileBufferFull();
      }),
      decodeThread_(conn, events, frames_, [this] {
        if (const auto device = GetDevice()) device->OnFirstPicture();
      }) {}

KEConnect::~KEConnect() {
  Disconnect();
}

void KEConnect::Connect(const std::string& connectString, const std::string& credentials,
                        SharedWindowIndex window) {
  Disconnect();
  decodeThread_.PostTask(
      [window = std::move(window)](Player& player) { player.ResetForNewDevice(window); });
  const auto device = std::make_shared<Device>(ParseConnectString(connectString, credentials),
                                               environment_, frames_, decodeThread_);
  {
    const std::lock_guard lock(mutex_);
    device_ = device;
  }
  device->StartConnecting();
}

// Stops the video and all events of the device immediately. The connection to the device is closed
// in the background.
void KEConnect::Disconnect() {
  std::shared_ptr<Device> device;
  {
    const std::lock_guard lock(mutex_);
    device = std::exchange(device_, nullptr);
  }
  if (!device) return;
  device->Disconnect();
  frames_.AcceptOnlyFramesOf(StreamMode::kNothing);
  // Pause processing first. Otherwise, a picture that is already decoded could still be shown after
  // the events that report the end of the video.
  const int pauseId = decodeThread_.PauseProcessing();
  decodeThread_.PostTask([](Player& player) { player.FinishDisconnect(); });
  decodeThread_.StartStream(StreamMode::kNothing);
  decodeThread_.EndProcessingPause(pauseId);
}

std::shared_ptr<Device> KEConnect::GetDevice() {
  const std::lock_guard lock(mutex_);
  return device_;
}

void KEConnect::PostToPlayer(DecodeThread::Task task, bool startsPendingDownload) {
  if (const auto device = GetDevice()) {
    device->PostToPlayer(std::move(task), startsPendingDownload);
  } else {
    decodeThread_.PostTask(std::move(task));
  }
}

}  // namespace connection
