#include "Engine/blocking/tidy/side_by_side_join.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

#include "Core/ocrclass/places/box_index.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/blocking/records/text_rows.h"
#include "Engine/blocking/tidy/join_tests.h"
#include "Engine/blocking/tidy/split_by_column.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

constexpr i32 MANY_LINES = 8;
constexpr i32 SHORT_ENTRY = 15, TINY_ENTRY = 4;  // letters

// The letters of the longest entry: a line may hold several, far apart.
i32 longest_entry(const LINE_REC& record) {
  const BK_LINE& line = blocking_of(record);
  const std::vector<const CLUMP*> clumps(line.clumps.begin(), line.clumps.end());
  const f64 gap = std::max(1.5 * line.median_height, 2.5 * typed_pitch(clumps));  // the first is that of their bodies
  i32 longest = 0, letters = 0, right = 32767;
  for (const CLUMP* clump : clumps) {
    if (clump->box.x0 - right > gap) letters = 0;
    longest = std::max(longest, ++letters);
    right = clump->box.x1;
  }
  return longest;
}

bool has_short_entries(const POLY_REGN& region, i32 longest = SHORT_ENTRY) {
  return std::ranges::all_of(region.lines, [=](const LINE_REC* line) { return longest_entry(*line) <= longest; });
}

// Running text: several lines, most of them long.
bool is_prose(const POLY_REGN& region) {
  constexpr int LEAST_LINES = 4;
  const auto is_long = [](const LINE_REC* line) { return longest_entry(*line) > SHORT_ENTRY; };
  return region.lines.size() >= LEAST_LINES &&
         2 * std::ranges::count_if(region.lines, is_long) > std::ptrdiff_t{region.lines.size()};
}

// A column of prose: most of its lines end at one edge. What stands beside it is another text, or the next page.
bool fills_its_lines(const POLY_REGN& region) {
  if (!is_prose(region)) return false;
  HISTOGRAM ends;
  ends.set_min_max(region.box.x0, region.box.x1);
  for (const LINE_REC* line : region.lines) ends.add(blocking_of(*line).right);
  const i32 edge = static_cast<i32>(ends.fractile(0.75)), slack = blocking_of(region)->med_size;
  return 2 * ends.count(edge - slack, edge + slack) > ends.total_count();
}

// How the lines of a text meet those of another one beside it.
struct NEIGHBOURS {
  i32 level = 0;          // have a line of the other text at their height
  i32 uneven = 0;         // stand between two of them
  i32 alone = 0;          // stand above or below all of them
  i32 led = 0;            // are level, and dots or dashes lead from one to the other
  std::vector<f64> gaps;  // of those that are level, in heights of an "x"

  f64 least_gap() const { return *std::ranges::min_element(gaps); }
  f64 typical_gap() const {
    std::vector<f64> sorted = gaps;
    std::ranges::nth_element(sorted, sorted.begin() + std::ssize(sorted) / 2);
    return sorted[sorted.size() / 2];
  }
};

// What lies between two texts that stand side by side.
struct GAP {
  const POLY_REGN &left, &right;
  I2BOX box;

  GAP(const POLY_REGN& a, const POLY_REGN& b)
      : left(a),
        right(b),
        box(std::min(a.box.x1, b.box.x0), std::max(a.box.y0, b.box.y0), std::max(a.box.x1, b.box.x0),
            std::min(a.box.y1, b.box.y1)) {}
  bool is_met_by(const POLY_REGN& region) const {
    return &region != &left && &region != &right && region.box.overlaps(box);
  }
  bool holds_text_of(const POLY_REGN& text) const {
    return is_met_by(text) &&
           std::ranges::any_of(text.lines, [this](const LINE_REC* line) { return line->box.overlaps(box); });
  }
};

GAP gap_between(const POLY_REGN& a, const POLY_REGN& b) {
  const bool a_is_left = a.box.x0 + a.box.x1 <= b.box.x0 + b.box.x1;
  return a_is_left ? GAP(a, b) : GAP(b, a);
}

// The lines of a page as they stand in columns. Page parse may have left running text in pieces of a line or two, which
// tell nothing by themselves.
class PROSE_COLUMNS {
 public:
  explicit PROSE_COLUMNS(const REGION_LIST& texts) {
    std::vector<I2BOX> boxes;
    for (const POLY_REGN* text : texts)
      for (const LINE_REC* line : text->lines) {
        boxes.push_back(line->box);
        is_long_.push_back(longest_entry(*line) > SHORT_ENTRY);
      }
    lines_.assign(static_cast<i32>(boxes.size()), [&boxes](i32 i) { return boxes[i]; });
  }

