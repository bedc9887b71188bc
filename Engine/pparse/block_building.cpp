/*
 * Gathers text lines into blocks and then joins blocks that belong to one paragraph. Lines are
 * taken from the top and either continue the one block above them or start their own; each block
 * then has its side-by-side lines folded into rows and its mean size, height and gap measured,
 * which the merges compare. The set holds the lines, the blocks and the indexes over their boxes,
 * so a change to a block's box must go through the set. A merged block stays in the list, flagged,
 * until the blocks are compacted, which keeps places valid during a pass.
 */
#include "Engine/pparse/block_building.h"

#include <algorithm>
#include <cstdlib>

#include "Engine/pparse/block_passes.h"
#include "Engine/pparse/block_sweep.h"
#include "Engine/pparse/line_reference_rows.h"
#include "Engine/pparse/text_line_views.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

constexpr i32 EVEN_GAP = 6;  // pixels by which the gaps of an evenly spaced paragraph stay below

bool share_columns(const I2BOX& a, const I2BOX& b) { return a.h_overlap(b) > 0; }
I2BOX united(I2BOX a, const I2BOX& b) { return a |= b; }

// Texts of one size differ by less than this.
i32 size_tolerance(i32 size) {
  // The inner maximum guards against a divisor of 0, the outer one gives small sizes a least
  // tolerance. With a divisor of 10 and a threshold of 3, size 50 gives 5 and size 20 gives 3.
  return std::max<i32>(size / std::max<i32>(clumpline_linesize_div, 1), clumpline_linesize_thr);
}

// --- First blocks ---

// Puts the lines into blocks from the top. Blocks stand roughly by their bottoms: one that has just taken a line goes
// to the end, where the next lines look first.
class BlockBuilder {
 public:
  explicit BlockBuilder(CL_SET& set) : set_(set), blocks_(set.blocks) {}

  // Lines must come in the order of their tops, as the search for a block above looks only at
  // blocks made from earlier lines.
  void add(CL_LINE& line) {
    const std::size_t near = first_near(line);
    const std::size_t above = only_block_above(line, near);
    if (above < blocks_.size() && continues(line, above, near)) {
      join(line, above);
    } else {
      start(line);
    }
  }

 private:
  // The first block that ends less than two line heights above the line.
  std::size_t first_near(const CL_LINE& line) const {
    // A line with top 100 and height 20 looks from y = 60 down, which keeps the search short on
    // long pages.
    const i32 y = line.box.y0 - 2 * line.box.height();
    return static_cast<std::size_t>(first_below(set_.block_count(), y, [this](i32 i) { return set_.block(i).box.y1; }));
  }

  // The block at the foot of the line's columns, when there is just one.
  std::size_t only_block_above(const CL_LINE& line, std::size_t near) {
    feet_.clear();
    for (std::size_t i = near; i < blocks_.size(); ++i) {
      const I2BOX& box = blocks_[i]->box;
      if (!share_columns(box, line.box)) continue;
      // A later block in the same columns replaces the earlier foot, so what is left is the last
      // block of each column. Two feet mean that the line spans two columns, and it then starts a
      // block of its own.
      std::erase_if(feet_, [&](std::size_t foot) { return share_columns(blocks_[foot]->box, box); });
      feet_.push_back(i);
    }
    // The size of the list stands for "none"; the caller tests for it.
    return feet_.size() == 1 ? feet_[0] : blocks_.size();
  }

  bool continues(const CL_LINE& line, std::size_t above, std::size_t near) const {
    constexpr i32 LOW_LINE = 10, MIN_WIDTH = 150;  // pixels
    const CL_BLOCK& block = *blocks_[above];
    const i32 height = line.box.height();
    // The block may fall short of the line by less than half a line height on either side; a line
    // that reaches out further is not its continuation.
    const bool spans_line = block.box.x0 < line.box.x0 + height / 2 && block.box.x1 > line.box.x1 - height / 2;
    const bool same_size = std::abs(block.line_size - line.size_unit) < size_tolerance(line.size_unit);
    const I2BOX both = united(block.box, line.box);
    // Lines lower than 10 pixels skip the comparison of sizes. Anything narrower than 150 pixels
    // together is left for the later merges.
    if (!spans_line || (height >= LOW_LINE && !same_size) || both.width() < MIN_WIDTH) return false;
    // The joined box must not cover a third block, or blocks would come to lie over each other.
    for (std::size_t i = near; i < blocks_.size(); ++i)
      if (i != above && blocks_[i]->box.overlaps(both)) return false;
    bool is_free = true;  // of lines that are still to come, but for those upon the line itself
    for_each_line_in(set_, both, [&](const CL_LINE& later) {
      is_free = later.place <= line.place || later.box.overlaps(line.box);
      return is_free;
    });
    return is_free;
  }

