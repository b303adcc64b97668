// Buffers the frames of a connection between the device and the decode thread.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>

#include "connection/connector.h"
#include "media/frame_buffer.h"
#include "media/frame_joiner.h"

namespace connection {

enum class StreamMode { kNothing, kLive, kPlayback, kDownload };

// Receives the frames from the device library and keeps them until the decode thread reads them.
// When the buffer is full, live video loses its oldest frames, while recorded video waits for free
// space. To avoid such waits, the device is asked to pause early.
class FrameIntake {
 public:
  // Calls onShouldPauseChanged whenever the result of ShouldDevicePause changes.
  // onShouldPauseChanged must not block.
  explicit FrameIntake(std::function<void()> onShouldPauseChanged);

  // Drops all buffered frames, and from now on accepts only frames of this mode. If "channel" isn't
  // -1, live frames of other channels are ignored too.
  void AcceptOnlyFramesOf(StreamMode mode, int channel = -1);

  // The device library calls these two functions on its own threads.
  void WriteLiveFrame(const DeviceFrame& frame);
  void WriteRecordedFrame(const DeviceFrame& frame);

  // Returns true if the device should pause its playback, because too many frames are unread.
  bool ShouldDevicePause() const;
  int GetBytesPerSecond() const { return buffer_.GetCurrentBitrate(); }

  // Waits for the next frame, which is valid until the next call. Returns nullopt after WakeReader.
  // Called on the decode thread.
  std::optional<MediaFrame> ReadFrame();
  MediaBuffer::Reader& reader() { return reader_; }

  void WakeReader() { buffer_.WakeReaders(); }

 private:
  void WriteFrame(const DeviceFrame& deviceFrame);
  void LogCodecIfUnknown(const std::string& name, const MediaFrame& frame);
  void PauseOrResumeDevice();

  const std::function<void()> onShouldPauseChanged_;
  MediaBuffer buffer_;
  MediaBuffer::Reader reader_;

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  StreamMode mode_ = StreamMode::kNothing;
  int channel_ = -1;
  media::FrameJoiner joiner_;
  bool shouldDevicePause_ = false;
  bool hasLoggedUnknownVideo_ = false;
  bool hasLoggedUnknownSound_ = false;
};

}  // namespace connection
