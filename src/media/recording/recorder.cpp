#include "media/recording/recorder.h"

#include <filesystem>
#include <utility>

#include "base/log.h"
#include "media/picture_size.h"
#include "media/recording/file_writer.h"

namespace media {

Recorder::Recorder(MediaBuffer::Reader& frames) : frames_(frames) {}
Recorder::~Recorder() = default;

void Recorder::Write(const MediaFrame& frame) {
  if (!files_.empty()) {
    Append(frame);
  } else if (IsRecording()) {
    if (frame.type == FrameType::kKeyFrame) ++keyFrames_;
    if (base::Clock::now() >= nextTry_) Begin();
  }
}

// Begins the first file, unless it is too early. If there has been no sound, waits for a few more
// frames: AAC can be copied without re-encoding only if its format is known when the file begins.
void Recorder::Begin() {
  constexpr int kEnoughFrames = 8;
  int frames = 0;
  bool canBegin = false;  // only with a key frame that states the picture size, which players need
  bool hasSound = false;
  aac_.reset();
  frames_.Repeat(keyFrames_, [&](const MediaFrame& frame) {
    if (frames++ == 0) canBegin = GetShownSize(frame.codec, frame.data).has_value();
    if (frame.IsVideo() || hasSound) return;
    hasSound = true;
    if (frame.codec == Codec::kAac) aac_ = DescribeAac(frame.data);
  });
  if (frames > 0 && !canBegin) {
    keyFrames_ = 0;  // try again with the next key frame
    Report(path_, "the key frame tells no picture size");
  }
  if (!canBegin || (!hasSound && frames < kEnoughFrames)) return;
  frames_.Repeat(keyFrames_, [this](const MediaFrame& frame) { Append(frame); });
}

// Writes a frame to the current file. A file can contain video of only one codec. When the codec
// changes, another file begins with the next key frame. Until then, the sound still goes to the
// current file.
void Recorder::Append(const MediaFrame& frame) {
  const bool isOtherVideo = frame.IsVideo() && !(file_ && file_->videoCodec() == frame.codec);
  if (isOtherVideo && (frame.type != FrameType::kKeyFrame || !BeginFile(frame))) return;
  if (file_) file_->Write(frame);
}

bool Recorder::BeginFile(const MediaFrame& keyFrame) {
  constexpr base::milliseconds kRetry{1000};  // the folder or its disk may become available
  if (base::Clock::now() < nextTry_) return false;
  const std::string path = files_.empty() ? path_ : NextPath(keyFrame.codec);
  std::string whyNot;
  auto file = MP4_FileWriter::Create(path, keyFrame, aac_, whyNot);
  if (!file) {
    nextTry_ = base::Clock::now() + kRetry;
    isLate_ = true;
    Report(path, whyNot);
    return false;
  }
  file_ = std::move(file);  // also finishes the previous file
  if (!files_.empty()) {
    base::pluginLog(base::kLogResult,
                    "[VUDerev] the stream has another codec now: the recording goes on in %s",
                    path.c_str());
  }
  files_.push_back(path);
  reported_ = false;
  return true;
}

// Returns the path for the recording's next file. The user hasn't chosen this path, so no existing
// file may be overwritten.
std::string Recorder::NextPath(Codec codec) const {
  std::filesystem::path name = path_;
  const std::string extension =
      MP4_FileWriter::Fits(path_, codec) ? name.extension().string() : ".mp4";
  name.replace_extension();
  for (size_t number = files_.size() + 1;; ++number) {
    const std::string path = name.string() + " " + std::to_string(number) + extension;
    std::error_code error;
    if (!std::filesystem::exists(std::filesystem::symlink_status(path, error))) return path;
  }
}

// Logs why a file can't be created. Does so only once for each file.
void Recorder::Report(const std::string& path, const std::string& whyNot) {
  if (std::exchange(reported_, true)) return;
  base::pluginLog(base::kLogResult, "[VUDerev] can't record to %s: %s", path.c_str(),
                  whyNot.c_str());
}

bool Recorder::IsWhole() const {
  return !isLate_ && (!file_ || file_->TakesFrames());
}

void Recorder::Start(const std::string& path) {
  Stop();
  path_ = path;
  keyFrames_ = 1;
  nextTry_ = {};
  reported_ = false;
}

std::optional<uint64_t> Recorder::Stop(uint64_t shortest) {
  path_.clear();
  isLate_ = false;
  file_.reset();
  const std::vector<std::string> files = std::exchange(files_, {});
  std::optional<uint64_t> size;
  std::error_code error;
  for (const std::string& path : files) {
    const uintmax_t bytes = std::filesystem::file_size(path, error);
    if (!error) size = size.value_or(0) + bytes;
  }
  if (!size || *size >= shortest) return size;
  for (const std::string& path : files) {
    std::filesystem::remove(path, error);
    base::pluginLog(base::kLogResult, "file_size  remove remove size=%d filename=%s rt=%d",
                    static_cast<int>(*size), path.c_str(), error.value());
  }
  return size;
}

}  // namespace media
