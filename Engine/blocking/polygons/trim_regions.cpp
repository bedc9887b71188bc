/*
 * Takes letters and child outlines that lie in a picture out of the texts that overlap it. A text
 * qualifies because it leads around the picture within a column, or because its lines look like
 * strokes of the picture. Its clumps in the picture's box are then deleted, its children there
 * move to the picture, and the text is boxed up and outlined again. If nothing can be boxed up, it
 * becomes noise and leaves the job's list. A picture that has trimmed any text is boxed up once,
 * after the last one.
 */
#include "Engine/blocking/polygons/trim_regions.h"

#include <algorithm>
#include <cstdlib>
#include <unordered_set>

#include "Core/ocrclass/outlines/polygon_points.h"
#include "Core/ocrclass/regions/polygon_areas.h"
#include "Engine/blocking/polygons/text_outline.h"
#include "Engine/blocking/polygons/trim_text.h"
#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

const POLY_BASE* find_enclosing_column(const POLY_REGN& region, const DLIST<POLY_BASE>& columns, i32 dpi) {
  for (const POLY_BASE* column : columns) {
    I2BOX box = column->box;
    // At 300 dpi the region may stick out of the column by 15 pixels.
    box.outset(dpi / 20);
    if (box.contains(region.box)) return column;
  }
  return nullptr;
}

// The picture must leave room at the right and below: in a text 900 wide and 1200 high it ends at
// least 300 before the right side and 400 before the bottom. At most 3 lines may have 80% of their
// height in its rows and also share columns with it, and each of these must begin half an inch or
// more inside the text and have no more than 10 clumps in the picture.
bool inset_graphic_in_text(const POLY_REGN& text, const POLY_REGN& graphic, const POLY_BASE* column, i32 dpi) {
  constexpr i32 LEAST_LINES = 10, MOST_CLUMPS = 10, MOST_CROSSED = 4;
  constexpr f64 WHOLE = 0.8;
  const I2BOX &outer = text.box, &inner = graphic.box;
  const bool is_inset = column && inner.width() >= dpi / 2 && inner.height() >= dpi / 2 && outer.width() >= dpi &&
                        outer.height() >= dpi && inner.x1 <= outer.x1 - outer.width() / 3 &&
                        inner.y1 <= outer.y1 - outer.height() / 3 && text.lines.size() >= LEAST_LINES &&
                        std::abs(outer.x0 - column->box.x0) <= dpi / 10;
  if (!is_inset) return false;
  i32 crossed = 0;
  for (const LINE_REC* line : text.lines) {
    if (line->box.h_overlap(inner) <= 0 || line->box.v_overlap(inner) < WHOLE * line->box.height()) continue;
    const auto inside = std::ranges::count_if(blocking_of(*line).clumps,
                                              [&inner](const CLUMP* clump) { return inner.contains(clump->box); });
    if (line->box.x0 < outer.x0 + dpi / 2 || inside > MOST_CLUMPS) return false;
    ++crossed;
  }
  return crossed < MOST_CROSSED;
}

