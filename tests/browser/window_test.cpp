// Tests real windows on a virtual display. A second X client plays the user.
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "browser/host.h"

// Include these headers last, because they define macros with common names.
#include <X11/Xlib.h>
#include <X11/Xutil.h>

namespace {

constexpr browser::Colour kRed{255, 0, 0};
constexpr browser::Colour kGreen{0, 255, 0};

// Runs the X server Xvfb, which provides a virtual display and chooses a free display number.
class VirtualDisplay {
 public:
  VirtualDisplay() {
    int numberPipe[2];
    if (pipe(numberPipe) != 0) return;
    server_ = fork();
    if (server_ == 0) {
      prctl(PR_SET_PDEATHSIG, SIGTERM);  // ends the server even if the test is killed
      dup2(numberPipe[1], STDOUT_FILENO);
      execlp("Xvfb", "Xvfb", "-displayfd", "1", "-screen", "0", "640x480x24", nullptr);
      _exit(127);
    }
    close(numberPipe[1]);
    char number[16] = {};
    if (read(numberPipe[0], number, sizeof(number) - 1) > 0)
      name_ = ":" + std::to_string(atoi(number));
    close(numberPipe[0]);
  }

  ~VirtualDisplay() {
    kill(server_, SIGTERM);
    waitpid(server_, nullptr, 0);
  }

  const std::string& name() const { return name_; }

 private:
  pid_t server_ = -1;
  std::string name_;
};

// Starts the virtual display at the first call and returns its name. All tests share it, because
// GLFW can open only one display per process. Returns an empty name if Xvfb doesn't start.
const std::string& OpenDisplay() {
  static const VirtualDisplay display;
  setenv("DISPLAY", display.name().c_str(), 1);
  return display.name();
}

// Simulates a user with a mouse and a window manager.
class User {
 public:
  explicit User(const std::string& display) : display_(XOpenDisplay(display.c_str())) {}
  ~User() { XCloseDisplay(display_); }

  // Returns the colour of a pixel on the screen.
  browser::Colour ColourAt(int x, int y) {
    XImage* image = XGetImage(display_, Root(), x, y, 1, 1, AllPlanes, ZPixmap);
    const unsigned long pixel = XGetPixel(image, 0, 0);
    XDestroyImage(image);
    return {uint8_t(pixel >> 16), uint8_t(pixel >> 8), uint8_t(pixel)};
  }

  void MoveTo(int x, int y) {
    XWarpPointer(display_, None, Root(), 0, 0, 0, 0, x, y);
    XSync(display_, False);
  }

  void Press(unsigned button) {
    XEvent event = {};
    event.xbutton.type = ButtonPress;
    event.xbutton.button = button;
    Send(event);
  }

  void Resize(int width, int height) {
    XResizeWindow(display_, Window(), width, height);
    XFlush(display_);
  }

  void CloseWindow() {
    XEvent event = {};
    event.xclient.type = ClientMessage;
    event.xclient.message_type = XInternAtom(display_, "WM_PROTOCOLS", False);
    event.xclient.format = 32;
    event.xclient.data.l[0] = XInternAtom(display_, "WM_DELETE_WINDOW", False);
    Send(event);
  }

 private:
  ::Window Root() const { return DefaultRootWindow(display_); }

  // Returns the only visible window.
  ::Window Window() const {
    ::Window root, parent;
    ::Window* children = nullptr;
    unsigned count = 0;
    XQueryTree(display_, Root(), &root, &parent, &children, &count);
    ::Window visibleWindow = None;
    for (unsigned i = 0; i < count; ++i) {
      XWindowAttributes attributes;
      XGetWindowAttributes(display_, children[i], &attributes);
      if (attributes.map_state == IsViewable) visibleWindow = children[i];
    }
    XFree(children);
    return visibleWindow;
  }

  void Send(XEvent& event) {
    event.xany.window = Window();
    XSendEvent(display_, event.xany.window, False, NoEventMask, &event);
    XFlush(display_);
  }

  Display* const display_;
};

TEST(Window, ShowsTheEmbedAndPassesOnTheUsersInput) {
  ASSERT_NE(OpenDisplay(), "");
  User user(OpenDisplay());
  user.MoveTo(300, 300);  // away from the new window, which would get an event for the pointer
  browser::Host host({.size = {200, 100}, .window = true});

  host.SendCommand("colour", {{"red", 255}});
  EXPECT_EQ(host.WaitForNextPicture().At(150, 20), kRed);
  EXPECT_TRUE(host.RunUntil([&] { return user.ColourAt(150, 20) == kRed; }));

  const auto waitFor = [&](PP_InputEvent_Type type) {
    browser::Event event;
    do {
      event = host.WaitForEvent("OnInput");
    } while (!event.text.empty() && event.values.Get("type").AsInt() != type);
    return event.values;
  };
  user.MoveTo(30, 40);
  EXPECT_EQ(waitFor(PP_INPUTEVENT_TYPE_MOUSEMOVE).Get("x").AsInt(), 30);
  user.Press(Button1);
  EXPECT_EQ(waitFor(PP_INPUTEVENT_TYPE_MOUSEDOWN).Get("y").AsInt(), 40);
  user.MoveTo(50, 40);
  EXPECT_EQ(waitFor(PP_INPUTEVENT_TYPE_MOUSEMOVE).Get("button").AsInt(),
            PP_INPUTEVENT_MOUSEBUTTON_LEFT);
  user.Press(Button5);  // turns the wheel down by one notch
  EXPECT_LE(waitFor(PP_INPUTEVENT_TYPE_WHEEL).Get("delta").AsDouble(), -1);

  user.Resize(300, 150);
  EXPECT_TRUE(host.RunUntil([&] { return host.WaitForNextPicture().width == 300; }));
  EXPECT_TRUE(host.RunUntil([&] { return user.ColourAt(290, 70) == kRed; }));

  user.CloseWindow();
  EXPECT_TRUE(host.RunUntil([&] { return host.AreAllWindowsClosed(); }));
  EXPECT_FALSE(host.HasEmbed(0));
}

TEST(Window, EachEmbedHasItsOwnWindowWhichSurvivesALostContext) {
  ASSERT_NE(OpenDisplay(), "");
  browser::Host host({.size = {200, 100}, .window = true});
  host.CreateEmbed();
  host.SendCommand("colour", {{"red", 255}}, 0);
  host.SendCommand("colour", {{"green", 255}}, 1);
  host.SimulateContextLoss(0);
  EXPECT_EQ(host.WaitForNextPicture(0).At(5, 5), kRed);
  EXPECT_EQ(host.WaitForNextPicture(1).At(5, 5), kGreen);
}

}  // namespace
