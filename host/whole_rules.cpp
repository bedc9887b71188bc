// Finding whole rules: seeds first, then each rule once from there to both of its ends.
//
// Rows are united to slabs of a 75th of an inch. What is long in a slab, or goes on upright through many of them, is a
// seed. From there the rule is followed, up to 64 places at a time: the pixels around its course make planes, shifted
// so that the rule runs level in them, and a few operations on whole words tell where it is filled, where it lies clean
// on the paper, and how far its middle is off. What was followed is wiped out of the slabs below.
#include "host/whole_rules.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <span>
#include <utility>

#include "host/bit_rows.h"

namespace zenk {
namespace {

struct Limits {
  explicit Limits(i32 resolution)
      : length(std::max(resolution / 3, 1)),
        thickness(std::clamp(resolution / 11, 3, 52)),
        gap(std::max(resolution / 10, 4)),
        beside(std::max(resolution / 85, 2)) {}
  i32 length;     // of the shortest rule
  i32 thickness;  // of the heaviest one
  i32 gap;        // the longest without ink
  i32 beside;     // pixels beside a rule; halftone has ink in them on both sides
};
constexpr i32 SLENDER = 9;  // a rule is so many times as long as thick

// --- The image with the axis taken out ---

// `place` runs along a rule, `at` across it, downwards or to the right.
template <bool VERTICAL>
class Ink {
 public:
  explicit Ink(const CImage& image)
      : length(VERTICAL ? image.height : image.width),
        breadth(VERTICAL ? image.width : image.height),
        image_(image),
        bytes_((image.width + 7) / 8) {}

  bool has(i32 place, i32 at) const {
    const i32 x = VERTICAL ? at : place, y = VERTICAL ? place : at;
    return x >= 0 && y >= 0 && x < image_.width && y < image_.height && image_.row(y)[x / 8] << x % 8 & 0x80;
  }
  // The ink that a place has there, no more of it than `most` + 1.
  std::pair<i32, i32> span(i32 place, i32 at, i32 most) const {
    i32 from = at, to = at;
    if (has(place, at)) ++to;
    while (to > from && to - from <= most && has(place, from - 1)) --from;
    while (to > from && to - from <= most && has(place, to)) ++to;
    return {from, to};
  }

  // Across a rule at `middle`, places() reaches so far.
  static constexpr i32 REACH = 27;
  // The 64 places from 64 * `word` on.
  u64 places(i32 word, i32 at, i32 middle) {
    if (at < 0 || at >= breadth) return 0;
    if (!VERTICAL) return row_word(image_.row(at), 8 * word);
    if (word != word_ || std::abs(middle - first_ - 32) > 4) read_columns(word, middle);
    return at >= first_ && at < first_ + 64 ? columns_[at - first_] : 0;
  }

  const i32 length, breadth;

 private:
  // 8 bytes of a row, which may lie outside in part.
  u64 row_word(const u8* row, i32 byte) const {
    if (byte >= 0 && byte + 8 <= bytes_) return load_word(row + byte);
    u64 word = 0;
    for (i32 i = std::max(0, -byte); i < 8 && byte + i < bytes_; ++i) word |= u64{row[byte + i]} << (56 - 8 * i);
    return word;
  }
  void read_columns(i32 word, i32 middle) {
    word_ = word, first_ = (middle + 4) / 8 * 8 - 32;
    const i32 rows = std::min(64, length - 64 * word);
    for (i32 i = 0; i < 64; ++i) columns_[i] = i < rows ? row_word(image_.row(64 * word + i), first_ / 8) : 0;
    transpose(columns_);
  }

  const CImage& image_;
  const i32 bytes_;
  i32 word_ = -1, first_ = 0;  // what is in `columns_`
  u64 columns_[64];
};

// --- Following a rule ---

struct Stroke {
  i32 from = 0, to = 0;
  f64 start = 0, slope = 0;  // of its middle, at place 0
  f64 thickness = 0;
  bool is_rule = false;
  f64 at(f64 place) const { return start + slope * place; }
};

// Tells where a rule ends, by what is met on the way from inside of it. Clean places speak for it, paper and what
// covers it against; it ends where the sum was best.
class EndSearch {
 public:
  explicit EndSearch(const Limits& limits) : limits_(limits) {}

