/*
 * Cuts text regions between two of their lines. Four passes, by spacing, by rule, by x-height and
 * by number of lines, hand split_texts a function that decides where one region is cut; each cut
 * is made by split_region_at_widest_gap. The region passed in keeps the lower lines and a new
 * region takes the upper ones, so a pass works its way down and searches again from the new front
 * line. next_line_below finds the pairs of lines that the first three passes compare. Only when
 * something was cut is the list of texts replaced and Boxup called.
 */
#include "Engine/blocking/tidy/regions/region_split.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "Core/ocrclass/records/zone_part.h"
#include "Engine/blocking/lines/line_fit.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "host/base/statistics.h"
#include "thresholds/blocking_thresholds.h"

namespace zenk {

namespace {

constexpr f64 SAME_SIZE = 1.4, SAME_SPACING = 1.2;  // ratios

// Edges that just touch count as shared: lines ending at 200 and starting at 200 stand above each
// other.
bool share_columns(const BK_LINE& a, const BK_LINE& b) {
  return std::max(a.left, b.left) <= std::min(a.right, b.right);
}
LETTER_HEIGHTS size_of(const LINE_REC& line, const POLY_REGN& region) {
  return text_size_of(blocking_of(line), *blocking_of(region));
}
// Both measures must disagree. With an x of 10 and 16 the ratio is 1.6, over 1.4, but median
// heights of 20 and 22 still make them one size.
bool differ_in_size(const BK_LINE& a, const BK_LINE& b, const LETTER_HEIGHTS& size_a, const LETTER_HEIGHTS& size_b) {
  return !approximately_equal_double(size_a.x, size_b.x, SAME_SIZE) && !have_letters_of_one_height(a, b);
}

}  // namespace

bool have_letters_of_one_height(const BK_LINE& a, const BK_LINE& b) {
  constexpr f64 SAME_HEIGHT = 1.2;
  return approximately_equal_double(a.median_height, b.median_height, SAME_HEIGHT);
}

// Lines that share columns are compared at one x, the middle of the common stretch. Otherwise each
// baseline is taken at the end nearer to the other line, and the skew carries the upper one across
// the space between. With ends at 300 and 350 and a skew of 0.02, the upper y grows by 1.
BASELINE_PAIR compare_heights(const BK_LINE& upper, const BK_LINE& lower, f64 skew) {
  i32 x = 0, lower_x = 0;
  if (share_columns(upper, lower))
    x = lower_x = (std::min(upper.right, lower.right) + std::max(upper.left, lower.left)) / 2;
  else if (upper.left > lower.right)
    x = upper.left, lower_x = lower.right;
  else
    x = upper.right, lower_x = lower.left;
  return {base_curve_y_at(upper.owner->base_curve, x) + (lower_x - x) * skew,
          base_curve_y_at(lower.owner->base_curve, lower_x)};
}

// --- The cut ---

namespace {

// The first line of the lower part.
LINE_REC* line_below_widest_gap(const POLY_REGN& region, LINE_REC& from, f64 skew, const LINE_REC* to) {
  LINE_REC* below = nullptr;
  f64 least = 32767;
  // The last pair looked at is the one whose lower line is `to`; with `to` null the walk runs to
  // the end of the region. Null comes back when `from` has no successor or is `to` itself.
  for (LINE_REC *upper = &from, *lower; upper != to && (lower = region.lines.get_next(upper)); upper = lower) {
    const BASELINE_PAIR pair = compare_heights(blocking_of(*upper), blocking_of(*lower), skew);
    // How far the descenders of the upper line reach into the capitals of the lower one, negative
    // when there is room. Baselines at 100 and 140 with a descender of 5 and a cap of 20 give 105
    // - 120 = -15, so the least value is the widest gap. Of equal gaps the upper one wins.
    const f64 common = pair.upper + size_of(*upper, region).descender - (pair.lower - size_of(*lower, region).cap);
    if (common < least) least = common, below = lower;
  }
  return below;
}

// A region like this one, without any of its content.
POLY_REGN& add_region_before(POLY_REGN& region) {
  // The parent's list of children takes the new region, so region.parent must not be null; the
  // caller tests that.
  auto* upper = new POLY_REGN;
  region_copy(*upper, region);
  upper->alignment = region.alignment;
  BK_REGN& text = *blocking_of(region);
  // The cast limits the copy to the REGION_STATISTICS part of the old record. Of the text sizes
  // only the first is copied.
  auto statistics = std::make_unique<BK_REGN>(static_cast<const REGION_STATISTICS&>(text));
  if (const XheightRecord* size = text.text_sizes.front())
    statistics->text_sizes.append_at_end(xheight_copy(*size).release());
  upper->bk_regn = std::move(statistics);
  region.parent->children.insert_before(&region, upper);
  upper->parent = region.parent;
  return *upper;
}

// Appending keeps the order only because the caller takes lines from the front. The outlines of
// all three clump lists must move along with the line, or its clumps would refer to outlines held
// by the other region.
void move_line(LINE_REC& record, POLY_REGN& from, POLY_REGN& to) {
  from.lines.unlink(&record);
  to.lines.append_at_end(&record);
  record.region = &to;
  BK_LINE& line = blocking_of(record);
  for (const auto* clumps : {&line.clumps, &line.underlines, &line.set_apart})
    for (CLUMP* clump : *clumps) clump_move_outlines(*clump, from, to);
}

// A heading that stood with its text is measured by its own letters from now on.
void measure_letters(const POLY_REGN& region) {
  // Clumps below min_size do not count for the median but do count for the left edge. If none is
  // large enough, both old values stay. For an even number the upper middle is taken: 18, 20, 24,
  // 30 give 24.
  BK_REGN& text = *blocking_of(region);
  std::vector<i32> heights;
  i32 left = region.box.x1;
  for (LINE_REC* line : region.lines)
    for (const CLUMP* clump : blocking_of(*line).clumps) {
      if (band_height(*clump) >= text.min_size) heights.push_back(band_height(*clump));
      left = std::min<i32>(left, clump->box.x0);
    }
  if (heights.empty()) return;
  const auto median = heights.begin() + std::ssize(heights) / 2;
  std::ranges::nth_element(heights, median);
  text.med_size = std::max(1, *median);
  text.left_x = left;
}

}  // namespace

// Neither part is ever empty: the cut falls between a line and its successor. Lines before `from`
// go to the upper part as well. `region` stays valid as the lower part, but a caller's pointer to
// a line may now belong to the upper one.
POLY_REGN* split_region_at_widest_gap(POLY_REGN& region, LINE_REC& from, f64 skew, const LINE_REC* to) {
  const LINE_REC* below = region.parent ? line_below_widest_gap(region, from, skew, to) : nullptr;
  if (!below) return nullptr;
  POLY_REGN& upper = add_region_before(region);
  while (region.lines.front() != below) move_line(*region.lines.front(), region, upper);
  for (POLY_REGN* part : {&upper, &region}) {
    measure_letters(*part);
    bk_regn_set_flag(*blocking_of(*part), BK_REGN::SUBLINES_DONE, false);
    bk_regn_height_stats(*blocking_of(*part), *part);
    region_set_flags(*part, POLY_REGN::CHANGED);
  }
  return &upper;
}

// --- The next line ---

namespace {

// ANY also takes lines that stand off to the side; ABOVE_EACH_OTHER passes over every line that
// shares no columns with the given one.
enum class CANDIDATES { ANY, ABOVE_EACH_OTHER };

// The x-height of the lower line must clear the descenders of the upper one, and its capitals must
// clear the upper baseline. With a baseline at 100, a descender of 6, an x of 10 and a cap of 15,
// the lower baseline must lie beyond 116.
bool stands_below(const BASELINE_PAIR& pair, const LETTER_HEIGHTS& upper, const LETTER_HEIGHTS& lower) {
  return pair.lower - lower.x > pair.upper + upper.descender && pair.lower - lower.cap > pair.upper;
}

// Looks only at lines that follow `record` in the region, and at no more than the first row below
// it. In that row a line of the same size is preferred, and a smaller one is the fallback.
LINE_BELOW next_line_below_pass(const POLY_REGN& region, const LINE_REC& record, f64 skew, CANDIDATES candidates) {
  const BK_LINE& line = blocking_of(record);
  const LETTER_HEIGHTS size = size_of(record, region);
  LINE_BELOW same_size, smaller;
  i32 least_gap = 0;
  const LINE_REC* next_row = nullptr;
  for (LINE_REC* other = region.lines.get_next(&record); other; other = region.lines.get_next(other)) {
    const BK_LINE& lower = blocking_of(*other);
    const bool overlaps = share_columns(line, lower);
    if (candidates == CANDIDATES::ABOVE_EACH_OTHER && !overlaps) continue;
    const LETTER_HEIGHTS lower_size = size_of(*other, region);
    const BASELINE_PAIR pair = compare_heights(line, lower, skew);
    if (!stands_below(pair, size, lower_size)) {
      // A line with more clumps that overlaps these columns without standing clear below ends the
      // search with no result.
      if (lower.clump_count > line.clump_count && overlaps) return {};
      continue;
    }
    // The first line that stands below opens the row; one that stands below that line in turn
    // belongs to a later row and ends the walk.
    if (!next_row)
      next_row = other;
    else if (stands_below(compare_heights(blocking_of(*next_row), lower, skew), size_of(*next_row, region), lower_size))
      break;
    if (differ_in_size(line, lower, size, lower_size)) {
      // The first smaller line is kept while a line of equal size may still follow in the row; a
      // second smaller one settles it. A larger line ends the search only if it also has more
      // clumps, otherwise it is skipped.
      if (size.x > lower_size.x) {
        if (same_size.line) continue;
        if (smaller.line) return smaller;
        smaller = {other, pair.distance()};
      } else if (lower.clump_count > line.clump_count) {
        return {};
      }
      continue;
    }
    if (candidates == CANDIDATES::ABOVE_EACH_OTHER) return {other, pair.distance()};
    // The distance sideways, negative where the lines overlap, so a line underneath beats one at
    // the side. For a line from 100 to 300, one from 350 to 500 gives 50 and one from 120 to 280
    // gives -180.
    const i32 gap = lower.right > line.right ? lower.left - line.right : line.left - lower.right;
    if (!same_size.line || gap < least_gap) same_size = {other, pair.distance()}, least_gap = gap;
  }
  return same_size.line ? same_size : smaller;
}

}  // namespace

// A line off to the side gives way to one in the same columns, unless that one is a row further
// down. With 30 to the side line, one at 45 is taken, but one at 55 is within 1.2 of 60 and counts
// as the next but one.
LINE_BELOW next_line_below(const POLY_REGN& region, const LINE_REC& line, f64 skew) {
  const LINE_BELOW any = next_line_below_pass(region, line, skew, CANDIDATES::ANY);
  if (!any.line || share_columns(blocking_of(line), blocking_of(*any.line))) return any;
  const LINE_BELOW below = next_line_below_pass(region, line, skew, CANDIDATES::ABOVE_EACH_OTHER);
  const bool is_next_but_one = approximately_equal_double(below.distance, 2 * any.distance, SAME_SPACING);
  return below.line && !is_next_but_one && below.distance <= 2 * any.distance ? below : any;
}

// --- Passes over the page ---

namespace {

constexpr f64 LEAST_WIDTH = 6;  // of a region whose spacing tells, in line distances

// The parent is needed to insert the new region, and bk_regn because the passes read it without a
// further test.
bool may_split(const POLY_REGN& region) {
  return region.text_state != STATE_NO && region.text_state != STATE_YES && region.parent && region.bk_regn;
}

// Lines on one row have the same box.
bool share_row(const LINE_REC* a, const LINE_REC* b) {
  return a && b && a->box.contains(b->box) && b->box.contains(a->box);
}

// Cuts one region from the top down. text_.spacing is the distance that every pair of lines is
// held against, and it may shrink on the way; region_ loses its upper lines to parts_ with each
// cut.
class SpacingSplit {
 public:
  SpacingSplit(POLY_REGN& region, const SPLIT_PASS& pass) : region_(region), text_(*blocking_of(region)), pass_(pass) {}

