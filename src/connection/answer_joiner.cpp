#include "connection/answer_joiner.h"

#include <algorithm>
#include <utility>

using base::Clock;

namespace connection {
namespace {

bool IsWhole(std::string_view answer) {
  const size_t begin = std::min(answer.find_first_not_of(" \t\r\n"), answer.size());
  if (begin == answer.size() || (answer[begin] != '{' && answer[begin] != '[')) return true;
  int open = 0;
  bool isInText = false;
  for (size_t i = begin; i < answer.size(); ++i) {
    const char c = answer[i];
    if (c == '\0') return true;
    if (c == '"') isInText = !isInText;
    if (isInText) {
      if (c == '\\') ++i;
    } else if (c == '{' || c == '[') {
      ++open;
    } else if ((c == '}' || c == ']') && --open == 0) {
      return true;
    }
  }
  return false;
}

}  // namespace

std::optional<std::string> AnswerJoiner::Add(void* vcon, std::string_view piece,
                                             Clock::time_point now) {
  constexpr size_t kLongest = 1'000'000;
  const std::lock_guard lock(mutex_);
  Begun& answer = begun_[vcon];
  answer.text += piece;
  answer.last = now;
  if (!IsWhole(answer.text) && answer.text.size() < kLongest) return std::nullopt;
  return std::move(begun_.extract(vcon).mapped().text);
}

std::optional<std::string> AnswerJoiner::End(void* vcon) {
  const std::lock_guard lock(mutex_);
  auto answer = begun_.extract(vcon);
  if (!answer) return std::nullopt;
  return std::move(answer.mapped().text);
}

std::vector<AnswerJoiner::Answer> AnswerJoiner::TakeUnfinished(Clock::time_point now) {
  std::vector<Answer> unfinished;
  const std::lock_guard lock(mutex_);
  std::erase_if(begun_, [&](auto& each) {
    auto& [vcon, answer] = each;
    if (now - answer.last < kPatience) return false;
    unfinished.push_back({vcon, std::move(answer.text)});
    return true;
  });
  return unfinished;
}

}  // namespace connection