  // Whether running text stands on both sides of the gap, above and below it, and hardly a line runs over it.
  bool part_at(const GAP& gap, i32 reach) const {
    const i32 x = (gap.box.x0 + gap.box.x1) / 2;
    const I2BOX &left = gap.left.box, &right = gap.right.box;
    COLUMN before, behind;
    std::size_t over = 0;
    lines_.for_each(I2BOX(left.x0, gap.box.y0 - reach, right.x1, gap.box.y1 + reach), [&](i32 i) {
      const I2BOX& line = lines_[i];
      if (line.x0 < x && line.x1 > x)
        ++over;
      else if (COLUMN& column = line.x1 <= x ? before : behind; line.h_overlap(line.x1 <= x ? left : right) > 0)
        column.add(line, is_long_[i]);
    });
    return before.is_prose() && behind.is_prose() && 10 * over <= before.ends.size() + behind.ends.size();
  }

 private:
  struct COLUMN {
    I2BOX box = {};
    std::vector<i32> ends = {};  // of lines
    std::size_t long_lines = 0;

    void add(const I2BOX& line, bool is_long) {
      box |= line;
      ends.push_back(line.x1);
      long_lines += is_long;
    }
    // Most lines fill the column; entries of a table end anywhere.
    bool is_prose() const {
      constexpr std::size_t LEAST_LINES = 6;
      const i32 edge = box.x1 - 3 * box.width() / 10;
      const auto full = static_cast<std::size_t>(std::ranges::count_if(ends, [edge](i32 end) { return end > edge; }));
      return ends.size() >= LEAST_LINES && 2 * long_lines > ends.size() && 5 * full > 3 * ends.size();
    }
  };

  BoxIndex lines_;
  std::vector<bool> is_long_;
};

class SideBySideJoin {
 public:
  explicit SideBySideJoin(const JOIN_JOB& job) : job_(job), texts_(job.texts), columns_(job.texts) {
    std::vector<const POLY_REGN*> around;
    for (const POLY_REGN* text : texts_)
      if (const POLY_REGN* parent = as_region(text->parent)) around.push_back(parent);
    std::ranges::sort(around);
    around.erase(std::unique(around.begin(), around.end()), around.end());
    std::vector<I2BOX> leaders;
    for (const POLY_REGN* region : around)
      for (const ZONE_PART* part : region->rule_parts)
        if (part->kind == PART_HORIZONTAL || part->kind == PART_UNDERLINE) leaders.push_back(part->box);
    leaders_.assign(static_cast<i32>(leaders.size()), [&leaders](i32 i) { return leaders[i]; });
  }

  i32 join_all() {
    i32 joins = 0;
    for (std::size_t i = 0; i < texts_.size() && !engine_state().cancelled();) {
      POLY_REGN& region = *texts_[i];
      POLY_REGN* partner = may_join(region) ? partner_of(region) : nullptr;
      if (!partner) {
        ++i;
        continue;
      }
      merge_regions(region, *partner, texts_, job_.pass.one_line_regions);
      i = static_cast<std::size_t>(std::ranges::find(texts_, &region) - texts_.begin());
      ++joins;
    }
    return joins;
  }

 private:
  static bool may_join(const POLY_REGN& region) {
    return region.text_state != STATE_YES && region.parent && !region.lines.empty();
  }

  // The nearest text beside the region that is read with it.
  POLY_REGN* partner_of(const POLY_REGN& region) const {
    std::vector<std::pair<i32, POLY_REGN*>> beside;
    for (POLY_REGN* other : texts_)
      if (other != &region && stand_side_by_side(region, *other) && may_join(*other))
        beside.emplace_back(std::max(0, -region.box.h_overlap(other->box)), other);
    std::ranges::stable_sort(beside, {}, &std::pair<i32, POLY_REGN*>::first);
    for (auto next = beside.begin(); next != beside.end(); ++next) {
      // Most of what is level stands behind something nearer; that is soon told.
      const GAP gap = gap_between(region, *next->second);
      const auto hides_it = [&gap](const auto& nearer) { return gap.holds_text_of(*nearer.second); };
      if (std::none_of(beside.begin(), next, hides_it) && are_read_across(gap)) return next->second;
    }
    return nullptr;
  }

  bool stand_side_by_side(const POLY_REGN& a, const POLY_REGN& b) const {
    if (job_.pass.one_line_regions) return b.tidy_seq == a.tidy_seq + 1 && a.lines.size() < 2;
    const i32 common = 2 * a.box.v_overlap(b.box);
    return common > 0 && (common >= blocking_of(a)->med_size || common >= a.box.height()) && a.parent == b.parent;
  }

