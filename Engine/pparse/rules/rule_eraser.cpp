#include "Engine/pparse/rules/rule_eraser.h"

#include <cassert>
#include <cmath>
#include <optional>
#include <span>
#include <utility>

#include "Core/ocrclass/outlines/outline_drawing.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Engine/pparse/rules/rule_edges.h"
#include "Engine/pparse/rules/rule_lines.h"
#include "Engine/pparse/rules/strip_outlines.h"
#include "host/base/count_ink.h"

namespace zenk {

namespace {

// Parts of an inch.
constexpr i32 WIDE = 50;   // hardly a full stop or half of a serif is wider
constexpr i32 COMMA = 35;  // no comma shows on both sides of a thicker rule
constexpr i32 FOOT = 20;   // nor does the foot of a small letter reach farther beside its stem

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
  const bool is_sound = page.x_resolution() > 0 && from < to && length > 0 && std::abs(away) <= length &&
                        is_near(along(rule.p1)) && is_near(across(rule.p1)) && rule.thickness >= 0 &&
                        rule.thickness <= static_cast<f32>(page.x_resolution() / MOST);
  if (!is_sound) return {};
  COURSE course;
  course.is_row = is_row;
  course.first = static_cast<i32>(from);
  course.places = static_cast<i32>(to) - course.first;
  if (course.places <= 0) return {};
  course.slope = static_cast<f64>(away) / length;
  course.middle = across(rule.p1) + course.slope * (course.first + 0.5 - along(rule.p1));
  course.thickness = rule.thickness;
  return course;
}

// Ink that goes on beyond an edge.
struct TOUCH {
  i32 from = 0, to = 0;            // places
  i32 high_from = 0, high_to = 0;  // where it reaches so far that it is no roughness of the rule's own edge
  bool is_tall = false;            // it reaches farther than specks
  bool is_far = false;             // and as far as one can see
  bool is_rule = false;            // and farther than letters do
  bool may_cross = false;          // there is ink beyond the other edge, too

  bool is_high() const { return high_from < high_to; }
  i32 width() const { return is_high() ? high_to - high_from : to - from; }
};

// A stroke of a letter where it meets an edge.
struct STROKE {
  i32 from = 0, to = 0;  // places
  bool is_high = true;
  bool is_straight = false;
  f32 turn = 0;          // places that it moves from layer to layer, on its way to the rule
  bool crosses = false;  // it goes on at the other side
};

// What is known of the ink beyond one edge.
struct SIDE {
  const RULE_EDGES::EDGE* edge = nullptr;
  bool is_upper = true;
  std::vector<TOUCH> touches;
  std::vector<TOUCH> bulges;  // solid ink much longer than any letter, as along the edges of scans
  PLACE_WORDS rough;          // places where the ink beyond the edge is the rule's own
  PLACE_WORDS feet;           // places where the first layer inside is a letter's
  PLACE_WORDS toes;           // and where ink beyond the edge is, as the rule has stepped away from a foot
  std::vector<STROKE> strokes;

  // How far inside the edge a row of pixels lies: 0 in the first layer.
  i32 depth(i32 row, i32 place) const {
    return is_upper ? row - edge->line.pixel(place) : edge->line.pixel(place) - row;
  }
};

}  // namespace

struct RULE_ERASER::WORKSPACE {
  WORKSPACE(const PIXELS& full, PIXELS& page) : full(full), rest(page), resolution(page.x_resolution()) {}

  void take(const COURSE& rule, POLY_LIST& pieces);
  bool fit(const COURSE& c);
  void find_bends(const COURSE& rule);
  void take_out(POLY_LIST& pieces);
  void find_touches(SIDE& side);
  void find_bulges(SIDE& side);
  void take_bulge(const SIDE& side, const TOUCH& bulge, POLY_LIST& pieces);
  void read_beyond(const SIDE& side, const TOUCH& touch);
  void drop_roughness(SIDE& side, const std::vector<TOUCH>& others);
  bool has_ink(const PIXELS& page, i32 place, i32 layer) const;
  bool is_crumb(const SIDE& side, const TOUCH& touch) const;
  bool is_rule(const SIDE& side, const TOUCH& touch) const;
  bool has_ink_in_row(const SIDE& side, i32 row, i32 place) const;
  void keep_foot(SIDE& side, const TOUCH& letter, i32 beside);
  void find_dots();
  void find_heads(SIDE& side, const SIDE& tails);
  void find_letters_at_ends();
  void mark_rule();
  void keep_text();
  bool may_hold_commas() const { return strip.is_row() && course.thickness * COMMA < static_cast<f32>(resolution); }
  i32 most_slant() const { return static_cast<i32>(course.thickness * 0.8f) + 1; }  // places, of a stroke that crosses
  bool may_cross();
  void find_strokes(SIDE& side);
  void keep_strokes();
  bool ends_close_by(const TOUCH& tail);
  void keep_tails();
  auto band_at(i32 place) const;
  void keep_stroke(STROKE a, STROKE b);
  void find_way(const STROKE& a, const STROKE& b, i32 layers);

