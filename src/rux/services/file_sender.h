// Sends files over a stream, one after another.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>

#include "rux/core/packet.h"
#include "rux/services/file_commands.h"
#include "rux/services/file_events.h"
#include "rux/services/regular_file.h"
#include "rux/services/stream_output.h"

namespace rux {

class FileSender {
 public:
  FileSender(StreamOutput& stream, Version version, const FileEvents& events)
      : stream_(stream), version_(version), events_(events) {}

  // --- Called by applications. Thread-safe, and also allowed inside event callbacks

  bool SendFile(const std::string& path);
  void CancelFile();
  bool IsFileSent();
  float GetTransferredFraction();
  int64_t GetFileLength();
  // Returns the path of the current or last file. The string is valid until SendFile is called
  // again.
  const char* GetFilePath();

  // --- Called by the stream, which never calls two of these functions at the same time

  // Returns whether SendFile has ever succeeded.
  bool HasBegunSendingFiles() const { return hasBegun_; }
  void OnCommand(const FileCommand& command);
  void OnDataDelivered(size_t size);
  void OnStreamHasFreeSpace() { SendPendingData(); }
  void OnStreamBroken(FileEvents::PendingEvents& pendingEvents);

 private:
  struct OutgoingFile {
    RegularFile file;
    std::string path;
    int64_t length = 0;
    int64_t readPosition = 0;       // position from which to read the next data of the file
    int64_t deliveredPosition = 0;  // position up to which the file has arrived at the peer
    std::string unsentChunk;        // read from the file, but not yet accepted by the stream
    bool isAwaitingAnswer = false;  // the offer was sent, but the peer hasn't answered it yet
    bool isAccepted = false;
    bool isStopped = true;
    bool isDone = false;
  };

  void SendPendingFileOffer();
  void SendPendingData();
  bool TrySendFileChunk();
  // These functions must be called with mutex_ locked:
  bool IsOutdatedAnswer(int commandType);
  void HandleCommand(const FileCommand& command, FileEvents::PendingEvents& pendingEvents);
  void StartSendingFrom(int64_t position, FileEvents::PendingEvents& pendingEvents);
  void MarkFileAsSent(FileEvents::PendingEvents& pendingEvents);
  bool IsSending() const { return !outgoing_.isStopped && !outgoing_.isDone; }
  void StopSendingFile();

  StreamOutput& stream_;
  const Version version_;
  const FileEvents& events_;
  std::atomic<bool> hasBegun_ = false;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::string pendingOffer_;         // a FileOffer that must still be sent, or empty
  int unansweredEarlierOffers_ = 0;  // how many earlier offers the peer hasn't answered yet
  OutgoingFile outgoing_;
};

}  // namespace rux