  // --- Two texts ---

  bool are_read_across(const GAP& gap) const {
    const POLY_REGN &left = gap.left, &right = gap.right;
    const POLY_REGN& fewer = left.lines.size() < right.lines.size() ? left : right;
    const NEIGHBOURS meeting = meet(fewer, &fewer == &left ? right : left);
    if (meeting.level == 0 || 4 * meeting.uneven > meeting.level) return false;
    if (has_text(gap) || stand_at_two_tables(left, right)) return false;
    if (columns_.part_at(gap, job_.dpi)) return false;
    const bool has_rule = has_upright_rule(gap);
    const bool begins_left = left.box.x0 <= right.box.x0;  // rows that were joined before may reach far to the right
    const bool are_list = begins_left ? are_terms(left, right) : are_terms(right, left);
    if (are_list && !has_rule && !has_picture(gap)) return true;
    if (!same_column_structure(left, right) || stand_in_two_columns(left, right, job_.columns)) return false;
    if (4 * meeting.led >= 3 * meeting.level && !has_rule) return true;
    const POLY_REGN& more = &fewer == &left ? right : left;
    if (!has_rule && (is_end_of_row(fewer, more, meeting) || is_torn_off(fewer, more))) return true;
    return is_cut_line(left, right, meeting, has_rule) ||
           (is_list(left, right, meeting) && !has_rule && !has_picture(gap));
  }

  NEIGHBOURS meet(const POLY_REGN& fewer, const POLY_REGN& more) const {
    constexpr f64 LEVEL = 0.4, SAME_SIZE = 1.6;
    NEIGHBOURS found;
    const BK_REGN &text = *blocking_of(fewer), &other_text = *blocking_of(more);
    for (LINE_REC* record : fewer.lines) {
      const BK_LINE& line = blocking_of(*record);
      const LETTER_HEIGHTS size = text_size_of(line, text);
      const LINE_REC* nearest = nullptr;
      i32 least = 0;
      bool any = false;
      for (LINE_REC* other : more.lines) {
        if (other->box.y0 >= record->box.y1 || other->box.y1 <= record->box.y0) continue;
        any = true;
        const BK_LINE& beside = blocking_of(*other);
        const LETTER_HEIGHTS other_size = text_size_of(beside, other_text);
        const f64 distance = std::abs(compare_heights(line, beside, job_.pass.skew).distance());
        const i32 gap = std::max(line.left, beside.left) - std::min(line.right, beside.right);
        if (distance < LEVEL * size.x && approximately_equal_double(size.cap, other_size.cap, SAME_SIZE) &&
            (!nearest || gap < least))
          nearest = other, least = gap;
      }
      if (nearest) {
        ++found.level;
        found.gaps.push_back(least / std::max(size.x, 1.0));
        found.led += are_led_over(*record, *nearest);
      } else {
        ++(any ? found.uneven : found.alone);
      }
    }
    return found;
  }

  // Dots stand on the line, and what is to be filled in runs a little below it.
  bool are_led_over(const LINE_REC& a, const LINE_REC& b) const {
    I2BOX gap(std::min(a.box.x1, b.box.x1), std::max(a.box.y0, b.box.y0), std::max(a.box.x0, b.box.x0),
              std::min(a.box.y1, b.box.y1));
    const i32 close = 3 * gap.height() / 2;
    gap.y1 = clamp_i16(gap.y1 + gap.height() / 3);
    bool found = false;
    leaders_.for_each(gap, [&](i32 i) {
      const I2BOX& leader = leaders_[i];
      found |= std::abs(leader.x0 - gap.x0) <= close && std::abs(leader.x1 - gap.x1) <= close;
    });
    return found;
  }

  // A wide space between words was taken for a gutter, or a fold of the paper for a rule.
  bool is_cut_line(const POLY_REGN& left, const POLY_REGN& right, const NEIGHBOURS& meeting, bool has_rule) const {
    constexpr f64 WITHIN_WORD = 0.7, WORD_GAP = 1.75, SENTENCE_GAP = 4.5, WIDEST = 12;  // heights of an "x"
    const f64 gap = meeting.typical_gap();
    if (gap <= WITHIN_WORD && (runs_over(left, right.box) || runs_over(right, left.box))) return true;
    const bool are_columns = is_prose(left) && is_prose(right);
    const bool is_chance = meeting.level < MANY_LINES;  // that so many lines have a space at one place
    if (!has_rule && gap <= WORD_GAP) return !are_columns || (gap <= 1 && is_chance);
    if (gap > WIDEST || is_prose(left) || is_prose(right)) return false;
    const i32 bridges = count_bridges(left, right);
    if (gap > SENTENCE_GAP) return !has_rule && (bridges == 2 || (bridges == 1 && has_blot({left, right})));
    // A heading may reach over two columns.
    const bool are_tops = stands_in_column(left, right) || stands_in_column(right, left);
    return bridges == 2 || (!are_tops && (bridges == 1 || !has_rule));
  }

