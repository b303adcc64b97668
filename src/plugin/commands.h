// The commands that a web page can send. Each command reads its arguments and passes the request
// on. The page receives the results as events. Commands run on the main thread, where the embed's
// OpenGL context is current.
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

inline int GetWindowOrSelected(DemoInstance& plugin, int window) {
  return window < 0 ? plugin.renderState().SelectedWindow() : window;
}

// Assigns a connection to a window and calls tryOpenVideo. If that returns false, assigns the
// connection to its previous window again.
template <class Function>
void OpenVideoInWindow(int window, long conn, DemoInstance& plugin, const Function& tryOpenVideo) {
  const int previousWindow = plugin.pageContexts().GetModuleWinIndex(conn);
  plugin.pageContexts().SetModuleWinIndex(conn, window);
  if (!tryOpenVideo()) plugin.pageContexts().SetModuleWinIndex(conn, previousWindow);
}
