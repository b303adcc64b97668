// Messages for devices that sleep: those that the network card sends meanwhile, and the one that
// wakes it.
#pragma once

#include <string>

#include "uidl/wire/message.h"

namespace uidl {

// Makes the 40-byte message that a sleeping device's network card keeps sending to a server. serial
// is the number of the log-in that announced the sleep.
Message MakeSleepingDeviceMessage(const std::string& uid, uint32_t serial);
// Marks a log-in message as that of a sleeping device, and returns the bytes to send.
std::string MakeSleepingLoginPacket(Message login);
// Returns the 48 bytes by which a network card recognises the wake-up message. Bytes that it has to
// ignore are 0.
std::string MakeWakeUpPattern(const std::string& uid);

// Makes the message that wakes a device. It has to be sent to a server that knows the device.
Message MakeWakeUpMessage(const std::string& uid);

}  // namespace uidl
