// Cruises: fisheye views that keep turning until their animations are stopped.
#pragma once

struct GLES_STRUCT;

// As the window's layout and the camera's mount have it. Speed 1 turns a view 5 degrees a second.
void StartCruise(GLES_STRUCT& windows, int window, int speed);