namespace {

// A text that is no text but strokes of the picture.
bool is_part_of_graphic(const POLYGON_JOB& job, const POLY_REGN& text, const POLY_REGN& graphic) {
  if (graphic.box.width() < job.dpi || graphic.box.height() < job.dpi || !lines_look_graphic(text)) return false;
  I2BOX around = graphic.box;
  around.outset(job.dpi / 30);
  const auto belongs = [&](const POLY_REGN* other) {
    return other == &text || !other->box.overlaps(around) || vect_point_inside(graphic, other->box.top_left()) != 0 ||
           (around.contains(other->box) && other->text_state != STATE_YES && lines_look_graphic(*other));
  };
  if (around.contains(text.box) && std::ranges::all_of(job.texts, belongs)) return true;
  // Equal areas mean that the picture's outline fills the whole overlap of the two boxes. Overlaps
  // are held at 0, since two negative ones would give a positive product.
  const i32 common = std::max(text.box.h_overlap(graphic.box), 0) * std::max(text.box.v_overlap(graphic.box), 0);
  return std::abs(vect_area_in_box(graphic, text.box)) == common;
}

struct REACH {
  i32 lines = 0, letters = 0;  // of a text, in a picture
};
REACH reach_into(const POLY_REGN& text, const I2BOX& graphic) {
  constexpr i32 SPECK = 4;  // pixels
  REACH reach;
  for (const LINE_REC* line : text.lines) {
    if (!line->box.overlaps(graphic)) continue;
    ++reach.lines;
    for (const CLUMP* clump : blocking_of(*line).clumps)
      reach.letters += graphic.contains(clump->box) && clump->box.width() > SPECK && clump->box.height() > SPECK;
  }
  return reach;
}

// Ends the clumps in the box; their outlines stay in the region.
bool drop_clumps(POLY_REGN& text, const I2BOX& box) {
  bool any = false;
  const auto drop_from = [&](DLIST<CLUMP>& clumps, BK_LINE* line) {
    for (DLIST_ITERATOR clump(clumps); *clump;) {
      if (!box.contains(clump->box)) {
        ++clump;
        continue;
      }
      const CLUMP* gone = clump.remove();
      if (line)
        for (DLIST_ITERATOR base(line->baseboxes); *base;) {
          if (base->clump == gone)
            delete base.remove();
          else
            ++base;
        }
      delete gone;
      any = true;
    }
  };
  for (LINE_REC* record : text.lines) {
    if (!record->box.overlaps(box)) continue;
    BK_LINE& line = blocking_of(*record);
    for (DLIST<CLUMP>* clumps : {&line.clumps, &line.underlines, &line.set_apart}) drop_from(*clumps, &line);
  }
  drop_from(text.clumps, nullptr);
  return any;
}

}  // namespace

bool trim_text_by_graphic(POLYGON_JOB& job, POLY_REGN& text, POLY_REGN& graphic) {
  constexpr i32 MOST_LINES = 3, MOST_LETTERS = 5;
  const I2BOX box = graphic.box;
  const REACH reach = reach_into(text, box);
  // Nothing has been changed up to here, so a text that reaches in with 4 lines or 6 letters stays
  // whole.
  if (reach.lines > MOST_LINES || reach.letters > MOST_LETTERS) return false;
  bool any = drop_clumps(text, box);
  POLY_LIST inside;
  for (DLIST_ITERATOR child(text.children); *child;) {
    if (box.contains(child->box))
      inside.append_at_end(child.remove());
    else
      ++child;
  }
  any |= !inside.empty();
  if (!any) return false;
  poly_add_children(graphic, inside);
  if (box_up_region(job.texts, text)) {
    const REGION_LIST parts = text_region_polygons(text, job.skew, job.one_line_regions);
    // The parts are the upper pieces, so they go in before the text itself.
    job.texts.insert(std::ranges::find(job.texts, &text), parts.begin(), parts.end());
  } else {
    text.type = NOISE_REGN;
  }
  return true;
}

i32 trim_regions(POLYGON_JOB& job, const DLIST<POLY_BASE>& columns) {
  i32 trimmed = 0;
  for (POLY_REGN* graphic : REGION_LIST(job.others)) {
    if (!is_picture(*graphic)) continue;
    const i32 before = trimmed;
    // Runs over a copy, because trimming inserts parts into job.texts and noise is erased from it.
    // New parts are not looked at before the next picture.
    for (POLY_REGN* text : REGION_LIST(job.texts)) {
      if (text->text_state == STATE_YES || !text->box.overlaps(graphic->box) ||
          vect_area_in_box(*text, graphic->box) == 0)
        continue;
      const POLY_BASE* column = find_enclosing_column(*text, columns, job.dpi);
      if (!inset_graphic_in_text(*text, *graphic, column, job.dpi) && !is_part_of_graphic(job, *text, *graphic))
        continue;
      if (!trim_text_by_graphic(job, *text, *graphic)) continue;
      ++trimmed;
      if (text->type == NOISE_REGN) std::erase(job.texts, text);
    }
    if (trimmed > before) box_up_nontext_region(*graphic, job.flags);
  }
  return trimmed;
}

}  // namespace zenk
