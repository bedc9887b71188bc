// What text lines and blocks cost, for each clump: it may grow with the logarithm of their number, and no faster.
//
// Set text has columns of words on a sheet that grows with it; scattered clumps make a line each, which is the worst
// that a page of dots can do.
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>

#include "Engine/pparse/block_map.h"

namespace zenk {
namespace {

void add(DLIST<CLUMP>& clumps, const I2BOX& box) {
  auto* clump = new CLUMP;
  clump->box = box;
  clump->quarter_height = 8;
  clump_set_aux(*clump, CELL_TEXT);
  clumps.append_at_end(clump);
}

void set_text(DLIST<CLUMP>& clumps, i32 count) {
  constexpr i32 COLUMN = 900, GUTTER = 80, LINE = 48, LETTER = 20;  // pixels
  const i32 height = static_cast<i32>(std::sqrt(count * 0.5 * LINE * LETTER * 2));
  std::mt19937 random(1);
  for (i32 left = 0; clumps.size() < count; left += COLUMN + GUTTER)
    for (i32 top = 0; top < height && clumps.size() < count; top += LINE)
      for (i32 x = left; x < left + COLUMN; x += random() % 6 == 0 ? 2 * LETTER : LETTER)
        add(clumps, {x, top + (random() % 3 ? 10 : 0), x + LETTER - 4, top + 32});
}

void scatter(DLIST<CLUMP>& clumps, i32 count) {
  const i32 side = static_cast<i32>(std::sqrt(count) * 60);
  std::mt19937 random(1);
  const auto any = [&random](i32 below) { return static_cast<i32>(random() % static_cast<u32>(below)); };
  for (i32 i = 0; i < count; ++i) {
    const i32 x = any(side), y = any(side);
    add(clumps, {x, y, x + 4 + any(20), y + 4 + any(20)});
  }
}

// A frame that was taken for a letter, around all others.
void framed(DLIST<CLUMP>& clumps, i32 count) {
  scatter(clumps, count - 1);
  I2BOX all;
  for (const CLUMP* clump : clumps) all |= clump->box;
  all.outset(1);
  add(clumps, all);
}

void text_lines(benchmark::State& state, void (*fill)(DLIST<CLUMP>&, i32)) {
  const auto count = static_cast<i32>(state.range(0));
  for (auto _ : state) {
    state.PauseTiming();
    OWNED_DLIST<CLUMP> clumps;
    fill(clumps, count);
    state.ResumeTiming();
    compute_block_map(clumps, {.page_parse = false, .on_blocks = [&](const CL_SET& set, const CL_SET&) {
                                 state.counters["lines"] = set.line_count();
                                 state.counters["blocks"] = set.block_count();
                               }});
  }
  state.counters["each"] =
      benchmark::Counter(count, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK_CAPTURE(text_lines, set, set_text)->Arg(2000)->Arg(50000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(text_lines, scattered, scatter)->Arg(2000)->Arg(50000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(text_lines, framed, framed)->Arg(2000)->Arg(50000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zenk
