// The packets that one end of a reliable stream will send next.
#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/clock.h"
#include "uidl/rdt/rdt_message.h"

namespace uidl::rdt {

using Time = base::Clock::time_point;
using Packet = std::shared_ptr<const std::string>;

struct Outbox {
  void AddPacket(Packet packet) { packets.push_back(std::move(packet)); }
  void AddMessage(std::string message) {
    AddPacket(std::make_shared<const std::string>(std::move(message)));
  }
  // Adds a message without data for the peer's end of the stream.
  void AddMessage(MsgType type, Sequence sequence = 0) {
    AddMessage(MakeMessage(type, peerStreamNumber, sequence));
  }

  std::vector<Packet> packets;
  uint8_t peerStreamNumber = 0;  // 0 until the peer's number is known
};

}  // namespace uidl::rdt
