// The frames of a connection on their way from the device to the decode thread.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>

#include "connection/connector.h"
#include "media/frame_buffer.h"
#include "media/frame_joiner.h"

namespace connection {

// What a connection does with its device's frames.
enum class Mode { kNothing, kLive, kPlayback, kDownload };

// Live frames that come faster than they are used push the oldest ones out. Those of a recording
// wait until there is room, so none is lost, and the device is asked to pause before it comes to
// that.
class FrameIntake {
 public:
  // "throttle" is called when the device gets too far ahead of the decode thread and when it is no
  // longer. It must not wait.
  explicit FrameIntake(std::function<void()> throttle);

  // Forgets the frames that it has. From now on it takes those for one mode and, if the device link
  // tells the channel, of one channel.
  void Accept(Mode mode, int channel = -1);

  // On the device library's threads.
  void WriteLive(const DeviceFrame& frame);
  void WriteRecording(const DeviceFrame& frame);

  bool IsAhead() const;  // the device
  int BytesPerSecond() const { return buffer_.GetCurrentBitrate(); }

  // On the decode thread: the next frame, good until the next call. Nothing after Wake.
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
