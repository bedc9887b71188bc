/*
 * Finds the two edges of each stroke and cuts lines where their edges do not match. Each round of
 * pair_line_edges sorts both lists, links lines that choose each other, and splits lines that
 * stick out beyond their partners or, in early rounds, lines left alone; after a split, pairing
 * starts again from the saved keep flags. Strokes are then parted at gaps with too little ink. Two
 * further functions use the finished links to drop pairs with one edge in many pieces. Partners
 * run in opposite directions, so the start of one lies near the end of the other.
 */
#include "Core/ocrclass/rule_edges/line_partners.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "Core/ocrclass/rule_edges/line_clusters.h"
#include "Core/ocrclass/rule_edges/line_tests.h"
#include "host/base/count_ink.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

// A pair needs one edge with this fill; a line without a partner must reach it itself to be split.
constexpr f32 WELL_FILLED_LINE = 0.66f;

// Whether a good part of the line runs beside the other one.
bool runs_beside(const LINE_SEGMENT& line, const LINE_SEGMENT& other) {
  constexpr f64 LEAST = 1 / 2.1;
  const F4COORD way = line.fitted_end - line.fitted_start;
  const f64 length2 = dot(way, way);
  // The other line's ends are projected without dividing by the length, so the scale runs from 0
  // to length2. For 100 pixels that is 10000; a line from 30 to 90 gives 3000 and 9000, and their
  // 6000 passes the least of about 4762. The other edge may run backwards, hence min, max and abs.
  // A line without length yields zeros and fails the first test.
  const f64 from = dot(way, other.fitted_start - line.fitted_start),
            to = dot(way, other.fitted_end - line.fitted_start);
  if (std::max(from, to) <= 0 || std::min(from, to) >= length2) return false;
  return std::abs(std::clamp(to, 0.0, length2) - std::clamp(from, 0.0, length2)) >= LEAST * length2;
}

// Whether the two may be the edges of one stroke.
bool partner_test(const LINE_SEGMENT& a, const LINE_SEGMENT& b, const PARTNER_LIMITS& limits) {
  if (!runs_beside(a, b) || !runs_beside(b, a)) return false;
  const f64 thickness = std::abs(a.offset - b.offset);
  const F4COORD way = b.fitted_end - b.fitted_start;
  // The length must reach either the gap limit or a multiple of the thickness: with a factor of
  // 10, a stroke 4 pixels thick needs 40.
  const f64 length = std::max<f64>(std::sqrt(dot(way, way)), std::min(a.whole, b.whole));
  return thickness <= limits.thickest && (length >= limits.gap || length >= thickness * limits.factor);
}

// The nearest line that may be the other edge. `at` runs through the other list on the way in which the offsets of the
// lines asked for change, and never back.
template <class NEXT>
LINE_SEGMENT* find_partner(const LINE_SEGMENT& line, LINE_SEGMENT*& at, f32 sign, const PARTNER_LIMITS& limits,
                           NEXT&& next) {
  while (at && sign * (at->offset - line.offset) < 0) at = next(at);
  // The search moves its own pointer, since a line passed over here may still suit the next one
  // asked for. Both lists must be sorted by offset, or stopping at `thickest` would miss
  // candidates.
  for (LINE_SEGMENT* other = at; other && sign * (other->offset - line.offset) <= limits.thickest; other = next(other))
    if (other->keep && partner_test(line, *other, limits)) return other;
  return nullptr;
}

