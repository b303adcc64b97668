// The logs of the P2P link SDK.
#pragma once

#include <string>

#include "base/log.h"

namespace p2p_link {

// The log of the functions in vlnk.h. A line looks like this:
// "2026-03-07 14:05:09.042 | VLNKC  | INFO  | message"
extern base::Log vlnkLog;
// The log of the links. A line looks like this:
// "2026-03-07 14:05:09.042 | 1200:1201 |  INFO | VURUD |  text"
extern base::Log linkLog;

// Sets the level and the folder of linkLog. They take effect at the next StartLinkLog. The log is
// written to the file VURUD.log in this folder, or to standard error if "folder" is empty. The
// levels are:
//   2        results and errors
//   3 and 4  only errors
//   5        nothing
//   others   everything
void ConfigureLinkLog(int level, const std::string& folder);
void StartLinkLog();

// Sets the level of vlnkLog. The levels have the same meaning as in ConfigureLinkLog.
void SetClientLogLevel(int level);
// Writes the version of this build to vlnkLog. Also creates a file that tells other programs how
// the lines of vlnkLog are formatted.
void StartClientLog();

}  // namespace p2p_link
