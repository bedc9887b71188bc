/*
 * Turns connected non-text cells of the map into picture and graphic regions below the stage's
 * region. find_nontext_regions builds candidates from the map, clears bridges across wide gaps
 * and, if any were cleared, builds them anew. Candidates then collect their clumps and, from the
 * largest down, the nodes inside them, and judge_nontext_region weighs the content. One that
 * passes becomes a child; one that fails hands its content back to the parent. The
 * gather_region_clumps functions move clumps into a region and their outlines below it.
 */
#include "Engine/pparse/regions/nontext_regions.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <utility>
#include <vector>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/outlines/outline_nesting.h"
#include "Core/ocrclass/outlines/polygon_from_outline.h"
#include "Core/ocrclass/places/picking_grid.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Engine/pparse/clumps/shape_measures.h"
#include "Engine/pparse/records/cell_areas.h"
#include "Engine/pparse/regions/picture_pieces.h"
#include "Engine/pparse/regions/region_statistics.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

// Without CELL_VTEXT: bridged cells count as blank when gaps are sought, though
// nontext_regions_from_map includes them in a region.
constexpr u8 NONTEXT = CELL_MAYBE | CELL_NOISE | CELL_GRAPHIC;

// --- Gaps ---

// Looks for wide blank bands in an area whose cells are marked where something is, cuts it there, looks for blank bands
// across in each piece, and so on.
class GAP_CUTTER {
 public:
  static constexpr u8 BLANK = 0, MARKED = 1, CUT = 2;

  // Cuts become CUT in `marks`, but for cells with any of `kept` in the map, which has the same size.
  GAP_CUTTER(const CellMap& map, u8 kept, CellMap& marks) : map_(map), kept_(kept), marks_(marks) {}

  // Works from a stack instead of calling itself. The first piece is `whole`, so its columns are
  // looked through even if no row was cut. Later pieces are pushed when they are shorter than what
  // they came from, which brings the loop to an end.
  void cut(const I2BOX& cells) {
    open_.push_back({cells, Axis::X, true});
    while (!open_.empty()) {
      // A copy, since the entry is popped and the cutters push onto the same vector.
      const PIECE piece = open_.back();
      open_.pop_back();
      if (piece.cells.is_empty()) continue;
      if (piece.lines == Axis::X)
        cut_rows(piece);
      else
        cut_columns(piece);
    }
  }

 private:
  struct PIECE {
    I2BOX cells;
    Axis lines;          // what is to be looked through: rows are X
    bool whole = false;  // taken apart further even when nothing was cut off
  };

  void cut_rows(const PIECE& piece) {
    constexpr i32 WIDEST_GAP = 28 / CELL_SIZE;
    constexpr i32 SMALL_BAND = 10;
    cut_lines<Axis::X>(piece, WIDEST_GAP, SMALL_BAND);
  }
  // Low pieces need wider gaps: words are no columns.
  void cut_columns(const PIECE& piece) {
    const f64 fifth = 0.2 * piece.cells.height();
    // Height 15 gives 7.5 / 3 * 2.5 = 6.25, so 7 blank columns are needed; height 90 gives 3.125,
    // so 4 suffice. A height of 0 would divide by zero, but cut() skips empty pieces.
    cut_lines<Axis::Y>(piece, (fifth + 4.5) / fifth * 2.5, 0);
  }

  template <Axis LINE>
  void cut_lines(const PIECE& piece, f64 widest_gap, i32 small_band) {
    constexpr Axis ACROSS = across(LINE);
    const i32 begin = box_lo(piece.cells, ACROSS), end = box_hi(piece.cells, ACROSS);
    const i32 lo = box_lo(piece.cells, LINE), hi = box_hi(piece.cells, LINE);
    i32 band = begin, band_end = begin, gap = end;
    // One step past the last line, to close the band and the gap that are still open.
    for (i32 line = begin; line <= end; ++line) {
      if (line < end && is_blank<LINE>(line, lo, hi)) {
        gap = std::min(gap, line);
        continue;
      }
      if (line - gap > widest_gap || gap == begin || line == end) {
        const bool is_piece = band_end - band > small_band && (piece.whole || band != begin || band_end != end);
        if (is_piece) open_.push_back({axis_box(LINE, lo, hi, band, band_end), ACROSS});
        band = line;
        for (i32 cut = gap; cut < line; ++cut) cut_line<LINE>(cut, lo, hi);
      }
      // Beyond the end stands for no gap: the difference above is then negative and the cutting
      // loop has nothing to do.
      gap = end + 1;
      band_end = line + 1;
    }
  }

