/*
 * Sorts clumps into characters of horizontal and of vertical text, finds lines and blocks for
 * each, and hands the clumps back. Both sets go through the same passes, the vertical one in
 * turned coordinates until its blocks are final. The characters hold the clumps meanwhile, so
 * these return only after the callback has seen the blocks. The map comes last, from the line
 * areas that merging the blocks has set.
 */
#include "Engine/pparse/text_lines/block_map.h"

#include <algorithm>
#include <memory>

#include "Engine/pparse/text_lines/block_building.h"
#include "Engine/pparse/text_lines/line_building.h"
#include "Engine/pparse/text_lines/line_merging.h"
#include "Engine/pparse/text_lines/text_line_views.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

constexpr i32 MIN_CHARACTERS = 5;  // in one direction, for text to have lines

void find_blocks(DLIST<CLUMP>& clumps, CL_SET& page, CL_SET& turned) {
  for (CL_SET* set : {&page, &turned}) {
    build_lines(*set);
    drop_tiny_lines(*set, clumps);
    process_lines(*set);
  }
  if (clumpline_display_chars) show_clump_chars_both(page, turned);
  if (clumpline_display_lines) show_clump_lines_both("compute_block_map 1", page, turned);
  for (CL_SET* set : {&page, &turned}) create_blocks(*set);
  for (CL_SET* set : {&page, &turned}) merge_blocks(*set);
  if (clumpline_display_blocks) show_clump_blocks_both("blocks", page, turned);
  if (clumpline_display_lines) show_clump_lines_both("compute_block_map 2", page, turned);
  if (clumpline_check_blocks) show_block_overlaps(page, turned);
}

// Each character comes back as one clump.
void return_char_clumps(const CL_SET& set, DLIST<CLUMP>& clumps) {
  // Goes over the characters of the set, not those of its lines, so that clumps in no line return
  // too. Characters whose clumps were joined to another or deleted are empty and give nothing.
  for (const auto& character : set.chars) {
    CLUMP* clump = character->clumps.pop_front();
    if (!clump) continue;
    while (CLUMP* piece = character->clumps.pop_front()) clump_absorb(*clump, std::unique_ptr<CLUMP>(piece));
    clumps.append_at_end(clump);
  }
}

// Adds its bit to what is there, so a cell under text of both directions keeps both. The right and
// bottom cells are left out.
void paint(CellMap& map, const I2BOX& cells, u8 direction) {
  const I2BOX box = map.clip(cells);
  for (i32 y = box.y0; y < box.y1; ++y)
    for (i32 x = box.x0; x < box.x1; ++x) map.row(y)[x] |= direction;
}

// The first line of a block leaves out cells that it only touches from above, or from the left when it is vertical.
void paint_block(CellMap& map, const CL_BLOCK& block) {
  const bool vertical = block.flags & CL_BLOCK_VERTICAL;
  for (const CL_LINE* line : block.lines) {
    // Later lines need no rounding: they start where the one before ends. Lines at 10 to 20 and 26
    // to 36 meet at 23, so the upper stops before the cell of 23 and the lower begins with it.
    const i32 round_up = line == block.lines.front() ? CELL_SIZE - 1 : 0;
    const I2BOX& box = line->map_box;
    paint(map,
          {map.column_of(box.x0 + (vertical ? round_up : 0)), map.row_of(box.y0 + (vertical ? 0 : round_up)),
           map.column_of(box.x1), map.row_of(box.y1)},
          vertical ? CELL_VTEXT : CELL_HTEXT);
  }
}

void paint_block_map(CellMap& map, const CL_SET& page, const CL_SET& turned) {
  std::ranges::fill(map.cells(), u8{0});
  for (const CL_SET* set : {&page, &turned})
    for (const auto& block : set->blocks) paint_block(map, *block);
}

}  // namespace

void compute_block_map(DLIST<CLUMP>& clumps, const BLOCK_SEARCH& search) {
  CL_SET page, turned;
  for (CL_SET* set : {&page, &turned}) {
    set->dpi = search.dpi;
    set->page_parse = set->boxes_as_baselines = search.page_parse;
  }
  turned.turned = true;
  make_clump_chars(clumps, page, turned);
  // One direction with enough characters is enough for both to be searched; four in each are too
  // few, though they make eight.
  if (page.char_count() >= MIN_CHARACTERS || turned.char_count() >= MIN_CHARACTERS) {
    find_blocks(clumps, page, turned);
    // Must come before the callback and the painting, which both expect page coordinates; the flag
    // tells the painting which side to round.
    for (const auto& block : turned.blocks) {
      transpose_block(*block);
      block->flags |= CL_BLOCK_VERTICAL;
    }
    if (search.on_blocks) search.on_blocks(page, turned);
  }
  return_char_clumps(page, clumps);
  return_char_clumps(turned, clumps);
  // Runs without blocks as well, and then leaves the map all zero instead of with its old
  // contents.
  if (search.map) paint_block_map(*search.map, page, turned);
}

}  // namespace zenk
