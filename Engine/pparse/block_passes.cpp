#include "Engine/pparse/block_passes.h"

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/chain_outline.h"
#include "Engine/pparse/block_building.h"
#include "Engine/pparse/block_sweep.h"
#include "Engine/pparse/text_line_views.h"
#include "host/statistics.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

// Grows an area by every block that it overlaps without holding it, until there is none. `stop(area)` ends it early,
// with false.
template <class BLOCKS, class STOP>
bool close_over_blocks(const CL_SET& set, I2BOX& area, BLOCKS&& counts, STOP&& stop) {
  for (bool grown = true; grown;) {
    grown = false;
    for_each_block_in(set, area, [&](const CL_BLOCK& block) {
      if (area.contains(block.box) || !counts(block)) return true;
      area |= block.box;
      grown = true;
      return false;
    });
    if (stop(area)) return false;
  }
  return true;
}

// --- Last lines ---

// Ranks the lines by their bottoms, and those of one bottom as their blocks stand.
void rank_lines_of_blocks(CL_SET& set) {
  i32 count = 0;
  for (const auto& block : set.blocks)
    for (CL_LINE* line : block->lines) line->rank = line_rank(line->box.y1, count++);
}

// The paragraph above a line that may be its last one; null when there is none.
CL_BLOCK* paragraph_of_last_line(const CL_SET& set, const CL_LINE& line) {
  const CL_LINE* above = find_line_above(set, line);
  if (!above) return nullptr;
  const i32 height = line.box.height(), edge = height / 8;
  const bool starts_alike = std::abs(line.box.x0 - above->box.x0) <= edge;
  const bool ends_inside = line.box.x1 - edge <= above->box.x1;
  if (line.box.y0 - above->box.y1 > height || !starts_alike || !ends_inside) return nullptr;
  CL_BLOCK* paragraph = above->block;
  const bool same_height = 3 * height / 4 <= paragraph->line_height && paragraph->line_height <= 2 * height;
  return same_height && paragraph->box.width() >= set.dpi ? paragraph : nullptr;
}

// Joins a last line with the paragraph, and what stands in its row or in between.
bool join_last_line(CL_SET& set, CL_BLOCK& last, CL_BLOCK& paragraph) {
  CL_LINE& line = *last.lines.front();
  const i32 height = line.box.height(), edge = height / 8;
  const I2BOX bounds(paragraph.box.x0 - edge, paragraph.box.y0, paragraph.box.x1 + edge, line.box.y1 + height / 2);
  I2BOX area(std::min(paragraph.box.x0, line.box.x0), paragraph.box.y1, std::max(paragraph.box.x1, line.box.x1),
             line.box.y1);
  const auto any = [](const CL_BLOCK&) { return true; };
  const auto leaves_bounds = [&bounds](const I2BOX& grown) { return !bounds.contains(grown); };
  if (!close_over_blocks(set, area, any, leaves_bounds)) return false;

  area.y0 = paragraph.box.y1;
  std::vector<CL_BLOCK*> pieces;
  for_each_block_in(set, area, [&](CL_BLOCK& block) {
    if (&block != &last && &block != &paragraph) pieces.push_back(&block);
  });
  for (CL_BLOCK* piece : pieces) {
    for (CL_LINE* other : piece->lines) absorb_line(set, line, *other);
    piece->lines.clear();
    absorb_block(set, last, *piece);
  }
  absorb_block(set, paragraph, last);
  return true;
}

// --- Tall headings ---

// Small text of many characters, such as a caption beside a title.
bool is_small_text(const CL_BLOCK& block, const CL_BLOCK& heading) {
  constexpr i32 SMALLER = 4;
  constexpr f32 MANY_CHARACTERS = 5;
  const bool small = block.line_height <= 2 * heading.line_height / 3 &&
                     (block.line_size <= heading.line_size - SMALLER || heading.line_size < 1);
  return small && block_complexity(block) > MANY_CHARACTERS;
}

