// The device's log-in calls these functions. They collect what the sleep functions of uidl_device.h
// need: the servers, and the packets that the sleeping device sends to them.
#pragma once

#include "uidl/wire/message.h"

namespace uidl {

void OnLoginSent(const Message& login, const sockaddr_in& server, bool isOverTcp);
void OnSleepAcknowledged(const sockaddr_in& server);

}  // namespace uidl
