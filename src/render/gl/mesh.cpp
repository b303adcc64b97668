/*
 * Copies shapes into GL buffers once and draws them from there. The Mesh constructor lists the
 * grid's corners row by row, then the indices that join them into cells. Draw binds both buffers,
 * draws, and switches its attributes off again. BindAsMorphTarget adds the positions of a second
 * mesh, which are read with the indices of the mesh being drawn, so both need the same grid.
 */
#include "render/gl/mesh.h"

#include <cstddef>
#include <cstdint>

namespace gl {

Buffer::Buffer(GLenum target, const void* data, size_t bytes) {
  GLuint name = 0;
  glGenBuffers(1, &name);
  buffer_ = Object<Delete>(name);
  glBindBuffer(target, name);
  glBufferData(target, bytes, data, GL_STATIC_DRAW);
  glBindBuffer(target, 0);
}

Mesh::Mesh(int columns, int rows, const std::function<Vertex(int column, int row)>& vertexAt) {
  std::vector<Vertex> vertices;
  for (int row = 0; row <= rows; row++) {
    for (int column = 0; column <= columns; column++) vertices.push_back(vertexAt(column, row));
  }
  // The largest 16-bit index is 65535, which limits the number of corners.
  std::vector<uint16_t> indices;
  for (int row = 1; row <= rows; row++) {
    for (int column = 1; column <= columns; column++) {
      // With 2 columns of cells, a row has 3 corners. The first cell then gets corner 4 and below
      // 1, so its triangles are 4, 3, 1 and 1, 3, 0.
      const int corner = row * (columns + 1) + column;
      const int below = corner - (columns + 1);
      // Draw(GL_TRIANGLES) reads these indices as the cell's two triangles. Draw(GL_LINES) reads
      // them as three lines: two of the cell's sides, and a line of length 0.
      for (const int index : {corner, corner - 1, below, below, corner - 1, below - 1}) {
        indices.push_back(index);
      }
    }
  }
  vertices_ = Buffer(GL_ARRAY_BUFFER, vertices.data(), vertices.size() * sizeof(Vertex));
  indices_ = Buffer(GL_ELEMENT_ARRAY_BUFFER, indices.data(), indices.size() * sizeof(uint16_t));
  indexCount_ = indices.size();
}

void Mesh::Draw(GLenum mode) const {
  if (indexCount_ == 0) return;
  glBindBuffer(GL_ARRAY_BUFFER, vertices_.name());
  glVertexAttribPointer(kPosition, 3, GL_FLOAT, GL_FALSE, sizeof(Vertex), nullptr);
  // While a buffer is bound, GL reads this pointer as an offset into the buffer.
  glVertexAttribPointer(kCoordinate, 2, GL_FLOAT, GL_FALSE, sizeof(Vertex),
                        reinterpret_cast<const void*>(offsetof(Vertex, coordinate)));
  glEnableVertexAttribArray(kPosition);
  glEnableVertexAttribArray(kCoordinate);
  glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, indices_.name());
  glDrawElements(mode, indexCount_, GL_UNSIGNED_SHORT, nullptr);
  glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, 0);
  glDisableVertexAttribArray(kPosition);
  glDisableVertexAttribArray(kCoordinate);
  glBindBuffer(GL_ARRAY_BUFFER, 0);
}

void Mesh::BindAsMorphTarget() const {
  glBindBuffer(GL_ARRAY_BUFFER, vertices_.name());
  glVertexAttribPointer(kChangePosition, 3, GL_FLOAT, GL_FALSE, sizeof(Vertex), nullptr);
  glEnableVertexAttribArray(kChangePosition);
  // glVertexAttribPointer has recorded the buffer for this attribute, so unbinding it here doesn't
  // affect the drawing.
  glBindBuffer(GL_ARRAY_BUFFER, 0);
}

Mesh Quad(float height, float aspect, Vector2<float> centre) {
  return Mesh(1, 1, [&](int u, int v) -> Vertex {
    // 1 - v puts the picture's first row at the top. With height 2, aspect 1 and centre {0, 0}, x
    // and y run from -1 to 1.
    return {{(height * u - height / 2 + centre.x) * aspect, height * v - height / 2 + centre.y, 1},
            {float(u), float(1 - v)}};
  });
}

const char kFullViewportVertexShader[] = R"(
attribute vec4 vPosition;
attribute vec2 aTexCoor;
varying vec2 vTextureCoord;

void main() {
  gl_Position = vec4(vPosition.xy, 0.0, 1.0);
  vTextureCoord = aTexCoor;
}
)";

// sizeof doesn't evaluate points[0], so the list may be empty. Draw then returns early.
Lines::Lines(GLenum mode, const std::vector<Vector3<float>>& points)
    : mode_(mode),
      points_(GL_ARRAY_BUFFER, points.data(), points.size() * sizeof(points[0])),
      pointCount_(points.size()) {}

void Lines::Draw(float width) const {
  if (pointCount_ == 0) return;
  glBindBuffer(GL_ARRAY_BUFFER, points_.name());
  glVertexAttribPointer(kPosition, 3, GL_FLOAT, GL_FALSE, 0, nullptr);
  glEnableVertexAttribArray(kPosition);
  glLineWidth(width);
  glDrawArrays(mode_, 0, pointCount_);
  glDisableVertexAttribArray(kPosition);
  glBindBuffer(GL_ARRAY_BUFFER, 0);
}

}  // namespace gl
