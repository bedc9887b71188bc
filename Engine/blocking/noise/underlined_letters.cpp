/*
 * Decides which rules and loose flat strokes of a region underline letters, and notes their
 * distance and thickness in the clumps. Rules are first taken over from the parent region, then
 * given to the nearest line together with the strokes; LetterMarking joins a line's pieces from
 * left to right and tests the result against its letters. The answer is kept in the kind of the
 * rules. Those borrowed from below the region's outline go back to the parent when that kind is
 * plain horizontal, so this has to follow the marking.
 */
#include "Engine/blocking/noise/underlined_letters.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/polygon_areas.h"

namespace zenk {

namespace {

// What runs below a line: one rule, or several in a row. Underlines of links leave gaps around descenders.
struct Underline {
  F4COORD from, to;
  f32 thickness = 0;
  std::vector<ZONE_PART*> parts;  // none for a short one
  // Something else may have been there first: the rule of a table, the foot of a broken letter.
  bool must_fit = false;

  f32 y_at(f32 x) const {
    // Also asked for points beyond the ends, where the slope is carried on. From (100, 50) to
    // (300, 54) it gives 51 at 150. Without width there would be a division by zero.
    const f32 width = to.x - from.x;
    return width == 0 ? from.y : from.y + (to.y - from.y) * (x - from.x) / width;
  }
};

using UNDERLINES = std::vector<Underline>;

void set_kind(const Underline& underline, u32 kind) {
  for (ZONE_PART* part : underline.parts) part->kind = kind;
}

// --- Gathering ---

bool covers(const POLY_REGN& region, const ZONE_PART& part, i32 above) {
  const i16 x = clamp_i16(static_cast<i32>((part.p1.x + part.p2.x) / 2 + 0.25f));
  const i16 y = clamp_i16(static_cast<i32>((part.p1.y + part.p2.y) / 2 + 0.25f) - above);
  return vect_box_covered(region, I2BOX(x, y, x + 1, y + 1));
}

bool may_underline(const ZONE_PART& part) { return part.kind == PART_UNDERLINE || part.kind == PART_HORIZONTAL; }

// Takes what lies in the region. The outline of a heading may end above its underline: such rules are answered, and go
// back when they are none.
std::vector<ZONE_PART*> take_underlines_of_parent(POLY_REGN& region) {
  POLY_REGN* const parent = as_region(region.parent);
  std::vector<ZONE_PART*> from_below;
  if (!parent) return from_below;
  i32 letter_height = 0;
  for (const LINE_REC* line : region.lines)
    if (line->first_clump) letter_height = std::max<i32>(letter_height, line->first_clump->box.height());
  for (DLIST_ITERATOR part(parent->rule_parts); *part;) {
    const bool is_inside = covers(region, **part, 0);
    // A rule below the outline counts when its middle, raised by the greatest height found above,
    // falls inside: with 30, one that lies 20 under the edge can. Other kinds of rule are taken
    // only from inside.
    if (is_inside || (may_underline(**part) && covers(region, **part, letter_height))) {
      if (!is_inside) from_below.push_back(*part);
      region.rule_parts.append_at_end(part.remove());
    } else {
      ++part;
    }
  }
  return from_below;
}

// The line whose baseline runs nearest above or below the underline.
const LINE_REC* line_of(F4COORD from, F4COORD to, const POLY_REGN& region) {
  const LINE_REC* nearest = nullptr;
  f64 least = 0;
  for (const LINE_REC* line : region.lines) {
    if (!line->first_clump || !line->last_clump || line->first_clump->box.x0 >= to.x ||
        line->last_clump->box.x1 <= from.x)
      continue;
    // The signed offsets at both ends are added before the sign is dropped, so opposite tilts
    // cancel: -3 and 5 give 2.
    const f64 distance =
        std::abs(base_curve_y_at(line->base_curve, from.x) - from.y + base_curve_y_at(line->base_curve, to.x) - to.y);
    if (!nearest || distance < least) nearest = line, least = distance;
  }
  return nearest;
}

UNDERLINES short_underlines(const POLY_REGN& region) {
  UNDERLINES underlines;
  for (const POLY_STEP* stroke : loose_strokes(region)) {
    const I2BOX& box = stroke->box;
    const f32 y = static_cast<f32>(box.y0 + box.y1) / 2;
    // Without parts there is no kind to set; marks in the clumps are what comes of such a stroke.
    underlines.push_back({.from = {static_cast<f32>(box.x0), y},
                          .to = {static_cast<f32>(box.x1), y},
                          .thickness = static_cast<f32>(box.height()),
                          .must_fit = true});
  }
  return underlines;
}

// --- One line ---

class LetterMarking {
 public:
  LetterMarking(const LINE_REC& line, const DLIST<CLUMP>& clumps) {
    for (CLUMP* clump = line.first_clump; clump && clump != line.last_clump; clump = clumps.get_next(clump))
      clumps_.push_back(clump);
  }

