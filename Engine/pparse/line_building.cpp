#include "Engine/pparse/line_building.h"

#include <algorithm>
#include <array>
#include <deque>
#include <queue>
#include <set>
#include <utility>

#include "Engine/pparse/cell_map.h"
#include "Engine/pparse/line_reference_rows.h"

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

// Characters of the page set by where they are, so that those on a vertical one are found without a walk over all.
class CharacterIndex {
 public:
  explicit CharacterIndex(const CL_SET& set) {
    constexpr i32 ROW = 64;  // pixels
    for (i32 i = 0; i < set.char_count(); ++i) order_.push_back({set.chars[static_cast<u32>(i)].get(), i});
    std::ranges::stable_sort(order_, {}, [](const ENTRY& entry) {
      return std::pair(entry.character->box.y0 / ROW, entry.character->box.x0);
    });
    boxes_.assign(set.char_count(), [this](i32 i) { return order_[static_cast<u32>(i)].character->box; });
  }

  // Those that still hold clumps, in the order in which they were made.
  const std::vector<CL_CHAR*>& characters_in(const I2BOX& area) {
    found_.clear();
    for (i32 i = boxes_.next(0, area); i < boxes_.size(); i = boxes_.next(i + 1, area)) {
      if (order_[static_cast<u32>(i)].character->clumps.empty()) {
        boxes_.set(i, {});
      } else {
        found_.push_back(order_[static_cast<u32>(i)]);
      }
    }
    std::ranges::sort(found_, {}, &ENTRY::made);
    characters_.clear();
    for (const ENTRY& entry : found_) characters_.push_back(entry.character);
    return characters_;
  }

 private:
  struct ENTRY {
    CL_CHAR* character;
    i32 made;
  };
  std::vector<ENTRY> order_, found_;
  std::vector<CL_CHAR*> characters_;
  BoxTree boxes_;
};

// Where characters of both directions lie upon each other, the larger one takes the smaller one's clumps.
void settle_overlaps(CL_SET& page, CL_SET& turned) {
  CharacterIndex index(page);
  for (const auto& vertical : turned.chars) {
    const I2BOX box = transpose_box(vertical->box);
    const i64 vertical_area = area(box);
    for (CL_CHAR* horizontal : index.characters_in(box)) {
      const i64 horizontal_area = area(horizontal->box);
      const i64 common = static_cast<i64>(box.v_overlap(horizontal->box)) * box.h_overlap(horizontal->box);
      const i64 smaller = std::min(vertical_area, horizontal_area);
      if (vertical_area == horizontal_area || (common <= smaller / 2 && smaller >= TINY_AREA)) continue;
      if (vertical_area > horizontal_area) {
        move_clumps(*horizontal, *vertical, true);
      } else {
        move_clumps(*vertical, *horizontal, false);
      }
    }
  }
  for (CL_SET* set : {&page, &turned})
    std::erase_if(set->chars, [](const auto& character) { return character->clumps.empty(); });
}

// --- Lines ---

// Few rows, sorted: those on which the characters of a line begin or end.
class Rows {
 public:
  void add(i32 y) {
    const auto at = std::ranges::lower_bound(rows_, y);
    if (at == rows_.end() || *at != y) rows_.insert(at, y);
  }
  void add(const ROW_GUESS& guess) {
    if (guess.y >= 0) add(guess.y);
  }
  bool near(i32 y, i32 tolerance) const {
    const auto at = std::ranges::lower_bound(rows_, y - tolerance);
    return at != rows_.end() && *at <= y + tolerance;
  }
  bool near(const ROW_GUESS& guess, i32 tolerance) const { return guess.y >= 0 && near(guess.y, tolerance); }

 private:
  std::vector<i32> rows_;
};

struct GROWING_LINE {
  std::unique_ptr<CL_LINE> line;
  i32 bottom = 0;  // its place among the lines: by the bottom, and before its equals
  i32 age = 0;     // less than that of all lines that were placed before
  Rows tops, bottoms, xlines, baselines;

  // No character that starts further right belongs to it.
  i32 end() const { return line->box.x1 + 4 * line->box.height() / 5; }
};

// Quotes, commas, full stops, hyphens and bullets: they share few rows with their line.
bool is_punctuation(u32 code) {
  constexpr std::array<u32, 9> MARKS{0x22, 0x27, 0x2c, 0x2d, 0x2e, 0xb7, 0x2018, 0x2019, 0x2022};
  return std::ranges::find(MARKS, code) != MARKS.end();
}

class LineBuilder {
 public:
  explicit LineBuilder(CL_SET& set) : set_(set) {}

