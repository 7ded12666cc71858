// Rotations in all their forms, in both precisions.
#include "geometry/Rotations.h"

#include <gtest/gtest.h>

#include <numbers>

namespace zell {
namespace {

constexpr double pi = std::numbers::pi;

// Runs each test in float and in double. The helpers take any axis length and angles as double,
// and convert to the tested precision themselves.
template <typename T>
class Rotations : public testing::Test {
 protected:
  using Vector = Eigen::Vector3<T>;
  using Matrix = Eigen::Matrix3<T>;
  using Quaternion = Eigen::Quaternion<T>;

  // Each limit leaves room for a few rounding errors of its type. The checks compare absolute
  // differences, so they suit values around 1.
  static constexpr T tolerance = std::is_same_v<T, float> ? T(2e-6) : T(1e-12);

  // Compares the largest difference of any entry. The separate template types let it take
  // unevaluated Eigen expressions, vectors and matrices alike.
  template <typename A, typename B>
  static void expect_near(const A& actual, const B& expected, const char* what) {
    EXPECT_LE((actual - expected).cwiseAbs().maxCoeff(), tolerance) << what << "\n" << actual << "\n";
  }
  static Matrix about(const Vector& axis, double angle) { return AngleAxisToMatrix<T>(axis.normalized(), T(angle)); }
  static Quaternion quaternion(const Vector& axis, double angle) {
    return Quaternion(Eigen::AngleAxis<T>(T(angle), axis.normalized()));
  }
};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(Rotations, Precisions);

TYPED_TEST(Rotations, GoThroughEveryFormAndBack) {
  using T = TypeParam;
  using Vector = Eigen::Vector3<T>;
  for (const Vector& axis : {Vector(0, 0, 1), Vector(1, 0, 0), Vector(-1, 2, 0.5), Vector(0.3, -1, -2)})
    for (const double angle : {0.001, 0.5, 1.5707963, 3.0}) {
      const Eigen::Matrix3<T> r = this->about(axis, angle);
      const Vector unit = axis.normalized();
      this->expect_near(QuaternionToRotationMatrix(RotationMatrixToQuaternion(r)), r, "quaternion");
      // Compares coefficients instead of matrices, so the logarithm and exponential must also
      // preserve the quaternion's sign.
      this->expect_near(QuaternionExp(QuaternionLog(RotationMatrixToQuaternion(r))).coeffs(),
                        RotationMatrixToQuaternion(r).coeffs(), "logarithm");
      this->expect_near(RotationVectorToMatrix<T>(unit * T(angle)), r, "rotation vector");
      this->expect_near(CayleyToRotationMatrix<T>(unit * T(std::tan(angle / 2))), r, "Cayley");
      this->expect_near(CayleyToRotationMatrix(RotationMatrixToCayley(r)), r, "to Cayley");
      this->expect_near(AngleAxisToTransform(unit, T(angle)).template topLeftCorner<3, 3>(), r, "transform");
      // The turn between two directions equals r only if both are perpendicular to its axis. Any
      // other start vector would give a different, smaller turn.
      this->expect_near(RotationBetween<T>(PerpendicularVector(unit), r * PerpendicularVector(unit)), r, "between");
      EXPECT_TRUE(IsOrthonormal(r) && IsOrthogonal(r));
    }
  // Multiplied in the order x, z, y, yet the angles come back sorted as x, y, z.
  const Eigen::Matrix3<T> mixed =
      this->about({1, 0, 0}, 0.3) * this->about({0, 0, 1}, 0.7) * this->about({0, 1, 0}, -0.5);
  this->expect_near(EulerAnglesFromRotationMatrix(mixed), Vector(0.3, -0.5, 0.7), "Euler angles");
  // The parameter is tan(angle / 2), so 1 stands for a quarter turn.
  this->expect_near(CayleyToRotationMatrix2D(T(1)), Eigen::Matrix2<T>{{0, -1}, {1, 0}}, "in the plane");
}

TYPED_TEST(Rotations, ChooseTheQuaternionOnTheReferencesSide) {
  using T = TypeParam;
  const Eigen::Quaternion<T> identity = Eigen::Quaternion<T>::Identity();
  // A half-turn about x has w = 0, so its dot product with the identity is 0 for either sign. The
  // plain conversion gives x = 1; the one with a reference settles this tie on the negative.
  const Eigen::Matrix3<T> half_turn = Eigen::Vector3<T>(1, -1, -1).asDiagonal();
  EXPECT_EQ(RotationMatrixToQuaternion(half_turn).coeffs(), (Eigen::Vector4<T>(1, 0, 0, 0)));
  EXPECT_EQ(RotationMatrixToQuaternionNear(half_turn, identity).coeffs(), (Eigen::Vector4<T>(-1, 0, 0, 0)));
  // This constructor takes w first. With w = -0.9 as reference, the identity has to come back as
  // its negative, so that a sequence of quaternions does not jump.
  const Eigen::Quaternion<T> before(T(-0.9), T(0.1), T(0), T(0));
  EXPECT_LT(RotationMatrixToQuaternionNear<T>(Eigen::Matrix3<T>::Identity(), before).w(), 0);
  // A mirror has determinant -1 and no quaternion of its own. With the flag set it converts as if
  // z were not flipped.
  const Eigen::Matrix3<T> mirror = Eigen::Vector3<T>(1, 1, -1).asDiagonal();
  EXPECT_EQ(RotationMatrixToQuaternion(mirror, true).coeffs(), identity.coeffs());
}

TYPED_TEST(Rotations, TurnOppositeDirectionsIntoEachOther) {
  using T = TypeParam;
  using Vector = Eigen::Vector3<T>;
  for (const Vector& a : {Vector(1, 0, 0), Vector(0, 0, -2), Vector(0.3, -0.7, 0.2), Vector(-5, 4, 1)}) {
    // Opposite vectors have a zero cross product and so no axis of their own; any perpendicular
    // one will do. Hence only the effect is checked, not the matrix. The determinant rules out the
    // mirror -I, which also maps a to -a.
    const Eigen::Matrix3<T> r = RotationBetween<T>(a, -a * T(3));
    this->expect_near(r * a, -a, "opposite");
    EXPECT_NEAR(r.determinant(), 1, this->tolerance);
  }
  // A zero vector has no direction to turn from, so nothing is turned.
  EXPECT_EQ((RotationBetween<T>(Vector(0, 0, 0), Vector(1, 2, 3))), (Eigen::Matrix3<T>::Identity()));
}

TYPED_TEST(Rotations, InterpolateWithoutTakingTheShorterWay) {
  using T = TypeParam;
  const auto turn = [this](double angle) { return this->quaternion({0, 1, 0}, angle); };
  // From the first to the second, half way.
  const struct {
    double from, to, half;
  } cases[] = {{0, 0.1, 0.05}, {0, 1.5, 0.75}, {0.5, -1, -0.25}, {0, 1.5 * pi, 0.75 * pi}};
  // At 1.5 pi the quaternion's w is negative, so the short way would flip its sign and end half
  // way at -0.25 pi. Here the sign is kept and the result is 0.75 pi.
  for (const auto& c : cases)
    this->expect_near(QuaternionSlerp(turn(c.from), turn(c.to), T(0.5)).coeffs(), turn(c.half).coeffs(), "slerp");

  // The curve runs from the second to the third quaternion; the outer two only shape it. Evenly
  // spaced turns must give an even pace, 0.75 at half way.
  const auto curve = [&](T t) { return QuaternionSquad(turn(0), turn(0.5), turn(1), turn(1.5), t).coeffs(); };
  this->expect_near(curve(0), turn(0.5).coeffs(), "start of the curve");
  this->expect_near(curve(T(0.5)), turn(0.75).coeffs(), "an even turn stays even");
  this->expect_near(curve(1), turn(1).coeffs(), "end of the curve");

  const Eigen::Vector3<T> x(1, 0, 0), y(0, 1, 0);
  this->expect_near(SlerpDirection(x, y, T(0.5)), Eigen::Vector3<T>(x + y).normalized(), "direction");
  this->expect_near(BlendRotationMatrices<T>(this->about({0, 0, 1}, 0), this->about({0, 0, 1}, 1), T(0.5)),
                    this->about({0, 0, 1}, 0.5), "blend");
}

TYPED_TEST(Rotations, MendMatricesAndKeepMirrors) {
  using T = TypeParam;
  // Mending makes the columns perpendicular and of unit length but must not force the determinant
  // to +1, so the flipped z axis stays.
  Eigen::Matrix3<T> mirror = Eigen::Vector3<T>(1, 1, -1).asDiagonal();
  OrthonormalizeRotation(mirror);
  EXPECT_EQ(mirror(2, 2), -1);

  Eigen::Matrix3<T> drifted = this->about({1, 2, 3}, 1) + Eigen::Matrix3<T>::Constant(T(0.01));
  EXPECT_FALSE(IsOrthonormal(drifted));
  OrthonormalizeRotation(drifted);
  this->expect_near(drifted.transpose() * drifted, Eigen::Matrix3<T>::Identity(), "mended");
  // Columns of lengths 1, 2 and 3 pass, as IsOrthogonal asks only for right angles between them.
  EXPECT_TRUE(IsOrthogonal<T>(Eigen::Vector3<T>(1, 2, 3).asDiagonal()));
}

TYPED_TEST(Rotations, BuildMatrices) {
  using T = TypeParam;
  using Vector = Eigen::Vector3<T>;
  const Vector v(1, -2, 0.5), p(3, 1, 4);
  this->expect_near(SkewSymmetricMatrix(v) * p, v.cross(p), "cross product");
  this->expect_near(HouseholderMatrix(v) * v, -v, "mirror");
  this->expect_near(HalfTurnMatrix(v), this->about(v, pi), "half-turn");
  // The random numbers are passed in, so the result is repeatable. Determinant 1 shows a rotation
  // without a mirror.
  EXPECT_NEAR((RandomRotationMatrix<T>(Vector(0.2, 0.6, 0.9), 1).determinant()), 1, this->tolerance);
  EXPECT_EQ((BasisFromDirection<T>(Vector(0, 1, 0))), (Eigen::Matrix3<T>{{-1, 0, 0}, {0, 0, -1}, {0, 1, 0}}));
  // The vectors lie 135 degrees apart, yet the expected angle is -45: that turn brings x onto the
  // same line, at its opposite end.
  const auto between = AxisAngleBetween<T>(Vector(1, 0, 0), Vector(-1, 1, 0));
  EXPECT_EQ(between.axis, Vector(0, 0, 1));
  EXPECT_NEAR(between.angle, -pi / 4, this->tolerance);

  const Eigen::Vector4<T> point = p.homogeneous();
  // Turned, then scaled, then moved: (3, 1, 4) becomes (-1, 3, 4), then (-2, 6, 8), and adding v
  // gives (-1, 4, 8.5). The translation itself is not scaled.
  this->expect_near(SimilarityTransform<T>(v, this->about({0, 0, 1}, pi / 2), 2) * point, Vector(-1, 4, 8.5), "scaled");
  this->expect_near(TranslationMatrix(v) * point, Vector(4, -1, 4.5).homogeneous(), "moved");
  this->expect_near(ScaleMatrix(v) * point, Vector(3, -2, 2).homogeneous(), "stretched");
  this->expect_near(LerpVector(v, p, T(0.5)), Vector(2, -0.5, 2.25), "between");
}

}  // namespace
}  // namespace zell
