// The arguments of a page command. An argument that is missing or has the wrong type is read as 0
// or "".
#pragma once

#include <cstdint>
#include <string>

#include "browser/api.h"

class PageArguments {
 public:
  explicit PageArguments(const pp::VarDictionary& message) : message_(message) {}

  int GetInteger(const char* key) const;  // cuts off the fraction
  int8_t GetByte(const char* key) const;  // returns the lowest 8 bits of the integer
  // Returns the number of a channel, or -1 if it isn't from 0 to 127.
  int GetByteChannel(const char* key) const;
  float GetNumber(const char* key) const;
  std::string GetText(const char* key) const;
  // Returns the handle of a connection. Pages send it as decimal text.
  long GetConnectionHandle(const char* key) const;
  // Returns the handle of an animation. Pages send it as a number.
  long GetAnimationHandle(const char* key) const;

 private:
  const pp::VarDictionary& message_;
};
