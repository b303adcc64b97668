// QuickTime files with one index for all that is in them: some programs want no others.
#pragma once

#include <string>

namespace media {

// Has a finished recording, which was written in fragments, replaced by an ordinary file with the same
// content. That happens in the background, and nobody has to wait for it: a recording that somebody
// moves, removes or writes anew meanwhile is left alone. It also stays as it is when the process ends
// before, and on disks that have no room for two or no unnamed files, such as FAT.
void MergeFragmentsInBackground(const std::string& path);

}  // namespace media
