#include "Engine/pparse/text_lines/accent_and_row_merges.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <optional>
#include <utility>
#include <vector>

#include "Engine/pparse/text_lines/line_joins.h"
#include "host/base/statistics.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

// --- Accents ---

// The area of an accent and the piece of text below it, with all that either touches. `beside` is the next line of
// that text, `below` the piece.
std::optional<I2BOX> find_accented(const CL_SET& set, const CL_LINE& accent, const CL_LINE* beside,
                                   const CL_LINE* below) {
  constexpr i32 MAX_WIDER = 2, MAX_HIGHER = 5;  // pixels, when other lines are cut
  if (!below || below == &accent) return {};
  const I2BOX &box = accent.box, &text = below->box;
  const i32 height = beside->box.height(), text_height = text.height();
  const bool is_accent = box.h_overlap(text) >= box.width() && 2 * box.height() <= height && box.y0 < text.y0 &&
                         text.y0 - box.y1 <= text_height;
  if (!is_accent || std::abs(height - text_height) > height / 2) return {};
  I2BOX all = box;
  all |= text;
  if (!close_over_lines(set, all, all.width() + MAX_WIDER, all.height() + MAX_HIGHER)) return {};
  return all;
}

std::optional<I2BOX> find_accented(const CL_SET& set, const CL_LINE& accent) {
  std::optional<I2BOX> found;
  if (const CL_LINE* right = find_right_line(set, accent))
    found = find_accented(set, accent, right, find_left_line(set, *right));
  if (found) return found;
  if (const CL_LINE* left = find_left_line(set, accent))
    found = find_accented(set, accent, left, find_right_line(set, *left));
  return found;
}

// --- Broken characters ---

// The width that most characters of a line have; 0 when they differ too much.
i32 regular_width(const CL_LINE& line) {
  constexpr i32 MIN_CHARACTERS = 5;
  if (line.chars.size() < MIN_CHARACTERS || line.is_too_long()) return 0;
  CMean widths;
  for (const CL_CHAR* character : line.chars) widths.Add(character->box.width());
  const i32 width = widths.Get(10, 3, 10, 3);
  const auto regular = std::ranges::count_if(
      line.chars, [width](const CL_CHAR* character) { return std::abs(character->box.width() - width) < width / 5; });
  return regular < line.chars.size() / 3 ? 0 : width;
}

// Joins characters with what follows them closely while both together are no wider than one. Whether there were any.
bool join_pieces(CL_LINE& line, i32 max_width) {
  const i32 count = line.chars.size();
  i32 gap_before = FAR_OFF;
  for (CL_CHAR* character = line.chars.front(); character;) {
    CL_CHAR* next;
    while ((next = line.chars.get_next(character))) {
      I2BOX both = character->box;
      both |= next->box;
      if (both.width() >= max_width || next->box.x0 - character->box.x1 >= gap_before) break;
      character->box = both;
      character->clumps.append_list(next->clumps);
      line.chars.remove(next);
    }
    if (next) gap_before = next->box.x0 - character->box.x1;
    character = next;
  }
  return line.chars.size() < count;
}

// --- Justified paragraphs ---

// Pieces of one row, from left to right. They are marked as long as it stands.
class Row {
 public:
  explicit Row(CL_LINE& line) : box_(line.box) { add(line); }
  Row(const Row&) = delete;
  Row& operator=(const Row&) = delete;
  ~Row() {
    for (CL_LINE* piece : pieces_) cl_line_set_flag(*piece, CL_MARKED, false);
  }

  const I2BOX& box() const { return box_; }
  const CL_LINE& last() const { return *pieces_.back(); }
  i32 end() const { return last().box.x1; }
  void add(CL_LINE& line) {
    cl_line_set_flag(line, CL_MARKED);
    pieces_.push_back(&line);
    box_ |= line.box;
  }
  // Whether the next piece belongs to this row of text that is `height` high.
  bool takes(const CL_LINE& next, i32 height) const {
    const bool far_mark = next.box.height() < height / 2 && next.box.x0 - box_.x1 > height / 4;
    return !(next.flags & CL_MARKED) && next.box.height() <= 2 * height && !far_mark &&
           next.box.v_overlap(last().box) >= height / 4;
  }
  void join(CL_SET& set) const { absorb_lines(set, *pieces_.front(), pieces_); }

 private:
  std::vector<CL_LINE*> pieces_;
  I2BOX box_;
};

