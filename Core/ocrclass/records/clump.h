// Clumps: groups of outlines that are handled as one object. A connected piece of ink with its holes, an "i" with its
// dot, a piece cut off a touching pair, or an inserted space.
//
// A clump stands in one list at a time: a region's, a line's, or that of the stage at work. It owns the letters that
// start at it, never its outlines: those live in the outline tree. Who deletes a clump for good takes its outlines out
// of the tree as well (clump_release); who deletes an outline takes it out of its clump first.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "Core/ocrclass/base/owned_list.h"
#include "Core/ocrclass/records/outline_node.h"
#include "host/base/geometry.h"
#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

struct BK_LINE;
struct CLUMP;
struct LETTER_REC;
struct LINE_REC;
struct POLY_STEP;
struct WORD_HYPOTHESIS;

inline constexpr i16 NOT_SET = -32767;      // line levels and cached rows
inline constexpr int SLANT_NOT_MADE = 129;  // clump_slant has not run

// What joins a clump and its twin in the turned copy of a neighbourhood. Both point to it; whichever ends first deletes
// it, and its end clears both pointers. The neighbourhood search derives its own record from this.
struct CLUMP_PAIR {
  CLUMP* clump = nullptr;
  CLUMP* twin = nullptr;

  CLUMP_PAIR() = default;
  CLUMP_PAIR(const CLUMP_PAIR&) = delete;
  CLUMP_PAIR& operator=(const CLUMP_PAIR&) = delete;
  virtual ~CLUMP_PAIR();
};

struct CLUMP : DLIST_PTR {
  enum FLAG : u32 {
    INVERSE = 0x1,        // made from an outline of light on dark
    JOINED = 0x2,         // blocking: has taken in another clump
    CONFIRMED = 0x4,      // recognition: amm confirmed its letter
    LINE_END = 0x8,       // of a space clump: the line ends here
    TAB = 0x10,           // of a space clump: a column gap
    LETTER_LIKE = 0x20,   // passed the letter test; later: of fixed pitch
    ROW_RUN = 0x40,       // in a row of five alike, and in a confirmed one. A joined clump keeps the two only when both
    ROW_RUN_SURE = 0x80,  // parts have them
    COLUMN_RUN = 0x100,
    COLUMN_RUN_SURE = 0x200,
    STOOD_LOWER = 0x400,  // came from a line below, or above, the one that it is in
    STOOD_HIGHER = 0x800,
    LABEL = 0x1000,  // first of a line of a label region: may be a bullet
    BLOCKING_MARK = 0x2000,
    RUN_REJECTED = 0x4000,  // judged by the search for repeats
    CAPITALS_WORD = 0x8000,
    FULL_CAPITAL = 0x10000,
    VERTICAL = 0x20000,      // of vertical text
    NO_DIRECTION = 0x40000,  // could not be told
    DITTO = 0x80000,         // two strokes that stand for the word above
    IN_CELL = 0x100000,      // in a word of a typewriter face, within other print
    SIGNATURE = 0x200000,
    DOT_MATRIX = 0x400000,
    LIKE_LINE_ABOVE = 0x800000,  // neighbourhood: a line of like clumps above, and one well above
    LIKE_LINE_FAR_ABOVE = 0x1000000,
    LIKE_LINE_BELOW = 0x2000000,
    LIKE_LINE_FAR_BELOW = 0x4000000,
  };

  std::vector<POLY_STEP*> outlines;         // not owned. The first one stands for the clump in many tests
  OWNED_SLIST<LETTER_REC> letters;          // that start here, by rising clump count
  std::vector<LETTER_REC*> ending_letters;  // whose end clump this is
  OWNED_SLIST<WORD_HYPOTHESIS> hypotheses;  // of a running word search
  LETTER_REC* best_letter = nullptr;        // scratch of the same: best letter that ends here, and its score
  f32 best_score = 0;
  f32 measure = 0;               // the outline count while a page file is loaded
  BK_LINE* line_link = nullptr;  // the line that blocking has put it into
  CLUMP* stands_for = nullptr;   // of a trial copy: the clump of the line that it stands for
  CLUMP_PAIR* neighbour_link = nullptr;
  u32 flags = 0;  // FLAG
  I2BOX box;

  // Levels of its text line, set together: clump_set_ranges. y grows downwards, so the cap line is the smallest.
  i16 baseline = NOT_SET;
  i16 descender_line = NOT_SET;
  i16 x_line = NOT_SET;
  i16 cap_line = NOT_SET;

  // Neighbourhood search.
  i16 band_top = 0, band_bottom = 0;  // the line's body at the clump; equal: none found
  i16 body_top_saved = NOT_SET, body_bottom_saved = NOT_SET;
  i16 quarter_height = 0;  // a quarter of the body's height; -1 still to be made, 0 unknown
  i16 line_score = 0;      // evidence that it belongs to a text line
  i16 line_vote = 0;       // the neighbours' vote for it
  i16 nhood_mark = 0;      // -1: left out of the turned search

  // Caches; clump_reset_caches.
  i16 gap_cache = NOT_SET;  // gap to the next clump of the list, in whatever direction it was asked for first
  i16 robust_top = NOT_SET, robust_bottom = NOT_SET;
  u8 slant = SLANT_NOT_MADE;  // 0 upright, else how steep: 4 rises 4 for 1 to the right
  enum : u8 { NOT_TRIED, WHOLE, DIVIDED } division = NOT_TRIED;  // whether its outlines stand in two groups: sepchop

