// Receives the files that the peer offers over a stream, one after another.
//
// The data is written block by block to a temporary file, whose name is the final name with a
// suffix. The temporary file always ends with a trailer. If the transfer is interrupted, a later
// transfer of the same file reads the trailer and continues from there. Layout of the trailer, with
// little-endian numbers:
//
//    0       8 bytes that mark a trailer
//    8  i64  length of the complete file
//   16  i64  position of the trailer in the file
//   24       MD5 digest of the first 24 bytes, as 32 hexadecimal digits and a zero byte
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>

#include "rux/core/packet.h"
#include "rux/services/carrier.h"
#include "rux/services/file_commands.h"
#include "rux/services/file_events.h"
#include "rux/services/plain_file.h"

namespace rux {

class FileReceiver {
 public:
  FileReceiver(Carrier& stream, Version version, const FileEvents& events)
      : stream_(stream), version_(version), events_(events) {}

  // --- For applications, from any thread, also in events

  void SetSaveFileDir(const std::string& folder);
  void SetSaveFileName(const std::string& path);
  void SetBPLength(int64_t length);
  int64_t GetBPLength();
  void Cancel();
  bool IsDone();
  float GetPercent();
  int64_t GetLength();
  // Returns the path of the current or last file. The text is valid until the next file is offered.
  const char* GetPath();

  // --- For the stream, which never calls two of these functions at the same time

  // Returns whether the peer has ever offered a file that could be accepted.
  bool HasBegun() const { return hasBegun_; }
  // Must be called before the application is notified of an offer. From then on, CancelFile refuses
  // the offer.
  void BeginOffer();
  void OnOffer(FileOffer offer);
  void OnSendCancelled();
  void OnData(std::string_view data);
  void OnBroken(FileEvents::Reports& reports);

 private:
  struct Receiving {
    PlainFile file;
    std::string target;
    std::string path;
    std::string waiting;  // received data that doesn't fill a block yet
    int64_t length = 0;
    int64_t received = 0;  // includes the data of an earlier, interrupted transfer
    int64_t written = 0;   // likewise
    bool isRunning = false;
    bool isStopped = true;
    bool isDone = false;

    bool IsUnderWay() const { return isRunning && !isStopped && !isDone; }
  };

  bool TakesFiles();
  std::string TargetOf(const FileOffer& offer);
  std::string Suffix() const;
  std::string TrailerMark() const;
  std::string Trailer(int64_t length, int64_t position) const;
  std::optional<int64_t> FindRest(const std::string& path, const FileOffer& offer);
  void KeepCopy(const std::string& target, const FileOffer& offer);
  void Receive(const std::string& target, const FileOffer& offer, bool resume);
  // These functions must be called with mutex_ locked:
  void Write(FileEvents::Reports& reports);
  bool WriteBlock(size_t size);
  void Finish(FileEvents::Reports& reports);
  void Fail(char code, FileEvents::Reports& reports);

  Carrier& stream_;
  const Version version_;
  const FileEvents& events_;
  std::atomic<bool> hasBegun_ = false;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::string saveFolder_;
  std::string savePath_;
  int64_t blockLength_ = 2 << 20;
  Receiving receiving_;
};

}  // namespace rux
