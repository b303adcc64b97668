// Handles the web page's commands that move a camera or search for devices.
#include <algorithm>

#include "plugin/commands.h"
#include "plugin/page_events.h"
#include "plugin/search_device.h"
#include "roza.h"

namespace {

void PtzCtrl(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.connections().PtzCtrl2(arguments.GetInteger("type"), arguments.GetInteger("channel"),
                                arguments.GetInteger("param1"), arguments.GetInteger("param2"),
                                arguments.GetConnectionHandle("conn"));
}

void StopPtz(DemoInstance& plugin, const PageArguments& arguments) {
  plugin.connections().StopPTZ(arguments.GetInteger("channel"),
                               arguments.GetConnectionHandle("conn"));
}

void SearchDevice(DemoInstance& plugin, const PageArguments&) {
  StartDeviceSearch(plugin);
}

template <size_t Size>
void CopyText(char (&to)[Size], const std::string& text) {
  std::copy_n(text.c_str(), std::min(text.size(), Size - 1), to);
}

void GetChannelNumber(DemoInstance& plugin, const PageArguments& arguments) {
  _roza_device_login_s device{};
  CopyText(device.uid, arguments.GetText("uid"));
  CopyText(device.user, arguments.GetText("user"));
  CopyText(device.pwd, arguments.GetText("pwd"));
  SetOnlineCheckReceiver(&plugin);
  roza_online(&device);
}

constexpr Command kCommands[] = {
    {"ptzctrl", PtzCtrl},
    {"stopptz", StopPtz},
    {"SearchDevice", SearchDevice},
    {"roza_get_channel_number", GetChannelNumber},
};

}  // namespace

std::span<const Command> DeviceCommands() {
  return kCommands;
}
