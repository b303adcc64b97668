// A page with the plug-in in it, and what it sees.
#pragma once

#include <map>
#include <string>

#include "browser/host.h"
#include "test_devices/camera.h"
#include "test_support/test_video.h"

using Arguments = std::map<std::string, pp::Var>;

// The arguments of a command, with those that reach the camera.
Arguments For(const test_devices::SimulatedCamera& camera, Arguments others = {});

// Shows live video and waits for its first picture. The result is the connection's handle, "" when
// no picture comes.
std::string ShowLive(browser::Host& host, const test_devices::SimulatedCamera& camera, int window,
                     int embed = 0);

// An embed of this size has four windows whose pictures are drawn pixel by pixel.
const pp::Size kFourWindows(480, 360);
constexpr int kWindowWidth = 240;
constexpr int kWindowHeight = 180;

// One of the four.
test_support::Picture WindowPicture(const browser::Picture& page, int window);

// The number of the clip's picture that a window shows to the last pixel, -1 when it shows none.
int ShownPicture(const browser::Picture& page, int window,
                 const std::vector<test_support::Picture>& clip);

// Of a clip that fills such a window.
test_support::VideoOptions WindowVideo();
test_devices::Streams SolidVideo(test_support::Colour colour);

// Whether the middle of a window has this colour, as far as the codec keeps it.
bool Shows(const browser::Picture& page, int window, test_support::Colour colour);
bool WaitForColour(browser::Host& host, int window, test_support::Colour colour, int embed = 0);
