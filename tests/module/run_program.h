#pragma once

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

// Runs a command, waits until it ends and returns its exit code.
inline int RunProgram(char** command) {
  pid_t child = 0;
  int status = 0;
  if (posix_spawnp(&child, command[0], nullptr, nullptr, command, environ) != 0) return 1;
  waitpid(child, &status, 0);
  return WIFEXITED(status) ? WEXITSTATUS(status) : 1;
}
