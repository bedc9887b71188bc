/*
 * Finds the line that a band of rows belongs to, or the place for a new one. An index groups
 * neighbouring lines into blocks with a bound on their lowest foot, so a search can skip whole
 * blocks above the band. From the first candidate it walks down, sorts lines into those that hold,
 * touch or miss the band, and merges neighbours that may be one line while it passes. The index
 * must be told of each insertion, removal and lower foot. Two further tests look for clumps that
 * stand in the way and pick a line for a clump by its rows alone.
 */
#include "Engine/blocking/lines/line_band_search.h"

#include <algorithm>

#include "Core/ocrclass/records/engine_state.h"
#include "Engine/blocking/lines/line_fit.h"
#include "Engine/blocking/lines/line_folding.h"
#include "Engine/blocking/lines/line_split_merge.h"
#include "host/text/characters.h"

namespace zenk {

bool reads_english_alone() {
  const auto& languages = engine_state().lang_list;
  return languages.size() == 1 && languages.front() == LANG_ENGLISH;
}

// --- Blocks of lines ---

namespace {
constexpr int BLOCK_SIZE = 32;
constexpr f64 NO_BOTTOM = 2147483647;
}  // namespace

LINE_BLOCKS::LINE_BLOCKS(DLIST<LINE_REC>& lines) : lines_(lines) { build(); }

void LINE_BLOCKS::build() {
  blocks_.clear();
  for (LINE_REC* record : lines_) {
    // Starts at a value below any row, so that the first line noted sets the bound.
    if (blocks_.empty() || blocks_.back().count == BLOCK_SIZE) blocks_.push_back({record, 0, -NO_BOTTOM});
    ++blocks_.back().count;
    BK_LINE& line = blocking_of(*record);
    line.search_block = static_cast<i32>(blocks_.size()) - 1;
    note_bottom(line);
  }
}

// Only raises the bound. It has to be called whenever a line's bottom moves down, or `first_below`
// may skip the block that holds it.
void LINE_BLOCKS::note_bottom(const BK_LINE& line) {
  f64& lowest = blocks_[static_cast<std::size_t>(line.search_block)].lowest;
  lowest = std::max(lowest, line.bottom);
}

LINE_REC* LINE_BLOCKS::first_below(f64 y) {
  for (BLOCK& block : blocks_) {
    if (block.count == 0 || block.lowest <= y) continue;
    f64 lowest = -NO_BOTTOM;
    LINE_REC* line = block.first;
    for (int i = 0; i < block.count; ++i, line = lines_.get_next(line)) {
      if (blocking_of(*line).bottom > y) return line;
      lowest = std::max(lowest, blocking_of(*line).bottom);
    }
    // No line here reached below `y`, so the bound was too high, as after a removal. The exact
    // value lets later searches skip the block.
    block.lowest = lowest;
  }
  return nullptr;
}

void LINE_BLOCKS::insert(LINE_REC& line, DLIST_ITERATOR<LINE_REC>& place) {
  // Read before the insertion. The new line goes in front of the one at the iterator, or behind
  // the last one, and shares that neighbour's block.
  LINE_REC* const beside = *place ? *place : lines_.back();
  const bool is_first = *place != nullptr;
  place.insert(&line);
  // The list was empty, so there is no block to share yet.
  if (!beside) return build();
  BLOCK& block = blocks_[static_cast<std::size_t>(blocking_of(*beside).search_block)];
  if (is_first && block.first == beside) block.first = &line;
  blocking_of(line).search_block = blocking_of(*beside).search_block;
  note_bottom(blocking_of(line));
  // Blocks start with 32 lines and are divided anew above 64.
  if (++block.count > 2 * BLOCK_SIZE) build();
}

void LINE_BLOCKS::erase(LINE_REC& line) {
  BLOCK& block = blocks_[static_cast<std::size_t>(blocking_of(line).search_block)];
  // The successor is read while the line is still linked. A block that becomes empty may then
  // point into the next one, which does no harm since a count of 0 is skipped.
  if (block.first == &line) block.first = lines_.get_next(&line);
  --block.count;
  lines_.unlink(&line);
  delete &line;
}

// --- The search ---

namespace {

f64 common_rows(f64 top, f64 bottom, const BK_LINE& line) {
  // Negative when they are apart, and then the size of the gap.
  return std::min(bottom, line.bottom) - std::max(top, line.top);
}

class BandSearch {
 public:
  BandSearch(const CLUMP_BAND& band, f64 tolerance, i32 gap, LINE_BLOCKS& blocks)
      : band_(band), tolerance_(tolerance), gap_(gap), blocks_(blocks), lines_(blocks.lines()) {}