  // The block's line_size stays that of its first line, so each new line is compared with that one
  // until the block is measured.
  void join(CL_LINE& line, std::size_t above) {
    CL_BLOCK& block = *blocks_[above];
    line.block = &block;
    block.lines.push_back(&line);
    block.box |= line.box;
    const auto at = blocks_.begin() + static_cast<std::ptrdiff_t>(above);
    // Moves the block to the end and keeps the others in order. Indices from `above` on are void
    // after this.
    std::rotate(at, at + 1, blocks_.end());
  }

  void start(CL_LINE& line) {
    auto block = std::make_unique<CL_BLOCK>();
    line.block = block.get();
    block->lines.push_back(&line);
    block->box = line.box;
    block->line_size = line.size_unit;
    // Goes back over blocks that end lower than the line, to keep the order by bottoms. Pointers
    // to blocks survive the insertion, as the list owns them through unique_ptr.
    auto at = blocks_.end();
    while (at != blocks_.begin() && (*(at - 1))->box.y1 > line.box.y1) --at;
    blocks_.insert(at, std::move(block));
  }

  CL_SET& set_;
  std::vector<std::unique_ptr<CL_BLOCK>>& blocks_;
  std::vector<std::size_t> feet_;
};

// --- One block ---

void sort_by_top(std::vector<CL_LINE*>& lines) {
  std::ranges::stable_sort(lines, {}, [](const CL_LINE* line) { return line->box.y0; });
}

// Joins what stands side by side: a line that starts in the upper two thirds of the row above belongs to it.
void fold_rows(CL_SET& set, CL_BLOCK& block) {
  // Needs the lines sorted by their tops, since each is compared only with the latest row.
  std::vector<CL_LINE*> rows;
  i32 row_bottom = 0;
  bool folded = false;
  const auto finish_row = [&] {
    // The baselines are worked out once, when the row has all its pieces.
    if (folded) line_baselines(set, *rows.back());
    folded = false;
  };
  for (CL_LINE* line : block.lines) {
    const i32 bottom = line->box.y1;
    // With the row's bottom at 130, a line of height 30 and top 105 joins it (115), one with top
    // 125 starts a new row (135).
    if (rows.empty() || line->box.y0 + line->box.height() / 3 > row_bottom) {
      if (!rows.empty()) finish_row();
      rows.push_back(line);
      row_bottom = bottom;
    } else {
      absorb_line(set, *rows.back(), *line);
      folded = true;
      row_bottom = std::max(row_bottom, bottom);
    }
  }
  if (!rows.empty()) finish_row();
  block.lines.swap(rows);
}

// Means are weighted by width, so that a short last line counts little: heights 20 and 24 at
// widths 100 and 300 give 23. Gaps are weighted by the common width and may be negative where rows
// overlap. A block of one row gets a gap of 0.
void measure(CL_BLOCK& block) {
  const auto mean = [](i64 sum, i64 weight) { return weight > 0 ? static_cast<i32>((sum + weight / 2) / weight) : 0; };
  i64 width = 0, sizes = 0, heights = 0, gaps = 0, common = 0;
  const CL_LINE* above = nullptr;
  for (CL_LINE* line : block.lines) {
    const I2BOX& box = line->box;
    width += box.width();
    sizes += static_cast<i64>(line_size_unit(*line)) * box.width();
    heights += static_cast<i64>(box.height()) * box.width();
    const i32 overlap = above ? box.h_overlap(above->box) : 0;
    if (overlap > 0) {
      gaps += static_cast<i64>(box.y0 - above->box.y1) * overlap;
      common += overlap;
    }
    above = line;
  }
  block.line_size = mean(sizes, width);
  block.line_height = mean(heights, width);
  block.line_gap = mean(gaps, common);
}

// --- The block map ---

// Neighbouring lines share the gap between them, and each reaches as far to the sides as the ones above and below it.
void set_map_boxes(const CL_BLOCK& block) {
  CL_LINE *above = nullptr, *second_above = nullptr;
  for (CL_LINE* line : block.lines) {
    line->map_box = line->box;
    if (above) {
      I2BOX& map_box = above->map_box;
      // A bottom at 100 and a next top at 110 both move to 105.
      map_box.y1 = line->map_box.y0 = clamp_i16((map_box.y1 + line->box.y0) / 2);
      if (second_above) {
        // The second line above has already been widened, so a wide line's reach is passed down
        // from row to row, but up by just one. The first and last rows keep their own sides.
        map_box.x0 = std::min({map_box.x0, second_above->map_box.x0, line->box.x0});
        map_box.x1 = std::max({map_box.x1, second_above->map_box.x1, line->box.x1});
      }
    }
    second_above = above;
    above = line;
  }
}

