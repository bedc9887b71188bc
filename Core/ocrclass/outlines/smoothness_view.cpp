/*
 * Judges how smoothly chain-coded outlines run and passes each verdict to a drawing callback. The
 * turns of an outline feed a rolling window number, a table of marks sorts the windows, and the
 * votes of an outline and those inside it are weighed together. The table is indexed without a
 * check, so it must hold TURN_WINDOWS entries.
 */
#include "Core/ocrclass/outlines/smoothness_view.h"

#include <cstdio>
#include <cstring>
#include <memory>

#include "Core/ocrclass/records/chain_outline.h"
#include "host/base/strings.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

constexpr i32 TURNS = 8;  // of a window

bool is_judged(const POLY_BASE& node) {
  constexpr i32 LEAST_STEPS = 32;
  return node.kind == POLYT_STEP && node.count >= LEAST_STEPS;
}

void add_windows(const POLY_STEP& outline, std::span<const u8> marks, WINDOW_VOTES& votes) {
  i32 window = 0, steps = 0;
  const auto shift_in = [&](int turn) {
    // The modulo drops the turn that is now nine back, as its weight has grown to 3 to the 8th.
    window = (3 * window + turn) % TURN_WINDOWS;
    if (++steps < TURNS) return;
    marks[window] ? ++votes.marked : ++votes.unmarked;
  };
  const int last = step_code_at(outline, outline.count - 1);
  // The first turn is thus the one from the last step to the first. With the 7 turns added at the
  // end, 32 steps give 39 turns and 32 full windows.
  int before = last;
  for_each_step(outline, [&](i32, i32, int code) {
    shift_in((code - before) & 3);
    before = code;
  });
  // The windows that reach over the end see the first turn again, and then straight steps.
  shift_in((step_code_at(outline, 0) - last) & 3);
  for (i32 i = 2; i < TURNS; ++i) shift_in(0);
}

}  // namespace

bool outline_turn_window_votes(const POLY_BASE& node, std::span<const u8> marks, WINDOW_VOTES& votes,
                               bool with_children) {
  if (!is_judged(node)) return false;
  poly_tree_visit(node, [&](const POLY_BASE& n) {
    if (!is_judged(n)) return false;
    add_windows(*as_outline(&n), marks, votes);
    return with_children;
  });
  return true;
}

void outlines_show_smoothness(const DLIST<POLY_BASE>& nodes, std::span<const u8> marks, const DRAW_SMOOTHNESS& draw) {
  constexpr i32 TOO_LARGE = 500;  // pixels
  // The share must be exceeded: of 100 votes 80 are still rough, 81 are smooth.
  constexpr f64 SMOOTH_SHARE = 0.8;
  for (const POLY_BASE* top : nodes)
    poly_tree_visit(*top, [&](const POLY_BASE& node) {
      const POLY_STEP* outline = as_outline(&node);
      // True goes on to the children, so letters inside a large frame are still judged one by one.
      if (!outline || node.box.width() >= TOO_LARGE || node.box.height() >= TOO_LARGE) return true;
      WINDOW_VOTES votes;
      if (!outline_turn_window_votes(node, marks, votes, true))
        draw(*outline, SMOOTHNESS::NOT_JUDGED);
      else if (votes.marked > SMOOTH_SHARE * (votes.marked + votes.unmarked))
        draw(*outline, SMOOTHNESS::SMOOTH);
      else
        draw(*outline, SMOOTHNESS::ROUGH);
      return false;
    });
}

std::vector<u8> read_turn_window_marks(const char* path) {
  constexpr std::size_t VALUES = 50;  // of a line
  std::vector<u8> marks;
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(fopenU8(path, "r"), std::fclose);
  char line[120];
  while (file && marks.size() < TURN_WINDOWS && std::fgets(line, sizeof line, file.get())) {
    const std::size_t length = std::strcspn(line, "\r\n");
    for (std::size_t i = 0; i < std::min(length, 2 * VALUES); i += 2) marks.push_back(line[i] != '0');
  }
  // 131 full lines give 6550 marks and the next one more than the 11 still needed, so the surplus
  // is cut. Without a file all marks are 0 and each judged outline comes out rough.
  marks.resize(TURN_WINDOWS);
  return marks;
}

void clumps_debug_from_file(const DLIST<POLY_BASE>& nodes, const DRAW_SMOOTHNESS& draw) {
  outlines_show_smoothness(nodes, read_turn_window_marks(pparse_smoothness_marks.value), draw);
}

}  // namespace zenk
