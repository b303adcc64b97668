// Transfers files over a stream, one at a time in each direction. The files' content is sent as
// data of the stream. Messages of the stream carry the commands (file_commands.h).
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "rux.h"
#include "rux/core/packet.h"
#include "rux/services/file_commands.h"
#include "rux/services/file_events.h"
#include "rux/services/file_receiver.h"
#include "rux/services/file_sender.h"
#include "rux/services/stream_output.h"

namespace rux {

// Applications can call the functions from any thread, even inside the callbacks of the sink. No
// lock is held while the sink is called.
class CFileBase {
 public:
  // Calls "onFirstOffer" when the peer offers a file and no file has been transferred yet. Inside
  // this callback, the application can set a sink or a folder for received files. If it sets
  // neither, the offer is refused.
  CFileBase(StreamOutput& stream, Version version, std::function<void()> onFirstOffer);

  // --- Called by applications. IRuxFileTransmitor describes these functions.

  float GetPercent(bool isOutgoingFile) {
    return isOutgoingFile ? sender_.GetTransferredFraction() : receiver_.GetTransferredFraction();
  }
  bool SendFile(const std::string& path) { return sender_.SendFile(path); }
  bool IsDone(bool isOutgoingFile) {
    return isOutgoingFile ? sender_.IsFileSent() : receiver_.IsFileReceived();
  }
  void SetSaveFileDir(const std::string& folder) { receiver_.SetSaveFolder(folder); }
  void SetSaveFileName(const std::string& path) { receiver_.SetSavePath(path); }
  void SetFSink(IRuxFSink* sink) { events_.SetSink(sink); }
  void Cancel(bool isOutgoingFile) {
    isOutgoingFile ? sender_.CancelFile() : receiver_.CancelFile();
  }
  int64_t GetFileLength(bool isOutgoingFile) {
    return isOutgoingFile ? sender_.GetFileLength() : receiver_.GetFileLength();
  }
  void SetBPLength(int64_t length) { receiver_.SetWriteBlockLength(length); }
  int64_t GetBPLength() { return receiver_.GetWriteBlockLength(); }
  // Returns the path of the current or last file. The string is valid until the next file begins.
  const char* GetFilePath(bool isOutgoingFile) {
    return isOutgoingFile ? sender_.GetFilePath() : receiver_.GetFilePath();
  }

  // --- Called by the stream, which never calls two of these functions at the same time

  // Returns whether a transfer has ever begun, in either direction. From then on, the stream can't
  // carry other data, because the peer couldn't distinguish that data from the content of files.
  bool IsInFileMode() const {
    return sender_.HasBegunSendingFiles() || receiver_.HasBegunReceivingFiles();
  }
  // Returns whether the peer has offered a file. From then on, received data is the content of
  // files and must not be passed to the application.
  bool HasBegunReceivingFiles() const { return receiver_.HasBegunReceivingFiles(); }
  void OnFileCommand(std::string_view message);
  void OnFileData(std::string_view data) { receiver_.OnFileData(data); }
  void OnDataDelivered(size_t size) { sender_.OnDataDelivered(size); }
  void OnStreamHasFreeSpace() { sender_.OnStreamHasFreeSpace(); }
  void OnStreamBroken();

 private:
  const std::function<void()> onFirstOffer_;
  FileEvents events_;
  FileSender sender_;
  FileReceiver receiver_;
};

}  // namespace rux
