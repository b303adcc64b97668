/*
 * Checks the matrix and vector functions against values worked out by hand. A new MXMatrix4 is the
 * identity, and the functions that add a projection or transform multiply it onto what the matrix
 * already holds, so their order matters. Elements flattens a matrix and Near compares it with a
 * small tolerance, while Apply shows what a matrix does to a point.
 */
#include "render/gl/matrix.h"

#include <gmock/gmock.h>

#include "render/gl/vector.h"

namespace {

using testing::ElementsAreArray;
using testing::FloatNear;

std::vector<float> Elements(const MXMatrix4& matrix) {
  return {&matrix.m[0][0], &matrix.m[0][0] + 16};
}

auto Near(const std::vector<float>& values) {
  std::vector<testing::Matcher<float>> matchers;
  for (const float value : values) matchers.push_back(FloatNear(value, 1e-5f));
  return ElementsAreArray(matchers);
}

const std::vector<float> kIdentity = Elements({});

// Transforms a position with the matrix, as a vertex shader does.
Vector3<float> Apply(const MXMatrix4& matrix, Vector3<float> v) {
  // The first index is the column, so m[3] holds the translation. There is no division by w, so
  // this suits moves, turns and scales but not perspective matrices.
  const auto& m = matrix.m;
  return {m[0][0] * v.x + m[1][0] * v.y + m[2][0] * v.z + m[3][0],
          m[0][1] * v.x + m[1][1] * v.y + m[2][1] * v.z + m[3][1],
          m[0][2] * v.x + m[1][2] * v.y + m[2][2] * v.z + m[3][2]};
}

}  // namespace

// The expected values are those of the OpenGL reference, column by column.
TEST(MatrixTest, ProjectionMatricesEqualThoseOfOpenGL) {
  MXMatrix4 frustum;
  // With width 4, height 6 and depth 8, the first element is 2 * 2 / 4 = 1, the depth terms are
  // -(10 + 2) / 8 = -1.5 and -2 * 10 * 2 / 8 = -5.
  mxFrustum(&frustum, -1, 3, -2, 4, 2, 10);
  EXPECT_THAT(Elements(frustum),
              Near({1, 0, 0, 0, 0, 2 / 3.0f, 0, 0, 0.5f, 1 / 3.0f, -1.5f, -1, 0, 0, -5, 0}));
  MXMatrix4 ortho;
  mxOrtho(&ortho, -1, 3, -2, 4, 2, 10);
  EXPECT_THAT(Elements(ortho), Near({0.5f, 0, 0, 0, 0, 1 / 3.0f, 0, 0, 0, 0, -0.25f, 0, -0.5f,
                                     -1 / 3.0f, -1.5f, 1}));
}

TEST(MatrixTest, EmptyViewVolumesAndZeroAxesDontChangeTheMatrix) {
  MXMatrix4 matrix;
  // All four calls work on the same matrix, so a change by any one of them would show at the end.
  mxFrustum(&matrix, -1, 1, -1, 1, 0, 10);
  mxFrustum(&matrix, 1, 1, -1, 1, 1, 10);
  mxOrtho(&matrix, 1, 1, -1, 1, 1, 10);
  mxRotate(&matrix, 30, 0, 0, 0);
  EXPECT_EQ(Elements(matrix), kIdentity);
}

TEST(MatrixTest, LastAddedTransformIsAppliedFirst) {
  MXMatrix4 matrix;
  mxTranslate(&matrix, 0, 0, 5);
  mxRotate(&matrix, 90, 0, 0, 2);  // rotates clockwise, from +x to -y
  mxScale(&matrix, 3, 1, 1);
  // The point is scaled to (3, 0, 0), turned to (0, -3, 0) and then moved to (0, -3, 5). The axis
  // has length 2, so mxRotate must normalise it to keep the length of 3.
  const Vector3<float> moved = Apply(matrix, {1, 0, 0});
  EXPECT_NEAR(moved.x, 0, 1e-6);
  EXPECT_NEAR(moved.y, -3, 1e-6);
  EXPECT_NEAR(moved.z, 5, 1e-6);
}

