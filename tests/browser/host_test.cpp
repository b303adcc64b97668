/*
 * Tests the simulated browser by running the colour plug-in in it. A test creates a Host, sends
 * commands or input to an embed, lets the host run its tasks and then inspects pictures, events or
 * swap results. ColourInstance::all gives direct access to the plug-in's instances, which some
 * tests use to call the browser interface themselves. Completion callbacks are expected to run as
 * later tasks, never inside the call that requested them.
 */
#include "browser/host.h"

#include <GLES2/gl2.h>
#include <gmock/gmock.h>

#include <algorithm>
#include <string>
#include <thread>

#include "colour_plugin.h"

namespace {

using browser::Colour;
using browser::Host;
using browser::Picture;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

constexpr Colour kBlack;
constexpr Colour kRed{255, 0, 0};
constexpr Colour kGreen{0, 255, 0};

// Attributes are pairs of a name and a value, and PP_GRAPHICS3DATTRIB_NONE ends the list.
const std::vector<int32_t> kSmallContext = {
    PP_GRAPHICS3DATTRIB_WIDTH, 16, PP_GRAPHICS3DATTRIB_HEIGHT, 16, PP_GRAPHICS3DATTRIB_NONE};

TEST(Host, ShowsWhatThePluginDraws) {
  Host host({.size = {101, 60}});
  host.SendCommand("colour", {{"red", 255}});
  const Picture picture = host.WaitForNextPicture();
  EXPECT_EQ(picture.width, 101);
  EXPECT_EQ(picture.height, 60);
  // Rows count from the top here. Of 60 rows, 0 to 29 are coloured and 30 is the first black one.
  // Column 100 is the last of an odd width.
  EXPECT_EQ(picture.At(100, 29), kRed);
  EXPECT_EQ(picture.At(100, 30), kBlack);

  host.ResizeEmbed({40, 200});
  const Picture resized = host.WaitForNextPicture();
  EXPECT_EQ(resized.width, 40);
  EXPECT_EQ(resized.height, 200);
  EXPECT_EQ(resized.At(39, 99), kRed);
  // After the resize the border lies at row 100 of 200, which shows that the plug-in drew with the
  // new size.
  EXPECT_EQ(resized.At(39, 100), kBlack);
}

TEST(Host, EveryEmbedShowsItsOwnPicture) {
  Host host({.size = {64, 64}});
  ASSERT_EQ(host.CreateEmbed(), 1);
  host.SendCommand("colour", {{"red", 255}}, 0);
  host.SendCommand("colour", {{"green", 255}}, 1);
  EXPECT_EQ(host.WaitForNextPicture(0).At(5, 5), kRed);
  EXPECT_EQ(host.WaitForNextPicture(1).At(5, 5), kGreen);

  host.DestroyEmbed(0);
  EXPECT_FALSE(host.HasEmbed(0));
  EXPECT_EQ(host.WaitForNextPicture(1).At(5, 5), kGreen);
  // The number of a destroyed embed isn't used again: 0 is free, but the new embed gets 2.
  EXPECT_EQ(host.CreateEmbed(), 2);
}

TEST(Host, LostContextFailsItsSwapAndTheNextContextDraws) {
  Host host({.size = {64, 64}, .picturesPerSecond = 1000});
  host.SendCommand("colour", {{"red", 255}});
  ASSERT_TRUE(host.WaitForPictures(3));
  // This refers to the plug-in's own list, which continues to grow while the host runs. It is
  // cleared just before the loss, so that the counts below cover only what follows.
  std::vector<int32_t>& results = ColourInstance::all.front()->swapResults;

  results.clear();
  host.SimulateContextLoss();
  // After the loss no context is current, so GL calls have no effect and return null or zero.
  EXPECT_EQ(glGetString(GL_VERSION), nullptr);
  EXPECT_EQ(host.WaitForNextPicture().At(5, 5), kRed);
  ASSERT_TRUE(host.WaitForPictures(10));
  // One swap has failed. After that there was exactly one swap for each picture, so the plug-in
  // hasn't started a second drawing loop.
  EXPECT_EQ(std::count(results.begin(), results.end(), PP_ERROR_CONTEXT_LOST), 1);
  // One of these comes from SetUp, which calls Paint directly with PP_OK. The other ten are
  // finished swaps.
  EXPECT_EQ(std::count(results.begin(), results.end(), PP_OK), 11);
}

TEST(Host, SwapFinishesLaterAndASecondSwapFailsMeanwhile) {
  Host host({.size = {64, 64}});
  pp::Instance* instance = ColourInstance::all.front();
  std::vector<int32_t> results;
  const auto addResult = [&](int32_t result) { results.push_back(result); };

  auto context = std::make_unique<pp::Graphics3D>(instance, kSmallContext.data());
  context->SwapBuffers(addResult);
  // The first swap is still pending, so this one must fail. Even the failure arrives through the
  // callback later, which is why the list is still empty below. The order of the two results isn't
  // specified.
  context->SwapBuffers(addResult);
  EXPECT_THAT(results, IsEmpty());
  ASSERT_TRUE(host.RunUntil([&] { return results.size() == 2; }));
  EXPECT_THAT(results, UnorderedElementsAre(PP_ERROR_INPROGRESS, PP_OK));

  results.clear();
  context->SwapBuffers(addResult);
  // Destroying the context aborts its pending swap, but the callback still runs, and again only as
  // a later task.
  context.reset();
  EXPECT_THAT(results, IsEmpty());
  host.RunDueTasks();
  EXPECT_THAT(results, ElementsAre(PP_ERROR_ABORTED));
}

TEST(Host, LimitsThePictureRate) {
  Host host({.size = {64, 64}, .picturesPerSecond = 50});
  const auto start = base::Clock::now();
  ASSERT_TRUE(host.WaitForPictures(11));
  // Eleven pictures have ten intervals of 20 ms between them, 200 ms in all. The limit leaves 10
  // ms of tolerance.
  EXPECT_GE(base::Clock::now() - start, base::milliseconds(190));
}

TEST(Host, WithoutAContextGlDoesNothingAndSwapsFail) {
  Host host({.size = {64, 64}});
  pp::Instance* instance = ColourInstance::all.front();
  // The host refuses a context with a depth buffer. The object then exists with resource 0, and
  // everything done with it must fail without crashing.
  const int32_t unsupportedAttributes[] = {
      PP_GRAPHICS3DATTRIB_DEPTH_SIZE, 24, PP_GRAPHICS3DATTRIB_WIDTH, 16,
      PP_GRAPHICS3DATTRIB_HEIGHT,     16, PP_GRAPHICS3DATTRIB_NONE};
  pp::Graphics3D invalidContext(instance, unsupportedAttributes);
  EXPECT_EQ(invalidContext.pp_resource(), 0);
  EXPECT_FALSE(instance->BindGraphics(invalidContext));

  // Selecting resource 0 leaves no context current. The GL calls below must tolerate that.
  glSetCurrentContextPPAPI(invalidContext.pp_resource());
  EXPECT_EQ(glGetString(GL_VERSION), nullptr);
  glClear(GL_COLOR_BUFFER_BIT);
  EXPECT_EQ(glCreateShader(GL_VERTEX_SHADER), 0u);

  // Starts with PP_OK, so the check at the end also proves that the callback was run.
  int32_t result = PP_OK;
  invalidContext.SwapBuffers([&](int32_t swapResult) { result = swapResult; });
  host.RunDueTasks();
  EXPECT_EQ(result, PP_ERROR_FAILED);
}

TEST(Host, CallbacksRunLaterInOrderAndNotAfterTheirFactoryIsDestroyed) {
  struct Listener {
    void AddValue(int32_t value) { values.push_back(value); }
    std::vector<int32_t> values;
  };
  Host host;
  Listener listener;
  auto callbacks = std::make_unique<pp::CompletionCallbackFactory<Listener>>(&listener);
  pp::Core* core = pp::Module::Get()->core();
  // Requested first but due last, so 3 must arrive after 1 and 2. Tasks with equal delays keep the
  // order of the requests.
  core->CallOnMainThread(20, callbacks->NewCallback(&Listener::AddValue), 3);
  core->CallOnMainThread(0, callbacks->NewCallback(&Listener::AddValue), 1);
  core->CallOnMainThread(0, callbacks->NewCallback(&Listener::AddValue), 2);
  EXPECT_THAT(listener.values, IsEmpty());
  ASSERT_TRUE(host.RunUntil([&] { return listener.values.size() == 3; }));
  EXPECT_THAT(listener.values, ElementsAre(1, 2, 3));

  core->CallOnMainThread(0, callbacks->NewCallback(&Listener::AddValue), 4);
  // The factory is destroyed while its callback is waiting, which cancels the callback, so 4 never
  // reaches the listener.
  callbacks.reset();
  host.RunDueTasks();
  EXPECT_EQ(listener.values.size(), 3u);
}

TEST(Host, EventsFromTheSameThreadKeepTheirOrder) {
  constexpr int kThreads = 4;
  constexpr int kEvents = 200;
  Host host;
  pp::Instance* instance = ColourInstance::all.front();
  std::vector<std::thread> threads;
  for (int thread = 0; thread < kThreads; ++thread) {
    // The captures are copies, so each thread keeps its own number while the loop variable
    // changes.
    threads.emplace_back([=] {
      for (int i = 0; i < kEvents; ++i) {
        instance->PostMessage("{\"thread\":" + std::to_string(thread) +
                              ",\"i\":" + std::to_string(i) + "}");
      }
    });
  }
  // After the joins every message has been posted, so a single TakeEvents must return them all.
  for (std::thread& thread : threads) thread.join();

  std::vector<int> eventCounts(kThreads);
  for (const browser::Event& event : host.TakeEvents()) {
    // The number in each event must equal how many events of its thread came before it. A lost,
    // repeated or swapped event breaks this, whereas events of different threads may mix freely.
    EXPECT_EQ(event.values.Get("i").AsInt(), eventCounts.at(event.values.Get("thread").AsInt())++);
  }
  EXPECT_THAT(eventCounts, testing::Each(kEvents));
}

TEST(Host, TextsOfARemovedEmbedAreDropped) {
  Host host;
  host.CreateEmbed();
  ColourInstance* instance = ColourInstance::all.back();
  // A second object with the same instance number outlives the embed. It can therefore still post
  // after DestroyEmbed, when the plug-in's own object must no longer be used.
  pp::Instance copy(instance->pp_instance());
  instance->PostMessage("posted just before");
  host.DestroyEmbed(1);
  copy.PostMessage("posted afterwards");
  copy.LogToConsole(PP_LOGLEVEL_LOG, "logged afterwards");
  // The text that was queued before the removal is dropped as well as the later one.
  EXPECT_THAT(host.TakeEvents(), IsEmpty());
  EXPECT_THAT(host.TakeConsoleLines(), IsEmpty());
}

TEST(Host, MouseMoveDuringADragReportsTheLeftButton) {
  Host host;
  // Sends one event and returns the button that the plug-in reports for it, so each step finishes
  // before the next begins.
  const auto send = [&](PP_InputEvent_Type type, PP_InputEvent_MouseButton button) {
    host.SendInputEvent({type, button, {7, 9}});
    return host.WaitForEvent("OnInput").values.Get("button").AsInt();
  };
  const auto move = [&] {
    // The test always passes no button for a move. The host itself must fill in the left button
    // while it is held.
    return send(PP_INPUTEVENT_TYPE_MOUSEMOVE, PP_INPUTEVENT_MOUSEBUTTON_NONE);
  };
  EXPECT_EQ(move(), PP_INPUTEVENT_MOUSEBUTTON_NONE);
  send(PP_INPUTEVENT_TYPE_MOUSEDOWN, PP_INPUTEVENT_MOUSEBUTTON_LEFT);
  EXPECT_EQ(move(), PP_INPUTEVENT_MOUSEBUTTON_LEFT);
  // Pressing and releasing the right button during the drag must not make the host forget the left
  // one.
  send(PP_INPUTEVENT_TYPE_MOUSEDOWN, PP_INPUTEVENT_MOUSEBUTTON_RIGHT);
  send(PP_INPUTEVENT_TYPE_MOUSEUP, PP_INPUTEVENT_MOUSEBUTTON_RIGHT);
  EXPECT_EQ(move(), PP_INPUTEVENT_MOUSEBUTTON_LEFT);
  send(PP_INPUTEVENT_TYPE_MOUSEUP, PP_INPUTEVENT_MOUSEBUTTON_LEFT);
  EXPECT_EQ(move(), PP_INPUTEVENT_MOUSEBUTTON_NONE);
}

}  // namespace
