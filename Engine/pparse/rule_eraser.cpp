#include "Engine/pparse/rule_eraser.h"

#include <bit>
#include <cmath>
#include <optional>

#include "Engine/pparse/rule_lines.h"
#include "Engine/pparse/rule_strip.h"
#include "Engine/pparse/strip_outlines.h"
#include "host/count_ink.h"

namespace zenk {

namespace {

using WORDS = std::vector<u64>;

constexpr std::size_t slot(i32 i) { return static_cast<std::size_t>(i); }

// Calls visit(from, to) for the runs of set places.
template <class VISIT>
void for_each_run(const WORDS& places, VISIT&& visit) {
  i32 from = -1;  // of the run that has begun
  for (i32 i = 0; i < static_cast<i32>(places.size()); ++i) {
    // Inside a run the word is complemented, so that what is looked for is always the next set bit.
    for (u64 word = from < 0 ? places[slot(i)] : ~places[slot(i)]; word;) {
      const int bit = std::countl_zero(word);
      const i32 at = i * PLACES + bit;
      if (from >= 0) visit(from, at);
      from = from < 0 ? at : -1;
      word = ~word & ~u64{0} >> bit;
    }
  }
  if (from >= 0) visit(from, static_cast<i32>(places.size()) * PLACES);
}

// A rule as it was found: its middle, and where it lies on the page.
struct COURSE {
  bool is_row = true;
  i32 first = 0, places = 0;
  f64 middle = 0, slope = 0;  // at the middle of place 0
  f32 thickness = 0;
};

std::optional<COURSE> course_of(const ZONE_PART& rule, const PIXELS& page) {
  constexpr f32 END = 2;    // pixels; the ends are known no better
  constexpr i32 MOST = 10;  // parts of an inch; what is thicker is no rule
  const bool is_row = line_family(rule) == LINE_FAMILY::HORIZONTAL;
  const auto along = [&](F4COORD p) { return is_row ? p.x : p.y; };
  const auto across = [&](F4COORD p) { return is_row ? p.y : p.x; };
  const f32 length = along(rule.p2) - along(rule.p1), away = across(rule.p2) - across(rule.p1);
  const f32 from = std::max(along(rule.p1) - END, 0.0f);
  const f32 to = std::min(along(rule.p2) + END + 1, static_cast<f32>(is_row ? page.x_size() : page.y_size()));
  const auto is_near = [](f32 place) { return std::abs(place) <= MAX_IMAGE_SIDE; };
  const bool is_sound = from < to && length > 0 && std::abs(away) <= length && is_near(along(rule.p1)) &&
                        is_near(across(rule.p1)) && rule.thickness >= 0 &&
                        rule.thickness <= static_cast<f32>(page.x_resolution() / MOST);
  if (!is_sound) return {};
  COURSE course;
  course.is_row = is_row;
  course.first = static_cast<i32>(from);
  course.places = static_cast<i32>(to) - course.first;
  course.slope = static_cast<f64>(away) / length;
  course.middle = across(rule.p1) + course.slope * (course.first + 0.5 - along(rule.p1));
  course.thickness = rule.thickness;
  return course;
}

// The sum of the set places.
i32 sum_places(u64 places) {
  constexpr u64 BITS[] = {0x5555555555555555, 0x3333333333333333, 0x0f0f0f0f0f0f0f0f,
                          0x00ff00ff00ff00ff, 0x0000ffff0000ffff, 0x00000000ffffffff};
  i32 sum = 0;
  for (int i = 0; i < 6; ++i) sum += count_ink(places & BITS[i]) << i;
  return sum;
}

// Places of one word between which the rule keeps its layers.
struct BAND {
  i32 word = 0;
  u64 places = 0;
  i32 from = 0, to = 0;  // layers
};

// Ink that goes on beyond an edge.
struct TOUCH {
  i32 from = 0, to = 0;            // places
  i32 high_from = 0, high_to = 0;  // where it reaches so far that it is no roughness of the rule's own edge

