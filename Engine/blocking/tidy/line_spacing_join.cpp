/*
 * Joins text regions that follow each other down the page, and moves tall stacks of characters
 * from the texts to the other regions. For a join, SpacingJoin goes through the caller's list,
 * asks find_region_below for the next text, rules out pairs that differ in size or have something
 * between them, and then decides by line distance and clear space. How strict it is depends on
 * which of the two regions have several lines. A merge changes the list and the upper region's
 * statistics, so the same region is tried again until nothing more joins. Two single lines are
 * first tried as the start of a longer chain.
 */
#include "Engine/blocking/tidy/line_spacing_join.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/blocking/lines/line_fit.h"
#include "Engine/blocking/tidy/join_tests.h"
#include "Engine/blocking/tidy/regions/region_split.h"
#include "host/base/statistics.h"

namespace zenk {

// --- Stacks of characters ---

bool region_is_character_stack(const POLY_REGN& region, i32 dpi) {
  // A stack is over six times as high as wide and has at least five lines, five characters and
  // seven outlines. Its characters must line up at one edge at least, and nearly each line must
  // hold only one of them.
  constexpr i32 TALL = 6, LEAST_LINES = 5, LEAST_OUTLINES = 7;
  constexpr f64 MOST_DEVIATION = 0.3, MOST_WIDTH = 2.2;  // in characters
  constexpr f64 BY_LINE = 1.3, MOST_HEIGHT = 1.5;
  const I2BOX& box = region.box;
  if (region.type != TEXT_REGN || box.height() <= TALL * box.width()) return false;

  std::vector<const CLUMP*> characters;
  i32 outlines = 0, heights = 0;
  f64 width = 0, height = 0, left = 0, right = 0;
  for (LINE_REC* line : region.lines) {
    heights += line->box.height();
    for (const CLUMP* clump : blocking_of(*line).clumps) {
      // Marks smaller than 10 pixels both ways at 300 dpi would upset the mean edges. Their line
      // still counts in the number of lines and in the summed heights.
      if (clump->box.width() < dpi / 30 && clump->box.height() < dpi / 30) continue;
      characters.push_back(clump);
      left += clump->box.x0, right += clump->box.x1;
      for (const POLY_STEP* outline : clump->outlines)
        ++outlines, width += outline->box.width(), height += outline->box.height();
    }
  }
  const i32 lines = region.lines.size(), count = static_cast<i32>(characters.size());
  // These limits also keep the divisions below from a zero count.
  if (count < LEAST_LINES || lines < LEAST_LINES || outlines < LEAST_OUTLINES) return false;
  left /= count, right /= count, width /= outlines, height /= outlines;
  f64 left_deviation = 0, right_deviation = 0;
  // Mean distance of the edges from their average. The better edge decides, so characters of
  // uneven width pass when they are flush on one side only.
  for (const CLUMP* clump : characters) {
    left_deviation += std::abs(clump->box.x0 - left) / count;
    right_deviation += std::abs(clump->box.x1 - right) / count;
  }
  const bool is_aligned = std::min(left_deviation, right_deviation) <= MOST_DEVIATION * width;
  // Ten lines may hold up to twelve characters, as 1.3 * 10 is more than 12. The last test limits
  // the space between lines: those with 200 pixels of height in all must fit in a box lower than
  // 300.
  return is_aligned && width >= height && box.width() < MOST_WIDTH * width && BY_LINE * lines > count &&
         box.height() < MOST_HEIGHT * heights;
}

void demote_isolated_stacks(REGION_LIST& texts, REGION_LIST& others, i32 dpi) {
  // Walks a copy, because stacks are erased from the list on the way. A stack that has been moved
  // no longer counts as text beside a later one.
  for (POLY_REGN* region : REGION_LIST(texts)) {
    if (region->text_state == STATE_YES || !region_is_character_stack(*region, dpi)) continue;
    I2BOX around = region->box;
    // Half the stack's width on each side is the distance within which another text keeps it a
    // text. A line of that text must reach in, not just its box, which may be empty there.
    around.outset(region->box.width() / 2);
    const bool has_text_beside = std::ranges::any_of(texts, [&](const POLY_REGN* text) {
      return text != region && text->box.overlaps(around) &&
             std::ranges::any_of(text->lines, [&around](const LINE_REC* line) { return line->box.overlaps(around); });
    });
    if (has_text_beside) continue;
    region->type = GRAPHIC_REGN;
    region_set_flags(*region, POLY_REGN::VERTICAL_TEXT);
    std::erase(texts, region);
    others.push_back(region);
    const I2BOX& box = region->box;
    if (region_test_flags(*region, POLY_REGN::INVERSE) && region->count == 4 && box.x0 >= 1 && box.y0 >= 1) {
      // The height field is put back after vect_set_box, so that widening the box by one pixel
      // left and right leaves it as it was.
      const u8 height = region->height;
      vect_set_box(*region, {box.x0 - 1, box.y0, box.x1 + 1, box.y1});
      region->height = height;
    }
  }
}

// --- What stands between two regions ---

bool rule_separates(const POLY_REGN& a, const POLY_REGN& b) {
  // The span that both regions share across, and the gap from the lower edge of one to the upper
  // edge of the other. The order of a and b does not matter for it. Regions side by side, or
  // overlapping in height, have no such gap.
  const i32 left = std::max(a.box.x0, b.box.x0), right = std::min(a.box.x1, b.box.x1);
  const i32 top = std::min(a.box.y1, b.box.y1), bottom = std::max(a.box.y0, b.box.y0);
  if (left >= right || top > bottom) return false;
  const auto runs_through = [&](const ZONE_PART* part) {
    const bool is_rule =
        part->kind == PART_HORIZONTAL || part->kind == PART_FRAME_HORIZONTAL || part->kind == PART_GRID_HORIZONTAL;
    if (!is_rule || part->p1.x >= right || part->p2.x <= left) return false;
    // At least one, since a rule without length would divide by zero.
    const f64 length = std::max(part->p2.x - part->p1.x, 1.0f);
    const auto is_in_gap = [&](i32 x) {
      // Follows the slope of the rule: from (100, 200) to (500, 220) it stands at y = 210 for x =
      // 300. Beyond its ends the height of the end is used.
      const f64 y = part->p1.y + std::clamp((x - part->p1.x) / length, 0.0, 1.0) * (part->p2.y - part->p1.y);
      return y >= top && y <= bottom;
    };
    // Tested at both edges of the shared span, since a sloping rule may lie in the gap at one edge
    // and in a text at the other.
    return is_in_gap(left) || is_in_gap(right);
  };
  // Climbs through all the ancestors of a, not just the nearest region as no_rule_between does.
  for (const POLY_BASE* node = a.parent; node; node = node->parent)
    if (const POLY_REGN* around = as_region(node); around && std::ranges::any_of(around->rule_parts, runs_through))
      return true;
  return false;
}

namespace {

// Regions already decided as text or as no text stay as they are. The test for lines lets callers
// use front() and back() on what passes.
bool may_be_joined(const POLY_REGN& region) {
  return region.text_state != STATE_NO && region.text_state != STATE_YES && !region.lines.empty();
}

}  // namespace

POLY_REGN* find_region_below(const REGION_LIST& texts, const POLY_REGN& region) {
  constexpr f64 CLOSE = 1.0 / 12;  // of a line's height
  if (region.lines.empty()) return nullptr;
  const I2BOX last = region.lines.back()->box;
  // Best one below the last line. But that may be short, and the next one indented behind its end.
  POLY_REGN* below = nullptr;
  i32 least = 0;
  for (POLY_REGN* text : texts) {
    if (text == &region || !may_be_joined(*text)) continue;
    const I2BOX& first = text->lines.front()->box;
    // The first line must both begin and end lower than the last one, but the two may overlap in
    // height, as tight or skewed lines do.
    if (first.h_overlap(region.box) < 1 || last.y1 >= first.y1 || last.y0 >= first.y0) continue;
    const i32 distance = std::abs(first.v_overlap(last)) + (first.h_overlap(last) < 1 ? last.height() : 0);
    if ((!below || distance < least) && !rule_separates(region, *text)) below = text, least = distance;
  }
  if (!below) return nullptr;

  // Others may reach in between the two.
  const I2BOX first = below->lines.front()->box, both = I2BOX(first) |= last;
  // Half way between the two lines. The nearest upper or lower edge of another text that reaches
  // into their area is measured from here.
  const i32 middle = (first.y0 + last.y1) / 2;
  i32 nearest = -1;
  for (const POLY_REGN* text : texts) {
    if (text == &region || text == below || !may_be_joined(*text) || !text->box.overlaps(both)) continue;
    const I2BOX& beside = text->lines.front()->box;
    const bool begins_level = 2 * beside.v_overlap(first) > first.height() && beside.h_overlap(first) <= 0;
    if (begins_level && beside.h_overlap(last) > 0) return nullptr;  // the region ends above two columns
    const i32 distance = std::min(std::abs(text->box.y0 - middle), std::abs(text->box.y1 - middle));
    if ((nearest < 0 || distance < nearest) && !rule_separates(region, *text)) nearest = distance;
  }
  if (nearest < 0) return below;
  const i32 to_region = std::abs(middle - region.box.y1), height = std::min(last.height(), first.height());
  const i32 difference = std::abs(to_region - nearest);
  if (to_region > CLOSE * height && 2 * difference < height) return nullptr;
  return 2 * to_region <= height && difference >= to_region ? below : nullptr;
}

// --- The join ---

namespace {

// The boxes of tables and of what is to be left alone, in the trees that hold the texts.
std::vector<I2BOX> boxes_to_keep_out_of(const REGION_LIST& texts) {
  std::unordered_set<const POLY_BASE*> roots;
  std::vector<I2BOX> boxes;
  for (const POLY_REGN* text : texts) {
    const POLY_BASE* root = text;
    while (root->parent) root = root->parent;
    // Each tree is walked once, however many texts hang in it. A text without a parent has no tree
    // around it to search.
    if (root == text || !roots.insert(root).second) continue;
    poly_tree_visit(*root, [&](const POLY_BASE& node) {
      const POLY_REGN* region = as_region(&node);
      const bool is_one = region && &node != root && (region->type == IGNORE_REGN || region->type == TABLE_REGN);
      if (is_one) boxes.push_back(region->box);
      return region || &node == root;  // outlines hold no regions
    });
  }
  return boxes;
}

// Holds the caller's list by reference and joins within it. join_below decides on one pair, and
// the static tests below it look only at the regions they are given. The upper region lives on in
// each merge, so references to it stay good, while those to the lower one must not be used
// afterwards.
class SpacingJoin {
 public:
  SpacingJoin(REGION_LIST& texts, f64 skew, bool one_line_regions)
      : texts_(texts), keep_out_of_(boxes_to_keep_out_of(texts)), skew_(skew), one_line_regions_(one_line_regions) {}

