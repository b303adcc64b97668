// A room as fisheye cameras see it: 6 m long and 4 m wide, with a tiled floor, a white ceiling with a
// lamp, and a red, a green, a yellow and a blue wall, each with a door and a white picture.
#pragma once

#include "test_support/test_video.h"

namespace test_support {

// Straight down from the middle of the ceiling. The lens's circle is as high as the picture.
Picture RoomFromCeiling(int width, int height);

// From the middle of the room, all around.
Picture RoomAllAround(int width, int height);

}  // namespace test_support
