#include "plugin/page_arguments.h"

#include <cstdlib>
#include <limits>

namespace {

// Cuts off the fraction. A value outside the type's range becomes the nearest possible value. NaN
// becomes 0.
template <typename Whole>
Whole TruncateToInteger(double value) {
  using Limits = std::numeric_limits<Whole>;
  if (value != value) return 0;
  if (value >= static_cast<double>(Limits::max())) return Limits::max();
  if (value <= static_cast<double>(Limits::min())) return Limits::min();
  return static_cast<Whole>(value);
}

template <typename Whole>
Whole ReadWholeNumber(const pp::Var& value) {
  if (value.is_int()) return value.AsInt();
  return value.is_double() ? TruncateToInteger<Whole>(value.AsDouble()) : 0;
}

}  // namespace

int PageArguments::GetInteger(const char* key) const {
  return ReadWholeNumber<int>(message_.Get(key));
}

int8_t PageArguments::GetByte(const char* key) const {
  return static_cast<int8_t>(GetInteger(key));
}

int PageArguments::GetByteChannel(const char* key) const {
  const int channel = GetInteger(key);
  return channel >= 0 && channel <= std::numeric_limits<int8_t>::max() ? channel : -1;
}

float PageArguments::GetNumber(const char* key) const {
  const pp::Var value = message_.Get(key);
  if (value.is_int()) return static_cast<float>(value.AsInt());
  return value.is_double() ? static_cast<float>(value.AsDouble()) : 0;
}

std::string PageArguments::GetText(const char* key) const {
  const pp::Var value = message_.Get(key);
  return value.is_string() ? value.AsString() : std::string();
}

long PageArguments::GetConnectionHandle(const char* key) const {
  return atol(GetText(key).c_str());
}

long PageArguments::GetAnimationHandle(const char* key) const {
  return ReadWholeNumber<long>(message_.Get(key));
}
