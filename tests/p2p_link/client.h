// A client that uses the functions of vlnk.h and records all events and frames.
#pragma once

#include <mutex>
#include <vector>

#include "test_devices/camera.h"
#include "vlnk.h"

struct LinkFrame {
  uint32_t type;
  std::string data;
  uint32_t channel;
  uint64_t ms;
  uint32_t width, height;
  uint32_t sampleRate, sampleWidth, channels;
  std::string codec;
};

// Each event is recorded as a text with one of these forms. The words in capitals stand for values
// that the callback has received:
//
//     connect KIND                       KIND is the kind of connection, such as IpUdp
//     disconnect REASON
//     login STATUS                       STATUS is 0 for success, or an error number of the device
//     open CHANNEL/STREAM STATUS TEXT    TEXT is the description of the stream
//     close CHANNEL/STREAM STATUS
//     ptz STATUS
//     talk STATUS
//     vcon CHANNEL DATA
//     setup DATA
class Client {
 public:
  Client() : handle_(vlnk_create(this)) {}
  ~Client() { vlnk_close(handle_); }

  proc_context_t* handle() const { return handle_; }

  std::vector<std::string> Events() const { return events_.GetAll(); }
  bool WaitForEvent(std::string_view event, int count = 1) const {
    return events_.WaitForRequest(event, count, std::chrono::seconds(60));
  }
  // Waits until there are at least "count" frames and returns all frames. Returns fewer frames if
  // this takes too long.
  std::vector<LinkFrame> WaitForFrames(size_t count);

  // Called by each event's callback.
  std::function<void(const std::string& event)> onEvent;
  // Called by the callbacks of live and recorded frames.
  std::function<void()> onFrame;

  static const vlnk_callbacks_t& Callbacks();

 private:
  static void AddEvent(void* client, const std::string& event);
  static void AddFrame(void* client, LinkFrame frame);

  test_devices::RequestLog events_;

  std::mutex mutex_;
  std::condition_variable added_;
  std::vector<LinkFrame> frames_;  // guarded by mutex_

  proc_context_t* const handle_;
};
