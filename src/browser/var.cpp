/*
 * Reads values from a variant without throwing if the type is another one, and stores dictionaries
 * as shared constant maps. Every VarDictionary constructor stores a map, which entries() relies
 * on.
 */
#include "browser/var.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace pp {

bool Var::AsBool() const {
  const bool* value = std::get_if<bool>(&value_);
  return value && *value;
}

int32_t Var::AsInt() const {
  if (const int32_t* value = std::get_if<int32_t>(&value_)) return *value;
  const double number = AsDouble();
  // std::clamp would let NaN through, and casting that to an integer is undefined. Otherwise 2.9
  // gives 2, and 1e10 gives 2147483647.
  if (std::isnan(number)) return 0;
  using Limits = std::numeric_limits<int32_t>;
  return static_cast<int32_t>(std::clamp<double>(number, Limits::min(), Limits::max()));
}

double Var::AsDouble() const {
  if (const int32_t* value = std::get_if<int32_t>(&value_)) return *value;
  const double* value = std::get_if<double>(&value_);
  return value ? *value : 0;
}

std::string Var::AsString() const {
  const std::string* value = std::get_if<std::string>(&value_);
  return value ? *value : std::string();
}

VarDictionary::VarDictionary() : VarDictionary(std::map<std::string, Var>()) {}

VarDictionary::VarDictionary(std::map<std::string, Var> entries) {
  value_ = std::make_shared<const std::map<std::string, Var>>(std::move(entries));
}

// Starts with an empty map, so that entries() works even if the value isn't a dictionary.
VarDictionary::VarDictionary(const Var& value) : VarDictionary() {
  if (value.is_dictionary()) Var::operator=(value);
}

Var VarDictionary::Get(const Var& key) const {
  const auto found = entries().find(key.AsString());
  return found == entries().end() ? Var() : found->second;
}

void VarDictionary::Set(const Var& key, const Var& value) {
  // Copies can share the map, so Set changes a copy of it. Each call therefore takes time in
  // proportion to the number of entries.
  std::map<std::string, Var> changed = entries();
  changed.insert_or_assign(key.AsString(), value);
  value_ = std::make_shared<const std::map<std::string, Var>>(std::move(changed));
}

}  // namespace pp
