// The arguments of a page command. A missing or mistyped one reads as 0 or "".
#pragma once

#include <cstdint>
#include <string>

#include "browser/api.h"

class PageArguments {
 public:
  explicit PageArguments(const pp::VarDictionary& message) : message_(message) {}

  int Integer(const char* key) const;  // a fraction is cut off
  int8_t Byte(const char* key) const;  // an integer of which 8 bits count
  float Number(const char* key) const;
  std::string Text(const char* key) const;
  long Handle(const char* key) const;           // a connection, as decimal text
  long AnimationHandle(const char* key) const;  // a number of full width

 private:
  const pp::VarDictionary& message_;
};