  // What was cut off, from top to bottom.
  REGION_LIST split() {
    // Overwritten at each new row, so it is the first line of the second row only when there are
    // exactly two, the one case in which it is used.
    LINE_REC* second = nullptr;
    i32 rows = 0;
    const LINE_REC* previous = nullptr;
    for (LINE_REC* line : region_.lines) {
      if (!share_row(line, previous)) ++rows, second = line;
      previous = line;
    }
    if (rows < 2) return {};
    if (rows == 2) cut(*region_.lines.front(), second);
    walk();
    return std::move(parts_);
  }

 private:
  bool cut(LINE_REC& from, const LINE_REC* to) {
    POLY_REGN* upper = split_region_at_widest_gap(region_, from, pass_.skew, to);
    if (upper) parts_.push_back(upper);
    return upper != nullptr;
  }

  // After a cut the current line may belong to another region, and after a change of spacing the
  // earlier verdicts no longer hold. Both start again at the front, with `before` forgotten.
  void walk() {
    const LINE_REC* before = nullptr;
    for (LINE_REC* line = region_.lines.front(); line;) {
      const STEP step = look_at(*line, before);
      if (step == STEP::RESTART) {
        before = nullptr;
        line = region_.lines.front();
        continue;
      }
      if (step == STEP::KEEPS_SPACING) before = line;
      line = region_.lines.get_next(line);
    }
  }

