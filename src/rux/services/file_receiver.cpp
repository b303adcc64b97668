#include "rux/services/file_receiver.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <utility>

#include "rux/kit.h"
#include "rux/tools.h"

namespace rux {
namespace {

constexpr char kCantCreate = 1;  // the file can't be created or written
constexpr char kCantResume = 3;

constexpr int64_t kLeastBlock = 1024;
constexpr int64_t kLeastRecognised = 30;
constexpr size_t kTrailerSize = 57;

bool IsCopy(const std::string& path, const FileOffer& offer) {
  const PlainFile file(path, PlainFile::kRead);
  if (!file || offer.filelen < kLeastRecognised || file.Length() != offer.filelen) return false;
  FileOffer copy = offer;
  TakeSamples(file, copy);
  return std::memcmp(&copy, &offer, sizeof copy) == 0;
}

}  // namespace

// --- For applications

void FileReceiver::SetSaveFileDir(const std::string& folder) {
  const std::lock_guard lock(mutex_);
  saveFolder_ = folder;
}

void FileReceiver::SetSaveFileName(const std::string& path) {
  const std::lock_guard lock(mutex_);
  savePath_ = path;
}

void FileReceiver::SetBPLength(int64_t length) {
  const std::lock_guard lock(mutex_);
  blockLength_ = std::max(length, kLeastBlock);
}

int64_t FileReceiver::GetBPLength() {
  const std::lock_guard lock(mutex_);
  return blockLength_;
}

void FileReceiver::Cancel() {
  FileEvents::Reports reports;
  {
    const std::lock_guard lock(mutex_);
    Finish(reports);
    receiving_.file.Close();
    const bool wasStopped = std::exchange(receiving_.isStopped, true);
    // If the file is complete, no cancel is sent: the peer would take it for the answer to its next
    // offer.
    if (!wasStopped && !receiving_.isDone) SendFileCommand(stream_, FileCommand::kCancelReceive);
  }
  events_.Tell(reports);
}

bool FileReceiver::IsDone() {
  const std::lock_guard lock(mutex_);
  return receiving_.isDone;
}

float FileReceiver::GetPercent() {
  const std::lock_guard lock(mutex_);
  if (!receiving_.isRunning) return 0;
  return receiving_.length == 0 ? 1 : static_cast<float>(receiving_.received) / receiving_.length;
}

int64_t FileReceiver::GetLength() {
  const std::lock_guard lock(mutex_);
  return receiving_.length;
}

const char* FileReceiver::GetPath() {
  const std::lock_guard lock(mutex_);
  return (receiving_.isDone ? receiving_.target : receiving_.path).c_str();
}

// --- For the stream

void FileReceiver::BeginOffer() {
  const std::lock_guard lock(mutex_);
  receiving_ = {};
  receiving_.isStopped = false;
}

void FileReceiver::OnOffer(FileOffer offer) {
  const auto refuse = [this] { Cancel(); };
  // Reads the sink again, because the application may have removed it in the previous event.
  const auto ask = [&](bool canResume) {
    IRuxFSink* const sink = events_.sink();
    return sink ? sink->OnFileOffer(&offer, canResume) : TakesFiles();
  };
  std::string target = TargetOf(offer);
  if (!TakesFiles() || target.empty() || offer.filelen < 0) return refuse();
  hasBegun_ = true;

  int answer = 1;
  if (IRuxFSink* const sink = events_.sink()) {
    const bool looks = sink->OnFileCheck(&offer) != 1;
    if (looks && access(target.c_str(), R_OK) != 0) {
      Log(version_, "Open Local file %s faild\n", Printable(target).c_str());
    }
    if (looks && IsCopy(target, offer)) {
      answer = ask(false);
      if (answer == 1 || answer == 2) return KeepCopy(target, offer);
      Log(version_, "cancle read %d\n", answer);
      return refuse();
    }
    const bool hasRest = looks && FindRest(target + Suffix(), offer);
    answer = ask(hasRest);
    if (!hasRest) std::remove((target + Suffix()).c_str());
    target = TargetOf(offer);  // the application may have changed the path in the event
  }
  if ((answer != 1 && answer != 2) || target.empty()) return refuse();
  Receive(target, offer, answer == 2);
}

bool FileReceiver::TakesFiles() {
  const std::lock_guard lock(mutex_);
  return events_.sink() || !saveFolder_.empty() || !savePath_.empty();
}

// Returns the path at which to save the offered file, or an empty text if the peer's name for the
// file is invalid.
std::string FileReceiver::TargetOf(const FileOffer& offer) {
  const std::lock_guard lock(mutex_);
  if (!savePath_.empty()) return savePath_;
  // The peer may choose the name of the file, but not its folder.
  const std::string name = LastComponent(offer.name);
  if (name.empty() || name == "." || name == "..") return {};
  return std::filesystem::path(saveFolder_.empty() ? "." : saveFolder_) / name;
}

std::string FileReceiver::Suffix() const {
  return Settings(version_).tempFileSuffix;
}

std::string FileReceiver::TrailerMark() const {
  return version_ == Version::kOne ? "\xEF\xEF\xEF\xFE\xEF\xEF\xEF\xFE"
                                   : std::string("\xEF\xEF\xEF\xFE\0\0\0\0", 8);
}

// Returns the position from which an interrupted transfer of the offered file can continue, or
// nullopt if the temporary file at "path" can't be used.
std::optional<int64_t> FileReceiver::FindRest(const std::string& path, const FileOffer& offer) {
  const PlainFile file(path, PlainFile::kRead);
  if (!file || file.Length() < GetBPLength()) return std::nullopt;
  const int64_t end = file.Length() - static_cast<int64_t>(kTrailerSize);
  const std::string trailer = file.Read(end, kTrailerSize);
  if (trailer.size() < kTrailerSize || !trailer.starts_with(TrailerMark()) ||
      trailer.substr(24, 32) != Md5Text(trailer.substr(0, 24)) ||
      ReadPosition(trailer.substr(8)) != offer.filelen) {
    return std::nullopt;
  }
  const int64_t position = ReadPosition(trailer.substr(16));
  if (position < 0 || position > end || position > offer.filelen) return std::nullopt;
  // Compare the samples, because a different file can have the same name and length.
  constexpr size_t kSample = sizeof offer.headsample;
  const auto isSame = [&](int64_t place, const char* sample) {
    const auto size = static_cast<int64_t>(kSample);
    return place + size > position || file.Read(place, kSample) == std::string(sample, kSample);
  };
  if (!isSame(0, offer.headsample) || !isSame(offer.filelen / 2, offer.midsample)) {
    return std::nullopt;
  }
  return position;
}

// Accepts an offered file that already exists here. Nothing needs to be transferred.
void FileReceiver::KeepCopy(const std::string& target, const FileOffer& offer) {
  {
    const std::lock_guard lock(mutex_);
    if (receiving_.isStopped) return;  // CancelFile has already refused the offer
    receiving_.target = target;
    receiving_.length = receiving_.received = receiving_.written = offer.filelen;
    receiving_.isRunning = receiving_.isDone = true;
    SendFileCommand(stream_, FileCommand::kIsThere);
  }
  events_.Tell({[&](IRuxFSink& sink) { sink.OnFileStart(target.c_str(), 0); },
                [&](IRuxFSink& sink) { sink.OnFileDone(target.c_str(), 0); }});
  SendFileCommand(stream_, FileCommand::kDone);
}

void FileReceiver::Receive(const std::string& target, const FileOffer& offer, bool resume) {
  std::error_code ignored;  // without the folder, opening the file fails below
  std::filesystem::create_directories(std::filesystem::path(target).parent_path(), ignored);
  const std::string path = target + Suffix();
  const std::optional<int64_t> rest = resume ? FindRest(path, offer) : 0;

  FileEvents::Reports reports;
  {
    const std::lock_guard lock(mutex_);
    if (receiving_.isStopped) return;  // CancelFile has already refused the offer
    receiving_.target = target;
    receiving_.path = path;
    receiving_.length = offer.filelen;
    if (rest) receiving_.file = PlainFile(path, resume ? PlainFile::kUpdate : PlainFile::kNew);
    if (!receiving_.file) {
      Log(version_, resume ? "OpenFile file faild %s\n" : "create file faild %s\n",
          Printable(path).c_str());
      Fail(resume ? kCantResume : kCantCreate, reports);
    } else if (resume) {
      receiving_.isRunning = true;
      receiving_.received = receiving_.written = *rest;
      SendFileCommand(stream_, FileCommand::kResume, WritePosition(*rest));
      Log(version_, "AGREE CONTINUE READ FILE %s\n", Printable(path).c_str());
      reports.push_back([from = *rest](IRuxFSink& sink) { sink.OnFileReadProgress(from); });
      reports.push_back([from = *rest](IRuxFSink& sink) { sink.OnFilePosition(from, 0); });
    } else {
      receiving_.isRunning = true;
      SendFileCommand(stream_, FileCommand::kAgree);
      Log(version_, "AGREE READ FILE %s\n", Printable(path).c_str());
    }
    Finish(reports);  // an empty file is complete now
  }
  events_.Tell(reports);
}

void FileReceiver::OnSendCancelled() {
  FileEvents::Reports reports;
  {
    const std::lock_guard lock(mutex_);
    Finish(reports);
    receiving_.file.Close();
    receiving_.isStopped = true;
    SendFileCommand(stream_, FileCommand::kSendCancelled);
    Log(version_, "remote cancle send ok\n");
    reports.push_back([](IRuxFSink& sink) { sink.OnFileBroken(1); });
  }
  events_.Tell(reports);
}

void FileReceiver::OnData(std::string_view data) {
  {
    const std::lock_guard lock(mutex_);
    if (!receiving_.IsUnderWay()) return;
  }
  const auto size = static_cast<int64_t>(data.size());
  events_.Tell({[=](IRuxFSink& sink) { sink.OnFileReadProgress(size); },
                [=](IRuxFSink& sink) {
                  sink.OnFileReadData(reinterpret_cast<const unsigned char*>(data.data()), size);
                }});
  FileEvents::Reports reports;
  {
    const std::lock_guard lock(mutex_);
    if (receiving_.isStopped) return;  // the application has cancelled the file in an event
    receiving_.waiting += data;
    receiving_.received += static_cast<int64_t>(data.size());
    Write(reports);
  }
  events_.Tell(reports);
}

void FileReceiver::Write(FileEvents::Reports& reports) {
  const auto block = static_cast<size_t>(blockLength_);
  bool isWritten = true;
  while (isWritten && receiving_.waiting.size() >= block) isWritten = WriteBlock(block);
  if (isWritten && receiving_.received >= receiving_.length) {
    isWritten = WriteBlock(receiving_.waiting.size());
  }
  if (isWritten) {
    Finish(reports);
  } else {
    Fail(kCantCreate, reports);
  }
}

// Writes a block of data, followed by a trailer if the file isn't complete yet. Both are written
// with a single call, because another stream can read the trailer at any time: the peer may offer
// the same file there.
bool FileReceiver::WriteBlock(size_t size) {
  Receiving& file = receiving_;
  const int64_t position = file.written;
  const auto left = static_cast<size_t>(file.length - position);
  std::string block = file.waiting.substr(0, std::min(size, left));
  file.waiting.erase(0, size);
  file.written += static_cast<int64_t>(block.size());
  if (file.written < file.length) block += Trailer(file.length, file.written);
  return file.file.Write(position, block) &&
         file.file.Cut(position + static_cast<int64_t>(block.size()));
}

std::string FileReceiver::Trailer(int64_t length, int64_t position) const {
  std::string trailer = TrailerMark() + WritePosition(length) + WritePosition(position);
  trailer += Md5Text(trailer);
  return trailer += '\0';
}

// Renames the temporary file to its final name and notifies the peer. Does nothing if the file
// isn't complete yet.
void FileReceiver::Finish(FileEvents::Reports& reports) {
  Receiving& file = receiving_;
  if (!file.IsUnderWay() || file.written < file.length) return;
  if (!file.file.Close() || std::rename(file.path.c_str(), file.target.c_str()) != 0) {
    return Fail(kCantCreate, reports);
  }
  file.isDone = true;
  SendFileCommand(stream_, FileCommand::kDone);
  reports.push_back([path = file.target](IRuxFSink& sink) { sink.OnFileDone(path.c_str(), 0); });
}

void FileReceiver::Fail(char code, FileEvents::Reports& reports) {
  receiving_.isStopped = true;
  receiving_.file.Close();
  SendFileCommand(stream_, FileCommand::kError, {&code, 1});
  reports.push_back([](IRuxFSink& sink) { sink.OnFileError(FileCommand::kError); });
}

void FileReceiver::OnBroken(FileEvents::Reports& reports) {
  const std::lock_guard lock(mutex_);
  if (receiving_.IsUnderWay()) {
    reports.push_back([](IRuxFSink& sink) { sink.OnFileBroken(1); });
  }
  receiving_.isStopped = true;
  receiving_.file.Close();
}

}  // namespace rux