// Three rows of a paragraph, one below the other, that begin at one edge.
class JustifiedRows {
 public:
  // Joins the rows around a line when they turn out to end together as well.
  static bool join(CL_SET& set, CL_LINE& centre) {
    I2BOX text = centre.box;
    constexpr i32 CLOSE = 7;  // pixels
    if (const CL_LINE* next = find_right_line(set, centre, CLOSE)) text |= next->box;
    const i32 height = text.height(), max_gap = 6 * height / 5;

    CL_LINE* above = find_line_above(set, centre, max_gap + centre.box.y0 - text.y0);
    CL_LINE* below = above ? find_line_below(set, centre, max_gap + text.y1 - centre.box.y1) : nullptr;
    above = first_of_row(set, above, centre.box.x0, height / 8);
    below = first_of_row(set, below, centre.box.x0, height / 8);
    if (!above || !below || above == below || above == &centre || below == &centre) return false;
    JustifiedRows rows(set, *above, centre, *below, height);
    if (!rows.grow() || !rows.end_together(text.x0) || !rows.are_closed()) return false;
    for (const Row* row : {&rows.above_, &rows.centre_, &rows.below_}) row->join(set);
    return true;
  }

 private:
  JustifiedRows(const CL_SET& set, CL_LINE& above, CL_LINE& centre, CL_LINE& below, i32 height)
      : set_(set), height_(height), tolerance_(height / 8), above_(above), centre_(centre), below_(below) {}

  // Goes left from a piece to the one that begins at an edge.
  static CL_LINE* first_of_row(const CL_SET& set, CL_LINE* piece, i32 edge, i32 tolerance) {
    while (piece && piece->box.x0 > edge + tolerance) piece = find_left_line(set, *piece);
    return piece && piece->box.x0 >= edge - tolerance ? piece : nullptr;
  }

  i32 above_off() const { return std::abs(above_.end() - centre_.end()); }
  i32 below_off() const { return std::abs(below_.end() - centre_.end()); }

  // Adds piece after piece to the rows that are shorter than the others. False when something else stands there, or no
  // row has more than one piece.
  bool grow() {
    bool any = false;
    while (!end_is_reached()) {
      const i32 end = std::max({above_.end(), below_.end(), centre_.end()});
      bool grown = false;
      for (Row* row : {&above_, &below_, &centre_}) {
        if (row->end() >= end - tolerance_) continue;
        CL_LINE* next = find_right_line(set_, row->last(), end - row->end());
        if (!next) continue;
        if (!row->takes(*next, height_)) return false;
        row->add(*next);
        grown = any = true;
      }
      if (!grown) break;
    }
    return any;
  }

  // Where one row is the last of its paragraph, the next row beyond it tells where the text ends.
  bool end_is_reached() const {
    const bool above_ends = above_off() < tolerance_, below_ends = below_off() < tolerance_;
    const auto ends_with = [this](const CL_LINE* line, i32 end) {
      return line && std::abs(line->box.x1 - end) < tolerance_;
    };
    if (above_ends && below_ends) return true;
    if (above_ends) return ends_with(find_line_below(set_, below_.last()), below_.end());
    return below_ends && ends_with(find_line_above(set_, above_.last()), above_.end());
  }

  bool end_together(i32 left) const {
    const i32 max_off = std::min(set_.dpi / 25, std::max((centre_.end() - left) / 100, tolerance_));
    return above_off() < max_off && below_off() < max_off;
  }

  // Nothing else may lie across an edge of a row.
  bool are_closed() const {
    return std::ranges::none_of(std::array{&above_, &centre_, &below_}, [this](const Row* row) {
      return set_.line_map.any_across(row->box(), [](const CL_LINE& line) { return !(line.flags & CL_MARKED); });
    });
  }

  const CL_SET& set_;
  const i32 height_;     // of the text
  const i32 tolerance_;  // for edges that lie below each other
  Row above_, centre_, below_;
};

}  // namespace

i32 merge_accents(CL_SET& set) {
  const i32 max_size = std::clamp(set.dpi / 20, 10, 60);
  std::vector<CL_LINE*> inside;
  return merge_lines(set, "merge_accents", clumpline_display_merge_accents, [&](CL_LINE& line) {
    if (std::max(line.box.width(), line.box.height()) > max_size) return false;
    const std::optional<I2BOX> accented = find_accented(set, line);
    if (!accented) return false;
    collect_lines_inside(set, *accented, inside);
    absorb_lines(set, line, inside);
    return true;
  });
}

i32 merge_justified_lines(CL_SET& set) {
  i32 all_joins = 0;
  for (i32 joins = -1; joins != 0; all_joins += joins)
    joins = merge_lines(set, "merge_justified_lines", clumpline_display_merge_justified,
                        [&set](CL_LINE& line) { return JustifiedRows::join(set, line); });
  return all_joins;
}

void join_broken_chars(CL_SET& set) {
  set.line_map.run("join_broken_chars", [&set](CL_LINE& line) {
    const i32 width = regular_width(line);
    const bool joined = width > 0 && join_pieces(line, 5 * width / 4);
    if (joined) set.line_map.changed(line);
    return joined;
  });
}

}  // namespace zenk
