// The packets of the reliable UDP protocol. Messages are divided into fragments, which the receiver
// acknowledges. A packet consists of these fields:
//
//   0  u32  magic
//   4  u32  version
//   8  u32  session id
//  12       12 unused bytes
//  24  u32  ticket: a number that the sender increases with each packet
//  28  u32  command
//  32       body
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
  kNewSession = 1,  // the packet's body contains the client's key
  kSessionReply,    // the header contains the new session id, the body contains the client's key
  kHeartbeat,
  kFragment,         // the packet's body contains a fragment of a message
  kAcknowledgement,  // the packet's body lists the fragments of a message that have arrived
  kError,            // the packet's body contains an error code
  kClose,            // the sender has closed the session; the receiver answers with kCloseAck
  kCloseAck,         // confirms kClose; the receiver sends kError, because the session is over
};

constexpr uint32_t kNoSession = 0xFFFFFFFF;
// The error code in kError packets: the sender has closed the session. There are no other codes.
constexpr uint32_t kSessionIsOver = 1;

struct Packet {
  uint32_t session;
  uint32_t ticket;
  _enCommand command;
  std::string body;

  size_t CountBodyWords() const { return body.size() / 4; }
  // Reads the body as an array of 32-bit numbers and returns the number at this index.
  uint32_t ReadBodyWord(size_t index) const;
};

// Returns nullopt if the datagram isn't a packet of this protocol.
std::optional<Packet> ReadPacket(std::string_view datagram);
std::string MakePacket(uint32_t session, uint32_t ticket, _enCommand command,
                       std::initializer_list<uint32_t> numbers = {}, std::string_view data = {});

constexpr size_t kMaxFragmentSize = 1320;

// A fragment of a message. In a packet, the length of the data precedes the data.
struct Fragment {
  uint32_t packId;  // number of the message
  uint32_t index;   // position of the fragment in the message, beginning with 0
  uint32_t count;   // how many fragments the message has
  std::string_view data;
};
std::optional<Fragment> ReadFragment(const Packet& packet);

// Collects the fragments of a message.
class CFrameContainer {
 public:
  CFrameContainer(uint32_t packId, uint32_t count) : packId_(packId), fragments_(count) {}

  uint32_t packId() const { return packId_; }
  // Stores a fragment, unless an earlier copy has already been stored.
  void InsertSubPack(const Fragment& fragment);
  // Returns the indexes of the fragments that have arrived.
  std::vector<uint32_t> GetSubIds() const;
  // Returns the message in the first call after all fragments have arrived. Otherwise returns
  // nullopt.
  std::optional<std::string> TakeCompleteMessage();

 private:
  const uint32_t packId_;
  std::vector<std::optional<std::string>> fragments_;
  size_t receivedCount_ = 0;
  bool isTaken_ = false;
};

}  // namespace device_link::rudp
