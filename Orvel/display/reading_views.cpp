/*
 * Parses the place in `debug_focus` and turns it into a focus on a word or, failing that, on the
 * ink around it, then draws the page's regions when `page_views` asks. The ink focus is left in
 * the engine state as `debug_focus_box`.
 */
#include "Orvel/display/reading_views.h"

#include <cstdio>
#include <optional>

#include "Core/debug/debug_image.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/text_line.h"
#include "Engine/classifiers/pack/language_pack_report.h"
#include "Orvel/display/views/page_painter.h"
#include "Orvel/display/views/word_window.h"
#include "Orvel/records/page_context.h"
#include "host/base/log.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {

namespace {

std::optional<I2BOX> wanted_place() {
  if (!debug_focus.is_set()) return std::nullopt;
  int x0 = 0, y0 = 0, x1 = 0, y1 = 0;
  const int read = std::sscanf(debug_focus.value, "%d %d %d %d", &x0, &y0, &x1, &y1);
  // Two numbers are a point and become a box of one pixel: "10 20" gives 10, 20, 11, 21. Three
  // numbers, or a box without area, are refused below.
  if (read == 2) x1 = x0 + 1, y1 = y0 + 1;
  if ((read == 2 || read == 4) && x0 < x1 && y0 < y1) return I2BOX(x0, y0, x1, y1);
  ZENK_LOG(LOG_JOB, 1, "debug_focus: \"%s\" is no point and no box", debug_focus.value);
  return std::nullopt;
}

}  // namespace

void focus_on_ink(std::span<POLY_REGN* const> text_blocks) {
  const std::optional<I2BOX> place = wanted_place();
  if (!place) return;
  I2BOX focus = *place;
  for (const POLY_REGN* region : text_blocks)
    for (const LINE_REC* line : region->lines) {
      // Tested against the place and not the grown focus, so that growth does not draw in further
      // lines.
      if (!line->box.overlaps(*place)) continue;
      focus |= I2BOX(focus.x0, line->box.y0, focus.x1, line->box.y1);
      // A third of the line's height, but at least 2: a height of 30 bridges gaps of 10.
      const i32 wide = std::max(line->box.height() / 3, 2);
      // Repeats until a pass changes nothing, since a clump passed over early may be near once a
      // later one has widened the focus.
      for (bool grows = true; grows;) {  // by clumps on both sides
        const I2BOX before = focus;
        for (const CLUMP* clump = line->first_clump; clump; clump = region->clumps.get_next(clump)) {
          const bool is_near = clump->box.x0 <= focus.x1 + wide && clump->box.x1 >= focus.x0 - wide;
          if (clump_space_kind(*clump) == 0 && is_near) focus |= clump->box;
          // The list belongs to the region, so the walk must stop at the line's own end.
          if (clump == line->last_clump) break;
        }
        grows = !(focus == before);
      }
    }
  engine_state().debug_focus_box = focus;
}

void focus_on_word(std::span<POLY_REGN* const> text_blocks) {
  if (const std::optional<I2BOX> place = wanted_place())
    if (!word_debug_focus(*place, text_blocks)) focus_on_ink(text_blocks);
}

void show_reading(const LocateOrvelCtx& context) {
  if (wanted_place()) word_debug_show_lines(context.text_blocks, {.candidate = lp_debug_report});
  if (!page_views.is_set()) return;
  const std::unique_ptr<MANWIN> window = create_image_window("page");
  if (!window) return;
  const DISPLAY_CONTROLS controls = display_controls_of(page_views.value);
  VIEW_JOB job{.controls = controls, .window = *window, .page = engine_state().page_box};
  for (POLY_BASE* node : context.outline_tree)
    if (POLY_REGN* region = as_region(node)) region_view_draw(job, *region);
}

}  // namespace zenk
