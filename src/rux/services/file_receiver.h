// Receives the files that the other end of a stream offers, one after another. What has come is
// written under the target's name with a suffix. Behind each block stands a trailer, from which a
// later transfer of the same file goes on.
//
// A trailer:    0 8 bytes mark; 8 i64 length of the whole file; 16 i64 its own position; 24 the MD5
//               text of these 24 bytes and a zero. Numbers are little-endian.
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
  const char* GetPath();  // good until the next file

  // --- For the stream, whose events come one at a time

  bool HasBegun() const { return hasBegun_; }  // with the first offer that it could take
  void BeginOffer();                           // from now on a cancel is its answer
  void OnOffer(FileOffer offer);
  void OnSendCancelled();
  void OnData(std::string_view data);
  void OnBroken(FileEvents::Reports& reports);

 private:
  struct Receiving {
    PlainFile file;
    std::string target;
    std::string path;     // of the file until it is complete
    std::string waiting;  // for a full block
    int64_t length = 0;
    int64_t received = 0;
    int64_t written = 0;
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
  // With mutex_ held:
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