  // The next places, the nearest one in the first bit. False when the end was passed.
  bool go_on(u64 filled, u64 clean, i32 count) {
    constexpr i32 FOR = 2, AGAINST = 1;
    for (i32 run; count > 0; count -= run) {
      if (clean >> 63) {
        run = std::min(std::countl_one(clean), count);
        way_ += run, filled_ += run, clean_ += run, sum_ += FOR * run;
        empty_ = 0;
        if (sum_ > best_)
          best_ = sum_, end_ = way_, filled_to_end = filled_, clean_to_end = clean_, covered_end_ = way_;
      } else if (filled >> 63) {
        run = std::min({std::countl_one(filled), std::countl_zero(clean), count});
        if (covered_end_ == way_) covered_end_ += run;
        way_ += run, filled_ += run, sum_ -= AGAINST * run;
        empty_ = 0;
      } else {
        run = std::min(std::countl_zero(filled), count);
        way_ += run, empty_ += run, sum_ -= AGAINST * run;
      }
      if (empty_ > limits_.gap || sum_ < best_ - 2 * AGAINST * limits_.gap) return false;
      if (run < count) filled <<= run, clean <<= run;
    }
    return true;
  }
  // A rule ends in the middle of the one that crosses it there.
  i32 end() const {
    const i32 covered = covered_end_ - end_;
    return end_ + (covered <= limits_.thickness + 2 ? covered / 2 : 0);
  }

  i32 filled_to_end = 0, clean_to_end = 0;  // places

 private:
  const Limits& limits_;
  i32 way_ = 0, sum_ = 0, best_ = 0, end_ = 0, filled_ = 0, clean_ = 0;
  i32 empty_ = 0;        // places since the last ink
  i32 covered_end_ = 0;  // of the ink that follows the end
};

u64 reversed(u64 word) {
  word = (word >> 1 & 0x5555555555555555) | (word & 0x5555555555555555) << 1;
  word = (word >> 2 & 0x3333333333333333) | (word & 0x3333333333333333) << 2;
  word = (word >> 4 & 0x0f0f0f0f0f0f0f0f) | (word & 0x0f0f0f0f0f0f0f0f) << 4;
  return __builtin_bswap64(word);
}

template <bool VERTICAL>
class Tracer {
 public:
  Tracer(const CImage& image, const Limits& limits) : ink(image), limits_(limits) {}

  // Follows what runs through a pixel. Nothing when that is too thick, or lies in a picture.
  std::optional<Stroke> trace(i32 place, i32 at) {
    const auto [top, bottom] = ink.span(place, at, limits_.thickness);
    if (bottom - top > limits_.thickness) return {};
    place_ = place;
    ink_ = bottom - top, clean_ = 1;
    sums_ = {};
    filled_ = ink_above_ = ink_below_ = 0;
    const Course start{(top + bottom) / 2.0, hint_, longest_ > 0 ? MEMORY : 0};
    EndSearch ahead(limits_), back(limits_);
    follow<1>(start, ahead);
    if (sums_.weight == 0) return {};
    const auto [middle, slope] = sums_.line();
    const bool is_sure = sums_.weight > MEMORY / 4;
    follow<-1>(is_sure ? Course{middle, slope, std::max(start.known, ahead.end())} : start, back);

    Stroke stroke{.from = place - back.end(), .to = place + ahead.end()};
    const i32 length = stroke.to - stroke.from;
    if (length <= 0) return {};
    const auto [final_middle, final_slope] = sums_.line();
    stroke.slope = final_slope, stroke.start = final_middle - final_slope * place;
    stroke.thickness = ink_ / clean_;
    stroke.is_rule = length >= limits_.length && length >= SLENDER * stroke.thickness &&
                     stroke.thickness <= limits_.thickness &&
                     is_even(length, ahead.filled_to_end + back.filled_to_end, ahead.clean_to_end + back.clean_to_end);
    if (stroke.is_rule && length > longest_) longest_ = length, hint_ = stroke.slope;
    return stroke;
  }

  Ink<VERTICAL> ink;