void pair_partner_lines(const LINE_WORK_RECORD& work, const PARTNER_LIMITS& limits, LINE_LIST& upper,
                        LINE_LIST& lower) {
  for (LINE_LIST* list : {&upper, &lower}) {
    list->sort(compare_line_offset);
    // The flag is saved before any rejection, so that the caller can restore it and pair again
    // after a split.
    for (LINE_SEGMENT* line : *list) line->saved_keep = line->keep, line->partner = nullptr;
  }
  LINE_SEGMENT* at = lower.front();
  for (LINE_SEGMENT* line : upper)
    if (line->keep)
      line->partner = find_partner(*line, at, 1, limits, [&](LINE_SEGMENT* e) { return lower.get_next(e); });
  // Lower lines look towards smaller offsets and are asked from last to first, so `at` starts at
  // the back of the upper list.
  at = upper.back();
  for (LINE_SEGMENT* line = lower.back(); line; line = lower.get_prev(line))
    if (line->keep)
      line->partner = find_partner(*line, at, -1, limits, [&](LINE_SEGMENT* e) { return upper.get_prev(e); });

  // Only those that chose each other stay; where both are full of gaps they are a row of letters.
  std::vector<LINE_SEGMENT*> alone;
  for (LINE_LIST* list : {&upper, &lower})
    for (LINE_SEGMENT* line : *list) {
      if (!line->keep) continue;
      const LINE_SEGMENT* partner = line->partner;
      const bool is_pair = partner && partner->partner == line;
      // Lines are collected first and unlinked afterwards, so that each is judged by the choices
      // as they were made. If A chose B but B and C chose each other, only A fails the first test.
      if (!is_pair || (line->fill < WELL_FILLED_LINE && partner->fill < WELL_FILLED_LINE)) alone.push_back(line);
    }
  for (LINE_SEGMENT* line : alone) {
    line->partner = nullptr;
    reject_line(work, *line, "no other edge");
  }
}

// --- Strokes whose edges end at different places ---

// Cuts off what a line has beyond that place along it, or ahead of it, as a line of its own.
bool cut_overhang(LINE_SEGMENT& line, f32 place, bool ahead, LINE_LIST& lines) {
  const auto is_ahead = [&](const EDGE_SEGMENT& segment) {
    return place_along(segment.fitted_end, line.direction) <= place + 1;
  };
  const auto is_before = [&](const EDGE_SEGMENT& segment) {
    return place_along(segment.fitted_start, line.direction) < place - 1;
  };
  // A segment that reaches over the place stays with the part beside the partner. With place 300,
  // one from 280 to 320 goes into the rest when `ahead` is set, as 320 is over 301, and otherwise
  // stays in the line, as 280 is under 299. The binary search needs the segments in order along
  // the line.
  const auto cut = ahead ? std::partition_point(line.segments.begin(), line.segments.end(), is_ahead)
                         : std::partition_point(line.segments.begin(), line.segments.end(), is_before);
  if (cut == line.segments.begin() || cut == line.segments.end()) return false;
  std::unique_ptr<LINE_SEGMENT> rest = split_line_at(line, static_cast<std::size_t>(cut - line.segments.begin()));
  lines.insert_after(&line, rest.release());
  return true;
}

// Parts lines without a partner where such lines of the other edge end: a break that shows on one edge only, because a
// letter hides it on the other one. Their parts may find partners.
bool split_lone_lines(f32 thickest, LINE_LIST& lines, const LINE_LIST& others) {
  constexpr i32 NEAR = 20;  // pixels from a break to the next segment
  const auto is_lone = [](const LINE_SEGMENT& line) {
    // `saved_keep` is asked instead of `keep`, because lines without a partner have gone through
    // reject_line by now.
    return line.saved_keep && !line.partner && line.fill >= WELL_FILLED_LINE;
  };
  std::vector<const LINE_SEGMENT*> lone;
  for (const LINE_SEGMENT* other : others)
    if (is_lone(*other)) lone.push_back(other);
  bool any = false;
  for (LINE_SEGMENT* line = lines.front(); line; line = lines.get_next(line)) {
    if (!is_lone(*line)) continue;
    const DIRECTION d = line->direction;
    auto other = std::partition_point(lone.begin(), lone.end(),
                                      [&](const LINE_SEGMENT* o) { return o->offset < line->offset - thickest; });
    std::vector<i32> places;
    for (; other != lone.end() && (*other)->offset <= line->offset + thickest; ++other)
      if (runs_beside(**other, *line))
        for (const I2COORD end : {(*other)->start, (*other)->end}) places.push_back(place_along(end, d));
    // Cuts go from the far end to the near one: the front stays in `line`, where the smaller
    // places still find their segments.
    std::sort(places.begin(), places.end(), std::greater<>());
    for (const i32 place : places) {
      const std::vector<EDGE_SEGMENT>& s = line->segments;
      const auto cut = std::partition_point(s.begin(), s.end(), [&](const EDGE_SEGMENT& segment) {
        return place_along(segment.start, d) < place - NEAR;
      });
      // A break at 400 takes the first segment that starts at 380 or later, and only if it starts
      // by 420 and has another one ahead of it.
      if (cut == s.begin() || cut == s.end() || place_along(cut->start, d) > place + NEAR) continue;
      lines.insert_after(line, split_line_at(*line, static_cast<std::size_t>(cut - s.begin())).release());
      any = true;
    }
  }
  return any;
}

