// The commands that the two sides of a file transfer send to each other. Each command is sent as
// one message of the stream. Layout, with big-endian numbers:
//
//    0       the bytes 00 01 77 00 01 02 03 04, which mark a file command
//    8  u32  1
//   12  u32  type of the command (FileCommand::Type)
//   16       12 zero bytes
//   28  u32  length of the payload
//   32       payload, or one zero byte if there is none
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "rux.h"
#include "rux/services/regular_file.h"
#include "rux/services/stream_output.h"

namespace rux {

struct FileCommand {
  enum Type {
    kError = 20,  // the receiver can't write the file; payload: a byte with the reason
    kOffer = 50,  // payload: a FileOffer
    kAccept = 51,
    kResume = 52,  // payload: the position from which the sender must continue
    kCancelSend = 53,
    kCancelReceive = 54,
    kDone = 55,
    kAlreadyExists = 56,
    kSendCancelled = 57,
    kReceiveCancelled = 58,
  };

  int type = 0;
  std::string_view payload;
};

// Returns whether a message is a file command. The stream doesn't report such messages to the
// application's IRuxTcpSink.
bool IsFileCommand(std::string_view message);
std::optional<FileCommand> ReadFileCommand(std::string_view message);
void SendFileCommand(StreamOutput& stream, FileCommand::Type type, std::string_view payload = {});

std::optional<FileOffer> ReadFileOffer(std::string_view payload);
// Copies three samples of the file's content to the offer. The offer must already contain the
// length of the file.
void CopySamplesToOffer(const RegularFile& file, FileOffer& offer);
std::string GetFileNameFromPath(const std::string& path);

// These functions convert a file position to 8 little-endian bytes and back. DecodeFilePosition
// returns -1 if the payload has fewer than 8 bytes.
std::string EncodeFilePosition(int64_t position);
int64_t DecodeFilePosition(std::string_view payload);

}  // namespace rux
