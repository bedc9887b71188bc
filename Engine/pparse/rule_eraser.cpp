#include "Engine/pparse/rule_eraser.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <span>
#include <vector>

#include "Core/ocrclass/chain_outline.h"
#include "Engine/pparse/rule_lines.h"

namespace zenk {

namespace {

// The page is read in blocks of 64 places along the rule, with 64 pixels across it at each.
constexpr i32 BLOCK = 64;

constexpr u64 pixel_mask(i32 at) { return u64{1} << (BLOCK - 1 - at); }
// The pixels from one to the other, each 0 to 64.
constexpr u64 stretch_mask(i32 from, i32 to) { return from >= to ? 0 : ~u64{0} >> from & ~u64{0} << (BLOCK - to); }

// Rows become columns.
void turn_block(std::span<u64, BLOCK> rows) {
  u64 mask = 0xffffffff;
  for (u32 half = 32; half > 0; half /= 2, mask ^= mask << half)
    for (u32 i = 0; i < BLOCK; i = (i + half + 1) & ~half) {
      const u64 swapped = (rows[i] ^ rows[i + half] >> half) & mask;
      rows[i] ^= swapped;
      rows[i + half] ^= swapped << half;
    }
}

// 64 pixels of a row; what lies outside is paper.
u64 read_pixels(const PIXELS& page, i32 x, i32 y) {
  if (y < 0 || y >= page.y_size() || x <= -BLOCK || x >= page.x_size()) return 0;
  const u8* row = page.image_data(0, y);
  const i32 first = x >> 3, shift = x & 7, bytes = page.bytes_per_line();
  u8 nine[9] = {};
  const i32 from = std::max(first, 0), to = std::min(first + 9, bytes);
  std::memcpy(nine + (from - first), row + from, static_cast<std::size_t>(to - from));
  u64 word = 0;
  std::memcpy(&word, nine, 8);
  word = __builtin_bswap64(word);
  return shift ? word << shift | static_cast<u64>(nine[8]) >> (8 - shift) : word;
}

// Turns ink to paper and back.
void toggle_pixels(PIXELS& page, i32 x, i32 y, u64 pixels) {
  if (pixels == 0 || y < 0 || y >= page.y_size()) return;
  u8* row = page.image_data(0, y);
  const i32 first = x >> 3, shift = x & 7;
  const auto toggle = [&](i32 at, u8 bits) {
    if (bits && at >= 0 && at < page.bytes_per_line()) row[at] ^= bits;
  };
  for (i32 i = 0; i < 8; ++i) toggle(first + i, static_cast<u8>(pixels >> shift >> (56 - 8 * i)));
  if (shift) toggle(first + 8, static_cast<u8>(pixels << (8 - shift)));
}

// The rule in places along it and pixels across it: for an upright one, x and y change their parts.
struct COURSE {
  bool row = true;
  i32 first = 0, count = 0;  // places
  f32 start = 0, middle = 0, slope = 0;
  f32 thickness = 0;

  f32 at(i32 place) const { return middle + slope * (static_cast<f32>(first + place) + 0.5f - start); }
};

COURSE course_of(const ZONE_PART& rule, const PIXELS& page) {
  constexpr f32 END = 2;    // pixels; the ends are known no better
  constexpr i32 MOST = 10;  // parts of an inch; what is thicker is no rule
  COURSE c;
  c.row = line_family(rule) == LINE_FAMILY::HORIZONTAL;
  const auto along = [&](F4COORD p) { return c.row ? p.x : p.y; };
  const auto across = [&](F4COORD p) { return c.row ? p.y : p.x; };
  const f32 size = static_cast<f32>(c.row ? page.x_size() : page.y_size());
  const f32 from = std::max(along(rule.p1) - END, 0.0f), to = std::min(along(rule.p2) + END + 1, size);
  const f32 length = along(rule.p2) - along(rule.p1), away = across(rule.p2) - across(rule.p1);
  constexpr f32 FAR = 65536;
  const bool sound = from < to && length > 0 && std::abs(away) <= length && std::abs(across(rule.p1)) < FAR &&
                     rule.thickness >= 0 && std::abs(along(rule.p1)) < FAR;
  if (!sound) return c;
  if (rule.thickness > static_cast<f32>(page.x_resolution() / MOST)) return c;
  c.first = static_cast<i32>(from);
  c.count = static_cast<i32>(to) - c.first;
  c.start = along(rule.p1), c.middle = across(rule.p1), c.slope = away / length;
  c.thickness = rule.thickness;
  return c;
}

// Pixels across the rule; empty when there is none.
struct RUN {
  i32 from = 0, to = 0;
  i32 size() const { return to - from; }
};

// Ink that goes on beyond an edge.
struct TOUCH {
  i32 from = 0, to = 0;  // places
  f32 reach = 0;         // pixels beyond the edge, at most
  bool crosses = false;  // it goes on beyond the other edge
};

// Where the two edges lie beside the rule's middle.
struct EDGES {
  f32 upper = 0, lower = 0;
};

}  // namespace

struct RULE_ERASER::WORKSPACE {
  explicit WORKSPACE(PIXELS& page) : rest(page) {}

