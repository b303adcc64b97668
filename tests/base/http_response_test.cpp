#include "base/http_response.h"

#include <gtest/gtest.h>

#include <string>

namespace base {

TEST(HttpResponse, IsCompleteOnceContentLengthIsReached) {
  struct Case {
    std::string head, body;
    bool isWhole;
  };
  const Case cases[] = {
      {"HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\n", "abcd", true},
      {"HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\n", "abc", false},
      {"HTTP/1.1 200 OK\r\ncontent-length: 4\r\n\r\n", "a\n\nb", true},
      {"HTTP/1.1 200 OK\nContent-Length: 5\n\n", "\r\n\r\na", true},
      {"HTTP/1.1 200 OK\r\nContent-Length: -1\r\n\r\n", "abc", false},
      {"HTTP/1.1 200 OK\r\n\r\n", "abc", false},
  };
  for (const auto& [head, body, isWhole] : cases) {
    const auto answer = ParseHttpHeaders(head + body);
    ASSERT_TRUE(answer) << head;
    EXPECT_EQ(answer->status, 200) << head;
    EXPECT_EQ(answer->bodyStart, head.size()) << head;
    EXPECT_EQ(answer->IsBodyComplete(head + body), isWhole) << head << body;
    EXPECT_FALSE(ParseHttpHeaders(head.substr(0, head.size() - 1))) << head;
  }
}

}  // namespace base
