#pragma once

#include <GLES2/gl2.h>

#include <utility>

namespace gl {

// Owns a GL object, such as a texture or a buffer, and deletes it in the destructor. name() returns
// the object's number in OpenGL, or 0 if there is no object.
//
// Destroy an Object only while its GL context is current. After a context loss, destroy all old
// Objects before you create new ones, which may get the same numbers.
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