  void join_all() {
    for (std::size_t i = 0; i < texts_.size() && !engine_state().cancelled();) {
      POLY_REGN& region = *texts_[i];
      // A merge may shift the list, so the region's place is looked up again. It is then retried,
      // because its new last line may have another text below.
      if (join_below(region))
        i = static_cast<std::size_t>(std::ranges::find(texts_, &region) - texts_.begin());
      else
        ++i;
    }
  }

 private:
  static constexpr i32 FEW_CLUMPS = 3;

  static bool has_several_lines(const BK_REGN& text) { return text.first_line != text.last_line; }
  static bool is_spacing(f64 distance, f64 spacing) { return approximately_equal_double(distance, spacing, 1.2); }
  f64 distance(const BK_REGN& upper, const BK_REGN& lower) const {
    return compare_heights(*upper.last_line, *lower.first_line, skew_).distance();
  }
  bool follows(const POLY_REGN& lower, const POLY_REGN& upper) const {
    // When regions are kept to one line, only the text that comes directly next in sequence may be
    // joined.
    return !one_line_regions_ || lower.tidy_seq == upper.tidy_seq + 1;
  }
  void merge(POLY_REGN& region, POLY_REGN& below) { merge_regions(region, below, texts_, one_line_regions_); }

  bool join_below(POLY_REGN& region) {
    const BK_REGN& text = *blocking_of(region);
    // The tests that follow read these two lines without asking again.
    if (!may_be_joined(region) || !text.first_line || !text.last_line) return false;
    POLY_REGN* below = find_region_below(texts_, region);
    if (!below || !follows(*below, region) || !may_stand_in_one_text(region, *below)) return false;
    const BK_REGN& lower = *blocking_of(*below);

    const f64 gap = distance(text, lower);
    // The clear space between the boxes, unlike gap, which is the distance from line to line. It
    // is negative when the boxes overlap.
    const i32 between = std::max(region.box.y0, below->box.y0) - std::min(region.box.y1, below->box.y1);
    const f64 most = 1.1 * std::min(text.last_line->owner->box.height(), lower.first_line->owner->box.height());
    bool joins = false;
    if (has_several_lines(text) && has_several_lines(lower)) {
      // All three distances must agree, since two texts of different spacing may each come close
      // to the gap without being alike.
      const bool goes_on =
          is_spacing(gap, text.spacing) && is_spacing(gap, lower.spacing) && is_spacing(text.spacing, lower.spacing);
      joins = (goes_on || between < most || is_next_paragraph(text, lower, gap)) &&
              no_column_beside(texts_, region, *below);
    } else if (has_several_lines(text)) {
      // A single line below a text is more often something else, so this case is stricter: few
      // clumps are taken for a mark, and clear space has to stay under 0.8 * 44 = 35.2 in the
      // example above. A matching line distance also lets a centred line pass.
      joins = lower.clump_count > FEW_CLUMPS && !closes_two_columns(*below, region) &&
              (is_spacing(gap, text.spacing) ||
               (!is_centred(*below, region) && (between < 0.8 * most || is_next_paragraph(text, lower, gap))));
    } else if (has_several_lines(lower)) {
      joins = is_spacing(gap, lower.spacing) ||
              (!is_centred(region, *below) && (between < most || is_next_paragraph(text, lower, gap)));
    } else {
      // Two short pieces that stand further apart than either is wide are no lines of one text.
      if (std::max(region.box.width(), below->box.width()) <= gap) return false;
      // The chain does its own merging, so the plain merge below must be left out after it.
      if (join_chain(region, *below, gap)) return true;
      joins = between < most;
    }
    if (joins) merge(region, *below);
    return joins;
  }