// Parts lines that reach far beyond their partners; one end of a pair at a time.
template <DIRECTION D>
bool split_partner_lines(i32 overhang, LINE_LIST& lines, LINE_LIST& partners) {
  bool any = false;
  for (LINE_SEGMENT* line : lines) {
    LINE_SEGMENT* partner = line->partner;
    if (!line->keep || !partner) continue;
    const f32 lo = place_along(line->fitted_start, D), hi = place_along(line->fitted_end, D);
    const f32 partner_lo = place_along(partner->fitted_end, D), partner_hi = place_along(partner->fitted_start, D);
    if (hi <= partner_lo || partner_hi <= lo) continue;
    // With a line from 100 to 500, a partner from 300 to 500 and a limit of 50, the line is cut at
    // 300. Only one branch runs for a pair, because a cut makes the other measures out of date;
    // the lines are paired anew before the next one.
    const auto limit = static_cast<f32>(overhang);
    // Places along the partner have the other sign.
    if (partner_lo - lo > limit)
      any |= cut_overhang(*line, partner_lo, true, lines);
    else if (lo - partner_lo > limit)
      any |= cut_overhang(*partner, -lo, false, partners);
    else if (hi - partner_hi > limit)
      any |= cut_overhang(*line, partner_hi, false, lines);
    else if (partner_hi - hi > limit)
      any |= cut_overhang(*partner, -hi, true, partners);
  }
  return any;
}
constexpr auto split_partner_rows = split_partner_lines<EAST>;
constexpr auto split_partner_columns = split_partner_lines<SOUTH>;

// --- Strokes that are broken ---

// A stretch of a stroke on which neither edge has a segment.
struct GAP {
  i32 place;  // where the next segment begins, along the line
  I2BOX box;  // between its ends, over the thickness of the stroke
  // Stays 0 for gaps that is_bare has settled, so that sweep_pairs takes them as breaks without
  // measuring the outline.
  i32 area = 0;
};

// Whether the page itself has less ink there, or paper, than a stroke would. Then the outline has no more.
bool is_bare(const LINE_WORK_RECORD& work, bool inverse, const I2BOX& box, i32 least) {
  const PIXELS& image = work.image;
  // False here means only that the page cannot tell, because of its depth or a box that reaches
  // out of it; the outline is measured instead.
  if (image.bits_per_pixel() != 1 || !I2BOX(0, 0, image.x_size(), image.y_size()).contains(box)) return false;
  i32 count = 0;
  for (i32 y = box.y0; y < box.y1 && count < least; ++y)
    for (i32 x = box.x0; x < box.x1; x = (x | 7) + 1) {
      // Masks cut off the pixels outside the box at either end of its bytes. For x from 10 to 14,
      // 0xff >> 2 and 0xff << 2 leave 0x3c, the four pixels 10 to 13. For an inverse outline the
      // bits are flipped, so that paper counts.
      const u32 byte = *image.image_data(x, y) ^ (inverse ? 0xffu : 0u);
      const i32 behind = std::max((x | 7) + 1 - box.x1, 0);
      count += count_ink(byte & 0xffu >> x % 8 & 0xffu << behind);
    }
  return count < least;
}

