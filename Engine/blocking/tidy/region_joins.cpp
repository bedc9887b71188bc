#include "Engine/blocking/tidy/region_joins.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Engine/blocking/records/blocking_job.h"
#include "Engine/blocking/tidy/column_joins.h"
#include "Engine/blocking/tidy/text_blocks.h"

namespace zenk {

namespace {

// Equal but for a fifth, and a pixel of a coarse scan.
bool alike(f32 a, f32 b) {
  constexpr f32 SAME = 1.2F;
  return a <= b * SAME + 1 && b <= a * SAME + 1;
}
// Rows of capitals or figures have no other letters.
bool same_text_size(const TEXT_ROW& a, const TEXT_ROW& b) {
  return alike(static_cast<f32>(a.body), static_cast<f32>(b.body)) ||
         alike(static_cast<f32>(a.capitals), static_cast<f32>(b.capitals));
}

// A number or a sign that stands alone may belong to anything.
bool is_mark(const RegionRows& text) {
  constexpr i32 MOST_LETTERS = 3;
  return text.rows.size() == 1 && text.rows.front().letters <= MOST_LETTERS;
}

bool has_columns(const TEXT_ROW& row) { return count_entries(row) > 2; }

// From baseline to baseline, of two texts that may be one. A single line tells only the size of its letters.
f32 line_distance(const RegionRows& above, const RegionRows& below) {
  constexpr f32 USUAL = 1.8F;  // heights of capitals
  const f32 upper = above.last_spacing(), lower = below.first_spacing();
  if (upper > 0 || lower > 0) return std::max(upper, lower);
  return USUAL * static_cast<f32>(std::max(above.rows.back().capitals, below.rows.front().capitals));
}

class RegionJoiner {
 public:
  explicit RegionJoiner(TextBlocks& blocks) : blocks_(blocks) {}

  void join_labels();
  void join_by_line_spacing();
  void join_enclosed_marks();

 private:
  POLY_REGN* region(i32 i) const { return blocks_.region(i); }
  RegionRows* text(i32 i) const { return blocks_.text(i); }

  // --- Lines that follow each other ---

  // The nearest text below, when nothing else stands there.
  std::optional<i32> find_region_below(i32 upper) const {
    constexpr i32 REACH = 6;  // bodies of letters: lines that stand further apart are no running text
    const TEXT_ROW& last = text(upper)->rows.back();
    const I2BOX& box = region(upper)->box;
    const i32 from = last.box.y1 - last.box.height() / 2;
    std::optional<i32> nearest;
    f32 least = static_cast<f32>(REACH * last.body);
    blocks_.places().for_each(I2BOX(box.x0, from, box.x1, last.box.y1 + REACH * last.body), [&](i32 i, i32) {
      if (i == upper || !text(i) || !blocks_.have_one_parent(i, upper)) return;
      const f32 distance = row_distance(last, text(i)->rows.front());
      if (distance < static_cast<f32>(last.body) || distance > least) return;
      const I2BOX& other = region(i)->box;
      if (2 * box.h_overlap(other) < std::min(box.width(), other.width())) return;
      if (nearest && distance == least && i > *nearest) return;
      nearest = i, least = distance;
    });
    return nearest && !parted(upper, *nearest) ? nearest : std::nullopt;
  }

  // Whether something else stands beside or between the lines where two texts meet.
  bool parted(i32 upper, i32 lower) const {
    const TEXT_ROW &last = text(upper)->rows.back(), &first = text(lower)->rows.front();
    I2BOX area = last.box;
    area |= first.box;
    const I2BOX between(area.x0, std::min(last.box.y1, first.box.y0), area.x1, std::max(last.box.y1, first.box.y0));
    if (blocks_.rules().any_across(between, std::min(last.box.width(), first.box.width()) / 2)) return true;
    area.outset(0, -area.height() / 8);  // lines may lie askew
    const std::vector<i32> behind = blocks_.places().owners_at(middle_of(last.box));
    bool any = false;
    blocks_.places().for_each(area, [&](i32 i, i32) {
      any = i != upper && i != lower && !is_one_of(behind, i);
      return !any;
    });
    return any;
  }

