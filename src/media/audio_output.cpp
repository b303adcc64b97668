#include "media/audio_output.h"

#include <AL/al.h>
#include <AL/alc.h>
#include <AL/alext.h>

#include "base/log.h"

namespace {

constexpr int kSampleRate = 8000;
// What is heard mustn't be late. Sound comes in bursts, though, behind each picture that was waited
// for, and short packets then need more room.
constexpr int kMostWaiting = 5;                           // packets
constexpr int kMostWaitingSamples = kSampleRate * 2 / 5;  // of more packets than that

constexpr int kLead = 2;  // packets before it starts: one that comes late leaves no gap

constexpr base::milliseconds kRetry{2000};  // for a device that is gone: it mostly comes back

// OpenAL doesn't bear calls after its own end, not even a first one.
const struct AtExit {
  ~AtExit() { KE_OpenAL::SharedInstance().End(); }
} atExit;

int Ask(ALuint source, ALenum what) {
  ALint value = 0;
  alGetSourcei(source, what, &value);
  return value;
}

}  // namespace

KE_OpenAL& KE_OpenAL::SharedInstance() {
  static KE_OpenAL& output = *new KE_OpenAL;  // players may run until the process has ended
  return output;
}

void KE_OpenAL::End() {
  const std::lock_guard lock(mutex_);
  Close();
  hasEnded_ = true;
}

bool KE_OpenAL::IsConnected() const {
  ALCint connected = ALC_TRUE;
  alcGetIntegerv(device_, ALC_CONNECTED, 1, &connected);
  return connected == ALC_TRUE;
}

bool KE_OpenAL::Open() {
  if (source_ != 0 && IsConnected()) return true;
  if (source_ != 0) {
    base::pluginLog(base::kLogResult, "[OpenAL] The device is gone, or its sound server.");
    Close();
  }
  if (hasEnded_ || base::Clock::now() < nextTry_) return false;
  device_ = alcOpenDevice(nullptr);
  if (device_) context_ = alcCreateContext(device_, nullptr);
  if (context_ && alcMakeContextCurrent(context_)) alGenSources(1, &source_);
  const bool isOpen = source_ != 0;
  if (!isOpen) {
    if (!wasOpen_) {
      base::pluginLog(base::kLogResult, "[OpenAL] %s Nothing will be heard.",
                      device_ ? "Fail to init OpenAL." : "Fail to find device.");
    }
    Close();
  }
  wasOpen_ = wasOpen_ || isOpen;
  nextTry_ = wasOpen_ ? base::Clock::now() + kRetry : base::Clock::time_point::max();
  return isOpen;
}

void KE_OpenAL::openAudio(std::span<const int16_t> pcm) {
  const std::lock_guard lock(mutex_);
  if (pcm.empty() || !Open()) return;
  // First of all: a source that has run dry would play its old packets again.
  TakeOffPlayed();
  const int waiting = Ask(source_, AL_BUFFERS_QUEUED);
  if (waiting >= kMostWaiting && waitingSamples_ >= kMostWaitingSamples) return;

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
  waitingSamples_ += static_cast<int>(pcm.size());
  if (waiting + 1 >= kLead && Ask(source_, AL_SOURCE_STATE) != AL_PLAYING) alSourcePlay(source_);
}

void KE_OpenAL::TakeOffPlayed() {
  for (int count = Ask(source_, AL_BUFFERS_PROCESSED); count > 0; --count) {
    ALuint buffer = 0;
    alSourceUnqueueBuffers(source_, 1, &buffer);
    ALint bytes = 0;
    alGetBufferi(buffer, AL_SIZE, &bytes);
    waitingSamples_ -= bytes / 2;
    alDeleteBuffers(1, &buffer);
  }
  // What a stopped source is given counts as played.
  if (Ask(source_, AL_SOURCE_STATE) == AL_STOPPED) alSourceRewind(source_);
}

void KE_OpenAL::clearQueue() {
  const std::lock_guard lock(mutex_);
  nextTry_ = {};
  DropQueue();
}

void KE_OpenAL::DropQueue() {
  if (source_ == 0) return;
  alSourceStop(source_);
  TakeOffPlayed();
}

void KE_OpenAL::clearOpenAL() {
  clearQueue();
  const std::lock_guard lock(mutex_);
  Close();
}

void KE_OpenAL::Close() {
  DropQueue();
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
