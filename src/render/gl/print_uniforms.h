#pragma once

#include <GLES2/gl2.h>

// Prints the uniforms of a linked program to standard output: the index, location, type and name of
// each, and the size of arrays.
void GLSL_print_uniforms(GLuint program);