 private:
  static constexpr i32 MEMORY = 256;  // places; how long a way tells where the rule goes on

  struct Course {
    f64 at, slope;
    i32 known;  // places that told the slope
  };
  // For the line through all that was clean, around the place of the start.
  struct Sums {
    f64 weight = 0, x = 0, y = 0, xx = 0, xy = 0;
    void add(f64 w, f64 px, f64 py) { weight += w, x += w * px, y += w * py, xx += w * px * px, xy += w * px * py; }
    std::pair<f64, f64> line() const {
      const f64 spread = weight * xx - x * x, slope = spread > 0 ? (weight * xy - x * y) / spread : 0;
      return {(y - slope * x) / weight, slope};
    }
  };

  // A rule lies clean on the paper nearly everywhere. An underline has letters close above it, but no gaps; the feet of
  // touching letters have both. In halftone there is ink on both sides, at its outermost dots along one.
  bool is_even(i32 length, i32 filled, i32 clean) const {
    constexpr i32 MOST_COVERED = 20, MOST_GAPS = 20, GAP_WEIGHT = 3;  // percent
    constexpr i32 MOST_DOUBT = VERTICAL ? 50 : 55, MOST_HALFTONE_DOUBT = 10, ONE_SIDE = 75, BOTH_SIDES = 100;
    const i32 gaps = 100 * (length - filled) / length, covered = 100 * (filled - clean) / std::max(filled, 1);
    const i32 doubt = covered + GAP_WEIGHT * gaps;
    const bool in_halftone = 100 * std::max(ink_above_, ink_below_) > ONE_SIDE * filled_ ||
                             100 * (ink_above_ + ink_below_) > BOTH_SIDES * filled_;
    if (in_halftone && doubt > MOST_HALFTONE_DOUBT) return false;
    const bool is_plain = length >= 3 * limits_.length && covered <= MOST_COVERED;
    return is_plain ? gaps <= MOST_GAPS : doubt <= MOST_DOUBT;
  }

  // Goes on from the start, ahead or back, until the end was passed.
  template <i32 WAY>
  void follow(Course course, EndSearch& end) {
    constexpr i32 FIRST = 16;                // places; a wrong slope does not lose the rule on so short a way
    constexpr f64 FAR_OFF = 1, STEEP = 0.1;  // pixels, as paper bends; no page leans so much
    for (i32 place = place_; WAY > 0 ? place < ink.length : place > 0;) {
      const i32 room = WAY > 0 ? std::min(64 - place % 64, ink.length - place) : (place - 1) % 64 + 1;
      const i32 count = std::min(room, std::max(FIRST, course.known / 2));
      const i32 from = WAY > 0 ? place : place - count;
      const f64 half_way = WAY * course.slope * count / 2;
      View view = look(from, count, course.at + half_way, course.slope);
      if (std::abs(view.off) > FAR_OFF && 2 * view.weight > count && course.known >= MEMORY) {
        course.at += view.off;
        view = look(from, count, course.at + half_way, course.slope);
      }
      filled_ += count_ink(view.filled), ink_above_ += view.ink_above, ink_below_ += view.ink_below;
      if (WAY > 0 && sums_.weight == 0 && !view.clean) return;
      const i32 shift = from % 64;
      const u64 filled = WAY > 0 ? view.filled << shift : reversed(view.filled) << (64 - shift - count);
      const u64 clean = WAY > 0 ? view.clean << shift : reversed(view.clean) << (64 - shift - count);
      const bool goes_on = end.go_on(filled, clean, count);
      if (view.weight > 0) {
        sums_.add(view.weight, from + count / 2.0 - place_, course.at + half_way + view.off);
        ink_ += view.ink, clean_ += view.weight;
        const f64 trusted = view.off * std::min(1.0, 2.0 * view.weight / count),
                  all = std::min(course.known, MEMORY) + count;
        course.at += trusted * std::min(0.7, 2 * count / all);
        course.slope += WAY * trusted / all;
      }
      if (!goes_on || std::abs(course.slope) > STEEP) return;
      course.at += WAY * course.slope * count;
      course.known += count;
      place += WAY * count;
    }
  }

