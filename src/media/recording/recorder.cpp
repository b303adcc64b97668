#include "media/recording/recorder.h"

#include <filesystem>
#include <utility>

#include "base/log.h"
#include "media/picture_size.h"
#include "media/recording/file_writer.h"

namespace media {

Recorder::Recorder(MediaBuffer::Reader& frames) : frames_(frames) {}
Recorder::~Recorder() = default;

void Recorder::WriteIfRecording(const MediaFrame& frame) {
  if (!paths_.empty()) {
    AppendToFile(frame);
  } else if (IsRecording()) {
    if (frame.type == FrameType::kKeyFrame) ++keyFrameCount_;
    if (base::Clock::now() >= nextAttempt_) TryToBeginFirstFile();
  }
}

// Begins the first file if enough frames have arrived. Waits a few frames for the first sound,
// because AAC sound can be copied without re-encoding only if its format is known at the beginning.
void Recorder::TryToBeginFirstFile() {
  constexpr int kEnoughFrames = 8;
  int frames = 0;
  // A file can begin only with a key frame that contains the picture size, because players need it.
  bool hasPictureSize = false;
  bool hasSound = false;
  aacFormat_.reset();
  frames_.ReplayFrames(keyFrameCount_, [&](const MediaFrame& frame) {
    if (frames++ == 0) hasPictureSize = GetShownSize(frame.codec, frame.data).has_value();
    if (frame.IsVideo() || hasSound) return;
    hasSound = true;
    if (frame.codec == Codec::kAac) aacFormat_ = ReadAdtsHeaderOrDefault(frame.data);
  });
  if (frames > 0 && !hasPictureSize) {
    // Don't begin with this key frame. Try again when the next one arrives.
    keyFrameCount_ = 0;
    LogFailure(path_, "the key frame tells no picture size");
  }
  if (!hasPictureSize || (!hasSound && frames < kEnoughFrames)) return;
  frames_.ReplayFrames(keyFrameCount_, [this](const MediaFrame& frame) { AppendToFile(frame); });
}

// Writes a frame to the current file. When the video's codec changes, begins another file at the
// next key frame, because a file can contain only one video codec.
void Recorder::AppendToFile(const MediaFrame& frame) {
  const bool isOtherVideo = frame.IsVideo() && !(file_ && file_->videoCodec() == frame.codec);
  if (isOtherVideo && (frame.type != FrameType::kKeyFrame || !BeginFile(frame))) return;
  if (file_) file_->Write(frame);
}

bool Recorder::BeginFile(const MediaFrame& keyFrame) {
  // How long to wait after a failure. A missing disk may be available by then.
  constexpr base::milliseconds kRetry{1000};
  if (base::Clock::now() < nextAttempt_) return false;
  const std::string path = paths_.empty() ? path_ : FindPathForNextFile(keyFrame.codec);
  std::string error;
  auto file = MP4_FileWriter::Create(path, keyFrame, aacFormat_, error);
  if (!file) {
    nextAttempt_ = base::Clock::now() + kRetry;
    hasMissedFrames_ = true;
    LogFailure(path, error);
    return false;
  }
  file_ = std::move(file);  // also finishes the previous file
  if (!paths_.empty()) {
    base::pluginLog(base::kLogResult,
                    "[VUDerev] the stream has another codec now: the recording goes on in %s",
                    path.c_str());
  }
  paths_.push_back(path);
  hasLoggedFailure_ = false;
  return true;
}

// Returns the path for the recording's next file. The user hasn't chosen this path, so no existing
// file may be overwritten.
std::string Recorder::FindPathForNextFile(Codec codec) const {
  std::filesystem::path name = path_;
  const std::string extension =
      MP4_FileWriter::CanStoreCodec(path_, codec) ? name.extension().string() : ".mp4";
  name.replace_extension();
  for (size_t number = paths_.size() + 1;; ++number) {
    const std::string path = name.string() + " " + std::to_string(number) + extension;
    std::error_code error;
    if (!std::filesystem::exists(std::filesystem::symlink_status(path, error))) return path;
  }
}

// Logs why a file can't be created, but only once for each file.
void Recorder::LogFailure(const std::string& path, const std::string& reason) {
  if (std::exchange(hasLoggedFailure_, true)) return;
  base::pluginLog(base::kLogResult, "[VUDerev] can't record to %s: %s", path.c_str(),
                  reason.c_str());
}

bool Recorder::HasRecordedAllFrames() const {
  return !hasMissedFrames_ && (!file_ || file_->AcceptsFrames());
}

void Recorder::StartRecording(const std::string& path) {
  StopRecording();
  path_ = path;
  keyFrameCount_ = 1;
  nextAttempt_ = {};
  hasLoggedFailure_ = false;
}

std::optional<uint64_t> Recorder::StopRecording(uint64_t minSizeToKeep) {
  path_.clear();
  hasMissedFrames_ = false;
  file_.reset();
  const std::vector<std::string> files = std::exchange(paths_, {});
  std::optional<uint64_t> size;
  std::error_code error;
  for (const std::string& path : files) {
    const uintmax_t bytes = std::filesystem::file_size(path, error);
    if (!error) size = size.value_or(0) + bytes;
  }
  if (!size || *size >= minSizeToKeep) return size;
  for (const std::string& path : files) {
    std::filesystem::remove(path, error);
    base::pluginLog(base::kLogResult, "file_size  remove remove size=%d filename=%s rt=%d",
                    static_cast<int>(*size), path.c_str(), error.value());
  }
  return size;
}

}  // namespace media
