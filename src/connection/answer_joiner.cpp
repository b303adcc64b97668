#include "connection/answer_joiner.h"

#include <algorithm>
#include <utility>

using base::Clock;

namespace connection {
namespace {

bool IsCompleteAnswer(std::string_view answer) {
  const size_t begin = std::min(answer.find_first_not_of(" \t\r\n"), answer.size());
  if (begin == answer.size() || (answer[begin] != '{' && answer[begin] != '[')) return true;
  int openBrackets = 0;
  bool isInString = false;
  for (size_t i = begin; i < answer.size(); ++i) {
    const char c = answer[i];
    if (c == '\0') return true;
    if (c == '"') isInString = !isInString;
    if (isInString) {
      if (c == '\\') ++i;
    } else if (c == '{' || c == '[') {
      ++openBrackets;
    } else if ((c == '}' || c == ']') && --openBrackets == 0) {
      return true;
    }
  }
  return false;
}

}  // namespace

std::optional<std::string> AnswerJoiner::JoinAnswerFragment(void* dataChannel,
                                                            std::string_view fragment,
                                                            Clock::time_point now) {
  constexpr size_t kMaxSize = 1'000'000;
  const std::lock_guard lock(mutex_);
  PartialAnswer& answer = partialAnswers_[dataChannel];
  answer.text += fragment;
  answer.lastFragmentTime = now;
  if (!IsCompleteAnswer(answer.text) && answer.text.size() < kMaxSize) return std::nullopt;
  return std::move(partialAnswers_.extract(dataChannel).mapped().text);
}

std::optional<std::string> AnswerJoiner::TakePartialAnswer(void* dataChannel) {
  const std::lock_guard lock(mutex_);
  auto answer = partialAnswers_.extract(dataChannel);
  if (!answer) return std::nullopt;
  return std::move(answer.mapped().text);
}

std::vector<AnswerJoiner::Answer> AnswerJoiner::TakeOverduePartialAnswers(Clock::time_point now) {
  std::vector<Answer> unfinished;
  const std::lock_guard lock(mutex_);
  std::erase_if(partialAnswers_, [&](auto& each) {
    auto& [vcon, answer] = each;
    if (now - answer.lastFragmentTime < kFragmentTimeout) return false;
    unfinished.push_back({vcon, std::move(answer.text)});
    return true;
  });
  return unfinished;
}

}  // namespace connection