  // What up to 64 places show of a rule; bits as in the image.
  struct View {
    u64 filled = 0, clean = 0;
    i32 weight = 0, ink = 0;           // clean places, and the pixels in them
    f64 off = 0;                       // of their middle against the course
    i32 ink_above = 0, ink_below = 0;  // filled places with ink near the edge
  };
  View look(i32 from, i32 count, f64 middle, f64 slope) {
    const i32 half = (static_cast<i32>(ink_ / clean_ + 0.5) + 1) / 2;
    const i32 edge = std::min(half + half / 3 + 2, Ink<VERTICAL>::REACH - 1);  // rough ones wander
    const i32 reach = std::min(edge + limits_.beside, Ink<VERTICAL>::REACH);
    std::array<u64, 2 * Ink<VERTICAL>::REACH + 1> planes{};
    u64* const level = planes.data() + Ink<VERTICAL>::REACH;
    const f64 rounding = read_planes(level, reach, from, count, middle, slope);

    View view;
    const i32 inner = std::max(half / 2, 1);
    view.filled = level[-inner] | level[0] | level[inner];
    u64 above = level[-1], below = level[1];  // ink all the way to the edge
    for (i32 d = 2; d <= edge; ++d) above &= level[-d], below &= level[d];
    u64 any_above = 0, any_below = 0;
    for (i32 d = edge; d <= reach; ++d) any_above |= level[-d], any_below |= level[d];
    view.ink_above = count_ink(any_above & view.filled), view.ink_below = count_ink(any_below & view.filled);
    view.clean = view.filled & ~above & ~below & ~(any_above & any_below);
    if (!view.clean) return view;

    view.weight = count_ink(view.clean);
    view.ink = count_ink(level[0] & view.clean);
    i32 moment = 0;
    above = below = view.clean;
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
  f64 read_planes(u64* level, i32 reach, i32 from, i32 count, f64 middle, f64 slope) {
    const f64 start = middle - slope * count / 2;
    f64 rounding = 0;
    for (i32 done = 0, steps; done < count; done += steps) {
      const f64 at = start + slope * (done + 0.5);
      const i32 row = static_cast<i32>(std::floor(at));
      const f64 room = slope > 0 ? row + 1 - at : at - row;  // before the course leaves the row
      steps = count - done;
      if (room < std::abs(slope) * steps) steps = static_cast<i32>(room / std::abs(slope)) + 1;
      const u64 mask = leading_ones(steps) >> (from % 64 + done);
      for (i32 d = -reach; d <= reach; ++d)
        level[d] |= ink.places(from / 64, row + d, static_cast<i32>(std::floor(middle))) & mask;
      rounding += steps * (row + 0.5 - (at + slope * (steps - 1) / 2));
    }
    return rounding / count;
  }

  const Limits& limits_;
  f64 hint_ = 0;  // the slope of the longest rule so far
  i32 longest_ = 0;
  // Of what is followed.
  i32 place_ = 0;
  f64 ink_ = 0, clean_ = 0;  // pixels and places, which make the thickness
  Sums sums_;
  i32 filled_ = 0, ink_above_ = 0, ink_below_ = 0;  // places; with ink near its edges
};

// --- The search ---

class Search {
 public:
  explicit Search(const CImage& bw)
      : bw_(bw),
        row_limits_(bw.x_res),
        column_limits_(bw.y_res),
        rows_(bw, row_limits_),
        columns_(bw, column_limits_),
        slab_rows_(std::max(1, bw.y_res / SLABS_AN_INCH)),
        words_(words_for(bw.width)),
        slab_(static_cast<std::size_t>(words_)),
        upright_(slab_.size()) {
    for (std::vector<u64>& group : groups_) group.resize(slab_.size());
  }

  std::vector<WholeRule> run() {
    for (i32 top = 0, slab = 0; top < bw_.height; top += slab_rows_, ++slab) {
      const i32 bottom = std::min(top + slab_rows_, bw_.height);
      unite(top, bottom);
      add_to_group(slab);
      if (slab % GROUP == GROUP - 1 && slab >= GROUP * GROUPS - 1) find_columns(top - GROUP * GROUPS / 2 * slab_rows_);
      find_rows(top, bottom);
    }
    const auto all = [](const Stroke&) { return true; };
    finish(known_rows_, all), finish(known_columns_, all);
    return std::move(found_);
  }