  const PIXELS& full;  // with all of its rules
  PIXELS& rest;
  const i32 resolution;
  COURSE course;  // a straight one
  RULE_STRIP strip, glance;
  RULE_EDGES edges, glance_edges;
  std::vector<COURSE> parts;
  SIDE above, below;
  std::vector<TOUCH> all_above;
  PLACE_WORDS letters;      // where they touch the rule
  PLACE_WORDS far_letters;  // and are no dots of a tint either
  PLACE_WORDS inked, dots;  // places with ink, and where it is only a letter's
  PLACE_WORDS beyond;       // the layers beyond an edge, from the nearest one on
  std::vector<std::pair<i32, i32>> way;
  std::vector<u64> taken;
  STRIP_OUTLINES outlines;
};

void RULE_ERASER::WORKSPACE::take(const COURSE& rule, POLY_LIST& pieces) {
  constexpr f32 MOST = 0.6f;  // of a straight rule shows both of its edges
  const bool is_found = fit(rule);
  if (!is_found || edges.seen() < MOST) {
    find_bends(rule);
    if (parts.size() > 1) {
      for (const COURSE& part : parts)
        if (fit(part)) take_out(pieces);
      return;
    }
  }
  if (is_found) take_out(pieces);
}

bool RULE_ERASER::WORKSPACE::fit(const COURSE& c) {
  course = c;
  const f64 drift = std::abs(c.slope) * PLACES / 2;  // of the rule in a word of the strip
  const i32 half = static_cast<i32>(std::ceil(c.thickness / 2 + drift)) + RULE_EDGES::room(resolution) +
                   RULE_EDGES::slack(resolution);
  strip.read(rest, c.is_row, c.first, c.places, PIXEL_LINE(c.middle - half, c.slope), 2 * half + 1);
  return edges.fit(strip, c.thickness, resolution);
}

// Cuts a bent rule into straight parts; one that is straight stays in one.
void RULE_ERASER::WORKSPACE::find_bends(const COURSE& rule) {
  constexpr i32 FAR = 30;                      // parts of an inch that a rule may leave its straight line
  const f64 bent = 0.6 + resolution / 1200.0;  // pixels; more than worn edges wander on average
  constexpr f64 CREDIBLE = 1.5;                // pixels that it may turn from look to look
  constexpr i32 LOOKS = 16;                    // at most, two for an inch
  struct LOOK {
    f64 place, away;  // away from the straight line
  };
  std::vector<LOOK> looks{{0, 0}};
  const i32 count = std::min({2 * rule.places / resolution, rule.places / PLACES, LOOKS});
  const i32 half = static_cast<i32>(std::ceil(rule.thickness / 2)) + 1 + resolution / FAR;
  for (i32 i = 1; i < count; ++i) {
    const i32 place = rule.places * i / count - PLACES / 2;
    const PIXEL_LINE middle(rule.middle + rule.slope * place, rule.slope);
    glance.read(rest, rule.is_row, rule.first + place, PLACES, middle.shifted(-half), 2 * half + 1);
    if (!glance_edges.guess(glance, rule.thickness)) continue;
    const f64 both = glance_edges.upper().line.at(0) + glance_edges.lower().line.at(0) - 1;
    looks.push_back({place + PLACES / 2.0, both / 2 - middle.at(0)});
  }
  looks.push_back({static_cast<f64>(rule.places), 0});

  const auto between = [](const LOOK& a, const LOOK& b, f64 place) {
    return a.away + (b.away - a.away) * (place - a.place) / (b.place - a.place);
  };
  // Letters may lead a look astray.
  while (looks.size() > 2) {
    std::size_t worst = 0;
    f64 most = CREDIBLE;
    for (std::size_t i = 1; i + 1 < looks.size(); ++i) {
      const f64 off = std::abs(looks[i].away - between(looks[i - 1], looks[i + 1], looks[i].place));
      if (off > most) most = off, worst = i;
    }
    if (worst == 0) break;
    looks.erase(looks.begin() + static_cast<std::ptrdiff_t>(worst));
  }

  parts.clear();
  for (std::size_t from = 0, to; from + 1 < looks.size(); from = to) {
    const auto is_straight = [&](std::size_t end) {
      for (std::size_t i = from + 1; i < end; ++i)
        if (std::abs(looks[i].away - between(looks[from], looks[end], looks[i].place)) > bent) return false;
      return true;
    };
    for (to = from + 1; to + 1 < looks.size() && is_straight(to + 1);) ++to;
    const LOOK &begin = looks[from], &end = looks[to];
    COURSE part = rule;
    const i32 first = static_cast<i32>(begin.place);
    part.first += first;
    part.places = static_cast<i32>(end.place) - first;
    part.slope += (end.away - begin.away) / (end.place - begin.place);
    part.middle += rule.slope * first + begin.away;
    parts.push_back(part);
  }
}