// Fills in how much ink each gap holds: what lies in the outline less its holes. Only rows with gaps are looked at.
void pair_gap_area(const POLY_STEP& outline, std::vector<GAP*>& gaps) {
  I2BOX area;
  for (const GAP* gap : gaps) area |= gap->box;
  struct CROSSING {
    i32 y, x, sign;
    i64 signs = 0, places = 0;  // sums over this and all before it on the row
  };
  std::vector<bool> has_gap(static_cast<std::size_t>(area.height()));
  for (const GAP* gap : gaps)
    for (i32 y = gap->box.y0; y < gap->box.y1; ++y) has_gap[y - area.y0] = true;
  std::vector<CROSSING> crossings;
  const auto add = [&](const POLY_STEP& edge) {
    if (!edge.box.overlaps(area)) return;
    for_each_step(edge, [&](i32 x, i32 y, int code) {
      // Only steps across a row bound its ink. One north from y passes through row y - 1, one
      // south through y itself.
      if (is_row(static_cast<DIRECTION>(code))) return;
      if (code == NORTH) --y;
      if (y >= area.y0 && y < area.y1 && has_gap[y - area.y0]) crossings.push_back({y, x, code == NORTH ? 1 : -1});
    });
  };
  add(outline);
  for (const POLY_BASE* child : outline.children)
    if (const POLY_STEP* hole = as_outline(child)) add(*hole);
  std::sort(crossings.begin(), crossings.end(),
            [](const CROSSING& a, const CROSSING& b) { return a.y != b.y ? a.y < b.y : a.x < b.x; });
  for (std::size_t i = 0; i < crossings.size(); ++i) {
    CROSSING& c = crossings[i];
    c.signs = c.sign, c.places = static_cast<i64>(c.sign) * c.x;
    // The sums start afresh on each row, so one lookup covers all crossings on the row up to a
    // place.
    if (i > 0 && crossings[i - 1].y == c.y) c.signs += crossings[i - 1].signs, c.places += crossings[i - 1].places;
  }
  // Each crossing at or left of x adds sign * (its x - x). With +1 at 3 and -1 at 10, x = 12 gives
  // -7 and x = 5 gives -2; the difference of -5 stands for the five ink pixels of a box from 5 to
  // 12. The sign is dropped at the end. If the crossing found belongs to another row, nothing lies
  // to the left.
  const auto ink_left_of = [&](i32 y, i32 x) {
    const auto behind = std::partition_point(crossings.begin(), crossings.end(),
                                             [&](const CROSSING& c) { return c.y != y ? c.y < y : c.x <= x; });
    return behind != crossings.begin() && (behind - 1)->y == y ? (behind - 1)->places - x * (behind - 1)->signs : 0;
  };
  for (GAP* gap : gaps) {
    i64 sum = 0;
    for (i32 y = gap->box.y0; y < gap->box.y1; ++y) sum += ink_left_of(y, gap->box.x1) - ink_left_of(y, gap->box.x0);
    gap->area = static_cast<i32>(std::abs(sum));
  }
}

