/*
 * Computes the matrices and vectors with which vertices are placed and projected. mxRotate,
 * mxFrustum and mxOrtho build a matrix of their own and pass it to mxMatrixMultiply as the first
 * factor, so it acts on a vertex before what m already holds. mxTranslate and mxScale reach the
 * same order by changing only the columns concerned. mxPerspective works through mxFrustum, and
 * mxLookAt finishes with mxTranslate.
 */
#include "render/gl/matrix.h"

#include <bit>
#include <cmath>

void mxMatrixMultiply(MXMatrix4* r, const MXMatrix4& a, const MXMatrix4& b) {
  // The result is collected here first, because r may point to a or b, whose values are needed
  // until the end.
  MXMatrix4 product;
  for (int i = 0; i < 4; i++) {
    for (int j = 0; j < 4; j++) {
      product.m[i][j] = a.m[i][0] * b.m[0][j] + a.m[i][1] * b.m[1][j] + a.m[i][2] * b.m[2][j] +
                        a.m[i][3] * b.m[3][j];
    }
  }
  *r = product;
}

bool mxInvert(MXMatrix4* r, const MXMatrix4& source) {
  const auto& s = source.m;
  // Returns the determinant of the 3 x 3 matrix that remains when this row and this column are
  // removed.
  const auto minor = [&s](int row, int column) {
    int rows[3], columns[3];
    for (int i = 0, n = 0; i < 4; i++) {
      if (i != row) rows[n++] = i;
    }
    for (int i = 0, n = 0; i < 4; i++) {
      if (i != column) columns[n++] = i;
    }
    // The products are computed in double, as the subtractions would lose more digits in float.
    const auto at = [&](int i, int j) { return double{s[rows[i]][columns[j]]}; };
    return at(0, 0) * (at(1, 1) * at(2, 2) - at(1, 2) * at(2, 1)) -
           at(0, 1) * (at(1, 0) * at(2, 2) - at(1, 2) * at(2, 0)) +
           at(0, 2) * (at(1, 0) * at(2, 1) - at(1, 1) * at(2, 0));
  };
  const auto cofactor = [&minor](int row, int column) {
    return (row + column) % 2 == 0 ? minor(row, column) : -minor(row, column);
  };

  double determinant = 0;
  for (int j = 0; j < 4; j++) determinant += s[0][j] * cofactor(0, j);
  // Only an exact 0 counts as not invertible. A nearly singular matrix passes and gives very large
  // values.
  if (determinant == 0) return false;

  MXMatrix4 inverse;
  for (int i = 0; i < 4; i++) {
    // The inverse is the transposed matrix of cofactors, hence (j, i). For a scale by 2, the
    // determinant is 8 and cofactor(0, 0) is 4, which gives 0.5.
    for (int j = 0; j < 4; j++) inverse.m[i][j] = cofactor(j, i) / determinant;
  }
  *r = inverse;
  return true;
}

void mxTranspose(MXMatrix4* r, const MXMatrix4& source) {
  // Without this copy, a call with r == &source would read elements that are already overwritten.
  const MXMatrix4 from = source;
  for (int i = 0; i < 4; i++) {
    for (int j = 0; j < 4; j++) r->m[i][j] = from.m[j][i];
  }
}

void mxMatrix4ToMatrix3(MXMatrix3* r, const MXMatrix4& source) {
  for (int i = 0; i < 3; i++) {
    for (int j = 0; j < 3; j++) r->m[i][j] = source.m[i][j];
  }
}

void mxLookAt(MXMatrix4* r, const MXVec3& eye, const MXVec3& target, const MXVec3& up) {
  MXVec3 ahead = target - eye;
  mxVectorNormalize(&ahead);
  MXVec3 right, above;
  // `up` must not be parallel to the line of sight: this product would be zero, and all points
  // would end up at x = y = 0.
  mxCrossProduct(&right, ahead, up);
  mxVectorNormalize(&right);
  mxCrossProduct(&above, right, ahead);
  MXMatrix4 view = {{{right.x, above.x, -ahead.x, 0},
                     {right.y, above.y, -ahead.y, 0},
                     {right.z, above.z, -ahead.z, 0},
                     {0, 0, 0, 1}}};
  mxTranslate(&view, -eye.x, -eye.y, -eye.z);
  *r = view;
}