void RULE_ERASER::WORKSPACE::take_out(POLY_LIST& pieces) {
  above.edge = &edges.upper(), below.edge = &edges.lower(), below.is_upper = false;
  letters.assign(slot(strip.words()), 0);
  far_letters.assign(slot(strip.words()), 0);
  find_touches(above);
  find_touches(below);
  find_bulges(above);
  find_bulges(below);
  all_above = above.touches;
  drop_roughness(above, below.touches);
  drop_roughness(below, all_above);
  mark_rule();
  keep_text();
  keep_strokes();
  outlines.append(strip, taken, pieces);
  strip.toggle(rest, taken);
  for (const SIDE* side : {&above, &below})
    for (const TOUCH& bulge : side->bulges) take_bulge(*side, bulge, pieces);
}

void RULE_ERASER::WORKSPACE::find_touches(SIDE& side) {
  side.touches.clear();
  for_each_run(side.edge->low, [&](i32 from, i32 to) {
    TOUCH touch{from, to};
    for_each_word(from, to, [&](i32 word, u64 mask) {
      const u64 high = side.edge->high[slot(word)] & mask;
      if (!high) return;
      touch.is_tall |= (side.edge->tall[slot(word)] & mask) != 0;
      touch.is_far |= (side.edge->far[slot(word)] & mask) != 0;
      if (!touch.is_high()) touch.high_from = word * PLACES + std::countl_zero(high);
      touch.high_to = (word + 1) * PLACES - std::countr_zero(high);
    });
    touch.is_rule = is_rule(side, touch);
    if (touch.is_far && !touch.is_rule)
      for_each_word(touch.high_from, touch.high_to, [&](i32 word, u64 mask) { far_letters[slot(word)] |= mask; });
    if (touch.is_tall && !touch.is_rule)
      for_each_word(touch.high_from, touch.high_to, [&](i32 word, u64 mask) { letters[slot(word)] |= mask; });
    side.touches.push_back(touch);
  });
}

// The ink beyond an edge, as far as bulges may reach, from one layer inside on, as the edge may step within a word.
void RULE_ERASER::WORKSPACE::read_beyond(const SIDE& side, const TOUCH& touch) {
  constexpr i32 FAR = 15;  // parts of an inch
  const i32 far = std::max(resolution / FAR, RULE_EDGES::room(resolution) + 3);
  const PIXEL_LINE line(side.edge->line.at(touch.from) - (side.is_upper ? far - 1 : 1), side.edge->line.slope());
  glance.read(rest, strip.is_row(), strip.first_place() + touch.from, touch.to - touch.from, line, far);
}

void RULE_ERASER::WORKSPACE::find_bulges(SIDE& side) {
  constexpr i32 LONG = 4, SOLID = 10;  // parts of an inch; the latter is the least length of ink without a gap
  side.bulges.clear();
  std::erase_if(side.touches, [&](const TOUCH& t) {
    if (!t.is_tall || t.to - t.from < resolution / LONG) return false;
    read_beyond(side, t);
    // In the middle of the strip's room, letters are strokes; at its far end nothing may be left but letters.
    const i32 near = RULE_EDGES::room(resolution) / 2 + 2, last = glance.layers() - 1;
    PLACE_WORDS solid(slot(glance.words()));
    i32 far = 0;
    for (i32 i = 0; i < glance.words(); ++i) {
      const u64* word = glance.word(i);
      solid[slot(i)] = word[side.is_upper ? last - near : near];
      far += count_ink(word[side.is_upper ? 0 : last]);
    }
    i32 runs = 0, count = 0;
    for_each_run(solid, [&](i32 from, i32 to) { ++runs, count += to - from; });
    if (count * 4 < t.to - t.from || count * SOLID < runs * resolution || far * 20 > t.to - t.from) return false;
    side.bulges.push_back(t);
    return true;
  });
}

