#include "Engine/pparse/text_lines/block_passes.h"

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/records/chain_outline.h"
#include "Engine/pparse/text_lines/block_building.h"
#include "Engine/pparse/text_lines/text_line_views.h"
#include "host/base/statistics.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

// --- Last lines ---

// The paragraph above a line that may be its last one; null when there is none.
CL_BLOCK* paragraph_of_last_line(const CL_SET& set, const CL_LINE& line) {
  const I2BOX& box = line.box;
  const i32 height = box.height(), edge = height / 8;
  const CL_LINE* above = find_line_above(set, line, height);
  set.block_map.look_at({box.x0, box.y0 - height - 1, box.x1, box.y1});
  if (!above) return nullptr;
  const bool starts_alike = std::abs(box.x0 - above->box.x0) <= edge;
  const bool ends_inside = box.x1 - edge <= above->box.x1;
  if (!starts_alike || !ends_inside) return nullptr;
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
  const auto stays_in_bounds = [&bounds](const I2BOX& grown) { return bounds.contains(grown); };
  if (!set.block_map.close(
          area, [](const CL_BLOCK&) { return true; }, stays_in_bounds))
    return false;

  area.y0 = paragraph.box.y1;
  const std::vector<CL_BLOCK*> pieces =
      set.block_map.all(area, [&](const CL_BLOCK& block) { return &block != &last && &block != &paragraph; });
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
I2BOX heading_row(const CL_SET& set, const CL_BLOCK& heading) {
  constexpr i32 FEW_LINES = 3;
  const I2BOX& box = heading.box;
  const i32 height = box.height();
  I2BOX row = box;
  const auto goes_on = [&](const CL_BLOCK& piece) {
    const bool in_rows = piece.box.v_overlap(box) > piece.box.height() / 2 && piece.box.y1 <= box.y1 + height / 5;
    return &piece != &heading && in_rows && piece.line_total() < FEW_LINES && continues_row(piece.box, row) &&
           !is_small_text(piece, heading);
  };
  while (const CL_BLOCK* piece = set.block_map.first({row.x0 - height, row.y0, row.x1 + height, row.y1}, goes_on)) {
    row.x0 = std::min(row.x0, piece->box.x0);
    row.x1 = std::max(row.x1, piece->box.x1);
  }
  return row;
}

// --- Small pieces ---

// The nearest block on one side of a box, in its rows and at most `reach` away. On the right side it may also stand
// right below.
CL_BLOCK* nearest_beside(const CL_SET& set, const CL_BLOCK& block, bool right, i32 reach) {
  const I2BOX& box = block.box;
  return right ? set.block_map.nearest<Side::left>({box.x1, box.y0, box.x1 + reach + 1, box.y1 + 1},
                                                   [&box](const CL_BLOCK& other) { return other.box.x0 >= box.x1; })
               : set.block_map.nearest<Side::right>({box.x0 - reach - 1, box.y0, box.x0, box.y1},
                                                    [&box](const CL_BLOCK& other) { return other.box.x1 <= box.x0; });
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
    set.line_map.set_box(*line, box);
  }
  return trimmed;
}

}  // namespace

i32 merge_justified_last_lines(CL_SET& set) {
  return join_blocks(set, "merge_justified_last_lines", clumpline_display_merge_justified_last,
                     [&set](CL_BLOCK& block) {
                       if (block.line_total() != 1) return false;
                       CL_BLOCK* paragraph = paragraph_of_last_line(set, *block.lines.front());
                       return paragraph && join_last_line(set, block, *paragraph);
                     });
}

