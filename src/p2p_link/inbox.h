// A queue that passes a device's messages from the link's thread to the session's receive thread.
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
  // Drops the channel's video frames until the next key frame. Frames without a sequence number
  // aren't dropped, because devices that send such frames always start a stream with a key frame.
  void DropUntilKeyFrame(uint32_t frameKind, uint32_t channel);
  // Must be called when the caller has dropped a frame, for example because the queue is full.
  // Drops the following video frames of the same channel until the next key frame, even if they
  // have no sequence numbers.
  void OnFrameLost(const Frame& frame);

  // Returns false if the frame must be dropped.
  bool AcceptsFrame(const Frame& frame);

 private:
  // The states other than kOpen last until the next key frame.
  enum class State {
    kOpen,
    kBlocked,   // drops video frames that have a sequence number
    kFrameLost  // drops all video frames
  };
  struct Channel {
    State state = State::kOpen;
    uint32_t lastNumber = 0;
  };
  // Returns the state of a channel, or null if the channel's number is above 127. The filter
  // accepts all frames of such channels. Real devices don't have them, because requests for
  // recordings can only name 128 channels.
  Channel* FindChannel(uint32_t frameKind, uint32_t channel);

  std::array<Channel, 128> live_;
  std::array<Channel, 128> recorded_;
};

// The queue for a device's messages. The link's thread adds them with AddRepliesAndFrames, and the
// receive thread takes them with WaitForMessage. All other functions can be called from any thread.
//
// If the receive thread is too slow, live video and sound are dropped. Everything else is kept, and
// the device has to stop sending for a while.
//
// Live video has a separate queue, so that it doesn't have to wait behind the recorded frames when
// the application plays a recording slowly.
class Inbox {
 public:
  // Adds the replies and frames that are in a message from the link. If the last of them is
  // incomplete, the next messages contain the rest.
  void AddRepliesAndFrames(Bytes message);
  // Returns false while too many replies and recorded frames are queued. The device must then wait.
  bool HasFreeSpace();
  // Drops the channel's video frames until the next key frame. Frames without a sequence number
  // aren't dropped.
  void SkipToNextKeyFrame(uint32_t frameKind, uint32_t channel);
  // Runs the task on the receive thread, after all messages that are already in the queue.
  void PostTask(std::function<void()> task);

  // Waits for the next complete reply or frame and removes it from the queue. Returns nullopt if
  // the queue is empty and no longer accepts messages.
  std::optional<std::vector<uint8_t>> WaitForMessage();

  // Clears the queue and starts to accept messages again.
  void Reset();
  // Stops accepting messages. The messages in the queue can still be read.
  void StopAcceptingMessages();
  // Stops accepting messages and clears the queue.
  void StopAndClear();

 private:
  struct Item {
    std::vector<uint8_t> message;
    std::function<void()> task;
    // False for live video and sound, which can be dropped.
    bool isRequired = true;
    bool isRecorded = false;
    base::Clock::time_point arrival = base::Clock::now();

    size_t memorySize() const { return message.size() + sizeof *this; }
  };

  // A reply or a frame of which only the first part has arrived. Later messages of the link contain
  // the rest.
  struct PartialMessage {
    std::vector<uint8_t> bytes;
    size_t totalSize = 0;
    bool isReply = false;
  };

  void StorePartialMessage(PartialMessage partial);
  void ContinuePartialMessage(Bytes fragment);
  void AddCompleteMessage(std::vector<uint8_t> message);
  bool IsInformationAlreadyQueued(const Frame& information) const;
  void DropLateLiveFrames();
  void AddToQueue(std::deque<Item>& queue, Item item);
  // Returns the queue to read next. Messages are read in the order in which they have arrived. But
  // if a recorded frame is next, recorded and live frames take turns. A turn is measured in time, not
  // in frames. So a slow callback for one kind of frame doesn't hold up queued frames of the other
  // kind.
  std::deque<Item>& ChooseQueue();

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::vector<PartialMessage> partialMessages_;  // at most one frame and at most one reply
  KeyFrameFilter keyFrameFilter_;
  std::deque<Item> liveQueue_;   // live frames and the replies about live streams
  std::deque<Item> mainQueue_;   // everything else
  bool isRecordedTurn_ = false;  // true while the application is busy with a recorded frame
  base::Clock::time_point turnEnd_;
  size_t queuedBytes_ = 0;    // size of all items in both queues
  size_t requiredBytes_ = 0;  // the same without live video and sound
  bool hasStopped_ = false;
};

}  // namespace p2p_link
