// Plays sound on the computer's sound device.
#pragma once

#include <cstdint>
#include <mutex>
#include <span>

#include "base/clock.h"

struct ALCdevice_struct;
struct ALCcontext_struct;

// The process has one object of this class, which can be used from any thread. No function waits
// until sound has been played.
class KE_OpenAL {
 public:
  static KE_OpenAL& SharedInstance();

  // Queues a packet of sound with one channel and 8000 samples per second. Drops the packet if the
  // queue is full or the computer has no sound device.
  void openAudio(std::span<const int16_t> pcm);

  // Stops playing immediately and discards all queued packets.
  void clearQueue();

  // Closes the sound device. The next packet opens it again.
  void clearOpenAL();

  // Closes the sound device for good. Called when the process ends.
  void ShutDown();

 private:
  KE_OpenAL() = default;
  bool IsSoundDeviceConnected() const;
  bool OpenSoundDevice();
  void RemovePlayedBuffers();
  void DiscardQueuedSound();
  void CloseSoundDevice();

  std::mutex mutex_;
  // Guarded by mutex_:
  ALCdevice_struct* device_ = nullptr;
  ALCcontext_struct* context_ = nullptr;
  unsigned source_ = 0;
  int queuedSamples_ = 0;
  bool hasBeenOpened_ = false;
  bool isShutDown_ = false;  // the process is ending, so the device must stay closed
  // OpenSoundDevice doesn't try to open the device again before this time. clearQueue() resets it.
  base::Clock::time_point nextOpenAttempt_;
};