// The other pieces in the rows of a heading.
std::vector<const CL_BLOCK*> blocks_in_rows(const CL_SET& set, const CL_BLOCK& heading) {
  constexpr i32 FEW_LINES = 3;
  const I2BOX& box = heading.box;
  std::vector<const CL_BLOCK*> pieces;
  for_each_block_in(set, {-32767, box.y0, 32767, box.y1}, [&](const CL_BLOCK& block) {
    const bool in_rows = block.box.v_overlap(box) > block.box.height() / 2 && block.box.y1 <= box.y1 + box.height() / 5;
    if (&block != &heading && in_rows && block.line_total() < FEW_LINES && !is_small_text(block, heading))
      pieces.push_back(&block);
  });
  return pieces;
}

// Whether a piece goes on where the row, so far from x0 to x1, ends: the better they are aligned, the wider the gap may
// be.
bool continues_row(const I2BOX& piece, const I2BOX& row) {
  const i32 height = row.height();
  const i32 offset = std::min(std::abs(piece.y0 - row.y0), std::abs(piece.y1 - row.y1));
  const auto beside = [&](i32 reach) {
    return (row.x0 - reach < piece.x1 && piece.x1 < row.x0) || (row.x1 < piece.x0 && piece.x0 < row.x1 + reach);
  };
  return (offset < height / 20 && beside(height)) || (offset < height / 6 && beside(height / 4));
}

// The area of the heading that the block is part of; the block's own box when it stands alone.
I2BOX heading_row(const CL_SET& set, const CL_BLOCK& block) {
  I2BOX row = block.box;
  const std::vector<const CL_BLOCK*> pieces = blocks_in_rows(set, block);
  for (bool grown = true; grown;) {
    grown = false;
    for (const CL_BLOCK* piece : pieces) {
      if (!continues_row(piece->box, row)) continue;
      row.x0 = std::min(row.x0, piece->box.x0);
      row.x1 = std::max(row.x1, piece->box.x1);
      grown = true;
    }
  }
  return row;
}

// --- Small pieces ---

// The nearest block on one side of a box, in its rows and at most `reach` away. On the right side it may also stand
// right below.
CL_BLOCK* nearest_beside(const CL_SET& set, const CL_BLOCK& block, bool right, i32 reach) {
  const I2BOX& box = block.box;
  I2BOX area =
      right ? I2BOX(box.x1, box.y0, box.x1 + reach + 1, box.y1 + 1) : I2BOX(box.x0 - reach - 1, box.y0, box.x0, box.y1);
  CL_BLOCK* nearest = nullptr;
  for_each_block_in(set, area, [&](CL_BLOCK& other) {
    const i32 gap = right ? other.box.x0 - box.x1 : box.x0 - other.box.x1;
    if (&other == &block || gap < 0 || gap > reach) return;
    if (nearest && gap >= (right ? nearest->box.x0 - box.x1 : box.x0 - nearest->box.x1)) return;
    nearest = &other;
  });
  return nearest;
}

// The line of a block in whose rows a box lies, or the nearest one.
CL_LINE& line_at(const CL_BLOCK& block, const I2BOX& box) {
  return **std::ranges::max_element(block.lines, {}, [&box](const CL_LINE* line) { return line->box.v_overlap(box); });
}

// --- Dirt ---

// Ends the clumps of a character, and leaves their outlines to whoever wants them.
void delete_character(CL_CHAR& character) {
  for (const CLUMP* clump : character.clumps)
    for (POLY_STEP* outline : clump->outlines) poly_set_flag(*outline, POLY_CLUMP, false);
  character.clumps.delete_all();
}

// One of the two margins of a block. Positions along it are counted inwards, so that both sides read alike.
struct MARGIN {
  bool right;
  i32 at = 0;
  i32 near = 0;  // lines that start less than this away are aligned

  i32 outer(const I2BOX& box) const { return right ? -box.x1 : box.x0; }
  i32 inner(const I2BOX& box) const { return right ? -box.x0 : box.x1; }
  i32 depth(const CL_LINE& line) const { return outer(line.box) - at; }

  // The first character of a line from this side, and the one behind another; null at the end.
  CL_CHAR* first(const CL_LINE& line) const { return right ? line.chars.back() : line.chars.front(); }
  CL_CHAR* behind(const CL_LINE& line, const CL_CHAR* at) const {
    return right ? line.chars.get_prev(at) : line.chars.get_next(at);
  }

