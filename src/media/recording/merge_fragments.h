// Converts recordings to ordinary QuickTime files. Recordings are written in fragments, each with
// its own index, but some programs can only play files with a single index.
#pragma once

#include <string>

namespace media {

// Replaces a finished recording by a file with the same content and a single index. This happens in
// the background, so the function returns immediately.
//
// The recording stays in fragments if the process ends too early, or if the disk has no space for a
// second copy or doesn't support unnamed files, as FAT. If another program moves, deletes or
// overwrites the recording meanwhile, the other program's change remains.
void MergeFragmentsInBackground(const std::string& path);

}  // namespace media
