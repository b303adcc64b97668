// LTCP separates the messages in a stream of bytes. Each message begins with this header:
//
//   0  "LTCP"
//   4  u32  length of the message, big-endian
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>

#include "device_link/device_types.h"
#include "device_link/transfer/transfer.h"

namespace device_link {

std::string AddLtcpHeader(std::span<const uint8_t> message);

using DeliverMessage = std::function<void(std::span<const uint8_t> message)>;
// Passes every received message to "deliver" until the stream ends.
DisconnectReason ReadLtcpMessages(const ReceiveAll& receiveAll, const DeliverMessage& deliver);

}  // namespace device_link