  BAND_MATCH find(DLIST_ITERATOR<LINE_REC>& place) {
    LINE_REC* line = blocks_.first_below(band_.top);
    first_ = line;
    if (!line) {
      place.set_at(lines_, nullptr);
      return BAND_MATCH::NONE;
    }
    for (; line; line = lines_.get_next(line)) {
      const BK_LINE& candidate = blocking_of(*line);
      // Lines further down cannot matter once the band ends above the top, and also a full
      // tolerance above the bottom.
      if (band_.bottom <= candidate.top && band_.bottom <= candidate.bottom - tolerance_) break;
      // May merge neighbours into this line but never removes the line itself, so the loop can go
      // on from it.
      look_at(*line);
    }
    // A null `best_` after `passed_` is meant: the new line goes to the end. Without any candidate
    // the first line below the band's top marks the place.
    place.set_at(lines_, best_ || passed_ ? best_ : first_);
    // When some line lay at the band's height but too far aside, a mere touch counts as no match,
    // so that a new line can start there.
    return passed_ && match_ == BAND_MATCH::TOUCHES ? BAND_MATCH::NONE : match_;
  }

 private:
  static constexpr f64 SMALL_OVERLAP = 0.125;  // of a line's height

  bool found_line() const { return match_ == BAND_MATCH::ONE_LINE || match_ == BAND_MATCH::SEVERAL; }
  f64 height() const { return band_.bottom - band_.top; }
  bool overlaps_in_x(const BK_LINE& line) const { return band_.left < line.right && line.left < band_.right; }
  bool is_near(const BK_LINE& line) const { return line.left - gap_ < band_.right && band_.left < line.right + gap_; }

  void look_at(LINE_REC& record) {
    const BK_LINE& line = blocking_of(record);
    const f64 common = common_rows(band_.top, band_.bottom, line);
    // Held means sharing more than half the rows of either one: 6 common rows hold a band of 10 in
    // a line of 40.
    if (2 * common <= height() && 2 * common <= line.bottom - line.top)
      look_at_touched(record, common);
    else if (is_near(line))
      look_at_overlapped(record, common);
    else
      pass_by(record);
  }

  // Holds little of the band: serves as the place for a new line, or for a clump that nothing else takes.
  void look_at_touched(LINE_REC& record, f64 common) {
    const BK_LINE& line = blocking_of(record);
    const bool nearer = common <= most_common_;
    if (nearer && !stands_nearer(line, common)) return;
    const f64 box_height = band_.box_bottom - band_.box_top;
    // The part of the box outside the line may be half a line high at most: with a line of 40 rows
    // and a box of 24, 5 common rows leave 19 and pass. Once `passed_` is set, `best_` is a place
    // for a new line and is not overwritten.
    if (match_ == BAND_MATCH::NONE && is_near(line) && box_height - common <= (line.bottom - line.top) * 0.5) {
      match_ = BAND_MATCH::TOUCHES;
      most_common_ = common;
      if (!passed_) best_ = &record;
    } else if (band_.top + band_.bottom < line.top + line.bottom) {
      most_common_ = common;
      if (!passed_ && (!found_line() || nearer)) best_ = &record;
    }
  }

  // Where a band hardly reaches into two lines, the nearer letters decide.
  bool stands_nearer(const BK_LINE& line, f64 common) const {
    const f64 small = (line.bottom - line.top) * SMALL_OVERLAP;
    return !reads_english_alone() && best_ && common > 0 && most_common_ > 0 && common < small &&
           most_common_ < small && height() < 2 * small &&
           bk_line_vertical_gap(line, band_.left, band_.right, band_.box_bottom) <
               bk_line_vertical_gap(blocking_of(*best_), band_.left, band_.right, band_.box_top);
  }

  void look_at_overlapped(LINE_REC& record, f64 common) {
    const BK_LINE& line = blocking_of(record);
    const f64 middle = (line.top + line.bottom) / 2;
    // Rows from the band to the middle of the line, 0 where the band covers it: for a band at 10
    // to 20 and a line at 12 to 40, it is 6. On a tie, a line that overlaps in width wins over one
    // that does not.
    const f64 distance = std::max(0.0, band_.top > middle ? band_.top - middle : middle - band_.bottom);
    bool is_best = true;
    if (found_line()) {
      match_ = BAND_MATCH::SEVERAL;
      is_best = distance < least_distance_ ||
                (distance == least_distance_ && overlaps_in_x(line) && !overlaps_in_x(blocking_of(*best_)));
    } else {
      match_ = BAND_MATCH::ONE_LINE;
    }
    if (is_best) best_ = &record, least_distance_ = distance, most_common_ = common;
    fold_neighbours(record);
  }

