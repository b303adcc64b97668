#include "base/http_answer.h"

#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>

#include "base/socket.h"
#include "base/text_format.h"

namespace base {

std::optional<HttpAnswer> ReadHttpHead(std::string_view received) {
  // The first empty line ends the headers. Its kind ("\r\n" or "\n") must be found first, because
  // the body can contain empty lines of the other kind.
  const bool hasCr = received.find("\r\n\r\n") < received.find("\n\n");
  const std::string_view emptyLine = hasCr ? "\r\n\r\n" : "\n\n";
  const size_t end = received.find(emptyLine);
  if (end == received.npos) return std::nullopt;
  const std::string head = LowerCase(received.substr(0, end));

  HttpAnswer answer{.bodyStart = end + emptyLine.size()};
  answer.status = std::atoi(head.c_str() + std::min(head.find(' '), head.size()));
  constexpr std::string_view kLength = "\ncontent-length:";
  if (const size_t field = head.find(kLength); field != head.npos) {
    answer.length = std::strtoul(&head[field + kLength.size()], nullptr, 10);
  }
  return answer;
}

std::string ReceiveHttp(int fd, size_t longest, Clock::time_point deadline,
                        const std::atomic<bool>* stop) {
  constexpr milliseconds kLook{50};
  std::string received;
  while (received.size() < longest && Clock::now() < deadline && !(stop && *stop)) {
    if (!WaitReadable(fd, kLook)) continue;
    std::array<char, 4096> piece;
    const size_t room = std::min(piece.size(), longest - received.size());
    const ssize_t count = recv(fd, piece.data(), room, 0);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) break;
    received.append(piece.data(), count);
    const auto answer = ReadHttpHead(received);
    if (answer && answer->IsWhole(received)) break;
  }
  return received;
}

}  // namespace base
