/*
 * Keeps copies of the frames since a key frame, so that a recording can begin before the moment it
 * was requested. Start only stores the path; later calls of Write make the file from the kept
 * frames, then append new ones. Stop finishes it.
 */
#include "media/recorder.h"

#include <filesystem>
#include <utility>

#include "media/file_writer.h"
#include "media/picture_size.h"

namespace media {

Recorder::Recorder() = default;
Recorder::~Recorder() = default;

void Recorder::Write(const MediaFrame& frame) {
  const std::lock_guard lock(mutex_);
  Keep(frame);
  if (file_) {
    file_->Write(frame);
  } else if (!path_.empty()) {
    // Once Begin makes the file, it writes this frame too, because Keep has stored it.
    Begin();
  }
}

void Recorder::Keep(const MediaFrame& frame) {
  constexpr size_t kMostBytes = 10'000'000;  // a stream may have no further key frame
  const bool isWaiting = !path_.empty() && !file_;
  const bool isKeyFrame = frame.type == FrameType::kKeyFrame;
  // While a recording waits, key frames don't restart the collection: with one every 5 frames,
  // Begin would never see the 8 it needs without sound.
  if ((isKeyFrame && !isWaiting) || keptBytes_ > kMostBytes) kept_.clear();
  if (kept_.empty()) keptBytes_ = 0;

  if (!frame.IsVideo()) newestSound_.emplace(frame);
  if (kept_.empty() && !isKeyFrame) return;
  kept_.emplace_back(frame);
  keptBytes_ += frame.data.size();
}

// Makes the file once it is clear whether the stream has sound.
void Recorder::Begin() {
  constexpr size_t kEnoughFrames = 8;
  if (kept_.empty() || (!newestSound_ && kept_.size() < kEnoughFrames)) return;

  const MediaFrame& keyFrame = kept_.front().frame;
  if (!GetShownSize(keyFrame.codec, keyFrame.data)) {
    kept_.clear();  // no player could start with it
    return;
  }
  file_ = MP4_FileWriter::Create(path_, keyFrame, newestSound_ ? &newestSound_->frame : nullptr);
  if (!file_) {
    // Ends the recording, so that the next frame doesn't try again.
    path_.clear();
    return;
  }
  for (const KeptFrame& kept : kept_) file_->Write(kept.frame);
}

void Recorder::ForgetFrames() {
  const std::lock_guard lock(mutex_);
  kept_.clear();
  newestSound_.reset();
}

void Recorder::Start(const std::string& path) {
  // Must precede the lock, because Stop locks mutex_ too.
  Stop();
  const std::lock_guard lock(mutex_);
  path_ = path;
}

std::optional<uint64_t> Recorder::Stop() {
  std::string path;
  std::unique_ptr<MP4_FileWriter> file;
  {
    const std::lock_guard lock(mutex_);
    path = std::exchange(path_, {});
    file = std::move(file_);
  }
  if (!file) return std::nullopt;
  // Writes the file's end before its size is read, outside the lock so that Write needn't wait.
  file.reset();
  std::error_code error;
  const uint64_t size = std::filesystem::file_size(path, error);
  if (error) return std::nullopt;
  return size;
}

bool Recorder::IsRecording() const {
  const std::lock_guard lock(mutex_);
  return !path_.empty();
}

}  // namespace media
