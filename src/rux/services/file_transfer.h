// A file each way over a stream. The ends agree by commands on the message channel; the file itself
// travels as data.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "rux.h"
#include "rux/core/packet.h"
#include "rux/services/carrier.h"
#include "rux/services/file_commands.h"
#include "rux/services/file_events.h"
#include "rux/services/file_receiver.h"
#include "rux/services/file_sender.h"

namespace rux {

// Applications call it from any thread, also in the sink's events. The stream's events come one at a
// time. The sink is called without a lock.
class CFileBase {
 public:
  // onFirstOffer runs before a peer's first offer is answered: the application can choose a sink and
  // a folder there. Without either the offer is refused.
  CFileBase(Carrier& stream, Version version, std::function<void()> onFirstOffer);

  // --- For applications, as IRuxFileTransmitor has them

  float GetPercent(bool isSend) { return isSend ? sender_.GetPercent() : receiver_.GetPercent(); }
  bool SendFile(const std::string& path) { return sender_.Send(path); }
  bool IsDone(bool isSend) { return isSend ? sender_.IsDone() : receiver_.IsDone(); }
  void SetSaveFileDir(const std::string& folder) { receiver_.SetSaveFileDir(folder); }
  void SetSaveFileName(const std::string& path) { receiver_.SetSaveFileName(path); }
  void SetFSink(IRuxFSink* sink) { events_.SetSink(sink); }
  void Cancel(bool isSend) { isSend ? sender_.Cancel() : receiver_.Cancel(); }
  int64_t GetTotalLength(bool isSend) {
    return isSend ? sender_.GetLength() : receiver_.GetLength();
  }
  void SetBPLength(int64_t length) { receiver_.SetBPLength(length); }
  int64_t GetBPLength() { return receiver_.GetBPLength(); }
  // Good until the next file.
  const char* GetFileName(bool isSend) { return isSend ? sender_.GetPath() : receiver_.GetPath(); }

  // --- For the stream

  // From the first file on, either way, the stream takes no other data: the ends couldn't tell it from a
  // file's.
  bool IsInFileMode() const { return sender_.HasBegun() || receiver_.HasBegun(); }
  // Then what comes is files: OnData gets it, not the application.
  bool IsOffered() const { return receiver_.HasBegun(); }
  void OnCommand(std::string_view message);
  void OnData(std::string_view data) { receiver_.OnData(data); }
  void OnWritten(size_t size) { sender_.OnWritten(size); }  // which the peer has
  void OnRoom() { sender_.OnRoom(); }
  void OnBroken();

 private:
  const std::function<void()> onFirstOffer_;
  FileEvents events_;
  FileSender sender_;
  FileReceiver receiver_;
};

}  // namespace rux