  // A caption or a heading: a line in the middle of a text whose own lines begin at its edge.
  static bool is_centred(const POLY_REGN& line, const POLY_REGN& text) {
    const i32 height = line.box.height();
    const i32 left = line.box.x0 - text.box.x0, right = text.box.x1 - line.box.x1;
    if (std::min(left, right) <= height || std::abs(left - right) > height) return false;
    i32 flush = 0;
    for (const LINE_REC* other : text.lines) flush += other->box.x0 - text.box.x0 < height;
    return 2 * flush > static_cast<i32>(text.lines.size());
  }

  // Whether a line below a text stands below the column beside it as well.
  bool closes_two_columns(const POLY_REGN& line, const POLY_REGN& text) const {
    const i32 height = line.box.height();
    return std::ranges::any_of(texts_, [&](const POLY_REGN* other) {
      return other != &line && other != &text && other->box.h_overlap(line.box) > height &&
             other->box.h_overlap(text.box) <= 0 && other->box.v_overlap(text.box) > 0 &&
             other->box.y1 <= line.box.y0 + height / 4 && line.box.y0 - other->box.y1 < 3 * height;
    });
  }

  // Paragraphs may stand a little apart, less than an empty line. Headings are larger.
  static bool is_next_paragraph(const BK_REGN& text, const BK_REGN& lower, f64 gap) {
    constexpr f64 WIDEST = 1.75;  // line distances
    constexpr f64 SAME_SIZE = 1.2;
    // The closer spacing of the two decides. A single line has no spacing of its own, so at least
    // one part must have several lines for the limit to mean anything.
    f64 spacing = 32767;
    for (const BK_REGN* part : {&text, &lower})
      if (has_several_lines(*part)) spacing = std::min(spacing, part->spacing);
    const LETTER_HEIGHTS size = text_size_of(*text.last_line, text), next = text_size_of(*lower.first_line, lower);
    const bool is_mark = std::min(text.clump_count, lower.clump_count) <= FEW_CLUMPS;
    return !is_mark && gap < WIDEST * spacing &&
           (approximately_equal_double(size.x, next.x, SAME_SIZE) ||
            approximately_equal_double(size.cap, next.cap, SAME_SIZE));
  }

