// What text lines and blocks cost, for each clump: it may grow with the logarithm of their number, and no faster.
//
//   text_lines_bench [--benchmark_filter=NAME]
//
// Set text has columns of words on a sheet that grows with it. The other pages are what could cost more: clumps that
// find no line, lines that run across the whole page, and lines that grow by one clump in each round of joins.
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>
#include <vector>

#include "Engine/pparse/text_lines/block_map.h"

namespace zenk {
namespace {

using BOXES = std::vector<I2BOX>;

BOXES set_text(i32 count) {
  constexpr i32 COLUMN = 900, GUTTER = 80, LINE = 48, LETTER = 20;  // pixels
  const i32 height = static_cast<i32>(std::sqrt(count * 0.5 * LINE * LETTER * 2));
  std::mt19937 random(1);
  BOXES boxes;
  const auto missing = [&] { return static_cast<i32>(boxes.size()) < count; };
  for (i32 left = 0; missing(); left += COLUMN + GUTTER)
    for (i32 top = 0; top < height && missing(); top += LINE)
      for (i32 x = left; x < left + COLUMN; x += random() % 6 == 0 ? 2 * LETTER : LETTER)
        boxes.push_back({x, top + (random() % 3 ? 10 : 0), x + LETTER - 4, top + 32});
  return boxes;
}

i32 side_of(i32 count) { return static_cast<i32>(std::sqrt(count) * 60); }

BOXES scattered(i32 count) {
  std::mt19937 random(1);
  const auto any = [&random](i32 below) { return static_cast<i32>(random() % static_cast<u32>(below)); };
  BOXES boxes;
  for (i32 i = 0; i < count; ++i) {
    const i32 x = any(side_of(count)), y = any(side_of(count));
    boxes.push_back({x, y, x + 4 + any(20), y + 4 + any(20)});
  }
  return boxes;
}

// A frame that was taken for a letter, around all others.
BOXES framed(i32 count) {
  BOXES boxes = scattered(count - 1);
  boxes.push_back({0, 0, side_of(count) + 30, side_of(count) + 30});
  return boxes;
}

// One rule across the page.
BOXES wide_line(i32 count) {
  BOXES boxes = scattered(count - 1);
  const i32 middle = side_of(count) / 2;
  boxes.push_back({0, middle, side_of(count), middle + 20});
  return boxes;
}

BOXES tall_lines(i32 count) {
  constexpr i32 LINES = 20;
  BOXES boxes = scattered(count - LINES);
  for (i32 i = 0; i < LINES; ++i) {
    const i32 x = side_of(count) / LINES * i;
    boxes.push_back({x, 0, x + 6, side_of(count)});
  }
  return boxes;
}

BOXES grid(i32 count) {
  const i32 columns = static_cast<i32>(std::ceil(std::sqrt(count)));
  BOXES boxes;
  for (i32 i = 0; i < count; ++i) {
    const i32 x = i % columns * 30, y = i / columns * 30;
    boxes.push_back({x, y, x + 8, y + 8});
  }
  return boxes;
}

// A table of contents: rows of dots between words and numbers.
BOXES leaders(i32 count) {
  constexpr i32 ROW = 90, WORD = 10;  // clumps
  BOXES boxes;
  for (i32 i = 0; i < count; ++i) {
    const i32 place = i % ROW, row = i / ROW, sheet = row / 600;
    const bool is_letter = place < WORD || place >= ROW - 2;
    const i32 x = sheet * 1700 + (place < WORD ? place * 20 : 200 + (place - WORD) * 17), y = row % 600 * 50;
    boxes.push_back(is_letter ? I2BOX(x, y, x + 16, y + 28) : I2BOX(x, y + 23, x + 5, y + 28));
  }
  return boxes;
}

BOXES stairs(i32 count) {
  constexpr i32 STEP = 8, STEPS = 4000;
  BOXES boxes;
  for (i32 i = 0; i < count; ++i) {
    const i32 y = i % STEPS * STEP, x = (y + i / STEPS * 2000) % 32000;
    boxes.push_back({x, y, x + 30, y + 20});
  }
  return boxes;
}

// Boxes in boxes.
BOXES nested(i32 count) {
  BOXES boxes;
  for (i32 i = 0; i < count; ++i) {
    const i32 edge = i * (16000 / count + 1) % 16000;
    boxes.push_back({edge, edge, 32700 - edge, 32700 - edge});
  }
  return boxes;
}

void text_lines(benchmark::State& state, BOXES (*page)(i32)) {
  const auto count = static_cast<i32>(state.range(0));
  const BOXES boxes = page(count);
  for (auto _ : state) {
    state.PauseTiming();
    OWNED_DLIST<CLUMP> clumps;
    for (const I2BOX& box : boxes) {
      auto* clump = new CLUMP;
      clump->box = box;
      clump->quarter_height = 8;
      clump_set_aux(*clump, CELL_TEXT);
      clumps.append_at_end(clump);
    }
    state.ResumeTiming();
    compute_block_map(clumps, {.page_parse = false, .on_blocks = [&](const CL_SET& set, const CL_SET&) {
                                 state.counters["lines"] = set.line_count();
                                 state.counters["blocks"] = set.block_count();
                               }});
  }
  state.counters["each"] =
      benchmark::Counter(count, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

#define PAGE(name) \
  BENCHMARK_CAPTURE(text_lines, name, name)->Arg(2000)->Arg(50000)->Unit(benchmark::kMillisecond)->MinTime(0.2)
PAGE(set_text);
PAGE(scattered);
PAGE(framed);
PAGE(wide_line);
PAGE(tall_lines);
PAGE(grid);
PAGE(leaders);
PAGE(stairs);
PAGE(nested);

}  // namespace
}  // namespace zenk