  void run(UNDERLINES underlines) {
    // goes_on() is asked only about the last joined underline, so the pieces must come from left
    // to right.
    std::ranges::stable_sort(underlines, {}, [](const Underline& underline) { return underline.from.x; });
    UNDERLINES whole;
    for (Underline& underline : underlines) {
      if (!whole.empty() && goes_on(whole.back(), underline))
        join(whole.back(), underline);
      else
        whole.push_back(std::move(underline));
    }
    for (const Underline& underline : whole) set_kind(underline, mark(underline) ? PART_UNDERLINE : PART_HORIZONTAL);
  }

 private:
  static f32 middle_of(const CLUMP& clump) { return static_cast<f32>(clump.box.x0 + clump.box.x1) / 2; }
  static bool is_letter(const CLUMP& clump) { return clump_space_kind(clump) == 0 && clump.baseline != NOT_SET; }
  static i32 x_height(const CLUMP& clump) { return clump.baseline - clump.x_line; }

  // Descenders, commas: an underline may end before them, and go on behind.
  static bool reaches(const CLUMP& clump, const Underline& underline) {
    constexpr f64 LEAST_DEPTH = 0.1;  // x-heights
    // With an x-height of 20 the clump must end more than 3 below its baseline, and also deeper
    // than the underline's height less its thickness.
    return is_letter(clump) && clump.box.y1 > clump.baseline + 1 + LEAST_DEPTH * x_height(clump) &&
           clump.box.y1 > underline.y_at(middle_of(clump)) - underline.thickness;
  }

  bool goes_on(const Underline& underline, const Underline& next) const {
    const f32 most = std::max({underline.thickness, next.thickness, 2.0f});
    if (std::abs(underline.to.y - next.from.y) > most) return false;
    // Small breaks and overlaps are joined at once. Wider gaps are bridged only when there are
    // clumps in them and these all reach down; a space or a plain letter there ends the underline.
    if (next.from.x - underline.to.x <= most) return true;
    bool any = false;
    for (const CLUMP* clump : clumps_) {
      const f32 x = middle_of(*clump);
      if (x <= underline.to.x || x >= next.from.x) continue;
      if (!reaches(*clump, underline)) return false;
      any = true;
    }
    return any;
  }

  static void join(Underline& underline, const Underline& next) {
    if (next.to.x > underline.to.x) underline.to = next.to;
    underline.thickness = std::max(underline.thickness, next.thickness);
    underline.parts.insert(underline.parts.end(), next.parts.begin(), next.parts.end());
    // The whole stays in doubt only if both pieces are: one certain underline vouches for what it
    // joins.
    underline.must_fit &= next.must_fit;
  }

  // Whether the underline runs below any letter.
  bool mark(const Underline& underline) const {
    std::size_t first = clumps_.size(), last = 0;
    for (std::size_t i = 0; i < clumps_.size(); ++i) {
      const f32 x = middle_of(*clumps_[i]);
      if (x > underline.from.x && x < underline.to.x && is_letter(*clumps_[i])) first = std::min(first, i), last = i;
    }
    if (first > last) return false;
    const FIT fit = compare(underline, first, last);
    if (fit == FIT::LONGER || (fit == FIT::ROUGHLY && underline.must_fit)) return false;
    bool any = false;
    // The |= still calls mark() after the first success, as it must: the call writes the marks.
    for (std::size_t i = first; i <= last; ++i) any |= mark(*clumps_[i], underline, fit);
    // Once a letter is marked, descenders and commas next to the ends are tried as well, though
    // their middles lie beyond the underline. The spaces come last, because they copy from marked
    // letters.
    if (!any) return false;
    while (first > 0 && reaches(*clumps_[first - 1], underline)) mark(*clumps_[--first], underline, fit);
    while (last + 1 < clumps_.size() && reaches(*clumps_[last + 1], underline)) mark(*clumps_[++last], underline, fit);
    mark_spaces(first, last);
    return true;
  }

  // LONGER rules an underline out, ROUGHLY is enough where must_fit is not set, and CLOSELY also
  // widens the range of heights in which letters are marked.
  enum class FIT { LONGER, ROUGHLY, CLOSELY };

  // How the underline's ends lie to those of the letters above it: whole words, or what a serif or a table has there.
  FIT compare(const Underline& underline, std::size_t from, std::size_t to) const {
    const CLUMP &first = *clumps_[from], &last = *clumps_[to];
    constexpr f32 CLOSE = 0.6f, LONGER = 2;  // x-heights
    constexpr f32 LEAST_COVERED = 0.7f;      // of the letters' width
    const f32 unit = static_cast<f32>(x_height(first)), width = static_cast<f32>(last.box.x1 - first.box.x0);
    // Positive where the underline sticks out, negative where it falls short. At an x-height of
    // 20, letters from 100 to 300 and an underline from 95 to 310 give 5 and 10, both within the
    // 12 that are close; sticking out by more than 40 is LONGER.
    const f32 before = static_cast<f32>(first.box.x0) - underline.from.x;
    const f32 behind = underline.to.x - static_cast<f32>(last.box.x1);
    if (std::max(before, behind) > LONGER * unit) return FIT::LONGER;
    const bool is_close = std::max(std::abs(before), std::abs(behind)) <= CLOSE * unit;
    // The underline ends within a word when a letter stands next to its end without reaching down.
    // For an index of 0 the one before wraps to the largest value and fails the size test.
    const auto parts_word = [&](std::size_t beside) {
      return beside < clumps_.size() && is_letter(*clumps_[beside]) && !reaches(*clumps_[beside], underline);
    };
    if (!is_close || parts_word(from - 1) || parts_word(to + 1)) return FIT::ROUGHLY;
    // This matters for narrow words: at a width and an x-height of 20 only about 6 may be
    // uncovered in all, while the test of the ends would allow 12 on either side.
    const f32 missing = std::max(-before, 0.0f) + std::max(-behind, 0.0f);
    return missing <= (1 - LEAST_COVERED) * width ? FIT::CLOSELY : FIT::ROUGHLY;
  }

