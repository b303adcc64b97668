// Tests the exact texts of the events that pages receive.
#include <gmock/gmock.h>

#include "browser/host.h"
#include "plugin/instance.h"
#include "plugin/page_events.h"
#include "uidl.h"

namespace {

using browser::Event;
using browser::Host;

// Returns the plug-in's instance for the first embed.
DemoInstance& GetPlugin(Host& host) {
  // An exported function receives the instance on which it is called. The host calls it for the
  // first embed before CallFunction returns, so the pointer is set when it is used below.
  DemoInstance* plugin = nullptr;
  pp::Module::Get()->Export("plugin", [&](pp::Instance& instance, const std::vector<pp::Var>&) {
    plugin = static_cast<DemoInstance*>(&instance);
    // An exported function has to return numbers. Nobody needs them here, so the list is empty.
    return std::vector<double>();
  });
  host.CallFunction("plugin", {});
  return *plugin;
}

constexpr long kConn = 42;
constexpr int kWindow = 3;

TEST(Events, HaveTheTextsThatPagesExpect) {
  Host host({.size = {64, 64}});
  DemoInstance& plugin = GetPlugin(host);
  // Links the handle 42 with window 3, which is where the "usrdata":3 of the expected texts comes
  // from. Handle 99 is deliberately not added, and its event reports 0.
  plugin.pageContexts().Add({kConn, kWindow});

  // Each case calls the delivery directly, as if a camera had reported something. Some values are
  // converted on the way: a playback time of 5999 ms becomes 5 s, but a last argument other than
  // 0, such as 1500000000, is passed on unchanged. A failed connection has the error 3, although
  // -1 was reported, while the -11 of a lost one stays.
  const struct {
    std::function<void(Delivery&)> report;
    // "H" stands for the handle of the video manager, which is put in below. An empty text means
    // that the page must receive nothing.
    std::string text;
  } cases[] = {
      {[](Delivery& page) { page.OnStatus(kConn, -1, connection::NET_STATUS_CONNECTED, 0); },
       R"({"cmd":"OnConnected","error":0,"handle":"H","conn":"42", "usrdata":3})"},
      {[](Delivery& page) { page.OnStatus(kConn, 0, connection::NET_STATUS_CONNECTFAIL, -1); },
       R"({"cmd":"OnDisconnected","error":3,"handle":"H","conn":"42", "usrdata":3})"},
      {[](Delivery& page) { page.OnStatus(kConn, 0, connection::NET_STATUS_DISCONNECTED, -11); },
       R"({"cmd":"OnDisconnected","error":-11,"handle":"H","conn":"42", "usrdata":3})"},
      {[](Delivery& page) { page.OnStatus(99, 0, connection::NET_STATUS_AUTHOFAIL, 0); },
       R"({"cmd":"OnDisconnected","error":0,"handle":"H","conn":"99", "usrdata":0})"},
      {[](Delivery& page) { page.OnStatus(kConn, 0, connection::NET_STATUS_TIMEOUT, 0); }, ""},
      {[](Delivery& page) {
         connection::Picture picture;
         picture.width = 1920;
         picture.height = 1080;
         // The event is sent for the first picture of a stream, and "wallmode":1 comes from the
         // second flag.
         picture.isFirstOfStream = picture.wallMode = true;
         page.OnPicture(kConn, -1, picture);
         page.OnPicture(99, -1, picture);  // the page has already released this connection
       },
       R"({"cmd":"OnFirstFrame", "handle":"H", "wallmode":1, "conn":"42", "usrdata":3, )"
       R"("videowidth":1920, "videoheight":1080})"},
      {[](Delivery& page) {
         page.OnSearchRecData(kConn, {1500000000, 1500000060, 2}, false);
       },
       R"({"cmd":"OnSearchRecData", "handle":"H", "starttime":1500000000, "endtime":1500000060, )"
       R"("type":2, "conn":"42", "theend":0, "usrdata":3})"},
      {[](Delivery& page) { page.OnPlaybackTimeUpdate(kConn, 5999, 0); },
       R"({"cmd":"OnPlaybackUpdateTime", "handle":"H", "time":5, "conn":"42", "usrdata":3})"},
      {[](Delivery& page) { page.OnPlaybackTimeUpdate(kConn, 0, 1500000000); },
       R"({"cmd":"OnPlaybackUpdateTime", "handle":"H", "time":1500000000, "conn":"42", )"
       R"("usrdata":3})"},
      {[](Delivery& page) { page.OnLoadDownProgressUpdate(kConn, 3000, 0); },
       R"({"cmd":"OnDownLoadProgressUpdate", "handle":"H", "progressnum":3, "conn":"42", )"
       R"("usrdata":3})"},
      {[](Delivery& page) { page.OnLoadDownProgressUpdate(kConn, 0, 99999); },
       R"({"cmd":"OnDownLoadProgressUpdate", "handle":"H", "progressnum":99999, "conn":"42", )"
       R"("usrdata":3})"},
      {[](Delivery& page) { page.OnVconData(kConn, R"({"a":1})"); },
       R"({"cmd":"OnVconData", "handle":"H", "buf":{"a":1}, "len":7,"conn":"42", "usrdata":3})"},
      {[](Delivery& page) { page.OnVconData(kConn, R"(say "no")"); },
       R"({"cmd":"OnVconData", "handle":"H", "buf":"say \"no\"", "len":8,"conn":"42", )"
       R"("usrdata":3})"},
      // Some JSON parsers accept these texts as numbers, but the parser of a page doesn't.
      {[](Delivery& page) {
         // Two events come from this case. The loop below joins their texts, so they are expected
         // directly one after the other.
         for (const char* text : {"007", "[1.]"}) page.OnVconData(kConn, text);
       },
       R"({"cmd":"OnVconData", "handle":"H", "buf":"007", "len":3,"conn":"42", "usrdata":3})"
       R"({"cmd":"OnVconData", "handle":"H", "buf":"[1.]", "len":4,"conn":"42", "usrdata":3})"},
      // A line feed inside a string isn't valid JSON.
      {[](Delivery& page) { page.OnVconData(kConn, "[\"\\\"\n\"]"); },
       R"({"cmd":"OnVconData", "handle":"H", "buf":"[\"\\\"\n\"]", "len":7,"conn":"42", )"
       R"("usrdata":3})"},
  };
  // The handle is the address of the video manager as a decimal number. It differs from run to
  // run, so the table can't contain it.
  const std::string handle = std::to_string(reinterpret_cast<long>(&plugin.videoManager()));
  for (const auto& [report, text] : cases) {
    report(*plugin.videoManager().delivery);
    std::string posted;
    // Joining the texts lets one comparison cover no event, one event and several events.
    for (const Event& event : host.TakeEvents()) posted += event.text;
    std::string expected = text;
    // Looks for the H together with its quotation marks and replaces just the letter, which is at
    // + 1. The loop ends because the handle consists of digits and brings no new H into the text.
    for (size_t at; (at = expected.find("\"H\"")) != std::string::npos;) {
      expected.replace(at + 1, 1, handle);
    }
    EXPECT_EQ(posted, expected);
  }
}