  // ON passes to the next line and leaves `before` as it is; KEEPS_SPACING makes this line the new
  // `before`, so that others on its row are skipped.
  enum class STEP { ON, KEEPS_SPACING, RESTART };

  STEP look_at(LINE_REC& line, const LINE_REC* before) {
    constexpr f64 LOOSE = 1.25;  // distance by height, of lines that stand apart
    if (blocking_of(line).mean_height < text_.min_size || share_row(&line, before)) return STEP::ON;
    const auto [next, distance] = next_line_below(region_, line, pass_.skew);
    if (!next) return STEP::ON;
    // Only the last line of a row may cut or change the spacing, since a cut after an earlier one
    // could tear the row apart.
    const bool has_neighbour = share_row(region_.lines.get_next(&line), &line);
    const LETTER_HEIGHTS size = size_of(line, region_), next_size = size_of(*next, region_);
    if (differ_in_size(blocking_of(line), blocking_of(*next), size, next_size))
      return !has_neighbour && cut(line, next) ? STEP::RESTART : STEP::ON;
    if (approximately_equal_double(distance, text_.spacing, SAME_SPACING)) return STEP::KEEPS_SPACING;
    if (has_neighbour) return STEP::ON;
    if (distance < text_.spacing) {
      // A smaller distance becomes the new measure only if it is roomy for both lines. With a cap
      // of 20 and a descender of 6 the limit is 32.5: a distance of 35 replaces a spacing of 50,
      // one of 30 does not.
      const bool is_loose =
          distance > LOOSE * (size.cap + size.descender) && distance > LOOSE * (next_size.cap + next_size.descender);
      if (!is_loose) return STEP::ON;
      text_.spacing = distance;  // closer each time, so this ends
      return STEP::RESTART;
    }
    const auto [third, next_distance] = next_line_below(region_, *next, pass_.skew);
    // True when the following distance is nearer to the usual spacing than to this wide one. With
    // a spacing of 30 and a distance of 50, a following 32 cuts here (64 < 80); a following 45
    // does not (90), so the next line stays with this one and the cut falls below it.
    const bool cuts_here = !third || 2 * next_distance < distance + text_.spacing;
    return (cuts_here ? cut(line, next) : cut(*next, third)) ? STEP::RESTART : STEP::ON;
  }

