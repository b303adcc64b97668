#include "base/http_response.h"

#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>

#include "base/socket.h"
#include "base/text_format.h"

namespace base {

std::optional<HttpResponse> ParseHttpHeaders(std::string_view received) {
  // The headers end with an empty line. Servers end lines with "\r\n" or with "\n". Find out which
  // comes first, because the body may contain the other kind of empty line.
  const bool hasCr = received.find("\r\n\r\n") < received.find("\n\n");
  const std::string_view emptyLine = hasCr ? "\r\n\r\n" : "\n\n";
  const size_t end = received.find(emptyLine);
  if (end == received.npos) return std::nullopt;
  const std::string head = ToLowerCase(received.substr(0, end));

  HttpResponse response{.bodyStart = end + emptyLine.size()};
  response.status = std::atoi(head.c_str() + std::min(head.find(' '), head.size()));
  constexpr std::string_view kLength = "\ncontent-length:";
  if (const size_t field = head.find(kLength); field != head.npos) {
    response.contentLength = std::strtoul(&head[field + kLength.size()], nullptr, 10);
  }
  return response;
}

std::string ReceiveHttpResponse(int fd, size_t maxSize, Clock::time_point deadline,
                                const std::atomic<bool>* stop) {
  constexpr milliseconds kPollInterval{50};
  std::string received;
  while (received.size() < maxSize && Clock::now() < deadline && !(stop && *stop)) {
    if (!WaitUntilReadable(fd, kPollInterval)) continue;
    std::array<char, 4096> chunk;
    const size_t freeSpace = std::min(chunk.size(), maxSize - received.size());
    const ssize_t count = recv(fd, chunk.data(), freeSpace, 0);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) break;
    received.append(chunk.data(), count);
    const auto response = ParseHttpHeaders(received);
    if (response && response->IsBodyComplete(received)) break;
  }
  return received;
}

}  // namespace base
