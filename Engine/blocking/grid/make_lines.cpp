/*
 * Runs the stages that make text lines, in a fixed order: two filters, three assignments with
 * interlopers folded after the second and third, then the bent ends. Each stage works on the
 * regions as the earlier ones left them.
 */
#include "Engine/blocking/grid/make_lines.h"

#include "Core/debug/debug_hooks.h"
#include "Engine/blocking/grid/grid_line_finder.h"
#include "Engine/blocking/lines/bent_line_ends.h"
#include "Engine/blocking/lines/clump_filter.h"
#include "Engine/blocking/lines/line_assignment.h"
#include "Engine/blocking/lines/line_reassignment.h"

namespace zenk {

f64 MakeLines(std::span<POLY_REGN* const> regions, i32 x_resolution, const f64* skew_hint) {
  const auto show_step = [](const char* title, const char* next) { show_page(3, title, next, STAGE_KIND::SAME); };
  grid_filter_clumps(regions, x_resolution);
  filter_clumps(regions);
  show_step("Filter Clumps", "Assign1");
  const f64 first_estimate = assign_first(regions);
  show_step("Assign1", "Assign2");
  // Takes the first pass's estimate and the caller's hint, which may be null. Its result is what
  // MakeLines returns; later stages do not alter it.
  const f64 skew = assign_second(regions, skew_hint, first_estimate);
  show_step("Assign2", "Interlopers");
  fold_interloper_lines(regions);
  show_step("Interlopers", "Assign3");
  assign_third(regions);
  show_step("Assign3", "Interlopers");
  fold_interloper_lines(regions);
  show_step("Interlopers", "Bent ends");
  return_bent_line_ends(regions);
  return skew;
}

}  // namespace zenk
