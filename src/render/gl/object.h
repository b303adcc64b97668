#pragma once

#include <GLES2/gl2.h>

#include <utility>

namespace gl {

// Owns a GL object, such as a texture or a buffer, and deletes it at the end. The name is the
// number that OpenGL gives the object; 0 means that there is no object.
//
// Destroy it only while the context in which the GL object was created is current. If that context
// has been lost, destroy the old objects before you create any in the new context, which may give
// new objects the same names.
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
