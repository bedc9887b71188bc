#include "host/decomposition/rule_tracing.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <tuple>

namespace zenk {

namespace {

constexpr i32 MEMORY = 256;  // places; how long a way tells where a rule goes on

u64 reversed(u64 word) {
  word = (word >> 1 & 0x5555555555555555) | (word & 0x5555555555555555) << 1;
  word = (word >> 2 & 0x3333333333333333) | (word & 0x3333333333333333) << 2;
  word = (word >> 4 & 0x0f0f0f0f0f0f0f0f) | (word & 0x0f0f0f0f0f0f0f0f) << 4;
  return __builtin_bswap64(word);
}

// The bits of a word, the place next to `place` on the way first.
template <i32 WAY>
u64 in_order(u64 bits, i32 place) {
  return WAY > 0 ? bits << place % 64 : reversed(bits) << (63 - (place - 1) % 64);
}

i32 count_runs(u64 bits) { return count_ink(bits & ~(bits >> 1)); }

// Drops all runs of fewer set bits. What lies outside of the word counts as set.
u64 long_runs(u64 bits, i32 least) {
  const u64 first = leading_ones(std::countl_one(bits));
  for (i32 done = 1, step; done < least; done += step) {
    step = std::min(done, least - done);
    bits &= bits << step | ~(~u64{0} << step);
  }
  for (i32 done = 1, step; done < least; done += step) {
    step = std::min(done, least - done);
    bits |= bits >> step;
  }
  return bits | first;
}

// Where a stroke is filled along its middle for longer than by halftone dots that touch.
u64 solid_places(const u64* level, i32 half, u64 places, i32 dots) {
  u64 core = level[0];
  for (i32 d = 1; 2 * d < half; ++d) core &= level[-d] & level[d];
  u64 solid = long_runs(core | ~places, dots);
  if (half == 1)  // a thin one lies in one row or the next
    solid |= long_runs(level[-1] | ~places, dots) | long_runs(level[1] | ~places, dots);
  return solid & places;
}

// Whether the ink beside a stroke is one that runs along all of it, with clear paper between the two.
bool is_other_stroke(const u64* level, i32 side, i32 half, i32 edge, u64 beside, u64 filled) {
  if (beside != filled) return false;
  for (i32 d = half + 1; d <= edge; ++d)
    if (!(level[side * d] & filled)) return true;
  return false;
}

}  // namespace

TraceLimits::TraceLimits(i32 resolution) {
  constexpr i32 LEAST = 75;
  constexpr i32 LENGTHS_AN_INCH = 3, THICKNESSES_AN_INCH = 11, GAPS_AN_INCH = 10, DOTS_AN_INCH = 85;
  constexpr i32 DOT_ROWS_AN_INCH = 32, STROKES_AN_INCH = 35, SHORTEST_ROW = 8;
  constexpr i32 MOST_THICKNESS = 52;  // pixels; the planes hold no more
  resolution = std::max(resolution, LEAST);
  length = resolution / LENGTHS_AN_INCH;
  thickness = std::min(resolution / THICKNESSES_AN_INCH + 1, MOST_THICKNESS);
  gap = resolution / GAPS_AN_INCH;
  dots = std::clamp(resolution / DOT_ROWS_AN_INCH, SHORTEST_ROW, 32);
  dots_apart = resolution / STROKES_AN_INCH;
  beside = std::max(resolution / DOTS_AN_INCH, 2);
}

void Stroke::join(const Stroke& part) {
  const Stroke& first = part.from < from ? part : *this;
  const Stroke& last = part.to > to ? part : *this;
  const f64 at_from = first.at(first.from), at_to = last.at(last.to);
  from = first.from, far_from = first.far_from;
  to = last.to, far_to = last.far_to;
  slope = (at_to - at_from) / length(), start = at_from - slope * from;
}

// --- The pixels ---

template <bool VERTICAL>
std::pair<i32, i32> InkAlong<VERTICAL>::span(i32 place, i32 at, i32 most) const {
  if (!has(place, at)) return {at, at};
  i32 from = at, to = at + 1;
  while (to - from <= most && has(place, from - 1)) --from;
  while (to - from <= most && has(place, to)) ++to;
  return {from, to};
}

// 64 of a row, which may lie outside in part.
template <bool VERTICAL>
u64 InkAlong<VERTICAL>::pixels(i32 y, i32 x) const {
  const u8* row = image_.row(y);
  const i32 byte = x >> 3, shift = x & 7;
  if (byte >= 0 && byte + 9 <= bytes_) return load_word(row + byte) << shift | row[byte + 8] >> (8 - shift);
  u64 word = 0;
  for (i32 i = std::max(0, -byte); i < 9 && byte + i < bytes_; ++i) {
    const i32 left = 56 - 8 * i + shift;
    word |= left >= 0 ? u64{row[byte + i]} << left : u64{row[byte + i]} >> -left;
  }
  return word;
}

template <bool VERTICAL>
void InkAlong<VERTICAL>::read_columns(i32 word, i32 middle) {
  word_ = word, first_ = middle - 32;
  const i32 top = 64 * word, rows = std::min(64, length - top), byte = first_ >> 3, shift = first_ & 7;
  if (byte >= 0 && byte + 9 <= bytes_) {
    const u8* p = image_.row(top) + byte;
    for (i32 i = 0; i < rows; ++i, p += image_.stride) columns_[i] = load_word(p) << shift | p[8] >> (8 - shift);
  } else {
    for (i32 i = 0; i < rows; ++i) columns_[i] = pixels(top + i, first_);
  }
  std::fill(columns_ + rows, columns_ + 64, 0);
  transpose(columns_);
}

// --- Where a rule ends ---

// Told by what is met on the way from inside of it. Clean places speak for the rule, what covers it a little against
// it, paper more; it ends where the sum was best.
template <bool VERTICAL>
class RuleTracer<VERTICAL>::EndSearch {
 public:
  explicit EndSearch(const TraceLimits& limits) : limits_(limits) {}

