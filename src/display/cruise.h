// A cruise moves the views of a fisheye picture automatically, until the window's animations are
// stopped.
#pragma once

struct GLES_STRUCT;

// Starts the cruise that suits the window's layout and the way its camera is mounted. With speed 1,
// a view rotates by 5 degrees a second. In the layout kHemisphere with install mode kOnWall, the
// view swings from side to side, always at the same speed.
void StartViewCruise(GLES_STRUCT& state, int window, int speed);
