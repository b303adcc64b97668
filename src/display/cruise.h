// A cruise moves the views of a fisheye camera until the window's animations are stopped.
#pragma once

struct GLES_STRUCT;

// Starts the cruise that suits the window's view and the way its camera is mounted. Speed 1 rotates
// a view by 5 degrees a second.
void StartCruise(GLES_STRUCT& windows, int window, int speed);
