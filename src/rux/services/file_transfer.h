// A file each way over a stream. The ends agree by commands on the message channel; the file itself
// travels as data. What has come is written under the target's name with a suffix. Behind each block
// stands a trailer, from which a later transfer of the same file goes on.
//
// A command:    0 00 01 77 00 01 02 03 04; 8 u32 1; 12 u32 command; 16 12 zeros; 28 u32 length of
//               what follows (one zero, if that is nothing). Numbers are big-endian.
// A trailer:    0 8 bytes mark; 8 i64 length of the whole file; 16 i64 its own position; 24 the MD5
//               text of these 24 bytes and a zero. Numbers are little-endian.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "rux.h"
#include "rux/core/packet.h"
#include "rux/services/carrier.h"
#include "rux/services/plain_file.h"

namespace rux {

// Whether a message is one of the kit's commands, which applications don't see.
bool IsCommand(std::string_view message);

// Applications call it from any thread, also in the sink's events. The stream's events come one at a
// time. The sink is called without a lock.
class CFileBase {
 public:
  // onFirstOffer runs before a peer's first offer is answered: the application can choose a sink and
  // a folder there. Without either the offer is refused.
  CFileBase(Carrier& stream, Version version, std::function<void()> onFirstOffer);

  // --- For applications, as IRuxFileTransmitor has them

  float GetPercent(bool isSend);
  bool SendFile(const std::string& path);
  bool IsDone(bool isSend);
  void SetSaveFileDir(const std::string& folder);
  void SetSaveFileName(const std::string& path);
  void SetFSink(IRuxFSink* sink);
  void Cancel(bool isSend);
  int64_t GetTotalLength(bool isSend);
  void SetBPLength(int64_t length);
  int64_t GetBPLength();
  const char* GetFileName(bool isSend);  // good until the next file

  // --- For the stream

  // From the first file on, either way, the stream takes no other data: the ends couldn't tell it from a
  // file's.
  bool IsInFileMode() const { return isInFileMode_; }
  // Then what comes is files: OnData gets it, not the application.
  bool IsOffered() const { return isOffered_; }
  void OnCommand(std::string_view message);
  void OnData(std::string_view data);
  void OnWritten(size_t size);  // which the peer has
  void OnRoom();
  void OnBroken();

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

  struct Receiving {
    PlainFile file;
    std::string target;
    std::string path;     // of the file until it is complete
    std::string waiting;  // for a full block
    int64_t length = 0;
    int64_t received = 0;
    int64_t written = 0;
    bool isRunning = false;
    bool isStopped = false;
    bool isDone = false;
  };

  // What the sink is to hear when the lock is free again: one event each, since the application may
  // end it in any.
  using Reports = std::vector<std::function<void(IRuxFSink&)>>;

  void Tell(const Reports& reports);
  void SendCommand(int command, std::string_view payload = {});

  void OnOffer(std::string_view payload);
  bool TakesFiles();
  std::string TargetOf(const FileOffer& offer);
  std::string Suffix() const;
  std::string TrailerMark() const;
  std::optional<int64_t> FindRest(const std::string& path, const FileOffer& offer);
  void KeepCopy(const std::string& target, const FileOffer& offer);
  void Receive(const std::string& target, const FileOffer& offer, bool resume);
  void Write(Reports& reports);
  bool WriteBlock(size_t size);
  std::string Trailer(int64_t length, int64_t position) const;
  void Finish(Reports& reports);
  void FailToReceive(char code, Reports& reports);
  void StopReceiving(Reports& reports);

  void SendOffer();
  bool IsAnswerToFormer(int command);
  void OnAgreed(int64_t position, Reports& reports);
  bool IsSending() const;
  void StopSending();
  void Pump();
  bool SendPiece();

  Carrier& stream_;
  const Version version_;
  const std::function<void()> onFirstOffer_;
  std::atomic<bool> isInFileMode_ = false;
  std::atomic<bool> isOffered_ = false;  // a file has been, by the peer

  std::mutex mutex_;
  // Guarded by mutex_:
  IRuxFSink* sink_ = nullptr;
  std::string saveFolder_;
  std::string savePath_;
  int64_t blockLength_ = 2 << 20;
  std::string offer_;      // until it is sent
  int formerAnswers_ = 0;  // that are yet to come, to offers before this one
  Sending sending_;
  Receiving receiving_;
};

}  // namespace rux
