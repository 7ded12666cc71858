// Averages, ways between poses, projections, roots, colours and curves: each by a few known answers.
#include "geometry/Numerics.h"

#include <gmock/gmock.h>

#include "geometry/AverageQuaternions.h"
#include "geometry/DirectionMappings.h"
#include "geometry/Interpolation.h"

namespace zell {
namespace {

using Eigen::Matrix3d;
using Eigen::Quaterniond;
using Eigen::Vector2d;
using Eigen::Vector3d;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::IsEmpty;

// The vector's direction is the axis and its length the angle in radians, so {0, 0, 0.5} turns by
// 0.5 about z.
Matrix3d turn(const Vector3d& vector) {
  return RotationVectorToMatrix(vector);
}

TEST(AverageQuaternions, DoesNotCareForSigns) {
  std::vector<Quaterniond> quaternions;
  for (const double angle : {0.9, 1.0, 1.1}) {
    quaternions.emplace_back(turn({0, angle, 0}));
    // A quaternion and its negative are the same rotation, so flipping the middle one must leave
    // the average at 1.0 about y. The result may have either sign too, hence the absolute value of
    // the dot product.
    if (angle == 1.0) quaternions.back().coeffs() *= -1;
  }
  EXPECT_NEAR(std::abs(AverageQuaternions<double>(quaternions).dot(Quaterniond(turn({0, 1, 0})))), 1, 1e-12);
  // coeffs() lists x, y, z, w, so an empty list gives the identity.
  EXPECT_EQ(AverageQuaternions<float>({}).coeffs(), Eigen::Vector4f(0, 0, 0, 1));
}

TEST(Interpolation, TakesPartsOfATurn) {
  Matrix3d scaled = turn({0, 0, 0.5});
  ScaleRotation(scaled, 2.0);
  EXPECT_TRUE(scaled.isApprox(turn({0, 0, 1})));
  EXPECT_TRUE(RotationMatrixToRotationVector(turn({0.1, -0.3, 2})).isApprox(Vector3d(0.1, -0.3, 2)));

  const Matrix3d start = turn({0.3, 0, -1});
  const struct { double angle, t, expected; } cases[] = {{1, 0.5, 0.5}, {1, 1, 1}, {2, 1, 4}, {0, 0.7, 0}};
  for (const auto& c : cases)
    EXPECT_TRUE(InterpolateRotationMatrices<double>(start, start * turn({c.angle, 0, 0}), c.t)
                    .isApprox(start * turn({c.expected, 0, 0})))
        << c.angle << " " << c.t;

  const Vector3d angles(0.3, -0.5, 0.7);
  EXPECT_TRUE(EulerAnglesFromRotationMatrix(EulerAnglesToRotationMatrix(angles)).isApprox(angles));
  // The XYZ variant multiplies in the order x, y, z, so a vector is turned about z first. The
  // plain pair above is only checked to undo itself.
  EXPECT_TRUE(
      EulerAnglesToRotationMatrixXYZ(angles).isApprox(turn({0.3, 0, 0}) * turn({0, -0.5, 0}) * turn({0, 0, 0.7})));
}

TEST(Interpolation, BlendsTransformsWithoutTheirScale) {
  const auto a = SimilarityTransform<double>({0, 0, 0}, turn({0, 0, 0.2}), 1);
  const auto b = SimilarityTransform<double>({8, 4, 0}, turn({0, 0, 1.2}), 3);
  // The first weight is for the position, the second for the turn: a quarter of (8, 4, 0) is (2,
  // 1, 0), and half way from 0.2 to 1.2 is 0.7. The scales 1 and 3 are dropped, leaving 1.
  EXPECT_TRUE(BlendTransforms(a, b, 0.25, 0.5).isApprox(SimilarityTransform<double>({2, 1, 0}, turn({0, 0, 0.7}), 1)));
}

TEST(DirectionMappings, AgreeWithEachOtherAndTheirDerivatives) {
  EXPECT_EQ(DirectionToStereographic<double>({1, 0, 0}), Eigen::Vector2f(-2, 0));
  const Vector3d d(0.3, 1.2, -0.4);
  const Eigen::Vector2f gnomonic = DirectionToGnomonic(d),
                        stereographic = DirectionToStereographic<double>(d.normalized());
  EXPECT_TRUE(GnomonicToStereographic(gnomonic).isApprox(stereographic, 1e-6f));
  EXPECT_TRUE(StereographicToGnomonic(stereographic).isApprox(gnomonic, 1e-6f));
  EXPECT_TRUE(GnomonicToDirection<double>(gnomonic).isApprox(d / d.y(), 1e-6));
  // Directions at right angles to y land on the circle of radius 2, where the gnomonic image runs
  // off to infinity. At a squared radius of 3.995 the plain factor 4 / (4 - 3.995) would be 800;
  // the expected 400 shows that growth is capped near the circle.
  EXPECT_NEAR(StereographicToGnomonic<double>({std::sqrt(3.995), 0}).x(), 400 * std::sqrt(3.995), 1e-9);
  for (int axis = 0; axis < 3; ++axis) {
    const Vector3d step = 0.01 * Vector3d::Unit(axis);
    // A central difference: the two points lie 0.02 apart. The maps return floats, so the
    // tolerance has to leave room for rounding divided by that small step.
    const auto slope = [&](auto map) { return Eigen::Vector2f((map(d + step) - map(d - step)) / 0.02f); };
    EXPECT_LT((slope(DirectionToGnomonic<double>) - GnomonicDerivative(d).col(axis)).norm(), 1e-3);
    EXPECT_LT((slope(DirectionToStereographic<double>) - StereographicDerivative(d).col(axis)).norm(), 1e-3);
  }
}

TEST(Numerics, MeasuresVectorsAndCircles) {
  const Vector3d a(2, 0, 0), b(3, 4, 0);
  // The first argument is the direction projected onto: b = (3, 4, 0) splits along a into (3, 0,
  // 0) and the remainder (0, 4, 0). Swapped, the projection would be (0.72, 0.96, 0).
  EXPECT_EQ(ProjectOnto(a, b), Vector3d(3, 0, 0));
  EXPECT_EQ(RejectFrom(a, b), Vector3d(0, 4, 0));
  EXPECT_EQ(Perpendicular2D(Vector2d(1, 2), false), Vector2d(2, -1));
  EXPECT_TRUE(AreParallel<double>(a, -3 * a));
  // The points run counterclockwise as seen from +z, which makes the normal +z. Points on one line
  // have no circle and give an empty result.
  const auto circle = Circumcircle<double>({1, 0, 5}, {0, 1, 5}, {-1, 0, 5});
  ASSERT_TRUE(circle);
  EXPECT_TRUE(circle->centre.isApprox(Vector3d(0, 0, 5)));
  EXPECT_NEAR(circle->radius, 1, 1e-12);
  EXPECT_EQ(circle->normal, Vector3d(0, 0, 1));
  EXPECT_FALSE(Circumcircle<double>({0, 0, 0}, {1, 1, 1}, {2, 2, 2}));
}

TEST(Numerics, FindsRootsAndCloseValues) {
  // Coefficients start with the highest power. A double root is listed twice, and roots outside
  // the range are dropped, as -2 is in the next case.
  EXPECT_THAT(QuadraticRootsInRange<double>({1, -2, 1}, false, 0, 2), ElementsAre(1, 1));
  EXPECT_THAT(QuadraticRootsInRange<double>({1, -1, -6}, false, 0, 9), ElementsAre(3));
  // The roots of x² + 1 are ±i. With the flag set, their real part 0 is given once; without it
  // there is no result.
  EXPECT_THAT(QuadraticRootsInRange<double>({1, 0, 1}, true, -1, 1), ElementsAre(0));
  EXPECT_THAT(QuadraticRootsInRange<double>({1, 0, 1}, false, -1, 1), IsEmpty());
  // Picks one value from each list, keeping the lists' order: 5, 4, 6 spreads over 2, while 1, 4,
  // 6 spreads over 5. In the next case 1, 2 and 3, 2 tie, and the first is kept. An empty list
  // leaves nothing to combine.
  EXPECT_THAT(SmallestSpreadCombination<double>({{1, 5}, {4, 9}, {6}}), ElementsAre(5, 4, 6));
  EXPECT_THAT(SmallestSpreadCombination<double>({{1, 3}, {2}}), ElementsAre(1, 2));
  EXPECT_THAT(SmallestSpreadCombination<double>({{1}, {}}), IsEmpty());
}

TEST(Numerics, ConvertsColoursBothWays) {
  // Hue is in degrees, the rest from 0 to 1. Greys have no hue and use 0. For (1, 0, 0.5) the hue
  // comes to 60 · (0 - 0.5) = -30, which wraps to 330.
  const struct {
    double r, g, b, h, s, v;
  } cases[] = {{1, 0, 0, 0, 1, 1},         {0, 0, 0, 0, 0, 0},     {0.5, 0.5, 0.5, 0, 0, 0.5},
               {0.5, 1, 0.5, 120, 0.5, 1}, {0, 0.5, 1, 210, 1, 1}, {1, 0, 0.5, 330, 1, 1}};
  for (const auto& c : cases) {
    const Hsv<double> hsv = RgbToHsv(c.r, c.g, c.b);
    const Rgb<double> rgb = HsvToRgb(c.h, c.s, c.v);
    EXPECT_THAT((std::array{hsv.h, hsv.s, hsv.v, rgb.r, rgb.g, rgb.b}),
                ElementsAre(DoubleNear(c.h, 1e-9), DoubleNear(c.s, 1e-9), DoubleNear(c.v, 1e-9), DoubleNear(c.r, 1e-9),
                            DoubleNear(c.g, 1e-9), DoubleNear(c.b, 1e-9)));
  }
  EXPECT_EQ(HsvToRgb(360.0, 1.0, 1.0).r, 1);
}

TEST(Numerics, FollowsKnownCurves) {
  // With two degrees of freedom the distribution is 1 - exp(-x / 2), which gives an exact value to
  // compare with.
  EXPECT_NEAR(ChiSquareCdf(1.0, 2.0), 1 - std::exp(-0.5), 1e-12);
  EXPECT_NEAR(ChiSquareCdf(0.001, 1.0), 0.0252272, 1e-7);
  EXPECT_EQ(ChiSquareCdf(-1.0, 1.0), 0);
  // The integration bound comes first and the shape second: for shape 1 the integral from 2 is
  // exp(-2). The other way round it would be 2 / e, about 0.736.
  EXPECT_NEAR(UpperIncompleteGamma(2.0, 1.0), std::exp(-2.0), 1e-12);
  EXPECT_EQ(Smootherstep(0.5), 0.5);
  // (1 - 0.5³)³ = 0.875³, which a double holds exactly. A negative distance gets full weight, not
  // that of its absolute value.
  EXPECT_EQ(TricubeWeight(0.5), 0.669921875);
  EXPECT_EQ(TricubeWeight(-2.0), 1);
  // When the bounds cross, the lower one wins.
  EXPECT_EQ(Clamp(5, 9, 1), 9);
  EXPECT_EQ(Sign(-0.3), -1);
  EXPECT_NEAR(RadToDeg(DegToRad(30.0)), 30, 1e-12);
}

TEST(Numerics, ChecksNumbers) {
  const double nan = std::nan("");
  EXPECT_FALSE(IsFinite(nan) || AllFinite<double>(MatrixOf<double>::Constant(2, 2, 1 / 0.0)));
  // An empty vector counts as finite, having no entry that is not, but below it is no unit vector.
  EXPECT_TRUE(AllFinite<double>({}) && IsNearOne(1 + 1e-11) && HasNaN<double>({0, nan, 0}));
  EXPECT_FALSE(IsUnitVector<double>({}));
  EXPECT_TRUE(IsUnitVector<double>(Vector2d(0.6, 0.8)));
}

}  // namespace
}  // namespace zell