  // Characters come from left to right.
  void add(CL_CHAR& character) {
    retire_lines(character.box.x0);
    const CANDIDATE c = {character, cl_char_code(character),
                         std::max({character.box.height(), character.box.width(), cl_char_quarter_height(character)})};
    const auto [best, overlap] = best_line(c);
    if (best && belongs(c, *best, overlap)) {
      if (best->bottom >= character.box.y1) return place(character, *best);
      near_.erase(best);
      place(character, *best);
      enter(*best);
    } else {
      GROWING_LINE& growing = lines_.emplace_back(std::make_unique<CL_LINE>());
      place(character, growing);
      enter(growing);
    }
  }

  void finish() {
    std::vector<GROWING_LINE*> order;
    for (GROWING_LINE& growing : lines_) order.push_back(&growing);
    std::ranges::sort(order, BY_BOTTOM());
    for (GROWING_LINE* growing : order) set_.lines.push_back(std::move(growing->line));
    index_lines(set_);
  }

 private:
  struct BY_BOTTOM {
    using is_transparent = void;
    bool operator()(const GROWING_LINE* a, const GROWING_LINE* b) const {
      return std::pair(a->bottom, a->age) < std::pair(b->bottom, b->age);
    }
    bool operator()(i32 y, const GROWING_LINE* line) const { return y < line->bottom; }
    bool operator()(const GROWING_LINE* line, i32 y) const { return line->bottom < y; }
  };
  struct ENDS_LATER {
    bool operator()(const std::pair<i32, GROWING_LINE*>& a, const std::pair<i32, GROWING_LINE*>& b) const {
      return a.first > b.first;
    }
  };
  struct CANDIDATE {
    CL_CHAR& character;
    u32 code;
    i32 size;
  };

  void enter(GROWING_LINE& growing) {
    growing.bottom = growing.line->box.y1;
    growing.age = --youngest_;
    near_.insert(&growing);
  }

  // Takes out the lines that end too far to the left, so that a search only sees what is near.
  void retire_lines(i32 x) {
    while (!ends_.empty() && ends_.top().first < x) {
      GROWING_LINE* growing = ends_.top().second;
      ends_.pop();
      if (growing->end() < x) {
        near_.erase(growing);
      } else {
        ends_.emplace(growing->end(), growing);
      }
    }
  }

  // The line that shares most rows with the character, and how many; null when none shares more than a few.
  std::pair<GROWING_LINE*, i32> best_line(const CANDIDATE& c) const {
    constexpr i32 FEW_ROWS = 4;
    const I2BOX& box = c.character.box;
    GROWING_LINE* best = nullptr;
    i32 best_overlap = 0;
    for (auto at = near_.upper_bound(box.y0); at != near_.end(); ++at) {
      const I2BOX& line = (*at)->line->box;
      const i32 reach = 4 * std::min(c.size, line.height()) / 5;
      const i32 overlap = box.v_overlap(line);
      if (line.x1 >= box.x0 - reach && overlap > FEW_ROWS &&
          (!best || fits_better(box, line, overlap, best->line->box, best_overlap))) {
        best = *at;
        best_overlap = overlap;
      }
      if (line.y1 > box.y1 + c.size) break;
    }
    return {best, best_overlap};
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
    const I2BOX& line = growing.line->box;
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

  void place(CL_CHAR& character, GROWING_LINE& growing) {
    CL_LINE& line = *growing.line;
    if (line.chars.empty()) ends_.emplace(character.box.x1, &growing);
    line.box |= character.box;
    line.chars.append(&character);
    set_.max_line_height = std::max(set_.max_line_height, line.box.height());
    growing.tops.add(character.box.y0);
    growing.bottoms.add(character.box.y1);
    growing.xlines.add(char_xline(character));
    growing.baselines.add(char_baseline(character));
  }

  CL_SET& set_;
  std::deque<GROWING_LINE> lines_;
  std::set<GROWING_LINE*, BY_BOTTOM> near_;  // those that may still grow
  // When they end, or earlier.
  std::priority_queue<std::pair<i32, GROWING_LINE*>, std::vector<std::pair<i32, GROWING_LINE*>>, ENDS_LATER> ends_;
  i32 youngest_ = 0;
};

}  // namespace

void make_clump_chars(DLIST<CLUMP>& clumps, CL_SET& page, CL_SET& turned) {
  for (DLIST_ITERATOR<CLUMP> at(clumps); *at;) {
    if (!is_character(**at, page.page_parse)) {
      ++at;
      continue;
    }
    auto character = std::make_unique<CL_CHAR>();
    CLUMP* clump = at.remove();
    character->clumps.append_at_end(clump);
    const bool vertical = clump_direction_code(*clump) == 2;
    character->box = vertical ? transpose_box(clump->box) : clump->box;
    (vertical ? turned : page).chars.push_back(std::move(character));
  }
  if (!page.chars.empty() && !turned.chars.empty()) settle_overlaps(page, turned);
  for (CL_SET* set : {&page, &turned})
    std::ranges::stable_sort(set->chars, {}, [](const auto& character) { return character->box.x0; });
}

void build_lines(CL_SET& set) {
  LineBuilder lines(set);
  for (const auto& character : set.chars) lines.add(*character);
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
