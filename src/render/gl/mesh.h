// Shapes whose vertices are stored in GL buffers.
#pragma once

#include <functional>
#include <vector>

#include "render/gl/object.h"
#include "render/gl/program.h"
#include "render/gl/vector.h"

namespace gl {

class Buffer {
 public:
  Buffer() = default;
  Buffer(GLenum target, const void* data, size_t bytes);

  GLuint name() const { return buffer_.name(); }

 private:
  static void Delete(GLuint buffer) { glDeleteBuffers(1, &buffer); }
  Object<Delete> buffer_;
};

struct Vertex {
  Vector3<float> position;
  Vector2<float> coordinate;  // position in the picture, from 0 to 1
};

// A grid of cells. Each cell consists of two triangles.
class Mesh {
 public:
  Mesh() = default;  // draws nothing

  // Creates a grid with this number of columns and rows of cells, and calls `vertexAt` for every
  // corner of the cells. A grid can have at most 65536 corners.
  Mesh(int columns, int rows, const std::function<Vertex(int column, int row)>& vertexAt);

  // Draws the cells. The shader receives the vertices as "vPosition" and "aTexCoor".
  void Draw() const { Draw(GL_TRIANGLES); }
  // Draws only the lines between the cells.
  void DrawGridLines() const { Draw(GL_LINES); }

  // Prepares an animated change from another mesh to this one: the shader receives this mesh's
  // positions as "vChangePosition" while the other mesh is drawn. After drawing, call
  // UnbindMorphTarget.
  void BindAsMorphTarget() const;
  static void UnbindMorphTarget() { glDisableVertexAttribArray(kChangePosition); }

 private:
  void Draw(GLenum mode) const;

  Buffer vertices_;
  Buffer indices_;
  GLsizei indexCount_ = 0;
};

// Returns a flat rectangle at z = 1 that shows an upright picture. Its width is height x aspect.
Mesh Quad(float height, float aspect, Vector2<float> centre = {});

// A vertex shader that makes the mesh Quad(2, 1) fill the complete viewport.
extern const char kFullViewportVertexShader[];

// Straight lines between points. In mode GL_LINES each pair of points is a separate line. In mode
// GL_LINE_LOOP the lines connect all points and return to the first.
class Lines {
 public:
  Lines() = default;  // draws nothing
  Lines(GLenum mode, const std::vector<Vector3<float>>& points);

  void Draw(float width) const;

 private:
  GLenum mode_ = GL_LINES;
  Buffer points_;
  GLsizei pointCount_ = 0;
};

}  // namespace gl
