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

// What the frames of a connection are used for.
enum class Mode { kNothing, kLive, kPlayback, kDownload };

// Receives the frames from the device library and keeps them until the decode thread reads them.
//
// If live frames arrive faster than they are read, the oldest frames are dropped. Recordings need
// all of their frames, so the device library's thread waits until there is free space. To avoid
// such waits, the device is asked to pause before the buffer is full.
class FrameIntake {
 public:
  // Calls onAheadChanged when the device gets too far ahead of the decode thread, and again when
  // the decode thread has caught up. The function must not block.
  explicit FrameIntake(std::function<void()> throttle);

  // Drops all buffered frames. From now on, accepts only frames for this mode. If the device
  // library reports the frames' channels, accepts only frames of this channel.
  void Accept(Mode mode, int channel = -1);

  // Called on the threads of the device library:
  void WriteLive(const DeviceFrame& frame);
  void WriteRecording(const DeviceFrame& frame);

  // Returns whether the device is too far ahead of the decode thread.
  bool IsAhead() const;
  int BytesPerSecond() const { return buffer_.GetCurrentBitrate(); }

  // Waits for the next frame, which is valid until the next call. Returns nullopt after WakeReader.
  // Called on the decode thread.
  std::optional<MediaFrame> Read();
  MediaBuffer::Reader& reader() { return reader_; }

  void Wake() { buffer_.Wake(); }

 private:
  void Write(const DeviceFrame& device);
  void ReportUnknownCodec(const std::string& name, const MediaFrame& takenFor);
  void UpdateAhead();

  const std::function<void()> throttle_;
  MediaBuffer buffer_;
  MediaBuffer::Reader reader_;

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  Mode mode_ = Mode::kNothing;
  int channel_ = -1;
  media::FrameJoiner joiner_;
  bool ahead_ = false;
  bool unknownVideoReported_ = false;
  bool unknownSoundReported_ = false;
};

}  // namespace connection