 private:
  static constexpr i32 SLABS_AN_INCH = 75, SEEDS_AN_INCH = 8;
  static constexpr i32 GROUP = 4, GROUPS = 3;  // slabs; an upright seed goes through three groups

  void unite(i32 top, i32 bottom) {
    const i32 whole = bw_.width / 64;
    for (i32 i = 0; i < whole; ++i) {
      const u8* p = bw_.row(top) + 8 * i;
      u64 any = load_word(p);
      for (i32 y = top + 1; y < bottom; ++y) any |= load_word(p += bw_.stride);
      slab_[static_cast<std::size_t>(i)] = any;
    }
    if (whole == words_) return;
    slab_.back() = 0;
    for (i32 y = top; y < bottom; ++y) {
      u64 word = 0;
      read_bits(bw_.row(y), 64 * whole, bw_.width - 64 * whole, &word);
      slab_.back() |= word;
    }
  }

  // What goes through all slabs of a group. Each pixel counts for the one behind it, too: rules lean.
  void add_to_group(i32 slab) {
    std::vector<u64>& group = groups_[static_cast<std::size_t>(slab / GROUP % GROUPS)];
    if (slab % GROUP == 0) std::ranges::fill(group, ~u64{0});
    u64 before = 0;
    for (std::size_t i = 0; i < slab_.size(); ++i) {
      group[i] &= slab_[i] | slab_[i] >> 1 | before << 63;
      before = slab_[i];
    }
  }

  void find_columns(i32 y) {
    u64 any = 0;
    for (std::size_t i = 0; i < slab_.size(); ++i) any |= upright_[i] = groups_[0][i] & groups_[1][i] & groups_[2][i];
    if (!any) return;
    wipe_columns(y);
    // Many side by side are halftone.
    i32 before = -bw_.width, from = before, to = before;
    const auto next = [&](i32 next_from, i32 next_to) {
      const bool in_halftone = from - before <= column_limits_.beside && next_from - to <= column_limits_.beside;
      if (from >= 0 && !in_halftone && to - from <= column_limits_.thickness + 2) seed_column((from + to - 1) / 2, y);
      before = to, from = next_from, to = next_to;
      return true;
    };
    for_each_run(upright_.data(), words_, next);
    next(2 * bw_.width, 2 * bw_.width);
  }
  void seed_column(i32 x, i32 y) {
    for (const i32 near : {x, x - 1, x + 1})
      if (columns_.ink.has(y, near)) {
        if (const auto stroke = columns_.trace(y, near)) add(*stroke, known_columns_);
        return;
      }
  }

  void find_rows(i32 top, i32 bottom) {
    const i32 least = std::max(bw_.x_res / SEEDS_AN_INCH, 1);
    bool wiped = false;
    for_each_long_run(slab_.data(), words_, least, [&](i32, i32) { wiped = true; });
    if (!wiped) return;
    wipe_rows(top, bottom);
    for_each_long_run(slab_.data(), words_, least, [&](i32 from, i32 to) {
      if (const auto stroke = seed_row(from, to, top, bottom)) {
        add(*stroke, known_rows_);
        wipe(slab_, stroke->from, stroke->to);
      }
    });
  }
  // Letters and rules that cross only add to its height, so it is sought where that is least.
  std::optional<Stroke> seed_row(i32 from, i32 to, i32 top, i32 bottom) {
    constexpr i32 PARTS[] = {3, 5, 7, 10, 13};  // 16ths; the teeth of a comb stand at even parts
    struct Place {
      i32 height, x, y;
      auto operator<=>(const Place&) const = default;
    };
    std::array<Place, std::size(PARTS)> places;
    for (std::size_t i = 0; i < places.size(); ++i) {
      const i32 x = from + (to - from) * PARTS[i] / 16;
      places[i] = {row_limits_.thickness + 1, x, top};
      for (i32 y = top; y < bottom; ++y) {
        const auto [first, end] = rows_.ink.span(x, y, row_limits_.thickness);
        if (first < end) places[i] = std::min(places[i], {end - first, x, y});
        y = std::max(y, end);
      }
    }
    std::ranges::sort(places);
    for (const Place& place : places) {
      if (place.height > row_limits_.thickness) break;
      if (const auto stroke = rows_.trace(place.x, place.y)) return stroke;
    }
    return {};
  }