  // How many characters of a line lie outside: one or two before one that starts at the margin; 0 when it is otherwise.
  i32 outside(const CL_LINE& line) const {
    constexpr i32 MIN_CHARACTERS = 3, MAX_OUTSIDE = 2;
    if (line.chars.size() < MIN_CHARACTERS) return 0;
    i32 count = 0;
    const CL_CHAR *last_outside = nullptr, *at = first(line);
    for (; at && outer(at->box) + inner(at->box) <= 2 * this->at; at = behind(line, at)) {
      if (++count > MAX_OUTSIDE) return 0;
      last_outside = at;
    }
    if (count == 0 || !at) return 0;
    const bool starts_at_margin = outer(at->box) > this->at - near / 2;
    const bool clear_of_text = inner(last_outside->box) < this->at + near / 2;
    return starts_at_margin && clear_of_text ? count : 0;
  }
};

MARGIN find_margin(const CL_BLOCK& block, bool right) {
  MARGIN margin{.right = right, .near = block.line_height / 2};
  CMean edges;
  for (const CL_LINE* line : block.lines) edges.Add(margin.outer(line->box));
  margin.at = edges.Get(10, 2, 10, 2);
  return margin;
}

// Cuts off what sticks out of a margin that most lines keep. Whether there was anything.
bool trim_margin(CL_SET& set, const CL_BLOCK& block, const MARGIN& margin) {
  const i32 lines = block.line_total();
  std::vector<CL_LINE*> protruding;
  i32 aligned = 0;
  for (CL_LINE* line : block.lines) {
    aligned += std::abs(margin.depth(*line)) < margin.near;
    if (margin.depth(*line) < -margin.near) protruding.push_back(line);
  }
  if (aligned <= 3 * lines / 4 || static_cast<i32>(protruding.size()) > lines / 5) return false;
  bool trimmed = false;
  for (CL_LINE* line : protruding) {
    const i32 outside = margin.outside(*line);
    if (outside == 0) continue;
    trimmed = true;
    for (i32 i = 0; i < outside; ++i) {
      CL_CHAR& character = *margin.first(*line);
      line->chars.remove(&character);
      if (!margin.right) delete_character(character);  // what follows a line may be text: its clumps go back
    }
    I2BOX box = line->box;
    if (margin.right) {
      box.x1 = line->chars.back()->box.x1;
    } else {
      box.x0 = line->chars.front()->box.x0;
    }
    line_set_box(set, *line, box);
  }
  return trimmed;
}

}  // namespace

i32 merge_justified_last_lines(CL_SET& set) {
  rank_lines_of_blocks(set);
  i32 joined = 0;
  for (i32 i = 0; i < set.block_count(); ++i) {
    CL_BLOCK& block = set.block(i);
    if (block.merged() || block.line_total() != 1) continue;
    CL_BLOCK* paragraph = paragraph_of_last_line(set, *block.lines.front());
    joined += paragraph && join_last_line(set, block, *paragraph);
  }
  if (joined == 0) return 0;
  compact_blocks(set);
  if (clumpline_display_merge_justified_last) show_clump_blocks("merge_justified_last_lines", set);
  return joined;
}

void merge_row_blocks(CL_SET& set) {
  constexpr i32 TALL = 60;  // pixels
  BlockSweep sweep(set);
  bool joined = false;
  while (CL_BLOCK* block = sweep.next()) {
    if (block->line_total() > 1 || block->line_height < TALL) {
      sweep.failed(*block, {});
      continue;
    }
    const i32 height = block->box.height();
    I2BOX area = heading_row(set, *block);
    bool is_heading = area != block->box;
    const auto reaches_in = [&area](const CL_BLOCK& other) {
      return std::ranges::any_of(other.lines, [&area](const CL_LINE* line) { return line->box.overlaps(area); });
    };
    const auto too_high = [height](const I2BOX& grown) { return grown.height() > 2 * height; };
    is_heading = is_heading && close_over_blocks(set, area, reaches_in, too_high);
    std::vector<CL_BLOCK*> pieces;
    if (is_heading)
      for_each_block_in(set, area, [&](CL_BLOCK& other) {
        if (&other == block || !area.contains(other.box)) return true;
        pieces.push_back(&other);
        is_heading = !is_small_text(other, *block);
        return is_heading;
      });
    if (!is_heading || pieces.empty()) {
      area.outset(height, height);
      sweep.failed(*block, area);
      continue;
    }
    for (CL_BLOCK* piece : pieces) absorb_block(set, *block, *piece);
    sweep.joined(block->box);
    joined = true;
  }
  if (joined) compact_blocks(set);
}

