#include "rux/services/file_sender.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "rux/kit.h"

namespace rux {
namespace {

constexpr size_t kPiece = 10240;
constexpr int64_t kLeastSampled = 20;

}  // namespace

// --- For applications

bool FileSender::Send(const std::string& path) {
  if (!stream_.IsConnected()) {
    Log(version_, "RUX not connected\n");
    return false;
  }
  PlainFile file(path, PlainFile::kRead);
  if (!file) {
    const bool isThere = access(path.c_str(), F_OK) == 0;
    if (!isThere) Log(version_, "RUX access %d - %s faild \n", errno, path.c_str());
    if (isThere) Log(version_, "OpenFile file %s faild\n", path.c_str());
    return false;
  }
  Log(version_, "start send file %s \n", path.c_str());
  FileOffer offer{};
  offer.filelen = file.Length();
  LastComponent(path).copy(offer.name, sizeof offer.name - 1);
  if (offer.filelen >= kLeastSampled) TakeSamples(file, offer);

  {
    const std::lock_guard lock(mutex_);
    if (IsSending()) {
      Log(version_, "RUX still sends %s\n", sending_.path.c_str());
      return false;
    }
    if (sending_.isOffered) ++formerAnswers_;
    sending_ = Sending{.file = std::move(file),
                       .path = path,
                       .length = offer.filelen,
                       .piece = {},
                       .isStopped = false};
    hasBegun_ = true;
    offer_.assign(reinterpret_cast<const char*>(&offer), sizeof offer);
  }
  SendOffer();
  return true;
}

void FileSender::Cancel() {
  const std::lock_guard lock(mutex_);
  Stop();
}

bool FileSender::IsDone() {
  const std::lock_guard lock(mutex_);
  return sending_.isDone;
}

float FileSender::GetPercent() {
  const std::lock_guard lock(mutex_);
  if (!sending_.isAgreed) return 0;
  return sending_.length == 0 ? 1 : static_cast<float>(sending_.written) / sending_.length;
}

int64_t FileSender::GetLength() {
  const std::lock_guard lock(mutex_);
  return sending_.length;
}

const char* FileSender::GetPath() {
  const std::lock_guard lock(mutex_);
  return sending_.path.c_str();
}

// --- For the stream

void FileSender::OnCommand(const FileCommand& command) {
  FileEvents::Reports reports;
  {
    const std::lock_guard lock(mutex_);
    if (IsAnswerToFormer(command.type)) {
      if (command.type == FileCommand::kCancelReceive) {
        SendFileCommand(stream_, FileCommand::kReceiveCancelled);
      }
      return;
    }
    React(command, reports);
    if (!IsSending()) sending_.file.Close();
  }
  events_.Tell(reports);
  Pump();
}

// Returns whether a command answers an earlier offer and must be ignored. The peer answers each
// offer once and in order, so counting the answers is enough.
bool FileSender::IsAnswerToFormer(int command) {
  constexpr int kAnswers[] = {FileCommand::kAgree, FileCommand::kResume, FileCommand::kIsThere,
                              FileCommand::kCancelReceive, FileCommand::kError};
  if (std::ranges::count(kAnswers, command) == 0) return false;
  if (formerAnswers_ > 0) {
    --formerAnswers_;
    return true;
  }
  if (!offer_.empty()) return true;  // the current offer hasn't been sent yet
  sending_.isOffered = false;
  return false;
}

void FileSender::React(const FileCommand& command, FileEvents::Reports& reports) {
  switch (command.type) {
    case FileCommand::kAgree:
      Log(version_, "Remote agree to send file\n");
      OnAgreed(0, reports);
      break;
    case FileCommand::kResume:
      OnAgreed(ReadPosition(command.payload), reports);
      break;
    case FileCommand::kIsThere:
      OnAgreed(sending_.length, reports);
      break;
    case FileCommand::kDone:
      OnDone(reports);
      break;
    case FileCommand::kCancelReceive:
      sending_.isStopped = true;
      SendFileCommand(stream_, FileCommand::kReceiveCancelled);
      Log(version_, "remote cancle read ok\n");
      reports.push_back([](IRuxFSink& sink) { sink.OnFileBroken(0); });
      break;
    case FileCommand::kSendCancelled:
      reports.push_back([](IRuxFSink& sink) { sink.OnFileCancelAck(1); });
      break;
    case FileCommand::kError:
      if (command.payload.empty()) break;
      Log(version_, "erro code %d\n", static_cast<signed char>(command.payload[0]));
      sending_.isStopped = true;
      reports.push_back([](IRuxFSink& sink) { sink.OnFileError(FileCommand::kError); });
      reports.push_back([](IRuxFSink& sink) { sink.OnFileBroken(0); });
      break;
  }
}

void FileSender::OnAgreed(int64_t position, FileEvents::Reports& reports) {
  if (sending_.isStopped || sending_.isAgreed) return;
  if (position < 0 || position > sending_.length) return Stop();
  sending_.isAgreed = true;
  sending_.read = sending_.written = position;
  reports.push_back([path = sending_.path](IRuxFSink& sink) { sink.OnFileStart(path.c_str(), 1); });
  if (position == 0 || position == sending_.length) return;
  reports.push_back([=](IRuxFSink& sink) { sink.OnFilePosition(position, 1); });
  reports.push_back([=](IRuxFSink& sink) { sink.OnFileSendProgress(position); });
}

void FileSender::OnDone(FileEvents::Reports& reports) {
  if (!sending_.isAgreed || sending_.isDone) return;
  Log(version_, "send done \n");
  sending_.isDone = true;
  // The peer can confirm the complete file before the stream reports that the last data has
  // arrived.
  if (const int64_t rest = sending_.length - sending_.written; rest > 0) {
    reports.push_back([=](IRuxFSink& sink) { sink.OnFileSendProgress(rest); });
  }
  reports.push_back([path = sending_.path](IRuxFSink& sink) { sink.OnFileDone(path.c_str(), 1); });
  sending_.written = sending_.length;
}

void FileSender::OnWritten(size_t size) {
  bool isOfFile;
  {
    const std::lock_guard lock(mutex_);
    isOfFile = sending_.isAgreed && !sending_.isDone;
    if (isOfFile) sending_.written += static_cast<int64_t>(size);
  }
  if (isOfFile) {
    events_.Tell({[=](IRuxFSink& sink) { sink.OnFileSendProgress(static_cast<int64_t>(size)); }});
  }
  Pump();
}

void FileSender::OnBroken(FileEvents::Reports& reports) {
  const std::lock_guard lock(mutex_);
  if (sending_.isAgreed && IsSending()) {
    reports.push_back([](IRuxFSink& sink) { sink.OnFileBroken(0); });
  }
  sending_.isStopped = true;
  sending_.file.Close();
}

void FileSender::Stop() {
  offer_.clear();
  sending_.file.Close();
  if (!std::exchange(sending_.isStopped, true)) SendFileCommand(stream_, FileCommand::kCancelSend);
}

// Sends the pending offer, but not before all earlier data has arrived. Otherwise the peer would
// write data of the application or of a cancelled file into the new file.
void FileSender::SendOffer() {
  const std::lock_guard lock(mutex_);
  if (offer_.empty() || stream_.HasData()) return;
  SendFileCommand(stream_, FileCommand::kOffer, offer_);
  offer_.clear();
  sending_.isOffered = true;
}

// Sends as much as the stream accepts, without waiting. The stream calls OnFreeSpace when it can
// accept more.
void FileSender::Pump() {
  SendOffer();
  while (SendPiece()) {
  }
}

bool FileSender::SendPiece() {
  std::unique_lock lock(mutex_);
  Sending& file = sending_;
  if (!file.isAgreed || !IsSending() || !stream_.IsConnected()) return false;
  if (file.piece.empty()) {
    if (file.read == file.length || !stream_.HasRoom()) return false;
    const auto left = static_cast<size_t>(file.length - file.read);
    file.piece = file.file.Read(file.read, std::min(left, kPiece));
    if (file.piece.empty()) {  // the file has become shorter, and the peer would wait for ever
      Stop();
      return false;
    }
    file.read += static_cast<int64_t>(file.piece.size());
    if (events_.sink()) {
      const std::string piece = file.piece;
      lock.unlock();
      events_.Tell({[&](IRuxFSink& sink) {
        sink.OnFileSendData(reinterpret_cast<const unsigned char*>(piece.data()),
                            static_cast<int64_t>(piece.size()));
      }});
      lock.lock();
    }
  }
  if (file.piece.empty()) return true;  // the application has begun another file in the event
  if (file.isStopped || !stream_.SendData(file.piece)) return false;
  file.piece.clear();
  return true;
}

}  // namespace rux
