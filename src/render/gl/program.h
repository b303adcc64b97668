#pragma once

#include <array>
#include <string>

#include "render/gl/matrix.h"
#include "render/gl/object.h"
#include "render/gl/picture.h"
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

// The source of a fragment shader that shows a picture. The rest of it, given here, finds the
// picture's colour at a place with "vec4 colourAt(vec2 c)", whatever textures the picture lies in.
std::string PictureShader(const std::string& rest);

// A shader program. For pictures in planes it is built once more, when the first one comes.
class Program {
 public:
  Program(std::string vertexSource, std::string fragmentSource);
  Program(const Program&) = delete;
  Program& operator=(const Program&) = delete;

  // Of what is in use; 0 when the sources don't compile or link, which the log tells.
  GLuint name() const { return builds_[build_].program.name(); }

  // For this picture, whose textures it binds to the units from 0 on; unit 0 is active afterwards.
  // False when there is nothing to use.
  bool Use(const Picture& picture = {});

 private:
  friend class Uniform;
  static void Delete(GLuint program) { glDeleteProgram(program); }

  struct Build {
    bool tried = false;
    Object<Delete> program;
    GLint toRgb = -1, parts = -1, lastColumns = -1;
  };
  void Make(int planes);
  void LoadPlanes(const Picture& picture) const;

  const std::string vertexSource_;
  const std::string fragmentSource_;
  Build builds_[3];  // by the number of the picture's textures, from 1
  int build_ = 0;
};

// One uniform of a program. It is set while its program is in use.
class Uniform {
 public:
  Uniform(const Program& program, const char* name) : program_(program), name_(name) {}

  void Set(int value) const { glUniform1i(Location(), value); }
  void Set(float value) const { glUniform1f(Location(), value); }
  void Set(Vector2<float> value) const { glUniform2f(Location(), value.x, value.y); }
  void Set(const MXMatrix4& value) const {
    glUniformMatrix4fv(Location(), 1, GL_FALSE, value.m[0]);
  }

 private:
  GLint Location() const;

  static constexpr GLint kUnknown = -2;
  const Program& program_;
  const char* const name_;
  mutable std::array<GLint, 3> locations_ = {kUnknown, kUnknown, kUnknown};  // looked up once
};

}  // namespace gl
