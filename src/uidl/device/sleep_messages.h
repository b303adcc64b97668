// The messages that a sleeping device's network card sends to the servers, and the message that
// wakes the device.
#pragma once

#include <string>

#include "uidl/wire/message.h"

namespace uidl {

// Makes the 40-byte message that a sleeping device's network card keeps sending to a server.
// "serial" is the number of the log-in that has announced the sleep.
Message MakeSleepingDeviceKeepAlive(const std::string& uid, uint32_t serial);
// Adds the sleep flag to a log-in message, and returns the scrambled packet.
std::string MakeSleepingLoginPacket(Message login);
// Returns a pattern of 48 bytes by which a network card recognises the wake-up message. Where the
// pattern is 0, any byte matches.
std::string MakeWakeUpPattern(const std::string& uid);

// Makes the message that wakes a device. Send it to a server that the device is registered with.
Message MakeWakeUpMessage(const std::string& uid);

}  // namespace uidl