  struct Places {
    i32 count = 0, clean = 0, covered = 0, crossed = 0;  // crossed ones are covered, too
    i32 breaks = 0;                                      // gaps
    i32 empty() const { return count - clean - covered; }
    Places operator+(const Places& p) const {
      return {count + p.count, clean + p.clean, covered + p.covered, crossed + p.crossed, breaks + p.breaks};
    }
  };

  // The next places, the nearest one in the first bit. False when the end was passed.
  bool go_on(u64 filled, u64 clean, u64 crossed, i32 count) {
    constexpr i32 CLEAN = 2, COVERED = -1, EMPTY = -3, GIVE_UP = -4;  // the last for each place of the longest gap
    for (i32 run; count > 0; count -= run) {
      if (clean >> 63) {
        run = std::min(std::countl_one(clean), count);
        behind_.clean += run, sum_ += CLEAN * run, gap_ = 0;
      } else if (filled >> 63) {
        run = std::min({std::countl_one(filled), std::countl_zero(clean), count});
        behind_.covered += run, sum_ += COVERED * run, gap_ = 0;
        behind_.crossed += count_ink(crossed & leading_ones(run));
      } else {
        run = std::min(std::countl_zero(filled), count);
        behind_.breaks += gap_ == 0;
        sum_ += EMPTY * run, gap_ += run;
      }
      behind_.count += run;
      note_end();
      if (gap_ > limits_.gap || sum_ < GIVE_UP * limits_.gap) return false;
      if (run < count) filled <<= run, clean <<= run, crossed <<= run;
    }
    return true;
  }

  // How far away it is: in the middle of a rule that crosses there, or behind the letter that stands on the end.
  i32 end() const {
    const bool is_crossed = 2 * tail_.crossed > tail_.count;
    if (tail_.count > (is_crossed ? limits_.thickness + 2 : limits_.gap)) return whole_.count;
    return whole_.count + (is_crossed ? tail_.count / 2 : tail_.count);
  }
  i32 far() const { return std::max(far_, end()); }
  const Places& whole() const { return whole_; }

 private:
  void note_end() {
    constexpr i32 MOST = 3;  // empty places to each clean one, or a third of all
    if (sum_ > 0) {
      whole_ = whole_ + behind_;
      behind_ = tail_ = {}, sum_ = 0;
    }
    if (behind_.empty() == 0) tail_ = behind_;
    const i32 empty = behind_.empty();
    const bool is_broken = behind_.covered == 0 && empty <= MOST * behind_.clean;
    const bool is_filled = MOST * empty <= behind_.count;
    if (gap_ == 0 && (is_broken || is_filled)) far_ = whole_.count + behind_.count;
  }