  bool is_high() const { return high_from < high_to; }
};

// A stroke of a letter where it meets an edge.
struct STROKE {
  i32 from = 0, to = 0;  // places
  bool is_high = true;
  bool is_straight = false;
  f32 turn = 0;          // places that it moves from layer to layer, on its way to the rule
  bool crosses = false;  // it goes on at the other side
};

// One edge of the rule, and the ink around it; words of places.
struct EDGE {
  PIXEL_LINE line;  // the pixels behind the edge: the first ones of the rule, or below it
  f32 wander = 0;   // how far the ink's edge may lie off the line, in pixels
  WORDS low, high;  // where ink goes on beyond it, and where it goes far
  WORDS near;       // where letters touch it, and a little beside them
  std::vector<TOUCH> touches, dropped;
};

}  // namespace

struct RULE_ERASER::WORKSPACE {
  explicit WORKSPACE(PIXELS& page) : rest(page) {}

  void take(const COURSE& c, POLY_LIST& pieces);

  void read_strip();
  bool guess_edges();
  struct FIT {
    f32 off[2] = {};              // share of the places where the ink leaves the edge
    f64 slope = 0, away[2] = {};  // what the lines lack
  };
  void fit_edges();
  void mark_letters();
  FIT measure_edges(bool by_steps);
  void make_bands();
  void look_beyond();
  bool is_rule();
  void find_touches();
  void decide_touches();
  void mark_rule();
  void find_strokes(const EDGE& edge);
  void keep_strokes();
  void keep_stroke(STROKE a, STROKE b);

