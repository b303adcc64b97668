// Hears of log-ins, for devices that may go to sleep.
#pragma once

#include "uidl/wire/message.h"

namespace uidl {

void OnLoginSent(const Message& login, const sockaddr_in& server, bool isOverTcp);
void OnSleepHeard(const sockaddr_in& server);

}  // namespace uidl
