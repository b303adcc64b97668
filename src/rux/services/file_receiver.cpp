#include "rux/services/file_receiver.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <utility>

#include "rux/library.h"
#include "rux/tools.h"

namespace rux {
namespace {

constexpr char kCannotWrite = 1;  // the file can't be created or written
constexpr char kCannotResume = 3;

constexpr int64_t kMinBlockLength = 1024;
constexpr int64_t kMinRecognizableLength = 30;
constexpr size_t kTrailerSize = 57;

bool MatchesOffer(const std::string& path, const FileOffer& offer) {
  const RegularFile file(path, RegularFile::kRead);
  if (!file || offer.filelen < kMinRecognizableLength || file.GetLength() != offer.filelen)
    return false;
  FileOffer copy = offer;
  CopySamplesToOffer(file, copy);
  return std::memcmp(&copy, &offer, sizeof copy) == 0;
}

}  // namespace

// --- Called by applications

void FileReceiver::SetSaveFolder(const std::string& folder) {
  const std::lock_guard lock(mutex_);
  saveFolder_ = folder;
}

void FileReceiver::SetSavePath(const std::string& path) {
  const std::lock_guard lock(mutex_);
  savePath_ = path;
}

void FileReceiver::SetWriteBlockLength(int64_t length) {
  const std::lock_guard lock(mutex_);
  blockLength_ = std::max(length, kMinBlockLength);
}

int64_t FileReceiver::GetWriteBlockLength() {
  const std::lock_guard lock(mutex_);
  return blockLength_;
}

void FileReceiver::CancelFile() {
  FileEvents::PendingEvents pendingEvents;
  {
    const std::lock_guard lock(mutex_);
    FinishFileIfComplete(pendingEvents);
    incoming_.file.Close();
    const bool wasStopped = std::exchange(incoming_.isStopped, true);
    // Don't send a cancel command for a complete file. The peer would mistake the command for the
    // answer to its next offer.
    if (!wasStopped && !incoming_.isDone) SendFileCommand(stream_, FileCommand::kCancelReceive);
  }
  events_.Deliver(pendingEvents);
}

bool FileReceiver::IsFileReceived() {
  const std::lock_guard lock(mutex_);
  return incoming_.isDone;
}

float FileReceiver::GetTransferredFraction() {
  const std::lock_guard lock(mutex_);
  if (!incoming_.isAccepted) return 0;
  return incoming_.length == 0 ? 1 : static_cast<float>(incoming_.bytesReceived) / incoming_.length;
}

int64_t FileReceiver::GetFileLength() {
  const std::lock_guard lock(mutex_);
  return incoming_.length;
}

const char* FileReceiver::GetFilePath() {
  const std::lock_guard lock(mutex_);
  return (incoming_.isDone ? incoming_.targetPath : incoming_.temporaryPath).c_str();
}

// --- Called by the stream

void FileReceiver::PrepareForFileOffer() {
  const std::lock_guard lock(mutex_);
  incoming_ = {};
  incoming_.isStopped = false;
}

void FileReceiver::OnOffer(FileOffer offer) {
  const auto refuse = [this] { CancelFile(); };
  // Gets the sink again, because the application may have removed it in the previous event
  // callback.
  const auto askApplication = [&](bool canResume) {
    IRuxFSink* const sink = events_.sink();
    return sink ? sink->OnFileOffer(&offer, canResume) : AcceptsFiles();
  };
  std::string targetPath = GetTargetPath(offer);
  if (!AcceptsFiles() || targetPath.empty() || offer.filelen < 0) return refuse();
  hasBegun_ = true;

  int answer = 1;
  if (IRuxFSink* const sink = events_.sink()) {
    const bool mayReuseExisting = sink->OnFileCheck(&offer) != 1;
    if (mayReuseExisting && access(targetPath.c_str(), R_OK) != 0) {
      Log(version_, "Open Local file %s faild\n", ReplaceControlCharacters(targetPath).c_str());
    }
    if (mayReuseExisting && MatchesOffer(targetPath, offer)) {
      answer = askApplication(false);
      if (answer == 1 || answer == 2) return ReportFileAlreadyExists(targetPath, offer);
      Log(version_, "cancle read %d\n", answer);
      return refuse();
    }
    const bool isResumable =
        mayReuseExisting && FindResumePosition(targetPath + GetTemporaryFileSuffix(), offer);
    answer = askApplication(isResumable);
    if (!isResumable) std::remove((targetPath + GetTemporaryFileSuffix()).c_str());
    targetPath = GetTargetPath(offer);  // the application may have changed the path in a callback
  }
  if ((answer != 1 && answer != 2) || targetPath.empty()) return refuse();
  StartReceiving(targetPath, offer, answer == 2);
}

bool FileReceiver::AcceptsFiles() {
  const std::lock_guard lock(mutex_);
  return events_.sink() || !saveFolder_.empty() || !savePath_.empty();
}

// Returns the path at which to save the offered file, or an empty string if the peer's name for the
// file is invalid.
std::string FileReceiver::GetTargetPath(const FileOffer& offer) {
  const std::lock_guard lock(mutex_);
  if (!savePath_.empty()) return savePath_;
  // The peer may choose the name of the file, but not its folder.
  const std::string name = GetFileNameFromPath(offer.name);
  if (name.empty() || name == "." || name == "..") return {};
  return std::filesystem::path(saveFolder_.empty() ? "." : saveFolder_) / name;
}

std::string FileReceiver::GetTemporaryFileSuffix() const {
  return GetGlobalSettings(version_).tempFileSuffix;
}

std::string FileReceiver::GetResumeTrailerMark() const {
  return version_ == Version::kOne ? "\xEF\xEF\xEF\xFE\xEF\xEF\xEF\xFE"
                                   : std::string("\xEF\xEF\xEF\xFE\0\0\0\0", 8);
}

// Returns the position from which an interrupted transfer of the offered file can continue, or
// nullopt if the temporary file at "path" can't be used.
std::optional<int64_t> FileReceiver::FindResumePosition(const std::string& path,
                                                        const FileOffer& offer) {
  const RegularFile file(path, RegularFile::kRead);
  if (!file || file.GetLength() < GetWriteBlockLength()) return std::nullopt;
  const int64_t end = file.GetLength() - static_cast<int64_t>(kTrailerSize);
  const std::string trailer = file.Read(end, kTrailerSize);
  if (trailer.size() < kTrailerSize || !trailer.starts_with(GetResumeTrailerMark()) ||
      trailer.substr(24, 32) != Md5Hex(trailer.substr(0, 24)) ||
      DecodeFilePosition(trailer.substr(8)) != offer.filelen) {
    return std::nullopt;
  }
  const int64_t position = DecodeFilePosition(trailer.substr(16));
  if (position < 0 || position > end || position > offer.filelen) return std::nullopt;
  // Compare the samples, because a different file can have the same name and length.
  constexpr size_t kSampleSize = sizeof offer.headsample;
  const auto hasSameSample = [&](int64_t offset, const char* sample) {
    const auto size = static_cast<int64_t>(kSampleSize);
    return offset + size > position ||
           file.Read(offset, kSampleSize) == std::string(sample, kSampleSize);
  };
  if (!hasSameSample(0, offer.headsample) || !hasSameSample(offer.filelen / 2, offer.midsample)) {
    return std::nullopt;
  }
  return position;
}

// Accepts an offered file that already exists here. Nothing needs to be transferred.
void FileReceiver::ReportFileAlreadyExists(const std::string& targetPath, const FileOffer& offer) {
  {
    const std::lock_guard lock(mutex_);
    if (incoming_.isStopped) return;  // CancelFile has already refused the offer
    incoming_.targetPath = targetPath;
    incoming_.length = incoming_.bytesReceived = incoming_.bytesWritten = offer.filelen;
    incoming_.isAccepted = incoming_.isDone = true;
    SendFileCommand(stream_, FileCommand::kAlreadyExists);
  }
  events_.Deliver({[&](IRuxFSink& sink) { sink.OnFileStart(targetPath.c_str(), 0); },
                   [&](IRuxFSink& sink) { sink.OnFileDone(targetPath.c_str(), 0); }});
  SendFileCommand(stream_, FileCommand::kDone);
}

void FileReceiver::StartReceiving(const std::string& targetPath, const FileOffer& offer,
                                  bool mustResume) {
  std::error_code ignored;  // if the folder can't be created, opening the file fails, too
  std::filesystem::create_directories(std::filesystem::path(targetPath).parent_path(), ignored);
  const std::string temporaryPath = targetPath + GetTemporaryFileSuffix();
  const std::optional<int64_t> resumePosition =
      mustResume ? FindResumePosition(temporaryPath, offer) : 0;

  FileEvents::PendingEvents pendingEvents;
  {
    const std::lock_guard lock(mutex_);
    if (incoming_.isStopped) return;  // CancelFile has already refused the offer
    incoming_.targetPath = targetPath;
    incoming_.temporaryPath = temporaryPath;
    incoming_.length = offer.filelen;
    if (resumePosition)
      incoming_.file =
          RegularFile(temporaryPath, mustResume ? RegularFile::kUpdate : RegularFile::kCreate);
    if (!incoming_.file) {
      Log(version_, mustResume ? "OpenFile file faild %s\n" : "create file faild %s\n",
          ReplaceControlCharacters(temporaryPath).c_str());
      StopWithError(mustResume ? kCannotResume : kCannotWrite, pendingEvents);
    } else if (mustResume) {
      incoming_.isAccepted = true;
      incoming_.bytesReceived = incoming_.bytesWritten = *resumePosition;
      SendFileCommand(stream_, FileCommand::kResume, EncodeFilePosition(*resumePosition));
      Log(version_, "AGREE CONTINUE READ FILE %s\n",
          ReplaceControlCharacters(temporaryPath).c_str());
      pendingEvents.push_back(
          [from = *resumePosition](IRuxFSink& sink) { sink.OnFileReadProgress(from); });
      pendingEvents.push_back(
          [from = *resumePosition](IRuxFSink& sink) { sink.OnFilePosition(from, 0); });
    } else {
      incoming_.isAccepted = true;
      SendFileCommand(stream_, FileCommand::kAccept);
      Log(version_, "AGREE READ FILE %s\n", ReplaceControlCharacters(temporaryPath).c_str());
    }
    FinishFileIfComplete(pendingEvents);  // an empty file is complete now
  }
  events_.Deliver(pendingEvents);
}

void FileReceiver::OnSenderCancelled() {
  FileEvents::PendingEvents pendingEvents;
  {
    const std::lock_guard lock(mutex_);
    FinishFileIfComplete(pendingEvents);
    incoming_.file.Close();
    incoming_.isStopped = true;
    SendFileCommand(stream_, FileCommand::kSendCancelled);
    Log(version_, "remote cancle send ok\n");
    pendingEvents.push_back([](IRuxFSink& sink) { sink.OnFileBroken(1); });
  }
  events_.Deliver(pendingEvents);
}

void FileReceiver::OnFileData(std::string_view data) {
  {
    const std::lock_guard lock(mutex_);
    if (!incoming_.IsInProgress()) return;
  }
  const auto size = static_cast<int64_t>(data.size());
  events_.Deliver({[=](IRuxFSink& sink) { sink.OnFileReadProgress(size); },
                   [=](IRuxFSink& sink) {
                     sink.OnFileReadData(reinterpret_cast<const unsigned char*>(data.data()), size);
                   }});
  FileEvents::PendingEvents pendingEvents;
  {
    const std::lock_guard lock(mutex_);
    if (incoming_.isStopped) return;  // the application has cancelled the file in a callback
    incoming_.unwrittenData += data;
    incoming_.bytesReceived += static_cast<int64_t>(data.size());
    WriteReceivedData(pendingEvents);
  }
  events_.Deliver(pendingEvents);
}

void FileReceiver::WriteReceivedData(FileEvents::PendingEvents& pendingEvents) {
  const auto block = static_cast<size_t>(blockLength_);
  bool isWritten = true;
  while (isWritten && incoming_.unwrittenData.size() >= block) isWritten = WriteBlock(block);
  if (isWritten && incoming_.bytesReceived >= incoming_.length) {
    isWritten = WriteBlock(incoming_.unwrittenData.size());
  }
  if (isWritten) {
    FinishFileIfComplete(pendingEvents);
  } else {
    StopWithError(kCannotWrite, pendingEvents);
  }
}

// Writes a block of data, followed by a trailer if the file isn't complete yet. Both are written
// with a single call, because another stream may be reading the file at the same time.
bool FileReceiver::WriteBlock(size_t size) {
  IncomingFile& file = incoming_;
  const int64_t position = file.bytesWritten;
  const auto remaining = static_cast<size_t>(file.length - position);
  std::string block = file.unwrittenData.substr(0, std::min(size, remaining));
  file.unwrittenData.erase(0, size);
  file.bytesWritten += static_cast<int64_t>(block.size());
  if (file.bytesWritten < file.length) block += MakeResumeTrailer(file.length, file.bytesWritten);
  return file.file.Write(position, block) &&
         file.file.Truncate(position + static_cast<int64_t>(block.size()));
}

std::string FileReceiver::MakeResumeTrailer(int64_t fileLength, int64_t reachedPosition) const {
  std::string trailer =
      GetResumeTrailerMark() + EncodeFilePosition(fileLength) + EncodeFilePosition(reachedPosition);
  trailer += Md5Hex(trailer);
  return trailer += '\0';
}

// Renames the temporary file to its final name and notifies the peer. Does nothing if the file
// isn't complete yet.
void FileReceiver::FinishFileIfComplete(FileEvents::PendingEvents& pendingEvents) {
  IncomingFile& file = incoming_;
  if (!file.IsInProgress() || file.bytesWritten < file.length) return;
  if (!file.file.Close() || std::rename(file.temporaryPath.c_str(), file.targetPath.c_str()) != 0) {
    return StopWithError(kCannotWrite, pendingEvents);
  }
  file.isDone = true;
  SendFileCommand(stream_, FileCommand::kDone);
  pendingEvents.push_back(
      [path = file.targetPath](IRuxFSink& sink) { sink.OnFileDone(path.c_str(), 0); });
}

void FileReceiver::StopWithError(char errorCode, FileEvents::PendingEvents& pendingEvents) {
  incoming_.isStopped = true;
  incoming_.file.Close();
  SendFileCommand(stream_, FileCommand::kError, {&errorCode, 1});
  pendingEvents.push_back([](IRuxFSink& sink) { sink.OnFileError(FileCommand::kError); });
}

void FileReceiver::OnStreamBroken(FileEvents::PendingEvents& pendingEvents) {
  const std::lock_guard lock(mutex_);
  if (incoming_.IsInProgress()) {
    pendingEvents.push_back([](IRuxFSink& sink) { sink.OnFileBroken(1); });
  }
  incoming_.isStopped = true;
  incoming_.file.Close();
}

}  // namespace rux
