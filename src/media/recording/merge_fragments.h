// Converts recordings to ordinary QuickTime files. Recordings are written in fragments, each with
// its own index, but some programs can only play files with a single index.
#pragma once

#include <string>

namespace media {

// Replaces a finished recording by a file with the same content and a single index. This happens in
// the background, so the function returns immediately.
//
// The recording stays in fragments if the process ends before the new file is complete, if the disk
// has no space for a second copy, or if the disk's file system (such as FAT) doesn't support
// unnamed files. If another program moves, deletes or overwrites the recording meanwhile, that
// change is kept.
void MergeFragmentsInBackground(const std::string& recordingPath);

}  // namespace media