TEST(MatrixTest, InverseTimesMatrixIsTheIdentity) {
  MXMatrix4 matrix, inverse;
  mxPerspective(&matrix, 60, 1.5f, 0.5f, 20);
  mxTranslate(&matrix, 1, 2, 3);
  mxRotate(&matrix, 50, 1, 2, 3);
  ASSERT_TRUE(mxInvert(&inverse, matrix));
  // The result overwrites the left factor, so this also checks that a matrix may be both input and
  // output.
  mxMatrixMultiply(&inverse, inverse, matrix);
  EXPECT_THAT(Elements(inverse), Near(kIdentity));

  // Scaling y by 0 makes the matrix singular. mxInvert must then return false and leave its output
  // alone.
  mxScale(&matrix, 1, 0, 1);
  MXMatrix4 untouched;
  EXPECT_FALSE(mxInvert(&untouched, matrix));
  EXPECT_EQ(Elements(untouched), kIdentity);
}

TEST(MatrixTest, LookAtPutsTheTargetAheadAndTheUpDirectionAbove) {
  for (const MXVec3 target : {MXVec3{0, 0, -4}, {3, 2, 1}, {-2, 5, 7}}) {
    const MXVec3 eye = {1, 1, 2};
    MXMatrix4 view;
    mxLookAt(&view, eye, target, {0, 1, 0});
    const Vector3<float> transformed = Apply(view, target);
    EXPECT_NEAR(transformed.x, 0, 1e-5);
    EXPECT_NEAR(transformed.y, 0, 1e-5);
    // The eye looks along -z, so the target's z is the negative distance. No target is straight
    // above or below the eye, where the up direction would be useless.
    EXPECT_NEAR(transformed.z, -mxVectorLength(target - eye), 1e-5);
    EXPECT_GT(Apply(view, target + MXVec3{0, 1, 0}).y, 0);
    EXPECT_NEAR(Apply(view, target + MXVec3{0, 1, 0}).x, 0, 1e-5);
  }
}

TEST(MatrixTest, SubmatrixAndTransposeHaveTheRightElements) {
  MXMatrix4 matrix = {{{1, 2, 3, 4}, {5, 6, 7, 8}, {9, 10, 11, 12}, {13, 14, 15, 16}}};
  MXMatrix3 part;
  mxMatrix4ToMatrix3(&part, matrix);
  EXPECT_EQ(std::vector<float>(part.m[0], part.m[0] + 9),
            (std::vector<float>{1, 2, 3, 5, 6, 7, 9, 10, 11}));
  mxTranspose(&matrix, matrix);
  EXPECT_THAT(Elements(matrix), Near({1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15, 4, 8, 12, 16}));
}

TEST(VectorTest, VectorFunctionsReturnTheRightValues) {
  Vector3<float> v = {2, 3, 6};
  EXPECT_FLOAT_EQ(mxVectorLength(v), 7);
  v.Normalize();
  EXPECT_NEAR(mxVectorLength(v), 1, 1e-6);
  MXVec3 zero;
  mxVectorNormalize(&zero);
  EXPECT_EQ(zero, MXVec3{});

  Vector2<float> flat = {3, 4};
  EXPECT_EQ(flat.LengthSquared(), 25);
  EXPECT_EQ(flat.Length(), 5);
  EXPECT_EQ(flat * 2, (Vector2<float>{6, 8}));
  flat.Normalize();
  EXPECT_NEAR(flat.x, 0.6f, 1e-6);

  MXVec3 product = {0, 1, 0};
  // The output is also the second operand.
  mxCrossProduct(&product, {1, 0, 0}, product);
  EXPECT_EQ(product, (MXVec3{0, 0, 1}));

  float written[5];
  // WriteComponentsTo returns the position after its last component, so calls can be chained:
  // three floats, then two.
  EXPECT_EQ((Vector2<float>{4, 5})
                .WriteComponentsTo((Vector3<float>{1, 2, 3}).WriteComponentsTo(written)),
            written + 5);
  EXPECT_THAT(written, testing::ElementsAre(1, 2, 3, 4, 5));
}

TEST(VectorTest, SizesAreRoundedUpToPowersOfTwo) {
  // For ~0u, the next power would be 2^32, which doesn't fit into 32 bits, so the result is 0.
  for (const auto& [size, power] :
       {std::pair{0u, 0u}, {1u, 1u}, {5u, 8u}, {8u, 8u}, {1025u, 2048u}, {~0u, 0u}}) {
    EXPECT_EQ(mxNextPot(size), power) << size;
  }
}