  const TraceLimits& limits_;
  Places whole_, behind_, tail_;  // up to the end, from there on, and the ink right behind it
  i32 sum_ = 0;                   // of what is behind
  i32 gap_ = 0;                   // places since the last ink
  i32 far_ = 0;
};

// --- The way ---

template <bool VERTICAL>
std::pair<f64, f64> RuleTracer<VERTICAL>::Sums::line() const {
  const f64 spread = weight * xx - x * x, slope = spread > 0 ? (weight * xy - x * y) / spread : 0;
  return {(y - slope * x) / weight, slope};
}

template <bool VERTICAL>
std::optional<Stroke> RuleTracer<VERTICAL>::trace(i32 place, i32 at) {
  const auto [from, to] = ink.span(place, at, limits_.thickness);
  if (from == to || to - from > limits_.thickness) return {};
  const auto [first, end] = without_dots(place, from, to);
  return follow({(first + end) / 2.0, slope_, knows_slope_ ? MEMORY : 0}, place, end - first);
}

// The part of a span that goes on beside it; halftone dots that touch a rule do not.
template <bool VERTICAL>
std::pair<i32, i32> RuleTracer<VERTICAL>::without_dots(i32 place, i32 from, i32 to) {
  constexpr i32 BESIDE = 6;
  const i32 word = place / 64, bit = place % 64, rough = std::max(1, limits_.beside / 3);
  const i32 end = std::min({bit + BESIDE + 1, 64, ink.length - 64 * word});
  const u64 beside = leading_ones(end) & ~leading_ones(bit - BESIDE);
  const auto goes_on = [&](i32 at) { return (ink.places(word, at, (from + to) / 2) & beside) == beside; };
  i32 first = from, last = to - 1;
  while (first < last && !goes_on(first)) ++first;
  while (first < last && !goes_on(last)) --last;
  if (!goes_on(first) || (first - from <= rough && to - 1 - last <= rough)) return {from, to};
  return {first, last + 1};
}

template <bool VERTICAL>
Stroke RuleTracer<VERTICAL>::trace_again(const Stroke& stroke) {
  const i32 middle = (stroke.from + stroke.to) / 2;
  return follow({stroke.at(middle), slope_, MEMORY}, middle, stroke.thickness).value_or(stroke);
}

template <bool VERTICAL>
std::optional<Stroke> RuleTracer<VERTICAL>::follow(const Course& start, i32 place, f64 thickness) {
  start_ = place;
  ink_ = thickness, places_ = 1;
  sums_ = {};
  filled_ = solid_ = dots_ = ink_above_ = ink_below_ = other_above_ = other_below_ = 0;
  EndSearch ahead(limits_), back(limits_);
  follow<1>(start, ahead);
  if (sums_.weight == 0) return {};
  Course behind = start;
  if (sums_.weight > MEMORY / 4) {
    std::tie(behind.at, behind.slope) = sums_.line();
    behind.known = std::max(start.known, ahead.end());
  }
  follow<-1>(behind, back);

  Stroke stroke{.from = place - back.end(),
                .to = place + ahead.end(),
                .far_from = place - back.far(),
                .far_to = place + ahead.far()};
  if (stroke.length() <= 0) return {};
  f64 slope = sums_.line().second;
  if (knows_slope_)
    slope = slope_ + (slope - slope_) * std::min(1.0, sums_.weight / MEMORY);  // a short one tells little
  stroke.slope = slope, stroke.start = (sums_.y - slope * sums_.x) / sums_.weight - slope * place;
  stroke.thickness = ink_ / places_;
  stroke.is_double = 2 * (other_above_ + other_below_) > filled_;
  stroke.verdict = judge(stroke, ahead, back);
  if (VERTICAL && stroke.verdict != Stroke::NOTHING && stroke.length() > 2 * limits_.length) {
    for (i32 from; (from = without_letter(stroke, stroke.from, 1)) != stroke.from;)
      stroke.from = stroke.far_from = from;
    for (i32 to; (to = without_letter(stroke, stroke.to, -1)) != stroke.to;) stroke.to = stroke.far_to = to;
  }
  if (stroke.verdict == Stroke::RULE) {
    if (!knows_slope_) stroke.verdict = Stroke::LIKELY;  // it may have missed an end
    if (stroke.length() > longest_) longest_ = stroke.length(), slope_ = slope, knows_slope_ = true;
  }
  return stroke;
}

// Where a rule down the page ends on the way in from an end. A worn rule goes on behind a gap, and so it seems to where
// a letter stands in line with it; but that is stouter than the rule.
template <bool VERTICAL>
i32 RuleTracer<VERTICAL>::without_letter(const Stroke& stroke, i32 end, i32 way) const {
  constexpr f64 STOUT = 1.2, ROUGH = 0.5;  // times the rule, and pixels
  const auto ink_at = [&](i32 place) {
    const i32 at = static_cast<i32>(std::floor(stroke.at(place)));
    for (const i32 near : {at, at - 1, at + 1})
      if (const auto [from, to] = ink.span(place, near, limits_.thickness); from < to) return to - from;
    return 0;
  };
  i32 place = way > 0 ? end : end - 1, left = limits_.length;
  while (left > 0 && ink_at(place) == 0) place += way, --left;
  f64 letter = 0, height = 0;
  for (i32 here; left > 0 && (here = ink_at(place)) > 0; place += way, --left) {
    if (here > limits_.thickness) return end;  // a rule that crosses there
    letter += here, ++height;
  }
  if (left == 0 || letter <= (STOUT * stroke.thickness + ROUGH) * height) return end;
  while (left > 0 && ink_at(place) == 0) place += way, --left;
  return left == 0 ? end : way > 0 ? place : place + 1;
}

// Goes on from the start, ahead or back, until the end was passed.
template <bool VERTICAL>
template <i32 WAY>
void RuleTracer<VERTICAL>::follow(Course course, EndSearch& end) {
  constexpr i32 FIRST = 16;       // places; on so short a way a wrong slope does not lose the rule
  constexpr i32 LEAST_CLEAN = 3;  // a third of the first places
  constexpr f64 STEEP = 0.1;      // no page leans so much
  for (i32 place = start_; WAY > 0 ? place < ink.length : place > 0;) {
    const i32 room = WAY > 0 ? std::min(64 - place % 64, ink.length - place) : (place - 1) % 64 + 1;
    i32 count = std::min(room, std::max(FIRST, course.known / 2));
    const View view = look_on<WAY>(course, place, count);
    if (WAY > 0 && sums_.weight == 0 && LEAST_CLEAN * count_ink(view.clean) < count) return;
    filled_ += count_ink(view.filled), solid_ += count_ink(view.solid);
    ink_above_ += view.ink_above, ink_below_ += view.ink_below, dots_ += view.dots;
    other_above_ += view.other_above, other_below_ += view.other_below;

    const i32 known_end = end.end();
    const bool goes_on = end.go_on(in_order<WAY>(view.filled, place), in_order<WAY>(view.clean, place),
                                   in_order<WAY>(view.crossed, place), count);
    if (view.weight > 0) {
      if (end.end() > known_end) {
        const f64 middle = WAY * count / 2.0;
        sums_.add(view.weight, place + middle - start_, course.at + course.slope * middle + view.off);
        ink_ += view.ink, places_ += view.weight;
      }
      const f64 off = view.off * std::min(1.0, 2.0 * view.weight / count);
      const f64 known = std::min(course.known, MEMORY) + count;
      course.at += off * std::min(0.7, 2 * count / known);
      course.slope += WAY * off / known;
    }
    if (!goes_on || std::abs(course.slope) > STEEP) return;
    course.at += WAY * course.slope * count;
    course.known += count;
    place += WAY * count;
  }
}

// Looks at the next places. Once a rule is known well it is found again where it bends, or where it runs in steps, as
// on pages that were set straight; then only the places before the step count.
template <bool VERTICAL>
template <i32 WAY>
typename RuleTracer<VERTICAL>::View RuleTracer<VERTICAL>::look_on(Course& course, i32 place, i32& count) {
  constexpr i32 SURE = 64, BREAK = 8;   // places
  constexpr f64 FAR_OFF = 1, STEP = 2;  // pixels
  const auto look_aside = [&](f64 aside) {
    const f64 middle = course.at + aside + WAY * course.slope * count / 2;
    return look(WAY > 0 ? place : place - count, count, middle, course.slope);
  };
  View view = look_aside(0);
  if (std::abs(view.off) > FAR_OFF && 2 * view.weight > count && course.known >= MEMORY) {
    course.at += view.off;
    view = look_aside(0);
  }
  if (course.known < SURE) return view;
  if (2 * count_ink(view.filled) < count)
    for (const f64 aside : {STEP, -STEP})
      if (const View other = look_aside(aside); 2 * other.weight > count) {
        course.at += aside;
        return other;
      }
  if (view.filled) {
    const i32 filled = 64 - std::countr_zero(in_order<WAY>(view.filled, place));
    if (filled + BREAK < count) count = filled;
  }
  return view;
}

template <bool VERTICAL>
typename RuleTracer<VERTICAL>::View RuleTracer<VERTICAL>::look(i32 from, i32 count, f64 middle, f64 slope) {
  constexpr i32 REACH = InkAlong<VERTICAL>::REACH, HEAVY = 3;
  const i32 half = (static_cast<i32>(ink_ / places_ + 0.5) + 1) / 2;
  const i32 edge = std::min(half + half / 3 + 3, REACH - 1);  // rough ones wander
  const i32 reach = std::min(edge + limits_.beside, REACH);
  std::array<u64, 2 * REACH + 1> planes{};
  u64* const level = planes.data() + REACH;
  const f64 rounding = read_planes(level, reach, from, count, middle, slope);

  View view;
  const i32 inner = std::max(half / 2, 1);
  view.filled = level[-inner] | level[0] | level[inner];
  u64 above = level[-1], below = level[1];  // ink all the way to the edge
  u64 swollen = 0;                          // by something that touches it
  for (i32 d = 2; d <= edge; ++d) {
    above &= level[-d], below &= level[d];
    if (d == half + 1) swollen = above | below;
  }
  u64 any_above = 0, any_below = 0;
  for (i32 d = edge; d <= reach; ++d) any_above |= level[-d], any_below |= level[d];
  any_above &= view.filled, any_below &= view.filled;
  view.ink_above = count_ink(any_above), view.ink_below = count_ink(any_below);
  if (!any_below && is_other_stroke(level, -1, half, edge, any_above, view.filled)) view.other_above = view.ink_above;
  if (!any_above && is_other_stroke(level, 1, half, edge, any_below, view.filled)) view.other_below = view.ink_below;
  view.solid = solid_places(level, half, leading_ones(count) >> from % 64, limits_.dots);
  view.clean = view.filled & ~above & ~below;
  const bool may_be_in_tint = 4 * count_ink(view.solid) >= 3 * count;
  if (!may_be_in_tint) view.clean &= ~(any_above & any_below);
  view.dots = count_runs(level[-reach]) + count_runs(level[reach]);
  // A heavy rule is solid; a row of touching letters has holes.
  for (i32 d = 0; half >= HEAVY && d < half - half / 3; ++d) view.clean &= level[-d] & level[d];
  view.crossed = above & below;
  if (!view.clean) return view;

  u64 measured = view.clean & ~swollen;
  view.weight = count_ink(measured);
  if (const i32 all = count_ink(view.clean); 2 * view.weight < all) measured = view.clean, view.weight = all;
  view.ink = count_ink(level[0] & measured);
  i32 moment = 0;
  above = below = measured;
  for (i32 d = 1; d < edge; ++d) {
    above &= level[-d], below &= level[d];
    const i32 up = count_ink(above), down = count_ink(below);
    view.ink += up + down, moment += d * (down - up);
  }
  if (view.ink > 0) view.off = static_cast<f64>(moment) / view.ink + rounding;
  return view;
}

// Reads the pixels around the course: level[d] has those d below it. Gives the mean by which rounding to whole pixels
// moved them.
template <bool VERTICAL>
f64 RuleTracer<VERTICAL>::read_planes(u64* level, i32 reach, i32 from, i32 count, f64 middle, f64 slope) {
  const f64 start = middle - slope * count / 2, steepness = std::abs(slope);
  f64 rounding = 0;
  for (i32 done = 0, steps; done < count; done += steps) {
    const f64 at = start + slope * (done + 0.5);
    const i32 row = static_cast<i32>(std::floor(at));
    const f64 room = slope > 0 ? row + 1 - at : at - row;  // before the course leaves the row
    steps = count - done;
    if (room < steepness * steps) steps = static_cast<i32>(room / steepness) + 1;
    const u64 mask = leading_ones(steps) >> (from % 64 + done);
    for (i32 d = -reach; d <= reach; ++d)
      level[d] |= ink.places(from / 64, row + d, static_cast<i32>(std::floor(middle))) & mask;
    rounding += steps * (row + 0.5 - (at + slope * (steps - 1) / 2));
  }
  return rounding / count;
}

// A rule lies clean on the paper nearly everywhere. An underline has letters close above it or on it, but no gaps; the
// feet of touching letters have both. In halftone there is ink on both sides, at its outermost dots along one; a rule
// in it is solid, and what lies beside it is finer than letters.
template <bool VERTICAL>
Stroke::Verdict RuleTracer<VERTICAL>::judge(const Stroke& stroke, const EndSearch& ahead, const EndSearch& back) const {
  constexpr i32 SLENDER = 9;  // times as long as thick
  // All in percent.
  constexpr i32 MOST_COVERED = 20, MOST_GAPS = 20, GAP_WEIGHT = 3;
  constexpr i32 MOST_DOUBT = 50, MOST_SHORT_DOUBT = 30, MOST_HALFTONE_DOUBT = 2, WORTH_A_SECOND_LOOK = 150;
  constexpr i32 ALONG_ONE_SIDE = 75, ALONG_BOTH_SIDES = 100, UNDER_LETTERS = 30;
  constexpr i32 ANY_SOLID = 40, LEAST_SOLID = 60, SOLID = 80, WHOLE = 95;
  constexpr i32 TOUCHED_BY_DOTS = 40, TOUCHED_BY_LETTERS = 45;
  const auto places = ahead.whole() + back.whole();
  if (places.clean == 0) return Stroke::NOTHING;
  // The other stroke of a double rule is neither letters nor halftone. A shorter one may be the outline of a letter.
  const bool may_be_double = places.count >= 3 * limits_.length;
  const i32 above = ink_above_ - (may_be_double ? other_above_ : 0);
  const i32 below = ink_below_ - (may_be_double ? other_below_ : 0);
  // Words are underlined, and most are short. Letters may cover the ends.
  const bool is_underline = !VERTICAL && 100 * above > UNDER_LETTERS * filled_ && 100 * below < UNDER_LETTERS * filled_;
  const i32 length = is_underline ? stroke.length() : places.count;
  const bool is_short = length < (is_underline ? limits_.length * 3 / 4 : limits_.length);
  const bool is_longer = 2 * length >= 3 * limits_.length, is_long = length >= 3 * limits_.length;
  if (2 * length < limits_.length || length < SLENDER * stroke.thickness || stroke.thickness > limits_.thickness)
    return Stroke::NOTHING;
  const i32 gaps = 100 * places.empty() / places.count,
            covered = 100 * places.covered / (places.covered + places.clean);
  const auto is_solid = [&](i32 share) { return 100 * solid_ >= share * filled_; };
  if (!is_solid(ANY_SOLID)) return Stroke::NOTHING;  // dots at the edge of a picture

  const bool in_halftone =
      100 * std::max(above, below) > ALONG_ONE_SIDE * filled_ || 100 * (above + below) > ALONG_BOTH_SIDES * filled_;
  const bool beside_dots = limits_.dots_apart * dots_ > above + below;
  const bool in_tint = in_halftone && beside_dots && is_solid(SOLID) && covered <= TOUCHED_BY_DOTS;
  // Two underlines may seem to be one; between touching letters there are more breaks.
  const bool is_whole = is_solid(WHOLE) && 2 * places.breaks * limits_.length <= places.count;
  const bool below_letters = is_underline && is_whole && length >= limits_.length && covered <= TOUCHED_BY_LETTERS;
  const bool is_touched = in_tint || below_letters;
  const i32 doubt = (is_touched ? 0 : covered) + GAP_WEIGHT * gaps;
  if (in_halftone && !is_touched && (doubt > MOST_HALFTONE_DOUBT || !is_solid(LEAST_SOLID))) return Stroke::NOTHING;
  if (is_short) return doubt <= MOST_SHORT_DOUBT ? Stroke::SHORT : Stroke::NOTHING;
  if (doubt <= MOST_COVERED || (is_long && (is_touched || covered <= MOST_COVERED) && gaps <= MOST_GAPS))
    return Stroke::RULE;
  if (doubt <= (is_longer && (is_long || !is_underline) ? MOST_DOUBT : MOST_SHORT_DOUBT)) return Stroke::LIKELY;
  return doubt <= WORTH_A_SECOND_LOOK ? Stroke::UNLIKELY : Stroke::NOTHING;
}

template class InkAlong<false>;
template class InkAlong<true>;
template class RuleTracer<false>;
template class RuleTracer<true>;

}  // namespace zenk
