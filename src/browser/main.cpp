// The viewer, a small browser that loads only the plug-in. It reads the page's commands from
// standard input and writes the plug-in's events to standard output. The browser's console, which
// also reports unknown commands, goes to standard error.
//
// Usage: viewer [--size WIDTHxHEIGHT] [--offscreen] [--plugin FILE]
#include <unistd.h>

#include <cstdio>
#include <exception>
#include <string>
#include <string_view>

#include "base/socket.h"
#include "browser/page_script.h"
#include "browser/surface.h"

namespace {

struct Options {
  std::string plugin = "libvideo_plugin.so";
  pp::Size size{1280, 720};
  bool offscreen = false;
};

bool ReadOptions(int argc, char* argv[], Options& options) {
  for (int i = 1; i < argc; ++i) {
    const std::string_view argument = argv[i];
    if (argument == "--offscreen") {
      options.offscreen = true;
    } else if (argument == "--plugin" && i + 1 < argc && *argv[i + 1]) {
      options.plugin = argv[++i];
    } else if (int width, height, end = 0;
               argument == "--size" && ++i < argc &&
               std::sscanf(argv[i], "%dx%d%n", &width, &height, &end) == 2 && !argv[i][end] &&
               browser::IsValidEmbedSize({width, height})) {
      options.size = {width, height};
    } else {
      return false;
    }
  }
  return true;
}

}  // namespace

int main(int argc, char* argv[]) {
  Options options;
  if (!ReadOptions(argc, argv, options)) {
    std::fprintf(stderr, "Usage: %s [--size WIDTHxHEIGHT] [--offscreen] [--plugin FILE]\n",
                 argv[0]);
    return 2;
  }
  base::ReplaceClosedStandardStreams();
  // Keep the original standard output for events. Everything that the plug-in and its libraries
  // print to standard output goes to standard error instead.
  const int pageOutput = dup(STDOUT_FILENO);
  dup2(STDERR_FILENO, STDOUT_FILENO);
  std::setvbuf(stdout, nullptr, _IOLBF, 0);

  try {
    const bool window = !options.offscreen && browser::CanOpenWindows();
    browser::PageScript script(options.plugin, options.size, window, pageOutput);
    browser::LineReader lines(STDIN_FILENO);
    script.ExecuteLines(lines);
    return 0;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
