// Shapes, kept in GL buffers.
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
  Vector2<float> coordinate;  // in the picture, 0 to 1
};

// A grid of cells, each of two triangles.
class Mesh {
 public:
  Mesh() = default;  // draws nothing

  // vertexAt gives the vertex at the corner of a column and a row, 0 to columns and 0 to rows. At
  // most 65536 corners.
  Mesh(int columns, int rows, const std::function<Vertex(int column, int row)>& vertexAt);

  // Feeds "vPosition" and "aTexCoor".
  void Draw() const { Draw(GL_TRIANGLES); }
  // The lines between the cells.
  void DrawGridLines() const { Draw(GL_LINES); }

  // Feeds "vChangePosition" with the positions of this mesh while another one is drawn.
  void BeginChange() const;
  static void EndChange() { glDisableVertexAttribArray(kChangePosition); }

 private:
  void Draw(GLenum mode) const;

  Buffer vertices_;
  Buffer indices_;
  GLsizei indexCount_ = 0;
};

// A flat rectangle at z 1, `height` high and height x aspect wide, that shows an upright picture.
Mesh Quad(float height, float aspect, Vector2<float> centre = {});

// Spreads Quad(2, 1) over the whole viewport.
extern const char kFillingVertexShader[];

// Separate lines, two points each, or a closed loop.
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
