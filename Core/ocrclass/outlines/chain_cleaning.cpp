#include "Core/ocrclass/outlines/chain_cleaning.h"

#include <bit>
#include <cstdlib>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

constexpr i32 LEAST_STEPS = 12;
constexpr f64 LEAST_GAIN = 0.0625;  // share of the steps that must go, or the chain stays as it is
constexpr i32 SPECK_SHARE = 6;      // a hole counts when its area exceeds the height by this

constexpr u32 ALL_DIRECTIONS = 15;
constexpr u32 bit(u8 code) { return 1u << code; }
constexpr bool opposite(u8 a, u8 b) { return (a ^ b) == 2; }

// Goes along the codes and writes what remains to their front: its number. What was written last is looked at again
// with each code; at the beginning the codes at the chain's end take its place. `start` moves when those go.
i32 smooth_codes(std::vector<u8>& codes, I2COORD& start) {
  i32 kept = 0, end = static_cast<i32>(codes.size());
  const auto code = [&codes](i32 i) -> u8& { return codes[i]; };
  const auto kept_before = [&](i32 n) { return kept >= n ? code(kept - n) : code(end + kept - n); };
  for (i32 i = 0; i < end;) {
    const u8 now = code(i++);
    const u32 last_three = bit(kept_before(2)) | bit(kept_before(1)) | bit(now);
    const bool is_loop = (last_three | bit(kept_before(3))) == ALL_DIRECTIONS;
    const bool begins_loop = i < end && (last_three | bit(code(i))) == ALL_DIRECTIONS;
    const bool is_bump = kept >= 2 && std::popcount(last_three) == 3 && !begins_loop;
    if (is_loop && kept < 3) {
      for (; kept < 3; ++kept) start -= step_vector(code(--end));
      kept = 0;
      continue;
    }
    if (is_loop) {
      kept -= 3;
    } else if (is_bump) {
      // Two of the three steps cancel each other.
      const u8 a = code(kept - 2), b = code(kept - 1);
      code(kept - 2) = opposite(now, a) ? b : opposite(now, b) ? a : now;
      --kept;
    } else {
      code(kept++) = now;
      continue;
    }
    if (i < end) code(kept++) = code(i++);
  }
  return kept;
}

// The records of rules refer to their pieces, which may lie within a letter.
bool holds_piece_of_rule(const POLY_BASE& node) {
  bool found = false;
  poly_tree_visit(node, [&found](const POLY_BASE& inner) {
    found |= poly_test_flag(inner, POLY_PART_OF_LINE);
    return !found;
  });
  return found;
}

}  // namespace

void outline_remove_spurs(POLY_STEP& outline) {
  if (outline.count < LEAST_STEPS || outline.box.width() == 1 || outline.box.height() == 1) return;
  const i32 speck = (outline.box.height() - 1 + SPECK_SHARE) / SPECK_SHARE;
  POLY_LIST holes;
  holes.append_list(outline.children);

  std::vector<u8> codes(static_cast<std::size_t>(outline.count));
  outline_get_steps(outline, 0, codes);
  I2COORD start = outline.start;
  const i32 kept = smooth_codes(codes, start);
  const bool gains = static_cast<f32>(outline.count - kept) > dblmuldbl(outline.count, LEAST_GAIN);
  if (gains && kept > outline.count / 2) {
    const u16 flags = outline.flags;
    const u8 height = outline.height;
    POLY_BASE* const parent = outline.parent;
    outline_set_chain(outline, start, std::span(codes).first(static_cast<std::size_t>(kept)));
    outline.flags = flags;
    outline.height = height;
    outline.parent = parent;
  }
  while (POLY_BASE* hole = holes.pop_front()) {
    if (std::abs(poly_area_with_children(*hole)) > speck || holds_piece_of_rule(*hole)) {
      outline.children.append_at_end(hole);
      outline.box |= hole->box;
    } else {
      delete hole;
    }
  }
}

}  // namespace zenk