  u8 underline_size = 0;           // thickness of its underline; 0 none (mark_a)
  i8 underline_gap = 0;            // from the baseline to the underline (mark_b)
  u8 chop_strength = 0;            // of the cut that made it; 0 none
  u8 class_byte = 1;               // class, space kind and side bits: read them with the functions below
  u8 aux = 0;                      // map kind of page parse: 1 text, 2 maybe, 4 noise, 8 graphic, 16 separator
  bool outlines_left_out = false;  // of a trial copy: lacks outlines of its source
  bool ending_borrowed = false;    // of a trial piece: its ending letters still end at the clump that it was cut from

  CLUMP();
  ~CLUMP();  // ends its pair and its letters; letters that end here lose their end clump
  CLUMP(const CLUMP&) = delete;
  CLUMP& operator=(const CLUMP&) = delete;
};

// A clump that owns its outlines: traced from a bitmap, for one letter.
struct JOINED_CLUMP : CLUMP {
  POLY_LIST owned_outlines;
};

// --- Fields ---

inline bool clump_test_flags(const CLUMP& clump, u32 mask) { return (clump.flags & mask) != 0; }
inline void clump_set_flags(CLUMP& clump, u32 mask, bool on = true) {
  clump.flags = on ? clump.flags | mask : clump.flags & ~mask;
}
inline void clump_clear_marks(CLUMP& clump) { clump.flags &= ~0x3eu; }  // bits 0x2 to 0x20

// Class 0 to 15: the outline's shape class, 5 and 6 for members of repeated rows and columns.
inline int clump_class(const CLUMP& clump) { return clump.class_byte & 15; }
inline void clump_set_class(CLUMP& clump, int value) {
  clump.class_byte = static_cast<u8>((clump.class_byte & 0xf0) | (value & 15));
}
// 0 for ink; 1, 2, 3 for a weak, a probable and a sure space.
inline int clump_space_kind(const CLUMP& clump) { return clump.class_byte >> 4 & 3; }
// The former kind stays behind as the subkind.
inline void clump_set_space_kind(CLUMP& clump, int kind) {
  clump.class_byte = static_cast<u8>((clump.class_byte & 0xc0) | (kind & 3) << 4 | clump_space_kind(clump));
}
inline int clump_space_subkind(const CLUMP& clump) { return clump_space_kind(clump) ? clump.class_byte & 3 : 0; }
// A piece of a cut clump, with more of it on that side.
enum CLUMP_SIDE : u8 { PIECE_LEFT = 0x40, PIECE_RIGHT = 0x80 };

inline int clump_aux(const CLUMP& clump) { return clump.aux; }
inline void clump_set_aux(CLUMP& clump, int value) { clump.aux = static_cast<u8>(value); }
// 1 horizontal, 2 vertical, 0 unknown.
inline int clump_direction_code(const CLUMP& clump) {
  const u32 direction = clump.flags & (CLUMP::VERTICAL | CLUMP::NO_DIRECTION);
  return direction == 0 ? 1 : direction == CLUMP::VERTICAL ? 2 : 0;
}

// --- Making and copying ---

std::unique_ptr<CLUMP> clump_from_outline(POLY_STEP& outline);
// Box, levels, flags, class, slant and line of a clump; no outlines and no letters.
std::unique_ptr<CLUMP> clump_copy(const CLUMP& clump);
void clump_copy(CLUMP& copy, const CLUMP& clump);  // into one that has no outlines and letters yet
// A deep copy, to try a segmentation: its outlines are copies that `nodes` owns, its letters end nowhere yet.
std::unique_ptr<CLUMP> clump_clone(const CLUMP& clump, DLIST<POLY_BASE>& nodes);
// A copy that shares the outlines, but for `excluded` (or null) and those of at most `area_limit` of ink.
std::unique_ptr<CLUMP> clump_clone_without_small(const CLUMP& clump, const POLY_STEP* excluded, i32 area_limit);

// --- Outlines ---

// Append outlines; the box becomes the union of all outlines' boxes.
void clump_add_outlines(CLUMP& clump, std::span<POLY_STEP* const> outlines);
void clump_add_outline_list(CLUMP& clump, const DLIST<POLY_BASE>& nodes);  // which stay in their list
// Takes over the outlines of `second`, unites box, marks and levels, drops both clumps' letters and deletes `second`,
// which must stand in no list.
void clump_absorb(CLUMP& first, std::unique_ptr<CLUMP> second);
void clump_move_outlines(CLUMP& clump, POLY_BASE& from, POLY_BASE& to);  // to another parent node
void clump_check_chops(const CLUMP& clump);                              // check_outline_chops of every outline
// To be called whenever outlines, box or the next clump change.
void clump_reset_caches(CLUMP& clump);

// --- Lines and rows ---

// Both return whether anything changed.
bool clump_set_ranges(CLUMP& clump, i32 baseline, i32 x_line, i32 cap_line, i32 descender_line);
bool clump_adjust_baseline(CLUMP& clump, const LINE_REC& line);  // shifts all four levels to the line's curve
i16 clump_robust_top(CLUMP& clump);                              // of the first outline; the box's edge without any
i16 clump_robust_bottom(CLUMP& clump);

// Turn a clump by a quarter within a page, with its letters and levels; `extent` is the page's size before the turn.
// Text that ran across the page is VERTICAL then, and the other way round.
void box_rotate_right_b(CLUMP& clump, I2COORD extent);
void clump_rotate_left(CLUMP& clump, I2COORD extent);

}  // namespace zenk
