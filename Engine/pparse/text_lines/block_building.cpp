#include "Engine/pparse/text_lines/block_building.h"

#include <algorithm>
#include <cstdlib>
#include <ranges>

#include "Engine/pparse/text_lines/block_passes.h"
#include "Engine/pparse/text_lines/line_reference_rows.h"
#include "Engine/pparse/text_lines/text_line_views.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

constexpr i32 EVEN_GAP = 6;  // pixels by which the gaps of an evenly spaced paragraph stay below

bool share_columns(const I2BOX& a, const I2BOX& b) { return a.h_overlap(b) > 0; }
I2BOX united(I2BOX a, const I2BOX& b) { return a |= b; }

// Texts of one size differ by less than this.
i32 size_tolerance(i32 size) {
  return std::max<i32>(size / std::max<i32>(clumpline_linesize_div, 1), clumpline_linesize_thr);
}

// --- First blocks ---

// Puts the lines into blocks from the top.
class BlockBuilder {
 public:
  explicit BlockBuilder(CL_SET& set) : set_(set), blocks_(set.lines.size()), boxes_(set.line_map.boxes()) {
    boxes_.empty_all();  // each block stands at the place of its first line
  }

  void add(CL_LINE& line) {
    const std::vector<i32> near = blocks_near(line);
    i32 place = only_foot(near);
    if (place < 0 || !continues(line, place)) {
      place = line.place;
      blocks_[static_cast<u32>(place)] = std::make_unique<CL_BLOCK>();
      block(place).line_size = line_size_unit(line);
    }
    line.block = &block(place);
    block(place).lines.push_back(&line);
    block(place).box |= line.box;
    block(place).rank = rank_at(block(place).box.y1, ++newest_);
    boxes_.set(place, block(place).box);
  }

  void finish() {
    std::erase(blocks_, nullptr);
    std::ranges::sort(blocks_, {}, [](const auto& block) { return block->rank; });
    set_.blocks = std::move(blocks_);
    set_.block_map.assign(set_.blocks);
  }

 private:
  CL_BLOCK& block(i32 place) const { return *blocks_[static_cast<u32>(place)]; }

  // What ends higher above a line than two line heights has nothing to do with it.
  static i32 highest_near(const CL_LINE& line) { return line.box.y0 - 2 * line.box.height(); }

  // The blocks in the line's columns, from the top.
  std::vector<i32> blocks_near(const CL_LINE& line) const {
    std::vector<i32> near;
    boxes_.for_each({line.box.x0, highest_near(line), line.box.x1, FAR_OFF},
                    [&near](i32 place) { near.push_back(place); });
    std::ranges::sort(near, {}, [this](i32 place) { return block(place).rank; });
    return near;
  }

  // The one that has no other below it; -1 when there are several.
  i32 only_foot(const std::vector<i32>& near) const {
    if (near.empty()) return -1;
    I2BOX lower = block(near.back()).box;
    for (const i32 place : near | std::views::reverse) {
      if (!share_columns(block(place).box, lower)) return -1;
      lower |= block(place).box;
    }
    return near.back();
  }

  bool continues(CL_LINE& line, i32 place) const {
    constexpr i32 LOW_LINE = 10, MIN_WIDTH = 150;  // pixels
    const CL_BLOCK& above = block(place);
    const i32 height = line.box.height(), size = line_size_unit(line);
    const bool spans_line = above.box.x0 < line.box.x0 + height / 2 && above.box.x1 > line.box.x1 - height / 2;
    const bool same_size = std::abs(above.line_size - size) < size_tolerance(size);
    const I2BOX both = united(above.box, line.box);
    if (!spans_line || (height >= LOW_LINE && !same_size) || both.width() < MIN_WIDTH) return false;
    bool is_free = true;
    boxes_.for_each({both.x0, std::max<i32>(both.y0, highest_near(line)), both.x1, both.y1},
                    [&](i32 other) { return is_free = other == place; });
    // Nor may lines that are still to come lie in between, but for those upon the line itself.
    return is_free && !set_.line_map.any(both, [&line](const CL_LINE& later) {
      return later.place > line.place && !later.box.overlaps(line.box);
    });
  }

  CL_SET& set_;
  std::vector<std::unique_ptr<CL_BLOCK>> blocks_;  // at the places of their first lines
  BoxIndex boxes_;                                 // of the blocks
  i32 newest_ = 0;
};

// --- One block ---

bool cmp_by_top(const CL_LINE* a, const CL_LINE* b) { return a->box.y0 < b->box.y0; }
bool cmp_entry_top(const std::unique_ptr<CL_LINE>& a, const std::unique_ptr<CL_LINE>& b) {
  return cmp_by_top(a.get(), b.get());
}

