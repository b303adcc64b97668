// The packets of reliable UDP. Messages travel in pieces, and the other end says which have come.
//
//    0  u32  magic                   24  u32  ticket: the sender's number of the packet
//    4  u32  version                 28  u32  command
//    8  u32  session                 32       body
//   12       12 bytes, not used
//
// Numbers are little-endian.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace device_link::rudp {

enum _enCommand : uint32_t {
  kNewSession = 1,  // body: the client's key
  kSessionReply,    // the same; the head has the number that the device gives the session
  kHeartbeat,
  kSubPack,   // pack id, index, count, length, data
  kPackAck,   // pack id, the indexes that have come
  kError,     // a code
  kClose,     // answered by kCloseAck
  kCloseAck,  // answered by kError
};

constexpr uint32_t kNoSession = 0xFFFFFFFF;
constexpr uint32_t kSessionIsOver = 1;  // the one code of kError

struct Packet {
  uint32_t session;
  uint32_t ticket;
  _enCommand command;
  std::string body;

  size_t CountNumbers() const { return body.size() / 4; }
  uint32_t Number(size_t index) const;  // of the body
};

// Nothing for a datagram that isn't a packet.
std::optional<Packet> ReadPacket(std::string_view datagram);
std::string MakePacket(uint32_t session, uint32_t ticket, _enCommand command,
                       std::initializer_list<uint32_t> numbers = {}, std::string_view data = {});

constexpr size_t kPieceSize = 1320;

// A piece of a message, as the body of kSubPack has it.
struct Piece {
  uint32_t packId;
  uint32_t index;
  uint32_t count;
  std::string_view data;
};
std::optional<Piece> ReadPiece(const Packet& packet);

// A message while its pieces come.
class CFrameContainer {
 public:
  CFrameContainer(uint32_t packId, uint32_t count) : packId_(packId), pieces_(count) {}

  uint32_t packId() const { return packId_; }
  // The first copy of a piece counts.
  void InsertSubPack(const Piece& piece);
  std::vector<uint32_t> GetSubIds() const;  // those that are there
  // The message, the first time that it is whole.
  std::optional<std::string> TakeFrame();

 private:
  const uint32_t packId_;
  std::vector<std::optional<std::string>> pieces_;
  size_t present_ = 0;
  bool taken_ = false;
};

}  // namespace device_link::rudp
