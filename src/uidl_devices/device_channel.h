// A channel of a device that has let its user in.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string_view>

#include "uidl/media/av_client.h"
#include "uidl_devices/media_reader.h"

namespace uidl {

// Several connections may use it at once: their messages wait for each other. Any thread may call.
// Results are 0, or codes of av.h.
class DeviceChannel {
 public:
  DeviceChannel(int number, std::shared_ptr<AvClient> client)
      : number_(number), client_(std::move(client)) {}
  ~DeviceChannel() { End(); }

  // Returns once the device has the message.
  int Tell(uint32_t type, std::string_view data, milliseconds limit = std::chrono::seconds(10));

  // The next message that the device sends; error is what the sending gave. After a failure it isn't
  // waited for.
  struct Answer {
    int error = 0;
    std::optional<IOCtrl> message;
  };
  Answer Ask(uint32_t type, std::string_view data, milliseconds limit, int attempts = 1);
  // The message after it.
  std::optional<IOCtrl> Next(Clock::time_point deadline);

  // Live frames go to one viewer at a time, which is only a name here. "isAnnounced" tells the
  // device before, which some need.
  int OpenStream(int stream, const void* viewer, MediaReader::OnFrame onFrame,
                 bool isAnnounced = true);
  int CloseStream(const void* viewer);
  // Leaves the stream as it is. Once it has returned, the viewer gets nothing more. Null: whoever it
  // is.
  void Hide(const void* viewer);

  // command: 0 to 11.
  int MoveCamera(int command, int speed);

  void End();

 private:
  void Show(const void* viewer, MediaReader::OnFrame onFrame);

  const int number_;
  const std::shared_ptr<AvClient> client_;
  std::mutex questions_;  // held from a question to its answer
  std::mutex sending_;    // held until the device has a message

  std::mutex mutex_;
  // Guarded by mutex_:
  const void* viewer_ = nullptr;
  std::shared_ptr<MediaReader> reader_;
};

}  // namespace uidl
