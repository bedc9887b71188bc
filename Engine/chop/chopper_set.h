// The choppers: ways of finding where a letter that holds several characters must be cut.
//
// A letter tries them in a fixed order; its chopper_index names the next one. A finder proposes a cut, the runner looks
// which clump of the letter it falls into, and the chopper's apply, or the plain split, cuts that clump. One process
// has one set.
#pragma once

#include <array>
#include <optional>

#include "Core/ocrclass/records/chop_point.h"
#include "Core/ocrclass/records/clump.h"
#include "host/base/geometry.h"
#include "host/base/types.h"
#include "host/image/image.h"

namespace zenk {

struct DEBUG_WINDOW;
struct LETTER_REC;
struct POLY_REGN;

enum CHOP_STAGE : u8 { STAGE_PCHOP, STAGE_NOCHOP, STAGE_SEPCHOP, STAGE_VECCHOP, STAGE_VPCHOP, CHOP_STAGES };

// A proposed cut, with what its finder keeps for the apply. Dropping it takes back what it holds for good: a chain that
// was found and not used is not found again.
struct CHOP_CUT {
  i32 value = 0;          // higher is better; only of cuts from one finder
  I2COORD point, vector;  // from one end to the other
  I2COORD slant;          // of the clump that holds the chain
  i32 division = 0;       // of sepchop: twice the place between the two groups, and the slope that places are taken at
  i32 division_slope = 0;
  OWNED_DLIST<CHOP_PT> chain;  // of vecchop: taken off the outlines
};

struct CHOPPER {
  // Bit of `mode`: clumps take cuts up to their very edges.
  static constexpr u32 NO_MARGIN = 0x80000000;

  const char* name = nullptr;  // null: an empty slot
  u32 mode = 0;
  const DEBUG_WINDOW* window = nullptr;  // a chopper whose window has the level 0 is switched off
  // One of them at most. The first gets the letter's bitmap with a pixel of paper around it.
  std::optional<CHOP_CUT> (*find_on_image)(LETTER_REC& letter, const PIXELS& bitmap, const DLIST<CLUMP>& clumps,
                                           const POLY_REGN& region) = nullptr;
  std::optional<CHOP_CUT> (*find_on_outlines)(LETTER_REC& letter, const DLIST<CLUMP>& clumps) = nullptr;
  // Cuts the clump, which keeps the left side. The new clump behind it, or null when it stays whole. Missing: the plain
  // split of all its outlines.
  CLUMP* (*apply_cut)(CLUMP& clump, CHOP_CUT cut, DLIST<CLUMP>& clumps) = nullptr;
};

struct CHOPPER_SET {
  std::array<CHOPPER, CHOP_STAGES> choppers;

  CHOPPER_SET();
  CHOPPER& operator[](int stage) { return choppers[stage]; }
};
CHOPPER_SET& chopper_set();

inline bool chopper_has_finder(const CHOPPER& chopper) { return chopper.find_on_image || chopper.find_on_outlines; }

struct LETTER_PAIR {
  LETTER_REC* left = nullptr;  // null: no cut
  LETTER_REC* right = nullptr;
};
// Cuts the letter, whose clumps stand in `clumps`, once. The letters of the two pieces.
LETTER_PAIR chopper_run(CHOPPER& chopper, LETTER_REC& letter, DLIST<CLUMP>& clumps, POLY_REGN& region);

// Where a letter is to be cut: the single-clump letter that takes the cut. `letter` is null when there is none.
struct FOUND_CUT {
  LETTER_REC* letter = nullptr;
  CHOP_CUT cut;
};
FOUND_CUT chopper_find_cut(CHOPPER& chopper, LETTER_REC& letter, const DLIST<CLUMP>& clumps, const POLY_REGN& region);

}  // namespace zenk