  template <Axis LINE>
  bool is_blank(i32 line, i32 lo, i32 hi) const {
    constexpr f64 SPARSE = 0.05;
    const u8* cell = marks_.cells().data() + offset<LINE>(lo, line);
    i32 marked = 0;
    for (i32 i = lo; i < hi; ++i, cell += marks_.step(LINE)) marked += *cell == MARKED;
    // A few stray marks do not save a line: 5 of 100 cells still count as blank. Cells already CUT
    // are not MARKED either.
    return static_cast<f64>(marked) / (hi - lo) <= SPARSE;
  }
  template <Axis LINE>
  void cut_line(i32 line, i32 lo, i32 hi) {
    std::ptrdiff_t at = offset<LINE>(lo, line);
    for (i32 i = lo; i < hi; ++i, at += marks_.step(LINE))
      if (!(map_.cells()[at] & kept_)) marks_.cells()[at] = CUT;
  }
  template <Axis LINE>
  std::ptrdiff_t offset(i32 along, i32 line) const {
    return along * marks_.step(LINE) + line * marks_.step(across(LINE));
  }

  const CellMap& map_;
  const u8 kept_;
  CellMap& marks_;
  std::vector<PIECE> open_;
};

// Bridged gaps lose their mark where they join what stands well apart. Whether any did.
bool cut_region_gaps(CellMap& map, const POLY_LIST& regions) {
  CellMap marks(map.width(), map.height());
  bool changed = false;
  for (const POLY_BASE* node : regions) {
    const POLY_VECT& region = *as_polygon(node);
    const I2BOX& box = region.box;
    const I2BOX cells =
        map.clip({map.column_of(box.x0), map.row_of(box.y0), map.column_of(box.x1), map.row_of(box.y1)});
    // The boxes of two regions may overlap, so marks left by an earlier one are wiped first. Cells
    // of the box outside the polygon stay blank.
    for (i32 y = cells.y0; y < cells.y1; ++y)
      std::fill(marks.row(y) + cells.x0, marks.row(y) + cells.x1, GAP_CUTTER::BLANK);
    const std::vector<CELL_RUN> runs = polygon_cells(map, region);
    for (const CELL_RUN& run : runs)
      for (i32 x = run.x0; x < run.x1; ++x)
        marks.row(run.y)[x] = map.row(run.y)[x] & NONTEXT ? GAP_CUTTER::MARKED : GAP_CUTTER::BLANK;
    GAP_CUTTER(map, NONTEXT, marks).cut(cells);
    for (const CELL_RUN& run : runs)
      for (i32 x = run.x0; x < run.x1; ++x) {
        u8& cell = map.row(run.y)[x];
        // Cuts also fall on cells that were not bridged; those have nothing to lose and do not
        // count as a change.
        if (marks.row(run.y)[x] != GAP_CUTTER::CUT || !(cell & CELL_VTEXT)) continue;
        cell = static_cast<u8>(cell & ~CELL_VTEXT);
        changed = true;
      }
  }
  return changed;
}

// --- Captions on textual PDF pages ---

// Their text is known, so a caption goes with its picture and a label into it.
class CAPTION_SEARCH {
 public:
  // Keeps plain pointers to the regions present now. Their type and parent may change during the
  // search, so the methods check both again. The box of the outermost ancestor stands for the
  // page.
  CAPTION_SEARCH(const DLIST<POLY_BASE>& nodes, i32 y_res) : y_res_(y_res) {
    for (POLY_BASE* node : nodes)
      if (POLY_REGN* region = as_region(node)) regions_.push_back(region);
    if (nodes.empty()) return;
    const POLY_BASE* outermost = nodes.front();
    while (outermost->parent) outermost = outermost->parent;
    page_ = outermost->box;
  }

