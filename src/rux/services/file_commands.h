// What the ends of a file transfer tell each other on the message channel.
//
// A command:    0 00 01 77 00 01 02 03 04; 8 u32 1; 12 u32 command; 16 12 zeros; 28 u32 length of
//               what follows (one zero, if that is nothing). Numbers are big-endian.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "rux.h"
#include "rux/services/carrier.h"
#include "rux/services/plain_file.h"

namespace rux {

struct FileCommand {
  enum Type {
    kError = 20,  // of the receiver; with a byte
    kOffer = 50,  // with a FileOffer
    kAgree = 51,
    kResume = 52,  // with a position
    kCancelSend = 53,
    kCancelReceive = 54,
    kDone = 55,
    kIsThere = 56,
    kSendCancelled = 57,
    kReceiveCancelled = 58,
  };

  int type = 0;
  std::string_view payload;
};

// Whether a message is one of the kit's commands, which applications don't see.
bool IsCommand(std::string_view message);
std::optional<FileCommand> ReadFileCommand(std::string_view message);
void SendFileCommand(Carrier& stream, FileCommand::Type type, std::string_view payload = {});

std::optional<FileOffer> ReadFileOffer(std::string_view payload);
// The length stands in the offer already.
void TakeSamples(const PlainFile& file, FileOffer& offer);
std::string LastComponent(const std::string& path);

// Positions have 8 bytes and are little-endian.
std::string WritePosition(int64_t position);
int64_t ReadPosition(std::string_view payload);  // -1 when it is too short

}  // namespace rux
