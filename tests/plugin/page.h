// Helpers for tests that run the plug-in in a page and look at the result.
#pragma once

#include <map>
#include <string>

#include "browser/host.h"
#include "test_devices/camera.h"
#include "test_support/test_video.h"

using Arguments = std::map<std::string, pp::Var>;

// Returns the arguments of a command that connects to this camera, together with the other
// arguments.
Arguments ConnectArguments(const test_devices::SimulatedCamera& camera,
                           Arguments otherArguments = {});

// Shows live video and waits for its first picture. Returns the connection's handle, or "" if no
// picture arrives.
std::string ShowLiveVideo(browser::Host& host, const test_devices::SimulatedCamera& camera,
                          int window, int embed = 0);

// In an embed of this size, each of the four windows shows test video without scaling.
const pp::Size kFourWindows(480, 360);
constexpr int kWindowWidth = 240;
constexpr int kWindowHeight = 180;

// Returns the part of the page that shows one of the four windows.
test_support::Picture GetWindowPicture(const browser::Picture& page, int window);

// Returns the number of the clip's picture that the window shows exactly, or -1 if it shows none of
// them.
int FindShownPicture(const browser::Picture& page, int window,
                     const std::vector<test_support::Picture>& clip);

// Returns the options for video that has the size of one window.
test_support::VideoOptions WindowVideoOptions();
test_devices::Streams MakeSolidVideo(test_support::Colour colour);

// Returns whether the middle of the window has this colour. Allows for small errors of the codec.
bool ShowsColour(const browser::Picture& page, int window, test_support::Colour colour);
bool WaitForColour(browser::Host& host, int window, test_support::Colour colour, int embed = 0);