// --- Small blocks above a paragraph ---

// What may belong to the head of a paragraph: it lies above, within the paragraph's columns.
struct HEAD_SEARCH {
  // The order of the members matters: half and area are computed from those before them. With a
  // line height of 40 and a gap of 10 the area goes from 70 above the paragraph's top to 20 below
  // it, and 20 out on each side.
  CL_SET& set;
  const CL_BLOCK& block;
  const i32 height = block.line_height;
  const i32 half = height / 2;
  // The paragraph's columns, from its first row up. All that a search looks at.
  I2BOX area{block.box.x0 - half, block.box.y0 - 3 * height / 2 - block.line_gap, block.box.x1 + half,
             block.box.y0 + half};

  bool holds(const CL_BLOCK& other) const {
    const I2BOX& box = other.box;
    return &other != &block && box.x0 >= area.x0 && box.x1 <= area.x1 && box.y1 <= area.y1;
  }

  // The blocks of the lowest row, in their order.
  std::vector<CL_BLOCK*> lowest_row() {
    // Lower than any real top, so it still stands there when nothing was found.
    i32 top = -32768;
    for_each_block_in(set, area, [&](const CL_BLOCK& other) {
      if (holds(other)) top = std::max<i32>(top, other.box.y0);
    });
    std::vector<CL_BLOCK*> row;
    if (top == -32768) return row;
    // Narrows the second search to the row, or raises the edge if the row begins above the area.
    // This changes the member, so a caller that needs the first area must copy it before.
    area.y0 = clamp_i16(top - 1);
    for_each_block_in(set, area, [&](CL_BLOCK& other) {
      // A larger block of the row is left out here, and then makes is_head fail because it is
      // counted there.
      if (holds(other) && is_small(other)) row.push_back(&other);
    });
    return row;
  }

  bool is_small(const CL_BLOCK& other) const {
    constexpr i32 FEW_LINES = 3;
    const i32 tolerance = size_tolerance(block.line_size), difference = other.line_size - block.line_size;
    // Open at the upper end: with a tolerance of 4 a size smaller by 4 passes, one larger by 4
    // does not.
    const bool same_size = -tolerance <= difference && difference < tolerance;
    const bool flat = other.box.height() < height / 2;
    const bool tiny = other.box.height() < height && other.box.width() < height;
    return other.line_total() < FEW_LINES && (same_size || flat || tiny);
  }

  // Nothing else may stand between the paragraph and its head, and none of the head's pieces may lie below a wider one.
  bool is_head(const std::vector<CL_BLOCK*>& row, const I2BOX& with_edge) const {
    for (std::size_t i = 0; i < row.size(); ++i)
      for (std::size_t k = i + 1; k < row.size(); ++k)
        if (row[k]->box.x0 < row[i]->box.x0 && row[k]->box.x1 > row[i]->box.x1) return false;
    // Compares numbers only: any block in the box beyond the pieces, such as one too large to be a
    // piece, makes the two differ.
    std::size_t inside = 0;
    for_each_block_in(set, with_edge, [&](const CL_BLOCK& other) { inside += &other != &block; });
    return inside == row.size();
  }
};

}  // namespace

void create_blocks(CL_SET& set) {
  if (clline_display_createblocks) show_clump_lines("create_blocks", set);
  std::ranges::stable_sort(set.lines, {}, [](const auto& line) { return line->box.y0; });
  index_lines(set);
  lines_size_units(set);
  BlockBuilder blocks(set);
  for (const auto& line : set.lines) blocks.add(*line);
  // The builder has moved and inserted blocks, so their index is made anew before they are
  // refreshed.
  index_blocks(set);
  for (const auto& block : set.blocks) refresh_block(set, *block);
  compact_blocks(set);
  if (clline_display_createblocks) show_clump_blocks("create_blocks", set);
}

// Rows have to be folded first; otherwise pieces side by side would count as lines of their own
// and distort the size and gap.
void refresh_block(CL_SET& set, CL_BLOCK& block) {
  fold_rows(set, block);
  measure(block);
}

// The absorbed block gives up its lines and is only flagged, so that places stay valid for a
// caller's loop. The lines are sorted again because folding relies on their order.
void absorb_block(CL_SET& set, CL_BLOCK& block, CL_BLOCK& absorbed) {
  for (CL_LINE* line : absorbed.lines) line->block = &block;
  block.lines.insert(block.lines.end(), absorbed.lines.begin(), absorbed.lines.end());
  absorbed.lines.clear();
  block_set_merged(set, absorbed);
  block_set_box(set, block, united(block.box, absorbed.box));
  sort_by_top(block.lines);
  refresh_block(set, block);
}

