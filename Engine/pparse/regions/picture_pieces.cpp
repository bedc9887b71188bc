#include "Engine/pparse/regions/picture_pieces.h"

#include <algorithm>
#include <vector>

#include "Core/ocrclass/records/clump.h"

namespace zenk {

namespace {

constexpr u8 NONTEXT_CELLS = CELL_MAYBE | CELL_NOISE | CELL_GRAPHIC;

// How much of the area's edge runs along a picture. Rules are too thin for one.
f64 share_of_picture_around(const POLY_VECT& area, const CellMap& map, CellMap& marks) {
  constexpr i32 DEPTH = 3;  // cells
  const std::vector<CELL_RUN> runs = polygon_cells(map, area);
  const auto mark = [&](u8 value) {
    for (const CELL_RUN& run : runs) std::fill(marks.row(run.y) + run.x0, marks.row(run.y) + run.x1, value);
  };
  const auto is_nontext = [&map](i32 x, i32 y) { return (map.at(x, y) & NONTEXT_CELLS) != 0; };
  i32 edge = 0, picture = 0;
  const auto look = [&](i32 x, i32 y, i32 dx, i32 dy) {
    if (marks.at(x + dx, y + dy)) return;
    ++edge;
    picture += is_nontext(x + dx, y + dy) && is_nontext(x + DEPTH * dx, y + DEPTH * dy);
  };
  mark(1);
  for (const CELL_RUN& run : runs) {
    look(run.x0, run.y, -1, 0);
    look(run.x1 - 1, run.y, 1, 0);
    for (i32 x = run.x0; x < run.x1; ++x) look(x, run.y, 0, -1), look(x, run.y, 0, 1);
  }
  mark(0);
  return edge ? static_cast<f64>(picture) / edge : 0;
}

// Strokes and dots of a picture may stand in a row as letters do. But they hardly form a line, or are too few for a
// word, and the picture goes on around them.
bool is_piece_of_picture(const POLY_REGN& text, i32 resolution, const CellMap& map, CellMap& marks) {
  constexpr i32 LEAST_SCORE = 4;  // a single like neighbour makes 6
  constexpr i32 SHORTEST_WORD = 3;
  constexpr f64 IN_A_BAY = 0.2, INSIDE = 0.5;
  constexpr i32 DOTS_PER_INCH = 36;
  if (text.type != TEXT_REGN || text.text_state == STATE_YES || text.clumps.empty()) return false;
  i64 evidence = 0, letter_area = 0, dot_area = 0;
  i32 letters = 0;
  for (const CLUMP* clump : text.clumps) {
    const i32 width = clump->box.width(), height = clump->box.height();
    const bool is_dot = std::max(width, height) <= resolution / DOTS_PER_INCH;
    (is_dot ? dot_area : letter_area) += width * height;
    if (is_dot) continue;
    evidence += clump->line_score;
    ++letters;
  }
  const bool in_lines = evidence >= LEAST_SCORE * letters, has_words = letters >= SHORTEST_WORD;
  if (in_lines && has_words && letter_area > dot_area) return false;
  return share_of_picture_around(text, map, marks) >= (!in_lines && has_words ? IN_A_BAY : INSIDE);
}

}  // namespace

void return_picture_pieces(StageContext& stage) {
  CellMap& map = stage.maps.cells;
  CellMap marks(map.width(), map.height());
  std::vector<POLY_REGN*> pieces;
  for (POLY_BASE* node : stage.region.children)
    if (POLY_REGN* text = as_region(node); text && is_piece_of_picture(*text, stage.x_res(), map, marks))
      pieces.push_back(text);
  for (POLY_REGN* piece : pieces) {
    for (const CELL_RUN& run : polygon_cells(map, *piece))
      for (i32 x = run.x0; x < run.x1; ++x)
        if (!(map.row(run.y)[x] & CELL_SEPARATOR)) map.row(run.y)[x] = CELL_GRAPHIC;
    stage.region.clumps.append_list(piece->clumps);
    stage.region.children.unlink(piece);
    poly_add_children(stage.region, piece->children);
    delete piece;
  }
}

}  // namespace zenk
