#include "media/audio_output.h"

#include <AL/al.h>
#include <AL/alc.h>
#include <AL/alext.h>

#include "base/log.h"

namespace {

constexpr int kSampleRate = 8000;
// A new packet is dropped only if both limits are reached. A long queue would delay the sound, but
// many short packets can arrive at the same time and must not be lost.
constexpr int kMaxQueuedPackets = 5;
constexpr int kMaxQueuedSamples = kSampleRate * 2 / 5;  // 0.4 seconds

// Playing starts only when this many packets are queued, so that a late packet causes no gap.
constexpr int kPacketsBeforeStart = 2;

// How long to wait before trying to open a failed device again. Most devices work again after a
// while.
constexpr base::milliseconds kReopenInterval{2000};

// Closes the sound device when the process ends, before OpenAL destroys its own static objects.
// Later calls to OpenAL would fail.
const struct AtExit {
  ~AtExit() { KE_OpenAL::SharedInstance().ShutDown(); }
} atExit;

int GetSourceValue(ALuint source, ALenum property) {
  ALint value = 0;
  alGetSourcei(source, property, &value);
  return value;
}

}  // namespace

KE_OpenAL& KE_OpenAL::SharedInstance() {
  // This object is never deleted, because players may use it until the process has ended.
  static KE_OpenAL& output = *new KE_OpenAL;
  return output;
}

void KE_OpenAL::ShutDown() {
  const std::lock_guard lock(mutex_);
  CloseSoundDevice();
  isShutDown_ = true;
}

bool KE_OpenAL::IsSoundDeviceConnected() const {
  ALCint connected = ALC_TRUE;
  alcGetIntegerv(device_, ALC_CONNECTED, 1, &connected);
  return connected == ALC_TRUE;
}

bool KE_OpenAL::OpenSoundDevice() {
  if (source_ != 0 && IsSoundDeviceConnected()) return true;
  if (source_ != 0) {
    base::pluginLog(base::kLogResult, "[OpenAL] The device is gone, or its sound server.");
    CloseSoundDevice();
  }
  if (isShutDown_ || base::Clock::now() < nextOpenAttempt_) return false;
  device_ = alcOpenDevice(nullptr);
  if (device_) context_ = alcCreateContext(device_, nullptr);
  if (context_ && alcMakeContextCurrent(context_)) alGenSources(1, &source_);
  const bool isOpen = source_ != 0;
  if (!isOpen) {
    if (!hasBeenOpened_) {
      base::pluginLog(base::kLogResult, "[OpenAL] %s Nothing will be heard.",
                      device_ ? "Fail to init OpenAL." : "Fail to find device.");
    }
    CloseSoundDevice();
  }
  hasBeenOpened_ = hasBeenOpened_ || isOpen;
  nextOpenAttempt_ =
      hasBeenOpened_ ? base::Clock::now() + kReopenInterval : base::Clock::time_point::max();
  return isOpen;
}

void KE_OpenAL::openAudio(std::span<const int16_t> pcm) {
  const std::lock_guard lock(mutex_);
  if (pcm.empty() || !OpenSoundDevice()) return;
  // Remove the played packets first. Otherwise a source that has run out of data would play them
  // again.
  RemovePlayedBuffers();
  const int queuedPackets = GetSourceValue(source_, AL_BUFFERS_QUEUED);
  if (queuedPackets >= kMaxQueuedPackets && queuedSamples_ >= kMaxQueuedSamples) return;

  ALuint buffer = 0;
  alGetError();
  alGenBuffers(1, &buffer);
  alBufferData(buffer, AL_FORMAT_MONO16, pcm.data(), static_cast<ALsizei>(pcm.size_bytes()),
               kSampleRate);
  alSourceQueueBuffers(source_, 1, &buffer);
  if (alGetError() != AL_NO_ERROR) {
    alDeleteBuffers(1, &buffer);
    return;
  }
  queuedSamples_ += static_cast<int>(pcm.size());
  if (queuedPackets + 1 >= kPacketsBeforeStart &&
      GetSourceValue(source_, AL_SOURCE_STATE) != AL_PLAYING)
    alSourcePlay(source_);
}

void KE_OpenAL::RemovePlayedBuffers() {
  for (int count = GetSourceValue(source_, AL_BUFFERS_PROCESSED); count > 0; --count) {
    ALuint buffer = 0;
    alSourceUnqueueBuffers(source_, 1, &buffer);
    ALint bytes = 0;
    alGetBufferi(buffer, AL_SIZE, &bytes);
    queuedSamples_ -= bytes / 2;
    alDeleteBuffers(1, &buffer);
  }
  // OpenAL treats everything that is queued on a stopped source as played already. Rewinding the
  // source makes it accept new packets.
  if (GetSourceValue(source_, AL_SOURCE_STATE) == AL_STOPPED) alSourceRewind(source_);
}

void KE_OpenAL::clearQueue() {
  const std::lock_guard lock(mutex_);
  nextOpenAttempt_ = {};
  DiscardQueuedSound();
}

void KE_OpenAL::DiscardQueuedSound() {
  if (source_ == 0) return;
  alSourceStop(source_);
  RemovePlayedBuffers();
}

void KE_OpenAL::clearOpenAL() {
  clearQueue();
  const std::lock_guard lock(mutex_);
  CloseSoundDevice();
}

void KE_OpenAL::CloseSoundDevice() {
  DiscardQueuedSound();
  if (source_ != 0) alDeleteSources(1, &source_);
  if (context_) {
    alcMakeContextCurrent(nullptr);
    alcDestroyContext(context_);
  }
  if (device_) alcCloseDevice(device_);
  source_ = 0;
  context_ = nullptr;
  device_ = nullptr;
}