  PIXELS& rest;
  COURSE course;
  RULE_STRIP strip;
  i32 room = 2;   // layers at least beyond the edges
  i32 rough = 1;  // layers that the edges may wander
  std::vector<BAND> bands;
  EDGE upper, lower;
  struct SUM {
    i32 count = 0;
    f64 place = 0, off = 0;
  };
  std::vector<SUM> sums[2];  // of each band, for each edge
  WORDS edge_ink;            // the layers beyond an edge, from the nearest one on
  std::vector<STROKE> strokes_above, strokes_below;
  WORDS taken;
  STRIP_OUTLINES outlines;
};

void RULE_ERASER::WORKSPACE::take(const COURSE& c, POLY_LIST& pieces) {
  course = c;
  rough = 1;
  read_strip();
  if (!guess_edges()) return;
  fit_edges();
  if (!is_rule()) return;
  find_touches();
  decide_touches();
  mark_rule();
  keep_strokes();
  outlines.append(strip, taken, pieces);
  strip.toggle(rest, taken);
}

// With room for what reaches beyond the edges, wherever they are found.
void RULE_ERASER::WORKSPACE::read_strip() {
  room = 2 + rest.x_resolution() / 100;
  const i32 slack = 1 + rest.x_resolution() / 300;
  const i32 half = static_cast<i32>(std::ceil(course.thickness / 2)) + slack + room;
  const PIXEL_LINE middle(course.middle - half, course.slope);
  strip.read(rest, course.is_row, course.first, course.places, middle, 2 * half + 1);
  bands.clear();
}

// From where the ink begins and ends at most of the places. False where there is hardly any.
bool RULE_ERASER::WORKSPACE::guess_edges() {
  constexpr i32 LEAST = 8;  // places
  // Letters reach the first and last layers; what is left there of the places counts twice.
  std::vector<i32> begins(slot(strip.layers())), ends(slot(strip.layers()));
  i32 begun = 0, ended = 0;
  for (i32 i = 0; i < strip.words(); ++i) {
    const u64* word = strip.word(i);
    u64 seen = word[0] | word[1];
    for (i32 k = 2; k < strip.layers(); ++k) {
      begins[slot(k)] += count_ink(word[k] & ~seen);
      seen |= word[k];
    }
    seen = word[strip.layers() - 1] | word[strip.layers() - 2];
    for (i32 k = strip.layers() - 3; k >= 0; --k) {
      ends[slot(k)] += count_ink(word[k] & ~seen);
      seen |= word[k];
    }
  }
  for (const i32 n : begins) begun += n;
  for (const i32 n : ends) ended += n;
  if (std::max(begun, ended) < LEAST) return false;
  const auto median = [&](const std::vector<i32>& counts, i32 count) {
    i32 k = 0;
    for (i32 left = count / 2; left >= counts[slot(k)]; ++k) left -= counts[slot(k)];
    return static_cast<f64>(k);
  };
  // The strip steps with the pixels of its line, half a pixel away from it on average.
  f64 first = median(begins, begun) - 0.5, last = median(ends, ended) + 0.5;
  // The side with more letters on it is the less certain one.
  if (begun < LEAST || (begun < ended && last - first > course.thickness)) first = last - course.thickness;
  if (ended < LEAST || (begun > ended && last - first > course.thickness)) last = first + course.thickness;
  upper.line = strip.line().shifted(first + 0.5);
  lower.line = strip.line().shifted(std::max(last, first + 1) + 0.5);
  return true;
}

// Cuts the strip where one of its edges steps.
void RULE_ERASER::WORKSPACE::make_bands() {
  bands.clear();
  const PIXEL_LINE* const lines[] = {&strip.line(), &upper.line, &lower.line};
  i32 steps[3] = {}, pixels[3] = {};
  const i32 most = strip.layers() - room;
  for (i32 at = 0; at < strip.places();) {
    i32 end = std::min((at / PLACES + 1) * PLACES, strip.places());
    for (std::size_t i = 0; i < 3; ++i) {
      if (steps[i] == at) pixels[i] = lines[i]->pixel(at), steps[i] = lines[i]->next_step(at);
      end = std::min(end, steps[i]);
    }
    const i32 word = at / PLACES, from = std::clamp(pixels[1] - pixels[0], room, most - 1);
    bands.push_back({word, places_between(at - word * PLACES, end - word * PLACES), from,
                     std::clamp(pixels[2] - pixels[0], from + 1, most)});
    at = end;
  }
}

void RULE_ERASER::WORKSPACE::look_beyond() {
  for (EDGE* edge : {&upper, &lower}) {
    edge->low.assign(slot(strip.words()), 0);
    edge->high.assign(slot(strip.words()), 0);
    for (const BAND& band : bands) {
      const u64* word = strip.word(band.word);
      const i32 way = edge == &upper ? -1 : 1;
      i32 k = edge == &upper ? band.from - 1 : band.to;
      u64 ink = band.places & word[k];
      edge->low[slot(band.word)] |= ink;
      for (i32 away = 0; away < rough && ink; ++away) ink &= word[k += way];
      edge->high[slot(band.word)] |= ink;
    }
  }
}

// Moves the lines to where the ink begins and ends, but for letters, as long as that makes it better.
void RULE_ERASER::WORKSPACE::fit_edges() {
  constexpr i32 ROUNDS = 6, BY_PLACE = 2;
  constexpr f32 RIGHT = 0.002f, BETTER = 0.95f;  // share of the places off the edges; of the one before
  f32 least = 2;
  f32 best_off[2] = {};
  PIXEL_LINE best[2];
  for (i32 round = 0;; ++round) {
    make_bands();
    look_beyond();
    // A line that steps often is found best by its steps, one that hardly does by where the ink lies on average.
    mark_letters();
    const FIT fit = measure_edges(round >= BY_PLACE);
    const f32 off = std::max(fit.off[0], fit.off[1]);
    const bool is_better = round <= BY_PLACE || off < least * BETTER;
    if (is_better) {
      best[0] = upper.line, best[1] = lower.line;
      least = off;
      std::ranges::copy(fit.off, best_off);
    }
    if (round + 1 < ROUNDS && is_better && off > RIGHT) {
      upper.line = upper.line.turned(fit.slope).shifted(fit.away[0]);
      lower.line = lower.line.turned(fit.slope).shifted(fit.away[1]);
      continue;
    }
    if (!is_better) {
      upper.line = best[0], lower.line = best[1];
      make_bands();
      look_beyond();
    }
    break;
  }
  // An edge that wanders evenly by less than a pixel leaves its line at so many places. Where the line hardly steps,
  // they show how often it does so, but not how far.
  constexpr f32 SHARE = 0.4f, OFTEN = 0.04f;
  const bool is_level = std::abs(upper.line.slope()) * strip.places() < 2;
  const f32 cleaner = std::min(best_off[0], best_off[1]);  // letters add to one more than to the other
  for (const int side : {0, 1})
    (side == 0 ? upper : lower).wander = is_level && best_off[side] > OFTEN ? 1 : cleaner / SHARE;
  const i32 layers = std::clamp(static_cast<i32>(std::ceil(std::max(upper.wander, lower.wander))), 1, room - 1);
  if (layers != rough) {
    rough = layers;
    look_beyond();
  }
}

// What stands near a letter may be its own, also at the other edge.
void RULE_ERASER::WORKSPACE::mark_letters() {
  constexpr i32 SERIF = 50;  // parts of an inch
  constexpr i32 ENOUGH = 6;  // one of so many places must be left
  const auto widen = [&](const WORDS& places, i32 beside, WORDS& out) {
    for_each_run(places, [&](i32 from, i32 to) {
      for_each_word(std::max(from - beside, 0), std::min(to + beside, strip.places()),
                    [&](i32 word, u64 mask) { out[slot(word)] |= mask; });
    });
  };
  const auto is_enough = [&](const WORDS& near) {
    i32 left = strip.places();
    for (const u64 word : near) left -= count_ink(word);
    return left * ENOUGH >= strip.places();
  };
  const i32 serif = rest.x_resolution() / SERIF;
  upper.near.assign(slot(strip.words()), 0);
  widen(upper.high, serif, upper.near);
  widen(lower.high, serif, upper.near);
  lower.near = upper.near;
  if (is_enough(upper.near)) return;
  // Text that stands all along the rule leaves little between its letters.
  for (EDGE* edge : {&upper, &lower}) {
    edge->near.assign(slot(strip.words()), 0);
    widen(edge->high, 1, edge->near);
  }
}

RULE_ERASER::WORKSPACE::FIT RULE_ERASER::WORKSPACE::measure_edges(bool by_steps) {
  f64 counts[2] = {}, middles[2] = {}, offs[2] = {}, spread = 0, drift = 0;
  FIT fit;
  for (const int side : {0, 1}) {
    EDGE& edge = side == 0 ? upper : lower;
    sums[side].assign(bands.size(), {});
    i32 odd = 0;
    for (std::size_t i = 0; i < bands.size(); ++i) {
      const BAND& band = bands[i];
      const u64* word = strip.word(band.word);
      u64 any = 0;
      for (i32 k = band.from - 1; k <= band.to; ++k) any |= word[k];
      const u64 places = any & band.places & ~edge.near[slot(band.word)];
      if (!places) continue;
      SUM& sum = sums[side][i];
      const i32 inside = side == 0 ? band.from : band.to - 1, way = side == 0 ? 1 : -1;
      const u64 beyond = places & word[inside - way], missing = places & ~beyond & ~word[inside];
      sum.count = count_ink(places);
      sum.place = sum_places(places) + static_cast<f64>(sum.count) * band.word * PLACES;
      sum.off = way * (count_ink(missing) + count_ink(missing & ~word[inside + way]) - count_ink(beyond));
      if (!by_steps) {
        const f64 at = edge.line.value(sum.place / sum.count);
        sum.off += sum.count * (std::floor(at) + 0.5 - at);
      }
      odd += count_ink(missing | beyond);
      counts[side] += sum.count, middles[side] += sum.place, offs[side] += sum.off;
    }
    if (counts[side] == 0) continue;
    fit.off[side] = static_cast<f32>(odd) / static_cast<f32>(counts[side]);
    middles[side] /= counts[side], offs[side] /= counts[side];
    for (const SUM& sum : sums[side]) {
      if (sum.count == 0) continue;
      const f64 x = sum.place / sum.count - middles[side];
      spread += sum.count * x * x;
      drift += x * (sum.off - sum.count * offs[side]);
    }
  }
  fit.slope = spread > 0 ? drift / spread : 0;
  for (const int side : {0, 1}) fit.away[side] = counts[side] > 0 ? offs[side] - fit.slope * middles[side] : 0;
  return fit;
}

// Whether ink fills the space between the edges for most of the way, and both of them are seen: at the rim of a panel
// or along the feet of letters there is no rule to take out.
bool RULE_ERASER::WORKSPACE::is_rule() {
  constexpr i32 INKED = 3, FULL = 2, BARE = 20;  // one of so many places, at least
  i32 inked = 0, full = 0, bare = 0;
  for (const BAND& band : bands) {
    const u64* word = strip.word(band.word);
    // The outermost layers may be there or not.
    const i32 rim = band.to - band.from > 2 ? 1 : 0;
    u64 any = 0, all = band.places;
    for (i32 k = band.from; k < band.to; ++k) any |= word[k];
    for (i32 k = band.from + rim; k < band.to - rim; ++k) all &= word[k];
    inked += count_ink(any & band.places);
    full += count_ink(all);
    bare += count_ink(any & band.places & ~upper.near[slot(band.word)] & ~lower.near[slot(band.word)]);
  }
  return inked * INKED >= strip.places() && full * FULL >= inked && bare * BARE >= strip.places();
}

void RULE_ERASER::WORKSPACE::find_touches() {
  for (EDGE* edge : {&upper, &lower}) {
    edge->touches.clear();
    for_each_run(edge->low, [&](i32 from, i32 to) {
      TOUCH touch{from, to};
      for_each_word(from, to, [&](i32 word, u64 mask) {
        const u64 high = edge->high[slot(word)] & mask;
        if (!high) return;
        if (!touch.is_high()) touch.high_from = word * PLACES + std::countl_zero(high);
        touch.high_to = (word + 1) * PLACES - std::countr_zero(high);
      });
      edge->touches.push_back(touch);
    });
  }
}

// Ink that lies no farther from the edge than the edge wanders belongs to the rule, unless it is a part of a letter.
void RULE_ERASER::WORKSPACE::decide_touches() {
  constexpr f32 FITTED = 0.1f;  // pixels that the line of the edge may be wrong
  constexpr i32 STROKE = 150;   // parts of an inch; no stroke of a letter is thinner
  constexpr i32 WIDE = 50;      // nor is a full stop wider
  const bool strokes_are_high = (rough + 1) * STROKE <= rest.x_resolution();
  const i32 narrow = rest.x_resolution() / WIDE, slant = static_cast<i32>(course.thickness * 0.8f) + 1;
  const auto is_edge = [&](const EDGE& edge, i32 from, i32 to) {
    const auto beyond = [&](i32 place) {
      const f32 at = edge.line.at(place), part = at - std::floor(at);
      return &edge == &upper ? part : 1 - part;
    };
    return from < to && std::max(beyond(from), beyond(to - 1)) < edge.wander + FITTED;
  };
  const std::vector<TOUCH> all = upper.touches;
  const auto drop = [&](EDGE& edge, const std::vector<TOUCH>& others) {
    edge.dropped.clear();
    std::size_t next = 0;
    std::erase_if(edge.touches, [&](TOUCH& t) {
      if (t.is_high()) {
        if (const i32 from = t.high_from - narrow; is_edge(edge, t.from, from))
          edge.dropped.push_back({t.from, from}), t.from = from;
        if (const i32 to = t.high_to + narrow; is_edge(edge, to, t.to)) edge.dropped.push_back({to, t.to}), t.to = to;
        return false;
      }
      if (!is_edge(edge, t.from, t.to)) return false;
      while (next < others.size() && others[next].to + slant <= t.from) ++next;
      // The tail of a comma.
      if (!strokes_are_high && t.to - t.from <= narrow)
        for (std::size_t i = next; i < others.size() && others[i].from < t.to + slant; ++i)
          if (others[i].is_high() && others[i].to - others[i].from <= 2 * narrow) return false;
      edge.dropped.push_back(t);
      return true;
    });
  };
  drop(upper, lower.touches);
  drop(lower, all);
}

void RULE_ERASER::WORKSPACE::mark_rule() {
  const i32 layers = strip.layers();
  taken.assign(strip.size(), 0);
  // Places where the edge's own roughness goes, too.
  for (EDGE* edge : {&upper, &lower}) {
    edge->near.assign(slot(strip.words()), 0);
    for (const TOUCH& t : edge->dropped)
      for_each_word(t.from, t.to, [&](i32 word, u64 mask) { edge->near[slot(word)] |= mask; });
  }
  for (const BAND& band : bands) {
    const u64* ink = strip.word(band.word);
    u64* word = &taken[slot(band.word * layers)];
    for (i32 k = band.from; k < band.to; ++k) word[k] |= ink[k] & band.places;
    u64 places = band.places & upper.near[slot(band.word)];
    for (i32 k = band.from - 1; places && k >= 0; --k) word[k] |= places &= ink[k];
    places = band.places & lower.near[slot(band.word)];
    for (i32 k = band.to; places && k < layers; ++k) word[k] |= places &= ink[k];
  }
}

// The strokes that reach an edge, each with the way it takes into the rule.
void RULE_ERASER::WORKSPACE::find_strokes(const EDGE& edge) {
  constexpr i32 THICK = 40;  // parts of an inch; what is wider may run along the rule
  edge_ink.assign(slot(room * strip.words()), 0);
  for (const BAND& band : bands)
    for (i32 away = 0; away < room; ++away)
      edge_ink[slot(away * strip.words() + band.word)] |=
          band.places & strip.word(band.word)[&edge == &upper ? band.from - 1 - away : band.to + away];
  // 64 places from one on.
  const auto ink = [&](i32 away, i32 place) {
    const i32 word = place / PLACES, shift = place % PLACES;
    const u64* row = &edge_ink[slot(away * strip.words())];
    return row[word] << shift | (shift > 0 && word + 1 < strip.words() ? row[word + 1] >> (PLACES - shift) : 0);
  };
  std::vector<STROKE>& strokes = &edge == &upper ? strokes_above : strokes_below;
  strokes.clear();
  for (const TOUCH& t : edge.touches) {
    const i32 begin = std::max(t.from - room, 0), from = t.from - begin, to = t.to - begin;
    if (to + room > PLACES) {
      strokes.push_back({t.from, t.to});
      continue;
    }
    u64 places = places_between(from, to) & ink(0, begin);
    // Of one that runs along the rule, what reaches farthest turns away from it; that is hardly wider than it is high.
    i32 widest = PLACES;
    if (to - from > rest.x_resolution() / THICK)
      for (i32 away = 1; away < room; ++away)
        if (const u64 farther = places & ink(away, begin); farther && farther != places) {
          if (widest == PLACES) widest = away + away / 4 + 1;
          places = farther;
        }
    while (places) {
      i32 first = std::countl_zero(places), last = first + std::countl_one(places << first);
      places &= ~places_between(first, last);
      if (last - first > widest) {
        if (first + last < from + to)
          last = first + widest;
        else
          first = last - widest;
      }
      const u64 run = places_between(first, last);
      // How it moves from row to row.
      u64 row = run;
      i32 rows = 0;
      while (rows + 1 < room) {
        const u64 next = (row | row << 1 | row >> 1) & ink(rows + 1, begin);
        if (!next) break;
        row = next, ++rows;
      }
      const i32 far_from = std::countl_zero(row), far_to = PLACES - std::countr_zero(row);
      STROKE& stroke = strokes.emplace_back(begin + first, begin + last, t.is_high());
      if (rows > 0) stroke.turn = static_cast<f32>(first + last - far_from - far_to) / static_cast<f32>(2 * rows);
      stroke.is_straight = rows + 1 == room && std::abs(far_to - far_from - (last - first)) <= (last - first) / 4 + 1;
    }
  }
}

// A stroke that goes on at the other side keeps what lies between.
void RULE_ERASER::WORKSPACE::keep_strokes() {
  find_strokes(upper);
  find_strokes(lower);
  const i32 slant = static_cast<i32>(course.thickness * 0.8f) + 1;  // places that it moves while it crosses
  std::vector<STROKE>& below = strokes_below;
  const i32 near = static_cast<i32>(course.thickness / 4);
  // Whether one of them runs straight to the other.
  const auto meet = [&](const STROKE& a, const STROKE& b) {
    const auto leads_to = [&](const STROKE& one, const STROKE& other) {
      const i32 away = static_cast<i32>(std::lround(one.turn * (course.thickness + 1)));
      return one.is_straight && one.from + away <= other.to + near && other.from <= one.to + away + near;
    };
    return leads_to(a, b) || leads_to(b, a);
  };
  // No stroke bends to both sides within a rule: then they are the ends of two.
  const auto bends_back = [&](const STROKE& a, const STROKE& b) {
    constexpr f32 MUCH = 0.35f;
    const f32 way = static_cast<f32>(b.from + b.to - a.from - a.to) / 2 / (course.thickness + 1);
    const f32 first = way - a.turn, second = -b.turn - way;
    return std::min(first, second) < -MUCH && std::max(first, second) > MUCH;
  };
  for (const i32 reach : {0, slant}) {
    std::size_t next = 0;
    for (STROKE& a : strokes_above) {
      while (next < below.size() && below[next].to + reach <= a.from) ++next;
      if (reach > 0 && (a.crosses || !a.is_high)) continue;
      for (std::size_t i = next; i < below.size() && below[i].from < a.to + reach; ++i) {
        STROKE& b = below[i];
        if (reach > 0 && (b.crosses || !b.is_high || !meet(a, b))) continue;
        if (bends_back(a, b)) continue;
        a.crosses = b.crosses = true;
        keep_stroke(a, b);
        if (reach > 0) break;
      }
    }
  }
}

void RULE_ERASER::WORKSPACE::keep_stroke(STROKE a, STROKE b) {
  // Where one is much wider, the other one meets it somewhere, and goes on as it came.
  const f32 height = course.thickness;
  const auto narrow = [&](STROKE& wide, const STROKE& other) {
    const i32 width = other.to - other.from;
    if (wide.to - wide.from <= width + width / 2 + 1) return;
    wide.from = std::clamp(other.from + static_cast<i32>(std::lround(other.turn * height)), wide.from, wide.to - width);
    wide.to = wide.from + width;
  };
  narrow(a, b);
  narrow(b, a);
  // The bands know the layers.
  const i32 beside = static_cast<i32>(height / 4) + 1;
  const i32 first = std::max(std::min(a.from, b.from) - beside, 0), last = std::max(a.to, b.to) + beside;
  const auto band = std::ranges::partition_point(bands, [&](const BAND& other) {
    return other.word < first / PLACES ||
           (other.word == first / PLACES && (other.places & places_between(first % PLACES, PLACES)) == 0);
  });
  // A smooth way from the one to the other, which leaves each as it came.
  for (auto i = band; i != bands.end() && i->word * PLACES < last; ++i)
    for (i32 k = i->from; k < i->to; ++k) {
      const f32 t = (static_cast<f32>(k - i->from) + 0.5f) / static_cast<f32>(i->to - i->from), rest_of_way = 1 - t;
      const f32 share = t * t * (3 - 2 * t);
      const f32 aside = t * rest_of_way * height * (rest_of_way * a.turn + t * b.turn);
      const i32 from = a.from + static_cast<i32>(std::lround(share * static_cast<f32>(b.from - a.from) + aside));
      const i32 to = a.to + static_cast<i32>(std::lround(share * static_cast<f32>(b.to - a.to) + aside));
      taken[slot(i->word * strip.layers() + k)] &=
          ~(i->places & places_between(from - i->word * PLACES, to - i->word * PLACES));
    }
}

RULE_ERASER::RULE_ERASER(const PIXELS& page) : rest_(page), work_(std::make_unique<WORKSPACE>(rest_)) {}
RULE_ERASER::~RULE_ERASER() = default;

void RULE_ERASER::take_out(const ZONE_PART& rule, POLY_LIST& pieces) {
  if (const std::optional<COURSE> course = course_of(rule, rest_)) work_->take(*course, pieces);
}

}  // namespace zenk
