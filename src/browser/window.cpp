// Opens windows with the library GLFW, and implements the class Surface for them.
#include <GLFW/glfw3.h>
#define GLFW_EXPOSE_NATIVE_EGL
#include <GLFW/glfw3native.h>

#include <utility>

#include "browser/surface.h"

namespace browser {
namespace {

// GLFW counts the notches by which the wheel was turned. Browsers report them as pixels.
constexpr double kPixelsPerNotch = 50;

PP_InputEvent_MouseButton Button(int button) {
  switch (button) {
    case GLFW_MOUSE_BUTTON_LEFT:
      return PP_INPUTEVENT_MOUSEBUTTON_LEFT;
    case GLFW_MOUSE_BUTTON_MIDDLE:
      return PP_INPUTEVENT_MOUSEBUTTON_MIDDLE;
    case GLFW_MOUSE_BUTTON_RIGHT:
      return PP_INPUTEVENT_MOUSEBUTTON_RIGHT;
    default:
      return PP_INPUTEVENT_MOUSEBUTTON_NONE;
  }
}

class Window : public Surface {
 public:
  Window(GLFWwindow* window, WindowEvents events) : window_(window), events_(std::move(events)) {
    display_ = glfwGetEGLDisplay();
    handle_ = glfwGetEGLSurface(window);
    EGLint id = 0;
    EGLint count = 0;
    eglQuerySurface(display_, handle_, EGL_CONFIG_ID, &id);
    const EGLint attributes[] = {EGL_CONFIG_ID, id, EGL_NONE};
    eglChooseConfig(display_, attributes, &config_, 1, &count);

    glfwSetWindowUserPointer(window, this);
    glfwSetMouseButtonCallback(window, [](GLFWwindow* window, int button, int action, int) {
      FromHandle(window).SendMouse(
          action == GLFW_PRESS ? PP_INPUTEVENT_TYPE_MOUSEDOWN : PP_INPUTEVENT_TYPE_MOUSEUP,
          Button(button));
    });
    glfwSetCursorPosCallback(window, [](GLFWwindow* window, double, double) {
      FromHandle(window).SendMouse(PP_INPUTEVENT_TYPE_MOUSEMOVE);
    });
    glfwSetCursorEnterCallback(window, [](GLFWwindow* window, int entered) {
      FromHandle(window).SendMouse(entered ? PP_INPUTEVENT_TYPE_MOUSEENTER
                                           : PP_INPUTEVENT_TYPE_MOUSELEAVE);
    });
    glfwSetScrollCallback(window, [](GLFWwindow* window, double x, double y) {
      FromHandle(window).events_.input(
          pp::InputEvent(pp::FloatPoint(x * kPixelsPerNotch, y * kPixelsPerNotch)));
    });
    glfwSetFramebufferSizeCallback(window, [](GLFWwindow* window, int width, int height) {
      FromHandle(window).events_.resized({width, height});
    });
    glfwSetWindowCloseCallback(window,
                               [](GLFWwindow* window) { FromHandle(window).events_.closed(); });
  }

  ~Window() override { glfwDestroyWindow(window_); }

  bool ResizeBuffer(pp::Size) override { return true; }

  void ResizeWindow(pp::Size size) override {
    glfwSetWindowSize(window_, size.width(), size.height());
  }

 private:
  static Window& FromHandle(GLFWwindow* window) {
    return *static_cast<Window*>(glfwGetWindowUserPointer(window));
  }

  void SendMouse(PP_InputEvent_Type type,
                 PP_InputEvent_MouseButton button = PP_INPUTEVENT_MOUSEBUTTON_NONE) {
    double x = 0;
    double y = 0;
    glfwGetCursorPos(window_, &x, &y);
    events_.input(pp::InputEvent(type, button, pp::Point(x, y)));
  }

  GLFWwindow* const window_;
  const WindowEvents events_;
};

}  // namespace

bool CanOpenWindows() {
  return glfwInit();
}

std::unique_ptr<Surface> MakeWindow(pp::Size size, WindowEvents events) {
  // Every GLFW window has its own context, which GLFW makes current here. This object restores the
  // previous context at the end of the function.
  const ScopedCurrent unchanged;
  glfwWindowHint(GLFW_CLIENT_API, GLFW_OPENGL_ES_API);
  glfwWindowHint(GLFW_CONTEXT_CREATION_API, GLFW_EGL_CONTEXT_API);
  glfwWindowHint(GLFW_CONTEXT_VERSION_MAJOR, 2);
  glfwWindowHint(GLFW_CONTEXT_VERSION_MINOR, 0);
  glfwWindowHint(GLFW_DEPTH_BITS, 0);
  glfwWindowHint(GLFW_STENCIL_BITS, 0);
  GLFWwindow* window = glfwCreateWindow(size.width(), size.height(), "Viewer", nullptr, nullptr);
  if (!window) return nullptr;
  glfwMakeContextCurrent(window);
  glfwSwapInterval(0);  // don't wait for the display; the browser limits the picture rate itself
  glfwMakeContextCurrent(nullptr);
  return std::make_unique<Window>(window, std::move(events));
}

}  // namespace browser
