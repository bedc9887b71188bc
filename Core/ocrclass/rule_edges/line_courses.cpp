#include "Core/ocrclass/rule_edges/line_courses.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

namespace zenk {

namespace {

// Weighted points, for a line through them.
struct SUMS {
  f64 n = 0, x = 0, y = 0, xx = 0, xy = 0;

  void add(const SUMS& other, f64 weight) {
    n += weight * other.n, x += weight * other.x, y += weight * other.y;
    xx += weight * other.xx, xy += weight * other.xy;
  }
  f64 spread() const { return xx - x * x / n; }
  f64 drift() const { return xy - x * y / n; }
  f64 at(f64 place, f64 slope) const { return y / n + slope * (place - x / n); }
};

f64 slope_of(f64 drift, f64 spread) {
  constexpr f64 STEEPEST = 0.2;
  return spread > 1 ? std::clamp(drift / spread, -STEEPEST, STEEPEST) : 0;
}

f32 middle_of(const EDGE_STRETCH& s) { return static_cast<f32>(s.place) + static_cast<f32>(s.length) / 2; }

SUMS sums_of(const EDGE_STRETCH& s) {
  const f64 n = s.length, x = middle_of(s), y = s.across;
  return {n, n * x, n * y, n * (x * x + (n * n - 1) / 12), n * x * y};
}

// What is asked of a stretch again and again.
struct POINTS {
  SUMS sums;
  std::size_t bin;
  EDGE_COURSE::PLACE middle;
  f32 across;
  bool beside_stroke, faces_stroke;
};

// Each bin becomes the sum of those around it.
void gather(std::vector<SUMS>& bins, std::size_t around, std::vector<SUMS>& scratch) {
  scratch = bins;
  SUMS window;
  for (std::size_t i = 0, end = 0; i < bins.size(); ++i) {
    for (; end < std::min(i + around + 1, bins.size()); ++end) window.add(scratch[end], 1);
    if (i > around) window.add(scratch[i - around - 1], -1);
    bins[i] = window;
  }
}

class COURSE_FIT {
 public:
  COURSE_FIT(SEEN_EDGE& a, SEEN_EDGE& b, const LINE_HABITS& habits)
      : edges_{&a, &b}, habits_(habits), bin_(a.course.bin), bins_(a.course.rows.size()) {
    for (std::size_t k = 0; k < 2; ++k) {
      points_[k].reserve(edges_[k]->stretches.size());
      for (const EDGE_STRETCH& s : edges_[k]->stretches)
        points_[k].push_back({sums_of(s), static_cast<std::size_t>(s.place / bin_),
                              edges_[k]->course.place_of(middle_of(s)), static_cast<f32>(s.across), s.beside_stroke,
                              s.faces_stroke});
    }
  }

  void fit_apart(bool is_first);
  void fit_together(f32 reach);
  void teach(LINE_HABITS& habits) const {
    habits.add_thickness(thickness_, seen_);
    if (both_.n > 1) habits.add_slope(both_.spread(), both_.drift());
  }

 private:
  static constexpr std::size_t AROUND = 4;  // bins on each side, twice over; rules of bound books bend
  static constexpr f64 BESIDE_STROKE = 0.1, FACING_STROKE = 0.05, OUTSIDE = 0.1;  // weights

  template <class WEIGHT>
  void take_points(WEIGHT weight);
  bool find_asides();
  f64 centre(std::size_t bin) const { return (static_cast<f64>(bin) + 0.5) * bin_; }