  // Single lines at one distance from each other. One pair alone says nothing.
  bool join_chain(POLY_REGN& region, POLY_REGN& below, f64 gap) {
    bool any = false;
    // The first pair is merged only when a third line confirms its distance. If none does, nothing
    // has changed and the caller decides by clear space.
    for (POLY_REGN* lower = &below; lower;) {
      POLY_REGN* next = find_region_below(texts_, *lower);
      if (!next || next == &region || !follows(*next, *lower) || !same_column_structure(*lower, *next) ||
          !no_rule_between(region, *next) || next->parent != region.parent)
        break;
      const BK_REGN &text = *blocking_of(*lower), &next_text = *blocking_of(*next);
      if (!text.last_line || !next_text.first_line) break;
      // After the first merge the text has several lines, and from then on a mark of few clumps
      // ends the chain. The distance is compared with the first gap each time, so small
      // differences do not add up.
      if ((has_several_lines(text) && next_text.clump_count <= FEW_CLUMPS) || has_several_lines(next_text) ||
          !is_spacing(distance(text, next_text), gap))
        break;
      if (!any) merge(region, below);
      merge(region, *next);
      any = true;
      // The lower region is used up by the merge, so the search goes on from the last line of the
      // joined one.
      lower = &region;
    }
    return any;
  }

