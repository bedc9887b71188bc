/*
 * Gathers the straight edges of an outline and its holes into lines, and keeps those that pair up
 * as the two edges of a stroke. Each direction is clustered, trimmed and classified by itself;
 * pairing has to wait until the lists of both opposite directions are done. Lines that lose `keep`
 * on the way stay in their lists until the last pass takes them out.
 */
#include "Core/ocrclass/rule_edges/line_segments.h"

#include <algorithm>
#include <cassert>

#include "Core/ocrclass/rule_edges/edge_segments.h"
#include "Core/ocrclass/rule_edges/line_clusters.h"
#include "Core/ocrclass/rule_edges/line_partners.h"
#include "Core/ocrclass/rule_edges/line_tests.h"
#include "Core/ocrclass/rule_edges/line_work_record.h"

namespace zenk {

namespace {

constexpr bool REJECT_REGULAR_PITCH = false;  // dashed rules have it, too

// How long a line must be to be one however thick it is. Of a straight outline that is nearly its whole extent.
i32 sure_length(const POLY_STEP& outline, i32 segment_width, i32 extent) {
  // With an extent of 500 and a `segment_width` of 60 this gives 480, with an extent of 70 it
  // gives 60. For other shapes ANY leaves the decision to the factor.
  constexpr i32 ANY = 10000, CORNERS = 20;
  return poly_shape_class(outline) == 2 ? std::max(segment_width, extent - CORNERS) : ANY;
}

void collect_rejected_lines(LINE_LIST& kept, LINE_LIST* others) {
  // remove() already moves on to the next line, so only the other branch steps. The removed line
  // is owned here until it is handed over or deleted.
  for (DLIST_ITERATOR<LINE_SEGMENT> at(kept); *at;) {
    if (at->keep) {
      ++at;
    } else {
      LINE_SEGMENT* line = at.remove();
      others ? others->append_at_end(line) : delete line;
    }
  }
}

}  // namespace

void find_line_segments(LINE_WORK_RECORD& work, POLY_STEP& outline, i32 segment_width, LINE_LISTS& kept,
                        LINE_LISTS* others, const SEGMENT_PARAMS* parameters, WANTED_LINES wanted) {
  assert(std::ranges::all_of(kept, [](const LINE_LIST& lines) { return lines.empty(); }));
  const i32 width = outline.box.width(), height = outline.box.height();
  const auto may_have = [&](DIRECTION d) {
    return wanted != (is_row(d) ? WANTED_LINES::COLUMNS : WANTED_LINES::ROWS) &&
           (is_row(d) ? width : height) > segment_width;
  };
  if (!may_have(EAST) && !may_have(NORTH)) return;
  std::vector<POLY_STEP*> outlines{&outline};
  // The order counts: the outline is 0 and its k-th chain-coded child k, as `outline_number` has
  // it.
  for (POLY_BASE* child : outline.children)
    if (POLY_STEP* hole = as_outline(child)) outlines.push_back(hole);
  EDGE_LISTS segments;
  extract_edge_segments(work, outlines, segments);
  if (std::ranges::all_of(segments, [](const auto& list) { return list.empty(); })) return;
  // Takes the segments of all four directions, wanted or not, and must come before clustering,
  // which compares offsets free of skew.
  estimate_skew_field(work, outline.box, segments);

  for (const DIRECTION d : {EAST, NORTH, WEST, SOUTH}) {
    if (!may_have(d)) continue;
    cluster_line_segments(d, work.cluster_tolerance, segments[d], work_image_resolution(work), kept[d]);
    // Hooks go first, so that they don't count in the ends and the fill that classifying measures.
    trim_line_end_hooks(kept[d]);
    classify_lines(work, outline, segment_width, kept[d]);
  }

  const bool inverse = poly_test_flag(outline, POLY_INVERSE);
  const f64 factor = (parameters ? *parameters : SEGMENT_PARAMS{}).partner_factor;
  for (const DIRECTION upper : inverse ? std::array{EAST, NORTH} : std::array{WEST, SOUTH})
    pair_line_edges(work, outline,
                    {factor, sure_length(outline, segment_width, is_row(upper) ? width : height), 4 * segment_width,
                     work.thickest_line},
                    kept[upper], kept[opposite(upper)]);
  if (REJECT_REGULAR_PITCH) regular_pitch_pairs(kept[EAST]);
  reject_fragmented_pairs(kept[EAST]);
  // Both edges of a pair may have lost `keep`, so all four lists are gone through.
  for (const DIRECTION d : {EAST, NORTH, WEST, SOUTH})
    collect_rejected_lines(kept[d], others ? &(*others)[d] : nullptr);
}

}  // namespace zenk