  // Short texts at or in the picture become part of it, and its outline a box around them.
  void absorb_captions(POLY_REGN& picture) const {
    constexpr f64 LEAST_SHARE = 0.05;  // of the picture's longer side
    constexpr f64 NEARLY_THE_PAGE = 0.9;
    constexpr i32 FEW_CLUMPS = 30;
    const i32 width = picture.box.width(), height = picture.box.height();
    const i32 size = std::max(y_res_ / 10, static_cast<i32>(LEAST_SHARE * std::max(width, height)));
    if (std::min(width, height) < size || height >= NEARLY_THE_PAGE * page_.height() ||
        width >= NEARLY_THE_PAGE * page_.width())
      return;
    I2BOX box = picture.box;
    for (POLY_REGN* text : regions_) {
      const bool may_join =
          text->type == TEXT_REGN && text->text_state != STATE_YES && text->clumps.size() <= FEW_CLUMPS;
      // Measured against the picture's own box, not the growing one, so a caption does not pull in
      // the next text behind it.
      if (!may_join || !stands_at(picture.box, text->box, size) || is_in_column(*text)) continue;
      // Changed at once: is_in_column no longer counts it for later texts, and later pictures pass
      // over it.
      text->type = CONT_GR_REGN;
      box |= text->box;
    }
    vect_set_box(picture, box);
  }

  // What became part of a picture that is none, or that is mostly text, is text again.
  void retext_graphic_regions(POLY_REGN& parent, POLY_REGN& picture) const {
    if (picture.type != NONBOX_REGN) {
      for (POLY_REGN* region : regions_)
        if (region->parent == &parent && picture.box.contains(region->box)) retext(*region);
      return;
    }
    for (POLY_BASE* node = picture.children.front(); node;) {
      // Steps on before the region may be unlinked, as its link to the next node is gone
      // afterwards.
      POLY_REGN* region = as_region(std::exchange(node, picture.children.get_next(node)));
      if (!region || !retext(*region)) continue;
      picture.children.unlink(region);
      poly_add_child(parent, region);
    }
  }

 private:
  // Negative dx or dy is overlap, positive is distance. With size 50, a text above or below may be
  // 50 pixels away, under 75 high and stick out by less than 275. Beside or inside the picture it
  // must be lower than 50, and beside it also narrower than 275.
  bool stands_at(const I2BOX& picture, const I2BOX& text, i32 size) const {
    constexpr f64 WIDEST = 5.5;
    constexpr f64 HIGHEST_CAPTION = 1.5;
    const i32 dx = -picture.h_overlap(text), dy = -picture.v_overlap(text);
    if (dy >= 0) {
      const i32 beyond = std::max(picture.x0 - text.x0, text.x1 - picture.x1);
      return dx < 0 && dy <= size && text.height() < HIGHEST_CAPTION * size && beyond < WIDEST * size &&
             text.width() < 3 * y_res_;
    }
    return text.height() < size && (dx < 0 || (dx <= size && text.width() < WIDEST * size));
  }

  // Whether other text goes on above or below it.
  bool is_in_column(const POLY_REGN& text) const {
    constexpr f64 NEAR = 1.5;  // of its height
    return std::ranges::any_of(regions_, [&text](const POLY_REGN* other) {
      const I2BOX &a = text.box, &b = other->box;
      const i32 distance = std::min(std::abs(a.y0 - b.y1), std::abs(a.y1 - b.y0));
      return other != &text && other->type == TEXT_REGN && 2 * a.h_overlap(b) > a.width() &&
             distance < NEAR * a.height();
    });
  }

  // Changes a graphic container with clumps back to text unless it has a text region as a child.
  // In a box of 400 by 100 pixels, clumps marked CELL_TEXT have to cover more than 2000.
  static bool retext(POLY_REGN& region) {
    constexpr f64 LEAST_SHARE = 0.05;
    if (region.type != CONT_GR_REGN || region.clumps.empty()) return false;
    for (const POLY_BASE* node : region.children)
      if (as_region(node) && as_region(node)->type == TEXT_REGN) return false;
    i64 area = 0;
    for (const CLUMP* clump : region.clumps)
      if (clump_aux(*clump) == CELL_TEXT) area += clump->box.width() * clump->box.height();
    if (static_cast<f64>(area) <= region.box.height() * (LEAST_SHARE * region.box.width())) return false;
    region.type = TEXT_REGN;
    return true;
  }

  const i32 y_res_;
  I2BOX page_;
  std::vector<POLY_REGN*> regions_;
};

