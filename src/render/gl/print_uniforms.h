#pragma once

#include <GLES2/gl2.h>

// Lists a linked program's uniforms on standard output: index, location, type, name and, of arrays,
// the size.
void GLSL_print_uniforms(GLuint program);
