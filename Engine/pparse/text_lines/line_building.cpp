#include "Engine/pparse/text_lines/line_building.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <utility>

#include "Engine/pparse/records/cell_map.h"
#include "Engine/pparse/text_lines/line_reference_rows.h"

namespace zenk {

namespace {

// --- Characters ---

constexpr i32 THIN = 3;        // pixels: clumps of a page image that may be specks or rules
constexpr i64 TINY_AREA = 32;  // characters below it always give way to a larger one

i64 area(const I2BOX& box) { return static_cast<i64>(box.width()) * box.height(); }

bool is_character(const CLUMP& clump, bool page_parse) {
  const bool doubtful = page_parse && (clump.box.width() <= THIN || clump.box.height() <= THIN);
  return clump_aux(clump) == CELL_TEXT && clump_direction_code(clump) != 0 &&
         !(doubtful && !clump_is_small_char(clump));
}

void move_clumps(CL_CHAR& from, CL_CHAR& to, bool vertical) {
  for (CLUMP* clump : from.clumps) clump_set_flags(*clump, CLUMP::VERTICAL, vertical);
  to.clumps.append_list(from.clumps);
}

// Where characters of both directions lie upon each other, the larger one takes the smaller one's clumps.
void settle_overlaps(CL_SET& page, CL_SET& turned) {
  BoxIndex boxes;
  boxes.assign(page.char_count(), [&page](i32 i) { return page.chars[static_cast<u32>(i)]->box; });
  std::vector<i32> below;
  for (const auto& vertical : turned.chars) {
    const I2BOX box = transpose_box(vertical->box);
    const i64 vertical_area = area(box);
    below.clear();
    boxes.for_each(box, [&below](i32 i) { below.push_back(i); });
    std::ranges::sort(below);
    for (const i32 i : below) {
      CL_CHAR* horizontal = page.chars[static_cast<u32>(i)].get();
      const i64 horizontal_area = area(horizontal->box);
      const i64 common = static_cast<i64>(box.v_overlap(horizontal->box)) * box.h_overlap(horizontal->box);
      const i64 smaller = std::min(vertical_area, horizontal_area);
      if (vertical_area == horizontal_area || (common <= smaller / 2 && smaller >= TINY_AREA)) continue;
      if (vertical_area > horizontal_area) {
        move_clumps(*horizontal, *vertical, true);
        boxes.set(i, {});
      } else {
        move_clumps(*vertical, *horizontal, false);
      }
    }
  }
  for (CL_SET* set : {&page, &turned})
    std::erase_if(set->chars, [](const auto& character) { return character->clumps.empty(); });
}

// --- Lines ---

// Few rows: those on which the characters of a line begin or end.
class Rows {
 public:
  void add(i32 y) {
    if (first_ == NONE) {
      first_ = y;
    } else if (y != first_) {
      const auto at = std::ranges::lower_bound(others_, y);
      if (at == others_.end() || *at != y) others_.insert(at, y);
    }
  }
  void add(const ROW_GUESS& guess) {
    if (guess.y >= 0) add(guess.y);
  }
  bool near(i32 y, i32 tolerance) const {
    const auto at = std::ranges::lower_bound(others_, y - tolerance);
    return std::abs(first_ - y) <= tolerance || (at != others_.end() && *at <= y + tolerance);
  }
  bool near(const ROW_GUESS& guess, i32 tolerance) const { return guess.y >= 0 && near(guess.y, tolerance); }

 private:
  static constexpr i32 NONE = -1000000;  // near none
  i32 first_ = NONE;                     // most lines of a page of dots have no other
  std::vector<i32> others_;              // sorted
};

struct GROWING_LINE {
  CL_LINE line;
  i64 rank = 0;  // by the bottom; of equal ones, the one that came to it last goes first
  Rows tops, bottoms, xlines, baselines;
};

// Quotes, commas, full stops, hyphens and bullets: they share few rows with their line.
bool is_punctuation(u32 code) {
  constexpr std::array<u32, 9> MARKS{0x22, 0x27, 0x2c, 0x2d, 0x2e, 0xb7, 0x2018, 0x2019, 0x2022};
  return std::ranges::find(MARKS, code) != MARKS.end();
}

class LineBuilder {
 public:
  explicit LineBuilder(CL_SET& set) : set_(set), lines_(set.chars.size()) {
    // Each line stands at the place of its first character.
    boxes_.assign(set.char_count(), [&set](i32 i) { return set.chars[static_cast<u32>(i)]->box; });
    boxes_.empty_all();
    growing_.reserve(set.chars.size());  // so that they stay where they are; memory that nobody touches costs nothing
  }

  // Characters come from left to right.
  void add(i32 place) {
    CL_CHAR& character = *set_.chars[static_cast<u32>(place)];
    const CANDIDATE c = {character, cl_char_code(character),
                         std::max({character.box.height(), character.box.width(), cl_char_quarter_height(character)})};
    const auto [best, overlap] = best_line(c);
    const bool joins = best >= 0 && belongs(c, *lines_[static_cast<u32>(best)], overlap);
    if (joins) place = best;
    GROWING_LINE*& growing = lines_[static_cast<u32>(place)];
    if (!joins) growing = &growing_.emplace_back();
    if (!joins || growing->line.box.y1 < character.box.y1) growing->rank = rank_at(character.box.y1, --newest_);
    append(character, *growing);
    boxes_.set(place, growing->line.box);
  }

