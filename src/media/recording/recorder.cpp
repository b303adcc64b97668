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
  if (!paths_.empty()) {
    AppendToFile(frame);
  } else if (IsRecording()) {
    if (frame.type == FrameType::kKeyFrame) ++keyFrameCount_;
    if (base::Clock::now() >= nextAttempt_) TryToBegin();
  }
}

// Waits a moment for sound: AAC can be copied if it is known from the start.
void Recorder::TryToBegin() {
  constexpr int kEnoughFrames = 8;
  int frames = 0;
  bool canBegin = false;  // players need the picture's size
  bool hasSound = false;
  aacFormat_.reset();
  frames_.ReplayFrames(keyFrameCount_, [&](const MediaFrame& frame) {
    if (frames++ == 0) canBegin = GetShownSize(frame.codec, frame.data).has_value();
    if (frame.IsVideo() || hasSound) return;
    hasSound = true;
    if (frame.codec == Codec::kAac) aacFormat_ = ReadAdtsHeaderOrDefault(frame.data);
  });
  if (frames > 0 && !canBegin) {
    keyFrameCount_ = 0;  // the next one may be better
    LogFailure(path_, "the key frame tells no picture size");
  }
  if (!canBegin || (!hasSound && frames < kEnoughFrames)) return;
  frames_.ReplayFrames(keyFrameCount_, [this](const MediaFrame& frame) { AppendToFile(frame); });
}

// A file holds pictures of one codec. Sound belongs to the present file until the next one begins.
void Recorder::AppendToFile(const MediaFrame& frame) {
  const bool isOtherVideo = frame.IsVideo() && !(file_ && file_->videoCodec() == frame.codec);
  if (isOtherVideo && (frame.type != FrameType::kKeyFrame || !BeginFile(frame))) return;
  if (file_) file_->Write(frame);
}

bool Recorder::BeginFile(const MediaFrame& keyFrame) {
  constexpr base::milliseconds kRetry{1000};  // the folder or its disk may come
  if (base::Clock::now() < nextAttempt_) return false;
  const std::string path = paths_.empty() ? path_ : FindNextPath(keyFrame.codec);
  std::string error;
  auto file = MP4_FileWriter::Create(path, keyFrame, aacFormat_, error);
  if (!file) {
    nextAttempt_ = base::Clock::now() + kRetry;
    hasMissedFrames_ = true;
    LogFailure(path, error);
    return false;
  }
  file_ = std::move(file);  // finishes the one before
  if (!paths_.empty()) {
    base::pluginLog(base::kLogResult,
                    "[VUDerev] the stream has another codec now: the recording goes on in %s",
                    path.c_str());
  }
  paths_.push_back(path);
  hasLoggedFailure_ = false;
  return true;
}

// Nobody has named these files, so what is there already is passed over.
std::string Recorder::FindNextPath(Codec codec) const {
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

// Once for each file.
void Recorder::LogFailure(const std::string& path, const std::string& reason) {
  if (std::exchange(hasLoggedFailure_, true)) return;
  base::pluginLog(base::kLogResult, "[VUDerev] can't record to %s: %s", path.c_str(),
                  reason.c_str());
}

bool Recorder::IsComplete() const {
  return !hasMissedFrames_ && (!file_ || file_->AcceptsFrames());
}

void Recorder::Start(const std::string& path) {
  Stop();
  path_ = path;
  keyFrameCount_ = 1;
  nextAttempt_ = {};
  hasLoggedFailure_ = false;
}

std::optional<uint64_t> Recorder::Stop(uint64_t minSize) {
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
  if (!size || *size >= minSize) return size;
  for (const std::string& path : files) {
    std::filesystem::remove(path, error);
    base::pluginLog(base::kLogResult, "file_size  remove remove size=%d filename=%s rt=%d",
                    static_cast<int>(*size), path.c_str(), error.value());
  }
  return size;
}

}  // namespace media
