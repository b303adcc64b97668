/*
 * Parses the headers of HTTP responses and checks where the body starts and when it is complete.
 */
#include "base/http_response.h"

#include <gtest/gtest.h>

#include <string>

namespace base {

TEST(HttpResponse, IsCompleteOnceContentLengthIsReached) {
  struct Case {
    std::string headers, body;
    bool isComplete;
  };
  // Header names match in any case, and lines may end with a bare newline. Blank lines in a body
  // don't move its start. Without a usable length, a body never counts as complete.
  const Case cases[] = {
      {"HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\n", "abcd", true},
      {"HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\n", "abc", false},
      {"HTTP/1.1 200 OK\r\ncontent-length: 4\r\n\r\n", "a\n\nb", true},
      {"HTTP/1.1 200 OK\nContent-Length: 5\n\n", "\r\n\r\na", true},
      {"HTTP/1.1 200 OK\r\nContent-Length: -1\r\n\r\n", "abc", false},
      {"HTTP/1.1 200 OK\r\n\r\n", "abc", false},
  };
  for (const auto& [headers, body, isComplete] : cases) {
    const auto response = ParseHttpHeaders(headers + body);
    ASSERT_TRUE(response) << headers;
    EXPECT_EQ(response->status, 200) << headers;
    EXPECT_EQ(response->bodyStart, headers.size()) << headers;
    EXPECT_EQ(response->IsBodyComplete(headers + body), isComplete) << headers << body;
    // Without the last newline, the headers haven't ended yet.
    EXPECT_FALSE(ParseHttpHeaders(headers.substr(0, headers.size() - 1))) << headers;
  }
}

}  // namespace base