  // --- Tests ---

  bool may_stand_in_one_text(const POLY_REGN& region, const POLY_REGN& below) const {
    // These tests come first because those below use the parent, the first and the last line
    // without asking.
    if (!region.parent || region.parent != below.parent || !same_column_structure(region, below) ||
        !no_rule_between(region, below) || rule_separates(region, below) || !blocking_of(below)->first_line ||
        !blocking_of(below)->last_line)
      return false;
    const I2BOX both = I2BOX(region.box) |= below.box;
    // Text may lead around such a region, which then lies beside one of the two.
    const I2BOX meeting = I2BOX(region.lines.back()->box) |= below.lines.front()->box;
    const bool are_set_alike =
        has_spaced_letters(*blocking_of(region)->last_line) == has_spaced_letters(*blocking_of(below)->first_line);
    return are_set_alike && have_one_size(region, below) && !has_rule_between_lines(region, below, both) &&
           !has_picture_around_one(region, below) && !tree_has_ignore_or_table(meeting);
  }

  bool tree_has_ignore_or_table(const I2BOX& area) const {
    return std::ranges::any_of(keep_out_of_, [&area](const I2BOX& box) { return box.overlaps(area); });
  }

  // As in the fields of a form: what is written there is no part of its label.
  static bool has_spaced_letters(const BK_LINE& line) {
    constexpr std::size_t LEAST_GAPS = 3;
    std::vector<i32> gaps;
    const CLUMP* before = nullptr;
    for (const CLUMP* clump : line.clumps) {
      // Dots and commas would split one gap into two smaller ones.
      if (2 * clump->box.height() < line.median_height) continue;  // a mark
      if (before) gaps.push_back(clump->box.x0 - before->box.x1);
      before = clump;
    }
    if (gaps.size() < LEAST_GAPS) return false;
    // Half of the gaps are at most this wide, so one wide word space does not decide. Gaps of 5,
    // 50, 60 and 70 give 60.
    const auto middle = gaps.begin() + std::ssize(gaps) / 2;
    std::ranges::nth_element(gaps, middle);
    return *middle > line.median_height;
  }

