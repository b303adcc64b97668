/*
 * Redirects standard error into a pipe to check what the log writes there, and that logging goes
 * on when the pipe is full or its reader is gone. Each test creates its ConsoleReader first, and
 * the destructor restores the real standard error.
 */
#include "base/log.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "base/socket.h"

namespace {

// Simulates another program that reads this program's standard error through a pipe. It reads only
// when the test calls Read.
class ConsoleReader {
 public:
  ConsoleReader() {
    int pipeEnds[2];
    if (pipe2(pipeEnds, O_CLOEXEC) != 0) return;
    reader_ = base::Socket(pipeEnds[0]);
    fcntl(reader_.fd(), F_SETFL, O_NONBLOCK);
    dup2(pipeEnds[1], STDERR_FILENO);
    close(pipeEnds[1]);
  }
  ~ConsoleReader() { dup2(originalStderr_.fd(), STDERR_FILENO); }

  std::string Read() {
    std::string text(1 << 20, '\0');
    // The pipe is non-blocking, so read returns -1 when it is empty; this becomes an empty string.
    text.resize(std::max<ssize_t>(read(reader_.fd(), text.data(), text.size()), 0));
    return text;
  }
  void Close() { reader_ = {}; }

 private:
  // Initialized before the constructor's body redirects standard error, so it refers to the
  // original.
  const base::Socket originalStderr_{dup(STDERR_FILENO)};
  base::Socket reader_;
};

TEST(Log, DoesNotBlockWhileNobodyReadsStandardError) {
  ConsoleReader console;
  base::Log log([](int) { return std::string("> "); });
  // These lines take more than 300,000 bytes, far more than a Linux pipe holds by default.
  for (int i = 0; i < 10'000; ++i) log(base::kLogStart, "line %d of many that nobody reads", i);
  const std::string lines = console.Read();
  EXPECT_EQ(lines.substr(0, 9), "> line 0 ");
  EXPECT_EQ(lines.back(), '\n');
  log(base::kLogStart, "here again");
  EXPECT_EQ(console.Read(), "> here again\n");
  console.Close();
  // Nobody can read the pipe now. The test passes if this call returns and the process survives.
  log(base::kLogStart, "a line for nobody");
}

TEST(Log, ConsoleThresholdAppliesToAllLogs) {
  ConsoleReader console;
  base::Log log([](int level) { return std::to_string(level); });
  const auto logAndRead = [&] {
    for (const int level : {base::kLogError, base::kLogResult, base::kLogDetail}) log(level, " ");
    return console.Read();
  };
  base::SetConsoleLogLevel(base::kLogResult);
  EXPECT_EQ(logAndRead(), "0 \n2 \n");
  base::SetConsoleLogLevel(0);
  // Errors have level 0, yet a threshold of 0 silences them too.
  EXPECT_EQ(logAndRead(), "");
  base::SetConsoleLogLevel(base::kLogTrace);
  EXPECT_EQ(logAndRead(), "0 \n2 \n3 \n");
}

}  // namespace