// --- Judging areas ---

// Frames around pictures: graphic areas with holes, as polygons.
void graphic_frames_from_map(const CellMap& map, POLY_REGN& region) {
  if (region.type == CELL_REGN || region.type == CONT_TABLE_REGN || region.type == CONT_GR_REGN) return;
  const POLY_LIST outlines = cell_outlines(map, CELL_GRAPHIC, CELL_SEPARATOR);
  for (const POLY_BASE* outline : outlines) {
    // An outline without children has no hole and frames nothing.
    if (outline->children.empty()) continue;
    auto frame = std::make_unique<POLY_VECT>();
    region_outline_build(*frame, static_cast<const POLY_STEP&>(*outline), CELL_SIZE);
    // The polygon is built in the map's own coordinates and has to move to the page's.
    poly_shift(*frame, map.origin());
    frame->height = 0;
    poly_add_child(region, frame.release());
  }
}

// Clumps and rule lines point to outlines in the tree. A subtree with such an outline, or with a
// region, must not be dropped; the visit ends its search at the first one.
bool subtree_keeps_clumps(const POLY_BASE& root) {
  bool keeps = false;
  poly_tree_visit(root, [&keeps](const POLY_BASE& node) {
    keeps |= node.kind == POLYT_REGN || (node.flags & (poly_mask(POLY_CLUMP) | poly_mask(POLY_PART_OF_LINE))) != 0;
    return !keeps;
  });
  return keeps;
}

// Whether the area's texts hold nothing but letters, and what is no larger than full stops. A letter that stands alone,
// as in a box of a form, may be text as far as anyone can tell, and stays doubtful in the map.
bool holds_letters(const POLY_REGN& region, const POLY_LIST& inside, const ParseJob& job) {
  constexpr i32 SPECKS_PER_INCH = 25, LOWEST_PER_INCH = 20, HIGHEST_PER_INCH = 2;
  const i32 inch = job.image.y_resolution();
  i32 letters = 0;
  for (const POLY_LIST* nodes : {static_cast<const POLY_LIST*>(&region.children), &inside})
    for (const POLY_BASE* node : *nodes) {
      const POLY_REGN* text = as_region(node);
      if (!text || text->type != TEXT_REGN) continue;
      for (const CLUMP* clump : text->clumps) {
        const i32 width = clump->box.width(), height = clump->box.height();
        // At 300 dpi clumps of up to 12 pixels are passed over. The rest must be 15 to 150 high
        // and no wider than one and a half times their height; a single misfit settles the answer.
        if (std::max(width, height) * SPECKS_PER_INCH <= inch) continue;
        const bool has_size =
            height * LOWEST_PER_INCH >= inch && height * HIGHEST_PER_INCH <= inch && 2 * width <= 3 * height;
        if (!has_size || clump_class(*clump) == 0 || clump_mean_compactness(*clump) >= 0) return false;
        ++letters;
      }
    }
  // Specks alone do not make letters.
  return letters > 0;
}

// Whether most of a large area is a picture that was found in the greys of the page, or marked by the host.
bool is_known_picture(const POLY_REGN& region, const CellMap* map, i32 dpi) {
  const I2BOX& box = region.box;
  // Both sides must be at least half an inch: 150 pixels at 300 dpi.
  if (!map || 2 * std::min(box.width(), box.height()) < dpi) return false;
  const I2BOX cells = map->clip({box.x0 / CELL_SIZE, box.y0 / CELL_SIZE, box.x1 / CELL_SIZE, box.y1 / CELL_SIZE});
  i32 known = 0;
  for (i32 y = cells.y0; y < cells.y1; ++y)
    for (i32 x = cells.x0; x < cells.x1; ++x) known += (map->row(y)[x] & CELL_NOISE) != 0;
  return 2 * known > cells.width() * cells.height();
}

