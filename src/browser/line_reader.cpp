/*
 * Splits input into lines on a separate thread, which puts them in a queue under mutex_ for the
 * main loop's thread to take. The reading thread sleeps in poll on both the input and an eventfd,
 * so that the destructor can wake and join it even when no input arrives.
 */
#include "browser/line_reader.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "browser/main_loop.h"

namespace browser {

LineReader::LineReader(int descriptor)
    : stopEvent_(eventfd(0, EFD_CLOEXEC)), thread_([this, descriptor] { ReadLines(descriptor); }) {}

LineReader::~LineReader() {
  eventfd_write(stopEvent_, 1);
  thread_.join();
  close(stopEvent_);
}

bool LineReader::HasLine() {
  const std::lock_guard lock(mutex_);
  return !lines_.empty();
}

std::string LineReader::TakeLine() {
  const std::lock_guard lock(mutex_);
  std::string line = std::move(lines_.front());
  lines_.pop_front();
  return line;
}

bool LineReader::IsAtEnd() {
  const std::lock_guard lock(mutex_);
  return ended_ && lines_.empty();
}

void LineReader::ReadLines(int descriptor) {
  std::string pending;
  bool ended = false;
  while (!ended) {
    pollfd ready[] = {{descriptor, POLLIN, 0}, {stopEvent_, POLLIN, 0}};
    if (poll(ready, 2, -1) < 0 && errno == EINTR) continue;
    if (ready[1].revents) return;

    char block[4096];
    const ssize_t size = read(descriptor, block, sizeof(block));
    ended = size <= 0;
    pending.append(block, ended ? 0 : size);
    // Completes a last line that has no newline: input that ends right after "cd" still yields the
    // line "cd".
    if (ended && !pending.empty()) pending += '\n';

    const std::lock_guard lock(mutex_);
    ended_ = ended;
    size_t start = 0;
    for (size_t end; (end = pending.find('\n', start)) != std::string::npos; start = end + 1) {
      lines_.push_back(pending.substr(start, end - start));
    }
    pending.erase(0, start);
    // The empty task only wakes the main loop, so that a waiting condition is checked again.
    mainLoop().Post([] {});
  }
}

}  // namespace browser
