#include "Engine/pparse/neighbours/line_bodies.h"

#include <algorithm>
#include <array>
#include <optional>

#include "Core/ocrclass/records/engine_state.h"
#include "host/base/statistics.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

// A letter looks this far for its line, in clump sizes.
constexpr f64 REACH_ALONG = 1.5, REACH_ACROSS = 2.3;
constexpr f64 BODY_END = 0.33;            // rows with less than this share of the clump's own ink end the body
constexpr f64 MOST_CLUMP_HEIGHTS = 10.0;  // of a body
constexpr i32 FULL_ROW = 255;

// How much ink stands in each pixel row of a window; paper outside.
struct InkRows {
  i32 top, bottom;  // the last row included
  std::span<const i32> ink;

  bool has(i32 y) const { return top <= y && y <= bottom; }
  i32 end(i32 step) const { return step < 0 ? top - 1 : bottom + 1; }  // of a walk up or down
  i32 at(i32 y) const { return ink[y - top]; }
  i32 sum(i32 from, i32 to) const {
    i32 total = 0;
    for (i32 y = std::max(from, top); y <= std::min(to, bottom); ++y) total += at(y);
    return total;
  }
};

void add_bucket_rows(NHOOD_GRAPH& graph, const NHOOD_WINDOW& window, i32 row) {
  constexpr i32 FIT = 65535 / FULL_ROW;  // so many buckets fit into 16 bits
  std::array<i32, BUCKET_SIZE> total{};
  const u8* strip = &graph.strip_profile[graph.bucket_index(window.first_col, row) * BUCKET_SIZE];
  for (i32 col = window.first_col; col <= window.last_col;) {
    std::array<u16, BUCKET_SIZE> sums{};
    for (const i32 end = std::min(col + FIT, window.last_col + 1); col < end; ++col, strip += BUCKET_SIZE)
      for (std::size_t i = 0; i < sums.size(); ++i) sums[i] = static_cast<u16>(sums[i] + strip[i]);
    for (std::size_t i = 0; i < sums.size(); ++i) total[i] += sums[i];
  }
  graph.row_profile.insert(graph.row_profile.end(), total.begin(), total.end());
}

// The rows of whole buckets, so that clumps that stand together share them.
InkRows ink_rows(NHOOD_GRAPH& graph, const NHOOD_WINDOW& window) {
  if (!graph.profile_key.same_buckets(window)) {
    graph.profile_key = window;
    graph.row_profile.clear();
    for (i32 row = window.first_row; row <= window.last_row; ++row) add_bucket_rows(graph, window, row);
  }
  const i32 top = graph.box.y0 + window.first_row * BUCKET_SIZE;
  const i32 bottom = graph.box.y0 + window.last_row * BUCKET_SIZE + BUCKET_SIZE - 1;
  return {top, std::min(bottom, graph.box.y1 - 1), graph.row_profile};
}

// The nearest row, on the way up (step -1) or down, where a gap between lines begins.
std::optional<i32> find_gap(const InkRows& rows, i32 from, i32 step, i32 min_gap) {
  i32 blank = 0;
  for (i32 y = from; y != rows.end(step); y += step) {
    blank = rows.at(y) == 0 ? blank + 1 : 0;
    if (blank >= min_gap) return y - (blank - 1) * step;
  }
  return std::nullopt;
}

// The first row, on the way up or down, that belongs to the body no more: it has next to no ink against the clump's own
// rows, or twice as much as the palest before it, which is the next line's. One beyond the window when there is none.
i32 find_body_end(const InkRows& rows, i32 from, i32 step, i32 peak, bool alone) {
  const i32 least = alone ? 0 : static_cast<i32>(dblmuldbl(peak, BODY_END));
  i32 palest = 2 * peak, y = from;
  for (; y != rows.end(step); y += step) {
    const i32 ink = rows.at(y);
    if (ink <= least || ink >= 2 * palest) break;
    if (!alone) palest = std::min(palest, ink);
  }
  return y;
}

struct Body {
  i32 top, bottom;
};

