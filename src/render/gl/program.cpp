#include "render/gl/program.h"

#include <string>

#include "base/log.h"

namespace gl {
namespace {

void DeleteShader(GLuint shader) {
  glDeleteShader(shader);
}
using Shader = Object<DeleteShader>;

// What the driver says of a shader or a program.
std::string Messages(GLuint name, decltype(glGetShaderiv) getParameter,
                     decltype(glGetShaderInfoLog) getLog) {
  GLint length = 0;
  getParameter(name, GL_INFO_LOG_LENGTH, &length);
  std::string messages(length, '\0');
  getLog(name, length, nullptr, messages.data());
  return messages;
}

Shader Compile(GLenum type, const char* source) {
  Shader shader(glCreateShader(type));
  glShaderSource(shader.name(), 1, &source, nullptr);
  glCompileShader(shader.name());
  GLint compiled = GL_FALSE;
  glGetShaderiv(shader.name(), GL_COMPILE_STATUS, &compiled);
  if (compiled) return shader;
  base::pluginLog(base::kLogResult, "Error compiling shader:\n%s",
                  Messages(shader.name(), glGetShaderiv, glGetShaderInfoLog).c_str());
  return {};
}

}  // namespace

Program::Program(const char* vertexSource, const char* fragmentSource) {
  const Shader vertexShader = Compile(GL_VERTEX_SHADER, vertexSource);
  const Shader fragmentShader = Compile(GL_FRAGMENT_SHADER, fragmentSource);
  if (!vertexShader.name() || !fragmentShader.name()) return;

  Object<Delete> program(glCreateProgram());
  glAttachShader(program.name(), vertexShader.name());
  glAttachShader(program.name(), fragmentShader.name());
  glBindAttribLocation(program.name(), kPosition, "vPosition");
  glBindAttribLocation(program.name(), kCoordinate, "aTexCoor");
  glBindAttribLocation(program.name(), kChangePosition, "vChangePosition");
  glLinkProgram(program.name());
  GLint linked = GL_FALSE;
  glGetProgramiv(program.name(), GL_LINK_STATUS, &linked);
  if (linked) {
    program_ = std::move(program);
  } else {
    base::pluginLog(base::kLogResult, "Error linking program:\n%s",
                    Messages(program.name(), glGetProgramiv, glGetProgramInfoLog).c_str());
  }
}

}  // namespace gl
