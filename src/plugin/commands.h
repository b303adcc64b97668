// The commands of a page. Each command reads its arguments and passes the request on. The results
// reach the page as events. Commands run on the main thread, with the embed's OpenGL context
// current.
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

// Returns the window that a command's argument means. Any negative value means the selected window.
inline int GetWindowOrSelected(DemoInstance& plugin, int window) {
  return window < 0 ? plugin.renderState().SelectedWindow() : window;
}

// Assigns a connection to a window, so that the connection's events contain this window's number.
// Then calls "openVideo", which must open the video and return whether it has succeeded. If it
// returns false, assigns the connection to its previous window again.
template <class Function>
void AssignWindowAndOpenVideo(int window, long conn, DemoInstance& plugin,
                              const Function& openVideo) {
  const int previousWindow = plugin.pageContexts().GetModuleWinIndex(conn);
  plugin.pageContexts().SetModuleWinIndex(conn, window);
  if (!openVideo()) plugin.pageContexts().SetModuleWinIndex(conn, previousWindow);
}
