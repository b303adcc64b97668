// Callbacks through which the sleep functions of uidl_device.h observe the device's log-in.
#pragma once

#include "uidl/wire/message.h"

namespace uidl {

void OnLoginSent(const Message& login, const sockaddr_in& server, bool isOverTcp);
void OnSleepAcknowledged(const sockaddr_in& server);

}  // namespace uidl
