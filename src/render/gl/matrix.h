// Matrix and vector functions of the renderer. m[i] is column i of the matrix, as OpenGL expects.
//
// mxTranslate, mxScale, mxRotate and the projection functions add a transformation to an existing
// matrix. The transformation that is added last is applied to a vertex first. Angles are in
// degrees.
#pragma once

#include <numbers>

#include "render/gl/vector.h"

constexpr float kDegree = std::numbers::pi_v<float> / 180;  // one degree in radians

struct MXMatrix4 {
  float m[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
};

struct MXMatrix3 {
  float m[3][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
};

using MXVec3 = Vector3<float>;

// Combines two transformations: r first applies a, then b. r may point to a or b.
void mxMatrixMultiply(MXMatrix4* r, const MXMatrix4& a, const MXMatrix4& b);

// Stores the inverse of `source` in r. Returns false and leaves r unchanged if there is no inverse.
// r may point to `source`.
bool mxInvert(MXMatrix4* r, const MXMatrix4& source);

// Stores the transpose of `source` in r. r may point to `source`.
void mxTranspose(MXMatrix4* r, const MXMatrix4& source);

// Copies the first three rows and columns of `source` to r.
void mxMatrix4ToMatrix3(MXMatrix3* r, const MXMatrix4& source);

// Stores in r the view matrix of a camera at `eye` that looks at `target`. `up` is the direction
// that points upwards in the camera's picture.
void mxLookAt(MXMatrix4* r, const MXVec3& eye, const MXVec3& target, const MXVec3& up);

void mxTranslate(MXMatrix4* m, float tx, float ty, float tz);
void mxScale(MXMatrix4* m, float sx, float sy, float sz);
void mxRotate(MXMatrix4* m, float angle, float x, float y, float z);

// These three functions multiply m by a projection matrix. They leave m unchanged if the visible
// space would be empty, for example if `left` equals `right`.
void mxFrustum(MXMatrix4* m, float left, float right, float bottom, float top, float nearZ,
               float farZ);
void mxPerspective(MXMatrix4* m, float fovy, float aspect, float nearZ, float farZ);
void mxOrtho(MXMatrix4* m, float left, float right, float bottom, float top, float nearZ,
             float farZ);

// These two functions store their result in r, which may point to a or b.
void mxVectorSubtract(MXVec3* r, const MXVec3& a, const MXVec3& b);
void mxCrossProduct(MXVec3* r, const MXVec3& a, const MXVec3& b);
float mxVectorLength(const MXVec3& v);
// Scales the vector to length 1. A zero vector stays unchanged.
void mxVectorNormalize(MXVec3* v);

// Returns the smallest power of two that is at least n. Returns 0 if n is 0 or above 2^31.
unsigned mxNextPot(unsigned n);