void RULE_ERASER::WORKSPACE::take_bulge(const SIDE& side, const TOUCH& bulge, POLY_LIST& pieces) {
  constexpr i32 NEAR = 3;  // layers
  read_beyond(side, bulge);
  taken.assign(glance.size(), 0);
  for (i32 i = 0; i < glance.words(); ++i) {
    const u64* ink = glance.word(i);
    u64* word = &taken[slot(i * glance.layers())];
    u64 places = ~u64{0}, before = 0;  // the rim is ragged: one layer may be missing
    for (i32 away = 0; away < glance.layers() && places; ++away) {
      const i32 k = side.is_upper ? glance.layers() - 1 - away : away;
      word[k] = ink[k] & places;
      if (away >= NEAR) places = word[k] | word[k] << 1 | word[k] >> 1 | before;
      before = word[k];
    }
  }
  outlines.append(glance, taken, pieces);
  glance.toggle(rest, taken);
}

// Ink that lies no farther from the edge than the edge wanders belongs to the rule, unless it is a part of a letter.
void RULE_ERASER::WORKSPACE::drop_roughness(SIDE& side, const std::vector<TOUCH>& others) {
  constexpr f32 FITTED = 0.1f;  // pixels that the line of the edge may be wrong
  constexpr i32 STROKE = 150;   // parts of an inch; no stroke of a letter is thinner
  const bool strokes_are_high = (edges.rough() + 1) * STROKE <= resolution;
  const i32 narrow = resolution / WIDE, foot = resolution / FOOT, slant = most_slant();
  const f32 unsure = side.edge->wander + FITTED;
  // How far the middles of the pixels beyond the edge lie off its line; those inside lie as far from the next pixel.
  const auto away = [&](i32 place) {
    return side.is_upper ? side.edge->line.part(place) : 1 - side.edge->line.part(place);
  };
  const auto is_rough = [&](i32 from, i32 to) { return from < to && std::max(away(from), away(to - 1)) < unsure; };
  // Where no letter is near, there is no comma either.
  const i32 far = resolution / 6;
  const auto has_any = [&](const PLACE_WORDS& places, i32 from, i32 to) {
    u64 found = 0;
    for_each_word(std::max(from, 0), std::min(to, strip.places()),
                  [&](i32 word, u64 mask) { found |= mask & places[slot(word)]; });
    return found != 0;
  };
  side.rough.assign(slot(strip.words()), 0);
  side.feet.assign(slot(strip.words()), 0);
  side.toes.assign(slot(strip.words()), 0);
  const auto drop = [&](i32 from, i32 to) {
    for_each_word(from, to, [&](i32 word, u64 mask) { side.rough[slot(word)] |= mask; });
  };
  std::size_t next = 0;
  std::erase_if(side.touches, [&](TOUCH& t) {
    while (next < others.size() && others[next].to + slant <= t.from) ++next;
    const bool is_hump = !t.is_far && !may_hold_commas() && !has_any(far_letters, t.from - far, t.to + far);
    if (is_hump || is_crumb(side, t)) {
      drop(t.from, t.to);
      return true;
    }
    std::size_t end = next;
    while (end < others.size() && others[end].from < t.to + slant) ++end;
    const std::span opposite(others.begin() + static_cast<std::ptrdiff_t>(next), end - next);
    const bool is_foot = 1 - std::max(away(t.from), away(t.to - 1)) < unsure;
    if (t.is_high()) {
      // One that crosses the rule has no serif here, nor has another rule.
      const bool crosses = t.is_rule || std::ranges::any_of(opposite, &TOUCH::is_high);
      const auto beside = [&](i32 low) { return crosses ? 1 : low <= foot ? foot : narrow; };
      const i32 from = t.high_from - beside(t.high_from - t.from), to = t.high_to + beside(t.to - t.high_to);
      if (is_rough(t.from, from)) drop(t.from, from), t.from = from;
      if (is_rough(to, t.to)) drop(to, t.to), t.to = to;
      if (!crosses && is_foot) keep_foot(side, t, strokes_are_high ? narrow : foot);
      return false;
    }
    if (!is_rough(t.from, t.to) && has_any(letters, t.from - far, t.to + far)) return false;
    // The head and the tail of a comma are both small.
    const bool is_comma = !strokes_are_high && edges.rough() == 1 && t.width() <= narrow && may_hold_commas() &&
                          std::ranges::any_of(opposite, [&](const TOUCH& o) {
                            return !o.is_tall && o.width() <= (o.is_high() ? 2 * narrow : narrow);
                          });
    if (is_comma) {
      if (is_foot) keep_foot(side, t, narrow);
      return false;
    }
    drop(t.from, t.to);
    return true;
  });
}

bool RULE_ERASER::WORKSPACE::has_ink(const PIXELS& page, i32 place, i32 layer) const {
  const i32 x = strip.is_row() ? place : layer, y = strip.is_row() ? layer : place;
  return x >= 0 && y >= 0 && x < page.x_size() && y < page.y_size() && (*page.image_data(x, y) << x % 8 & 0x80) != 0;
}