  const std::array<SEEN_EDGE*, 2> edges_;
  const LINE_HABITS& habits_;
  const i32 bin_;
  const std::size_t bins_;
  std::array<std::vector<POINTS>, 2> points_;  // of each edge
  std::array<std::vector<SUMS>, 2> sums_;      // the same by bin
  std::array<std::vector<f64>, 2> asides_;
  std::vector<SUMS> rest_, scratch_;
  SUMS both_;                     // all points, as if the line had no thickness
  f64 thickness_ = 0, seen_ = 0;  // and how many pixels tell it
};

template <class WEIGHT>
void COURSE_FIT::take_points(WEIGHT weight) {
  for (std::size_t k = 0; k < 2; ++k) {
    sums_[k].assign(bins_, {});
    for (const POINTS& p : points_[k])
      if (const f64 w = weight(edges_[k]->course, p) * (p.beside_stroke ? BESIDE_STROKE : 1); w > 0)
        sums_[k][p.bin].add(p.sums, w);
  }
}

// Roughly, each edge by itself but for the slope. What lies inside of the line counts for more than what stands out.
void COURSE_FIT::fit_apart(bool is_first) {
  take_points([&](const EDGE_COURSE& course, const POINTS& p) {
    const bool stands_out = !is_first && course.height(p.middle, p.across) > 0;
    return (stands_out ? OUTSIDE : 1) * (p.faces_stroke ? FACING_STROKE : 1);
  });
  for (std::vector<SUMS>& sums : sums_) gather(sums, 2 * AROUND, scratch_);
  for (std::size_t k = 0; k < 2; ++k) {
    std::vector<f32>& rows = edges_[k]->course.rows;
    std::size_t known = bins_;  // the last bin where the edge is seen
    for (std::size_t i = 0; i < bins_; ++i) {
      const SUMS &own = sums_[k][i], &other = sums_[!k][i];
      if (own.n <= 0) {
        if (known < bins_) rows[i] = rows[known];
        continue;
      }
      const f64 spread = own.spread() + (other.n > 0 ? other.spread() : 0);
      const f64 drift = own.drift() + (other.n > 0 ? other.drift() : 0);
      rows[i] = static_cast<f32>(own.at(centre(i), slope_of(drift, spread)));
      if (known == bins_) std::fill(rows.begin(), rows.begin() + static_cast<std::ptrdiff_t>(i), rows[i]);
      known = i;
    }
  }
}

// Finds how far each edge lies aside from the middle between them. False when one is not seen at all.
bool COURSE_FIT::find_asides() {
  constexpr std::size_t AROUND_WIDELY = 32;  // bins on each side
  constexpr f64 OTHERS = 150;                // as many pixels as other lines count for
  const auto middle = [this](std::size_t i) {
    return (static_cast<f64>(edges_[0]->course.rows[i]) + edges_[1]->course.rows[i]) / 2;
  };
  std::array<SUMS, 2> all;
  for (std::size_t k = 0; k < 2; ++k) {
    rest_.assign(bins_, {});
    for (std::size_t i = 0; i < bins_; ++i) {
      const std::size_t next = std::min(i + 1, bins_ - 1), last = next > 0 ? next - 1 : 0;
      const f64 slope = (middle(next) - middle(last)) / bin_;
      const SUMS& s = sums_[k][i];
      rest_[i] = {.n = s.n, .y = s.y - middle(i) * s.n - slope * (s.x - centre(i) * s.n)};
      all[k].add(rest_[i], 1);
    }
    if (all[k].n < 1) return false;
    gather(rest_, AROUND_WIDELY, scratch_);
    asides_[k].resize(bins_);
    for (std::size_t i = 0; i < bins_; ++i) {
      const SUMS& s = rest_[i].n >= 1 ? rest_[i] : all[k];
      asides_[k][i] = s.y / s.n;
    }
  }
  const f64 way = all[1].y / all[1].n - all[0].y / all[0].n;
  thickness_ = std::abs(way), seen_ = std::min(all[0].n, all[1].n);
  const f64 more = (habits_.thickness_near(thickness_) - thickness_) * OTHERS / (OTHERS + seen_) / 2;
  for (std::size_t k = 0; k < 2; ++k)
    for (f64& aside : asides_[k]) aside += (k == 1) == (way > 0) ? more : -more;
  return true;
}

// By the pixels that stand off no farther than `reach`. How thick the line is, all of it tells, and other lines.
void COURSE_FIT::fit_together(f32 reach) {
  constexpr f64 OTHERS_SPREAD = 150000;  // 100 pixels of both edges
  take_points([&](const EDGE_COURSE& course, const POINTS& p) {
    return std::abs(course.height(p.middle, p.across)) <= reach ? 1.0 : 0.0;
  });
  if (!find_asides()) return;
  std::vector<SUMS>& both = sums_[0];
  both_ = {};
  for (std::size_t i = 0; i < bins_; ++i) {
    for (std::size_t k = 0; k < 2; ++k) {
      SUMS& s = sums_[k][i];
      s.xy -= asides_[k][i] * s.x, s.y -= asides_[k][i] * s.n;
    }
    both[i].add(sums_[1][i], 1);
    both_.add(both[i], 1);
  }
  for (int i = 0; i < 2; ++i) gather(both, AROUND, scratch_);
  const f64 others = habits_.knows_slope() ? OTHERS_SPREAD : 0;
  for (std::size_t i = 0; i < bins_; ++i) {
    if (both[i].n < 1) continue;
    const f64 spread = both[i].spread() + others;
    const f64 drift = both[i].drift() + (others > 0 ? others * habits_.slope() : 0);
    const f64 row = both[i].at(centre(i), slope_of(drift, spread));
    for (std::size_t k = 0; k < 2; ++k) edges_[k]->course.rows[i] = static_cast<f32>(row + asides_[k][i]);
  }
}

}  // namespace

void fit_line_courses(SEEN_EDGE& a, SEEN_EDGE& b, LINE_HABITS& habits) {
  COURSE_FIT fit(a, b, habits);
  fit.fit_apart(true);
  fit.fit_apart(false);
  fit.fit_together(0.8f);
  fit.fit_together(0.55f);
  fit.teach(habits);
}

}  // namespace zenk
