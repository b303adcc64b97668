// The arguments of a page command. An argument that is missing or has the wrong type is read as 0
// or "".
#pragma once

#include <cstdint>
#include <string>

#include "browser/api.h"

class PageArguments {
 public:
  explicit PageArguments(const pp::VarDictionary& message) : message_(message) {}

  int Integer(const char* key) const;  // returns the number without its fraction
  int8_t Byte(const char* key) const;  // uses only the lowest 8 bits of the integer
  float Number(const char* key) const;
  std::string Text(const char* key) const;
  // The handle of a connection, which pages send as decimal text.
  long Handle(const char* key) const;
  // The handle of an animation, which pages send as a number.
  long AnimationHandle(const char* key) const;

 private:
  const pp::VarDictionary& message_;
};
