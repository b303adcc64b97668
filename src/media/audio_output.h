// The loudspeaker.
#pragma once

#include <cstdint>
#include <mutex>
#include <span>

#include "base/clock.h"

struct ALCdevice_struct;
struct ALCcontext_struct;

// One for the process. Any thread may call it, and no call waits for sound to be played.
class KE_OpenAL {
 public:
  static KE_OpenAL& SharedInstance();

  // Plays a packet after those before it: one channel, 8000 samples a second. It is dropped while
  // too much waits, and on a machine without sound.
  void openAudio(std::span<const int16_t> pcm);

  // Silence: what still waits isn't played.
  void clearQueue();

  // Gives the device back; the next packet opens it again.
  void clearOpenAL();

  // Gives the device back for good: the process ends.
  void ShutDown();

 private:
  KE_OpenAL() = default;
  bool IsDeviceConnected() const;
  bool OpenDevice();
  void RemovePlayedBuffers();
  void DiscardQueuedSound();
  void CloseDevice();

  std::mutex mutex_;
  // Guarded by mutex_:
  ALCdevice_struct* device_ = nullptr;
  ALCcontext_struct* context_ = nullptr;
  unsigned source_ = 0;
  int queuedSamples_ = 0;
  bool hasBeenOpened_ = false;
  bool isShutDown_ = false;  // with the process
  base::Clock::time_point
      nextOpenAttempt_;  // to open the device; at once when the queue is cleared
};
