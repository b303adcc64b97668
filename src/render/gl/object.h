#pragma once

#include <GLES2/gl2.h>

#include <utility>

namespace gl {

// Owns one GL object by its name; 0 is none. It must go while its own context is current: after a
// lost context the old objects go first, before the new context has any.
template <void (*Delete)(GLuint)>
class Object {
 public:
  Object() = default;
  explicit Object(GLuint name) : name_(name) {}
  Object(Object&& other) noexcept : name_(std::exchange(other.name_, 0)) {}
  Object& operator=(Object&& other) noexcept {
    std::swap(name_, other.name_);
    return *this;
  }
  ~Object() {
    if (name_) Delete(name_);
  }

  GLuint name() const { return name_; }

 private:
  GLuint name_ = 0;
};

}  // namespace gl
