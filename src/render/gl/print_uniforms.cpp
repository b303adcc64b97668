/*
 * Asks OpenGL for the active uniforms of a program by index, looks up the name of each type in a
 * table and prints one row per uniform.
 */
#include "render/gl/print_uniforms.h"

#include <algorithm>
#include <cstdio>
#include <iterator>

namespace {

struct Type {
  GLenum type;
  const char* name;
};

constexpr Type kTypes[] = {
    {GL_INVALID_ENUM, "invalid"},
    {GL_FLOAT, "float"},
    {GL_FLOAT_VEC2, "vec2"},
    {GL_FLOAT_VEC3, "vec3"},
    {GL_FLOAT_VEC4, "vec4"},
    {GL_INT, "int"},
    {GL_INT_VEC2, "ivec2"},
    {GL_INT_VEC3, "ivec3"},
    {GL_INT_VEC4, "ivec4"},
    {GL_UNSIGNED_INT, "unsigned int"},
    {GL_BOOL, "bool"},
    {GL_BOOL_VEC2, "bvec2"},
    {GL_BOOL_VEC3, "bvec3"},
    {GL_BOOL_VEC4, "bvec4"},
    {GL_FLOAT_MAT2, "mat2"},
    {GL_FLOAT_MAT3, "mat3"},
    {GL_FLOAT_MAT4, "mat4"},
    {GL_SAMPLER_2D, "sampler2D"},
    {GL_SAMPLER_CUBE, "samplerCube"},
};

}  // namespace

void GLSL_print_uniforms(GLuint program) {
  // Stays 0 if OpenGL rejects the program, so that only the blank line is printed.
  GLint count = 0;
  glGetProgramiv(program, GL_ACTIVE_UNIFORMS, &count);
  for (GLint i = 0; i < count; i++) {
    char name[256] = "";
    GLint size = 0;
    // Keeps this value if glGetActiveUniform fails. The row then shows the type "invalid".
    GLenum type = GL_INVALID_ENUM;
    glGetActiveUniform(program, i, sizeof(name), nullptr, &size, &type, name);
    const auto known = std::ranges::find(kTypes, type, &Type::type);
    // Types that the table lacks are left out, so the printed indices can have gaps.
    if (known == std::end(kTypes)) continue;
    std::printf("Uniform %d (loc=%d):\t%20s %-20s", i, glGetUniformLocation(program, name),
                known->name, name);
    if (size > 1) std::printf(" <Size: %d>", size);
    std::printf("\n");
  }
  std::printf("\n");
}
