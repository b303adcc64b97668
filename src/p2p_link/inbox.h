// What a device has sent, on its way from the link's thread to the receive thread.
#pragma once

#include <array>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <vector>

#include "base/clock.h"
#include "p2p_link/device_messages.h"

namespace p2p_link {

// Keeps video of which frames are missing back until the next key frame.
class KeyFrameGate {
 public:
  // Numbered video of the channel begins with a key frame; devices that don't number it see to that
  // themselves.
  void Close(uint32_t kind, uint32_t channel);
  // A frame is lost: whatever the channel's video is, it goes on with a key frame.
  void Lose(const Frame& frame);

  bool Lets(const Frame& frame);

 private:
  enum class State { kOpen, kClosed, kLost };
  struct Channel {
    State state = State::kOpen;
    uint32_t lastNumber = 0;
  };
  // Null: a channel beyond those that can be asked for. Its video passes.
  Channel* Find(uint32_t kind, uint32_t channel);

  std::array<Channel, 128> live_;
  std::array<Channel, 128> recorded_;
};

// One thread puts, one takes; the others' calls may come from any thread. The putting thread never
// waits for the taking one: live frames are dropped when there is no room, or when they have waited
// for more than 2 s. Everything else is kept, so the device has to wait while there is no room.
class Inbox {
 public:
  // A message of the link: replies and frames, of which the last may go on in later messages.
  void Put(Bytes message);
  bool HasRoom();
  void AwaitKeyFrame(uint32_t kind, uint32_t channel);
  // The taking thread does this when all before it has been taken.
  void Post(std::function<void()> task);

  // The next whole reply or frame, for which it waits; nothing after the end.
  std::optional<std::vector<uint8_t>> Take();

  // Empty, and open for what comes. It begins so.
  void Reset();
  // What is there can still be taken.
  void End();
  // Nothing can be taken any more.
  void Abandon();

 private:
  struct Item {
    std::vector<uint8_t> message;
    std::function<void()> task;
    bool isKept = true;
    base::Clock::time_point arrival = base::Clock::now();

    size_t size() const { return message.size() + sizeof *this; }
  };

  // What has begun and goes on in later messages.
  struct Partial {
    std::vector<uint8_t> bytes;
    size_t total = 0;
    bool isReply = false;
  };

  void Begin(Partial partial);
  void GoOn(Bytes piece);
  void AddWhole(std::vector<uint8_t> whole);
  void DropLateLiveFrames();
  void Add(Item item);

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::vector<Partial> partials_;  // a reply may begin and end between the pieces of a frame
  KeyFrameGate gate_;
  std::deque<Item> items_;
  size_t waitingBytes_ = 0;
  size_t keptBytes_ = 0;  // of these, without the live frames
  bool ended_ = false;
};

}  // namespace p2p_link
