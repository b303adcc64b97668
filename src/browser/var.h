// Values that the page and the plug-in send each other.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <variant>

namespace pp {

// One value. It never changes once made, so copies are cheap and any thread may hold one.
class Var {
 public:
  Var() = default;  // undefined
  Var(bool value) : value_(value) {}
  Var(int32_t value) : value_(value) {}
  Var(double value) : value_(value) {}
  Var(const char* text) : value_(std::string(text)) {}
  Var(std::string text) : value_(std::move(text)) {}

  bool is_undefined() const { return Holds<std::monostate>(); }
  bool is_bool() const { return Holds<bool>(); }
  bool is_int() const { return Holds<int32_t>(); }
  bool is_double() const { return Holds<double>(); }
  bool is_string() const { return Holds<std::string>(); }
  bool is_dictionary() const { return Holds<Entries>(); }

  // A value of another kind reads as false, 0 or the empty string. AsInt and AsDouble take both
  // kinds of number; AsInt cuts off the fraction and stays within the range of an int.
  bool AsBool() const;
  int32_t AsInt() const;
  double AsDouble() const;
  std::string AsString() const;

 protected:
  using Entries = std::shared_ptr<const std::map<std::string, Var>>;

  template <class T>
  bool Holds() const {
    return std::holds_alternative<T>(value_);
  }

  std::variant<std::monostate, bool, int32_t, double, std::string, Entries> value_;
};

// A value that is a dictionary.
class VarDictionary : public Var {
 public:
  VarDictionary();
  explicit VarDictionary(std::map<std::string, Var> entries);
  explicit VarDictionary(const Var& value);  // empty when the value is no dictionary

  // Undefined when there is no such key.
  Var Get(const Var& key) const;

  // Changes this dictionary only, not its copies.
  void Set(const Var& key, const Var& value);

  const std::map<std::string, Var>& entries() const { return *std::get<Entries>(value_); }
};

}  // namespace pp
