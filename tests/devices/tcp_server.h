// A small TCP server for simulated devices. One thread serves all clients, and a Session object
// handles the protocol of each client.
#pragma once

#include <condition_variable>
#include <functional>
#include <future>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "base/clock.h"
#include "base/socket.h"
#include "test_devices/clip.h"

namespace test_devices {

// The connection over which a session sends data to its client.
class Link {
 public:
  virtual ~Link() = default;

  // Queues the bytes of both parts to be sent.
  virtual void Send(std::string_view head, std::string_view payload = {}) = 0;
  // Returns how many queued bytes haven't been sent yet.
  virtual size_t GetUnsentSize() const = 0;
  // Closes the connection after all queued bytes have been sent.
  virtual void Close() = 0;
};

// Handles the protocol of one client. All functions are called on the server's thread.
class Session {
 public:
  virtual ~Session() = default;

  // Handles received bytes. A message may arrive in several parts.
  void Receive(std::string_view bytes);

  // Sends the data that is due. Returns when this function must be called again.
  virtual base::Clock::time_point SendDueData(base::Clock::time_point) {
    return base::Clock::time_point::max();
  }
  // Sends a frame if the client has opened a live stream.
  virtual void SendLiveFrame(const MediaFrame&) {}

 protected:
  explicit Session(Link& link) : link_(link) {}

  // Handles the first message in the received bytes, and returns its size. Returns 0 if the message
  // is incomplete.
  virtual size_t ConsumeMessage(std::string_view received) = 0;

  // Sends all frames of the player that are due, unless the client is too slow to receive them.
  // Returns when the next frame is due.
  template <class SendFrame>
  base::Clock::time_point SendDueFrames(ClipPlayer& player, base::Clock::time_point now,
                                        SendFrame send) {
    constexpr size_t kMaxUnsentSize = 512 * 1024;
    while (link_.GetUnsentSize() < kMaxUnsentSize) {
      const std::optional<MediaFrame> frame = player.TakeNextFrame(now);
      if (!frame) return player.GetNextFrameTime();
      send(*frame);
    }
    return now;
  }

  // Sends the due frames of a recording. After the last frame, sends a frame that marks the end,
  // and destroys the player.
  template <class SendFrame>
  base::Clock::time_point SendDueRecording(std::optional<ClipPlayer>& player,
                                           base::Clock::time_point now, SendFrame send) {
    int64_t ms = 0;
    const auto next = SendDueFrames(*player, now, [&](const MediaFrame& frame) {
      ms = frame.ms;
      send(frame);
    });
    if (player->isFinished()) {
      constexpr std::string_view kEndMarker("\0\0\0\1\0\0\0\0", 8);
      send({kOtherFrame, kEndMarker, ms});
      player.reset();
    }
    return next;
  }

  Link& link_;

 private:
  std::string received_;
};

// Divides the sent data into chunks, so that a client needs several reads to receive it.
struct Chunks {
  size_t size = 0;  // 0: the data isn't divided
  base::milliseconds pause{1};
};

class TcpServer {
 public:
  using MakeSession = std::function<std::unique_ptr<Session>(Link&)>;

  // Port 0 stands for any free port. Throws an exception if the port is already in use.
  TcpServer(uint16_t port, MakeSession makeSession, const char* host = "127.0.0.1");
  ~TcpServer();

  uint16_t port() const { return port_; }

  // These functions do their work on the server's thread and wait until it is finished, so they
  // must be called on another thread.
  void RunOnServerThread(const std::function<void()>& task);
  void ForEachLink(const std::function<void(Link&, Session&)>& task);
  void SetChunks(const Chunks& chunks);
  void DropLinks();

  // Returns the number of open connections. Must be called on the server's thread, for example
  // while a session is created.
  size_t CountOpenLinks() const;
  size_t CountLinks();
  // Waits until exactly "count" clients are connected. Returns false if that takes too long.
  bool WaitForLinks(size_t count, base::milliseconds timeout);

 private:
  class TcpLink;

  void RunThread();
  void RunTasks();
  void UpdateLinkCount();
  void WaitForEvents(base::Clock::time_point until);
  void AcceptLink();

  const MakeSession makeSession_;
  base::Socket listener_;
  base::Socket wake_;
  uint16_t port_ = 0;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::vector<std::packaged_task<void()>> tasks_;
  size_t linkCount_ = 0;
  std::condition_variable linkCountChanged_;

  // Used only by the server's thread:
  bool stop_ = false;
  Chunks chunks_;
  std::list<TcpLink> links_;

  std::thread thread_;
};

}  // namespace test_devices