// The rows around a low clump that its line fills; none when it seems to stand in no line. `peak` is the most ink in
// the clump's own rows.
std::optional<Body> find_body(const NHOOD_GRAPH& graph, const I2BOX& box, const InkRows& rows, i32 peak) {
  if (peak == 0 || (peak < graph.min_peak && peak < 2 * box.width())) return std::nullopt;
  // Clumps may reach out of the region.
  const i32 above = std::clamp<i32>(box.y0, rows.top, rows.bottom);
  const i32 below = std::clamp<i32>(box.y1, rows.top, rows.bottom);
  bool alone = false;  // in a narrow band between two gaps, which is the body as a whole
  if (const std::optional<i32> gap = find_gap(rows, above, -1, graph.min_gap))
    if (const std::optional<i32> next_gap = find_gap(rows, below, 1, graph.min_gap))
      alone = *next_gap - *gap < graph.gap_band;
  Body body{find_body_end(rows, above, -1, peak, alone), find_body_end(rows, below, 1, peak, alone)};
  const i32 height = body.bottom - body.top;
  const bool too_high =
      height > graph.sure_band && static_cast<f32>(height) > dblmuldbl(box.height(), MOST_CLUMP_HEIGHTS);
  if (too_high || (!rows.has(body.top) && !rows.has(body.bottom))) return std::nullopt;

  // Low bodies grow to the size of small letters, towards the side with more ink.
  if (height < graph.small_height) {
    const i32 highest = std::max(body.bottom - graph.small_height, rows.top);
    const i32 lowest = std::min(body.top + graph.small_height, rows.bottom);
    if (rows.sum(highest, body.top - 1) <= rows.sum(body.bottom + 1, lowest)) {
      body.bottom = lowest;
    } else {
      body.top = highest;
    }
  }
  return body;
}

void set_band(CLUMP& clump, i32 top, i32 bottom) {
  clump.band_top = clamp_i16(top);
  clump.band_bottom = clamp_i16(bottom);
}
void save_band(CLUMP& clump) {
  clump.body_top_saved = clump.band_top;
  clump.body_bottom_saved = clump.band_bottom;
}

void reject_body(CLUMP& clump) {
  clump.line_score = -1;
  clump.quarter_height = 0;
  const i32 middle = (clump.box.y0 + clump.box.y1) / 2;
  set_band(clump, middle, middle);
}

}  // namespace

void nhood_strip_profile(NHOOD_GRAPH& graph) {
  graph.strip_profile.assign(graph.bucket_means.size() * BUCKET_SIZE, 0);
  graph.profile_key = {};
  for_each_clump(graph, [&graph](const CLUMP& clump) {
    const I2BOX& box = clump.box;
    const i32 height = box.height(), width = box.width();
    if (height >= graph.profile_height) return;
    // Dots and dashes are made as high as small letters, and high clumps lose what may stick out of the body.
    i32 extension = (graph.extension_base - height) / 4;
    if (extension > 0 && width > graph.small_height && height > graph.small_height / 2) extension = 0;

    const i32 first_col = std::max((box.x0 - graph.box.x0) / BUCKET_SIZE, 0);
    const i32 last_col = std::min((box.x1 - graph.box.x0) / BUCKET_SIZE, graph.cols - 1);
    const i32 top = std::max(box.y0 - extension - graph.box.y0, 0);
    const i32 bottom = std::min(box.y1 + extension - graph.box.y0, graph.rows * BUCKET_SIZE);
    for (i32 y = top; y < bottom; ++y) {
      u8* strip = &graph.strip_profile[graph.bucket_index(0, y / BUCKET_SIZE) * BUCKET_SIZE];
      for (i32 col = first_col; col <= last_col; ++col) {
        u8& ink = strip[col * BUCKET_SIZE + y % BUCKET_SIZE];
        ink = static_cast<u8>(std::min(ink + width, FULL_ROW));
      }
    }
  });
}

void nhood_make_lines(NHOOD_GRAPH& graph) {
  for_each_clump(graph, [&graph](CLUMP& clump) {
    if (clump.quarter_height == -1) makeline(graph, clump);
    return !engine_state().cancelled();
  });
}

void makeline(NHOOD_GRAPH& graph, CLUMP& clump) {
  const I2BOX& box = clump.box;
  const i32 height = box.height(), width = box.width();
  const bool letter_size =
      height > graph.small_height || (width > graph.small_height && height > graph.small_height / 2);
  if (letter_size) {
    set_band(clump, box.y0, box.y1);
    save_band(clump);
    return;
  }

  const InkRows rows = ink_rows(graph, nhood_search_window(graph, box, REACH_ALONG, REACH_ACROSS));
  i32 peak = 0;
  for (i32 y = std::max<i32>(box.y0, rows.top); y < std::min<i32>(box.y1, rows.bottom); ++y)
    peak = std::max(peak, rows.at(y));
  const std::optional<Body> body = find_body(graph, box, rows, peak);
  if (!body) {
    reject_body(clump);
    save_band(clump);
    return;
  }
  set_band(clump, body->top, body->bottom);
  save_band(clump);
  if (peak < graph.min_peak) {
    reject_body(clump);  // too little ink for a line; the search for repeats wants the body all the same
  } else if (_makeline_fix_29 && body->top != body->bottom) {
    set_band(clump, box.y0, box.y1);
  }
}

}  // namespace zenk
