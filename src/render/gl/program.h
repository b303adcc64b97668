#pragma once

#include "render/gl/matrix.h"
#include "render/gl/object.h"
#include "render/gl/vector.h"

// Begins every fragment shader: pictures are too large for half-precision coordinates.
#define GLSL_PRECISION                  \
  "#ifdef GL_FRAGMENT_PRECISION_HIGH\n" \
  "precision highp float;\n"            \
  "#else\n"                             \
  "precision mediump float;\n"          \
  "#endif\n"

namespace gl {

// Where every program finds its attributes.
enum Attribute : GLuint {
  kPosition,        // "vPosition"
  kCoordinate,      // "aTexCoor"
  kChangePosition,  // "vChangePosition"
};

// A linked shader program; its name is 0 when the sources don't compile or link, which the log
// tells.
class Program {
 public:
  Program(const char* vertexSource, const char* fragmentSource);

  GLuint name() const { return program_.name(); }
  void Use() const { glUseProgram(program_.name()); }

 private:
  static void Delete(GLuint program) { glDeleteProgram(program); }
  Object<Delete> program_;
};

// One uniform of a program, looked up once. It is set while its program is in use.
class Uniform {
 public:
  Uniform(const Program& program, const char* name)
      : location_(program.name() ? glGetUniformLocation(program.name(), name) : -1) {}

  void Set(int value) const { glUniform1i(location_, value); }
  void Set(float value) const { glUniform1f(location_, value); }
  void Set(Vector2<float> value) const { glUniform2f(location_, value.x, value.y); }
  void Set(const MXMatrix4& value) const { glUniformMatrix4fv(location_, 1, GL_FALSE, value.m[0]); }

 private:
  const GLint location_;
};

}  // namespace gl
