#pragma once

#include <array>
#include <string>

#include "render/gl/matrix.h"
#include "render/gl/object.h"
#include "render/gl/picture.h"
#include "render/gl/vector.h"

// Every fragment shader must begin with this text. It selects high precision if the GPU supports
// it, because medium precision isn't enough for coordinates in a large picture.
#define GLSL_PRECISION                  \
  "#ifdef GL_FRAGMENT_PRECISION_HIGH\n" \
  "precision highp float;\n"            \
  "#else\n"                             \
  "precision mediump float;\n"          \
  "#endif\n"

namespace gl {

// The locations of the vertex attributes. They are the same in all shader programs.
enum Attribute : GLuint {
  kPosition,        // "vPosition"
  kCoordinate,      // "aTexCoor"
  kChangePosition,  // "vChangePosition"
};

// Adds the function "vec4 colourAt(vec2 c)" to the source of a fragment shader, and returns the
// complete source. colourAt returns the picture's colour at the coordinate c, which goes from 0 to
// 1.
std::string AddPictureSampling(const std::string& fragmentShader);

// A shader program. It has a variant for each way in which a picture can be stored: in one, two or
// three textures. Variants for several textures are built when they are first needed.
class Program {
 public:
  Program(std::string vertexSource, std::string fragmentSource);
  Program(const Program&) = delete;
  Program& operator=(const Program&) = delete;

  // Returns the GL name of the variant that was used last. Returns 0 if its sources don't compile
  // or link; the errors are in the log.
  GLuint name() const { return variants_[currentVariant_].program.name(); }

  // Prepares OpenGL to draw this picture: selects the right variant of the program and binds the
  // picture's textures. Returns false if the variant couldn't be built.
  bool PrepareToDraw(const Picture& picture = {});

 private:
  friend class Uniform;
  static void Delete(GLuint program) { glDeleteProgram(program); }

  struct Variant {
    bool tried = false;
    Object<Delete> program;
    GLint toRgb = -1, parts = -1, lastColumns = -1;
  };
  void BuildProgramVariant(int textureCount);
  void UploadPlaneUniforms(const Picture& picture) const;

  const std::string vertexSource_;
  const std::string fragmentSource_;
  Variant variants_[3];  // the variant for pictures in n textures is at index n - 1
  int currentVariant_ = 0;
};

// A uniform of a shader program. Its value can be set only while the program is in use.
class Uniform {
 public:
  Uniform(const Program& program, const char* name) : program_(program), name_(name) {}

  void UploadToShader(int value) const { glUniform1i(GetUniformLocation(), value); }
  void UploadToShader(float value) const { glUniform1f(GetUniformLocation(), value); }
  void UploadToShader(Vector2<float> value) const {
    glUniform2f(GetUniformLocation(), value.x, value.y);
  }
  void UploadToShader(const MXMatrix4& value) const {
    glUniformMatrix4fv(GetUniformLocation(), 1, GL_FALSE, value.m[0]);
  }

 private:
  GLint GetUniformLocation() const;

  static constexpr GLint kNotLookedUp = -2;
  const Program& program_;
  const char* const name_;
  // The uniform's location in each variant of the program. Each location is looked up when it is
  // first needed.
  mutable std::array<GLint, 3> locations_ = {kNotLookedUp, kNotLookedUp, kNotLookedUp};
};

}  // namespace gl
