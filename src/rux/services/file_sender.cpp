#include "rux/services/file_sender.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "rux/library.h"

namespace rux {
namespace {

constexpr size_t kChunkSize = 10240;
constexpr int64_t kMinSampledLength = 20;

}  // namespace

// --- Called by applications

bool FileSender::SendFile(const std::string& path) {
  if (!stream_.IsConnected()) {
    Log(version_, "RUX not connected\n");
    return false;
  }
  RegularFile file(path, RegularFile::kRead);
  if (!file) {
    const bool exists = access(path.c_str(), F_OK) == 0;
    if (!exists) Log(version_, "RUX access %d - %s faild \n", errno, path.c_str());
    if (exists) Log(version_, "OpenFile file %s faild\n", path.c_str());
    return false;
  }
  Log(version_, "start send file %s \n", path.c_str());
  FileOffer offer{};
  offer.filelen = file.GetLength();
  GetFileNameFromPath(path).copy(offer.name, sizeof offer.name - 1);
  if (offer.filelen >= kMinSampledLength) CopySamplesToOffer(file, offer);

  {
    const std::lock_guard lock(mutex_);
    if (IsSending()) {
      Log(version_, "RUX still sends %s\n", outgoing_.path.c_str());
      return false;
    }
    if (outgoing_.isAwaitingAnswer) ++unansweredEarlierOffers_;
    outgoing_ = OutgoingFile{.file = std::move(file),
                             .path = path,
                             .length = offer.filelen,
                             .unsentChunk = {},
                             .isStopped = false};
    hasBegun_ = true;
    pendingOffer_.assign(reinterpret_cast<const char*>(&offer), sizeof offer);
  }
  SendPendingFileOffer();
  return true;
}

void FileSender::CancelFile() {
  const std::lock_guard lock(mutex_);
  StopSendingFile();
}

bool FileSender::IsFileSent() {
  const std::lock_guard lock(mutex_);
  return outgoing_.isDone;
}

float FileSender::GetTransferredFraction() {
  const std::lock_guard lock(mutex_);
  if (!outgoing_.isAccepted) return 0;
  return outgoing_.length == 0 ? 1
                               : static_cast<float>(outgoing_.deliveredPosition) / outgoing_.length;
}

int64_t FileSender::GetFileLength() {
  const std::lock_guard lock(mutex_);
  return outgoing_.length;
}

const char* FileSender::GetFilePath() {
  const std::lock_guard lock(mutex_);
  return outgoing_.path.c_str();
}

// --- Called by the stream

void FileSender::OnCommand(const FileCommand& command) {
  FileEvents::PendingEvents pendingEvents;
  {
    const std::lock_guard lock(mutex_);
    if (IsOutdatedAnswer(command.type)) {
      if (command.type == FileCommand::kCancelReceive) {
        SendFileCommand(stream_, FileCommand::kReceiveCancelled);
      }
      return;
    }
    HandleCommand(command, pendingEvents);
    if (!IsSending()) outgoing_.file.Close();
  }
  events_.Deliver(pendingEvents);
  SendPendingData();
}

// Returns whether a command answers an earlier offer and must be ignored. The peer sends exactly
// one answer to each offer, in the order of the offers, so counting the answers is enough.
bool FileSender::IsOutdatedAnswer(int commandType) {
  constexpr int kAnswers[] = {FileCommand::kAccept, FileCommand::kResume,
                              FileCommand::kAlreadyExists, FileCommand::kCancelReceive,
                              FileCommand::kError};
  if (std::ranges::count(kAnswers, commandType) == 0) return false;
  if (unansweredEarlierOffers_ > 0) {
    --unansweredEarlierOffers_;
    return true;
  }
  // If the current offer hasn't been sent yet, this can't be its answer.
  if (!pendingOffer_.empty()) return true;
  outgoing_.isAwaitingAnswer = false;
  return false;
}

void FileSender::HandleCommand(const FileCommand& command,
                               FileEvents::PendingEvents& pendingEvents) {
  switch (command.type) {
    case FileCommand::kAccept:
      Log(version_, "Remote agree to send file\n");
      StartSendingFrom(0, pendingEvents);
      break;
    case FileCommand::kResume:
      StartSendingFrom(DecodeFilePosition(command.payload), pendingEvents);
      break;
    case FileCommand::kAlreadyExists:
      StartSendingFrom(outgoing_.length, pendingEvents);
      break;
    case FileCommand::kDone:
      MarkFileAsSent(pendingEvents);
      break;
    case FileCommand::kCancelReceive:
      outgoing_.isStopped = true;
      SendFileCommand(stream_, FileCommand::kReceiveCancelled);
      Log(version_, "remote cancle read ok\n");
      pendingEvents.push_back([](IRuxFSink& sink) { sink.OnFileBroken(0); });
      break;
    case FileCommand::kSendCancelled:
      pendingEvents.push_back([](IRuxFSink& sink) { sink.OnFileCancelAck(1); });
      break;
    case FileCommand::kError:
      if (command.payload.empty()) break;
      Log(version_, "erro code %d\n", static_cast<signed char>(command.payload[0]));
      outgoing_.isStopped = true;
      pendingEvents.push_back([](IRuxFSink& sink) { sink.OnFileError(FileCommand::kError); });
      pendingEvents.push_back([](IRuxFSink& sink) { sink.OnFileBroken(0); });
      break;
  }
}

void FileSender::StartSendingFrom(int64_t position, FileEvents::PendingEvents& pendingEvents) {
  if (outgoing_.isStopped || outgoing_.isAccepted) return;
  if (position < 0 || position > outgoing_.length) return StopSendingFile();
  outgoing_.isAccepted = true;
  outgoing_.readPosition = outgoing_.deliveredPosition = position;
  pendingEvents.push_back(
      [path = outgoing_.path](IRuxFSink& sink) { sink.OnFileStart(path.c_str(), 1); });
  if (position == 0 || position == outgoing_.length) return;
  pendingEvents.push_back([=](IRuxFSink& sink) { sink.OnFilePosition(position, 1); });
  pendingEvents.push_back([=](IRuxFSink& sink) { sink.OnFileSendProgress(position); });
}

void FileSender::MarkFileAsSent(FileEvents::PendingEvents& pendingEvents) {
  if (!outgoing_.isAccepted || outgoing_.isDone) return;
  Log(version_, "send done \n");
  outgoing_.isDone = true;
  // The peer may confirm the complete file before the stream has reported that the last data has
  // arrived. In this case, report the remaining progress now.
  if (const int64_t remaining = outgoing_.length - outgoing_.deliveredPosition; remaining > 0) {
    pendingEvents.push_back([=](IRuxFSink& sink) { sink.OnFileSendProgress(remaining); });
  }
  pendingEvents.push_back(
      [path = outgoing_.path](IRuxFSink& sink) { sink.OnFileDone(path.c_str(), 1); });
  outgoing_.deliveredPosition = outgoing_.length;
}

void FileSender::OnDataDelivered(size_t size) {
  bool isFileData;
  {
    const std::lock_guard lock(mutex_);
    isFileData = outgoing_.isAccepted && !outgoing_.isDone;
    if (isFileData) outgoing_.deliveredPosition += static_cast<int64_t>(size);
  }
  if (isFileData) {
    events_.Deliver(
        {[=](IRuxFSink& sink) { sink.OnFileSendProgress(static_cast<int64_t>(size)); }});
  }
  SendPendingData();
}

void FileSender::OnStreamBroken(FileEvents::PendingEvents& pendingEvents) {
  const std::lock_guard lock(mutex_);
  if (outgoing_.isAccepted && IsSending()) {
    pendingEvents.push_back([](IRuxFSink& sink) { sink.OnFileBroken(0); });
  }
  outgoing_.isStopped = true;
  outgoing_.file.Close();
}

void FileSender::StopSendingFile() {
  pendingOffer_.clear();
  outgoing_.file.Close();
  if (!std::exchange(outgoing_.isStopped, true)) SendFileCommand(stream_, FileCommand::kCancelSend);
}

// Sends the pending offer, but not before all earlier data has arrived. Otherwise the peer would
// write data of the application or of a cancelled file into the new file.
void FileSender::SendPendingFileOffer() {
  const std::lock_guard lock(mutex_);
  if (pendingOffer_.empty() || stream_.HasUndeliveredData()) return;
  SendFileCommand(stream_, FileCommand::kOffer, pendingOffer_);
  pendingOffer_.clear();
  outgoing_.isAwaitingAnswer = true;
}

// Sends as much as the stream accepts, without waiting. When the stream has free space again, it
// calls OnStreamHasFreeSpace, which sends more.
void FileSender::SendPendingData() {
  SendPendingFileOffer();
  while (TrySendFileChunk()) {
  }
}

bool FileSender::TrySendFileChunk() {
  std::unique_lock lock(mutex_);
  OutgoingFile& file = outgoing_;
  if (!file.isAccepted || !IsSending() || !stream_.IsConnected()) return false;
  if (file.unsentChunk.empty()) {
    if (file.readPosition == file.length || !stream_.CanSendData()) return false;
    const auto remaining = static_cast<size_t>(file.length - file.readPosition);
    file.unsentChunk = file.file.Read(file.readPosition, std::min(remaining, kChunkSize));
    // If the file has become shorter, stop. Otherwise the peer would wait for the missing data for
    // ever.
    if (file.unsentChunk.empty()) {
      StopSendingFile();
      return false;
    }
    file.readPosition += static_cast<int64_t>(file.unsentChunk.size());
    if (events_.sink()) {
      const std::string chunk = file.unsentChunk;
      lock.unlock();
      events_.Deliver({[&](IRuxFSink& sink) {
        sink.OnFileSendData(reinterpret_cast<const unsigned char*>(chunk.data()),
                            static_cast<int64_t>(chunk.size()));
      }});
      lock.lock();
    }
  }
  // If the application has started another file in the callback, unsentChunk is empty now. The
  // caller then continues with the new file.
  if (file.unsentChunk.empty()) return true;
  if (file.isStopped || !stream_.SendData(file.unsentChunk)) return false;
  file.unsentChunk.clear();
  return true;
}

}  // namespace rux
