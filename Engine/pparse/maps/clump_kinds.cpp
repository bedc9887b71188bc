#include "Engine/pparse/maps/clump_kinds.h"

#include <algorithm>
#include <functional>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/pparse/clumps/shape_measures.h"
#include "Engine/pparse/neighbours/bar_codes.h"

namespace zenk {

namespace {

// --- Outlines and regions that are no clumps ---

// 0: leaves no trace.
u8 kind_of_outline(const POLY_STEP& outline, bool textual_pdf) {
  switch (poly_shape_class(outline)) {
    case PART_UNDERLINE:
    case PART_FRAME_VERTICAL:
      return 0;
    case 2:  // straight
    case PART_HORIZONTAL:
    case PART_VERTICAL:
      return CELL_SEPARATOR;
    case 1:  // fairly straight
    case PART_GRID_HORIZONTAL:
    case PART_GRID_VERTICAL:
      return CELL_GRAPHIC;
    default:
      return textual_pdf ? CELL_GRAPHIC : CELL_NOISE;  // a PDF draws no specks
  }
}

u8 kind_of_region(const POLY_REGN& region) {
  if (region_test_flags(region, POLY_REGN::OUTLINE_ONLY)) return CELL_SEPARATOR;
  const bool put_out = region.block_state == STATE_YES;
  switch (region.type) {
    case TABLE_REGN:
    case BOX_REGN:
    case CELL_REGN:
    case CONT_REGN:
    case CONT_TABLE_REGN:
      return CELL_SEPARATOR;
    case TEXT_REGN:
      return region.text_state == STATE_YES ? CELL_SEPARATOR : CELL_GRAPHIC;
    case GRAPHIC_REGN:
    case PICTURE_REGN:
      return put_out ? CELL_SEPARATOR : CELL_GRAPHIC;
    case NOISE_REGN:
      return region.block_state == STATE_NO && region.reading_order >= 0 ? CELL_SEPARATOR : CELL_GRAPHIC;
    default:
      return CELL_GRAPHIC;
  }
}

void paint_children(StageContext& stage) {
  CellMap& map = stage.maps.cells;
  for (const POLY_BASE* node : stage.region.children) {
    if (stage.job.cancelled()) return;
    if (const POLY_STEP* outline = as_outline(node)) {
      if (poly_test_flag(*outline, POLY_CLUMP)) continue;
      if (const u8 kind = kind_of_outline(*outline, stage.job.textual_pdf))
        paint_outline_cells(*outline, map, kind, false);
    } else if (const POLY_REGN* region = as_region(node)) {
      const u8 kind = kind_of_region(*region);
      paint_node_into_map(*region, map, kind);
      trace_polygon_cells(*region, map, kind);
    }
  }
}

// --- Clumps of a scan ---

constexpr CELL ASK_AROUND{CELL_MAYBE | CELL_NOISE};  // either; told when all other clumps are painted
constexpr f64 MOSTLY = 0.5;                          // noise level of a clump that lies in noise

bool under_noise(const CLUMP& clump, const ParseJob& job) {
  const bool told_by_host = job.noise_map && !clump.outlines.empty() &&
                            outline_noise_level(*clump.outlines.front(), *job.noise_map, job.noise_scale) > MOSTLY;
  return told_by_host || in_dot_screen(clump, job);
}

// Of clumps too long or too ragged for a letter, but with a clear outline: words whose letters touch, rules, drawings.
u8 kind_of_long_clump(const CLUMP& clump, const ParseJob& job, f64 compactness) {
  constexpr i32 HIGHEST_WORD = 80;     // pixels
  constexpr f64 TANGLE_OF_LINES = 12;  // compactness beyond any word's
  const i32 width = clump.box.width(), height = clump.box.height(), score = clump.line_score;
  if (clump_class(clump) != 1) {
    const bool underlined = !clump.outlines.empty() && poly_test_flag(*clump.outlines.front(), POLY_UNDERLINED);
    return (score > 1 && width <= 4 * height) || underlined ? CELL_TEXT : CELL_SEPARATOR;
  }
  if (under_noise(clump, job)) return score <= 7 ? CELL_NOISE : height >= 16 ? CELL_TEXT : CELL_MAYBE;
  if (score >= 2 || (height < HIGHEST_WORD && width > 2 * height)) return CELL_TEXT;
  return score > -9 || (job.tree_ready && compactness > TANGLE_OF_LINES) ? CELL_MAYBE : CELL_GRAPHIC;
}

// A worn letter that stands alone, as the number of a page does, has edges as rough as those of dirt.
// Among the rules of a table an "x" may do so.
bool has_letter_size(const CLUMP& clump, i32 dpi, bool in_table) {
  constexpr i32 LOWEST = 18, LOWEST_IN_TABLE = 30, HIGHEST = 5;  // parts of an inch
  const i32 width = clump.box.width(), height = clump.box.height();
  return (in_table ? LOWEST_IN_TABLE : LOWEST) * height >= dpi && HIGHEST * height <= dpi &&
         (in_table ? 2 * width <= 3 * height : width <= height) && 5 * width >= height;
}

u8 kind_of_clump(const CLUMP& clump, const ParseJob& job, bool in_table) {
  const i32 width = clump.box.width(), height = clump.box.height(), score = clump.line_score;
  const i32 body = clump.band_bottom - clump.band_top;
  // A row of dots is a leader, unless they are specks beside the letters of their line, or have dots all around.
  constexpr i32 SMALLEST_DOT = 16;  // to a body's height
  if (clump_test_flags(clump, CLUMP::ROW_RUN_SURE) && SMALLEST_DOT * std::max(width, height) >= body &&
      !in_dot_screen(clump, job))
    return CELL_TEXT;
  if (clump_test_flags(clump, CLUMP::COLUMN_RUN_SURE)) return CELL_SEPARATOR;

  const int shape = clump_class(clump);
  const bool dash = shape == 2 && width > 4 * height && body > 0 && width > 4 * body;
  if (dash && clump_outline_hole_count(clump) == 0) return CELL_SEPARATOR;

  const f64 compactness = clump_mean_compactness(clump);
  if (compactness >= 0 && shape != 0) return kind_of_long_clump(clump, job, compactness);

  constexpr i32 SURELY_IN_LINE = 16, LEAST_LETTER = 16;  // line score, however ragged the clump is; pixels
  if (score >= SURELY_IN_LINE && height >= LEAST_LETTER) return CELL_TEXT;
  const bool clear = shape == 1 || shape == 2;
  if (under_noise(clump, job)) {
    if (clear && (score >= 12 || (score > 3 && height >= 16))) return CELL_TEXT;
    return score >= 8 ? CELL_MAYBE : ASK_AROUND;
  }
  if (clear && (score >= 2 || clump_test_flags(clump, CLUMP::ROW_RUN))) return CELL_TEXT;
  // In an enlarged scan, a speck has edges as straight as those of a letter.
  constexpr i32 DOTS_PER_INCH = 75;
  const bool lone_dot = body == 0 && std::max(width, height) <= job.image.x_resolution() / DOTS_PER_INCH;
  if ((shape == 0 || lone_dot) && score < 1) {
    constexpr i32 STEPS_OF_A_SPECK = 11;
    const bool ragged = !clump.outlines.empty() && clump.outlines.front()->count >= STEPS_OF_A_SPECK;
    if (body == 0 || (ragged && !has_letter_size(clump, job.image.y_resolution(), in_table))) return CELL_NOISE;
  }
  return score >= -100 ? CELL_MAYBE : CELL_GRAPHIC;
}

void paint(CLUMP& clump, u8 kind, TTBK_INFO& maps) {
  clump_set_aux(clump, kind);
  paint_clump_into_map(clump, kind, kind == CELL_TEXT ? clump_text_level(clump) : 0, false, maps);
}

void paint_clumps(StageContext& stage) {
  std::vector<CLUMP*> bars = find_bar_codes(stage.region.clumps), open;
  for (CLUMP* bar : bars) paint(*bar, CELL_GRAPHIC, stage.maps);
  std::ranges::sort(bars, std::less());
  const bool in_table = stage.region.type == TABLE_REGN || stage.region.type == CELL_REGN;
  for (CLUMP* clump : stage.region.clumps) {
    if (stage.job.cancelled()) return;
    if (std::ranges::binary_search(bars, clump, std::less())) continue;
    const u8 kind = kind_of_clump(*clump, stage.job, in_table);
    if (kind == ASK_AROUND) {
      open.push_back(clump);
    } else {
      paint(*clump, kind, stage.maps);
    }
  }
  // In noise, but not sure to be noise itself. Each one that is painted counts for those after it.
  for (CLUMP* clump : open) {
    if (stage.job.cancelled()) return;
    const bool speck = clump->box.width() <= 8 || clump->box.height() <= 16;
    I2BOX around = clump->box;
    around.outset(stage.x_res() / 3);
    const bool noise = speck || count_cells_in_box(stage.maps.cells, around, &clump->box).non_text > 0;
    paint(*clump, noise ? CELL_NOISE : CELL_MAYBE, stage.maps);
  }
}

// --- Clumps of a PDF page that tells its letters ---

// Text is what a letter's box covers at two opposite corners, or for the most part.
bool covered_by_letters(const I2BOX& box, const CellMap& letters) {
  I2BOX cells = clump_cells(letters, box);
  if (cells.width() == 2) ++cells.x1;
  cells = clump_clip(letters, cells);
  if (cells.is_empty()) return false;

  const auto is_letter = [&letters](i32 x, i32 y) { return letters.row(y)[x] == (CELL_TEXT | CELL_MAYBE); };
  // The last row and column decide as a corner only.
  const i32 last_x = cells.x1 - 1, last_y = cells.y1 - 1;
  if (is_letter(cells.x0, cells.y0) || is_letter(last_x, last_y)) return true;
  i32 count = 0;
  bool at_edge = false;  // the upper or the left one
  for (i32 y = cells.y0; y < last_y; ++y)
    for (i32 x = cells.x0; x < last_x; ++x) {
      if (!is_letter(x, y)) continue;
      ++count;
      at_edge |= x == cells.x0 || y == cells.y0;
    }
  const i32 width = last_x - cells.x0, height = last_y - cells.y0;
  const bool small = width < 5 && height < 5;
  return (small && count >= 2) || (at_edge && 2 * count > width * height);
}

void paint_pdf_clumps(StageContext& stage) {
  for (CLUMP* clump : stage.region.clumps) {
    if (stage.job.cancelled()) return;
    if (covered_by_letters(clump->box, stage.job.pdf_letters)) {
      paint(*clump, CELL_TEXT, stage.maps);
    } else {
      clump_set_aux(*clump, CELL_MAYBE);  // until text has spread: pdf_settle_clumps
    }
  }
}

}  // namespace

bool in_dot_screen(const CLUMP& clump, const ParseJob& job) {
  return !clump.outlines.empty() && outline_noise_level(*clump.outlines.front(), job.screens, CELL_SIZE) > MOSTLY;
}

void compute_maps(StageContext& stage) {
  paint_children(stage);
  if (stage.job.textual_pdf) {
    paint_pdf_clumps(stage);
  } else {
    paint_clumps(stage);
  }
}

i32 clump_text_level(const CLUMP& clump) {
  // A dot, a dash or a clump that no line holds has no size to tell.
  constexpr f32 LEAST_SHAPE = 1.5f;
  if (clump.quarter_height <= 0 || clump.line_score < 2 || !(clump_shape_factor(clump) > LEAST_SHAPE)) return 0;
  return std::min<i32>(clump.quarter_height, 127);
}

f64 outline_noise_level(const POLY_STEP& outline, const CImage& noise_map, i32 noise_scale) {
  constexpr i32 SMALL = 25;  // pixels of the noise map
  if (noise_map.empty() || noise_map.bpp != 8 || noise_scale <= 0) return 0;
  i32 sum = 0, count = 0;
  const auto sample = [&](i32 x, i32 y) {
    if (x < 0 || y < 0 || x >= noise_map.width || y >= noise_map.height) return;
    const u8 noise = noise_map.row(y)[x];
    sum += noise == 0 ? 0 : noise == 4 ? 2 : 1;
    ++count;
  };
  const I2BOX& box = outline.box;
  const I2BOX scaled(box.x0 / noise_scale, box.y0 / noise_scale, box.x1 / noise_scale, box.y1 / noise_scale);
  if (scaled.width() * scaled.height() > SMALL) {
    i32 next = 0;
    for_each_step(outline, [&](i32 x, i32 y, int) {
      if (next-- > 0) return;
      next = noise_scale - 1;
      sample(x / noise_scale, y / noise_scale);
    });
  } else {
    for (i32 y = scaled.y0; y <= scaled.y1; ++y)
      for (i32 x = scaled.x0; x <= scaled.x1; ++x) sample(x, y);
  }
  return count ? static_cast<f64>(sum) / count : 0;
}

}  // namespace zenk
