/*
 * Builds, copies, merges and turns clumps, and settles the pointers between clumps, letters and
 * twins when one of them ends. Outlines are only pointed to, so merging moves pointers and unites
 * boxes while the outlines stay in their tree. Robust rows are measured on demand and cached;
 * adding outlines, absorbing and turning all drop these caches. A turn also carries the line
 * levels over to the other axis.
 */
#include "Core/ocrclass/records/clump.h"

#include <algorithm>
#include <cassert>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/outline_measures.h"
#include "Core/ocrclass/records/word_lattice.h"

namespace zenk {

// Without this clearing, the clump that ends second would delete the pair again.
CLUMP_PAIR::~CLUMP_PAIR() {
  if (clump) clump->neighbour_link = nullptr;
  if (twin) twin->neighbour_link = nullptr;
}

CLUMP::CLUMP() = default;

CLUMP::~CLUMP() {
  delete neighbour_link;
  // Borrowed letters still name another clump as their end, and that link must survive this piece.
  if (ending_borrowed) return;
  // These letters may belong to other clumps, so they are only detached. Letters owned here are
  // still alive at this point, because members are destroyed after the destructor's body.
  for (LETTER_REC* letter : ending_letters) {
    letter->end_clump = nullptr;
    letter->ends_listed = false;
  }
}

std::unique_ptr<CLUMP> clump_from_outline(POLY_STEP& outline) {
  auto clump = std::make_unique<CLUMP>();
  clump->outlines.push_back(&outline);
  clump->box = outline.box;
  clump->class_byte = outline.shape_class;
  clump_set_flags(*clump, CLUMP::INVERSE, poly_test_flag(outline, POLY_INVERSE));
  return clump;
}

// neighbour_link stays behind on purpose: two clumps owning one pair through it would both delete
// it. The cached robust rows and slant come along and hold only while the copy stands for the same
// outlines; clump_add_outlines clears them.
void clump_copy(CLUMP& copy, const CLUMP& clump) {
  copy.line_link = clump.line_link;
  copy.flags = clump.flags;
  copy.box = clump.box;
  copy.baseline = clump.baseline;
  copy.descender_line = clump.descender_line;
  copy.x_line = clump.x_line;
  copy.cap_line = clump.cap_line;
  copy.band_top = clump.band_top;
  copy.band_bottom = clump.band_bottom;
  copy.body_top_saved = clump.body_top_saved;
  copy.body_bottom_saved = clump.body_bottom_saved;
  copy.quarter_height = clump.quarter_height;
  copy.line_score = clump.line_score;
  copy.line_vote = clump.line_vote;
  copy.nhood_mark = clump.nhood_mark;
  copy.robust_top = clump.robust_top;
  copy.robust_bottom = clump.robust_bottom;
  copy.slant = clump.slant;
  copy.underline_size = clump.underline_size;
  copy.underline_gap = clump.underline_gap;
  copy.class_byte = clump.class_byte;
  copy.aux = clump.aux;
}

std::unique_ptr<CLUMP> clump_copy(const CLUMP& clump) {
  auto copy = std::make_unique<CLUMP>();
  clump_copy(*copy, clump);
  return copy;
}

void clump_reset_caches(CLUMP& clump) {
  clump.gap_cache = clump.robust_top = clump.robust_bottom = NOT_SET;
  clump.slant = SLANT_NOT_MADE;
  clump.division = CLUMP::NOT_TRIED;
}

i16 clump_robust_top(CLUMP& clump) {
  // Only the first outline is measured, so the order of the outlines matters.
  if (clump.robust_top == NOT_SET)
    clump.robust_top = clump.outlines.empty() ? clump.box.y0 : outline_robust_top(*clump.outlines.front());
  return clump.robust_top;
}

i16 clump_robust_bottom(CLUMP& clump) {
  if (clump.robust_bottom == NOT_SET)
    clump.robust_bottom = clump.outlines.empty() ? clump.box.y1 : outline_robust_bottom(*clump.outlines.front());
  return clump.robust_bottom;
}

void clump_add_outlines(CLUMP& clump, std::span<POLY_STEP* const> outlines) {
  clump.outlines.insert(clump.outlines.end(), outlines.begin(), outlines.end());
  // The box is rebuilt from nothing, so any box set by hand before is lost.
  clump.box = {};
  for (const POLY_STEP* outline : clump.outlines) clump.box |= outline->box;
  clump_reset_caches(clump);
}

void clump_add_outline_list(CLUMP& clump, const DLIST<POLY_BASE>& nodes) {
  std::vector<POLY_STEP*> outlines;
  for (POLY_BASE* node : nodes)
    if (POLY_STEP* outline = as_outline(node)) outlines.push_back(outline);
  clump_add_outlines(clump, outlines);
}

void clump_absorb(CLUMP& first, std::unique_ptr<CLUMP> second) {
  // `second` is deleted on return, and a list still holding it would be left with a dead entry.
  // Its own letters go with it.
  assert(!second->is_linked());
  first.quarter_height = std::max(first.quarter_height, second->quarter_height);
  first.line_score = std::max(first.line_score, second->line_score);
  first.line_vote = std::max(first.line_vote, second->line_vote);
  first.outlines.insert(first.outlines.end(), second->outlines.begin(), second->outlines.end());
  first.box |= second->box;
  first.letters.delete_all();
  clump_reset_caches(first);

  constexpr u32 OF_BOTH = CLUMP::ROW_RUN | CLUMP::ROW_RUN_SURE;
  // All other flags of `first` pass unchanged, and none is taken from `second`. With 0xC1 in
  // `first` and 0x40 in `second`, 0x41 remains.
  first.flags &= second->flags | ~OF_BOTH;
  // The four levels are set together, so the baseline alone tells whether they are missing; mixing
  // levels of two lines is avoided.
  if (first.baseline == NOT_SET) {
    first.baseline = second->baseline;
    first.descender_line = second->descender_line;
    first.x_line = second->x_line;
    first.cap_line = second->cap_line;
  }
}

void clump_move_outlines(CLUMP& clump, POLY_BASE& from, POLY_BASE& to) {
  for (POLY_STEP* outline : clump.outlines) {
    // The node has to leave its old parent's list before it can enter another, so every outline
    // must be a child of `from`.
    from.children.unlink(outline);
    poly_add_child(to, outline);
  }
}

// --- Turns ---

namespace {

// Levels are places on the axis across the line: y, and x of vertical text. A turn to the right leads from x to y
// without a change, one to the left from y to x; the other way they are counted from the far edge.
void turn_levels(CLUMP& clump, i32 far_edge, bool keeps_places) {
  if (!keeps_places) {
    // NOT_SET has to pass through untouched, or it would turn into an ordinary-looking level. With
    // a far edge of 1000, level 300 becomes 700.
    const auto turned = [far_edge](i16 level) { return level == NOT_SET ? NOT_SET : clamp_i16(far_edge - level); };
    // Counting from the far edge reverses the order, so top and bottom change places: 100 and 140
    // become 860 and 900. Equal values stay equal and still mean that no band was found.
    const i16 top = clump.band_top;
    clump.band_top = turned(clump.band_bottom);
    clump.band_bottom = turned(top);
    for (i16 CLUMP::*level : {&CLUMP::baseline, &CLUMP::descender_line, &CLUMP::x_line, &CLUMP::cap_line})
      clump.*level = turned(clump.*level);
  }
  clump.flags ^= CLUMP::VERTICAL;
  clump_reset_caches(clump);
}

}  // namespace

void box_rotate_right_b(CLUMP& clump, I2COORD extent) {
  clump.box = clump.box.rotate_right(extent);
  for (LETTER_REC* letter : clump.letters) letter->box = letter->box.rotate_right(extent);
  turn_levels(clump, extent.y, clump_test_flags(clump, CLUMP::VERTICAL));
}

void clump_rotate_left(CLUMP& clump, I2COORD extent) {
  clump.box = clump.box.rotate_left(extent);
  for (LETTER_REC* letter : clump.letters) letter->box = letter->box.rotate_left(extent);
  // Undoes a right turn: level 300 on a page 1000 high became 700, and the turned page is 1000
  // wide, so it is 300 again.
  turn_levels(clump, extent.x, !clump_test_flags(clump, CLUMP::VERTICAL));
}

}  // namespace zenk