// The places where both edges of a stroke have no segment for a tenth of an inch.
template <DIRECTION D>
void find_gaps(const LINE_SEGMENT& line, i32 resolution, std::vector<GAP>& gaps) {
  // Both edges are merged by where their segments begin, and `reached` is the farthest point that
  // either has covered. Each edge needs at least one segment, as the first ones are read without a
  // check.
  const std::vector<EDGE_SEGMENT>&a = line.segments, &b = line.partner->segments;
  const i32 thickness = static_cast<i32>(std::abs(line.offset - line.partner->offset) + 0.5f);
  I2COORD reached = place_along(a.front().start, D) <= place_along(b.back().end, D) ? a.front().start : b.back().end;
  auto next_a = a.begin();
  auto next_b = b.rbegin();  // the partner runs the other way
  while (next_a != a.end() || next_b != b.rend()) {
    const bool take_a =
        next_b == b.rend() || (next_a != a.end() && place_along(next_a->start, D) <= place_along(next_b->end, D));
    const I2COORD from = take_a ? next_a->start : next_b->end, to = take_a ? next_a->end : next_b->start;
    // At 300 pixels an inch a gap must exceed 30. The box then loses the thickness at both ends
    // and gains 2 pixels on each side across: in a stroke 4 thick, a gap of 40 is examined over
    // 32.
    if (place_along(from, D) - place_along(reached, D) > resolution / 10) {
      I2BOX box(reached, from);
      is_row(D) ? box.outset(-thickness, 2) : box.outset(2, -thickness);
      if (!box.is_empty()) gaps.push_back({place_along(from, D), box});
    }
    if (place_along(to, D) > place_along(reached, D)) reached = to;
    take_a ? static_cast<void>(++next_a) : static_cast<void>(++next_b);
  }
}

// Parts a pair at that place, and returns the line behind it. Where one of the parts has a single edge, it is dropped.
template <DIRECTION D>
LINE_SEGMENT& split_pair(LINE_SEGMENT& line, i32 place, LINE_LIST& lines, LINE_LIST& partners) {
  LINE_SEGMENT& partner = *line.partner;
  std::vector<EDGE_SEGMENT>&a = line.segments, &b = partner.segments;
  const auto cut_a =
      std::partition_point(a.begin(), a.end(), [&](const EDGE_SEGMENT& s) { return place_along(s.start, D) < place; });
  // The partner's segments run from behind to ahead, so those before cut_b lie behind the place
  // and the others ahead of it.
  const auto cut_b =
      std::partition_point(b.begin(), b.end(), [&](const EDGE_SEGMENT& s) { return place_along(s.end, D) >= place; });
  const bool is_ahead = cut_a != a.begin() && cut_b != b.end(), is_behind = cut_a != a.end() && cut_b != b.begin();
  if (is_ahead && is_behind) {
    // `line` keeps the part ahead, but `partner` keeps the part behind, so the links cross over to
    // the new halves. The caller goes on with `behind`, where the next gap lies.
    LINE_SEGMENT* behind = split_line_at(line, static_cast<std::size_t>(cut_a - a.begin())).release();
    LINE_SEGMENT* ahead = split_line_at(partner, static_cast<std::size_t>(cut_b - b.begin())).release();
    lines.insert_after(&line, behind);
    partners.insert_after(&partner, ahead);
    line.partner = ahead, ahead->partner = &line;
    partner.partner = behind, behind->partner = &partner;
    return *behind;
  }
  // One edge has segments only ahead and the other only behind, so nothing pairs up. The caller
  // must check `keep` before it parts this line again.
  if (!is_ahead && !is_behind) {
    line.keep = partner.keep = false;
    line.partner = partner.partner = nullptr;
    return line;
  }
  if (is_ahead) {
    a.erase(cut_a, a.end());
    b.erase(b.begin(), cut_b);
  } else {
    a.erase(a.begin(), cut_a);
    b.erase(cut_b, b.end());
  }
  line_measure(line);
  line_measure(partner);
  return line;
}
constexpr auto cut_row_pair_before = split_pair<EAST>;
constexpr auto split_column_pair = split_pair<SOUTH>;

