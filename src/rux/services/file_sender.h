// Sends files over a stream, one after another.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>

#include "rux/core/packet.h"
#include "rux/services/carrier.h"
#include "rux/services/file_commands.h"
#include "rux/services/file_events.h"
#include "rux/services/plain_file.h"

namespace rux {

class FileSender {
 public:
  FileSender(Carrier& stream, Version version, const FileEvents& events)
      : stream_(stream), version_(version), events_(events) {}

  // --- For applications, from any thread, also in events

  bool Send(const std::string& path);
  void Cancel();
  bool IsDone();
  float GetPercent();
  int64_t GetLength();
  const char* GetPath();  // good until the next file

  // --- For the stream, whose events come one at a time

  bool HasBegun() const { return hasBegun_; }  // with its first file
  void OnCommand(const FileCommand& command);
  void OnWritten(size_t size);  // which the peer has
  void OnRoom() { Pump(); }
  void OnBroken(FileEvents::Reports& reports);

 private:
  struct Sending {
    PlainFile file;
    std::string path;
    int64_t length = 0;
    int64_t read = 0;        // of the file
    int64_t written = 0;     // the peer has it
    std::string piece;       // has been read, but the stream had no room
    bool isOffered = false;  // and the peer hasn't answered
    bool isAgreed = false;
    bool isStopped = true;
    bool isDone = false;
  };

  void SendOffer();
  void Pump();
  bool SendPiece();
  // With mutex_ held:
  bool IsAnswerToFormer(int command);
  void React(const FileCommand& command, FileEvents::Reports& reports);
  void OnAgreed(int64_t position, FileEvents::Reports& reports);
  void OnDone(FileEvents::Reports& reports);
  bool IsSending() const { return !sending_.isStopped && !sending_.isDone; }
  void Stop();

  Carrier& stream_;
  const Version version_;
  const FileEvents& events_;
  std::atomic<bool> hasBegun_ = false;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::string offer_;      // until it is sent
  int formerAnswers_ = 0;  // that are yet to come, to offers before this one
  Sending sending_;
};

}  // namespace rux
