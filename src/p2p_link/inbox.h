// A queue that passes a device's messages from the link's thread to the receive thread.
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

// Drops video frames that can't be decoded because an earlier frame is missing. The video continues
// with the next key frame.
class KeyFrameFilter {
 public:
  // Drops the channel's numbered frames until the next key frame. Frames without a number still
  // pass, because devices that don't number their frames always start a stream with a key frame.
  void BlockUntilKeyFrame(uint32_t frameKind, uint32_t channel);
  // Must be called if a frame was lost for another reason. Drops all video frames of the frame's
  // channel until the next key frame, even if they have no numbers.
  void OnFrameLost(const Frame& frame);

  // Returns false if the frame must be dropped.
  bool AcceptsFrame(const Frame& frame);

 private:
  // Until the next key frame, kBlocked drops the frames with a number, and kFrameLost drops all
  // frames.
  enum class State { kOpen, kBlocked, kFrameLost };
  struct Channel {
    State state = State::kOpen;
    uint32_t lastNumber = 0;
  };
  // Returns null for channel numbers above 127, which can't be requested. Their frames are never
  // dropped.
  Channel* FindChannel(uint32_t frameKind, uint32_t channel);

  std::array<Channel, 128> live_;
  std::array<Channel, 128> recorded_;
};

// The link's thread calls AddLinkMessage, and the receive thread calls WaitForMessage. All other
// functions may be called from any thread.
//
// The link's thread never waits for the receive thread. Instead, live frames are dropped if the
// queue is full or if they have waited for more than 2 s. All other messages are kept. The device
// has to wait while there are too many of them (see HasRoom).
class Inbox {
 public:
  // Adds the replies and frames that a message of the link contains. The last of them may continue
  // in the following messages.
  void AddLinkMessage(Bytes message);
  // Returns false while the device has to wait.
  bool HasRoom();
  void SkipToNextKeyFrame(uint32_t frameKind, uint32_t channel);
  // Runs the task on the receive thread, after all messages that are already in the queue.
  void PostTask(std::function<void()> task);

  // Waits for the next complete reply or frame and removes it from the queue. Returns nullopt if
  // the queue is empty and has stopped accepting messages.
  std::optional<std::vector<uint8_t>> WaitForMessage();

  // Clears the queue and starts to accept messages again.
  void Reset();
  // Stops accepting messages. The messages in the queue can still be read.
  void StopAccepting();
  // Stops accepting messages and clears the queue.
  void StopAndClear();

 private:
  struct Item {
    std::vector<uint8_t> message;
    std::function<void()> task;
    bool isRequired = true;
    base::Clock::time_point arrival = base::Clock::now();

    size_t memorySize() const { return message.size() + sizeof *this; }
  };

  // The first part of a reply or a frame that continues in later messages of the link.
  struct PartialMessage {
    std::vector<uint8_t> bytes;
    size_t totalSize = 0;
    bool isReply = false;
  };

  void StartPartialMessage(PartialMessage partial);
  void ContinuePartialMessage(Bytes fragment);
  void AddCompleteMessage(std::vector<uint8_t> message);
  void DropLateLiveFrames();
  void AddItem(Item item);

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::vector<PartialMessage> partialMessages_;  // at most one frame and one reply
  KeyFrameFilter keyFrameFilter_;
  std::deque<Item> items_;
  size_t queuedBytes_ = 0;
  size_t requiredBytes_ = 0;  // the same without live frames
  bool hasStopped_ = false;
};

}  // namespace p2p_link