  POLY_REGN& region_;
  BK_REGN& text_;
  const SPLIT_PASS& pass_;
  REGION_LIST parts_;
};

// Calls `split` for every text that may be cut; what it returns goes before the text.
template <class SPLIT>
void split_texts(REGION_LIST& texts, const SPLIT_PASS& pass, SPLIT split) {
  REGION_LIST result;
  for (POLY_REGN* region : texts) {
    if (may_split(*region))
      for (POLY_REGN* part : split(*region)) result.push_back(part);
    result.push_back(region);
  }
  // Each text is put back into the result, so equal sizes mean that nothing was cut.
  if (result.size() == texts.size()) return;
  texts = std::move(result);
  Boxup(texts, nullptr, pass.one_line_regions, pass.flags);
}

}  // namespace

void split_by_spacing(REGION_LIST& texts, const SPLIT_PASS& pass, SPLIT_WHAT what) {
  constexpr i32 STOP_ALL = 2, STOP_CUTS = 1;
  constexpr u32 KEEPS_SPACING = 0x2000;  // POLY_REGN::FLAG
  const bool is_stopped = pass.flags & DECOMP_WHOLE_LETTERS;
  if (is_stopped && regntidy_stop_split_arabic == STOP_ALL) return;
  // Under STOP_CUTS the height statistics are still renewed, though nothing is cut. The width test
  // is left out for label columns, which are narrow by nature; other texts with a spacing of 40
  // need a width of 240.
  split_texts(texts, pass, [&](POLY_REGN& region) -> REGION_LIST {
    if (what == SPLIT_WHAT::LABEL_COLUMNS && !region_test_flags(region, LABEL_COLUMN)) return {};
    if (region_test_flags(region, KEEPS_SPACING)) return {};
    BK_REGN& text = *blocking_of(region);
    bk_regn_height_stats(text, region);
    const bool is_narrow = what == SPLIT_WHAT::ALL && region.box.width() < LEAST_WIDTH * text.spacing;
    if (text.first_line == text.last_line || is_narrow) return {};
    if (is_stopped && regntidy_stop_split_arabic == STOP_CUTS) return {};
    return SpacingSplit(region, pass).split();
  });
}

// --- Rules ---

namespace {

bool is_rule_across(const ZONE_PART& part) {
  return part.kind == PART_HORIZONTAL || part.kind == PART_FRAME_HORIZONTAL || part.kind == PART_GRID_HORIZONTAL ||
         part.kind == PART_PIECE_HORIZONTAL;
}

// A rule within the text is an underline.
bool parts_region(const ZONE_PART& rule, const I2BOX& region) {
  constexpr i32 LEAST_COMMON = 30, MARGIN = 20;
  return is_rule_across(rule) && rule.box.h_overlap(region) > LEAST_COMMON && rule.box.v_overlap(region) >= 1 &&
         (rule.box.x0 < region.x0 - MARGIN || rule.box.x1 > region.x1 + MARGIN);
}

// The first line whose successor begins below the top of the rule decides, and no later pair is
// tried. If the rule ends above that first line too, there is no cut. Each `top` is read after its
// band was fitted at the left end of the rule.
POLY_REGN* split_at_rule(POLY_REGN& region, const ZONE_PART& rule, f64 skew) {
  const BK_REGN& text = *blocking_of(region);
  for (LINE_REC* line : region.lines) {
    LINE_REC* next = next_line_below(region, *line, skew).line;
    if (!next) continue;
    BK_LINE& below = blocking_of(*next);
    bk_line_fit_band(below, rule.box.x0, text.spacing);
    if (rule.box.y0 >= below.top) continue;
    bk_line_fit_band(blocking_of(*line), rule.box.x0, text.spacing);
    return rule.box.y1 > blocking_of(*line).top ? split_region_at_widest_gap(region, *line, skew, next) : nullptr;
  }
  return nullptr;
}

}  // namespace

void split_by_rule_lines(REGION_LIST& texts, const SPLIT_PASS& pass, i32 dpi) {
  split_texts(texts, pass, [&](POLY_REGN& region) {
    REGION_LIST parts;
    const POLY_REGN* around = as_region(region.parent);
    if (!around || region.box.width() < dpi / 6) return parts;
    std::vector<const ZONE_PART*> rules;
    for (const ZONE_PART* part : around->rule_parts)
      if (parts_region(*part, region.box)) rules.push_back(part);
    // From top to bottom, because only the lower part is searched again: a rule higher up would
    // find its lines already moved away.
    std::ranges::stable_sort(rules, {}, [](const ZONE_PART* rule) { return rule->box.y0; });
    for (const ZONE_PART* rule : rules)
      if (POLY_REGN* upper = split_at_rule(region, *rule, pass.skew)) parts.push_back(upper);
    return parts;
  });
}

// --- Sizes and counts ---

void split_by_xheight(REGION_LIST& texts, const SPLIT_PASS& pass) {
  constexpr f64 SAME_X_HEIGHT = 1.175;
  split_texts(texts, pass, [&](POLY_REGN& region) {
    REGION_LIST parts;
    const BK_REGN& text = *blocking_of(region);
    if (text.first_line == text.last_line || region.box.width() < LEAST_WIDTH * text.spacing) return parts;
    // Small capitals are measured by cap_mean, which may match the x of ordinary text beside them;
    // such lines stay together.
    const auto has_small_capitals = [&](const LINE_REC& line, const LETTER_HEIGHTS& other) {
      const XheightRecord* size = blocking_of(line).text_sizes.front();
      return size && text_size_flag(*size, XheightRecord::SC) &&
             approximately_equal_double(size->cap_mean, other.x, SAME_X_HEIGHT);
    };
    const auto cut_below = [&](LINE_REC& line) -> POLY_REGN* {
      if (blocking_of(line).mean_height < text.min_size) return nullptr;
      LINE_REC* next = next_line_below(region, line, pass.skew).line;
      if (!next) return nullptr;
      const LETTER_HEIGHTS size = size_of(line, region), next_size = size_of(*next, region);
      const bool is_same_text = approximately_equal_double(size.x, next_size.x, SAME_X_HEIGHT) ||
                                has_small_capitals(line, next_size) || has_small_capitals(*next, size);
      return is_same_text ? nullptr : split_region_at_widest_gap(region, line, pass.skew, next);
    };
    for (LINE_REC* line = region.lines.front(); line;) {
      POLY_REGN* upper = cut_below(*line);
      if (upper) parts.push_back(upper);
      // After a cut this line stands in the upper part, so the walk goes on from the new front.
      line = upper ? region.lines.front() : region.lines.get_next(line);
    }
    return parts;
  });
}

void split_by_max_lines(REGION_LIST& texts, i32 most_lines, f64 skew) {
  constexpr i32 FEW_LETTERS = 15;
  if (most_lines <= 0) return;
  u32 number = 0;
  // Consecutive in the order of the list before any cut; the side-by-side join for one-line
  // regions pairs only neighbouring numbers. Without a limit on lines no numbers are given.
  for (POLY_REGN* region : texts) region->tidy_seq = ++number;
  const SPLIT_PASS pass{.skew = skew};
  split_texts(texts, pass, [&](POLY_REGN& region) {
    REGION_LIST parts;
    // With a limit of 10, 25 lines become 10, 10 and 5. Eleven lines stay whole if the last has
    // fewer than 15 clumps.
    while (region.lines.size() > most_lines) {
      const bool has_short_rest =
          region.lines.size() == most_lines + 1 && blocking_of(*region.lines.back()).clumps.size() < FEW_LETTERS;
      if (has_short_rest) break;
      LINE_REC* line = region.lines.front();
      for (i32 i = 1; i < most_lines; ++i) line = region.lines.get_next(line);
      // Exists because the region has more than most_lines lines. The loop below moves on while
      // the next line begins above the middle of this one, so a part may exceed the limit, but it
      // stops at the last line to leave something below the cut.
      LINE_REC* next = region.lines.get_next(line);
      // Not between lines of one row.
      while (region.lines.get_next(next) && 2 * next->box.y0 < line->box.y0 + line->box.y1)
        line = next, next = region.lines.get_next(next);
      POLY_REGN* upper = split_region_at_widest_gap(region, *line, skew, next);
      if (!upper) break;
      parts.push_back(upper);
    }
    return parts;
  });
}

}  // namespace zenk