// Whether something small is left of a rule that was taken out before, and met this one.
bool RULE_ERASER::WORKSPACE::is_crumb(const SIDE& side, const TOUCH& touch) const {
  if (strip.is_row() || touch.is_tall || touch.to - touch.from > resolution / WIDE + 2) return false;
  const i32 away = side.is_upper ? -1 : 1, first = side.edge->line.pixel(touch.from) + std::min(away, 0);
  for (i32 i = 0; i <= RULE_EDGES::room(resolution); ++i)
    for (i32 place = touch.from - 1; place <= touch.to; ++place) {
      const i32 at = strip.first_place() + place, layer = first + i * away;
      if (has_ink(full, at, layer) && !has_ink(rest, at, layer)) return true;
    }
  return false;
}

// Whether what touches the edge is another rule, and no letter: it goes on farther.
bool RULE_ERASER::WORKSPACE::is_rule(const SIDE& side, const TOUCH& touch) const {
  constexpr i32 FAR = 5;  // parts of an inch; letters that touch rules are hardly higher
  if (!touch.is_tall) return false;
  const i32 away = side.is_upper ? -1 : 1, first = side.edge->line.pixel(touch.from) + std::min(away, 0);
  i32 place = strip.first_place() + (touch.high_from + touch.high_to) / 2;
  for (i32 i = 0; i < resolution / FAR; ++i) {
    const i32 layer = first + i * away;
    if (has_ink(rest, place, layer)) continue;
    if (has_ink(rest, place - 1, layer))
      --place;
    else if (has_ink(rest, place + 1, layer))
      ++place;
    else
      return false;
  }
  return true;
}

// Near the edge; the rule may step away from the row.
bool RULE_ERASER::WORKSPACE::has_ink_in_row(const SIDE& side, i32 row, i32 place) const {
  if (place < 0 || place >= strip.places()) return false;
  const i32 depth = side.depth(row, place);
  const PLACE_WORDS& layer = depth < 0 ? side.edge->low : depth > 0 ? side.edge->next : side.edge->first;
  return (layer[slot(place / PLACES)] << place % PLACES >> (PLACES - 1)) != 0;
}

// The foot of a letter may look like the rule's first layer, but it ends with the letter, and keeps its row where the
// rule steps.
void RULE_ERASER::WORKSPACE::keep_foot(SIDE& side, const TOUCH& letter, i32 beside) {
  const i32 row = side.edge->line.pixel(letter.from);
  const auto has_ink = [&](i32 place) { return has_ink_in_row(side, row, place); };
  i32 from = letter.from, to = letter.to;
  while (from >= letter.from - beside && has_ink(from - 1)) --from;
  while (to <= letter.to + beside && has_ink(to)) ++to;
  bool begins = from >= letter.from - beside, ends = to <= letter.to + beside;
  if (!begins || !ends) {  // then it may be the rule that ends there by chance
    const i32 narrow = resolution / WIDE;
    begins = from >= letter.from - narrow, ends = to <= letter.to + narrow;
  }
  if (!begins && !ends) return;
  if (!begins) from = letter.from;
  if (!ends) to = letter.to;
  for (i32 place = from; place < to; ++place) {
    PLACE_WORDS& places = side.depth(row, place) < 0 ? side.toes : side.feet;
    places[slot(place / PLACES)] |= u64{1} << (PLACES - 1 - place % PLACES);
  }
}

// A full stop or a comma in a gap of the rule is none of it.
void RULE_ERASER::WORKSPACE::find_dots() {
  const RULE_EDGES::EDGE &upper = edges.upper(), &lower = edges.lower();
  inked.resize(slot(strip.words()));
  for (std::size_t i = 0; i < inked.size(); ++i)
    inked[i] = upper.first[i] | upper.next[i] | lower.first[i] | lower.next[i];
  dots.assign(inked.size(), 0);
  find_letters_at_ends();
  for_each_run(inked, [&](i32 from, i32 to) {
    if (to - from > resolution / WIDE) return;
    bool goes_on = false;
    for_each_word(from, to, [&](i32 word, u64 mask) {
      goes_on |= ((upper.low[slot(word)] | lower.low[slot(word)]) & mask) != 0;
    });
    if (goes_on) for_each_word(from, to, [&](i32 word, u64 mask) { dots[slot(word)] |= mask; });
  });
}