// Parts all strokes that are broken.
template <DIRECTION D>
void sweep_pairs(const LINE_WORK_RECORD& work, const POLY_STEP& outline, LINE_LIST& lines, LINE_LIST& partners) {
  const i32 resolution = is_row(D) ? work_image_resolution(work) : work_image_y_resolution(work);
  const bool inverse = poly_test_flag(outline, POLY_INVERSE);
  // The area of a stroke one pixel thick over the gap's box: 32 long with 20 pixels of ink is a
  // break, with 32 it is not.
  const auto stroke_area = [](const GAP& gap) { return is_row(D) ? gap.box.width() : gap.box.height(); };
  struct STROKE {
    LINE_SEGMENT* line;
    std::vector<GAP> gaps;
  };
  std::vector<STROKE> strokes;
  for (LINE_SEGMENT* line : lines) {
    if (!line->keep) continue;
    std::vector<GAP> gaps;
    find_gaps<D>(*line, resolution, gaps);
    if (!gaps.empty()) strokes.push_back({line, std::move(gaps)});
  }
  if (strokes.empty()) return;
  // These pointers lead into `strokes`, which must not grow from here on. All gaps are measured
  // together, so that the outline is walked only once.
  std::vector<GAP*> all;
  for (STROKE& stroke : strokes)
    for (GAP& gap : stroke.gaps)
      if (!is_bare(work, inverse, gap.box, stroke_area(gap))) all.push_back(&gap);
  if (!all.empty()) pair_gap_area(outline, all);
  for (const STROKE& stroke : strokes) {
    LINE_SEGMENT* line = stroke.line;
    for (const GAP& gap : stroke.gaps)
      if (line->keep && gap.area < stroke_area(gap))
        line = is_row(D) ? &cut_row_pair_before(*line, gap.place, lines, partners)
                         : &split_column_pair(*line, gap.place, lines, partners);
  }
}
constexpr auto sweep_row_pairs = sweep_pairs<EAST>;
constexpr auto sweep_column_pairs = sweep_pairs<SOUTH>;

}  // namespace

void pair_line_edges(const LINE_WORK_RECORD& work, const POLY_STEP& outline, const PARTNER_LIMITS& limits,
                     LINE_LIST& upper, LINE_LIST& lower) {
  constexpr int MOST_ROUNDS = 20, LONE_ROUNDS = 3;
  if (upper.empty() && lower.empty()) return;
  // The passes below are made for lines that run east or south and read partners backwards, so
  // `lines` is whichever list runs that way. When the upper list is empty, its direction follows
  // from the lower one.
  const DIRECTION d = upper.empty() ? opposite(lower.front()->direction) : upper.front()->direction;
  LINE_LIST &lines = d == EAST || d == SOUTH ? upper : lower, &partners = &lines == &upper ? lower : upper;
  for (int round = 0; round < MOST_ROUNDS; ++round) {
    pair_partner_lines(work, limits, upper, lower);
    bool any = is_row(d) ? split_partner_rows(limits.overhang, lines, partners)
                         : split_partner_columns(limits.overhang, lines, partners);
    // Lone lines are split only in the first three rounds, and only when no pair was cut. The
    // second call runs whatever the first returns, so that each side is tried against the other.
    if (!any && round < LONE_ROUNDS) {
      any = split_lone_lines(limits.thickest, upper, lower);
      any |= split_lone_lines(limits.thickest, lower, upper);
    }
    if (!any) break;
    // Once more, from where they were before they were paired.
    for (LINE_LIST* list : {&upper, &lower})
      for (LINE_SEGMENT* line : *list) line->keep = line->saved_keep;
  }
  is_row(d) ? sweep_row_pairs(work, outline, lines, partners) : sweep_column_pairs(work, outline, lines, partners);
  // Parts were put in right behind their lines and some lines were measured anew, which may upset
  // the order by offset.
  for (LINE_LIST* list : {&upper, &lower}) list->sort(compare_line_offset);
}