// Joins what stands side by side: a line that starts in the upper two thirds of the row above belongs to it.
void fold_rows(CL_SET& set, CL_BLOCK& block) {
  std::vector<CL_LINE*> rows;
  i32 row_bottom = 0;
  bool folded = false;
  const auto finish_row = [&] {
    if (folded) line_baselines(set, *rows.back());
    folded = false;
  };
  for (CL_LINE* line : block.lines) {
    const i32 bottom = line->box.y1;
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
      map_box.y1 = line->map_box.y0 = clamp_i16((map_box.y1 + line->box.y0) / 2);
      if (second_above) {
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
    i32 top = -32768;
    set.block_map.for_each(area, [&](const CL_BLOCK& other) {
      if (holds(other)) top = std::max<i32>(top, other.box.y0);
    });
    if (top == -32768) return {};
    area.y0 = clamp_i16(top - 1);
    return set.block_map.all(area, [this](const CL_BLOCK& other) { return holds(other) && is_small(other); });
  }

  bool is_small(const CL_BLOCK& other) const {
    constexpr i32 FEW_LINES = 3;
    const i32 tolerance = size_tolerance(block.line_size), difference = other.line_size - block.line_size;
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
    std::size_t inside = 0;
    set.block_map.for_each(with_edge, [&](const CL_BLOCK& other) { inside += &other != &block; });
    return inside == row.size();
  }
};

}  // namespace

void create_blocks(CL_SET& set) {
  if (clline_display_createblocks) show_clump_lines("create_blocks", set);
  std::ranges::stable_sort(set.lines, cmp_entry_top);
  set.line_map.assign(set.lines);
  BlockBuilder blocks(set);
  for (const auto& line : set.lines) blocks.add(*line);
  blocks.finish();
  for (const auto& block : set.blocks) refresh_block(set, *block);
  if (clline_display_createblocks) show_clump_blocks("create_blocks", set);
}

void refresh_block(CL_SET& set, CL_BLOCK& block) {
  fold_rows(set, block);
  measure(block);
}

void absorb_block(CL_SET& set, CL_BLOCK& block, CL_BLOCK& absorbed) { absorb_blocks(set, block, {{&absorbed}}); }

void absorb_blocks(CL_SET& set, CL_BLOCK& block, std::span<CL_BLOCK* const> absorbed) {
  I2BOX box = block.box;
  for (const CL_BLOCK* other : absorbed) box |= other->box;
  set.block_map.set_box(block, box);
  for (CL_BLOCK* other : absorbed) {
    for (CL_LINE* line : other->lines) line->block = &block;
    block.lines.insert(block.lines.end(), other->lines.begin(), other->lines.end());
    other->lines.clear();
    set.block_map.set_merged(*other);
    set.block_map.absorbed(*other, block);
  }
  std::ranges::stable_sort(block.lines, cmp_by_top);
  refresh_block(set, block);
  set.block_map.changed(block);
}

void compact_blocks(CL_SET& set) {
  std::erase_if(set.blocks, [](const auto& block) { return block->merged(); });
  sort_blocks_by_bottom(set);
  compact_lines(set);
}

void sort_blocks_by_bottom(CL_SET& set) {
  std::ranges::stable_sort(set.blocks, {}, [](const auto& block) { return std::pair(block->box.y1, block->rank); });
  set.block_map.assign(set.blocks);
}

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
  compact_blocks(set);
  for (const auto& block : set.blocks) set_map_boxes(*block);
}

i32 merge_block_above(CL_SET& set) {
  return join_blocks(set, "merge_block_above", clumpline_display_merge_2blocks, [&set](CL_BLOCK& block) {
    if (block.line_total() < 2) return false;
    // The lowest of those that end above it in its columns.
    CL_BLOCK* above =
        set.block_map.nearest<Side::below>({block.box.x0, -FAR_OFF, block.box.x1, block.box.y1},
                                           [&block](const CL_BLOCK& other) { return other.rank < block.rank; });
    if (!above) return false;
    const i32 gap = block.box.y0 - above->box.y1;
    const bool same_size = std::abs(above->line_size - block.line_size) < size_tolerance(block.line_size);
    const bool same_gap = above->line_gap == 0 || std::abs(block.line_gap - above->line_gap) < EVEN_GAP;
    if (!same_size || !same_gap || std::abs(gap - block.line_gap) >= EVEN_GAP) return false;
    if (set.block_map.any(united(block.box, above->box),
                          [&](const CL_BLOCK& other) { return &other != &block && &other != above; }))
      return false;
    absorb_block(set, block, *above);
    return true;
  });
}

i32 merge_small_blocks_above(CL_SET& set) {
  constexpr i32 MIN_LINES = 4;
  return join_blocks(
      set, "merge_small_blocks_above", clumpline_display_merge_blocks,
      [&set](CL_BLOCK& block) {
        if (block.line_total() < MIN_LINES) return false;
        HEAD_SEARCH search{set, block};
        const std::vector<CL_BLOCK*> row = search.lowest_row();
        I2BOX head(block.box.x0, block.box.y0, block.box.x1, block.box.y0);
        for (const CL_BLOCK* piece : row) head |= piece->box;
        if (row.empty() || !search.is_head(row, head)) return false;
        absorb_blocks(set, block, row);
        return true;
      },
      JoinAgenda::Order::from_first);
}

}  // namespace zenk