i32 merge_small_block_rows(CL_SET& set) {
  constexpr i32 LOW = 41;  // pixels
  i32 joined = 0;
  for (i32 i = 0; i < set.block_count(); ++i) {
    CL_BLOCK& block = set.block(i);
    if (block.merged() || block.line_total() != 1 || block.line_height >= LOW) continue;
    const i32 height = block.box.height();
    std::vector<CL_BLOCK*> chain;
    for (const bool right : {false, true}) {
      const CL_BLOCK* at = &block;
      while (CL_BLOCK* next = nearest_beside(set, *at, right, height)) {
        if (next->line_total() > 1 || next->box.height() > 2 * height) break;
        chain.push_back(next);
        at = next;
      }
    }
    if (chain.empty()) continue;
    CL_LINE& line = *block.lines.front();
    for (CL_BLOCK* piece : chain) {
      for (CL_LINE* other : piece->lines) absorb_line(set, line, *other);
      piece->lines.clear();
      block_set_merged(set, *piece);
    }
    block_set_box(set, block, line.box);
    refresh_block(set, block);
    ++joined;
  }
  if (joined == 0) return 0;
  compact_blocks(set);
  if (clumpline_display_merge_smallblocks) show_clump_blocks("merge_small_block_rows", set);
  return joined;
}

i32 absorb_small_blocks_inside(CL_SET& set) {
  i32 joined = 0;
  for (i32 i = 0; i < set.block_count(); ++i) {
    CL_BLOCK& block = set.block(i);
    if (block.merged()) continue;
    for_each_block_in(set, block.box, [&](CL_BLOCK& other) {
      const bool small = other.line_total() < 2 && other.box.height() <= block.box.height() / 2 &&
                         other.box.width() <= block.box.width() / 2;
      if (&other == &block || !small) return;
      for (CL_LINE* line : other.lines) absorb_line(set, line_at(block, line->box), *line);
      other.lines.clear();
      block_set_merged(set, other);
      ++joined;
    });
  }
  if (joined > 0) compact_blocks(set);
  return joined;
}

void trim_block_margins(CL_SET& set) {
  constexpr i32 MIN_LINES = 5;
  for (const auto& block : set.blocks) {
    if (block->line_total() < MIN_LINES) continue;
    const MARGIN left = find_margin(*block, false), right = find_margin(*block, true);
    const bool trimmed_left = trim_margin(set, *block, left);
    const bool trimmed_right = trim_margin(set, *block, right);
    if (!trimmed_left && !trimmed_right) continue;
    I2BOX box;
    for (const CL_LINE* line : block->lines) box |= line->box;
    block_set_box(set, *block, {box.x0, block->box.y0, box.x1, block->box.y1});
  }
}

void drop_flat_blocks(CL_SET& set) {
  constexpr i32 MIN_HEIGHT = 4;  // pixels
  for (const auto& block : set.blocks) {
    if (block->box.height() >= MIN_HEIGHT) continue;
    for (CL_LINE* line : block->lines) {
      for (CL_CHAR* character : line->chars) delete_character(*character);
      line_set_merged(set, *line);
    }
    block->lines.clear();
    block->flags |= CL_BLOCK_MERGED;
  }
  compact_blocks(set);
}

f32 block_complexity(const CL_BLOCK& block) {
  f32 sum = 0;
  for (const CL_LINE* line : block.lines)
    for (const CL_CHAR* character : line->chars) {
      i32 perimeter = 0;  // of the whole character, in whole pixels
      for (const CLUMP* clump : character->clumps) {
        for (const POLY_STEP* outline : clump->outlines)
          perimeter = static_cast<i32>(static_cast<f32>(perimeter) + outline_perimeter_with_holes(*outline));
        sum += 0.5f * static_cast<f32>(perimeter) / static_cast<f32>(clump->box.height() + clump->box.width());
      }
    }
  return sum;
}

}  // namespace zenk
