#include "connection/answer_joiner.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace connection {
namespace {

using namespace std::chrono_literals;

// An answer ends with its last fragment. If no fragment completes the answer, it ends after a
// second.
TEST(AnswerJoiner, DetectsTheEndOfEachAnswer) {
  const struct {
    std::vector<std::string> fragments;
    bool isComplete;
  } kAnswers[] = {
      {{"busy"}, true},
      {{" {}"}, true},
      {{"{\"a\":", "[1,", "2]}"}, true},
      {{"{\"a\":\"}\\\"", "\"}"}, true},
      {{"{\"a\":\"half"}, false},
      {{"[1,", "2"}, false},
      {{"{\"a\":\"\xD5\x5C\"}"}, false},  // GBK: the last byte of this character is a backslash
      {{"{" + std::string(1'000'000, ' ')}, true},
  };
  const base::Clock::time_point start;
  for (const auto& [fragments, isComplete] : kAnswers) {
    AnswerJoiner joiner;
    int vcon = 0, otherVcon = 0;
    std::string text;
    std::optional<std::string> answer;
    for (const std::string& fragment : fragments) {
      EXPECT_FALSE(answer) << text;
      text += fragment;
      answer = joiner.JoinAnswerFragment(&vcon, fragment, start);
      joiner.JoinAnswerFragment(&otherVcon, "{", start + 1ms);
    }
    EXPECT_EQ(answer.has_value(), isComplete) << text;
    EXPECT_TRUE(joiner.TakeOverduePartialAnswers(start + 999ms).empty());
    const auto partialAnswers = joiner.TakeOverduePartialAnswers(start + 1s);
    ASSERT_EQ(partialAnswers.size(), isComplete ? 0 : 1) << text;
    EXPECT_EQ(isComplete ? *answer : partialAnswers[0].text, text);
  }
}

}  // namespace
}  // namespace connection
