/*
 * Runs a plug-in the way a browser and a page together would: loads the module, creates embeds,
 * and passes messages, input and sizes to their instances by direct calls. What the instances post
 * back comes as main loop tasks, so it reaches the queues or handlers only while a function here
 * runs the loop. Callers' numbers index instances_, which keeps the entries of destroyed embeds,
 * while the embeds map holds the live ones and is shared through FindEmbed. Embeds must be
 * destroyed before the module is shut down.
 */
#include "browser/host.h"

#include <malloc.h>

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "base/thread.h"
#include "browser/embed.h"
#include "browser/json.h"

namespace browser {
namespace {

std::map<PP_Instance, Embed> embeds;  // used only on the main thread

// Returns a pointer that serves only as a yes: glInitializePPAPI tests it for null and doesn't
// read it. The comparison with a string_view is by characters, not by address.
const void* GetBrowserInterface(const char* name) {
  static constexpr std::string_view kOffered = "OpenGLES2";
  return name == kOffered ? &kOffered : nullptr;
}

PP_InputEvent_Class ClassOf(const pp::InputEvent& event) {
  return event.GetType() == PP_INPUTEVENT_TYPE_WHEEL ? PP_INPUTEVENT_CLASS_WHEEL
                                                     : PP_INPUTEVENT_CLASS_MOUSE;
}

// Makes malloc return large blocks to the system as soon as they are freed. Otherwise the memory of
// closed connections would leave gaps in the heap, and the process would keep growing.
void ReturnLargeBlocksToSystem() {
  // A block of 300 KiB normally gets a mapping of its own, which free unmaps; one of 100 KiB lives
  // in the heap and waits for ScheduleMemoryTrim. Setting the threshold also stops glibc from
  // raising it by itself.
  constexpr int kLargeBlock = 256 * 1024;
  mallopt(M_MMAP_THRESHOLD, kLargeBlock);
}

// Returns unused pages of the heap to the system once a minute. Without this, the heap would keep
// the pages of small blocks that have been freed.
void ScheduleMemoryTrim() {
  const auto giveBack = [] {
    base::RunInBackground([] { malloc_trim(0); });
    ScheduleMemoryTrim();
  };
  mainLoop().Post(giveBack, base::Clock::now() + std::chrono::minutes(1));
}

}  // namespace

Embed* FindEmbed(PP_Instance instance) {
  const auto found = embeds.find(instance);
  return found == embeds.end() ? nullptr : &found->second;
}

Host::Host(HostOptions options) : options_(std::move(options)), plugin_(options_.plugin) {
  if (options_.window && !CanOpenWindows()) throw std::runtime_error("There is no display.");
  ReturnLargeBlocksToSystem();
  mainLoop().StartAcceptingTasks(options_.window);
  ScheduleMemoryTrim();
  try {
    if (plugin_.initializeModule(1, GetBrowserInterface) != PP_OK) {
      throw std::runtime_error("The plug-in refuses to start.");
    }
    CreateEmbed();
  } catch (...) {
    // ~Host doesn't run if the constructor throws, so the module and any embed have to be shut
    // down here.
    ShutDownPlugin();
    throw;
  }
}

Host::~Host() {
  ShutDownPlugin();
}

void Host::ShutDownPlugin() {
  for (int embed = 0; embed < std::ssize(instances_); ++embed) {
    if (HasEmbed(embed)) DestroyEmbed(embed);
  }
  plugin_.shutdownModule();
  mainLoop().StopAcceptingTasks();
}

int Host::CreateEmbed() {
  // Instance numbers go on counting across Hosts, while embed numbers restart at 0. A late task
  // for an embed of an earlier Host thus finds no embed.
  static PP_Instance lastInstance = 0;
  const PP_Instance instance = ++lastInstance;
  const int number = std::ssize(instances_);
  instances_.push_back(instance);

  Embed& embed = embeds[instance];
  embed.swapInterval = base::Clock::duration(std::chrono::seconds(1)) / options_.picturesPerSecond;
  embed.onMessage = [this, number](const std::string& text) {
    Event event{number, text, pp::VarDictionary(ParseJson(text))};
    if (options_.onEvent) {
      options_.onEvent(event);
    } else {
      events_.push_back(std::move(event));
    }
  };
  embed.onConsole = [this, number](PP_LogLevel level, const std::string& text) {
    ConsoleLine line{number, level, text};
    if (options_.onConsole) {
      options_.onConsole(line);
    } else {
      console_.push_back(std::move(line));
    }
  };
  // The surface has to exist before the instance, since a Graphics3D created by the plug-in uses
  // it at once.
  embed.surface = options_.window ? OpenWindow(number) : MakeOffscreenSurface();
  if (!embed.surface) {
    DestroyEmbed(number);
    throw std::runtime_error("OpenGL ES 2 isn't available.");
  }

  embed.instance.reset(pp::Module::Get()->CreateInstance(instance));
  if (!embed.instance || !embed.instance->Init(0, nullptr, nullptr)) {
    DestroyEmbed(number);
    throw std::runtime_error("The plug-in refuses to start.");
  }
  SetEmbedSize(options_.size, number);
  return number;
}

std::unique_ptr<Surface> Host::OpenWindow(int embed) {
  // Runs as a task, because destroying the embed inside the window's own callback would destroy
  // the window that is calling.
  const auto close = [=, this] {
    if (HasEmbed(embed)) DestroyEmbed(embed);
    allWindowsClosed_ = embeds.empty();
  };
  return MakeWindow(
      options_.size,
      {.input = [=, this](const pp::InputEvent& event) { SendInputEvent(event, embed); },
       .resized = [=, this](pp::Size size) { SetEmbedSize(size, embed); },
       .closed = [=] { mainLoop().Post(close); }});
}

void Host::DestroyEmbed(int number) {
  // Delete the instance first, because its destructor may still use the embed.
  EmbedAt(number).instance.reset();
  // Contexts that the instance left behind go while the surface still exists. A swap that is still
  // running ends with PP_ERROR_CONTEXT_LOST.
  DestroyGraphicsContexts(instances_[number]);
  embeds.erase(instances_[number]);
}

bool Host::HasEmbed(int number) const {
  return number >= 0 && number < std::ssize(instances_) && embeds.contains(instances_[number]);
}

Embed& Host::EmbedAt(int number) const {
  return embeds.at(instances_.at(number));
}

void Host::SendMessageToPlugin(const pp::Var& message, int embed) {
  EmbedAt(embed).instance->HandleMessage(message);
}

void Host::SendCommand(const std::string& name, std::map<std::string, pp::Var> arguments,
                       int embed) {
  arguments["command"] = name;
  SendMessageToPlugin(pp::VarDictionary(std::move(arguments)), embed);
}

void Host::SendInputEvent(const pp::InputEvent& event, int number) {
  Embed& embed = EmbedAt(number);
  // Events of a class that the instance hasn't requested are dropped: if only the mouse bit 1 is
  // set, a wheel event with bit 2 gives 0.
  if (!(embed.inputClasses & ClassOf(event))) return;

  const pp::MouseInputEvent mouse(event);
  const bool left = mouse.GetButton() == PP_INPUTEVENT_MOUSEBUTTON_LEFT;
  if (event.GetType() == PP_INPUTEVENT_TYPE_MOUSEDOWN && left) embed.leftButtonHeld = true;
  if (event.GetType() == PP_INPUTEVENT_TYPE_MOUSEUP && left) embed.leftButtonHeld = false;
  // After a left press, a move that arrives without a button is passed on with the left button.
  // After the release, moves pass unchanged.
  if (event.GetType() == PP_INPUTEVENT_TYPE_MOUSEMOVE && embed.leftButtonHeld) {
    embed.instance->HandleInputEvent(
        {event.GetType(), PP_INPUTEVENT_MOUSEBUTTON_LEFT, mouse.GetPosition()});
  } else {
    embed.instance->HandleInputEvent(event);
  }
}

void Host::ResizeEmbed(pp::Size size, int embed) {
  EmbedAt(embed).surface->ResizeWindow(size);
  SetEmbedSize(size, embed);
}

void Host::SetEmbedSize(pp::Size size, int number) {
  Embed& embed = EmbedAt(number);
  // After ResizeEmbed has resized a window, the window reports its new size too. Don't notify the
  // plug-in twice.
  if (embed.size == size) return;
  embed.size = size;
  embed.instance->DidChangeView(pp::Rect(size), pp::Rect(size));
}

void Host::SimulateContextLoss(int number) {
  pp::Graphics3DClient* client = EmbedAt(number).graphicsClient;
  if (DestroyGraphicsContexts(instances_[number]) && client) client->Graphics3DContextLost();
}

std::optional<std::vector<double>> Host::CallFunction(const std::string& name,
                                                      const std::vector<pp::Var>& arguments,
                                                      int embed) {
  const void* function = plugin_.getInterface(name.c_str());
  if (!function) return std::nullopt;
  return (*static_cast<const pp::ExportedFunction*>(function))(*EmbedAt(embed).instance, arguments);
}

void Host::RunWithoutTimeoutUntil(const std::function<bool()>& condition) {
  while (!condition()) mainLoop().RunNextTask(MainLoop::TimePoint::max());
}

bool Host::RunUntil(const std::function<bool()>& condition, base::milliseconds timeout) {
  const MainLoop::TimePoint deadline = base::Clock::now() + timeout;
  while (!condition()) {
    if (base::Clock::now() >= deadline) return false;
    mainLoop().RunNextTask(deadline);
  }
  return true;
}

bool Host::WaitForPictures(int count, int number) {
  const int64_t last = EmbedAt(number).shownPictureCount + count;
  return RunUntil([&] { return EmbedAt(number).shownPictureCount >= last; });
}

Picture Host::WaitForNextPicture(int number) {
  Picture picture;
  EmbedAt(number).requestedPicture = &picture;
  RunUntil([&] { return !HasEmbed(number) || !picture.empty(); });
  // After a timeout the embed would still point to the local picture, and the next swap would
  // write to it after this function has returned.
  if (HasEmbed(number)) EmbedAt(number).requestedPicture = nullptr;
  return picture;
}

Event Host::WaitForEvent(const std::string& name, int embed, base::milliseconds timeout) {
  // Each check searches again, because new events invalidate iterators of the deque. No task runs
  // between the last check and the erase, so the iterator is still valid there.
  auto found = events_.end();
  RunUntil(
      [&] {
        found = std::find_if(events_.begin(), events_.end(), [&](const Event& event) {
          return event.embed == embed && event.Name() == name;
        });
        return found != events_.end();
      },
      timeout);
  if (found == events_.end()) return {};
  Event event = std::move(*found);
  events_.erase(found);
  return event;
}

std::vector<Event> Host::TakeEvents() {
  RunDueTasks();
  std::vector<Event> taken(events_.begin(), events_.end());
  events_.clear();
  return taken;
}

std::vector<ConsoleLine> Host::TakeConsoleLines() {
  RunDueTasks();
  std::vector<ConsoleLine> taken(console_.begin(), console_.end());
  console_.clear();
  return taken;
}

void Host::RunDueTasks() {
  bool done = false;
  // The marker sets a local variable by reference, so the function must not return before it has
  // run. It counts on the loop to run tasks in the order in which they are due.
  mainLoop().Post([&] { done = true; });
  RunWithoutTimeoutUntil([&] { return done; });
}

}  // namespace browser