  // What is as long as the words may lie lower, and closer. Else the one is the rule below a row of a table, the other
  // the feet of letters that touch.
  static bool mark(CLUMP& clump, const Underline& underline, FIT fit) {
    constexpr f64 LOWEST = 0.8;  // x-heights
    if (!is_letter(clump)) return false;
    const f32 y = underline.y_at(middle_of(clump));
    // With the baseline at 100, descenders to 108, an x-height of 20 and a thickness of 4, the
    // underline may lie from 100 to below 112; when it fits closely, from 98 to below 116.
    f64 highest = clump.baseline, lowest = clump.descender_line + (clump.descender_line - clump.baseline + 1) / 2;
    if (fit == FIT::CLOSELY) {
      highest -= 0.5 * underline.thickness;
      lowest = std::max(lowest, clump.baseline + LOWEST * x_height(clump));
    }
    if (y < highest || y >= lowest) return false;
    clump.underline_gap = static_cast<i8>(std::clamp(static_cast<i32>(y) - clump.baseline, -127, 127));
    // At least 1, since mark_spaces() takes 0 for a clump without an underline.
    clump.underline_size = static_cast<u8>(std::clamp(static_cast<i32>(underline.thickness), 1, 255));
    return true;
  }

  void mark_spaces(std::size_t first, std::size_t last) const {
    for (std::size_t i = first + 1; i < last; ++i) {
      CLUMP &space = *clumps_[i], &before = *clumps_[i - 1];
      if (clump_space_kind(space) == 0 || !before.underline_size || !clumps_[i + 1]->underline_size) continue;
      space.underline_gap = before.underline_gap;
      space.underline_size = before.underline_size;
    }
  }

  std::vector<CLUMP*> clumps_;
};

void assign_underlines(POLY_REGN& region) {
  const std::vector<ZONE_PART*> from_below = take_underlines_of_parent(region);
  UNDERLINES underlines = short_underlines(region);
  // Plain horizontal rules must fit, those already known as underlines need not.
  for (ZONE_PART* part : region.rule_parts)
    if (may_underline(*part))
      underlines.push_back({part->p1, part->p2, part->thickness, {part}, part->kind == PART_HORIZONTAL});
  std::unordered_map<const LINE_REC*, UNDERLINES> of_line;
  for (Underline& underline : underlines) {
    if (const LINE_REC* const line = line_of(underline.from, underline.to, region))
      of_line[line].push_back(std::move(underline));
    else
      set_kind(underline, PART_HORIZONTAL);
  }
  for (auto& [line, found] : of_line) LetterMarking(*line, region.clumps).run(std::move(found));
  // These parts were of a kind that may underline, so they have had their answer by now, from a
  // line or for want of one.
  for (ZONE_PART* part : from_below)
    if (part->kind == PART_HORIZONTAL) {
      region.rule_parts.unlink(part);
      as_region(region.parent)->rule_parts.append_at_end(part);
    }
}

}  // namespace

std::vector<const POLY_STEP*> loose_strokes(const POLY_REGN& region) {
  constexpr i32 LEAST_LENGTH = 3;  // thicknesses
  const auto is_flat = [](const POLY_BASE& node) { return node.box.width() >= LEAST_LENGTH * node.box.height(); };
  std::vector<const POLY_STEP*> strokes;
  for (const POLY_BASE* node : region.children)
    if (const POLY_STEP* outline = as_outline(node); outline && is_flat(*node)) strokes.push_back(outline);
  if (strokes.empty()) return strokes;
  std::unordered_set<const POLY_STEP*> of_letters;
  // Collecting flat outlines is enough, since only flat strokes are looked up. What a clump holds,
  // such as a dash, is not loose.
  for (const CLUMP* clump : region.clumps)
    for (const POLY_STEP* outline : clump->outlines)
      if (is_flat(*outline)) of_letters.insert(outline);
  std::erase_if(strokes, [&of_letters](const POLY_STEP* stroke) { return of_letters.contains(stroke); });
  return strokes;
}

void assign_underlines_to_lines(std::span<POLY_REGN* const> regions) {
  for (POLY_REGN* region : regions) assign_underlines(*region);
}

}  // namespace zenk
