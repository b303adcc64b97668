// What a sleeping device's network card sends to the servers, and what wakes it.
#pragma once

#include <string>

#include "uidl/wire/message.h"

namespace uidl {

// 40 bytes that say which device sleeps, and since which notice.
Message MakeSleepingDevice(const std::string& uid, uint32_t serial);
// A log-in that says so, as it is sent.
std::string MakeSleepingLogin(Message login);
// Where a wake-up differs from other messages to the device: 48 bytes.
std::string MakeWakeUpPattern(const std::string& uid);

// Wakes a device, through a server that knows it.
Message MakeWakeUp(const std::string& uid);

}  // namespace uidl