  bool find_edges();
  void place_edges();
  void find_touches();
  void drop_doubtful_touches();
  void keep_strokes();
  void keep_stroke(TOUCH a, TOUCH b);

  void read(const COURSE& rule);
  void find_runs();
  void take(POLY_LIST& pieces);
  void toggle();
  void make_pieces(POLY_LIST& pieces);
  void end_piece(POLY_LIST& pieces, i32 from, std::span<const RUN> runs);

  i32 blocks() const { return (course.count + BLOCK - 1) / BLOCK; }
  std::size_t slot(i32 place) const { return static_cast<std::size_t>(place); }
  f32 upper(i32 i) const { return course.at(i) + edges[slot(i / BLOCK)].upper; }
  f32 lower(i32 i) const { return course.at(i) + edges[slot(i / BLOCK)].lower; }

  PIXELS& rest;
  COURSE course;
  bool is_smooth = true;     // the edges hardly wander
  std::vector<i32> tops;     // of each block, the first pixel across
  std::vector<u64> ink;      // of each place
  std::vector<u64> taken;    // of each place
  std::vector<RUN> runs;     // of each place, the ink that meets the rule's middle
  std::vector<EDGES> edges;  // of each block
  std::vector<RUN> rule;     // of each place, where it lies to the pixel
  std::vector<TOUCH> above, below;
  std::vector<f32> offsets[2];
  struct SUM {
    f32 upper = 0, lower = 0;
    i32 count = 0;
  };
  std::vector<SUM> sums;
  std::vector<RUN> piece;
  std::vector<u8> codes;
};

void RULE_ERASER::WORKSPACE::read(const COURSE& c) {
  course = c;
  const std::size_t n = slot(blocks() * BLOCK);
  tops.resize(slot(blocks()));
  ink.resize(n);
  for (i32 b = 0; b < blocks(); ++b) {
    const std::span<u64, BLOCK> words(&ink[slot(b * BLOCK)], BLOCK);
    const i32 top = tops[slot(b)] = static_cast<i32>(std::floor(course.at(b * BLOCK + BLOCK / 2))) - BLOCK / 2;
    const i32 place = course.first + b * BLOCK;
    for (i32 i = 0; i < BLOCK; ++i)
      words[slot(i)] = course.row ? read_pixels(rest, place, top + i) : read_pixels(rest, top, place + i);
    if (course.row) turn_block(words);
  }
}

// The ink at the middle of the rule, or the nearest to it.
void RULE_ERASER::WORKSPACE::find_runs() {
  runs.assign(slot(course.count), {});
  const i32 reach = static_cast<i32>(std::min(course.thickness / 2 + 1, BLOCK / 2 - 1.0f));
  for (i32 i = 0; i < course.count; ++i) {
    const u64 word = ink[slot(i)];
    const i32 top = tops[slot(i / BLOCK)], middle = std::clamp(static_cast<i32>(course.at(i)) - top, 0, BLOCK - 1);
    i32 at = -1;
    for (i32 away = 0; away <= reach && at < 0; ++away)
      for (const i32 near : {middle - away, middle + away})
        if (at < 0 && near >= 0 && near < BLOCK && word & pixel_mask(near)) at = near;
    if (at < 0) continue;
    runs[slot(i)] = {top + at + 1 - std::countr_one(word >> (BLOCK - 1 - at)), top + at + std::countl_one(word << at)};
  }
}

// Fits the edges to the places without letters, block by block, so that a rule may be bent. False when there are none.
bool RULE_ERASER::WORKSPACE::find_edges() {
  constexpr i32 LEAST = 8, ENOUGH = 48;  // places
  // The first guess is the same for the whole rule.
  for (std::vector<f32>& o : offsets) o.clear();
  for (i32 i = 0; i < course.count; ++i) {
    const RUN run = runs[slot(i)];
    if (run.size() == 0 || static_cast<f32>(run.size()) > course.thickness + 2) continue;
    offsets[0].push_back(static_cast<f32>(run.from) - course.at(i));
    offsets[1].push_back(static_cast<f32>(run.to) - course.at(i));
  }
  if (offsets[0].size() < LEAST) return false;
  const auto median = [](std::vector<f32>& values) {
    const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
    std::ranges::nth_element(values, middle);
    return *middle;
  };
  edges.assign(slot(blocks()), {median(offsets[0]), median(offsets[1])});

  for (const f32 near : {1.6f, 0.8f, 0.7f}) {
    sums.assign(slot(blocks()), {});
    for (i32 i = 0; i < course.count; ++i) {
      const RUN run = runs[slot(i)];
      const EDGES& edge = edges[slot(i / BLOCK)];
      const f32 most = near > 1 ? BLOCK : edge.lower - edge.upper + 0.75f;
      if (run.size() == 0 || static_cast<f32>(run.size()) > most) continue;
      const f32 u = static_cast<f32>(run.from) - course.at(i), l = static_cast<f32>(run.to) - course.at(i);
      if (std::abs(u - edge.upper) >= near || std::abs(l - edge.lower) >= near) continue;
      SUM& sum = sums[slot(i / BLOCK)];
      sum.upper += u, sum.lower += l, ++sum.count;
    }
    for (i32 b = 0; b < blocks(); ++b) {
      SUM sum = sums[slot(b)];
      for (i32 away = 1; away <= blocks() && (away == 1 || sum.count < ENOUGH); ++away)
        for (const i32 k : {b - away, b + away})
          if (k >= 0 && k < blocks())
            sum.upper += sums[slot(k)].upper, sum.lower += sums[slot(k)].lower, sum.count += sums[slot(k)].count;
      if (sum.count == 0) continue;
      const f32 count = static_cast<f32>(sum.count);
      edges[slot(b)] = {sum.upper / count, sum.lower / count};
    }
  }
  return true;
}

// The edges step from pixel to pixel where the fitted ones do, or where the ink shows it.
void RULE_ERASER::WORKSPACE::place_edges() {
  constexpr f32 NEAR = 0.75f, ROUNDING = 0.48f;  // pixels
  constexpr i32 SMOOTH = 12;                     // one place in so many may lie off the edges
  i32 seen = 0, odd = 0;
  rule.resize(slot(course.count));
  for (i32 i = 0; i < course.count; ++i) {
    const RUN run = runs[slot(i)];
    const f32 u = upper(i), l = lower(i), height = l - u;
    f32 from = u, to = l;
    if (run.size() > 0) {
      const f32 over = u - static_cast<f32>(run.from), under = static_cast<f32>(run.to) - l;
      if (std::abs(under) < NEAR && under <= over) {
        to = static_cast<f32>(run.to);
        from = std::clamp(u, to - height - ROUNDING, to - height + ROUNDING);
      } else if (std::abs(over) < NEAR) {
        from = static_cast<f32>(run.from);
        to = std::clamp(l, from + height - ROUNDING, from + height + ROUNDING);
      }
      if (static_cast<f32>(run.size()) <= height + 1.2f) {
        ++seen;
        odd += std::abs(over) > NEAR || std::abs(under) > NEAR;
      }
    }
    const i32 first = static_cast<i32>(std::floor(from + 0.5f));
    rule[slot(i)] = {first, std::max(static_cast<i32>(std::floor(to + 0.5f)), first + 1)};
  }
  is_smooth = SMOOTH * odd < seen;
}

constexpr f32 SURE = 1.4f;  // pixels beyond the edge that no wear explains

void RULE_ERASER::WORKSPACE::find_touches() {
  constexpr f32 TALL = 0.6f;  // pixels more than the rule has, at least
  above.clear();
  below.clear();
  const auto add = [](std::vector<TOUCH>& touches, i32 i, i32 reach) {
    if (reach <= 0) return;
    if (touches.empty() || touches.back().to != i) touches.push_back({i, i});
    touches.back().to = i + 1;
    touches.back().reach = std::max(touches.back().reach, static_cast<f32>(reach));
  };
  for (i32 i = 0; i < course.count; ++i) {
    const RUN run = runs[slot(i)], edge = rule[slot(i)];
    if (run.size() == 0 || (is_smooth && static_cast<f32>(run.size()) - (lower(i) - upper(i)) < TALL)) continue;
    add(above, i, edge.from - run.from);
    add(below, i, run.to - edge.to);
  }
}

// Low ones are the rule's own rough edge, unless they are long or ink goes on at the other side.
void RULE_ERASER::WORKSPACE::drop_doubtful_touches() {
  constexpr i32 LONG = 3;
  const auto is_sure = [&](const TOUCH& t) { return t.reach >= SURE || (is_smooth && t.to - t.from >= LONG); };
  const std::vector<TOUCH> all = above;
  const auto drop = [&](std::vector<TOUCH>& touches, const std::vector<TOUCH>& others) {
    std::size_t next = 0;
    std::erase_if(touches, [&](const TOUCH& t) {
      if (is_sure(t)) return false;
      while (next < others.size() && others[next].to <= t.from) ++next;
      for (std::size_t i = next; i < others.size() && others[i].from < t.to; ++i)
        if (is_smooth || is_sure(others[i])) return false;
      return true;
    });
  };
  drop(above, below);
  drop(below, all);
}

// A stroke that goes on at the other side keeps what lies between.
void RULE_ERASER::WORKSPACE::keep_strokes() {
  const i32 slant = static_cast<i32>(course.thickness * 0.8f) + 1;  // that it moves along the rule while it crosses
  for (const i32 reach : {0, slant}) {
    std::size_t next = 0;
    for (TOUCH& a : above) {
      while (next < below.size() && below[next].to + reach <= a.from) ++next;
      if (reach > 0 && (a.crosses || a.reach < SURE)) continue;
      for (std::size_t i = next; i < below.size() && below[i].from < a.to + reach; ++i) {
        TOUCH& b = below[i];
        if (reach > 0 && (b.crosses || b.reach < SURE)) continue;
        a.crosses = b.crosses = true;
        keep_stroke(a, b);
        if (reach > 0) break;
      }
    }
  }
}

void RULE_ERASER::WORKSPACE::keep_stroke(TOUCH a, TOUCH b) {
  // The wider one turns aside at the rule: only so much of it crosses as the other one is wide.
  const auto narrow = [](TOUCH& wide, const TOUCH& other) {
    const i32 width = other.to - other.from;
    if (wide.to - wide.from <= width + width / 2 + 1) return;
    const i32 from = std::max(wide.from, other.from), to = std::min(wide.to, other.to);
    if (2 * (to - from) >= width) {
      wide.from = from, wide.to = to;
      return;
    }
    wide.from = std::clamp(other.from, wide.from, wide.to - width);
    wide.to = wide.from + width;
  };
  narrow(a, b);
  narrow(b, a);
  for (i32 i = std::min(a.from, b.from); i < std::max(a.to, b.to); ++i) {
    const RUN edge = rule[slot(i)];
    const i32 top = tops[slot(i / BLOCK)];
    u64& word = taken[slot(i)];
    for (u64 left = word; left;) {
      const i32 at = std::countl_zero(left);
      left &= ~pixel_mask(at);
      const f32 depth = (static_cast<f32>(top + at - edge.from) + 0.5f) / static_cast<f32>(edge.size());
      const f32 share = std::clamp(depth, 0.0f, 1.0f), place = static_cast<f32>(i) + 0.5f;
      const f32 from = static_cast<f32>(a.from) + share * static_cast<f32>(b.from - a.from);
      const f32 to = static_cast<f32>(a.to) + share * static_cast<f32>(b.to - a.to);
      if (place >= from && place <= to) word &= ~pixel_mask(at);
    }
  }
}

void RULE_ERASER::WORKSPACE::take(POLY_LIST& pieces) {
  find_runs();
  if (!find_edges()) return;
  place_edges();
  find_touches();
  drop_doubtful_touches();
  for (const TOUCH& t : above)
    for (i32 i = t.from; i < t.to; ++i) runs[slot(i)].from = std::max(runs[slot(i)].from, rule[slot(i)].from);
  for (const TOUCH& t : below)
    for (i32 i = t.from; i < t.to; ++i) runs[slot(i)].to = std::min(runs[slot(i)].to, rule[slot(i)].to);
  taken.assign(ink.size(), 0);
  for (i32 i = 0; i < course.count; ++i) {
    const i32 top = tops[slot(i / BLOCK)];
    taken[slot(i)] = stretch_mask(runs[slot(i)].from - top, runs[slot(i)].to - top);
  }
  keep_strokes();
  make_pieces(pieces);
  toggle();
}

void RULE_ERASER::WORKSPACE::toggle() {
  for (i32 b = 0; b < blocks(); ++b) {
    const std::span<u64, BLOCK> words(&taken[slot(b * BLOCK)], BLOCK);
    if (course.row) turn_block(words);
    const i32 place = course.first + b * BLOCK, top = tops[slot(b)];
    for (i32 i = 0; i < BLOCK; ++i) {
      if (course.row)
        toggle_pixels(rest, place, top + i, words[slot(i)]);
      else
        toggle_pixels(rest, top, place + i, words[slot(i)]);
    }
  }
}

// Each piece is one run of pixels at every place; where there are more, each of the others is a piece by itself.
void RULE_ERASER::WORKSPACE::make_pieces(POLY_LIST& pieces) {
  constexpr std::size_t MOST = 4;  // that lie beside each other
  struct OPEN {
    i32 from = 0;
    std::vector<RUN> runs;
  };
  std::vector<OPEN> open, next;
  for (i32 i = 0; i <= course.count; ++i) {
    next.clear();
    u64 word = i < course.count ? taken[slot(i)] : 0;
    const i32 top = i < course.count ? tops[slot(i / BLOCK)] : 0;
    while (word) {
      const i32 from = std::countl_zero(word), to = from + std::countl_one(word << from);
      word &= ~stretch_mask(from, to);
      const RUN run{top + from, top + to};
      const auto goes_on = [&](const OPEN& o) {
        return !o.runs.empty() && o.runs.back().from < run.to && run.from < o.runs.back().to;
      };
      const auto before = std::ranges::find_if(open, goes_on);
      if (before != open.end()) {
        next.push_back(std::move(*before));
        before->runs.clear();
      } else {
        next.push_back({i, {}});
      }
      next.back().runs.push_back(run);
      if (next.size() == MOST) break;
    }
    for (const OPEN& o : open)
      if (!o.runs.empty()) end_piece(pieces, o.from, o.runs);
    std::swap(open, next);
  }
}

// Along the one side and back along the other, counter-clockwise on the page.
void RULE_ERASER::WORKSPACE::end_piece(POLY_LIST& pieces, i32 from, std::span<const RUN> runs_) {
  codes.clear();
  const bool row = course.row;
  // Directions in the rule's own coordinates; an upright rule changes x and y, and with them the sense of the turn.
  const u8 onwards = row ? 0 : 3, back = row ? 2 : 1, down = row ? 3 : 0, up = row ? 1 : 2;
  const auto across = [&](i32 steps) { codes.insert(codes.end(), slot(std::abs(steps)), steps > 0 ? down : up); };
  const RUN start = runs_.front(), end = runs_.back();
  const auto side = [&](i32 RUN::*edge, bool forwards) {
    const std::size_t n = runs_.size();
    for (std::size_t k = 0; k < n; ++k) {
      const std::size_t i = forwards ? k : n - 1 - k;
      codes.push_back(forwards ? onwards : back);
      if (k + 1 < n) across(runs_[forwards ? i + 1 : i - 1].*edge - runs_[i].*edge);
    }
  };
  I2COORD first;
  if (row) {
    across(start.size());
    side(&RUN::to, true);
    across(-end.size());
    side(&RUN::from, false);
  } else {
    side(&RUN::from, true);
    across(end.size());
    side(&RUN::to, false);
    across(-start.size());
  }
  const i32 along = course.first + from;
  first = row ? I2COORD(along, start.from) : I2COORD(start.from, along);
  auto* piece = new POLY_STEP;
  pieces.append_at_end(piece);
  outline_set_chain(*piece, first, codes);
}

RULE_ERASER::RULE_ERASER(const PIXELS& page) : rest_(page), work_(std::make_unique<WORKSPACE>(rest_)) {}
RULE_ERASER::~RULE_ERASER() = default;

void RULE_ERASER::take_out(const ZONE_PART& rule, POLY_LIST& pieces) {
  const COURSE course = course_of(rule, rest_);
  if (course.count <= 0) return;
  work_->read(course);
  work_->take(pieces);
}

}  // namespace zenk
