// Tests that a process can exit while connections to devices are being established. Starts many
// processes that exit at different times, and one that exits while a name server is slow to answer.
// No process may crash or wait before it exits.
//
//   exit_probe [NUMBER_OF_PROCESSES]
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "base/clock.h"
#include "base/settings.h"
#include "ke_p2p.h"
#include "test_support/names.h"

namespace {

using base::Clock;
using base::milliseconds;

void InitLibrary(const char* gateway) {
  static P2PCallBack callbacks{};
  base::Settings settings;
  settings.lanBroadcast = "127.0.0.1";
  settings.gatewayHost = gateway;
  base::SetSettings(settings);
  ke_p2p_set_debug_level(0);
  ke_p2p_init(&callbacks);
}

void Connect(const std::string& id) {
  const P2PHandle device = ke_p2p_create_p2phandle(nullptr, nullptr);
  ke_p2p_connect3(device, id.c_str(), "", 0);
  ke_p2p_close(device);
}

int ExitWhileConnecting(milliseconds delay) {
  InitLibrary("");
  for (int i = 0; i < 16; ++i) {
    std::thread([i] {
      for (int k = 0;; ++k) Connect("DEV" + std::to_string(i) + "_" + std::to_string(k));
    }).detach();
  }
  std::this_thread::sleep_for(delay);
  return 0;
}

// Calls ke_p2p_exit before the process exits.
int ExitAfterClosingLibrary(milliseconds delay) {
  InitLibrary(kSlowName);
  std::vector<std::thread> connectThreads;
  for (int i = 0; i < 16; ++i) connectThreads.emplace_back(Connect, "DEV" + std::to_string(i));
  std::this_thread::sleep_for(delay);
  ke_p2p_exit();
  for (std::thread& thread : connectThreads) thread.join();
  return 0;
}

struct ExitResult {
  bool hasCrashed;
  milliseconds exitTime;  // how long the process took to exit
};

ExitResult RunChild(std::string kind, int delayMs) {
  std::string delay = std::to_string(delayMs);
  char program[] = "/proc/self/exe";
  char* const arguments[] = {program, kind.data(), delay.data(), nullptr};
  const auto start = Clock::now();
  pid_t child = 0;
  int status = 1;
  if (posix_spawn(&child, program, nullptr, nullptr, arguments, environ) == 0) {
    waitpid(child, &status, 0);
  }
  const auto exitTime = std::chrono::ceil<milliseconds>(Clock::now() - start);
  return {status != 0, exitTime - milliseconds(delayMs)};
}

}  // namespace

int main(int argc, char** argv) {
  if (argc == 3) {
    const milliseconds delay(std::atoi(argv[2]));
    return argv[1] == std::string("slow") ? ExitAfterClosingLibrary(delay)
                                          : ExitWhileConnecting(delay);
  }
  const int processes = argc > 1 ? std::atoi(argv[1]) : 200;
  int crashes = 0;
  for (int i = 0; i < processes; ++i) crashes += RunChild("busy", 5 + 37 * i % 300).hasCrashed;
  const ExitResult slow = RunChild("slow", 300);
  std::printf(
      "%d of %d processes crashed\nwith a slow name server, a process took %d ms to exit%s\n",
      crashes, processes, static_cast<int>(slow.exitTime.count()),
      slow.hasCrashed ? " and crashed" : "");
  constexpr milliseconds kMaxExitTime{2500};  // the name server takes twice as long to answer
  return crashes != 0 || slow.hasCrashed || slow.exitTime > kMaxExitTime;
}