// Whether the area holds enough to be a region. It then has its type, and everything inside it.
bool judge_nontext_region(POLY_REGN& region, PICKING_GRID<POLY_BASE>& nodes, const ParseJob& job) {
  constexpr i64 LEAST_CONTENT = 400;
  const f64 line_weight = job.textual_pdf ? 0.8 : 1;

  POLY_LIST near, inside;
  nodes.take(region.box, near);
  outline_tree_nest(region, near, inside, nullptr);
  nodes.give_back(near);

  CONTENT_SUMS sums;
  for (const POLY_BASE* node : region.children) region_statistics(*node, sums);
  for (const POLY_BASE* node : inside) region_statistics(*node, sums);
  const f32 lines = dblmuldbl(static_cast<f64>(sums.line_area), line_weight);
  const i64 blocks = sums.graphic_area + sums.picture_area, content = blocks + sums.text_area;
  // The letters are looked at when there is too little else to speak for a region.
  const bool letters_alone = blocks + sums.line_area < LEAST_CONTENT && holds_letters(region, inside, job);
  // Lines must not outweigh the rest. On a textual PDF page a line area of 1000 counts as 800, so
  // a content of 790 fails. The second test asks for at least 400 in total.
  if (static_cast<f32>(content) < lines || content + sums.line_area < LEAST_CONTENT || letters_alone) {
    if (is_known_picture(region, job.enclosing_map, job.image.y_resolution())) {  // without ink
      poly_add_children(region, inside);
      region.type = PICTURE_REGN;
      region_set_flags(region, POLY_REGN::OUTLINE_ONLY);
      vect_set_box(region, region.box);
      return true;
    }
    nodes.give_back(inside);
    return false;
  }
  const bool holds_any = !inside.empty() || !region.children.empty();
  // Stricter than above, where text counted too: now graphics and pictures alone have to match the
  // lines. An area that fails, or holds nothing, is no region.
  if (holds_any && lines <= static_cast<f32>(blocks)) {
    poly_add_children(region, inside);
    type_nontext_region(region, sums, job.image.y_resolution(), job.lenient());
    return true;
  }
  // What is no part of anything goes with the area.
  POLY_LIST kept, dropped;
  while (POLY_BASE* node = inside.pop_front()) (subtree_keeps_clumps(*node) ? kept : dropped).append_at_end(node);
  nodes.give_back(kept);
  return false;
}

}  // namespace

// The order of the steps matters: map and candidates first, then clumps, then nodes. Ownership
// moves along with them, and what a rejected candidate held goes back to the parent.
void find_nontext_regions(StageContext& stage) {
  ParseJob& job = stage.job;
  POLY_REGN& parent = stage.region;
  CellMap& map = stage.maps.cells;
  // The kind of content is settled already: a block needs at most its type, and anything else that
  // is decided is left as it is.
  if (parent.block_state < STATE_UNDECIDED) {
    if (parent.block_state == STATE_YES && parent.type != GRAPHIC_REGN) parent.type = PICTURE_REGN;
    return;
  }
  if (job.enclosing_map) graphic_frames_from_map(map, parent);

  return_picture_pieces(stage);
  POLY_LIST regions;
  nontext_regions_from_map(map, regions);
  // The candidates were traced before the cut and would still span the gaps, hence the second run.
  if (cut_region_gaps(map, regions)) nontext_regions_from_map(map, regions);
  if (regions.empty()) return;
  // Larger areas choose first, both among captions and clumps and among the nodes later on.
  regions.sort(poly_compare_abs_area_desc);

  std::optional<CAPTION_SEARCH> captions;
  if (job.textual_pdf) captions.emplace(parent.children, stage.y_res());
  PICKING_GRID<CLUMP> clumps(parent.clumps);
  for (POLY_BASE* node : regions) {
    if (job.cancelled()) return;
    // Before the clumps are gathered, since taking in a caption changes the outline that clumps
    // are gathered by.
    if (captions) captions->absorb_captions(*as_region(node));
    gather_region_clumps(clumps, *as_region(node), true);
  }

  // Only now: the outlines of those clumps have left the parent.
  PICKING_GRID<POLY_BASE> nodes(parent.children);
  while (POLY_BASE* node = regions.front()) {
    if (job.cancelled()) return;
    POLY_REGN& region = *as_region(node);
    const bool stays = judge_nontext_region(region, nodes, job);
    if (captions && (!stays || region.type == NONBOX_REGN)) captions->retext_graphic_regions(parent, region);
    // Unlinked in both cases, as the node goes into another list or is deleted; the loop ends when
    // the list is empty.
    regions.unlink(node);
    if (stays) {
      poly_add_child(parent, node);
    } else {
      // Has to happen before the delete, while the region's lists can still be emptied into the
      // parent.
      poly_add_children(parent, region.children);
      parent.clumps.append_list(region.clumps);
      delete node;
    }
  }
}