void reject_fragmented_pairs(LINE_LIST& lines) {
  constexpr f32 LEAST_THICKNESS = 8;
  constexpr i32 MORE_SEGMENTS = 4;  // times
  constexpr f32 SEGMENT = 20, SPACE = 30;
  constexpr std::size_t LEAST_OUTLINES = 6;
  for (LINE_SEGMENT* line : lines) {
    LINE_SEGMENT* partner = line->partner;
    if (!line->keep || !partner || std::abs(line->offset - partner->offset) <= LEAST_THICKNESS) continue;
    const bool line_has_more = line->segments.size() > partner->segments.size();
    const LINE_SEGMENT &row = line_has_more ? *line : *partner, &edge = line_has_more ? *partner : *line;
    const std::size_t n = row.segments.size();
    if (n <= MORE_SEGMENTS * edge.segments.size()) continue;
    const auto length = static_cast<f32>(row.length), count = static_cast<f32>(n);
    const f32 spaces = std::abs(row.fitted_end.x - row.fitted_start.x) - length;
    // Twelve segments against two get this far, against three they do not. The pair is spared when
    // the segments average 20 pixels or the spaces 30: for twelve, a length of 240 or spaces of
    // 330 in all.
    if (length >= SEGMENT * count || spaces >= SPACE * (count - 1)) continue;

    std::vector<const EDGE_SEGMENT*> outlines;
    for (const EDGE_SEGMENT& segment : row.segments) outlines.push_back(&segment);
    const auto number = [](const EDGE_SEGMENT* segment) { return segment->outline_number; };
    std::ranges::sort(outlines, {}, number);
    outlines.erase(std::ranges::unique(outlines, {}, number).begin(), outlines.end());
    const auto letters = static_cast<std::size_t>(std::ranges::count_if(
        outlines, [](const EDGE_SEGMENT* segment) { return poly_shape_class(*segment->outline) == 1; }));
    // Twelve segments from ten outlines pass, as 100 is over 96. Then all ten must have shape
    // class 1, since nine give 90, which is not over 90.
    if (outlines.size() >= LEAST_OUTLINES && 10 * outlines.size() > 8 * n && 10 * letters > 9 * outlines.size())
      line->keep = partner->keep = false;
  }
}

void regular_pitch_pairs(LINE_LIST& lines) {
  constexpr std::size_t MORE_SEGMENTS = 4;  // times
  constexpr f32 SPACE = 0.12f;              // of a letter's height, times the width of its edge
  constexpr f64 TOLERANCE = 1.1;
  constexpr i32 WIDE = 50;  // pixels
  for (LINE_SEGMENT* line : lines) {
    LINE_SEGMENT* partner = line->partner;
    if (!line->keep || !partner) continue;
    const bool partner_is_upper = partner->offset < line->offset;
    const LINE_SEGMENT &upper = partner_is_upper ? *partner : *line, &lower = partner_is_upper ? *line : *partner;
    const std::size_t n = upper.segments.size();
    // With at least one segment on the lower edge, n is 5 or more after this, so n - 1 can divide.
    if (n <= MORE_SEGMENTS * lower.segments.size()) continue;
    const f32 height = std::abs(line->offset - partner->offset), length = static_cast<f32>(upper.length);
    const f32 width = length / static_cast<f32>(n);
    const f32 space = (std::abs(upper.fitted_end.x - upper.fitted_start.x) - length) / static_cast<f32>(n - 1);
    const auto is_wide = [](const EDGE_SEGMENT& segment) { return std::abs(segment.end.x - segment.start.x) > WIDE; };
    // The mean space times the fill is held against the mean width times 0.12 of the height: width
    // 10 and height 5 give 6, which a space of 12 at a fill of 0.5 matches. Means hide a single
    // long piece, so one segment over 50 pixels wide spares the pair.
    if (approximately_equal_double(space * upper.fill, width * height * SPACE, TOLERANCE) &&
        std::ranges::none_of(upper.segments, is_wide))
      line->keep = partner->keep = false;
  }
}

}  // namespace zenk