  void finish() {
    std::erase(lines_, nullptr);
    std::ranges::sort(lines_, {}, &GROWING_LINE::rank);
    // Copies, so that lines that follow each other also do so in memory.
    for (GROWING_LINE* growing : lines_) set_.lines.push_back(std::make_unique<CL_LINE>(std::move(growing->line)));
  }

 private:
  struct CANDIDATE {
    CL_CHAR& character;
    u32 code;
    i32 size;
  };

  // The line that shares most rows with the character, and how many; -1 when none shares more than a few.
  std::pair<i32, i32> best_line(const CANDIDATE& c) {
    constexpr i32 FEW_ROWS = 4;
    const I2BOX& box = c.character.box;
    near_.clear();
    boxes_.for_each({box.x0 - 4 * c.size / 5 - 1, box.y0, box.x0 + 1, box.y1},
                    [&](i32 place) { near_.emplace_back(lines_[static_cast<u32>(place)]->rank, place); });
    std::ranges::sort(near_);
    std::pair<i32, i32> best(-1, 0);
    for (const auto& [rank, place] : near_) {
      const I2BOX& line = lines_[static_cast<u32>(place)]->line.box;
      const i32 reach = 4 * std::min(c.size, line.height()) / 5;
      const i32 overlap = box.v_overlap(line);
      if (line.x1 >= box.x0 - reach && overlap > FEW_ROWS &&
          (best.first < 0 ||
           fits_better(box, line, overlap, lines_[static_cast<u32>(best.first)]->line.box, best.second)))
        best = {place, overlap};
      if (line.y1 > box.y1 + c.size) break;  // a large letter may be the last candidate, but no picture beside text
    }
    return best;
  }

  // Of two lines that share rows, the one that starts further right is nearer, and wins unless the character belongs to
  // the other one's own rows.
  static bool fits_better(const I2BOX& box, const I2BOX& line, i32 overlap, const I2BOX& best, i32 best_overlap) {
    const i32 top = std::max(line.y0, best.y0), bottom = std::min(line.y1, best.y1);
    if (top >= bottom) return overlap > best_overlap;
    const i32 common = std::min<i32>(bottom, box.y1) - std::max<i32>(top, box.y0);
    return best.x0 < line.x0 && best_overlap - common < overlap;
  }

  bool belongs(const CANDIDATE& c, const GROWING_LINE& growing, i32 overlap) const {
    const I2BOX& box = c.character.box;
    const I2BOX& line = growing.line.box;
    const bool punctuation = is_punctuation(c.code);
    if (line.x1 < box.x0 - c.size || overlap < box.height() / 2) return false;
    if (overlap < 4 * line.height() / 9 && !punctuation) return false;
    if (overlap > 2 * box.height() / 3 && (punctuation || overlap > 2 * line.height() / 3)) return true;
    return box.x0 - line.x1 < c.size / 2 && is_aligned(c, growing);
  }

  // Whether any character of the line has the top or the bottom of this one, or stands on the same row.
  bool is_aligned(const CANDIDATE& c, const GROWING_LINE& growing) const {
    const i32 tolerance = set_.boxes_as_baselines ? std::min(c.size / 8, 8) : c.size / 6;
    const I2BOX& box = c.character.box;
    return growing.tops.near(box.y0, tolerance) || growing.bottoms.near(box.y1, tolerance) ||
           growing.xlines.near(char_xline(c.character), tolerance) ||
           growing.baselines.near(char_baseline(c.character), tolerance);
  }

  void append(CL_CHAR& character, GROWING_LINE& growing) {
    CL_LINE& line = growing.line;
    line.box |= character.box;
    line.chars.append(&character);
    set_.max_line_height = std::max(set_.max_line_height, line.box.height());
    growing.tops.add(character.box.y0);
    growing.bottoms.add(character.box.y1);
    growing.xlines.add(char_xline(character));
    growing.baselines.add(char_baseline(character));
  }

  CL_SET& set_;
  std::vector<GROWING_LINE> growing_;
  std::vector<GROWING_LINE*> lines_;       // at the places of their first characters
  BoxIndex boxes_;                         // of the lines
  std::vector<std::pair<i64, i32>> near_;  // ranks and places
  i32 newest_ = 0;
};

}  // namespace

void make_clump_chars(DLIST<CLUMP>& clumps, CL_SET& page, CL_SET& turned) {
  for (DLIST_ITERATOR<CLUMP> at(clumps); *at;) {
    if (!is_character(**at, page.page_parse)) {
      ++at;
      continue;
    }
    std::unique_ptr<CLUMP> clump(at.remove());
    const bool vertical = clump_direction_code(*clump) == 2;
    const I2BOX box = vertical ? transpose_box(clump->box) : clump->box;
    (vertical ? turned : page).chars.push_back(std::make_unique<CL_CHAR>(std::move(clump), box));
  }
  if (!page.chars.empty() && !turned.chars.empty()) settle_overlaps(page, turned);
  for (CL_SET* set : {&page, &turned})
    std::ranges::stable_sort(set->chars, {}, [](const auto& character) { return character->box.x0; });
}

void build_lines(CL_SET& set) {
  LineBuilder lines(set);
  for (i32 i = 0; i < set.char_count(); ++i) lines.add(i);
  lines.finish();
}

void drop_tiny_lines(CL_SET& set, DLIST<CLUMP>& clumps) {
  const i32 limit = set.page_parse ? 6 : 2;  // pixels, in both directions
  for (const auto& line : set.lines) {
    if (line->box.width() >= limit || line->box.height() >= limit) continue;
    line->flags |= CL_MERGED;
    for (CL_CHAR* character : line->chars) clumps.append_list(character->clumps);
  }
  compact_lines(set);
}

}  // namespace zenk
