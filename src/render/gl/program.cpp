/*
 * Builds shader programs that can draw a picture from one, two or three textures, and binds them
 * together with the picture. The variants share the same sources: a PLANES definition in front of
 * the fragment shader selects how colourAt reads the picture. PrepareToDraw chooses the variant by
 * the number of textures, builds it if necessary and puts it in use. Uniforms look up their
 * location in the variant chosen last, so their values must be uploaded after PrepareToDraw.
 */
#include "render/gl/program.h"

#include <utility>

#include "base/log.h"

namespace gl {
namespace {

void DeleteShader(GLuint shader) {
  glDeleteShader(shader);
}
using Shader = Object<DeleteShader>;

// Returns the driver's error messages about a shader or a program.
std::string Messages(GLuint name, decltype(glGetShaderiv) getParameter,
                     decltype(glGetShaderInfoLog) getLog) {
  // The length includes the terminating zero, so the string ends with an extra zero character. The
  // callers print it with c_str(), which stops there.
  GLint length = 0;
  getParameter(name, GL_INFO_LOG_LENGTH, &length);
  std::string messages(length, '\0');
  getLog(name, length, nullptr, messages.data());
  return messages;
}

// Returns an object with the name 0 if the source doesn't compile, which BuildProgramVariant
// checks.
Shader Compile(GLenum type, const std::string& source) {
  Shader shader(glCreateShader(type));
  const char* const text = source.c_str();
  glShaderSource(shader.name(), 1, &text, nullptr);
  glCompileShader(shader.name());
  GLint compiled = GL_FALSE;
  glGetShaderiv(shader.name(), GL_COMPILE_STATUS, &compiled);
  if (compiled) return shader;
  base::pluginLog(base::kLogResult, "Error compiling shader:\n%s",
                  Messages(shader.name(), glGetShaderiv, glGetShaderInfoLog).c_str());
  base::pluginLog(base::kLogResult, "error load %s shader:%d",
                  type == GL_VERTEX_SHADER ? "segment" : "fragment", glGetError());
  return {};
}

// The min() calls keep linear filtering from mixing padding into the right edge. With 1900 visible
// of 1920 columns, luma is read no further than 1899.5 / 1920, the middle of the last visible
// column. The swizzle .ra fits GL_LUMINANCE_ALPHA textures, which deliver the first byte as red
// and the second as alpha.
const char kPictureFunction[] = GLSL_PRECISION R"(
#ifdef PLANES
uniform sampler2D s_texture_y;
#if PLANES == 2
uniform sampler2D s_texture_cbcr;
#else
uniform sampler2D s_texture_u;
uniform sampler2D s_texture_v;
#endif
uniform mat4 toRgb;
uniform vec3 parts;
uniform vec2 lastColumns;

vec4 colourAt(vec2 c) {
  vec2 bright = vec2(min(c.x * parts.x, lastColumns.x), c.y);
  vec2 colour = vec2(min(c.x * parts.y, lastColumns.y), c.y * parts.z);
#if PLANES == 2
  vec2 uv = texture2D(s_texture_cbcr, colour).ra;
#else
  vec2 uv = vec2(texture2D(s_texture_u, colour).r, texture2D(s_texture_v, colour).r);
#endif
  vec4 rgb = toRgb * vec4(texture2D(s_texture_y, bright).r, uv, 1.0);
  return vec4(clamp(rgb.rgb, 0.0, 1.0), 1.0);
}
#else
uniform sampler2D sTexture;

vec4 colourAt(vec2 c) {
  return texture2D(sTexture, c);
}
#endif
)";

// Returns the matrix that converts the vector (luma, U, V, 1) to red, green and blue.
MXMatrix4 ToRgb(const YuvColourSpace& colours) {
  // The names are bound in the order in which YuvColourSpace declares its members.
  const auto& [red, blue, fullRange] = colours;
  const float green = 1 - red - blue;
  const float y = fullRange ? 1 : 255 / 219.0f;
  const float c = fullRange ? 2 : 2 * 255 / 224.0f;
  // Each row here is a column in GLSL: the shares of luma, U and V, then the constant part. With
  // the default colours, V adds 2.277 * 0.701 = 1.596 to red.
  MXMatrix4 matrix = {{{y, y, y, 0},
                       {0, -c * blue * (1 - blue) / green, c * (1 - blue), 0},
                       {c * (1 - red), -c * red * (1 - red) / green, 0, 0},
                       {0, 0, 0, 1}}};
  const float black = fullRange ? 0 : 16 / 255.0f;
  const float grey = 128 / 255.0f;
  // The conversion on the CPU cuts off fractions, but the GPU rounds them. Subtracting this amount
  // makes both give the same colours.
  const float dropped = 0.45f / 255;
  for (int i = 0; i < 3; i++) {
    // Moves the zero points: luma 16 (or 0 for full range) with U = V = 128 becomes black. For red
    // with the default colours this is -0.073 - 0.801 - 0.002 = -0.876.
    matrix.m[3][i] = -black * y - grey * (matrix.m[1][i] + matrix.m[2][i]) - dropped;
  }
  return matrix;
}

}  // namespace