  // --- What is known ---

  // Of two that lie on each other only the longer one is a rule: the way from some seeds misses an end.
  static void add(const Stroke& stroke, std::vector<Stroke>& known) {
    known.push_back(stroke);
    Stroke& added = known.back();
    for (Stroke& other : std::span(known).first(known.size() - 1)) {
      Stroke& shorter = added.to - added.from > other.to - other.from ? other : added;
      const i32 from = std::max(added.from, other.from), to = std::min(added.to, other.to), middle = (from + to) / 2;
      const bool is_same = 2 * (to - from) > shorter.to - shorter.from &&
                           std::abs(added.at(middle) - other.at(middle)) <= (added.thickness + other.thickness) / 2;
      if (is_same) shorter.is_rule = false;
    }
  }
  // Drops what the search has passed, and keeps the rules among it.
  template <class F>
  void finish(std::vector<Stroke>& known, F is_passed) {
    const bool is_row = &known == &known_rows_;
    std::erase_if(known, [&](const Stroke& s) {
      if (!is_passed(s)) return false;
      const auto point = [&](i32 place) {
        const f32 along = static_cast<f32>(place), across = static_cast<f32>(s.at(place));
        return is_row ? F4COORD{along, across} : F4COORD{across, along};
      };
      if (s.is_rule) found_.push_back({point(s.from), point(s.to), static_cast<f32>(s.thickness), is_row});
      return true;
    });
  }

  static constexpr f64 ROUGH = 3;  // pixels beyond the edge of a stroke that may be its own

  static void wipe(std::vector<u64>& row, i32 from, i32 to) {
    from = std::max(from, 0), to = std::min(to, 64 * static_cast<i32>(row.size()));
    for (i32 k = from / 64; 64 * k < to; ++k)
      row[static_cast<std::size_t>(k)] &= leading_ones(from - 64 * k) | ~leading_ones(std::min(to - 64 * k, 64));
  }
  void wipe_rows(i32 top, i32 bottom) {
    finish(known_rows_,
           [=](const Stroke& s) { return std::max(s.at(s.from), s.at(s.to)) + s.thickness / 2 + ROUGH < top; });
    for (const Stroke& s : known_rows_) {
      // The places where it runs through these rows.
      const f64 aside = s.thickness / 2 + ROUGH, high = top - aside, low = bottom + aside;
      if (std::max(s.at(s.from), s.at(s.to)) < high || std::min(s.at(s.from), s.at(s.to)) > low) continue;
      f64 from = s.from, to = s.to;
      if (const f64 rise = std::abs(s.slope) * (to - from); rise > 1) {
        const auto [first, last] = std::minmax({(high - s.start) / s.slope, (low - s.start) / s.slope});
        from = std::max(from, first), to = std::min(to, last);
      }
      if (from < to) wipe(slab_, static_cast<i32>(from), static_cast<i32>(to) + 1);
    }
  }
  void wipe_columns(i32 y) {
    finish(known_columns_, [=](const Stroke& s) { return s.to < y; });
    for (const Stroke& s : known_columns_) {
      const f64 aside = s.thickness / 2 + ROUGH;
      if (s.from <= y) wipe(upright_, static_cast<i32>(s.at(y) - aside), static_cast<i32>(s.at(y) + aside) + 1);
    }
  }

  const CImage& bw_;
  const Limits row_limits_, column_limits_;
  Tracer<false> rows_;
  Tracer<true> columns_;
  const i32 slab_rows_, words_;
  std::vector<u64> slab_, upright_;
  std::array<std::vector<u64>, GROUPS> groups_;
  std::vector<Stroke> known_rows_, known_columns_;  // that reach further down
  std::vector<WholeRule> found_;
};

}  // namespace

std::vector<WholeRule> FindWholeRules(const CImage& bw) {
  if (bw.empty() || bw.bpp != 1) return {};
  return Search(bw).run();
}

}  // namespace zenk