  void fold_neighbours(LINE_REC& record) {
    BK_LINE& line = blocking_of(record);
    for (const bool below : {true, false})
      for (LINE_REC *other = step(record, below), *next = nullptr; other; other = next) {
        // Fetched before the neighbour can be erased.
        next = step(*other, below);
        BK_LINE& neighbour = blocking_of(*other);
        // Tested against the line as grown by earlier merges, so one merge can bring the next
        // neighbour within reach.
        if (common_rows(neighbour.top, neighbour.bottom, line) <= 0) break;
        if (!lines_may_merge(line, neighbour, band_.left, band_.right, gap_, tolerance_)) continue;
        bk_line_merge(line, neighbour, tolerance_);
        blocks_.note_bottom(line);
        // Both pointers are moved off the neighbour before it is deleted, as `find` still uses
        // them.
        if (best_ == other) best_ = &record;
        if (first_ == other) first_ = &record;
        blocks_.erase(*other);
      }
  }
  LINE_REC* step(const LINE_REC& line, bool below) const {
    return below ? lines_.get_next(&line) : lines_.get_prev(&line);
  }

  // At the band's height, but too far to its side: a new line goes before or behind it.
  void pass_by(LINE_REC& record) {
    // A line that holds the band outranks any place for a new one, and a place already found to
    // the right of the band's start stays.
    if (found_line() || (passed_ && best_ && band_.left < blocking_of(*best_).right)) return;
    passed_ = true;
    best_ = band_.left >= blocking_of(record).right ? lines_.get_next(&record) : &record;
  }

  const CLUMP_BAND& band_;
  const f64 tolerance_;
  const i32 gap_;
  LINE_BLOCKS& blocks_;
  DLIST<LINE_REC>& lines_;
  LINE_REC *first_ = nullptr, *best_ = nullptr;
  BAND_MATCH match_ = BAND_MATCH::NONE;
  f64 most_common_ = 0, least_distance_ = 2147483647;
  bool passed_ = false;  // `best_` is the place for a new line; null: the end
};

}  // namespace

BAND_MATCH find_line_for_band(const CLUMP_BAND& band, f64 tolerance, i32 gap, LINE_BLOCKS& lines,
                              DLIST_ITERATOR<LINE_REC>& place) {
  return BandSearch(band, tolerance, gap, lines).find(place);
}

bool clump_would_collide(const CLUMP& clump, const DLIST<CLUMP>& clumps, const BK_LINE& line) {
  const I2BOX& box = clump.box;
  const CLUMP* other = &clump;
  // Steps back only if the clump reaches beyond the right end of the line, where earlier clumps
  // could lie in between.
  if (line.right < box.x1)
    while (const CLUMP* before = clumps.get_prev(other)) {
      if (before->box.y1 >= box.y0 || before->box.x0 <= line.right) break;
      other = before;
    }
  for (; other; other = clumps.get_next(other)) {
    if (other == &clump) continue;
    const I2BOX& between = other->box;
    if (between.y0 > box.y1 || between.x0 >= std::max<i32>(box.x1, line.left)) return false;
    const bool stands_between =
        (box.x0 < between.x0 && between.x1 < line.left) || (line.right < between.x0 && between.x1 < box.x1);
    if (!stands_between) continue;
    // Doubled: 6 common rows give 12, enough against a clump 10 high. Covering more than half of
    // any one of the three heights blocks the way.
    const f64 common = 2 * (std::min<f64>(between.y1, line.bottom) - std::max<f64>(between.y0, line.top));
    if (common > between.height() || common > box.height() || common > line.bottom - line.top) return true;
  }
  return false;
}

LINE_REC* clump_fits_line(const CLUMP& clump, const DLIST<LINE_REC>& lines, LINE_REC* from) {
  constexpr f64 LEAST_COMMON = 0.4;  // of the line's band
  const auto is_in_band = [&clump](const BK_LINE& line) {
    const f64 common = std::min<f64>(clump.box.y1, line.bottom) - std::max<f64>(clump.box.y0, line.top);
    // A line at rows 100 to 140 needs 16 of them in common with the clump.
    return common >= LEAST_COMMON * (line.bottom - line.top);
  };
  LINE_REC* record = from ? lines.get_next(from) : lines.front();
  while (record && !(blocking_of(*record).bottom > clump.box.y0 && is_in_band(blocking_of(*record))))
    record = lines.get_next(record);
  LINE_REC* found = nullptr;
  for (; record; record = lines.get_next(record)) {
    const BK_LINE& line = blocking_of(*record);
    if (clump.box.y1 <= line.top) break;
    if (!is_in_band(line)) continue;
    // Gives up altogether, even if an earlier line fitted, when the clump starts behind the end of
    // a line in its rows.
    if (clump.box.x0 >= line.right) return nullptr;
    // Among several the one with the highest top wins, whatever their order in the list.
    if (!found || line.top < blocking_of(*found).top) found = record;
  }
  return found;
}

}  // namespace zenk