  static bool have_one_size(const POLY_REGN& region, const POLY_REGN& below) {
    const BK_REGN &text = *blocking_of(region), &lower = *blocking_of(below);
    const f64 x = text_size_of(*text.last_line, text).x, lower_x = text_size_of(*lower.first_line, lower).x;
    const i32 rounded = static_cast<i32>(x + 0.5), lower_rounded = static_cast<i32>(lower_x + 0.5);
    if (have_letters_of_one_height(*text.last_line, *lower.first_line)) return true;
    if (!approximately_equal_double(x, lower_x, 1.8)) return false;
    if (approximately_equal_int(rounded, lower_rounded, 1.4)) return true;
    // Sizes that pass only the looser test are accepted for low regions, where few letters make
    // the measure uncertain. For 20 and 30 both boxes may be up to 60 high.
    const i32 most = 3 * std::min(rounded, lower_rounded);
    return region.box.height() <= most && below.box.height() <= most;
  }

  static bool has_rule_between_lines(const POLY_REGN& region, const POLY_REGN& below, const I2BOX& both) {
    constexpr i32 LEAST_COMMON = 30, MARGIN = 20;
    const POLY_REGN* around = as_region(region.parent);
    if (!around || around->rule_parts.empty()) return false;
    BK_REGN &text = *blocking_of(region), &lower = *blocking_of(below);
    // Sets the bands anew, because the top values compared below are read from them.
    bk_line_fit_band(*text.last_line, text.left_x, text.spacing);
    bk_line_fit_band(*lower.first_line, lower.left_x, lower.spacing);
    // What parts two columns runs along both lines. The frame of something that a column leads around does not.
    const bool are_columns = has_several_lines(text) && has_several_lines(lower);
    const auto lies_beside = [&](const I2BOX& rule) {
      return are_columns && (rule.h_overlap(text.last_line->owner->box) <= LEAST_COMMON ||
                             rule.h_overlap(lower.first_line->owner->box) <= LEAST_COMMON);
    };
    return std::ranges::any_of(around->rule_parts, [&](const ZONE_PART* part) {
      const I2BOX& rule = part->box;
      // Measured between the tops of the two lines, so a rule that touches the upper line's
      // letters counts too. It must also stick out by more than 20 pixels on one side, which the
      // underline of a word does not.
      return (part->kind == PART_HORIZONTAL || part->kind == PART_GRID_HORIZONTAL) && rule.y0 > text.last_line->top &&
             rule.y0 < lower.first_line->top && rule.h_overlap(both) > LEAST_COMMON && !lies_beside(rule) &&
             (rule.x0 < both.x0 - MARGIN || rule.x1 > both.x1 + MARGIN);
    });
  }

  static bool has_picture_around_one(const POLY_REGN& region, const POLY_REGN& below) {
    constexpr i32 MARGIN = 10;
    return std::ranges::any_of(region.parent->children, [&](const POLY_BASE* node) {
      const POLY_REGN* picture = as_region(node);
      if (!picture || (picture->type != GRAPHIC_REGN && picture->type != PICTURE_REGN)) return false;
      I2BOX box = picture->box;
      box.outset(MARGIN);
      // A picture that holds one text and stays clear of the other parts them. One that holds
      // both, or touches both, does not.
      return (box.contains(region.box) && !box.overlaps(below.box)) ||
             (box.contains(below.box) && !box.overlaps(region.box));
    });
  }

  REGION_LIST& texts_;
  const std::vector<I2BOX> keep_out_of_;  // the tree is walked once: every letter of the page hangs in it
  const f64 skew_;
  const bool one_line_regions_;
};

}  // namespace

void join_by_line_spacing(REGION_LIST& texts, f64 skew, bool one_line_regions) {
  SpacingJoin(texts, skew, one_line_regions).join_all();
}

}  // namespace zenk
