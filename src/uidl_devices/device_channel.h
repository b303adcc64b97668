// A channel of a device on which the user is logged in: requests, live video and PTZ.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string_view>

#include "uidl/media/av_client.h"
#include "uidl_devices/media_reader.h"

namespace uidl {

// Several connections may use a channel at the same time: their requests are sent one after
// another. All functions are thread-safe. They return 0 or an error code of av.h.
class DeviceChannel {
 public:
  DeviceChannel(int number, std::shared_ptr<AvClient> client)
      : number_(number), client_(std::move(client)) {}
  ~DeviceChannel() { Close(); }

  // Sends a message, and waits until the device has confirmed it.
  int SendMessage(uint32_t type, std::string_view data,
                  milliseconds timeout = std::chrono::seconds(10));

  // error is the result of sending the request. message is the device's next message, or nullopt if
  // sending has failed or no message has arrived in time.
  struct Answer {
    int error = 0;
    std::optional<IOCtrl> message;
  };
  // Sends a request, and waits for the answer. Sending is tried up to the given number of attempts.
  Answer SendRequest(uint32_t type, std::string_view data, milliseconds timeout, int attempts = 1);
  // Waits for a further message from the device. Returns nullopt if none arrives before the
  // deadline.
  std::optional<IOCtrl> ReceiveMessage(Clock::time_point deadline);

  // Starts the live stream. Its frames go to this viewer, and no longer to an earlier one.
  // viewer is only used to tell viewers apart. Some devices need sendsPrestart, which
  // announces the stream first.
  int OpenStream(int stream, const void* viewer, MediaReader::OnFrame onFrame,
                 bool sendsPrestart = true);
  // Stops the live stream on the device, and removes the viewer.
  int CloseStream(const void* viewer);
  // Stops passing frames to the viewer, but leaves the stream running. After this returns, the
  // viewer gets no more frames. A null viewer stands for the current one.
  void RemoveViewer(const void* viewer);

  // Moves the camera or its lens. command is a number from 0 to 11, as in roza_ptz_ctrl (roza.h).
  int MoveCamera(int command, int speed);

  void Close();

 private:
  void SetViewer(const void* viewer, MediaReader::OnFrame onFrame);

  const int number_;
  const std::shared_ptr<AvClient> client_;
  std::mutex requestMutex_;  // locked from sending a request to its answer
  std::mutex sendMutex_;     // locked until the device has confirmed a message

  std::mutex mutex_;
  // Guarded by mutex_:
  const void* viewer_ = nullptr;
  std::shared_ptr<MediaReader> reader_;
};

}  // namespace uidl