  // Whether the lower text goes on where the upper one ends. Parts of a table may have an empty line between them.
  bool follows(i32 upper, i32 lower) const {
    constexpr i32 A_WORD = 6;  // letters
    const RegionRows &above = *text(upper), &below = *text(lower);
    const TEXT_ROW &last = above.rows.back(), &first = below.rows.front();
    if (!same_text_size(last, first) || last.is_spaced != first.is_spaced) return false;
    const bool in_table = has_columns(last);
    if (in_table != has_columns(first)) return false;
    // The number of a page may stand where the next line would.
    const I2BOX &upper_box = region(upper)->box, &lower_box = region(lower)->box;
    const bool ends_paragraph =
        std::min(std::abs(lower_box.x0 - upper_box.x0), std::abs(lower_box.x1 - upper_box.x1)) < last.body;
    if (is_mark(above) && first.letters > A_WORD) return false;
    if (is_mark(below) && last.letters > A_WORD && !ends_paragraph) return false;
    const f32 distance = row_distance(last, first);
    const f32 upper_spacing = above.last_spacing(), lower_spacing = below.first_spacing();
    const bool continues = upper_spacing > 0 && alike(distance, upper_spacing);
    const bool is_continued = lower_spacing > 0 && alike(distance, lower_spacing);
    const bool both_have_several = upper_spacing > 0 && lower_spacing > 0;
    if (both_have_several ? continues && is_continued : continues || is_continued) return true;

    const bool is_near = distance < (in_table ? 2.5F : 1.75F) * line_distance(above, below);
    if (is_near && !is_mark(above) && (!is_mark(below) || ends_paragraph)) return true;
    if (upper_spacing > 0 || lower_spacing > 0) return false;
    // Two single lines far apart: a third one at the same distance tells that they are a text.
    const std::optional<i32> third = find_region_below(lower);
    if (!third) return false;
    const TEXT_ROW& next = text(*third)->rows.front();
    return same_text_size(first, next) && alike(distance, row_distance(first, next));
  }

  // --- Labels ---

  bool may_be_labels(i32 i) const {
    constexpr i32 MOST_LETTERS = 6;
    return 3 * region(i)->box.width() <= blocks_.dpi() &&
           std::ranges::all_of(text(i)->rows, [](const TEXT_ROW& row) { return row.letters <= MOST_LETTERS; });
  }

  // The first line on the right, when the label lies in its height and belongs to its text by their widths.
  TextBlocks::Place find_labelled_line(i32 label, const TEXT_ROW& row) const {
    constexpr i32 REACH = 8;  // widths of the label
    const TextBlocks::Place place = blocks_.right_of(label, row, std::min(REACH * row.box.width(), blocks_.dpi()));
    if (!place.found() || !blocks_.have_one_parent(label, place.text)) return {};
    const TEXT_ROW& line = blocks_.row(place);
    const i32 slack = row.box.height() / 3;
    const bool is_level = line.box.y0 - slack <= row.box.y0 && row.box.y1 <= line.box.y1 + slack;
    if (!is_level || 2 * region(place.text)->box.width() < 3 * row.box.width()) return {};
    return blocks_.rules().any_upright({row.box.x1, row.box.y0, line.box.x0, row.box.y1}) ? TextBlocks::Place() : place;
  }

  TextBlocks& blocks_;
};

// Gives numbers and bullets to the lines that they stand before.
void RegionJoiner::join_labels() {
  for (const i32 label : blocks_.from_top()) {
    if (engine_state().cancelled()) return;
    if (!may_be_labels(label)) continue;
    std::vector<TextBlocks::Place> lines;
    for (const TEXT_ROW& row : text(label)->rows) {
      const TextBlocks::Place line = find_labelled_line(label, row);
      if (!line.found()) break;
      lines.push_back(line);
    }
    if (lines.size() != text(label)->rows.size()) continue;
    for (const TEXT_ROW& row : text(label)->rows)
      for (CLUMP* clump : row.clumps) clump_set_flags(*clump, CLUMP::LABEL);
    blocks_.deal_out(label, lines);
  }
}

void RegionJoiner::join_by_line_spacing() {
  for (const i32 upper : blocks_.from_top()) {
    if (engine_state().cancelled()) return;
    if (!text(upper)) continue;
    while (const std::optional<i32> lower = find_region_below(upper)) {
      if (!follows(upper, *lower)) break;
      blocks_.join_below(upper, *lower);
    }
  }
}

// What stands in the middle of a line belongs to it: a sign of its own, or the inside of a large letter.
void RegionJoiner::join_enclosed_marks() {
  for (const i32 mark : blocks_.from_top()) {
    if (!is_mark(*text(mark))) continue;
    const TextBlocks::Place line = blocks_.around(mark, text(mark)->rows.front());
    if (line.found()) blocks_.deal_out(mark, {&line, 1});
  }
}

}  // namespace

bool join_text_regions(BlockingJob& job) {
  TextBlocks blocks(job);
  RegionJoiner joiner(blocks);
  joiner.join_labels();  // first: they follow each other as lines do, and stand as close to their texts as words
  join_cut_lines(blocks);
  join_spaced_lines(blocks);
  join_table_columns(blocks);
  joiner.join_by_line_spacing();
  // Now columns are whole whose lines stand far apart. What is read across may follow what stands above.
  join_table_columns(blocks);
  joiner.join_by_line_spacing();
  joiner.join_enclosed_marks();
  job.text_regions = blocks.texts();
  return blocks.any_joined();
}

}  // namespace zenk