// A letter may stand in one line with a rule: behind its end, where it has no other gap.
void RULE_ERASER::WORKSPACE::find_letters_at_ends() {
  constexpr i32 LONGEST = 5, SHORTEST = 15;  // parts of an inch
  struct RUN {
    i32 from, to;
  };
  RUN first{-1, 0}, second{-1, 0}, last_but_one{-1, 0}, last{-1, 0};
  i32 count = 0;
  for_each_run(inked, [&](i32 from, i32 to) {
    if (first.from < 0)
      first = {from, to};
    else if (second.from < 0)
      second = {from, to};
    last_but_one = std::exchange(last, {from, to});
    count += to - from;
  });
  if (second.from < 0) return;
  const i32 gaps = last.to - first.from - count;
  const auto look_at = [&](const RUN& end, i32 gap) {
    const i32 length = end.to - end.from;
    if (gap < resolution / WIDE || gaps - gap > gap / 2 || length * LONGEST > resolution ||
        length * SHORTEST < resolution)
      return;
    for_each_word(end.from, end.to, [&](i32 word, u64 mask) { dots[slot(word)] |= mask; });
  };
  look_at(first, second.from - first.to);
  look_at(last, last.from - last_but_one.to);
}

// The head of a comma may have sunk into the first layer of a rule, where that has no other ink near. What hangs from
// the other edge is short then.
void RULE_ERASER::WORKSPACE::find_heads(SIDE& side, const SIDE& tails) {
  if (!may_hold_commas()) return;
  const i32 most = resolution / WIDE + 1;
  for (const TOUCH& t : tails.touches) {
    if (!t.is_high() || t.is_tall || t.width() >= most) continue;
    const i32 row = side.edge->line.pixel(t.from);
    const auto has_ink = [&](i32 place) { return has_ink_in_row(side, row, place); };
    i32 from = t.high_from;
    while (from <= t.high_to && !has_ink(from)) ++from;
    i32 to = from;
    while (to - from <= most && has_ink(to)) ++to;
    while (to - from <= most && has_ink(from - 1)) --from;
    if (from == to || to - from > most) continue;
    for_each_word(from, to, [&](i32 word, u64 mask) { dots[slot(word)] |= mask, side.toes[slot(word)] |= mask; });
  }
}

void RULE_ERASER::WORKSPACE::mark_rule() {
  const i32 layers = strip.layers();
  find_dots();
  find_heads(above, below);
  find_heads(below, above);
  taken.assign(strip.size(), 0);
  for (const RULE_EDGES::BAND& band : edges.bands()) {
    const u64* ink = strip.word(band.word);
    u64* word = &taken[slot(band.word * layers)];
    const u64 rule = band.places & ~dots[slot(band.word)];
    for (i32 k = band.from; k < band.to; ++k) word[k] |= ink[k] & rule;
    if (band.to - band.from > 1) {
      word[band.from] &= ~(band.places & above.feet[slot(band.word)]);
      word[band.to - 1] &= ~(band.places & below.feet[slot(band.word)]);
    }
    u64 places = band.places & above.rough[slot(band.word)] & ~above.toes[slot(band.word)];
    for (i32 k = band.from - 1; places && k >= 0; --k) word[k] |= places &= ink[k];
    places = band.places & below.rough[slot(band.word)] & ~below.toes[slot(band.word)];
    for (i32 k = band.to; places && k < layers; ++k) word[k] |= places &= ink[k];
  }
}

// Letters as high as a heavy rule may stand in one line with it. They have holes, where the rule is full or broken.
void RULE_ERASER::WORKSPACE::keep_text() {
  constexpr i32 HEAVY = 20;  // parts of an inch; hardly any text is smaller
  constexpr i32 HOLES = 4;   // one of so many places, at least
  const i32 height = static_cast<i32>(course.thickness);
  if (height * HEAVY < resolution) return;
  PLACE_WORDS &holes = above.rough, &text = below.rough;  // have served
  for (PLACE_WORDS* places : {&holes, &text}) places->assign(slot(strip.words()), 0);
  for (const RULE_EDGES::BAND& band : edges.bands()) {
    const u64* ink = strip.word(band.word);
    const i32 rim = (band.to - band.from) / 8 + 1;
    u64 any = 0, all = band.places;
    for (i32 k = band.from + rim; k < band.to - rim; ++k) any |= ink[k], all &= ink[k];
    holes[slot(band.word)] |= any & band.places & ~all;
  }
  // The full places at the end of a letter: up to the next gap, if it is close.
  const auto end_of = [&](i32 place, i32 way) {
    for (i32 i = place; std::abs(i - place) <= height / 2 && i >= 0 && i < strip.places(); i += way)
      if ((inked[slot(i / PLACES)] << i % PLACES >> (PLACES - 1)) == 0) return i;
    return place;
  };
  i32 from = 0, to = -height, count = 0;
  const auto end_text = [&] {
    if (to - from < 2 * height || count * HOLES < to - from) return;
    for_each_word(end_of(from, -1), end_of(to, 1), [&](i32 word, u64 mask) { text[slot(word)] |= mask; });
  };
  for_each_run(holes, [&](i32 begin, i32 end) {
    if (begin - to > height) {
      end_text();
      from = begin, count = 0;
    }
    to = end, count += end - begin;
  });
  end_text();
  for (std::size_t i = 0; i < taken.size(); ++i) taken[i] &= ~text[i / slot(strip.layers())];
}

