// A logged-in channel of a device. It sends requests, receives live video and moves the camera.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string_view>

#include "uidl/media/av_client.h"
#include "uidl_devices/media_reader.h"

namespace uidl {

// Several connections to the device can use the same DeviceChannel, which sends their requests one
// after another. All functions are thread-safe. They return 0 or an error code of av.h, unless a
// comment says otherwise.
class DeviceChannel {
 public:
  DeviceChannel(int number, std::shared_ptr<AvClient> client)
      : number_(number), client_(std::move(client)) {}
  ~DeviceChannel() { CloseChannel(); }

  // Sends a message, and waits until the device has confirmed it.
  int SendMessage(uint32_t type, std::string_view data,
                  milliseconds timeout = std::chrono::seconds(10));

  // The result of a request. "error" is 0 if the request was sent. "message" is the next message
  // from the device, or nullopt if none has arrived in time.
  struct Answer {
    int error = 0;
    std::optional<IOCtrl> message;
  };
  // Sends a request and waits for the answer. If sending fails, tries again, up to the given number
  // of attempts.
  Answer SendRequest(uint32_t type, std::string_view data, milliseconds timeout,
                     int maxAttempts = 1);
  // Waits for the next message from the device. Returns nullopt if none arrives before the
  // deadline.
  std::optional<IOCtrl> ReceiveMessage(Clock::time_point deadline);

  // Starts the live stream and passes its frames to onFrame. A previous viewer gets no more frames.
  // "viewer" can be any address that identifies the caller. If sendsPrestart is true, first sends
  // the "prestart" message that some devices need.
  int OpenStream(int stream, const void* viewer, MediaReader::OnFrame onFrame,
                 bool sendsPrestart = true);
  // Stops the live stream on the device, and removes the viewer.
  int CloseStream(const void* viewer);
  // Stops passing frames to this viewer, or to the current viewer if "viewer" is null. The device
  // continues to send the stream. After this function has returned, the viewer gets no more frames.
  void RemoveViewer(const void* viewer);

  // Moves the camera or its lens. "command" is a number from 0 to 10: see roza_ptz_ctrl in roza.h.
  int MoveCamera(int command, int speed);

  void CloseChannel();

 private:
  void SetViewer(const void* viewer, MediaReader::OnFrame onFrame);

  const int number_;
  const std::shared_ptr<AvClient> client_;
  std::mutex requestMutex_;  // allows only one unanswered request at a time
  std::mutex sendMutex_;     // allows only one unconfirmed message at a time

  std::mutex mutex_;
  // Guarded by mutex_:
  const void* viewer_ = nullptr;
  std::shared_ptr<MediaReader> reader_;
};

}  // namespace uidl