void merge_row_blocks(CL_SET& set) {
  constexpr i32 TALL = 60;  // pixels
  const auto join = [&set](CL_BLOCK& block) {
    if (block.line_total() > 1 || block.line_height < TALL) return false;
    const i32 height = block.box.height();
    I2BOX area = heading_row(set, block);
    if (area == block.box) return false;
    const auto reaches_in = [&area](const CL_BLOCK& other) {
      return std::ranges::any_of(other.lines, [&area](const CL_LINE* line) { return line->box.overlaps(area); });
    };
    const auto is_low = [height](const I2BOX& grown) { return grown.height() <= 2 * height; };
    if (!set.block_map.close(area, reaches_in, is_low)) return false;
    const std::vector<CL_BLOCK*> pieces =
        set.block_map.all(area, [&](const CL_BLOCK& other) { return &other != &block && area.contains(other.box); });
    const auto is_small = [&block](const CL_BLOCK* piece) { return is_small_text(*piece, block); };
    if (pieces.empty() || std::ranges::any_of(pieces, is_small)) return false;
    absorb_blocks(set, block, pieces);
    return true;
  };
  join_blocks(set, "merge_row_blocks", clumpline_display_blocks, join, JoinAgenda::Order::from_first);
}

i32 merge_small_block_rows(CL_SET& set) {
  return join_blocks(set, "merge_small_block_rows", clumpline_display_merge_smallblocks, [&set](CL_BLOCK& block) {
    constexpr i32 LOW = 41;  // pixels
    if (block.line_total() != 1 || block.line_height >= LOW) return false;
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
    if (chain.empty()) return false;
    CL_LINE& line = *block.lines.front();
    for (CL_BLOCK* piece : chain) {
      for (CL_LINE* other : piece->lines) absorb_line(set, line, *other);
      piece->lines.clear();
    }
    set.block_map.set_box(block, line.box);
    absorb_blocks(set, block, chain);
    return true;
  });
}

i32 absorb_small_blocks_inside(CL_SET& set) {
  return set.block_map.run("absorb_small_blocks_inside", [&set](CL_BLOCK& block) {
    const std::vector<CL_BLOCK*> small = set.block_map.all(block.box, [&block](const CL_BLOCK& other) {
      return &other != &block && other.line_total() < 2 && other.box.height() <= block.box.height() / 2 &&
             other.box.width() <= block.box.width() / 2;
    });
    for (CL_BLOCK* other : small) {
      for (CL_LINE* line : other->lines) {
        CL_LINE& taker = line_at(block, line->box);
        absorb_line(set, taker, *line);
        set.block_map.changed(taker.box);
      }
      other->lines.clear();
      set.block_map.set_merged(*other);
      set.block_map.absorbed(*other, block);
    }
    if (!small.empty()) set.block_map.changed(block);
    return static_cast<i32>(small.size());
  });
}

void trim_block_margins(CL_SET& set) {
  set.block_map.run("trim_block_margins", [&set](CL_BLOCK& block) {
    constexpr i32 MIN_LINES = 5;
    if (block.line_total() < MIN_LINES) return false;
    const MARGIN left = find_margin(block, false), right = find_margin(block, true);
    const bool trimmed_left = trim_margin(set, block, left);
    const bool trimmed_right = trim_margin(set, block, right);
    if (!trimmed_left && !trimmed_right) return false;
    I2BOX box;
    for (const CL_LINE* line : block.lines) box |= line->box;
    set.block_map.changed(block.box);
    set.block_map.set_box(block, {box.x0, block.box.y0, box.x1, block.box.y1});
    set.block_map.changed(block);
    return true;
  });
}

void drop_flat_blocks(CL_SET& set) {
  set.block_map.run("drop_flat_blocks", [&set](CL_BLOCK& block) {
    constexpr i32 MIN_HEIGHT = 4;  // pixels
    if (block.box.height() >= MIN_HEIGHT) return false;
    for (CL_LINE* line : block.lines) {
      for (CL_CHAR* character : line->chars) delete_character(*character);
      set.line_map.set_merged(*line);
    }
    block.lines.clear();
    set.block_map.set_merged(block);
    set.block_map.changed(block.box);
    return true;
  });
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
