// The page's commands. Each reads its arguments and hands the work on; what comes of it reaches the
// page as events. They run on the main thread with the instance's GL context current.
#pragma once

#include <span>

#include "plugin/instance.h"

using CommandFunction = void (*)(DemoInstance& plugin, const PageArguments& arguments);

struct Command {
  const char* name;
  CommandFunction run;
};

std::span<const Command> ConnectionCommands();
std::span<const Command> RecordingCommands();
std::span<const Command> ViewCommands();
std::span<const Command> MediaCommands();
std::span<const Command> DeviceCommands();

// A window argument: any negative value means the selected window.
inline int WindowOrSelected(DemoInstance& plugin, int window) {
  return window < 0 ? plugin.windows().Selected() : window;
}

// Has a connection shown in a window, which the page's events name from the first one on. When that is
// refused, the connection stays where it is.
template <class Show>
void ShowIn(int window, long conn, DemoInstance& plugin, const Show& show) {
  const int before = plugin.contexts().GetModuleWinIndex(conn);
  plugin.contexts().SetModuleWinIndex(conn, window);
  if (!show()) plugin.contexts().SetModuleWinIndex(conn, before);
}