  // The first or last entry of a row of the text, whose other rows run on there. Several lines may be a cell of a
  // table.
  static bool is_end_of_row(const POLY_REGN& entry, const POLY_REGN& text, const NEIGHBOURS& meeting) {
    constexpr f64 WIDEST = 40;  // heights of an "x"
    return entry.lines.size() == 1 && meeting.least_gap() <= WIDEST && has_short_entries(entry) && !is_prose(text) &&
           runs_over(text, entry.box);
  }

  // A part of a line, when the lines right above and below it run on over its columns.
  static bool is_torn_off(const POLY_REGN& part, const POLY_REGN& text) {
    if (part.lines.size() != 1) return false;
    const f64 reach = 1.5 * blocking_of(text)->spacing;
    const i32 height = part.box.y0 + part.box.y1;  // twice
    bool above = false, below = false;
    for (const LINE_REC* line : text.lines) {
      const f64 distance = (line->box.y0 + line->box.y1 - height) / 2.0;
      if (std::abs(distance) > reach || 2 * line->box.h_overlap(part.box) < part.box.width()) continue;
      (distance < 0 ? above : below) = true;
    }
    return above && below;
  }

  // Whether a line of the text covers most of the columns of what stands beside another one.
  static bool runs_over(const POLY_REGN& text, const I2BOX& beside) {
    return std::ranges::any_of(text.lines, [&beside](const LINE_REC* record) {
      const BK_LINE& line = blocking_of(*record);
      return 2 * (std::min<i32>(line.right, beside.x1) - std::max<i32>(line.left, beside.x0)) > beside.width();
    });
  }

  // On how many sides, above and below, the next line runs on over the gap: then both stand in one text.
  i32 count_bridges(const POLY_REGN& left, const POLY_REGN& right) const {
    const I2BOX &a = left.box, &b = right.box;
    const i32 reach = 2 * static_cast<i32>(std::min(blocking_of(left)->spacing, blocking_of(right)->spacing));
    const i32 top = std::max(a.y0, b.y0), bottom = std::min(a.y1, b.y1);
    const i32 from = std::min(a.x1, b.x0), to = std::max(a.x1, b.x0);
    const I2BOX gap(from, top - reach, std::max(to, from + 1), bottom + reach);
    bool above = false, below = false;
    for (const POLY_REGN* text : texts_) {
      if (text == &left || text == &right || !text->box.overlaps(gap)) continue;
      for (const LINE_REC* record : text->lines) {
        const BK_LINE& line = blocking_of(*record);
        if (!record->box.overlaps(gap) || line.left >= gap.x0 || line.right <= gap.x1) continue;
        (record->box.y0 + record->box.y1 < top + bottom ? above : below) = true;
      }
    }
    return above + below;
  }

  // Each of the short entries on one side has its line on the other.
  bool is_list(const POLY_REGN& left, const POLY_REGN& right, const NEIGHBOURS& meeting) const {
    constexpr f64 WIDEST = 40;
    if (meeting.alone > meeting.level / 4 || meeting.least_gap() > WIDEST) return false;
    const bool are_answers = right.lines.size() > 2 && has_short_entries(right, TINY_ENTRY);  // no column is so narrow
    return has_short_entries(right) && (are_answers || !fills_its_lines(left)) && !stands_in_column(right, left);
  }

