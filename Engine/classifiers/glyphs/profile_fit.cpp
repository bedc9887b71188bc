// Profiles as straight pieces.
//
// A piece may stand for the samples between its ends when all of them lie in a band around it. Where some leave the
// band, the profile is cut at the farthest of them, on one side and on the other in turn. A profile that is too uneven
// for 16 points is fitted again with a wider band.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>

#include "Engine/classifiers/glyphs/chain_measures.h"
#include "Engine/classifiers/glyphs/glyph_profiles.h"

namespace zenk {
namespace {

void add_point(POINT_CHAIN& chain, i32 x, i32 y, i32 dx, i32 dy, i32 angle) {
  const i32 i = chain.count++;
  chain.x[i] = x, chain.y[i] = y, chain.dx[i] = dx, chain.dy[i] = dy, chain.angle[i] = angle;
  chain.turn[i] = angle - (i > 0 ? chain.angle[i - 1] : 0);
}

// Fits points, of which the k-th stands at x(k).
template <class X>
class BAND_FIT {
 public:
  BAND_FIT(std::span<const i32> values, X x, i32 tolerance, POINT_CHAIN& chain)
      : values_(values), x_(x), tolerance_(tolerance), chain_(chain) {}

  void run() {
    const i32 last = static_cast<i32>(values_.size()) - 1;
    for (chain_.count = 0; last > 0 && !split(0, last, 0); chain_.count = 0) tolerance_ = tolerance_ * 4 / 3;
    add_point(chain_, x_(last), values_[last], 0, 0, 0);
  }

 private:
  // False: too many points.
  bool split(i32 a, i32 b, i32 depth) {
    constexpr i32 DEEPEST = 16, STEEP = 61;
    const i32 length = x_(b) - x_(a), rise = values_[b] - values_[a], angle = int_atan_deg(length, rise);
    if (b - a > 1) {
      if (++depth >= DEEPEST) return false;
      const i32 slope = div_round(256 * rise, length), band = band_width(tolerance_, angle);
      const i32 highest = 256 * std::max(values_[a], values_[b]) + 2 * tolerance_;
      const i32 lowest = 256 * std::min(values_[a], values_[b]) - 2 * tolerance_;
      i32 from = a, high = -1, low = -1, above = 0, below = 0;  // the farthest points since the last cut
      for (i32 k = a + 1; k < b; ++k) {
        i32 top = 256 * values_[a] + band / 2 + slope * (x_(k) - x_(a)), bottom = top - band;
        if (std::abs(angle) >= STEEP) top = std::min(top, highest), bottom = std::max(bottom, lowest);
        const i32 value = 256 * values_[k];
        if (value - top > above) {
          if (low >= 0 && !split(from, low, depth)) return false;
          if (low >= 0) from = low, low = -1, below = 0;
          high = k, above = value - top;
        } else if (value - bottom < below) {
          if (high >= 0 && !split(from, high, depth)) return false;
          if (high >= 0) from = high, high = -1, above = 0;
          low = k, below = value - bottom;
        }
      }
      if (const i32 cut = std::max(low, high); cut >= 0) return split(from, cut, depth) && split(cut, b, depth);
    }
    if (chain_.count + 1 >= POINT_CHAIN::MOST_POINTS) return false;
    add_point(chain_, x_(a), values_[a], length, rise, angle);
    return true;
  }

  const std::span<const i32> values_;
  const X x_;
  i32 tolerance_;
  POINT_CHAIN& chain_;
};

void set_directions(POINT_CHAIN& chain) {
  for (i32 k = 0; k < chain.count; ++k) {
    const bool is_last = k + 1 == chain.count;
    chain.dy[k] = is_last ? 0 : chain.y[k + 1] - chain.y[k];
    chain.angle[k] = is_last ? 0 : int_atan_deg(chain.dx[k], chain.dy[k]);
    chain.turn[k] = chain.angle[k] - (k > 0 ? chain.angle[k - 1] : 0);
  }
}

// What each point lies behind the lowest ones on both of its sides.
void profile_notch_chains(EDGE_PROFILE& profile) {
  POINT_CHAIN &notch = profile.notch, &hull = profile.hull;
  notch = hull = profile.fit;
  const auto lower = [&](i32 from, i32 to, i32 step) {
    i32 lowest = profile.range;
    for (i32 k = from; k != to && notch.y[k]; k += step) {
      const i32 now = std::min(notch.y[k], lowest);
      notch.y[k] -= now, lowest = now;
    }
  };
  lower(0, notch.count, 1);
  lower(notch.count - 1, -1, -1);
  for (i32 k = 0; k < hull.count; ++k) hull.y[k] -= notch.y[k];
  set_directions(notch), set_directions(hull);
}

i32 size_of_profile(i32 count, i32 range) { return (std::min(count, range) + 2 + 3 * std::max(count, range)) / 4; }

}  // namespace

i32 fit_tolerance(i32 count, i32 range) {
  constexpr i32 SMALL = 10, LARGE = 28;
  const i32 size = std::max(size_of_profile(count, range), SMALL);
  return size >= LARGE ? 5 * size : (13 * size + 2) / 4 + 64;
}

i32 band_width(i32 tolerance, i32 angle) {
  static const auto BY_ANGLE = [] {
    std::array<i32, 91> widths{};
    for (std::size_t i = 0; i < widths.size(); ++i)
      widths[i] = static_cast<i32>(
          std::lround(512 / std::cos(static_cast<f64>(std::min<std::size_t>(i, 89)) * std::numbers::pi / 180)));
    return widths;
  }();
  return tolerance * BY_ANGLE[std::abs(angle)] / 128;
}

void profile_fit(std::span<const i32> samples, i32 range, POINT_CHAIN& fit) {
  const i32 tolerance = fit_tolerance(static_cast<i32>(samples.size()), range);
  BAND_FIT(
      samples, [](i32 k) { return k; }, tolerance, fit)
      .run();
}

void edge_chains_build(EDGE_PROFILE& profile) {
  const POINT_CHAIN& fit = profile.fit;
  profile_fit(std::span(profile.sample).first(profile.count), profile.range, profile.fit);
  profile_notch_chains(profile);
  const i32 tolerance = 2 * fit_tolerance(profile.count, profile.range);
  BAND_FIT(
      std::span(fit.y).first(fit.count), [&](i32 k) { return fit.x[k]; }, tolerance, profile.coarse)
      .run();
}

}  // namespace zenk