// Destroys the merged blocks and sorts the rest: places and pointers to merged blocks must not be
// used after it.
void compact_blocks(CL_SET& set) {
  std::erase_if(set.blocks, [](const auto& block) { return block->merged(); });
  sort_blocks_by_bottom(set);
  compact_lines(set);
}

void sort_blocks_by_bottom(CL_SET& set) {
  std::ranges::stable_sort(set.blocks, {}, [](const auto& block) { return block->box.y1; });
  index_blocks(set);
}

// Joining upwards is repeated until it finds nothing more, and only then are blocks side by side
// tried, as each join changes the sizes and gaps that the other steps compare.
void merge_blocks(CL_SET& set) {
  for (;;) {
    i32 joined = merge_small_blocks_above(set);
    joined += merge_block_above(set);
    joined += merge_justified_last_lines(set);
    if (joined > 0) {
      if (set.page_parse) trim_block_margins(set);
      continue;
    }
    merge_row_blocks(set);
    joined = merge_small_block_rows(set);
    joined += absorb_small_blocks_inside(set);
    if (set.page_parse) drop_flat_blocks(set);
    if (joined == 0) break;
  }
  // Comes last, since the map boxes depend on the final rows of each block.
  for (const auto& block : set.blocks) set_map_boxes(*block);
}

i32 merge_block_above(CL_SET& set) {
  i32 joined = 0;
  for (i32 i = 0; i < set.block_count(); ++i) {
    CL_BLOCK& block = set.block(i);
    if (block.merged() || block.line_total() < 2) continue;
    // The lowest of those that end above it in its columns.
    const i32 place = set.block_boxes.previous(i - 1, {block.box.x0, -32767, block.box.x1, 32767});
    if (place < 0) continue;
    CL_BLOCK& above = set.block(place);
    const i32 gap = block.box.y0 - above.box.y1;
    const bool same_size = std::abs(above.line_size - block.line_size) < size_tolerance(block.line_size);
    // A single row above has no gap of its own to compare, which its 0 stands for.
    const bool same_gap = above.line_gap == 0 || std::abs(block.line_gap - above.line_gap) < EVEN_GAP;
    // The space between the blocks must match the gap within the lower one: with a line gap of 10,
    // a space of 14 is joined and one of 16 is not.
    if (!same_size || !same_gap || std::abs(gap - block.line_gap) >= EVEN_GAP) continue;
    bool is_free = true;
    for_each_block_in(set, united(block.box, above.box), [&](const CL_BLOCK& other) {
      is_free = &other == &block || &other == &above;
      return is_free;
    });
    if (!is_free) continue;
    // The lower block takes the upper one and keeps its place, so a block further down can take
    // both in the same pass.
    absorb_block(set, block, above);
    ++joined;
  }
  if (joined == 0) return 0;
  // Only after the loop, as compacting shifts the places it runs over.
  compact_blocks(set);
  if (clumpline_display_merge_2blocks) show_clump_blocks("merge_block_above", set);
  return joined;
}

i32 merge_small_blocks_above(CL_SET& set) {
  constexpr i32 MIN_LINES = 4;
  i32 joined = 0;
  BlockSweep sweep(set);
  while (CL_BLOCK* block = sweep.next()) {
    if (block->line_total() < MIN_LINES) {
      sweep.failed(*block, {});
      continue;
    }
    HEAD_SEARCH search{set, *block};
    // Copied before the search changes its area. Together with the later area and the head it
    // covers all that the decision rested on, which the sweep is told when the join fails.
    I2BOX looked_at = search.area;
    const std::vector<CL_BLOCK*> row = search.lowest_row();
    // A box without height along the paragraph's upper edge. United with the pieces it spans the
    // space between them and the paragraph, so anything standing there is found.
    I2BOX head(block->box.x0, block->box.y0, block->box.x1, block->box.y0);
    for (const CL_BLOCK* piece : row) head |= piece->box;
    looked_at |= search.area;
    looked_at |= head;
    if (row.empty() || !search.is_head(row, head)) {
      sweep.failed(*block, looked_at);
      continue;
    }
    // All pieces are taken before the block is sorted and refreshed, so its rows are folded once
    // and pieces side by side become one row.
    for (CL_BLOCK* piece : row) {
      block_set_merged(set, *piece);
      for (CL_LINE* line : piece->lines) line->block = block;
      block->lines.insert(block->lines.end(), piece->lines.begin(), piece->lines.end());
    }
    block_set_box(set, *block, united(block->box, head));
    sort_by_top(block->lines);
    refresh_block(set, *block);
    sweep.joined(block->box);
    ++joined;
  }
  if (joined == 0) return 0;
  compact_blocks(set);
  if (clumpline_display_merge_blocks) show_clump_blocks("merge_small_blocks_above", set);
  return joined;
}

}  // namespace zenk
