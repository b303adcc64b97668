// Converts recordings to ordinary QuickTime files. Recordings are written in fragments, each with
// its own index, but some programs can only play files with a single index.
#pragma once

#include <string>

namespace media {

// Replaces a finished recording by a QuickTime file with the same content and a single index.
// Returns immediately, and does the work in the background. The recording must be a QuickTime file,
// too, because the new file gets its name.
//
// If this isn't possible, for example because the disk has no space for a second copy, the
// recording stays as it is.
void MergeFragmentsInBackground(const std::string& recordingPath);

}  // namespace media
