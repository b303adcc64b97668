// Receives the files that the peer offers over a stream, one after another.
//
// The data is written block by block to a temporary file, whose name is the final name with a
// suffix. The temporary file always ends with a trailer, which contains the position that the
// transfer has reached. If the transfer is interrupted, a later transfer of the same file continues
// from this position. Layout of the trailer, with little-endian numbers:
//
//    0       8 bytes that mark a trailer
//    8  i64  length of the complete file
//   16  i64  position of the trailer, which is also the position that the transfer has reached
//   24       MD5 digest of the first 24 bytes, as 32 hexadecimal digits and a zero byte
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>

#include "rux/core/packet.h"
#include "rux/services/file_commands.h"
#include "rux/services/file_events.h"
#include "rux/services/regular_file.h"
#include "rux/services/stream_output.h"

namespace rux {

class FileReceiver {
 public:
  FileReceiver(StreamOutput& stream, Version version, const FileEvents& events)
      : stream_(stream), version_(version), events_(events) {}

  // --- Called by applications. Thread-safe, and also allowed inside event callbacks

  void SetSaveFolder(const std::string& folder);
  void SetSavePath(const std::string& path);
  void SetWriteBlockLength(int64_t length);
  int64_t GetWriteBlockLength();
  void CancelFile();
  bool IsFileReceived();
  float GetTransferredFraction();
  int64_t GetFileLength();
  // Returns the path of the current or last file. The string is valid until the next file is
  // offered.
  const char* GetFilePath();

  // --- Called by the stream, which never calls two of these functions at the same time

  // Returns whether the peer has offered a file. Doesn't count offers that were refused without
  // asking the application. After the first offer that counts, the stream passes all received data
  // to OnFileData.
  bool HasBegunReceivingFiles() const { return hasBegun_; }
  // Must be called before the application is notified of an offer. From then on, CancelFile refuses
  // the offer.
  void PrepareForFileOffer();
  void OnOffer(FileOffer offer);
  void OnSenderCancelled();
  void OnFileData(std::string_view data);
  void OnStreamBroken(FileEvents::PendingEvents& pendingEvents);

 private:
  struct IncomingFile {
    RegularFile file;
    std::string targetPath;
    std::string temporaryPath;
    std::string unwrittenData;  // received data that doesn't fill a block yet
    int64_t length = 0;
    int64_t bytesReceived = 0;  // includes the data of an earlier, interrupted transfer
    int64_t bytesWritten = 0;   // includes the data of an earlier, interrupted transfer
    bool isAccepted = false;
    bool isStopped = true;
    bool isDone = false;

    bool IsInProgress() const { return isAccepted && !isStopped && !isDone; }
  };

  bool AcceptsFiles();
  std::string GetTargetPath(const FileOffer& offer);
  std::string GetTemporaryFileSuffix() const;
  std::string GetResumeTrailerMark() const;
  std::string MakeResumeTrailer(int64_t fileLength, int64_t reachedPosition) const;
  std::optional<int64_t> FindResumePosition(const std::string& path, const FileOffer& offer);
  void ReportFileAlreadyExists(const std::string& targetPath, const FileOffer& offer);
  void StartReceiving(const std::string& targetPath, const FileOffer& offer, bool mustResume);
  // These functions must be called with mutex_ locked:
  void WriteReceivedData(FileEvents::PendingEvents& pendingEvents);
  bool WriteBlock(size_t size);
  void FinishFileIfComplete(FileEvents::PendingEvents& pendingEvents);
  void StopWithError(char errorCode, FileEvents::PendingEvents& pendingEvents);

  StreamOutput& stream_;
  const Version version_;
  const FileEvents& events_;
  std::atomic<bool> hasBegun_ = false;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::string saveFolder_;
  std::string savePath_;
  int64_t blockLength_ = 2 << 20;
  IncomingFile incoming_;
};

}  // namespace rux
