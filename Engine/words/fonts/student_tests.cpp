/*
 * Turns the distance between means, or between a mean and a value, into a small verdict by
 * Student's t. Both tests raise the spread to a least value, so samples that happen to be
 * identical do not reject tiny differences. Limits come from tables by degrees of freedom, and too
 * few samples give 0.
 */
#include "Engine/words/fonts/student_tests.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace zenk {

namespace {

constexpr i32 TABLE_SIZE = 26;

}  // namespace

f32 t_quantile(QUANTILE quantile, i32 freedom) {
  static constexpr std::array<f32, TABLE_SIZE> Q995{
      0,      63.657f, 9.925f, 5.841f, 4.604f, 4.032f, 3.707f, 3.499f, 3.355f, 3.25f,  3.169f, 3.106f, 3.055f,
      3.012f, 2.977f,  2.947f, 2.921f, 2.898f, 2.878f, 2.861f, 2.845f, 2.831f, 2.819f, 2.807f, 2.797f, 2.787f};
  static constexpr std::array<f32, TABLE_SIZE> Q975{
      0,     12.706f, 4.303f, 3.182f, 2.776f, 2.571f, 2.447f, 2.365f, 2.306f, 2.262f, 2.228f, 2.201f, 2.179f,
      2.16f, 2.145f,  2.131f, 2.12f,  2.11f,  2.101f, 2.093f, 2.086f, 2.08f,  2.074f, 2.069f, 2.064f, 2.06f};
  static constexpr std::array<f32, TABLE_SIZE> Q90{
      0,     3.078f, 1.886f, 1.638f, 1.533f, 1.476f, 1.44f,  1.415f, 1.397f, 1.383f, 1.372f, 1.363f, 1.356f,
      1.35f, 1.345f, 1.341f, 1.337f, 1.333f, 1.33f,  1.328f, 1.325f, 1.323f, 1.321f, 1.319f, 1.318f, 1.316f};
  // Entry 0 is a filler that the clamp keeps out of reach; beyond 25 degrees the last entry
  // serves.
  const std::size_t i = static_cast<std::size_t>(std::clamp(freedom, 1, TABLE_SIZE - 1));
  return quantile == QUANTILE::Q90 ? Q90[i] : quantile == QUANTILE::Q975 ? Q975[i] : Q995[i];
}

int fontmgr_t_test_two(const FONT_MEASURE& a, const FONT_MEASURE& b, f32 least_sd) {
  const i32 freedom = a.count + b.count - 2;
  // One sample each leaves no freedom; one against two is enough, the single one adding nothing to
  // the pooled spread.
  if (freedom < 1 || a.count < 1 || b.count < 1) return 0;
  const f32 sa = std::max(a.sd, least_sd), sb = std::max(b.sd, least_sd);
  const f32 pooled =
      (sa * sa * static_cast<f32>(a.count - 1) + sb * sb * static_cast<f32>(b.count - 1)) / static_cast<f32>(freedom);
  const f32 error =
      std::max(std::sqrt(pooled * (1 / static_cast<f32>(a.count) + 1 / static_cast<f32>(b.count))), least_sd);
  // Without any error to divide by, a quarter of the plain difference stands in. Means 20 and 21,
  // five samples each with spread 1, give t = 1.58: between 1.397 and 3.355, so undecided.
  const f32 t = std::abs(error > 0 ? (a.mean - b.mean) / error : (a.mean - b.mean) * 0.25f);
  if (t < t_quantile(QUANTILE::Q90, freedom)) return 1;
  return t <= t_quantile(QUANTILE::Q995, freedom) ? 0 : -1;
}

int fontmgr_t_test_value(const FONT_MEASURE& sample, f32 value, f32 least_sd) {
  const i32 freedom = sample.count - 1;
  if (freedom < 1) return 0;
  const f32 n = static_cast<f32>(sample.count), sd = std::max(sample.sd, least_sd);
  const f32 distance = std::abs(sample.mean - value);
  const auto measured = [&](f32 error) {
    error = std::max(error * sd, least_sd);
    return error > 0 ? distance / error : distance;
  };
  // The value is judged as a newcomer and as one already in the sample; the second error is
  // smaller, so its distance is larger. Four samples with mean 20 and spread 1 put 23 at 2.68 and
  // 3.46, which ends in 0.
  const f32 as_new = measured(std::sqrt(1 + 1 / n)), as_old = measured(std::sqrt(1 - 1 / n));
  if (as_old < t_quantile(QUANTILE::Q90, freedom)) return 2;
  if (as_new > t_quantile(QUANTILE::Q995, freedom)) return -2;
  // With two samples the first limit is 3.078, above this one, so 1 cannot come out.
  if (as_old < FIXED_QUANTILE) return 1;
  return as_new <= t_quantile(QUANTILE::Q975, freedom) ? 0 : -1;
}

}  // namespace zenk