// Empties the list first, so it can be called again after the map has changed. GRAPHIC_REGN is a
// first guess that judge_nontext_region replaces.
void nontext_regions_from_map(const CellMap& map, POLY_LIST& regions) {
  poly_delete_children(regions);
  const POLY_LIST outlines = cell_outlines(map, NONTEXT | CELL_VTEXT, CELL_SEPARATOR);
  for (const POLY_BASE* outline : outlines)
    regions.append_at_end(region_from_cells(map, static_cast<const POLY_STEP&>(*outline), GRAPHIC_REGN).release());
}

// --- Clumps into regions ---

namespace {

// Clumps follow the direction of their text.
void align_clump_direction(POLY_REGN& text) {
  const bool vertical = region_test_flags(text, POLY_REGN::VERTICAL_TEXT);
  for (CLUMP* clump : text.clumps) {
    if (clump_test_flags(*clump, CLUMP::VERTICAL) == vertical) continue;
    clump_set_flags(*clump, CLUMP::VERTICAL, vertical);
    // The band runs across the text: for vertical text it spans the clump's columns. Clumps that
    // have the right direction already keep the band they came with.
    clump->band_top = vertical ? clump->box.x0 : clump->box.y0;
    clump->band_bottom = vertical ? clump->box.x1 : clump->box.y1;
  }
}

// A single clump whose first outline has more than 12 steps is enough.
bool has_more_than_specks(const DLIST<CLUMP>& clumps) {
  constexpr i32 SHORT = 12;  // steps
  for (const CLUMP* clump : clumps)
    if (!clump->outlines.empty() && clump->outlines.front()->count > SHORT) return true;
  return false;
}

// The region's clumps have changed: their outlines come below it.
i32 take_over_outlines(POLY_REGN& region) {
  DLIST<POLY_BASE> outlines;
  i64 evidence = 0;
  i32 balance = 0;
  for (const CLUMP* clump : region.clumps) {
    evidence += clump->line_score;
    if (clump->outlines.empty()) continue;
    balance += poly_test_flag(*clump->outlines.front(), POLY_INVERSE) ? 1 : -1;
    for (POLY_STEP* outline : clump->outlines) {
      // An outline hangs below its former parent until now and must leave that list before it
      // joins another.
      outline->parent->children.unlink(outline);
      outlines.append_at_end(outline);
    }
  }
  poly_add_children(region, outlines);
  region_set_flags(region, POLY_REGN::INVERSE, balance > 0);
  // Summed in 64 bits and clamped, so many high scores cannot overflow the field.
  region.textline = static_cast<i32>(std::clamp<i64>(evidence, INT32_MIN, INT32_MAX));
  return region.textline;
}

}  // namespace

// Passing the region's own list skips the search and just brings the outlines up to date. Without
// `always`, a region that got nothing but specks gives its clumps back, leaves the outlines where
// they are and returns no value, which is different from a score of 0.
std::optional<i32> gather_region_clumps(DLIST<CLUMP>& clumps, POLY_REGN& region, bool always) {
  if (&clumps != &region.clumps) outline_nest_in_box(region, clumps, region.clumps);
  if (region.type == TEXT_REGN) align_clump_direction(region);
  if (!always && !has_more_than_specks(region.clumps)) {
    DLIST_ITERATOR<CLUMP>(clumps).insert_list(region.clumps);
    return {};
  }
  return take_over_outlines(region);
}

// Tries the clumps near the region instead of the full list. A box from 100 to 300 is searched
// from 84 to 316.
std::optional<i32> gather_region_clumps(PICKING_GRID<CLUMP>& clumps, POLY_REGN& region, bool always) {
  constexpr i32 MARGIN = 16;  // that a clump may stick out
  I2BOX reach = region.box;
  reach.outset(MARGIN);
  OWNED_DLIST<CLUMP> near;
  clumps.take(reach, near);
  const std::optional<i32> evidence = gather_region_clumps(near, region, always);
  // After the call above, because clumps that the region refused are back in `near` by then.
  clumps.give_back(near);
  return evidence;
}

}  // namespace zenk