std::string AddPictureSampling(const std::string& fragmentShader) {
  return kPictureFunction + fragmentShader;
}

Program::Program(std::string vertexSource, std::string fragmentSource)
    : vertexSource_(std::move(vertexSource)), fragmentSource_(std::move(fragmentSource)) {
  BuildProgramVariant(1);
}

void Program::BuildProgramVariant(int textureCount) {
  Variant& build = variants_[textureCount - 1];
  // Set before compiling, so that a variant that fails isn't built again for every picture.
  build.tried = true;
  const std::string head =
      textureCount > 1 ? "#define PLANES " + std::to_string(textureCount) + "\n" : "";
  const Shader vertexShader = Compile(GL_VERTEX_SHADER, vertexSource_);
  const Shader fragmentShader = Compile(GL_FRAGMENT_SHADER, head + fragmentSource_);
  if (!vertexShader.name() || !fragmentShader.name()) return;

  Object<Delete> program(glCreateProgram());
  const GLuint name = program.name();
  glAttachShader(name, vertexShader.name());
  glAttachShader(name, fragmentShader.name());
  // Attribute locations take effect only when the program is linked, so they must be bound before
  // that.
  glBindAttribLocation(name, kPosition, "vPosition");
  glBindAttribLocation(name, kCoordinate, "aTexCoor");
  glBindAttribLocation(name, kChangePosition, "vChangePosition");
  glLinkProgram(name);
  GLint linked = GL_FALSE;
  glGetProgramiv(name, GL_LINK_STATUS, &linked);
  if (!linked) {
    base::pluginLog(base::kLogResult, "Error linking program:\n%s",
                    Messages(name, glGetProgramiv, glGetProgramInfoLog).c_str());
    return;
  }
  build.program = std::move(program);
  if (textureCount == 1) return;  // the only sampler reads texture unit 0 by default
  glUseProgram(name);
  // A variant has only some of these samplers. OpenGL ignores values for the location -1, which
  // the others get.
  glUniform1i(glGetUniformLocation(name, "s_texture_cbcr"), 1);
  glUniform1i(glGetUniformLocation(name, "s_texture_u"), 1);
  glUniform1i(glGetUniformLocation(name, "s_texture_v"), 2);
  build.toRgb = glGetUniformLocation(name, "toRgb");
  build.parts = glGetUniformLocation(name, "parts");
  build.lastColumns = glGetUniformLocation(name, "lastColumns");
}

bool Program::PrepareToDraw(const Picture& picture) {
  currentVariant_ = picture.textureCount - 1;
  if (!variants_[currentVariant_].tried) BuildProgramVariant(picture.textureCount);
  if (!name()) return false;
  glUseProgram(name());
  // Counts down so that texture unit 0 is the active one afterwards.
  for (int i = picture.textureCount - 1; i >= 0; i--) {
    glActiveTexture(GL_TEXTURE0 + i);
    glBindTexture(GL_TEXTURE_2D, picture.textures[i]);
  }
  if (picture.textureCount > 1) UploadPlaneUniforms(picture);
  return true;
}

void Program::UploadPlaneUniforms(const Picture& picture) const {
  const Variant& build = variants_[currentVariant_];
  glUniformMatrix4fv(build.toRgb, 1, GL_FALSE, ToRgb(picture.colourSpace).m[0]);
  glUniform3f(build.parts, picture.lumaWidth, picture.chromaSize.x, picture.chromaSize.y);
  glUniform2f(build.lastColumns, picture.lastLumaColumn, picture.lastChromaColumn);
}

GLint Uniform::GetUniformLocation() const {
  GLint& location = locations_[program_.currentVariant_];
  // A uniform that the variant lacks gets -1, which differs from kNotLookedUp, so it isn't looked
  // up again.
  if (location == kNotLookedUp) location = glGetUniformLocation(program_.name(), name_);
  return location;
}

}  // namespace gl
