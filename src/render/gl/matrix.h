// The renderer's matrices.
//
// A stored row is a column of the GL matrix, so a matrix goes to glUniformMatrix4fv as it is. Each
// function below multiplies its own matrix in such that it acts on a vertex before all that is
// there already. Angles are in degrees; a positive one turns clockwise, seen from the axis's tip.
#pragma once

#include <numbers>

#include "render/gl/vector.h"

constexpr float kDegree = std::numbers::pi_v<float> / 180;  // in radians

struct MXMatrix4 {
  float m[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
};

struct MXMatrix3 {
  float m[3][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
};

using MXVec3 = Vector3<float>;

// r = a x b; r may be a or b.
void mxMatrixMultiply(MXMatrix4* r, const MXMatrix4& a, const MXMatrix4& b);

// False, with r as it was, for a matrix that has no inverse. r may be source.
bool mxInvert(MXMatrix4* r, const MXMatrix4& source);

// r may be source.
void mxTranspose(MXMatrix4* r, const MXMatrix4& source);

// The first three rows and columns.
void mxMatrix4ToMatrix3(MXMatrix3* r, const MXMatrix4& source);

// Sees the world from the eye, with the target in the middle and what lies up above it.
void mxLookAt(MXMatrix4* r, const MXVec3& eye, const MXVec3& target, const MXVec3& up);

void mxTranslate(MXMatrix4* m, float tx, float ty, float tz);
void mxScale(MXMatrix4* m, float sx, float sy, float sz);
void mxRotate(MXMatrix4* m, float angle, float x, float y, float z);

// These leave the matrix as it is when they are given an empty space.
void mxFrustum(MXMatrix4* m, float left, float right, float bottom, float top, float nearZ,
               float farZ);
void mxPerspective(MXMatrix4* m, float fovy, float aspect, float nearZ, float farZ);
void mxOrtho(MXMatrix4* m, float left, float right, float bottom, float top, float nearZ,
             float farZ);

// r may be a or b.
void mxVectorSubtract(MXVec3* r, const MXVec3& a, const MXVec3& b);
void mxCrossProduct(MXVec3* r, const MXVec3& a, const MXVec3& b);
float mxVectorLength(const MXVec3& v);
// A vector without a length stays as it is.
void mxVectorNormalize(MXVec3* v);

// The smallest power of two that isn't below n; 0 for 0.
unsigned mxNextPot(unsigned n);
