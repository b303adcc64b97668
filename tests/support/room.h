// Pictures of a room as fisheye cameras see it. The room is 6 m long and 4 m wide. It has a tiled
// floor, a white ceiling with a lamp, and a red, a green, a yellow and a blue wall, each with a
// door and a white picture.
#pragma once

#include "test_support/test_video.h"

namespace test_support {

// Returns the picture of a fisheye camera in the middle of the ceiling that looks straight down.
// The lens circle is as high as the picture.
Picture RoomFromCeiling(int width, int height);

// Returns a map of all directions, seen from the middle of the room: 360 degrees wide, 180 high.
Picture RoomAllAround(int width, int height);

}  // namespace test_support
