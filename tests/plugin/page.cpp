/*
 * Connects the plug-in to a simulated camera and reads pictures of the page back to tell what a
 * window shows. Windows are numbered from 0, row by row in two columns, so window % 2 gives the
 * column and window / 2 the row. Video made with WindowVideoOptions has the size of a window,
 * which lets FindShownPicture compare whole pictures byte by byte. ShowsColour samples one pixel
 * instead and tolerates small differences.
 */
#include "page.h"

Arguments ConnectArguments(const test_devices::SimulatedCamera& camera, Arguments otherArguments) {
  const test_devices::CameraOptions& options = camera.options();
  // This entry and the next replace any that the caller passed under the same keys.
  otherArguments["connstr"] = "127.0.0.1:" + std::to_string(camera.port());
  otherArguments["verify"] = options.user + ":" + options.password;
  return otherArguments;
}

std::string ShowLiveVideo(browser::Host& host, const test_devices::SimulatedCamera& camera,
                          int window, int embed) {
  host.SendCommand("connectvideo", ConnectArguments(camera, {{"winindex", window}}), embed);
  return host.WaitForEvent("OnFirstFrame", embed).values.Get("conn").AsString();
}

test_support::Picture GetWindowPicture(const browser::Picture& page, int window) {
  test_support::Picture picture(kWindowWidth, kWindowHeight);
  for (int y = 0; y < kWindowHeight; ++y) {
    for (int x = 0; x < kWindowWidth; ++x) {
      // Window 3, for example, starts at pixel 240, 180 of the page.
      const browser::Colour colour =
          page.At(window % 2 * kWindowWidth + x, window / 2 * kWindowHeight + y);
      picture.Fill(x, y, 1, 1, {colour.red, colour.green, colour.blue});
    }
  }
  return picture;
}

int FindShownPicture(const browser::Picture& page, int window,
                     const std::vector<test_support::Picture>& clip) {
  const test_support::Picture shown = GetWindowPicture(page, window);
  const int number = test_support::ReadFrameNumber(shown);
  // The range checks come first, because a number read from an unrelated picture could lie outside
  // the clip.
  const bool isExact = number >= 0 && number < std::ssize(clip) && shown.rgba == clip[number].rgba;
  return isExact ? number : -1;
}

test_support::VideoOptions WindowVideoOptions() {
  test_support::VideoOptions options;
  options.width = kWindowWidth;
  options.height = kWindowHeight;
  return options;
}

test_devices::Streams MakeSolidVideo(test_support::Colour colour) {
  return {test_devices::MakeClip(test_support::SolidColourPainter(colour), WindowVideoOptions())};
}

bool ShowsColour(const browser::Picture& page, int window, test_support::Colour colour) {
  constexpr int kMaxCodecError = 8;
  const browser::Colour shown = page.At(window % 2 * kWindowWidth + kWindowWidth / 2,
                                        window / 2 * kWindowHeight + kWindowHeight / 2);
  return MaxChannelDifference(shown, {colour.red, colour.green, colour.blue}) <= kMaxCodecError;
}

bool WaitForColour(browser::Host& host, int window, test_support::Colour colour, int embed) {
  const auto deadline = base::Clock::now() + browser::Host::kDefaultTimeout;
  while (!ShowsColour(host.WaitForNextPicture(embed), window, colour)) {
    // The time is checked only after a picture that doesn't match, so a matching picture counts
    // even if it comes late.
    if (base::Clock::now() > deadline) return false;
  }
  return true;
}