  // Commands, abbreviations and the like, each with a line that says what it means. The columns of an index are level,
  // too, but alike; and notes beside prose have fewer lines than that.
  static bool are_terms(const POLY_REGN& terms, const POLY_REGN& meanings) {
    constexpr i32 LEAST_LINES = 3;
    if (meanings.lines.size() < LEAST_LINES && !runs_over(terms, meanings.box)) return false;
    i32 rows = 0, letters_of_terms = 0, letters = 0;
    std::vector<bool> has_term(static_cast<std::size_t>(meanings.lines.size()));
    for (const LINE_REC* term : terms.lines) {
      const i32 length = letters_before(*term, meanings.box.x0);
      if (length > SHORT_ENTRY) return false;
      rows += length > 0;
      letters_of_terms += length;
      const i32 middle = (term->box.y0 + term->box.y1) / 2;
      if (length == 0 || middle < meanings.box.y0 || middle >= meanings.box.y1) continue;
      std::size_t at = 0;
      const auto is_beside = [middle](const LINE_REC* line) { return line->box.y0 <= middle && middle < line->box.y1; };
      for (const LINE_REC* line : meanings.lines) {
        if (is_beside(line)) break;
        ++at;
      }
      if (at == has_term.size()) return false;
      has_term[at] = true;
    }
    for (const LINE_REC* line : meanings.lines) letters += blocking_of(*line).clumps.size();
    return rows >= LEAST_LINES && std::ranges::all_of(has_term, std::identity()) &&
           3 * letters_of_terms * meanings.lines.size() <= 2 * letters * rows;
  }
  static i32 letters_before(const LINE_REC& line, i32 x) {
    return static_cast<i32>(
        std::ranges::count_if(blocking_of(line).clumps, [x](const CLUMP* clump) { return clump->box.x1 <= x; }));
  }

  // A heading or the end of a paragraph is short as well; then there is running text above or below it.
  bool stands_in_column(const POLY_REGN& region, const POLY_REGN& beside) const {
    const i32 reach = job_.dpi;
    return std::ranges::any_of(texts_, [&](const POLY_REGN* text) {
      return text != &region && text != &beside && text->box.h_overlap(region.box) > 0 &&
             -text->box.v_overlap(region.box) < reach && text->box.h_overlap(beside.box) <= 0 && is_prose(*text);
    });
  }

  // Headings of tables side by side are level, too.
  bool stand_at_two_tables(const POLY_REGN& left, const POLY_REGN& right) const {
    const POLY_REGN *table = table_at(left), *other = table_at(right);
    return table && other && table != other && table->box.h_overlap(right.box) <= 0 &&
           other->box.h_overlap(left.box) <= 0;
  }
  const POLY_REGN* table_at(const POLY_REGN& text) const {
    const i32 reach = job_.dpi / 2;
    const auto found = std::ranges::find_if(job_.others, [&](const POLY_REGN* region) {
      const i32 gap = -region->box.v_overlap(text.box);  // letters may hang into the upper rule
      return region->type == TABLE_REGN && region->parent == text.parent && 4 * gap > -text.box.height() &&
             gap < reach && 2 * region->box.h_overlap(text.box) > text.box.width();
    });
    return found != job_.others.end() ? *found : nullptr;
  }

  // --- What stands between them ---

  bool has_text(const GAP& gap) const {
    return std::ranges::any_of(texts_, [&gap](const POLY_REGN* text) { return gap.holds_text_of(*text); });
  }

  static bool has_upright_rule(const GAP& gap) {
    const POLY_REGN* around = as_region(gap.left.parent);
    return around && std::ranges::any_of(around->rule_parts, [&gap](const ZONE_PART* part) {
             return part->box.height() > part->box.width() && 2 * part->box.v_overlap(gap.box) > gap.box.height() &&
                    part->box.h_overlap(gap.box) >= 0;
           });
  }

  // Hardly higher than the lines that it stands between.
  bool has_blot(const GAP& gap) const {
    constexpr i32 HIGHEST = 3;
    return std::ranges::any_of(job_.others, [&gap](const POLY_REGN* region) {
      return region->type != TEXT_REGN && gap.is_met_by(*region) && region->box.height() < HIGHEST * gap.box.height() &&
             region->box.width() < 2 * gap.box.width();
    });
  }

  // Within a line of text it is a blot, or a fold of the paper.
  bool has_picture(const GAP& gap) const {
    return std::ranges::any_of(job_.others, [&gap](const POLY_REGN* region) {
      return region->type != NOISE_REGN && region->type != IGNORE_REGN && gap.is_met_by(*region) &&
             !region->box.contains(gap.left.box);
    });
  }

  const JOIN_JOB& job_;
  REGION_LIST& texts_;
  const PROSE_COLUMNS columns_;
  BoxIndex leaders_;
};

}  // namespace

i32 hjoin_regions(const JOIN_JOB& job) {
  JOIN_JOB margins = job;
  margins.splits_first = false;
  i32 joins = join_label_column(margins);
  if (job.pass.flags & DECOMP_VERTICAL) joins += join_small_rings(job.texts, job.dpi);
  margins.splits_first = true;
  joins += join_number_column(margins);
  // A line that was joined may show that those around it are one as well.
  for (i32 more = 1; more > 0; joins += more) more = SideBySideJoin(job).join_all();
  return joins;
}

}  // namespace zenk
