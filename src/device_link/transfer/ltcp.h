// Messages in a stream of bytes, each behind a head of its own:
//
//   0  "LTCP"
//   4  u32  length of the message, big-endian
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>

#include "device_link/transfer/transfer.h"

namespace device_link {

std::string LtcpFrame(std::span<const uint8_t> message);

// Hands on messages until the stream ends, and answers why it did.
using DeliverMessage = std::function<void(std::span<const uint8_t> message)>;
std::string ReadLtcpMessages(const ReceiveAll& receiveAll, const DeliverMessage& deliver);

}  // namespace device_link
