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

void Start(const char* gateway) {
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

int EndWhileConnecting(milliseconds after) {
  Start("");
  for (int i = 0; i < 16; ++i) {
    std::thread([i] {
      for (int k = 0;; ++k) Connect("DEV" + std::to_string(i) + "_" + std::to_string(k));
    }).detach();
  }
  std::this_thread::sleep_for(after);
  return 0;
}

// Calls ke_p2p_exit before the process exits.
int EndAfterTheLibrary(milliseconds after) {
  Start(kSlowName);
  std::vector<std::thread> connecting;
  for (int i = 0; i < 16; ++i) connecting.emplace_back(Connect, "DEV" + std::to_string(i));
  std::this_thread::sleep_for(after);
  ke_p2p_exit();
  for (std::thread& thread : connecting) thread.join();
  return 0;
}

struct End {
  bool isCrash;
  milliseconds time;  // how long the process took to exit
};

End RunChild(std::string kind, int afterMs) {
  std::string after = std::to_string(afterMs);
  char self[] = "/proc/self/exe";
  char* const arguments[] = {self, kind.data(), after.data(), nullptr};
  const auto start = Clock::now();
  pid_t child = 0;
  int status = 1;
  if (posix_spawn(&child, self, nullptr, nullptr, arguments, environ) == 0) {
    waitpid(child, &status, 0);
  }
  const auto time = std::chrono::ceil<milliseconds>(Clock::now() - start);
  return {status != 0, time - milliseconds(afterMs)};
}

}  // namespace

int main(int count, char** arguments) {
  if (count == 3) {
    const milliseconds after(std::atoi(arguments[2]));
    return arguments[1] == std::string("slow") ? EndAfterTheLibrary(after)
                                               : EndWhileConnecting(after);
  }
  const int ends = count > 1 ? std::atoi(arguments[1]) : 200;
  int crashes = 0;
  for (int i = 0; i < ends; ++i) crashes += RunChild("busy", 5 + 37 * i % 300).isCrash;
  const End slow = RunChild("slow", 300);
  std::printf("%d of %d ends crashed\nwith a slow name server an end took %d ms%s\n", crashes, ends,
              static_cast<int>(slow.time.count()), slow.isCrash ? " and crashed" : "");
  constexpr milliseconds kAtOnce{2500};  // the name server takes twice as long to answer
  return crashes != 0 || slow.isCrash || slow.time > kAtOnce;
}
