// A small TCP server for simulated devices: one thread serves every peer, and each peer's protocol
// is a Session.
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

// Where a session writes to.
class Link {
 public:
  virtual ~Link() = default;

  // Queues the bytes of both parts.
  virtual void Send(std::string_view head, std::string_view payload = {}) = 0;
  // The bytes that the peer hasn't taken yet.
  virtual size_t Waiting() const = 0;
  // Ends the link once everything queued is out.
  virtual void Close() = 0;
};

// The protocol with one peer. All calls come from the server's thread.
class Session {
 public:
  virtual ~Session() = default;

  // Takes received bytes, in pieces of any size.
  void Receive(std::string_view bytes);

  // Sends what is due and says when there will be more.
  virtual base::Clock::time_point OnTime(base::Clock::time_point) {
    return base::Clock::time_point::max();
  }
  // Sends a frame, if the peer has a live stream open.
  virtual void SendLiveFrame(const MediaFrame&) {}

 protected:
  explicit Session(Link& link) : link_(link) {}

  // Handles the first message of the received bytes and returns its size; 0 while it isn't whole.
  virtual size_t OnMessage(std::string_view received) = 0;

  // Sends the player's frames that are due, as long as the peer takes them.
  template <class SendFrame>
  base::Clock::time_point Play(ClipPlayer& player, base::Clock::time_point now, SendFrame send) {
    constexpr size_t kMostWaiting = 512 * 1024;
    while (link_.Waiting() < kMostWaiting) {
      const std::optional<MediaFrame> frame = player.Next(now);
      if (!frame) return player.NextTime();
      send(*frame);
    }
    return now;
  }

  // The same for a recording. A frame that marks the end comes last, then there is no player more.
  template <class SendFrame>
  base::Clock::time_point PlayToEnd(std::optional<ClipPlayer>& player, base::Clock::time_point now,
                                    SendFrame send) {
    int64_t ms = 0;
    const auto next = Play(*player, now, [&](const MediaFrame& frame) {
      ms = frame.ms;
      send(frame);
    });
    if (player->finished()) {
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

// Cuts what is sent, so that a peer gets it in several reads.
struct Pieces {
  size_t size = 0;  // 0: not cut
  base::milliseconds pause{1};
};

class TcpServer {
 public:
  using MakeSession = std::function<std::unique_ptr<Session>(Link&)>;

  // Port 0 takes a free one. Throws when the port is taken.
  TcpServer(uint16_t port, MakeSession makeSession, const char* host = "127.0.0.1");
  ~TcpServer();

  uint16_t port() const { return port_; }

  // These return when the server's thread has done it.
  void Run(const std::function<void()>& task);
  void ForEach(const std::function<void(Link&, Session&)>& task);
  void SetPieces(const Pieces& pieces);
  void DropLinks();

  // On the server's thread: those that are there when a session is made.
  size_t OpenLinks() const;
  size_t CountLinks();
  // Waits until the server has exactly so many links; false when that takes longer than the limit.
  bool WaitForLinks(size_t count, base::milliseconds limit);

 private:
  class TcpLink;

  void Serve();
  void RunTasks();
  void ShowLinkCount();
  void Wait(base::Clock::time_point until);
  void Accept();

  const MakeSession makeSession_;
  base::Socket listener_;
  base::Socket wake_;
  uint16_t port_ = 0;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::vector<std::packaged_task<void()>> tasks_;
  size_t linkCount_ = 0;
  std::condition_variable linkCountChanged_;

  // Used by the server's thread alone:
  bool stop_ = false;
  Pieces pieces_;
  std::list<TcpLink> links_;

  std::thread thread_;
};

}  // namespace test_devices
