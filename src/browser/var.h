// Values that the page and the plug-in send each other.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <variant>

namespace pp {

// A value of one of several types. It never changes after it has been created, so it can be copied
// cheaply and used on any thread.
class Var {
 public:
  Var() = default;  // undefined
  Var(bool value) : value_(value) {}
  Var(int32_t value) : value_(value) {}
  Var(double value) : value_(value) {}
  Var(const char* text) : value_(std::string(text)) {}
  Var(std::string text) : value_(std::move(text)) {}

  bool is_undefined() const { return HasType<std::monostate>(); }
  bool is_bool() const { return HasType<bool>(); }
  bool is_int() const { return HasType<int32_t>(); }
  bool is_double() const { return HasType<double>(); }
  bool is_string() const { return HasType<std::string>(); }
  bool is_dictionary() const { return HasType<Entries>(); }

  // These functions return the value. If the value has another type, they return false, 0 or an
  // empty string. AsInt and AsDouble accept both types of numbers. AsInt cuts off the fraction and
  // limits the result to the range of int32_t.
  bool AsBool() const;
  int32_t AsInt() const;
  double AsDouble() const;
  std::string AsString() const;

 protected:
  using Entries = std::shared_ptr<const std::map<std::string, Var>>;

  template <class T>
  bool HasType() const {
    return std::holds_alternative<T>(value_);
  }

  std::variant<std::monostate, bool, int32_t, double, std::string, Entries> value_;
};

// A set of named values, like a JSON object.
class VarDictionary : public Var {
 public:
  VarDictionary();
  explicit VarDictionary(std::map<std::string, Var> entries);
  explicit VarDictionary(const Var& value);  // becomes empty if the value isn't a dictionary

  // Returns the value for this key, or an undefined value if the dictionary doesn't have the key.
  Var Get(const Var& key) const;

  // Adds or replaces an entry. Existing copies of this dictionary don't change.
  void Set(const Var& key, const Var& value);

  const std::map<std::string, Var>& entries() const { return *std::get<Entries>(value_); }
};

}  // namespace pp
