#include "page.h"

Arguments For(const test_devices::SimulatedCamera& camera, Arguments others) {
  const test_devices::CameraOptions& options = camera.options();
  others["connstr"] = "127.0.0.1:" + std::to_string(camera.port());
  others["verify"] = options.user + ":" + options.password;
  return others;
}

std::string ShowLive(browser::Host& host, const test_devices::SimulatedCamera& camera, int window,
                     int embed) {
  host.Command("connectvideo", For(camera, {{"winindex", window}}), embed);
  return host.WaitForEvent("OnFirstFrame", embed).values.Get("conn").AsString();
}

test_support::Picture WindowPicture(const browser::Picture& page, int window) {
  test_support::Picture picture(kWindowWidth, kWindowHeight);
  for (int y = 0; y < kWindowHeight; ++y) {
    for (int x = 0; x < kWindowWidth; ++x) {
      const browser::Colour colour =
          page.At(window % 2 * kWindowWidth + x, window / 2 * kWindowHeight + y);
      picture.Fill(x, y, 1, 1, {colour.red, colour.green, colour.blue});
    }
  }
  return picture;
}

int ShownPicture(const browser::Picture& page, int window,
                 const std::vector<test_support::Picture>& clip) {
  const test_support::Picture shown = WindowPicture(page, window);
  const int number = test_support::FrameNumber(shown);
  const bool exact = number >= 0 && number < std::ssize(clip) && shown.rgba == clip[number].rgba;
  return exact ? number : -1;
}

test_support::VideoOptions WindowVideo() {
  test_support::VideoOptions options;
  options.width = kWindowWidth;
  options.height = kWindowHeight;
  return options;
}

test_devices::Streams SolidVideo(test_support::Colour colour) {
  return {test_devices::MakeClip(test_support::SolidColour(colour), WindowVideo())};
}

bool Shows(const browser::Picture& page, int window, test_support::Colour colour) {
  constexpr int kCodecError = 8;
  const browser::Colour shown = page.At(window % 2 * kWindowWidth + kWindowWidth / 2,
                                        window / 2 * kWindowHeight + kWindowHeight / 2);
  return Distance(shown, {colour.red, colour.green, colour.blue}) <= kCodecError;
}

bool WaitForColour(browser::Host& host, int window, test_support::Colour colour, int embed) {
  const auto deadline = base::Clock::now() + browser::Host::kLimit;
  while (!Shows(host.NextPicture(embed), window, colour)) {
    if (base::Clock::now() > deadline) return false;
  }
  return true;
}
