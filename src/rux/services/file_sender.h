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
  // Returns the path of the current or last file. The text is valid until the next SendFile.
  const char* GetPath();

  // --- For the stream, which never calls two of these functions at the same time

  // Returns whether SendFile has ever succeeded.
  bool HasBegun() const { return hasBegun_; }
  void OnCommand(const FileCommand& command);
  // Called when "size" bytes of data have arrived at the peer.
  void OnWritten(size_t size);
  void OnRoom() { Pump(); }
  void OnBroken(FileEvents::Reports& reports);

 private:
  struct Sending {
    PlainFile file;
    std::string path;
    int64_t length = 0;
    int64_t read = 0;        // bytes of the file that have been read
    int64_t written = 0;     // bytes of the file that have arrived at the peer
    std::string piece;       // read from the file, but not yet accepted by the stream
    bool isOffered = false;  // the offer was sent, but the peer hasn't answered it yet
    bool isAgreed = false;
    bool isStopped = true;
    bool isDone = false;
  };

  void SendOffer();
  void Pump();
  bool SendPiece();
  // These functions must be called with mutex_ locked:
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
  std::string offer_;      // a FileOffer that must still be sent, or empty
  int formerAnswers_ = 0;  // answers to earlier offers that haven't arrived yet
  Sending sending_;
};

}  // namespace rux