// The first band with places from this one on.
auto RULE_ERASER::WORKSPACE::band_at(i32 place) const {
  return std::ranges::partition_point(edges.bands(), [&](const RULE_EDGES::BAND& band) {
    return band.word < place / PLACES ||
           (band.word == place / PLACES && (band.places & places_between(place % PLACES, PLACES)) == 0);
  });
}

// Marks the touches that have one close by at the other edge, and tells whether there are any.
bool RULE_ERASER::WORKSPACE::may_cross() {
  const i32 slant = most_slant();
  bool any = false;
  std::size_t next = 0;
  for (TOUCH& t : above.touches) {
    while (next < below.touches.size() && below.touches[next].to + slant <= t.from) ++next;
    for (std::size_t i = next; i < below.touches.size() && below.touches[i].from < t.to + slant; ++i)
      any = t.may_cross = below.touches[i].may_cross = true;
  }
  return any;
}

// The strokes that reach an edge, each with the way it takes into the rule.
void RULE_ERASER::WORKSPACE::find_strokes(SIDE& side) {
  constexpr i32 THICK = 40;  // parts of an inch; what is wider may run along the rule
  const i32 room = RULE_EDGES::tall(resolution);
  // The ink around the touches, layer by layer.
  beyond.assign(slot(room * strip.words()), 0);
  auto touch = side.touches.begin();
  for (const RULE_EDGES::BAND& band : edges.bands()) {
    const i32 first = band.word * PLACES;
    while (touch != side.touches.end() && (!touch->may_cross || touch->to + room <= first)) ++touch;
    if (touch == side.touches.end()) break;
    if (touch->from - room >= first + PLACES) continue;
    const u64* ink = strip.word(band.word) + (side.is_upper ? band.from - 1 : band.to);
    for (i32 away = 0; away < room; ++away)
      beyond[slot(away * strip.words() + band.word)] |= band.places & ink[side.is_upper ? -away : away];
  }
  // 64 places from one on.
  const auto ink = [&](i32 away, i32 place) {
    const i32 word = place / PLACES, shift = place % PLACES;
    const u64* row = &beyond[slot(away * strip.words())];
    return row[word] << shift | (shift > 0 && word + 1 < strip.words() ? row[word + 1] >> (PLACES - shift) : 0);
  };
  side.strokes.clear();
  for (const TOUCH& t : side.touches) {
    if (!t.may_cross) continue;
    const i32 begin = std::max(t.from - room, 0), from = t.from - begin, to = t.to - begin;
    if (to + room > PLACES) {
      side.strokes.push_back({t.from, t.to});
      continue;
    }
    u64 places = places_between(from, to) & ink(0, begin);
    // Of one that runs along the rule, what reaches farthest turns away from it; that is hardly wider than it is high.
    i32 widest = PLACES;
    if (to - from > resolution / THICK)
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
      // How it moves from layer to layer.
      u64 run = places_between(first, last);
      i32 layers = 0;
      while (layers + 1 < room) {
        const u64 next = (run | run << 1 | run >> 1) & ink(layers + 1, begin);
        if (!next) break;
        run = next, ++layers;
      }
      const i32 far_from = std::countl_zero(run), far_to = PLACES - std::countr_zero(run), width = last - first;
      STROKE& stroke = side.strokes.emplace_back(begin + first, begin + last, t.is_high());
      // One pixel aside may be its own edge.
      const i32 moved = first + last - far_from - far_to;
      if (std::abs(moved) > 1) stroke.turn = static_cast<f32>(moved) / static_cast<f32>(2 * layers);
      stroke.is_straight = layers + 1 == room && std::abs(far_to - far_from - width) <= width / 4 + 1;
    }
  }
}

// A stroke that goes on at the other side keeps what lies between.
void RULE_ERASER::WORKSPACE::keep_strokes() {
  if (!may_cross()) return;
  find_strokes(above);
  find_strokes(below);
  const i32 slant = most_slant();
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
    for (STROKE& a : above.strokes) {
      while (next < below.strokes.size() && below.strokes[next].to + reach <= a.from) ++next;
      if (reach > 0 && (a.crosses || !a.is_high)) continue;
      for (std::size_t i = next; i < below.strokes.size() && below.strokes[i].from < a.to + reach; ++i) {
        STROKE& b = below.strokes[i];
        if (reach > 0 && (b.crosses || !b.is_high || !meet(a, b))) continue;
        if (bends_back(a, b)) continue;
        a.crosses = b.crosses = true;
        keep_stroke(a, b);
        if (reach > 0) break;
      }
    }
  }
  keep_tails();
}