TEST(Events, ContainAnyDataOfADevice) {
  Host host({.size = {64, 64}});
  // A JSON array with a single text of 60,000 characters. A buffer of a fixed size would cut it
  // off or overflow.
  const std::string data = "[\"" + std::string(60'000, 'x') + "\"]";
  GetPlugin(host).videoManager().delivery->OnVconData(kConn, data);
  const Event answer = host.WaitForEvent("OnVconData");
  // An array can be read like a dictionary whose keys are the positions, so "0" is its first
  // element.
  EXPECT_EQ(pp::VarDictionary(answer.values.Get("buf")).Get("0").AsString().size(), 60'000u);

  // The device sends Latin-1 characters, as plain text and inside JSON.
  for (const char* name : {"T\xFCr", "\"T\xFCr\""}) {
    // The byte FC is "ü" in Latin-1, but on its own it isn't valid UTF-8. It must reach the page
    // as the two bytes of the UTF-8 character. The quotation marks of the second text belong to
    // the JSON, so both texts give the same result.
    GetPlugin(host).videoManager().delivery->OnVconData(kConn, name);
    EXPECT_EQ(host.WaitForEvent("OnVconData").values.Get("buf").AsString(), "Tür");
  }

  // The quotation marks in the device's name must be escaped, or the event would no longer be
  // valid JSON. The port becomes a text.
  EXPECT_EQ(MakeDeviceFoundEvent({"UID", "10.0.0.9", 8000, "the \"best\" one"}),
            R"({"cmd":"OnSearchDevice", "uid":"UID", "port":"8000", "ip":"10.0.0.9", )"
            R"("DeviceName":"the \"best\" one"})");
}

// A camera reports that it has a fisheye lens. The page has set the camera's mount in its connect
// command.
TEST(Events, ReportOfAFisheyeLensChangesTheView) {
  Host host({.size = {64, 64}});
  // No camera answers at this address. The test only needs the handle that is announced before the
  // connection is made, and sends the report itself.
  host.SendCommand("connectvideo",
                   {{"connstr", "127.0.0.1:1"}, {"winindex", kWindow}, {"installmode", 2}});
  const Event announced = host.WaitForEvent("OnBeforeConnect");
  DemoInstance& plugin = GetPlugin(host);
  plugin.videoManager().delivery->OnFisheyeNotify(
      std::stol(announced.values.Get("conn").AsString()), 0);
  // The report switches the window to mode 1, as "switchmode" would. The mount 2 from the connect
  // command must survive this change.
  EXPECT_EQ(plugin.renderState().GetWindow(kWindow).GetScreenMode(), 1);
  EXPECT_EQ(plugin.renderState().InstallMode(kWindow), 2);
}

// The first embed that requests an online check receives all results until it is destroyed.
TEST(Events, OnlyOneEmbedReceivesOnlineChecks) {
  Host host({.size = {64, 64}});
  const int second = host.CreateEmbed();
  // An array is needed because a text literal is constant and can't be passed as a plain char
  // pointer.
  char uid[] = "UID";
  // Nobody has asked yet, so this result with the count 4 must get lost. The single event expected
  // below has the count 8.
  CkeckDeviceOnline(uid, 1, 4, 0);
  // The second embed asks before the first one. This shows that the order of the requests decides,
  // not the order in which the embeds were created.
  host.SendCommand("roza_get_channel_number", {{"uid", "UID"}}, second);
  host.SendCommand("roza_get_channel_number", {{"uid", "UID"}}, 0);
  CkeckDeviceOnline(uid, 1, 8, 0);
  const std::vector<Event> events = host.TakeEvents();
  ASSERT_EQ(events.size(), 1u);
  EXPECT_EQ(events[0].embed, second);
  EXPECT_EQ(events[0].text, R"({"cmd":"OnRozagetchannelnumber", "count":8, "id":"UID"})");

  // Embed 0 has asked as well, but it doesn't take the place of the destroyed one. Neither of them
  // receives the next result.
  host.DestroyEmbed(second);
  CkeckDeviceOnline(uid, 0, 8, 0);
  EXPECT_TRUE(host.TakeEvents().empty());
}

}  // namespace
