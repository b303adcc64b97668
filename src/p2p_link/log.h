// The logs of the P2P link SDK.
#pragma once

#include <string>

#include "base/log.h"

namespace p2p_link {

// Client side: "2026-03-07 14:05:09.042 | VLNKC  | INFO  | message"
extern base::Log vlnkLog;
// Link library: "2026-03-07 14:05:09.042 | 1200:1201 |  INFO | VURUD |  text"
extern base::Log linkLog;

// How the link library's log is from its next start on: levels from 1, debugging, to 5, any other
// for everything, and the folder for the file VURUD.log; none: standard error.
void ChooseLinkLog(int level, const std::string& folder);
void StartLinkLog();

// The same levels for the client side.
void SetClientLogLevel(int level);
// Tells which build this is, and writes the file that others expect to find.
void StartClientLog();

}  // namespace p2p_link