// Whether what hangs from the rule is lower than any letter.
bool RULE_ERASER::WORKSPACE::ends_close_by(const TOUCH& tail) {
  constexpr i32 LOW = 25;  // parts of an inch
  if (!tail.is_far) return true;
  read_beyond(below, tail);
  constexpr i32 BEYOND = 2;  // the first layer that surely is
  for (i32 layer = BEYOND; layer < BEYOND + resolution / LOW; ++layer) {
    u64 any = 0;
    for (i32 i = 0; i < glance.words(); ++i) any |= glance.word(i)[layer];
    if (!any) return true;
  }
  return false;
}

// The tail of a "g" or a "y" turns aside while it is below the rule, or within: what shows of it leads nowhere, but the
// letter ends close by.
void RULE_ERASER::WORKSPACE::keep_tails() {
  if (!strip.is_row()) return;
  const auto has_way = [](const SIDE& side, const TOUCH& t) {
    auto at = std::ranges::partition_point(side.strokes, [&](const STROKE& s) { return s.to <= t.from; });
    while (at != side.strokes.end() && at->from < t.to && !at->crosses) ++at;
    return at != side.strokes.end() && at->from < t.to;
  };
  const i32 widest = resolution / FOOT;
  std::size_t next = 0;
  for (const TOUCH& tail : below.touches) {
    while (next < above.touches.size() && above.touches[next].to < tail.from) ++next;
    if (!tail.may_cross || has_way(below, tail) || !ends_close_by(tail)) continue;
    // The last one: tails turn to the left, below the letter before.
    const TOUCH* stem = nullptr;
    for (std::size_t i = next; i < above.touches.size() && above.touches[i].from <= tail.to; ++i)
      if (above.touches[i].is_tall) stem = &above.touches[i];
    if (!stem || stem->width() > widest || has_way(above, *stem)) continue;
    const i32 width = std::min(stem->width(), tail.to - tail.from);
    const i32 from = std::clamp(stem->high_from, tail.from, tail.to - width);
    keep_stroke({stem->high_from, stem->high_to}, {from, from + width});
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
  // A smooth way from the one to the other, which leaves each as it came.
  const i32 aside = static_cast<i32>(height / 4) + 1;
  const i32 begin = std::max(std::min(a.from, b.from) - aside, 0), end = std::max(a.to, b.to) + aside;
  way.clear();
  for (auto band = band_at(begin); band != edges.bands().end(); ++band) {
    const i32 place = band->word * PLACES, layers = band->to - band->from;
    if (place + std::countl_zero(band->places) >= end) break;
    if (way.size() != slot(layers)) find_way(a, b, layers);
    u64* word = &taken[slot(band->word * strip.layers() + band->from)];
    for (const auto& [from, to] : way) *word++ &= ~(band->places & places_between(from - place, to - place));
  }
}

// The places that a stroke covers in each layer of the rule.
void RULE_ERASER::WORKSPACE::find_way(const STROKE& a, const STROKE& b, i32 layers) {
  const auto round = [](f32 value) { return static_cast<i32>(value + PLACES + 0.5f) - PLACES; };
  const f32 height = static_cast<f32>(layers), from_moves = static_cast<f32>(b.from - a.from),
            to_moves = static_cast<f32>(b.to - a.to);
  way.clear();
  for (i32 k = 0; k < layers; ++k) {
    const f32 t = (static_cast<f32>(k) + 0.5f) / height, left = 1 - t;
    const f32 share = t * t * (3 - 2 * t), bend = t * left * height * (left * a.turn + t * b.turn);
    way.emplace_back(a.from + round(share * from_moves + bend), a.to + round(share * to_moves + bend));
  }
}

RULE_ERASER::RULE_ERASER(const PIXELS& page) : rest_(page), work_(std::make_unique<WORKSPACE>(page, rest_)) {
  assert(page.bits_per_pixel() == 1);
}
RULE_ERASER::~RULE_ERASER() = default;

void RULE_ERASER::take_out(const ZONE_PART& rule, POLY_LIST& pieces) {
  if (const std::optional<COURSE> course = course_of(rule, rest_)) work_->take(*course, pieces);
}

void RULE_ERASER::put_back(const POLY_LIST& pieces) {
  for (const POLY_BASE* piece : pieces)
    outline_fill_into_pixels(*as_outline(piece), piece->box.x0, piece->box.y0, rest_);
}

}  // namespace zenk