void mxTranslate(MXMatrix4* m, float tx, float ty, float tz) {
  for (int j = 0; j < 4; j++) m->m[3][j] += m->m[0][j] * tx + m->m[1][j] * ty + m->m[2][j] * tz;
}

void mxScale(MXMatrix4* m, float sx, float sy, float sz) {
  for (int j = 0; j < 4; j++) {
    m->m[0][j] *= sx;
    m->m[1][j] *= sy;
    m->m[2][j] *= sz;
  }
}

void mxRotate(MXMatrix4* m, float angle, float x, float y, float z) {
  const float length = std::hypot(x, y, z);
  if (!(length > 0)) return;
  x /= length;
  y /= length;
  z /= length;
  const float s = std::sin(angle * kDegree);
  const float c = std::cos(angle * kDegree);
  const float k = 1 - c;
  // With these signs, a positive angle about z turns the x axis towards -y.
  const MXMatrix4 rotation = {{{x * x * k + c, x * y * k - z * s, z * x * k + y * s, 0},
                               {x * y * k + z * s, y * y * k + c, y * z * k - x * s, 0},
                               {z * x * k - y * s, y * z * k + x * s, z * z * k + c, 0},
                               {0, 0, 0, 1}}};
  mxMatrixMultiply(m, rotation, *m);
}

void mxFrustum(MXMatrix4* m, float left, float right, float bottom, float top, float nearZ,
               float farZ) {
  const float width = right - left;
  const float height = top - bottom;
  const float depth = farZ - nearZ;
  if (nearZ <= 0 || farZ <= 0 || width <= 0 || height <= 0 || depth <= 0) return;
  // The -1 puts the distance -z into w, by which OpenGL divides later: z = -nearZ becomes -1 and z
  // = -farZ becomes 1.
  const MXMatrix4 frustum = {
      {{2 * nearZ / width, 0, 0, 0},
       {0, 2 * nearZ / height, 0, 0},
       {(right + left) / width, (top + bottom) / height, -(nearZ + farZ) / depth, -1},
       {0, 0, -2 * nearZ * farZ / depth, 0}}};
  mxMatrixMultiply(m, frustum, *m);
}

void mxPerspective(MXMatrix4* m, float fovy, float aspect, float nearZ, float farZ) {
  // These are half sizes: with fovy 90 and nearZ 0.1, height is 0.1 and the view reaches from -0.1
  // to 0.1.
  const float height = std::tan(fovy / 2 * kDegree) * nearZ;
  const float width = height * aspect;
  mxFrustum(m, -width, width, -height, height, nearZ, farZ);
}

void mxOrtho(MXMatrix4* m, float left, float right, float bottom, float top, float nearZ,
             float farZ) {
  const float width = right - left;
  const float height = top - bottom;
  const float depth = farZ - nearZ;
  // Unlike in mxFrustum, negative sizes are allowed: bottom > top turns the picture upside down.
  if (width == 0 || height == 0 || depth == 0) return;
  const MXMatrix4 ortho = {
      {{2 / width, 0, 0, 0},
       {0, 2 / height, 0, 0},
       {0, 0, -2 / depth, 0},
       {-(right + left) / width, -(top + bottom) / height, -(nearZ + farZ) / depth, 1}}};
  mxMatrixMultiply(m, ortho, *m);
}

void mxVectorSubtract(MXVec3* r, const MXVec3& a, const MXVec3& b) {
  *r = a - b;
}

void mxCrossProduct(MXVec3* r, const MXVec3& a, const MXVec3& b) {
  *r = {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

float mxVectorLength(const MXVec3& v) {
  return std::hypot(v.x, v.y, v.z);
}

void mxVectorNormalize(MXVec3* v) {
  v->Normalize();
}

unsigned mxNextPot(unsigned n) {
  // std::bit_ceil is undefined if its result doesn't fit, and 2^31 is the largest power of two in
  // 32 bits. 1000 gives 1024, and 1024 stays 1024.
  constexpr unsigned kLargest = 1u << 31;
  return n == 0 || n > kLargest ? 0 : std::bit_ceil(n);
}
